/*
 * Writes down customers' orders of two kinds, carries them through their statuses and reads them
 * back for lists, single views and approvals of deliveries. Typed amounts become minor units of
 * the order's currency line by line, then the order is checked as a whole and kept as one document
 * with its lines as content. Progress isn't stored in those lines: deliveries and invoices are
 * read from their own records and matched by line id. Ending an order writes the status first and
 * frees its delivered goods afterwards, because the second step reads that status.
 */
import { orderCommitmentLine, orderLineHoldingTax } from '../../../packages/accounting-core/calculators/order-line.ts';
import { exactToNumber, qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SaleToPost } from '../../../packages/database/posting/sale-terms.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { OrderLine as ReadLine } from '../../../public/modules/sales/order-record.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { ORDER_WORDS, type OrderWord } from '../../../public/shared/order-states.ts';
import { reasonOf } from '../../../public/shared/reason-of.ts';
import { recordChange } from '../../business/audit.ts';
import { needPermission } from '../../business/roles.ts';
import { oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { majorText, moneyWriter, priceOf } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import {
  findOwn,
  keepDocument,
  type OwnDocument,
  ownList,
  readOwn,
  repeatedOwn,
  updateDocument,
} from '../own-documents.ts';
import { needListed, readParty } from '../parties.ts';
import { needUsualRateOn } from '../products.ts';
import { challansOf, deliveredOf } from '../stock/challans.ts';
import { readGoods } from '../stock/stock-moves.ts';
import { agreedRules, checkRegistration } from '../tax/tax-rates.ts';
import { needLatest } from '../versions.ts';
import { billedApart, salesApart } from './billed-apart.ts';
import { checkCounterLimits, withoutTax } from './counter-limits.ts';
import { freeDelivered } from './delivered-goods.ts';
import { invoicedOf, invoicesOf, netOf } from './order-invoices.ts';

/**
 * What customers committed to buy: their own purchase orders, which are delivered and invoiced in parts, and the sales orders
 * that the business writes down itself. An order moves no goods and no money; its invoice does both.
 */
export type CustomerOrderKind = keyof typeof ORDER_WORDS;

export interface NewCustomerOrder {
  /**
   * Chosen by the caller, so that the same request sent twice is recognised by it and written
   * once.
   */
  readonly id: string;
  /** The next of the series where it is empty. */
  readonly number: string;
  readonly customerId: string | undefined;
  readonly date: string;
  readonly currency: string;
  /** The discount on the whole order, as typed. */
  readonly discount: string;
  /**
   * A tax amount for the whole order, as typed. It can't stand beside a line whose rate is above
   * zero.
   */
  readonly tax: string;
  readonly papers: OrderPapers;
  readonly items: readonly {
    readonly productId: string;
    readonly qty: string | number;
    readonly unitPrice: string;
    /** Off the whole line. */
    readonly discount: string;
    /**
     * In basis points: 1500n is 15%, which `saleOf` turns into 150000 ppm.
     */
    readonly taxBps: bigint;
    /** Price and discount hold the tax. */
    readonly holdsTax?: boolean | undefined;
  }[];
}

/**
 * These go into the kept content just as they came; no amount or status depends on them.
 */
interface OrderPapers {
  readonly expected_date: string | null;
  readonly warehouse?: string | null;
  readonly salesperson?: string | null;
  readonly notes: string | null;
}

/** Amounts are minor units of the order's currency. */
export interface OrderContent extends OrderPapers {
  /**
   * The sum of the line totals, so the tax of the lines is in it, but neither the header discount
   * nor the header tax.
   */
  readonly subtotal_minor: number;
  readonly discount_minor: number;
  /**
   * Only the tax typed for the whole order. Tax worked out by rate stands in the lines.
   */
  readonly tax_minor: number;
  readonly lines: readonly OrderLine[];
}

export interface OrderLine {
  /**
   * Made anew for each line. Deliveries and invoices refer to it, so two lines of the same product
   * stay apart.
   */
  readonly id: string;
  readonly product_id: string;
  readonly product_name: string;
  readonly qty: string;
  /**
   * For a line typed with its tax inside, this is the price that the calculator gives back, not
   * the typed one.
   */
  readonly unit_price_minor: number;
  readonly discount_minor: number;
  readonly tax_minor: number;
  /** The line with its tax. */
  readonly total_minor: number;
}

export type CustomerOrder = OwnDocument<OrderContent>;

const SERIES = { customer_po: 'CPO', sales_order: 'SO' } as const;
const FIRST_STATUS = { customer_po: 'Confirmed', sales_order: 'Pending' } as const satisfies Record<string, OrderWord>;

/**
 * Returns false where the same order was written before, and true once it is newly kept. Every
 * check comes before `keepDocument`, so a refused order leaves no document behind.
 */
export function addCustomerOrder(call: LedgerCall, kind: CustomerOrderKind, order: NewCustomerOrder): boolean {
  const { id, customerId, date, currency, papers } = order;
  // The rates become text because JSON can't hold a bigint. The same `asked` is compared here and
  // kept with the document, so both must have one shape.
  const asked = { ...order, items: order.items.map((item) => ({ ...item, taxBps: String(item.taxBps) })) };
  if (repeatedOwn(call, kind, id, asked)) return false;
  if (customerId) needListed(call, customerId, 'customer');
  // Amounts are read in the order's currency, not the tenant's, as the number of decimals may
  // differ.
  const place = { tenant: { ...call.tenant, currency } };
  const lines = order.items.map((item) => lineOf(call, item, { date, currency }));
  // Adds as bigints and turns only the result into a number, so no precision is lost on the way.
  const totalOf = (amounts: readonly number[]) => exactToNumber(sum(amounts.map(BigInt)), 'An order total');
  const subtotal = totalOf(lines.map((line) => line.total_minor));
  // Line totals hold their tax, so it is taken out again to find what a header discount may take
  // off. With totals of 1150 that hold 150 of tax, the net is 1000: a discount of 1000 passes and
  // 1001 is refused.
  const net = subtotal - totalOf(lines.map((line) => line.tax_minor));
  const [discount, tax] = [priceOf(place, order.discount), priceOf(place, order.tax)];
  if (discount > net) refuse(422, 'BAD_DISCOUNT', 'Header discount exceeds the order net subtotal');
  // Looks at the rates and not at the computed tax, so a rate above zero is refused beside a
  // header tax even where its line's tax rounds to nothing.
  if (tax > 0 && order.items.some(({ taxBps }) => taxBps > 0n)) {
    refuse(422, 'AMBIGUOUS_TAX', 'Use either line tax rates or a header tax amount');
  }
  // Here the resulting amounts count: an order that comes to no tax needs no registration on its
  // date.
  if (tax > 0 || lines.some((line) => line.tax_minor > 0)) checkRegistration(call, date);
  // Its invoice takes these prices as they are. There is none in another currency.
  if (currency === call.tenant.currency) checkCounterLimits(call, saleOf(place, order, discount), true);
  // The total is the subtotal less the discount, plus the header tax. A subtotal of 1150 with 100
  // off and no header tax gives 1050; the tax of the lines isn't worked out again after the
  // discount.
  keepDocument<OrderContent>(call, {
    id,
    kind,
    number: order.number.trim() || freeNumber(call, kind),
    date,
    partyId: customerId,
    totalMinor: totalOf([subtotal - discount, tax]),
    currency,
    status: FIRST_STATUS[kind],
    asked,
    content: { ...papers, subtotal_minor: subtotal, discount_minor: discount, tax_minor: tax, lines },
  });
  return true;
}

/** What an order comes to if it is sold as it stands. */
const saleOf = (
  place: Parameters<typeof priceOf>[0],
  { date, items }: NewCustomerOrder,
  discountMinor: number,
): SaleToPost => ({
  hasLineDiscounts: true,
  saleDate: date,
  discountMinor,
  items: items.map(({ productId, qty, unitPrice, discount, taxBps, holdsTax }) => ({
    productId,
    qty,
    unitPriceMinor: priceOf(place, unitPrice),
    discountMinor: priceOf(place, discount),
    taxRatePpm: Number(taxBps) * 100,
    priceMode: holdsTax ? 'inclusive' : 'exclusive',
  })),
});

/** A customer's own number may look like one of the series. */
function freeNumber(call: LedgerCall, kind: CustomerOrderKind): string {
  // Draws from the series until a number is free among orders of the same kind, so a number that
  // was typed earlier is passed over.
  const number = nextNumber(call, SERIES[kind]);
  const taken = call.book.get('SELECT 1 FROM server_documents WHERE kind = ? AND number = ?', [kind, number]);
  return taken ? freeNumber(call, kind) : number;
}

function lineOf(
  call: LedgerCall,
  { productId, qty, unitPrice, discount, taxBps, holdsTax }: NewCustomerOrder['items'][number],
  { date, currency }: { date: string; currency: string },
): OrderLine {
  const place = { tenant: { ...call.tenant, currency } };
  // Quantities are compared and added as scaled bigints, and written back as text by
  // `quantityText`, so fractions stay exact.
  const scaled = qtyToScaled(qty);
  if (scaled <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
  const [price, off] = [priceOf(place, unitPrice), priceOf(place, discount)];
  const { name } = readGoods(call, productId);
  needUsualRateOn(call, productId, date);
  // Whatever the calculators throw becomes a refusal that names the product, so the person can
  // tell which line is at fault.
  const figures = () => {
    try {
      const terms = [BigInt(price), quantityText(scaled), BigInt(off), taxBps, currency, date] as const;
      return holdsTax
        ? orderLineHoldingTax(...terms)
        : { ...orderCommitmentLine(...terms), price: BigInt(price), discount: BigInt(off) };
    } catch (error) {
      return refuse(422, 'BAD_LINE', ['{name}: {fault}', { name, fault: [reasonOf(error)] }]);
    }
  };
  // What remains in `kept` is the price and discount: the typed ones, or for a line that holds its
  // tax, those from the calculator.
  const { tax, total, ...kept } = figures();
  return {
    id: uuidv7(),
    product_id: productId,
    product_name: name,
    qty: quantityText(scaled),
    unit_price_minor: exactToNumber(kept.price, 'An order price'),
    discount_minor: exactToNumber(kept.discount, 'An order discount'),
    tax_minor: exactToNumber(tax, 'An order tax'),
    total_minor: exactToNumber(total, 'An order line'),
  };
}

/** The person decides how far a sales order has come. */
export function setOrderStatus(call: LedgerCall, id: string, status: OrderWord, seen: number | undefined): void {
  const order = findOrder(call, 'sales_order', id);
  // Checked before the statuses are compared, so a stale view is refused even where the status
  // would stay the same.
  needLatest(order.number, order.revision, seen);
  if (status !== order.status) updateDocument(call, order, { status });
}

/**
 * Ends a customer's purchase order that was written down wrongly, or of which nothing more is delivered or invoiced. What has left
 * and isn't invoiced is again in the stock as the book has it.
 */
export function endOrder(call: Call, id: string, status: 'Closed' | 'Cancelled', seen: number | undefined): void {
  const order = findOrder(call, 'customer_po', id);
  const { number } = order;
  // Comes before the revision check: asking again for a status that the order already has does
  // nothing and isn't refused for being out of date.
  if (status === order.status) return;
  needLatest(number, order.revision, seen);
  // An end is final: a closed order can't become cancelled, nor the other way round.
  if (order.status === 'Closed' || order.status === 'Cancelled') {
    refuse(409, 'ORDER_ENDED', ['{number} is {status} already.', { number, status: [order.status.toLowerCase()] }]);
  }
  const isDelivered = deliveredOf(call, id).size > 0;
  if (status === 'Cancelled' && isDelivered) {
    refuse(409, 'ORDER_DELIVERED', ['Some of {number} is delivered already. Close it instead.', { number }]);
  }
  // Closing an order with deliveries changes what counts as available stock, so it takes the right
  // to adjust stock. Without deliveries no such right is asked for here.
  if (isDelivered) needPermission(call.role, 'inventory.adjust');
  updateDocument(call, order, { status });
  recordChange(call, {
    entity: 'customer_po',
    id,
    action: 'update',
    before: { status: order.status },
    after: { status },
  });
  // Must follow the status change: `keepDelivered` clears the order's waiting goods and notes them
  // again unless the order has ended. Run earlier, it would find the order open and put them back.
  freeDelivered(call, id);
}

/** Links a sale that was made without the order, but was the bill for what it had delivered. */
export function linkSale(call: Call, id: string, saleId: string): void {
  needPermission(call.role, 'inventory.adjust');
  const order = findOrder(call, 'customer_po', id);
  // Only a sale that was really linked leaves a trace in the audit.
  if (billedApart(call, order, saleId)) {
    recordChange(call, { entity: 'sale', id: saleId, action: 'update', after: { billed: order.number } });
  }
}

/** What is delivered says by itself how far the order has come. */
export function keepDeliveryStatus(call: LedgerCall, order: CustomerOrder): void {
  const delivered = deliveredOf(call, order.id);
  // Each line must be covered by itself; too much of one doesn't make up for another. Of lines of
  // 5 and 3 with 5 and 2 delivered, the second falls short, so the order is delivered in part.
  const isWhole = order.content.lines.every(({ id, qty }) => (delivered.get(id) ?? 0n) >= qtyToScaled(qty));
  const progress = isWhole ? 'all' : delivered.size > 0 ? 'part' : 'none';
  // A purchase order follows its deliveries both ways, back to its first status when none are
  // left. A sales order changes here only once it is whole; until then it keeps the word that a
  // person chose.
  const word = order.kind === 'customer_po' ? PROGRESS[progress] : isWhole ? 'Delivered' : order.status;
  if (word !== order.status) updateDocument(call, order, { status: word });
}

const PROGRESS = {
  none: FIRST_STATUS.customer_po,
  part: 'Partially Delivered',
  all: 'Fully Delivered',
} as const satisfies Record<string, OrderWord>;

export const findOrder = (call: LedgerCall, kind: CustomerOrderKind, id: string): CustomerOrder =>
  readOwn<OrderContent>(call, kind, id);

export const salesOrderWord = oneOf(...ORDER_WORDS.sales_order);

/**
 * The status filter takes only words of this kind of order. Each listed order has its deliveries
 * read by `tellHead`.
 */
const ordersOf = (kind: CustomerOrderKind) =>
  ownList(kind, (call) => (order: CustomerOrder) => tellHead(call, order), {
    filters: { status: [oneOf(...ORDER_WORDS[kind]), 'r.status = ?'] },
  });

export const CUSTOMER_ORDERS = ordersOf('customer_po');
export const SALES_ORDERS = ordersOf('sales_order');

/** What lists say of an order. */
function tellHead(call: LedgerCall, order: CustomerOrder, delivered = deliveredOf(call, order.id)) {
  const { id, kind, number, date, partyId, partyName, totalMinor, currency, status, revision, content } = order;
  // Adds the quantities of all lines, whatever the product. With 5 and 3 ordered and 5 and 2
  // delivered, the list shows 8, 7 and 1 remaining.
  const ordered = sum(content.lines.map(({ qty }) => qtyToScaled(qty)));
  const gone = sum([...delivered.values()]);
  return {
    id,
    kind,
    order_no: number,
    ...(kind === 'customer_po' ? { po_no: number, po_date: date } : { so_no: number }),
    order_date: date,
    expected_date: content.expected_date,
    delivery_date: content.expected_date,
    status,
    revision,
    party_id: partyId,
    party_name: partyName,
    customer_id: partyId,
    customer_name: partyName,
    total_ordered: quantityText(ordered),
    total_delivered: quantityText(gone),
    total_remaining: quantityText(ordered - gone),
    currency,
    total: moneyWriter({ tenant: { ...call.tenant, currency } })(totalMinor),
  };
}

/** The usual price of goods that are ordered for less: whoever sends them out should know. */
function lowerThan(call: LedgerCall, { currency, date }: CustomerOrder, line: OrderLine): string | null {
  // Selling prices are in the currency of the books, so an order in another one has nothing to be
  // compared with and gives null.
  const product = currency === call.tenant.currency && findMaster(call, 'product', line.product_id);
  if (!product) return null;
  const taxCode = product.tax_class === 'zero' ? 'ZERO' : 'STD';
  // The tax is taken out of the selling price at the order's date, as the price on the line is
  // kept without it.
  const usual = withoutTax(call, Number(product.selling_price_minor), taxCode, date);
  // Only the unit price counts, not the line's discount. An equal price isn't low.
  return line.unit_price_minor < usual ? majorText(call, usual) : null;
}

/** What somebody who approves a delivery of an order should see: the goods that are sold for less than usual. */
export function soldLow(call: LedgerCall, path: string) {
  // Any other path leaves `base` undefined and ends in an empty list, so callers needn't sort out
  // the paths first.
  const [, base, id = ''] = /^\/(customer-pos|sales-orders)\/([^/]+)\/deliver$/.exec(path) ?? [];
  const order = base && findOwn<OrderContent>(call, base === 'customer-pos' ? 'customer_po' : 'sales_order', id);
  if (!order) return [];
  return order.content.lines.flatMap((line) => {
    const usual_price = lowerThan(call, order, line);
    return usual_price ? [{ name: line.product_name, price: majorText(call, line.unit_price_minor), usual_price }] : [];
  });
}

/** One order with its lines, and what was delivered and invoiced of it. */
export function readCustomerOrder(call: LedgerCall, kind: CustomerOrderKind, id: string) {
  const order = findOrder(call, kind, id);
  const { partyId, currency, content } = order;
  // For amounts of the order itself. The sales listed apart are written with the call's own
  // currency instead.
  const money = moneyWriter({ tenant: { ...call.tenant, currency } });
  // Both maps have the line's id as key. The deliveries are handed on to `tellHead`, which would
  // otherwise read them a second time.
  const [delivered, invoiced] = [deliveredOf(call, id), invoicedOf(call, order)];
  const customer = partyId ? readParty(call, partyId) : undefined;
  return {
    ...tellHead(call, order, delivered),
    customer_address: customer?.address ?? null,
    customer_phone: customer?.phone ?? null,
    warehouse: content.warehouse ?? null,
    salesperson: content.salesperson ?? null,
    notes: content.notes,
    subtotal: money(content.subtotal_minor),
    discount: money(content.discount_minor),
    tax_amount: money(content.tax_minor),
    net: money(netOf(content)),
    invoiced_net: money(sum([...invoiced.values()].map(({ net }) => net))),
    tax_rules: agreedRules(call, order),
    items: content.lines.map((line) => {
      // A line without deliveries or invoices is missing from the maps and counts as zero. With 10
      // ordered, 6 delivered and 4 invoiced, 4 remain to be delivered and 2 to be invoiced.
      const [ordered, gone, billed] = [qtyToScaled(line.qty), delivered.get(line.id), invoiced.get(line.id)?.qty];
      const [deliveredQty, invoicedQty] = [gone ?? 0n, billed ?? 0n];
      return {
        id: line.id,
        product_id: line.product_id,
        product_name: line.product_name,
        qty: line.qty,
        ordered_qty: line.qty,
        delivered_qty: quantityText(deliveredQty),
        qty_delivered: quantityText(deliveredQty),
        remaining_qty: quantityText(ordered - deliveredQty),
        invoiced_qty: quantityText(invoicedQty),
        uninvoiced_qty: quantityText(deliveredQty - invoicedQty),
        unit_price: money(line.unit_price_minor),
        usual_price: lowerThan(call, order, line),
        discount: money(line.discount_minor),
        tax_amount: money(line.tax_minor),
        line_total: money(line.total_minor),
        // How the goods are taxed, whatever was agreed: an invoice on a later day may have another rate.
        tax_class: findMaster(call, 'product', line.product_id)?.tax_class ?? 'standard',
      } satisfies ReadAs<ReadLine>;
    }),
    challans: challansOf(call, id),
    invoices: invoicesOf(call, order),
    sales_apart: salesApart(call, order).map(({ id: saleId, number, date, totalMinor, goods }) => ({
      id: saleId,
      invoice_no: number,
      sale_date: date,
      total: moneyWriter(call)(totalMinor),
      items: [...goods.values()].map(({ name, qty }) => ({ product_name: name, qty: quantityText(qty) })),
    })),
  };
}
