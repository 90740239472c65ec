import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { CodedError } from '../../../packages/shared/coded-error.ts';
import { isTakenBack, netMinor } from '../../../public/shared/restaurant-orders.ts';
import { saidOnline } from '../../http/errors.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { majorText, minorOf } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { liveProduct } from '../products.ts';
import { tell } from '../record.ts';
import { billingsOf, billSource, billTerms } from '../sales/billing.ts';
import { needSession } from '../sales/cashier-sessions.ts';
import { keepTaxOfLines } from '../sales/returnable.ts';
import { askedBefore } from '../versions.ts';
import { changeOrder, findOrder, latestOrder, ORDER, type Term, termsOf } from './order-rows.ts';

/** Why an order without a price can't be paid: only a sale takes goods out of the stock, and there is none for nothing. */
const FREE =
  'This order costs nothing, so there is nothing to pay. Cancel it, and take its goods out of the stock by an adjustment.';

/** The guests have had it by then, and whoever takes their money can't change the stock. */
const EATEN = '{reason} The owner or a manager can count it anew. Then the order can be paid.';

interface Payment {
  readonly expected_version: number;
  readonly session_id: string;
  readonly sale_date: string;
  /** What the person, or the device, knew the order to cost. */
  readonly expected_net: string;
  readonly payment_method: WayToPay;
  readonly tendered: string;
  readonly tax_code: string;
  readonly tax_amount: string;
  /** A device took the money without a connection, with this tax. The guests are gone. */
  readonly paid_offline?: boolean | undefined;
}

/** Bills a served order as one sale that is paid at once. Once that was taken back, the order can be paid anew. */
export function settleOrder(call: Call, id: string, payment: Payment) {
  const present = findOrder(call, id);
  const takenBack = billingsOf(call, sourceOf(present)).filter((sale) => sale.status === 'void');
  const isOwed = present.status === 'served' || isTakenBack(present.status, present.billing_status);
  if (present.status === 'settled' && !isOwed && present.session_id !== payment.session_id) {
    const name = String(present.title);
    refuse(409, 'ALREADY_BILLED', ['{name} is paid already. Take no money for it again.', { name }]);
  }
  const asked = [`payment of ${id}`, ...takenBack.map((sale) => sale.id)].join(' after ');
  if (!askedBefore(call, asked, payment)) {
    const order = latestOrder(call, id, payment.expected_version);
    if (!isOwed) refuse(409, 'ORDER_NOT_SERVED', 'Mark the order served before taking payment.');
    if (order.net_minor === 0) refuse(409, 'ORDER_FREE', FREE);
    needSession(call, payment.session_id);
    try {
      payOrder(call, order, payment);
    } catch (error) {
      if (!(error instanceof CodedError) || error.code !== 'INSUFFICIENT_STOCK') throw error;
      refuse(422, error.code, [EATEN, { reason: saidOnline(error) }]);
    }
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
  const taxable = taxedTerms(call, order).map((term) => Number(term.net_minor));
  const { terms, lineTax } = billTerms(call, bill, taxable, { isCharged });
  const billed = billSource(
    call,
    { ...sourceOf(order), isPaid: isCharged },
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
    const weights = termsOf(order).map((term) => (isTaxable(call, term) ? BigInt(term.net_minor) : 0n));
    keepTaxOfLines(call, billed.sale_id, terms.taxMinor, weights);
  }
  const tendered_minor = minorOf(call, payment.tendered);
  const change = tendered_minor - Number(billed.total_minor);
  if (change < 0 || (change > 0 && payment_method !== 'cash')) {
    const why =
      change < 0 ? 'The order comes to {total}. Less was tendered.' : 'A bank payment must be exactly {total}.';
    refuse(422, 'TENDER_MISMATCH', [why, { total: majorText(call, billed.total_minor) }]);
  }
  changeOrder(call, order, { status: 'settled', session_id, payment_method, tendered_minor });
}

export const isTaxable = (call: LedgerCall, { product_id: id }: Term) => liveProduct(call, id).tax_class !== 'zero';
/** What the lines come to that aren't zero-rated. */
export const taxableOf = (call: LedgerCall, order: SqlRow) => netMinor(taxedTerms(call, order));

const taxedTerms = (call: LedgerCall, order: SqlRow) => termsOf(order).filter((term) => isTaxable(call, term));

const sourceOf = (order: SqlRow) => ({
  kind: ORDER,
  id: String(order.id),
  name: String(order.title),
});
/** The sale as which an order was billed, if it was. */
export const saleOf = (call: LedgerCall, order: SqlRow) => billingsOf(call, sourceOf(order)).at(-1);
/** What the guests got back of what they tendered. */
export const changeOf = (order: SqlRow, sale: SqlRow) =>
  String(Number(order.tendered_minor) - Number(sale.total_minor));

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
    [ORDER, String(session)],
  );
  const taken = (method: string) => String(rows.find((row) => row.method === method)?.total ?? 0);
  return { cash_minor: taken('cash'), bank_minor: taken('bank'), currency: call.tenant.currency };
}
