import { offlineSalesKeys } from '../../../../packages/accounting-core/offline-sales-context.ts';
import { IS_HELD } from '../../../../packages/database/held-operations.ts';
import { quantityText } from '../../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../../packages/database/sqlite-like.ts';
import { ITEM_TEXTS } from '../../../../packages/shared/item-fields.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { isOtherItem } from '../../../shared/own-codes.ts';
import { money } from '../../../shared/pull-book/amounts.ts';
import type { HeldRows } from '../../../shared/pull-book/held-rows.ts';
import { makeRoom, productRow, taxOf } from '../../../shared/pull-book/master-data.ts';
import { putRecord } from '../../../shared/pull-book/merge.ts';
import { mark } from '../../../shared/pull-book/pulled-book.ts';
import { atTill, onHand } from '../../../shared/pull-book/stock.ts';
import type { ShellBook, StockItem } from '../../../shared/shell-records.ts';
import { among, type Book, GONE, type Reading, read, textOf } from './read.ts';

/** With what was paid for them last. The purchase price of the product's own record may never have been filled in. */
export const PRODUCTS: Reading = (isPart) => `
  SELECT id, tenant_id, category_id, sku, name, ${ITEM_TEXTS}, currency, track_stock, negative_stock, ${GONE} AS gone,
    CAST(selling_price_minor AS TEXT) AS selling_price_minor, CAST(COALESCE(last_cost, cost_price_minor) AS TEXT) AS cost_price_minor
  FROM products LEFT JOIN (
    SELECT m.product_id AS bought, m.currency AS paid_in, m.unit_cost_minor AS last_cost,
      MAX(u.purchase_date || printf('%012d', m.rowid))
    FROM stock_movements m JOIN purchases u ON u.tenant_id = m.tenant_id AND u.id = m.source_id
    WHERE m.source_type = 'purchase' AND u.status <> 'void' AND m.qty_delta_scaled > 0 AND m.unit_cost_minor > 0
      ${isPart ? `AND m.product_id IN (SELECT id FROM products WHERE ${among('rowid')})` : ''}
    GROUP BY m.product_id
  ) ON bought = id AND paid_in = currency
  WHERE (COALESCE(active, 1) = 1 OR ${GONE}) ${isPart ? `AND ${among('products.rowid')}` : ''}`;

/** The products that other rows are about: what was bought and moved decides on their cost and stock. */
export const PRODUCTS_MOVED = `
  SELECT p.rowid AS row FROM stock_movements m JOIN products p ON p.id = m.product_id WHERE ${among('m.rowid')}
  UNION SELECT p.rowid FROM purchases u
    JOIN stock_movements m ON m.tenant_id = u.tenant_id AND m.source_type = 'purchase' AND m.source_id = u.id
    JOIN products p ON p.id = m.product_id WHERE ${among('u.rowid', 2)}`;

/** Of what this device sold or bought itself, the server has told once the document has its number. */
const isTold = (table: string, number: string) =>
  `EXISTS (SELECT 1 FROM ${table} d WHERE d.id = source_id AND d.${number}_provisional = 0)`;

const movements: Reading = (isPart) => `
  SELECT product_id, warehouse_id, CAST(SUM(qty_delta_scaled) AS TEXT) AS quantity,
    MAX(server_seq IS NULL AND NOT ${isTold('sales', 'invoice_no')} AND NOT ${isTold('purchases', 'bill_no')}) AS own
  FROM stock_movements WHERE NOT ${GONE}
    ${isPart ? `AND (tenant_id, product_id) IN (SELECT tenant_id, id FROM products WHERE ${among('rowid')})` : ''}
  GROUP BY product_id, warehouse_id`;

/**
 * A held item keeps its quantity: it has followed what was sold and counted here, where the device book may be behind.
 * `products` names the rows that will come, where it isn't all of them.
 */
export function itemMerger(db: Book, D: ShellBook, products?: string) {
  const isInBook = (id = '') => read(db, 'SELECT 1 FROM products WHERE id = ?', [id]).length > 0;
  const stock = stockReader(db, products);
  let reached: number | undefined;
  let sending: boolean | undefined;
  const isSending = () => {
    sending ??= read(db, 'SELECT 1 FROM sync_outbox LIMIT 1').length > 0;
    return sending;
  };
  return (items: HeldRows<StockItem>, product: SqlRow, sy: string) => {
    const { id, name, track_stock } = product;
    const { asOf } = items.find('uid', id)[0] ?? {};
    if (asOf !== undefined) {
      // During a first download the list has the latest prices before the device book has them.
      reached ??= cursorOf(db);
      if (reached < asOf) return 0;
    }
    const row = { uid: String(id), k: money(product, product.cost_price_minor, true), sy, ...productRow(product) };
    // The list may know the server's codes better than the device book does; only what is unsent moves.
    makeRoom(items, row.c, { id, name }, (held, other) => !isOnServer(held) && isOtherItem(held.c, held.n, other));
    const count = putRecord(items, row, 'c', {
      isTwin: ({ uid, arch }) => !arch && !isInBook(uid),
      seed: () => ({ ...stock(row.uid, track_stock !== 0), ...groupAndTax(db, D, product), so: 'server' }),
    });
    if (track_stock !== 0) follow(items, row.uid);
    return count;
  };

  /**
   * An item that was made here, or by an earlier release, follows the server's changes once that has it. Where one of them was
   * missed, the device book knows what they come to.
   */
  function follow(items: HeldRows<StockItem>, id: string): void {
    const [item] = items.find('uid', id);
    if (!item || item.fresh) return;
    const isFollowing = item.fed !== undefined;
    // What was sold here a moment ago differs as well, and whoever sells on waits for no count.
    if (isFollowing && (!isAdrift(item) || isSending())) return;
    const { fed, upto = 0 } = stock(id, true);
    if (fed === undefined || (isFollowing && upto < (item.upto ?? 0))) return;
    if (!isFollowing && isAdrift({ s: item.s, fed })) {
      if (isSending()) return;
      // Others have sold of it meanwhile: that is news, on which the counter reads the server's stock.
      items.changes += 1;
    }
    items.update(item, { fed, upto });
  }
}

const moved = (sum: string, which: string) => `
  SELECT product_id, warehouse_id, CAST(${sum}(qty_delta_scaled) AS TEXT) AS quantity FROM stock_movements
  WHERE source_type IN ('sale', 'purchase') AND source_id = ? AND ${which} GROUP BY product_id, warehouse_id`;
const MOVED = moved('SUM', `NOT ${GONE}`);
/** Of what another document has taken the place of on this device. The server's own reversals come as movements. */
const LEFT_OUT = moved('-SUM', GONE);

/** Moves the stock that the lists have by what a document of this device has sold or bought, or no longer has. */
export function moveGoodsOf(db: Book, D: ShellBook, { id, sync_state, status }: SqlRow, touched?: Set<unknown>): void {
  const isLeftOut = status === 'void';
  for (const { product_id, warehouse_id, quantity } of read(db, isLeftOut ? LEFT_OUT : MOVED, [String(id)])) {
    const item = D.items.find(({ uid }) => uid === product_id);
    if (!item || !atTill(D, textOf(warehouse_id))) continue;
    // Once it was sent, the server's stock that was read since has it in there, and so has an item that came with it.
    if (!isLeftOut && sync_state === 'synced' && isAdrift(item)) continue;
    item.s = quantityText(onHand(item.s) + BigInt(String(quantity)));
    touched?.add(item);
  }
}

/** What somebody has settled on the server has come back with its number, and may stand in the queue until the next upload. */
const REFUSED_GOODS = `
  WITH waiting AS (SELECT entity_id FROM sync_outbox)
  SELECT product_id, warehouse_id, CAST(SUM(qty_delta_scaled) AS TEXT) AS quantity FROM stock_movements
  WHERE source_type IN ('sale', 'purchase') AND NOT ${GONE} AND source_id IN (
    SELECT id FROM sales WHERE id IN waiting AND invoice_no_provisional = 1
    UNION ALL SELECT id FROM purchases WHERE id IN waiting AND bill_no_provisional = 1
  ) GROUP BY product_id, warehouse_id`;

/**
 * What left this till, or came, with documents that the server refused: it doesn't count them. By product, in ten-thousandths.
 * None where something else waits, too: the server may be taking that just now.
 */
export function refusedGoods(db: Book, D: ShellBook, pending: number | null): ReadonlyMap<string, bigint> | undefined {
  const [queue] = read(db, `SELECT COUNT(*) AS all_rows, SUM(${IS_HELD}) AS held FROM sync_outbox`);
  if (!pending || Number(queue?.all_rows) !== pending || Number(queue?.held) !== pending) return undefined;
  const goods = new Map<string, bigint>();
  for (const { product_id, warehouse_id, quantity } of read(db, REFUSED_GOODS)) {
    if (!atTill(D, textOf(warehouse_id))) continue;
    const id = String(product_id);
    goods.set(id, (goods.get(id) ?? 0n) + BigInt(String(quantity)));
  }
  return goods;
}

/** What the server's changes alone make of the item isn't what is there, or nobody knows it. */
export const isAdrift = ({ s, fed }: { readonly s?: unknown; readonly fed?: unknown }): boolean =>
  fed === undefined || (s !== fed && onHand(s) !== onHand(fed));

/** A new item has them from the start, as it has when the server tells of it. */
function groupAndTax(db: Book, D: ShellBook, { id, tenant_id, category_id }: SqlRow): Pick<StockItem, 'g' | 't'> {
  const key = offlineSalesKeys.product(String(tenant_id), String(id));
  const [known] = read(
    db,
    "SELECT iif(value ->> 'has_other_rate', 'other', value ->> 'tax_class') AS tax FROM settings WHERE key = ?",
    [key],
  );
  const category = D.categories?.find(({ c }) => c === category_id);
  return { g: category?.n || 'General', t: taxOf(known?.tax) ?? 1 };
}

const cursorOf = (db: Book) => Number(read(db, 'SELECT MAX(last_pulled_seq) AS seq FROM sync_state')[0]?.seq ?? 0);

/** Gives what is there of a product where this till sells. Reads the movements once, and only for a new product. */
function stockReader(db: Book, products?: string) {
  let quantities: Map<string, bigint> | undefined;
  /** Products of which this device moved some itself. */
  const own = new Set<string>();
  let upto = 0;
  return (productId: string, isCounted: boolean): Pick<StockItem, 's' | 'fed' | 'upto'> => {
    if (!quantities) {
      quantities = new Map();
      upto = cursorOf(db);
      // The lists may lack the places to which goods went by then.
      const warehouses = read(db, 'SELECT id, name, is_default FROM warehouses').map((place) => ({
        c: String(place.id),
        n: String(place.name),
        def: mark(place.is_default),
      }));
      for (const movement of read(db, movements(products !== undefined), products ? [products] : [])) {
        if (!atTill({ warehouses }, textOf(movement.warehouse_id))) continue;
        const product = String(movement.product_id);
        quantities.set(product, (quantities.get(product) ?? 0n) + BigInt(String(movement.quantity)));
        if (movement.own) own.add(product);
      }
    }
    const s = quantityText(quantities.get(productId) ?? 0n);
    return { s, upto, ...(isCounted && !own.has(productId) && { fed: s }) };
  };
}
