import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber, qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Order } from '../../../public/modules/restaurant/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { calledAt, lineNetMinor, netMinor, type OrderStatus } from '../../../public/shared/restaurant-orders.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { askedBefore } from '../versions.ts';
import { firstOrderOf, latestOfGuests, othersOf, titleOfRound } from './guests.ts';
import { changeOrder, findOrder, latestOrder, nextOf, ORDER, type Term, termsOf } from './order-rows.ts';
import { changeOf, isTaxable, saleOf, taxableOf } from './settle-order.ts';
import { freeTable, orderedItem, TABLES } from './sources.ts';

/** An order posts nothing until it is paid: then it is billed as one sale, which issues its goods. */

interface NewOrder {
  /** Older pages and devices without a connection name none; they are known by their key. */
  readonly id?: string | undefined;
  readonly title: string;
  readonly table_id?: string | undefined;
  /** An order of guests who sit at the table already and order again. */
  readonly joins?: string | undefined;
  readonly lines: readonly {
    readonly menu_id: string;
    readonly quantity: string | number;
    readonly preparation_note?: string | undefined;
    /** What the guests were told without a connection. */
    readonly unit_minor?: number | undefined;
  }[];
}

export function readOrder(call: LedgerCall, id: string) {
  const order = findOrder(call, id);
  const sale = saleOf(call, order);
  const others = othersOf(call, order).map(({ id, title }) => ({ id, title }));
  return {
    ...tell(order, 'id version title status status_reason table_id net_minor created_at'),
    taxable_minor: taxableOf(call, order),
    currency: call.tenant.currency,
    table: order.table_id ? { name: order.table_name } : undefined,
    also_open: others.map(({ title }) => title),
    rounds: others,
    terms: termsOf(order).map((term) => ({ ...term, is_taxable: isTaxable(call, term) })),
    settlement: sale && {
      sale_id: sale.id,
      invoice_no: sale.invoice_no,
      status: sale.status,
      total_minor: String(sale.total_minor),
      payment_method: order.payment_method,
      change_minor: changeOf(order, sale),
    },
  } satisfies ReadAs<Order>;
}

/** Takes an order at the prices of the menu as it stands. */
export function takeOrder(call: Call, { id = uuidv7(), ...order }: NewOrder) {
  if (!askedBefore(call, id, order)) addOrder(call, id, order);
  // Pages prove the answer by the lines in the order of the menu's ids.
  const { terms, ...taken } = readOrder(call, id);
  return { ...taken, terms: terms.sort((one, other) => one.menu_id.localeCompare(other.menu_id)) };
}

function addOrder(call: Call, id: string, { title: asked, table_id: seat, joins, lines }: NewOrder): void {
  const guests = joins ? latestOfGuests(call, findOrder(call, joins)) : undefined;
  // The guests may have changed tables since somebody wrote down what they want.
  const table_id = guests?.table_id ?? seat;
  const title =
    seat && guests && table_id !== seat ? calledAt(asked, TABLES.find(call, seat)?.name, guests.table_name) : asked;
  const isOpen = guests !== undefined && nextOf(guests).length > 0;
  if (table_id && !isOpen) freeTable(call, String(table_id));
  const terms = lines.map((line) => termOf(call, line));
  insert(call.book, 'server_restaurant_orders', {
    id,
    title: isOpen ? titleOfRound(call, guests, title) : title,
    table_id: table_id ?? null,
    first_order_id: guests ? firstOrderOf(guests) : null,
    terms: JSON.stringify(terms),
    net_minor: exactToNumber(BigInt(netMinor(terms)), 'The order'),
    created_at: call.now.toISOString(),
  });
  recordChange(call, { entity: ORDER, id, action: 'create' });
}

function termOf(call: Call, line: NewOrder['lines'][number]): Term {
  const { menu_id, quantity, preparation_note = '' } = line;
  const item = orderedItem(call, menu_id, line.unit_minor);
  const scaled = qtyToScaled(quantity);
  if (scaled <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
  const qty = quantityText(scaled);
  const price = Number(item.unit_minor);
  return {
    menu_id,
    product_id: String(item.product_id),
    name: String(item.name),
    quantity: qty,
    preparation_note,
    unit_minor: String(price),
    net_minor: lineNetMinor(qty, price),
  };
}

interface Change {
  readonly expected_version: number;
  readonly reason: string;
}

const NOT_POSSIBLE = 'This order cannot make that change.';

/** Takes an order one step further, or cancels it. */
export function moveOrder(
  call: Call,
  id: string,
  { expected_version: seen, status, reason }: Change & { readonly status: OrderStatus },
) {
  const order = latestOrder(call, id, seen);
  if (!nextOf(order).includes(status)) refuse(409, 'ORDER_STEP', NOT_POSSIBLE);
  changeOrder(call, order, { status, status_reason: reason });
  return readOrder(call, id);
}

/** Seats the guests elsewhere, with all that they have ordered. An order that is called as its table is called as the new one. */
export function changeTable(
  call: Call,
  id: string,
  { expected_version: seen, table_id, reason }: Change & { readonly table_id: string },
) {
  const order = latestOrder(call, id, seen);
  if (nextOf(order).length === 0) refuse(409, 'ORDER_STEP', NOT_POSSIBLE);
  const { name } = freeTable(call, table_id);
  for (const moved of [order, ...othersOf(call, order)]) {
    const title = calledAt(String(moved.title), moved.table_name, name);
    changeOrder(call, moved, { table_id, title, status_reason: reason });
  }
  return readOrder(call, id);
}
