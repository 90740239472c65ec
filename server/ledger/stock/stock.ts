import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';

/** What there is of a product, in ten-thousandths. */
export interface OnHand {
  readonly everywhere: bigint;
  /** How much is in the place that was asked for, without what was delivered and not invoiced yet. */
  readonly here: bigint;
}

/** What of a product has left a place with customers' orders and still stands in its stock: the invoice takes it out. */
export const deliveredGoods = ({ book }: Pick<LedgerCall, 'book'>, productId: string, placeId: string): bigint =>
  BigInt(
    Number(
      book.get(
        'SELECT COALESCE(SUM(qty), 0) AS qty FROM server_delivered_goods WHERE product_id = ? AND place_id = ?',
        [productId, placeId],
      )?.qty,
    ),
  );

/** Which lots of a medicine may be sold on the day that is bound to it. How pages say it: `stateOf` in `pharmacy/lot-rows.ts`. */
export const MAY_BE_SOLD = "status = 'available' AND expires_on > ?";

/** What lies in a place and nobody may sell: medicines that are expired, quarantined or recalled. */
export function goodsSetAside({ book, today }: LedgerCall, placeId: string): ReadonlyMap<unknown, bigint> {
  // The `+` keeps SQLite on the index by expiry, which leaves out the lots that are gone.
  const rows = book.all(
    `SELECT product_id, SUM(qty_scaled) AS qty FROM server_medicine_lots
     WHERE qty_scaled > 0 AND place_id = ? AND NOT (${MAY_BE_SOLD}) GROUP BY +product_id`,
    [placeId, today],
  );
  return new Map(rows.map(({ product_id, qty }) => [product_id, BigInt(Number(qty))]));
}

/** The stock of every product that ever moved. */
export function stockOnHand({ book }: LedgerCall, placeId: string): ReadonlyMap<unknown, OnHand> {
  // One index holds all these columns, so SQLite needn't read the table.
  const rows = book.all(
    `SELECT product_id, CAST(SUM(qty_delta_scaled) AS TEXT) AS everywhere,
       CAST(SUM(CASE warehouse_id WHEN ? THEN qty_delta_scaled ELSE 0 END) AS TEXT) AS here
     FROM stock_movements WHERE sync_state <> 'deleted' GROUP BY product_id`,
    [placeId],
  );
  const delivered = new Map(
    book
      .all('SELECT product_id, SUM(qty) AS qty FROM server_delivered_goods WHERE place_id = ? GROUP BY 1', [placeId])
      .map(({ product_id, qty }) => [product_id, BigInt(Number(qty))]),
  );
  return new Map(
    rows.map((row) => {
      const here = BigInt(String(row.here)) - (delivered.get(row.product_id) ?? 0n);
      return [row.product_id, { everywhere: BigInt(String(row.everywhere)), here }];
    }),
  );
}

/** What the books have of each product in a place at the end of an earlier day. */
export const stockThen = ({ book }: LedgerCall, placeId: string, day: string): ReadonlyMap<unknown, bigint> =>
  new Map(
    book
      .all(
        `SELECT product_id, SUM(qty_delta_scaled) AS qty FROM stock_movements
         WHERE warehouse_id = ? AND movement_date <= ? AND sync_state <> 'deleted' GROUP BY product_id`,
        [placeId, day],
      )
      .map(({ product_id, qty }) => [product_id, BigInt(Number(qty))]),
  );

/** What lies in one place of one product, and what it had cost. */
export interface Holding {
  readonly productId: string;
  readonly placeId: string;
  readonly qty: bigint;
  readonly valueMinor: bigint;
}

/** Everything that lies anywhere. */
export function stockHoldings({ book }: LedgerCall): Holding[] {
  const rows = book.all(
    `SELECT product_id, warehouse_id, CAST(SUM(qty_delta_scaled) AS TEXT) AS qty,
       CAST(COALESCE(SUM(total_cost_minor), 0) AS TEXT) AS value
     FROM stock_movements WHERE sync_state <> 'deleted' GROUP BY product_id, warehouse_id
     HAVING SUM(qty_delta_scaled) <> 0 OR SUM(total_cost_minor) <> 0`,
  );
  return rows.map(({ product_id, warehouse_id, qty, value }) => ({
    productId: String(product_id),
    placeId: String(warehouse_id),
    qty: BigInt(String(qty)),
    valueMinor: BigInt(String(value)),
  }));
}

/** The place that the counter sells from. */
export function mainPlace({ book, tenant }: LedgerCall): string {
  const place = book.get('SELECT id FROM warehouses WHERE tenant_id = ? AND is_default = 1', [tenant.id]);
  return place ? String(place.id) : refuse(409, 'NO_WAREHOUSE', 'Choose a main location for the stock first.');
}

/** The place of this name, which people write on papers as they like. */
export function placeNamed({ book, tenant }: LedgerCall, name = ''): string | undefined {
  const places = book.all(
    "SELECT id FROM warehouses WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' AND name = ? COLLATE NOCASE",
    [tenant.id, name.trim()],
  );
  return places.length === 1 ? String(places[0]?.id) : undefined;
}

/** Whether any stock has come or gone, of one product or at all. */
export function hasMoved({ book, tenant }: LedgerCall, productId?: string): boolean {
  const sql = 'SELECT 1 FROM stock_movements WHERE tenant_id = ?1 AND (?2 IS NULL OR product_id = ?2) LIMIT 1';
  return book.get(sql, [tenant.id, productId ?? null]) !== undefined;
}

/** How people call the places, by their ids. */
export const placeNames = ({ book, tenant }: LedgerCall): ReadonlyMap<string, string> =>
  new Map(
    book
      .all('SELECT id, name FROM warehouses WHERE tenant_id = ?', [tenant.id])
      .map((place) => [String(place.id), String(place.name)]),
  );
