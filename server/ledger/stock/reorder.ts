import { QTY_DECIMALS } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { qtyToScaled } from '../../../packages/database/offline/frame-amounts.ts';
import { writeShortDecimal } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { lowStock } from '../products.ts';
import { openPurchaseLines } from '../purchases/purchase-orders.ts';

/**
 * The goods that are at their minimum or below, each with what to order: up to twice the minimum, less what is there and what
 * is ordered already.
 */
export function reorderList(call: ReadCall) {
  const coming = new Map<string, bigint>();
  for (const { productId, qty } of openPurchaseLines(call)) coming.set(productId, (coming.get(productId) ?? 0n) + qty);
  const suppliers = lastSuppliers(call);
  const rows = lowStock(call).map((product) => {
    const ordered = coming.get(String(product.id)) ?? 0n;
    const least = qtyToScaled(product.min_stock);
    const expected = qtyToScaled(product.stock_qty) + ordered;
    const supplier = suppliers.get(String(product.id));
    return {
      ...product,
      on_order: textOf(ordered),
      suggest: textOf(expected > least ? 0n : 2n * least - expected),
      last_supplier_id: supplier?.id ?? null,
      last_supplier_name: supplier?.name ?? null,
    };
  });
  // What nobody keeps a minimum of, and what is coming already, can wait.
  const isUrgent = ({ suggest }: (typeof rows)[number]) => suggest !== '0';
  return [...rows.filter(isUrgent), ...rows.filter((row) => !isUrgent(row))];
}

const textOf = (qty: bigint) => writeShortDecimal(qty, QTY_DECIMALS);

/** From whom each product was bought last. */
function lastSuppliers({ book, tenant }: LedgerCall) {
  // Of the row with the latest purchase, SQLite takes the other columns too.
  const rows = book.all(
    `SELECT i.product_id, s.id, s.display_name AS name, MAX(p.purchase_date || p.created_at) AS latest
     FROM purchases p JOIN purchase_items i ON i.tenant_id = p.tenant_id AND i.purchase_id = p.id
     JOIN parties s ON s.id = p.supplier_id
     WHERE p.tenant_id = ? AND p.status <> 'void' AND p.sync_state <> 'deleted' GROUP BY i.product_id`,
    [tenant.id],
  );
  return new Map(rows.map(({ product_id, id, name }) => [String(product_id), { id: String(id), name: String(name) }]));
}
