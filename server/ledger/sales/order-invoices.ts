import {
  nextSpans,
  type OrderPart,
  type OrderPartLine,
  orderPart,
  type Span,
} from '../../../packages/accounting-core/calculators/order-part.ts';
import { invoicedOrderTax, invoicedTerms, type OrderTaxRules } from '../../../packages/accounting-core/order-tax.ts';
import type { TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { type TenderMethod, wayOfTender } from '../../../packages/accounting-core/ways-to-pay.ts';
import { qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { localStockOnHandScaled } from '../../../packages/database/posting/stock-on-hand.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { reasonOf } from '../../../public/shared/reason-of.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { moneyWriter, priceOf } from '../amounts.ts';
import { keepDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { needCurrency } from '../money/money-source.ts';
import { deliveredOf } from '../stock/challans.ts';
import { isUnregistered, taxLocations } from '../tax/tax-locations.ts';
import { agreedRules, checkRegistration, taxRuleOn } from '../tax/tax-rates.ts';
import { keepTaxSnapshot } from '../tax/tax-snapshot.ts';
import { billingsOf, billSource, needExpected } from './billing.ts';
import { checkCounterLimits } from './counter-limits.ts';
import type { CustomerOrder, OrderContent, OrderLine } from './customer-orders.ts';
import {
  type BilledLine,
  billedLines,
  billedParts,
  firstOf,
  gather,
  type KeptSpan,
  keepDelivered,
  openDeliveries,
  type PlacedGoods,
  toKeep,
} from './delivered-goods.ts';
import { keepCharged } from './returnable.ts';
import { needFullPayment, receiptOf } from './sale-body.ts';

export interface OrderInvoice {
  /** The id of the sale. */
  readonly id: string;
  readonly date: string;
  readonly method: TenderMethod;
  readonly received: string;
  /** The discount on top of what the order itself took off. */
  readonly discount: string;
  readonly notes: string;
  /** The total that the person has seen. */
  readonly expectedTotal?: string | undefined;
  readonly items: readonly { readonly lineId: string; readonly qty: string | number }[];
}

interface Billed {
  readonly qty: bigint;
  readonly net: bigint;
}

export const sourceOf = ({ id, kind, number: name }: CustomerOrder) => ({ id, kind, name });

/** What was invoiced of each line. An invoice that was taken back counts no more. */
export function invoicedOf(call: LedgerCall, { id }: CustomerOrder): ReadonlyMap<string, Billed> {
  const invoiced = new Map<string, Billed>();
  for (const line of billedLines(call, id)) {
    const { qty, net } = invoiced.get(line.line_id) ?? { qty: 0n, net: 0n };
    invoiced.set(line.line_id, { qty: qty + qtyToScaled(line.qty), net: net + BigInt(line.net_minor) });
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
  if (invoice.date < order.date) {
    refuse(422, 'ORDER_DATE', [
      '{number} is of {date}. It can be invoiced from that day on.',
      { number, date: order.date },
    ]);
  }
  const [delivered, invoiced] = [deliveredOf(call, order.id), invoicedOf(call, order)];
  if (new Set(invoice.items.map(({ lineId }) => lineId)).size < invoice.items.length) {
    refuse(422, 'REPEATED_LINE', 'Each line of the order can stand on the invoice once.');
  }

  const rules = rulesOn(call, order, invoice.date);
  const lines = invoice.items.map(({ lineId, qty }) => {
    const line = content.lines.find(({ id }) => id === lineId);
    if (!line) refuse(422, 'NOT_ON_DOCUMENT', 'One of these lines is not on this order.');
    const before = invoiced.get(lineId)?.qty ?? 0n;
    const left = (delivered.get(lineId) ?? 0n) - before;
    const now = qtyToScaled(qty);
    if (now <= 0n || now > left) {
      refuse(409, 'INVOICE_EXCEEDS_DELIVERY', [
        'Of {name} no more than {count} is delivered and not invoiced.',
        { name: line.product_name, count: quantityText(left) },
      ]);
    }
    return { line, before, now, terms: termsOn(call, line, rules) };
  });
  const further = BigInt(priceOf(call, invoice.discount));
  const part = priceOfPart(call, lines, order, { rules, invoiced, further });
  if (invoice.expectedTotal !== undefined) {
    needExpected(call, number, Number(part.total), priceOf(call, invoice.expectedTotal));
  }
  if (BigInt(priceOf(call, invoice.received)) > part.total) {
    refuse(422, 'PAYMENT_EXCEEDS_SALE', 'Payment exceeds this sale. Review the payment amount before saving.');
  }
  // The tax was agreed with the order. If the business isn't registered any more, it may not charge it.
  if (part.tax > 0n) checkRegistration(call, invoice.date);
  const open = openDeliveries(call, order.id);
  const goods = lines.map(({ line, now }) => firstOf(open.get(line.id) ?? [], now));
  const warehouseId = mostFrom(goods.flat());
  needDelivered(call, order, goods.flat());
  gather(call, goods.flat(), { date: invoice.date, placeId: warehouseId, reason: number });
  const sale = {
    id: invoice.id,
    customerId: partyId,
    warehouseId,
    saleDate: invoice.date,
    notes: invoice.notes.trim() || null,
    paymentMethod: wayOfTender(invoice.method),
    items: lines.map(({ line, now, terms }) => ({
      productId: line.product_id,
      qty: quantityText(now),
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
  if (further > 0n) checkCounterLimits(call, { ...sale, saleDate: order.date }, true);
  billSource(call, sourceOf(order), { ...sale, receipt });
  keepBilled(call, invoice.id, lines, part, goods);
  keepCharged(call, invoice.id, part.charged);
  // The papers say of each line how its goods are taxed.
  const isUntaxed = (at: number) => part.charged[at]?.tax === 0n && !isUnregistered(call, invoice.date);
  const codes = lines.map(({ line }, at) => (isUntaxed(at) && isZeroRated(call, line) ? 'ZERO' : 'STD'));
  const items = sale.items.map((item, at) => ({ ...item, taxCode: codes[at] }));
  keepTaxSnapshot(call, invoice.id, { saleDate: invoice.date, items }, taxLocations(call));
  keepDelivered(call, order.id);
}

/** Notes what of the order a sale bills, and from where those goods had left. */
export function keepBilled(
  call: LedgerCall,
  saleId: string,
  lines: readonly Taken[],
  { nets, spans }: OrderPart,
  goods: readonly (readonly PlacedGoods[])[],
): void {
  const order_lines = lines.map(
    ({ line, now }, at): BilledLine => ({
      line_id: line.id,
      qty: quantityText(now),
      net_minor: Number(nets[at]),
      at: spans.lines[at]?.map(toKeepSpan),
      places: goods[at]?.map(toKeep),
    }),
  );
  keepDetails(call, saleId, { order_lines, order_at: spans.order.map(toKeepSpan) });
}

/** An invoice has one place: the one from which most of its goods have left. */
function mostFrom(goods: readonly PlacedGoods[]): string {
  const quantities = new Map<string, bigint>();
  for (const { placeId, qty } of goods) quantities.set(placeId, (quantities.get(placeId) ?? 0n) + qty);
  const [[most] = ['']] = [...quantities].sort(([, one], [, other]) => Number(other - one));
  return most;
}

/**
 * Refuses to invoice delivered goods that aren't in the book any more. They may have been counted out of the stock, or sold once
 * more: a new count knows that they are gone, and puts that right.
 */
function needDelivered(call: LedgerCall, { number }: CustomerOrder, goods: readonly PlacedGoods[]): void {
  const wanted = new Map<string, PlacedGoods>();
  for (const part of goods) {
    const key = `${part.productId} ${part.placeId}`;
    wanted.set(key, { ...part, qty: part.qty + (wanted.get(key)?.qty ?? 0n) });
  }
  for (const { productId, placeId, qty } of wanted.values()) {
    const product = call.book.get('SELECT name, track_stock, negative_stock FROM products WHERE id = ?', [productId]);
    if (product?.track_stock !== 1 || product.negative_stock !== 'deny') continue;
    if (localStockOnHandScaled(call.book, productId, placeId) >= qty) continue;
    const place = call.book.get('SELECT name FROM warehouses WHERE id = ?', [placeId]);
    refuse(409, 'INSUFFICIENT_STOCK', [
      'There is not enough of {name} in {place}: {count} were delivered from there for {number}. Count what is there now under Stock Adjustments, then invoice.',
      { name: String(product.name), place: String(place?.name), count: quantityText(qty), number },
    ]);
  }
}

interface Taken {
  readonly line: OrderLine;
  readonly before: bigint;
  readonly now: bigint;
  readonly terms: ReturnType<typeof invoicedTerms>;
}

/** Who has left the tax register since charges nothing: otherwise delivered goods could never be invoiced. */
export function rulesOn(call: LedgerCall, order: CustomerOrder, date: string): OrderTaxRules {
  const untaxed: TaxRateRow = { tax_code: 'STD', rate_ppm: '0', mode: 'exclusive', valid_from: date };
  const present = isUnregistered(call, date) ? untaxed : taxRuleOn(call, 'STD', date);
  return { agreed: agreedRules(call, order), present };
}

export const termsOn = (call: LedgerCall, line: OrderLine, rules: OrderTaxRules) =>
  invoicedTerms(
    {
      ordered: qtyToScaled(line.qty),
      price: BigInt(line.unit_price_minor),
      discount: BigInt(line.discount_minor),
      tax: BigInt(line.tax_minor),
      isZeroRated: isZeroRated(call, line),
    },
    rules,
  );

const isZeroRated = (call: LedgerCall, { product_id }: OrderLine): boolean =>
  findMaster(call, 'product', product_id)?.tax_class === 'zero';

/** Which parts of an order its invoices hold. Older ones don't say it: they took what came next. */
function takenOf(call: LedgerCall, orderId: string) {
  const lines = new Map<string, Span[]>();
  const order: Span[] = [];
  const read = (kept: readonly KeptSpan[]) => kept.map(([from, to]): Span => [BigInt(from), BigInt(to)]);
  for (const { lines: billed, order_at } of billedParts(call, orderId)) {
    for (const { line_id: id, qty, at } of billed) {
      const before = lines.get(id) ?? [];
      lines.set(id, [...before, ...(at ? read(at) : nextSpans(before, qtyToScaled(qty)))]);
    }
    const net = sum(billed.map((line) => BigInt(line.net_minor)));
    order.push(...(order_at ? read(order_at) : nextSpans(order, net)));
  }
  return { lines, order };
}

const toKeepSpan = ([from, to]: Span): KeptSpan => [String(from), String(to)];

export function priceOfPart(
  call: LedgerCall,
  lines: readonly Taken[],
  { id, content }: CustomerOrder,
  {
    rules,
    invoiced,
    further,
  }: { readonly rules: OrderTaxRules; readonly invoiced: ReadonlyMap<string, Billed>; readonly further: bigint },
): OrderPart {
  const taken = takenOf(call, id);
  const whole = {
    net: netOf(content),
    discount: BigInt(content.discount_minor),
    tax: BigInt(content.tax_minor),
  };
  const terms = {
    ...whole,
    invoicedNet: sum([...invoiced.values()].map(({ net }) => net)),
    taken: taken.order,
    tax: invoicedOrderTax(whole, rules),
  };
  try {
    return orderPart(
      lines.map(
        ({ line, before, now, terms }): OrderPartLine => ({
          ordered: qtyToScaled(line.qty),
          invoiced: before,
          taken: taken.lines.get(line.id),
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
