import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { OrderRow } from '../../../public/modules/restaurant/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { nextStatuses, ORDER_STATUSES, type OrderStatus } from '../../../public/shared/restaurant-orders.ts';
import { listOf } from '../../http/list.ts';
import { oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { changeVersion, needLatest } from '../versions.ts';

/** How the orders of a restaurant are kept, found and changed. */

export const ORDER = 'restaurant_order';

/** A line of an order, at the price that the guests were told. */
export type Term = {
  readonly menu_id: string;
  readonly product_id: string;
  readonly name: string;
  readonly quantity: string;
  readonly preparation_note: string;
  readonly unit_minor: string;
  readonly net_minor: string;
};

/** Each order with the name of its table. */
export const columns = 'r.*, t.name AS table_name';
export const join = 'LEFT JOIN server_dining_tables t ON t.id = r.table_id';
/** An order in a list, with what was ordered: the kitchen cooks from there, and nobody opens twenty orders to find one. */
const tellRow =
  () =>
  (row: SqlRow): ReadAs<OrderRow> => ({
    ...tell(row, 'id version title table_name status billing_status created_at net_minor'),
    terms: termsOf(row).map(({ name, quantity, preparation_note }) => ({ name, quantity, preparation_note })),
  });

/** All orders; first those that somebody still has to do with. */
export const ORDERS = listOf(
  'server_restaurant_orders',
  {
    columns: `${columns}, (SELECT i.status FROM server_billings b JOIN sales i ON i.id = b.sale_id
      WHERE b.kind = '${ORDER}' AND b.source_id = r.id ORDER BY b.rowid DESC LIMIT 1) AS billing_status`,
    join,
    search: ['r.title', 't.name'],
    filters: { status: [oneOf(...ORDER_STATUSES), 'r.status = ?'] },
    order: "r.status IN ('settled', 'cancelled'), r.created_at DESC, r.rowid DESC",
  },
  tellRow,
);

/** What is to be cooked, in the order in which it was taken. */
export const KITCHEN = listOf(
  'server_restaurant_orders',
  // The plus sign keeps SQLite to the few that are open.
  { columns, join, where: "r.status IN ('sent', 'preparing', 'ready')", order: '+r.rowid' },
  tellRow,
);

export const findOrder = (call: LedgerCall, id: string): SqlRow =>
  ORDERS.find(call, id) ?? refuse(404, 'ORDER_NOT_FOUND', 'There is no such order.');

export const termsOf = (order: SqlRow): Term[] => JSON.parse(String(order.terms));

/** The steps that an order may take next; none once it is paid or cancelled. */
export const nextOf = ({ status }: SqlRow): readonly OrderStatus[] => nextStatuses({ status: String(status) });

/** The order, if nobody has changed it since it was seen. */
export function latestOrder(call: LedgerCall, id: string, seen: number): SqlRow {
  const order = findOrder(call, id);
  needLatest(order.title, Number(order.version), seen);
  return order;
}

export const changeOrder = (call: Call, order: SqlRow, terms: Parameters<typeof changeVersion>[3]) =>
  changeVersion(call, { entity: ORDER, table: 'server_restaurant_orders', name: String(order.title) }, order, terms, {
    seen: undefined,
  });
