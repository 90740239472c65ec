import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { nextRound } from '../../../public/shared/restaurant-orders.ts';
import type { LedgerCall } from '../feed.ts';
import { columns, join, nextOf, ORDER } from './order-rows.ts';

/**
 * Guests may order several times before they pay. Their first order stands for them: each further one names it as its
 * `first_order_id`, also after they have changed tables.
 */

/** The id of the first order of the guests who ordered this. */
export const firstOrderOf = ({ id, first_order_id }: SqlRow) => first_order_id ?? id ?? null;

/** The order that says where these guests sit: one that they have still to pay, else the one that they paid last. */
export function latestOfGuests(call: LedgerCall, order: SqlRow): SqlRow {
  const first = firstOrderOf(order);
  const latest = call.book.get(
    `SELECT ${columns} FROM server_restaurant_orders r ${join}
      LEFT JOIN server_billings b ON b.kind = ? AND b.source_id = r.id
      WHERE r.id = ? OR r.first_order_id = ? ORDER BY r.status IN ('settled', 'cancelled'), b.rowid DESC LIMIT 1`,
    [ORDER, first, first],
  );
  return latest ?? order;
}

/** What a further order is called: two waiters may take one of the same guests at once, and the kitchen has to tell them apart. */
export function titleOfRound(call: LedgerCall, guests: SqlRow, title: string): string {
  const open = [guests, ...othersOf(call, guests)].map((order) => String(order.title));
  return open.includes(title) ? nextRound(title, guests.table_name, open) : title;
}

/** What the same guests have ordered besides, and not paid yet. */
export function othersOf(call: LedgerCall, order: SqlRow): SqlRow[] {
  if (!order.table_id) return [];
  // Once an order is over, the next guests may sit at its table.
  const [where, values] =
    nextOf(order).length > 0
      ? ['r.table_id = ?1', [order.table_id]]
      : ['(r.id = ?1 OR r.first_order_id = ?1)', [firstOrderOf(order)]];
  return call.book.all(
    `SELECT ${columns} FROM server_restaurant_orders r ${join}
      WHERE ${where} AND r.id <> ?2 AND r.status NOT IN ('settled', 'cancelled') ORDER BY r.rowid`,
    [...values, order.id ?? null],
  );
}
