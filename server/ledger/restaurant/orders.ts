import { QTY_DECIMALS } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber, qtyToScaled } from '../../../packages/database/offline/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import {
  calledAt,
  lineNetMinor,
  netMinor,
  nextRound,
  nextStatuses,
  ORDER_STATUSES,
  type OrderStatus,
} from '../../../public/shared/restaurant-orders.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { majorText, minorOf } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { liveProduct } from '../products.ts';
import { tell } from '../record.ts';
import { billingsOf, billSource, billTerms } from '../sales/billing.ts';
import { needSession } from '../sales/cashier-sessions.ts';
import { keepTaxOfLines } from '../sales/returnable.ts';
import { askedBefore, changeVersion, needLatest } from '../versions.ts';
import { freeTable, orderedItem, TABLES } from './sources.ts';

/** An order posts nothing until it is paid: then it is billed as one sale, which issues its goods. */
interface Term {
  readonly menu_id: string;
  readonly product_id: string;
  readonly name: string;
  readonly quantity: string;
  readonly preparation_note: string;
  readonly unit_minor: string;
  readonly net_minor: string;
}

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

const columns = 'r.*, t.name AS table_name';
const join = 'LEFT JOIN server_dining_tables t ON t.id = r.table_id';
/** With what was ordered: the kitchen cooks from its list, and nobody opens twenty orders to find one. */
const tellRow = () => (row: SqlRow) => ({
  ...tell(row, 'id version title table_name status created_at net_minor'),
  terms: termsOf(row).map(({ name, quantity, preparation_note }) => ({ name, quantity, preparation_note })),
});

/** Those that somebody still has to do with come first. */
export const ORDERS = listOf(
  'server_restaurant_orders',
  {
    columns,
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

const findOrder = (call: LedgerCall, id: string): SqlRow =>
  ORDERS.find(call, id) ?? refuse(404, 'ORDER_NOT_FOUND', 'There is no such order.');

const termsOf = (order: SqlRow): Term[] => JSON.parse(String(order.terms));

const isTaxable = (call: LedgerCall, { product_id: id }: Term) => liveProduct(call, id).tax_class !== 'zero';
const taxableOf = (call: LedgerCall, order: SqlRow) => netMinor(termsOf(order).filter((term) => isTaxable(call, term)));

export function readOrder(call: LedgerCall, id: string) {
  const order = findOrder(call, id);
  const sale = saleOf(call, order);
  const others = othersOf(call, order).map(({ id, title }) => ({ id, title }));
  return {
    ...tell(order, 'id version title status status_reason table_id net_minor created_at'),
    taxable_minor: taxableOf(call, order),
    currency: call.tenant.currency,
    ...(order.table_id && { table: { name: order.table_name } }),
    also_open: others.map(({ title }) => title),
    rounds: others,
    terms: termsOf(order),
    ...(sale && {
      settlement: {
        sale_id: sale.id,
        invoice_no: sale.invoice_no,
        status: sale.status,
        total_minor: String(sale.total_minor),
        payment_method: order.payment_method,
        change_minor: changeOf(order, sale),
      },
    }),
  };
}

/** What the guests have paid into a cashier session, for whoever counts its cash. What they got back since isn't in it. */
export function takingsOf(call: Call, session: unknown) {
  const rows = call.book.all(
    `SELECT r.payment_method AS method, SUM(s.total_minor - COALESCE((
        SELECT SUM(d.total_minor) FROM server_documents d
        WHERE d.source_id = s.id AND +d.kind = 'return' AND d.status <> 'void'), 0)) AS total
      FROM server_restaurant_orders r
      JOIN server_billings b ON b.kind = ? AND b.source_id = r.id
      JOIN sales s ON s.id = b.sale_id
      WHERE r.session_id = ? AND s.status = 'posted' GROUP BY r.payment_method`,
    [KIND, String(session)],
  );
  const taken = (method: string) => String(rows.find((row) => row.method === method)?.total ?? 0);
  return { cash_minor: taken('cash'), bank_minor: taken('bank'), currency: call.tenant.currency };
}

const KIND = 'restaurant_order';

const sourceOf = (order: SqlRow) => ({
  kind: KIND,
  id: String(order.id),
  name: String(order.title),
  isPricedByBusiness: true,
});
const saleOf = (call: LedgerCall, order: SqlRow) => billingsOf(call, sourceOf(order)).at(-1);
const changeOf = (order: SqlRow, sale: SqlRow) => String(Number(order.tendered_minor) - Number(sale.total_minor));

/** Takes an order at the prices of the menu as it stands. */
export function takeOrder(call: Call, { id = uuidv7(), ...order }: NewOrder) {
  if (!askedBefore(call, id, order)) addOrder(call, id, order);
  // Pages prove the answer by the lines in the order of the menu's ids.
  const { terms, ...taken } = readOrder(call, id);
  return { ...taken, terms: terms.sort((one, other) => one.menu_id.localeCompare(other.menu_id)) };
}

function addOrder(call: Call, id: string, { title: asked, table_id: seat, joins, lines }: NewOrder): void {
  const guests = joins ? latestOfParty(call, findOrder(call, joins)) : undefined;
  // They may have changed tables since somebody wrote down what they want.
  const table_id = guests?.table_id ?? seat;
  const title =
    seat && guests && table_id !== seat ? calledAt(asked, TABLES.find(call, seat)?.name, guests.table_name) : asked;
  const isOpen = guests !== undefined && nextOf(guests).length > 0;
  if (table_id && !isOpen) freeTable(call, String(table_id));
  const terms = lines.map((line) => termOf(call, line));
  insert(call.book, 'server_restaurant_orders', {
    id,
    title: isOpen ? roundOf(call, guests, title) : title,
    table_id: table_id ?? null,
    party_id: guests ? partyOf(guests) : null,
    terms: JSON.stringify(terms),
    net_minor: exactToNumber(BigInt(netMinor(terms)), 'The order'),
    created_at: call.now.toISOString(),
  });
  recordChange(call, { entity: 'restaurant_order', id, action: 'create' });
}

/** The first order of the guests who ordered this. */
const partyOf = ({ id, party_id }: SqlRow) => party_id ?? id ?? null;

/** The order that says where these guests sit: one that they have still to pay, else the one that they paid last. */
function latestOfParty(call: LedgerCall, order: SqlRow): SqlRow {
  const party = partyOf(order);
  const latest = call.book.get(
    `SELECT ${columns} FROM server_restaurant_orders r ${join}
      LEFT JOIN server_billings b ON b.kind = ? AND b.source_id = r.id
      WHERE r.id = ? OR r.party_id = ? ORDER BY r.status IN ('settled', 'cancelled'), b.rowid DESC LIMIT 1`,
    [KIND, party, party],
  );
  return latest ?? order;
}

function termOf(call: Call, line: NewOrder['lines'][number]): Term {
  const { menu_id, quantity, preparation_note = '' } = line;
  const item = orderedItem(call, menu_id, line.unit_minor);
  const scaled = qtyToScaled(quantity);
  if (scaled <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
  const qty = writeShortDecimal(scaled, QTY_DECIMALS);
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

/** Only a sale takes goods out of the stock by itself, and there is none without a price. */
const FREE =
  'This order costs nothing, so there is nothing to pay. Cancel it, and take its goods out of the stock by an adjustment.';
const NOT_POSSIBLE = 'This order cannot make that change.';
const nextOf = ({ status }: SqlRow) => nextStatuses({ status: String(status) });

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

/** Two waiters may take a further order of the same guests at once. The kitchen has to tell them apart. */
function roundOf(call: LedgerCall, guests: SqlRow, title: string): string {
  const open = [guests, ...othersOf(call, guests)].map((order) => String(order.title));
  return open.includes(title) ? nextRound(title, guests.table_name, open) : title;
}

/** What the same guests have ordered besides, and not paid yet. */
function othersOf(call: LedgerCall, order: SqlRow): SqlRow[] {
  if (!order.table_id) return [];
  // Once an order is over, the next guests may sit at its table.
  const [where, values] =
    nextOf(order).length > 0
      ? ['r.table_id = ?1', [order.table_id]]
      : ['(r.id = ?1 OR r.party_id = ?1)', [partyOf(order)]];
  return call.book.all(
    `SELECT ${columns} FROM server_restaurant_orders r ${join}
      WHERE ${where} AND r.id <> ?2 AND r.status NOT IN ('settled', 'cancelled') ORDER BY r.rowid`,
    [...values, order.id ?? null],
  );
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

interface Payment {
  readonly expected_version: number;
  readonly session_id: string;
  readonly sale_date: string;
  /** What the person, or the device, knew the order to cost. */
  readonly expected_net: string;
  readonly payment_method: 'cash' | 'bank';
  readonly tendered: string;
  readonly tax_code: string;
  readonly tax_amount: string;
  /** A device took the money without a connection, with this tax. The guests are gone. */
  readonly paid_offline?: boolean | undefined;
}

/** Bills a served order as one sale that is paid at once. */
export function settleOrder(call: Call, id: string, payment: Payment) {
  const { status, session_id: till, title } = findOrder(call, id);
  if (status === 'settled' && till !== payment.session_id) {
    refuse(409, 'ALREADY_BILLED', ['{name} is paid already. Take no money for it again.', { name: String(title) }]);
  }
  if (!askedBefore(call, `payment of ${id}`, payment)) {
    const order = latestOrder(call, id, payment.expected_version);
    if (order.status !== 'served') refuse(409, 'ORDER_NOT_SERVED', 'Mark the order served before taking payment.');
    if (order.net_minor === 0) refuse(409, 'ORDER_FREE', FREE);
    needSession(call, payment.session_id);
    payOrder(call, order, payment);
  }
  const settled = findOrder(call, id);
  const sale = saleOf(call, settled) ?? {};
  return {
    order_id: id,
    sale_id: sale.id,
    invoice_no: sale.invoice_no,
    ...tell(settled, 'session_id payment_method net_minor tendered_minor'),
    currency: call.tenant.currency,
    total_minor: String(sale.total_minor),
    change_minor: changeOf(settled, sale),
  };
}

function payOrder(call: Call, order: SqlRow, payment: Payment): void {
  const { session_id, payment_method, sale_date: invoice_date, paid_offline: isCharged } = payment;
  const bill = { ...payment, invoice_date };
  const { terms, lineTax } = billTerms(call, bill, Number(taxableOf(call, order)), { isCharged });
  const billed = billSource(
    call,
    sourceOf(order),
    {
      ...terms,
      paymentMethod: payment_method,
      notes: String(order.title),
      items: termsOf(order).map((term) => ({
        productId: term.product_id,
        qty: term.quantity,
        unitPriceMinor: Number(term.unit_minor),
        ...lineTax(isTaxable(call, term)),
      })),
    },
    minorOf(call, payment.expected_net),
  );
  if ('taxMinor' in terms) {
    const taxable = termsOf(order).map((term) => (isTaxable(call, term) ? BigInt(term.net_minor) : 0n));
    keepTaxOfLines(call, billed.sale_id, terms.taxMinor, taxable);
  }
  const tendered_minor = minorOf(call, payment.tendered);
  const change = tendered_minor - Number(billed.total_minor);
  if (change < 0 || (change > 0 && payment_method === 'bank')) {
    const why =
      change < 0 ? 'The order comes to {total}. Less was tendered.' : 'A bank payment must be exactly {total}.';
    refuse(422, 'TENDER_MISMATCH', [why, { total: majorText(call, billed.total_minor) }]);
  }
  changeOrder(call, order, { status: 'settled', session_id, payment_method, tendered_minor });
}

function latestOrder(call: LedgerCall, id: string, seen: number): SqlRow {
  const order = findOrder(call, id);
  needLatest(order.title, Number(order.version), seen);
  return order;
}

const changeOrder = (call: Call, order: SqlRow, terms: Parameters<typeof changeVersion>[3]) =>
  changeVersion(
    call,
    { entity: 'restaurant_order', table: 'server_restaurant_orders', name: String(order.title) },
    order,
    terms,
    { seen: undefined },
  );
