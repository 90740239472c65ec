/*
 * Fetches a single order and turns it into the record that the order views display. `fetchOrder`
 * returns the fields as they came, for dialogs that do their own reading, and `readOrder` makes
 * the typed record from such fields. Identities and numbers go through strict readers, while
 * descriptive fields such as notes or the carrier fall back to empty text. Amounts and quantities
 * are kept as text throughout.
 */
import type { Place } from '../../components/page.ts';
import { badge } from '../../core/badge.ts';
import { say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import {
  asSent,
  dayOr,
  type Fields,
  isIdentityText,
  must,
  readFields,
  readRows,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';

/** Customers' own purchase orders, and the sales orders of the business, by their paths. */
export type OrderPath = '/customer-pos' | '/sales-orders';

/**
 * Worded by path, so a person is told which kind of order couldn't be had.
 */
const GONE = {
  '/customer-pos': 'The selected customer purchase order is unavailable',
  '/sales-orders': 'The selected sales order is unavailable',
} as const;

/** One order as the server has it now. The dialogs that deliver and invoice it take it as it came. */
export async function fetchOrder({ get }: Pick<Place, 'get'>, path: OrderPath, id: string): Promise<Fields> {
  const order: Fields = validators.itemWithChildren(
    await get(`${path}/${encodeURIComponent(id)}`),
    `GET ${path}/${id}`,
  );
  // An answer about another order is refused here, before a dialog can deliver or invoice the
  // wrong one. The comparison is strict, so an id sent as a number fails too.
  if (order.id !== id) throw new Error(GONE[path]);
  return order;
}

export type OrderRecord = ReturnType<typeof readOrder>;

const WITHOUT_TERMS = 'Order currency and date are unavailable';
const UNREADABLE = 'The lines of this order are unavailable';
const text = must(isIdentityText, UNREADABLE);
/**
 * Puts a single value through the same reading as the sums, so line figures and order totals are
 * written alike.
 */
const quantity = (value: unknown) => quantityTotal([value]);
/**
 * Anything that isn't a string becomes empty text, and surrounding blanks go, so a name of spaces
 * counts as no name.
 */
const optionalText = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

const readLine = recordOf(
  {
    id: text,
    product_name: text,
    ...asSent(
      'ordered_qty',
      'delivered_qty',
      'remaining_qty',
      'invoiced_qty',
      'unit_price',
      'usual_price',
      'line_total',
      'tax_amount',
    ),
  },
  UNREADABLE,
);

export type OrderLine = ReturnType<typeof readLine>;

/**
 * Builds the record from raw order fields. The lines are read first, because the order's `ordered`
 * and `delivered` totals are added up from them instead of being taken from the server: lines of 3
 * and 2.5 give 5.5, whatever the products are.
 */
export function readOrder(order: Fields) {
  const items = readRows(order.items as unknown[], (row) => {
    const line = readLine(row);
    // `isTaxed` looks for a non-zero digit in the text, so '0.00' and a missing amount are untaxed
    // and '0.05' is taxed. `usual` stays undefined when the server sends null, nothing or empty
    // text.
    return {
      id: line.id,
      name: line.product_name,
      ordered: quantity(line.ordered_qty),
      delivered: quantity(line.delivered_qty),
      remaining: quantity(line.remaining_qty),
      invoiced: quantity(line.invoiced_qty),
      price: String(line.unit_price),
      usual: line.usual_price ? String(line.usual_price) : undefined,
      total: String(line.line_total),
      isTaxed: /[1-9]/.test(String(line.tax_amount ?? '')),
    };
  });
  // An unreadable currency and date share one message, since amounts can't be shown without them.
  // The placeholder for the customer appears only when there is a `party_id` without a usable
  // name; with neither, the customer is empty text.
  return {
    ...readFields(order, { id: text, status: text, order_no: text, currency: must(isIdentityText, WITHOUT_TERMS) }),
    date: dayOr(WITHOUT_TERMS)(order.order_date ?? order.po_date),
    expected: order.expected_date ?? order.delivery_date,
    customer: optionalText(order.customer_name) || (order.party_id ? say('Party name unavailable') : ''),
    address: optionalText(order.customer_address),
    phone: optionalText(order.customer_phone),
    warehouse: optionalText(order.warehouse),
    salesperson: optionalText(order.salesperson),
    notes: optionalText(order.notes),
    subtotal: String(order.subtotal),
    discount: String(order.discount),
    tax: String(order.tax_amount),
    total: String(order.total),
    items,
    ordered: quantityTotal(items.map((line) => line.ordered)),
    delivered: quantityTotal(items.map((line) => line.delivered)),
    challans: linked(order.challans, (row) => ({
      id: text(row.id),
      number: text(row.challan_no),
      date: row.dispatch_date,
      vehicle: optionalText(row.vehicle_no),
      carrier: optionalText(row.carrier_name),
      status: optionalText(row.status),
    })),
    apart: linked(order.sales_apart, (row) => ({
      id: text(row.id),
      number: text(row.invoice_no),
      date: row.sale_date,
      total: String(row.total),
      goods: linked(row.items, ({ product_name: name, qty }) => `${fmt.qty(String(qty))} × ${name}`).join(', '),
    })),
    invoices: linked(order.invoices, (row) => ({
      id: text(row.id),
      number: text(row.invoice_no),
      date: row.sale_date,
      method: row.payment_method,
      total: String(row.total),
      due: String(row.balance_due),
    })),
  };
}

/** The price of a line, and the usual one where that is higher. */
export const priceCell = ({ price, usual }: OrderRecord['items'][number], { currency, date }: OrderRecord) =>
  priceBesideUsual(price, usual, (amount) => fmt.money(amount, currency, date));

/**
 * The two prices aren't compared here: any `usual` that isn't empty gets the badge, so whoever
 * supplies it decides when it applies. `money` comes from the caller, which knows the currency and
 * the day.
 */
export function priceBesideUsual(price: string, usual: string | undefined, money: (amount: string) => string) {
  const mark = usual && badge(['usual price {price}', { price: money(usual) }], 'warn');
  return safeHtml(html`${money(price)} ${mark}`);
}

/**
 * Linked papers are optional: anything but an array reads as an empty list. Where there is an
 * array, each row must pass as a record before `read` sees it.
 */
function linked<Row>(rows: unknown, read: (row: Fields) => Row): Row[] {
  return Array.isArray(rows) ? readRows(rows, (row) => read(recordOf({}, UNREADABLE)(row))) : [];
}
