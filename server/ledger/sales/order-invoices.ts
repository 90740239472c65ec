import { QTY_DECIMALS } from '../../../packages/accounting-core/calculators/exact-units.ts';
import {
  type OrderPart,
  type OrderPartLine,
  orderPart,
} from '../../../packages/accounting-core/calculators/order-part.ts';
import { invoicedTerms } from '../../../packages/accounting-core/order-tax.ts';
import { qtyToScaled } from '../../../packages/database/offline/frame-amounts.ts';
import { sum, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { reasonOf } from '../../../public/shared/reason-of.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { moneyWriter, priceOf } from '../amounts.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { needCurrency } from '../money/money-source.ts';
import { deliveredOf, dispatchPlace } from '../stock/challans.ts';
import { needStock } from '../stock/stock-moves.ts';
import { checkRegistration, taxRates } from '../tax/tax-rates.ts';
import { billingsOf, billSource } from './billing.ts';
import type { CustomerOrder, OrderContent, OrderLine } from './customer-orders.ts';
import { keepCharged } from './returnable.ts';
import { needFullPayment, receiptOf } from './sale-body.ts';

export interface OrderInvoice {
  /** Of the sale. */
  readonly id: string;
  readonly date: string;
  readonly method: 'Cash' | 'Bank' | 'Credit';
  readonly received: string;
  /** On top of what the order itself took off. */
  readonly discount: string;
  readonly notes: string;
  readonly items: readonly { readonly lineId: string; readonly qty: string | number }[];
}

/** What an invoice took of an order's line. */
interface BilledLine {
  readonly line_id: string;
  readonly qty: string;
  /** Without tax, and before what is taken off the whole order. */
  readonly net_minor: number;
}

interface Billed {
  readonly qty: bigint;
  readonly net: bigint;
}

const sourceOf = ({ id, kind, number: name }: CustomerOrder) => ({ id, kind, name });

/** What was invoiced of each line. An invoice that was taken back counts no more. */
export function invoicedOf(call: LedgerCall, order: CustomerOrder): ReadonlyMap<string, Billed> {
  const invoiced = new Map<string, Billed>();
  for (const { id, status } of billingsOf(call, sourceOf(order))) {
    const { order_lines: lines = [] } = readDetails<{ order_lines: BilledLine[] }>(call, String(id));
    for (const line of status === 'void' ? [] : lines) {
      const { qty, net } = invoiced.get(line.line_id) ?? { qty: 0n, net: 0n };
      invoiced.set(line.line_id, { qty: qty + qtyToScaled(line.qty), net: net + BigInt(line.net_minor) });
    }
  }
  return invoiced;
}

export function invoicesOf(call: LedgerCall, order: CustomerOrder) {
  const money = moneyWriter(call);
  return billingsOf(call, sourceOf(order))
    .filter(({ status }) => status !== 'void')
    .map((sale) => ({
      id: sale.id,
      invoice_no: sale.invoice_no,
      sale_date: sale.sale_date,
      payment_method: sale.payment_method,
      total: money(sale.total_minor),
      balance_due: money(Number(sale.total_minor) - Number(sale.paid_minor)),
    }));
}

/**
 * Invoices goods that were delivered: one sale, which takes them out of stock. Each part bears its share of the discounts and
 * taxes that were agreed, so that all of them come to the order's total.
 */
export function invoiceOrder(call: Call, order: CustomerOrder, invoice: OrderInvoice): void {
  const { number, status, currency, partyId, content } = order;
  if (status === 'Cancelled' || status === 'Closed') {
    refuse(409, 'ORDER_ENDED', [
      '{number} is {status}. Nothing more is invoiced for it.',
      { number, status: [status.toLowerCase()] },
    ]);
  }
  needCurrency(call, currency);
  const [delivered, invoiced] = [deliveredOf(call, order.id), invoicedOf(call, order)];
  if (new Set(invoice.items.map(({ lineId }) => lineId)).size < invoice.items.length) {
    refuse(422, 'REPEATED_LINE', 'Each line of the order can stand on the invoice once.');
  }

  const lines = invoice.items.map(({ lineId, qty }) => {
    const line = content.lines.find(({ id }) => id === lineId);
    if (!line) refuse(422, 'NOT_ON_DOCUMENT', 'One of these lines is not on this order.');
    const before = invoiced.get(lineId)?.qty ?? 0n;
    const left = (delivered.get(lineId) ?? 0n) - before;
    const now = qtyToScaled(qty);
    if (now <= 0n || now > left) {
      refuse(409, 'INVOICE_EXCEEDS_DELIVERY', [
        'Of {name} no more than {count} is delivered and not invoiced.',
        { name: line.product_name, count: textOf(left) },
      ]);
    }
    return { line, before, now, terms: termsOn(call, order, line, invoice.date) };
  });
  const part = priceOfPart(lines, order, invoiced, BigInt(priceOf(call, invoice.discount)));
  if (BigInt(priceOf(call, invoice.received)) > part.total) {
    refuse(422, 'PAYMENT_EXCEEDS_SALE', 'Payment exceeds this sale. Review the payment amount before saving.');
  }
  // It may have been agreed while the business was registered.
  if (part.tax > 0n) checkRegistration(call, invoice.date);
  const warehouseId = dispatchPlace(call, order.id, lines);
  // The form doesn't show where they have left from.
  for (const { line, now } of warehouseId ? lines : []) needStock(call, line.product_id, String(warehouseId), now);
  const sale = {
    id: invoice.id,
    customerId: partyId,
    warehouseId,
    saleDate: invoice.date,
    notes: invoice.notes.trim() || null,
    paymentMethod: invoice.method === 'Bank' ? ('bank' as const) : ('cash' as const),
    items: lines.map(({ line, now, terms }) => ({
      productId: line.product_id,
      qty: textOf(now),
      unitPriceMinor: Number(terms.price),
    })),
    discountMinor: Number(part.discount),
    taxMinor: Number(part.tax),
  };
  const isUnpaid = invoice.method === 'Credit';
  if (isUnpaid && priceOf(call, invoice.received) > 0) {
    refuse(422, 'UNPAID_WITH_MONEY', 'An unpaid invoice must have zero Amount Received.');
  }
  if (!partyId) needFullPayment(call, sale, invoice.received);
  const receipt = receiptOf(call, {
    customer_id: partyId ?? undefined,
    payment_method: invoice.method.toLowerCase(),
    amount_received: invoice.received,
  });
  billSource(call, sourceOf(order), { ...sale, receipt });
  const taken = lines.map(({ line, now }, at): BilledLine => {
    return { line_id: line.id, qty: textOf(now), net_minor: Number(part.nets[at]) };
  });
  keepDetails(call, invoice.id, { order_lines: taken });
  keepCharged(call, invoice.id, part.charged);
}

interface Taken {
  readonly line: OrderLine;
  readonly before: bigint;
  readonly now: bigint;
  readonly terms: ReturnType<typeof invoicedTerms>;
}

const termsOn = (call: LedgerCall, { date: ordered }: CustomerOrder, line: OrderLine, invoiced: string) =>
  invoicedTerms(
    {
      ordered: qtyToScaled(line.qty),
      price: BigInt(line.unit_price_minor),
      discount: BigInt(line.discount_minor),
      tax: BigInt(line.tax_minor),
      isZeroRated: findMaster(call, 'product', line.product_id)?.tax_class === 'zero',
    },
    taxRates(call),
    { ordered, invoiced },
  );

function priceOfPart(
  lines: readonly Taken[],
  { content }: CustomerOrder,
  invoiced: ReadonlyMap<string, Billed>,
  further: bigint,
): OrderPart {
  const terms = {
    net: netOf(content),
    invoicedNet: sum([...invoiced.values()].map(({ net }) => net)),
    discount: BigInt(content.discount_minor),
    tax: BigInt(content.tax_minor),
  };
  try {
    return orderPart(
      lines.map(
        ({ line, before, now, terms }): OrderPartLine => ({
          ordered: qtyToScaled(line.qty),
          invoiced: before,
          now,
          ...terms,
        }),
      ),
      terms,
      further,
    );
  } catch (error) {
    return refuse(422, 'BAD_DISCOUNT', reasonOf(error));
  }
}

/** All lines after their discounts, without tax. */
export const netOf = ({ lines }: OrderContent): bigint =>
  sum(lines.map((line) => BigInt(line.total_minor - line.tax_minor)));

const textOf = (scaled: bigint) => writeShortDecimal(scaled, QTY_DECIMALS);
