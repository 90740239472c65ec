import { insert } from '../../../packages/database/insert.ts';
import { qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { DiningTable, MenuItem } from '../../../public/modules/restaurant/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { liveProduct, needUsualRate } from '../products.ts';
import { tell } from '../record.ts';
import { mainPlace, stockOnHand } from '../stock/stock.ts';
import { changeVersion } from '../versions.ts';

/** What orders are taken with: the dining tables, and the menu, whose items are prices of stocked products. */

export const TABLES = listOf(
  'server_dining_tables',
  {
    columns: `r.*, (SELECT o.id FROM server_restaurant_orders o
      WHERE o.table_id = r.id AND o.status NOT IN ('settled', 'cancelled') ORDER BY o.rowid LIMIT 1) AS order_id`,
    search: ['r.name'],
    // People know their room in the order in which they set it up.
    order: 'r.active DESC, r.rowid',
  },
  () => tellTable,
);

export const MENU = listOf(
  'server_menu_items',
  {
    columns: `r.*, COALESCE((SELECT tax_class FROM server_products WHERE id = r.product_id), '') <> 'zero' AS is_taxable,
      (SELECT track_stock = 1 AND negative_stock = 'deny' FROM products WHERE id = r.product_id) AS is_limited`,
    search: ['r.name'],
    order: 'r.active DESC, r.name COLLATE NOCASE, r.rowid',
  },
  (call) => {
    const leftOf = leftToOrder(call);
    return (row): ReadAs<MenuItem> => ({
      ...tellMenuItem(call, row),
      left: row.is_limited === 1 ? quantityText(leftOf(row.product_id)) : null,
    });
  },
);

/** The bill of a table is refused where its dishes aren't in stock. What was ordered and isn't paid yet is spoken for. */
function leftToOrder(call: LedgerCall): (productId: unknown) => bigint {
  const stock = stockOnHand(call, mainPlace(call));
  const ordered = new Map<unknown, bigint>();
  const open = "SELECT terms FROM server_restaurant_orders WHERE status NOT IN ('settled', 'cancelled')";
  for (const { product_id, quantity } of call.book.all(open).flatMap(({ terms }) => JSON.parse(String(terms)))) {
    ordered.set(product_id, (ordered.get(product_id) ?? 0n) + qtyToScaled(quantity));
  }
  return (id) => (stock.get(id)?.here ?? 0n) - (ordered.get(id) ?? 0n);
}

const MENU_ITEM = { entity: 'menu_item', table: 'server_menu_items' };

const tellTable = (row: SqlRow) =>
  tell(row, 'id version name seats active order_id archive_reason') satisfies ReadAs<DiningTable>;

const tellMenuItem = ({ tenant }: ReadCall, row: SqlRow) => ({
  ...tell(row, 'id version name product_id unit_minor active archive_reason'),
  // Without a connection a till charges no tax on what is zero-rated.
  is_taxable: row.is_taxable === 1,
  currency: tenant.currency,
});

export function addTable(call: Call, terms: { readonly name: string; readonly seats: number }) {
  const id = uuidv7();
  insert(call.book, 'server_dining_tables', { id, ...terms });
  recordChange(call, { entity: 'dining_table', id, action: 'create', after: terms });
  return tellTable(findTable(call, id));
}

export function addMenuItem(
  call: Call,
  terms: { readonly name: string; readonly product_id: string; readonly unit_minor: number },
) {
  const product = liveProduct(call, terms.product_id);
  if (product.active !== 1)
    refuse(409, 'PRODUCT_INACTIVE', ['{name} is no longer sold.', { name: String(product.name) }]);
  needUsualRate(product);
  const id = uuidv7();
  insert(call.book, 'server_menu_items', { id, ...terms });
  recordChange(call, { entity: 'menu_item', id, action: 'create', after: terms });
  return tellMenuItem(call, findMenuItem(call, id));
}

interface Pricing {
  readonly expected_version: number;
  readonly unit_minor: number;
}

/** Changes a price of the menu from now on: orders that were taken before keep theirs. */
export function priceMenuItem(call: Call, id: string, { expected_version: seen, unit_minor }: Pricing) {
  const item = liveMenuItem(call, id);
  changeVersion(call, { ...MENU_ITEM, name: String(item.name) }, item, { unit_minor }, { seen });
  keepFormerPrice(call, item);
  return tellMenuItem(call, findMenuItem(call, id));
}

const keepFormerPrice = ({ book, now }: Call, { id, unit_minor }: SqlRow) =>
  insert(book, 'server_former_menu_prices', {
    menu_id: id ?? null,
    unit_minor: unit_minor ?? 0,
    ended_at: now.toISOString(),
  });

const WEEK_MS = 7 * 24 * 60 * 60_000;

/**
 * An item as it is ordered. An order that was taken without a connection names the price that its guests were told: it holds
 * if it was on the menu within the last week. They may have eaten and paid, so this goes for what is no longer offered, too.
 */
export function orderedItem(call: Call, id: string, told: number | undefined): SqlRow {
  const { book, now } = call;
  const since = new Date(now.getTime() - WEEK_MS).toISOString();
  const held =
    told !== undefined &&
    book.get('SELECT 1 FROM server_former_menu_prices WHERE menu_id = ? AND ended_at > ? AND unit_minor = ?', [
      id,
      since,
      told,
    ]);
  return held ? { ...findMenuItem(call, id), unit_minor: told } : liveMenuItem(call, id);
}

interface Archiving {
  readonly expected_version: number;
  readonly reason: string;
}

export function archiveTable(call: Call, id: string, archiving: Archiving) {
  archive(call, { entity: 'dining_table', table: 'server_dining_tables' }, freeTable(call, id), archiving);
  return tellTable(findTable(call, id));
}

/** Orders that were taken before keep its price. */
export function archiveMenuItem(call: Call, id: string, archiving: Archiving) {
  const item = liveMenuItem(call, id);
  archive(call, MENU_ITEM, item, archiving);
  keepFormerPrice(call, item);
  return tellMenuItem(call, findMenuItem(call, id));
}

function archive(
  call: Call,
  source: { readonly entity: string; readonly table: string },
  row: SqlRow,
  { expected_version: seen, reason }: Archiving,
): void {
  changeVersion(call, { ...source, name: String(row.name) }, row, { active: 0, archive_reason: reason }, { seen });
}

/** A table at which somebody can be seated. */
export function freeTable(call: LedgerCall, id: string): SqlRow {
  const table = findTable(call, id);
  const name = String(table.name);
  if (table.active !== 1) refuse(409, 'TABLE_ARCHIVED', ['{name} is archived.', { name }]);
  if (table.order_id) refuse(409, 'TABLE_OCCUPIED', ['{name} has an open order.', { name }]);
  return table;
}

function liveMenuItem(call: LedgerCall, id: string): SqlRow {
  const item = findMenuItem(call, id);
  if (item.active !== 1)
    refuse(409, 'MENU_ITEM_ARCHIVED', ['{name} is no longer on the menu.', { name: String(item.name) }]);
  return item;
}

const findTable = (call: LedgerCall, id: string) =>
  TABLES.find(call, id) ?? refuse(404, 'TABLE_NOT_FOUND', 'There is no such table.');

const findMenuItem = (call: LedgerCall, id: string) =>
  MENU.find(call, id) ?? refuse(404, 'MENU_ITEM_NOT_FOUND', 'There is no such item on the menu.');
