import { ofItemTexts } from '../../../packages/shared/item-fields.ts';
import { endingWith, WrittenJson } from '../../http/json.ts';
import { headOf, type LedgerCall } from '../feed.ts';
import { mainPlace } from '../stock/stock.ts';
import { dataEpoch } from './epoch.ts';

/** What a till needs of an item, in the words of the feed; `on_hand_scaled` is what can be sold at its place. */
const FIELDS = {
  id: 'p.id',
  sku: 'p.sku',
  name: 'p.name',
  ...ofItemTexts((field) => `p.${field}`),
  category_id: 'p.category_id',
  selling_price_minor: 'CAST(p.selling_price_minor AS TEXT)',
  // What was paid last, as the feed's purchases tell it.
  cost_price_minor: 'CAST(COALESCE(NULLIF(c.cached_unit_cost, 0), p.cost_price_minor) AS TEXT)',
  currency: 'p.currency',
  track_stock: "json(iif(p.track_stock, 'true', 'false'))",
  negative_stock: 'p.negative_stock',
  // A deleted one may still stand on earlier documents.
  active: "json(iif(p.active AND p.sync_state <> 'deleted', 'true', 'false'))",
  tax_class: "iif(s.tax_class = 'zero', 'zero', 'standard')",
  has_other_rate: "json(iif(s.tax_class = 'other', 'true', 'false'))",
  on_hand_scaled: 'CAST(COALESCE(m.here, 0) AS TEXT)',
} as const;

/** How many products stand on a line: a phone reads it without letting a tap wait. */
const IN_LINE = 250;

/** What lies at a place: to add up the movements of five years would take longer than all the rest. */
const HELD = 'SELECT product_id, SUM(qty_scaled) AS here FROM stock_sums WHERE warehouse_id = ?2 GROUP BY product_id';

/** The feed will take a deleted one out again. That of restored books knows nothing of it. */
const IS_TOLD = 'EXISTS (SELECT 1 FROM server_feed f WHERE f.seq = p.server_seq AND f.entity_id = p.id)';

/**
 * All goods as they stand, for a till whose first download has only begun. The feed tells the same in the end, but for a shop
 * of some years that takes minutes. `upto` is the latest change that is in them. Of tens of thousands, SQLite writes the JSON
 * in a fifth of the time. An empty line says that these are all.
 */
export function readGoods(call: LedgerCall, tillPlace?: string) {
  const { book, tenant } = call;
  // A till's place may have been given up since.
  const place = book.get("SELECT id FROM warehouses WHERE id = ? AND active = 1 AND sync_state <> 'deleted'", [
    tillPlace ?? null,
  ]);
  const goods = book.get(
    `SELECT CAST(concat('[\n', group_concat(item), '\n\n]') AS BLOB) AS rows FROM (
       SELECT json_array(${Object.values(FIELDS).join(', ')}) || iif(p.rowid % ${IN_LINE} = 0, '\n', '') AS item
       FROM products p LEFT JOIN server_products s ON s.id = p.id
       LEFT JOIN product_cost_cache c ON c.product_id = p.id LEFT JOIN (${HELD}) m ON m.product_id = p.id
       WHERE +p.tenant_id = ?1 AND (p.sync_state <> 'deleted' OR ${IS_TOLD}) ORDER BY p.rowid)`,
    [tenant.id, place?.id ?? mainPlace(call)],
  );
  const categories = book.all(
    "SELECT id, name, parent_id FROM categories WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted'",
    [tenant.id],
  );
  const head = {
    tenant_id: tenant.id,
    data_epoch: dataEpoch(call),
    upto: headOf(call),
    categories,
    fields: Object.keys(FIELDS),
  };
  // It comes as bytes, because SQLite takes long to hand over a large text.
  return endingWith(head, 'products', new WrittenJson(Buffer.from(goods?.rows as Uint8Array).toString()));
}
