/*
 * Turns a stored order into the content of a printable paper, for orders from customers and orders
 * to suppliers. Both paths first match the record with the selection, then read its terms and its
 * lines, and add the amounts up again in minor units. Anything that doesn't agree is refused
 * before content is returned, so no paper comes out with figures that contradict each other.
 * Customer orders of both kinds share one function and differ in their kind, number field and
 * title.
 */
import { isUuid } from '../../../packages/shared/uuid.ts';
import { say } from '../../core/phrases.ts';
import { type Fields, isIdentityText, isPresent, must, refuse } from '../answers/answer-reading.ts';
import type { DocumentContent } from '../merchant-document-actions.ts';
import { quantityRemaining, quantityTotal, saleLineTotal, saleQuantity } from '../pos-cart-values.ts';
import {
  amountsOf,
  type DocumentSelection,
  partyOf,
  productOf,
  readOrderLines,
  readOrderTerms,
  selectedSource,
} from './commitment-source.ts';
import { sumOf } from './paper-source.ts';

/**
 * The papers of orders: what was promised, before anything is invoiced or paid. `record` is the order as the server has it
 * now. It is refused if it isn't what the person selected, or doesn't add up.
 */
export const customerPurchaseOrderContent = (record: unknown, selection: DocumentSelection): DocumentContent =>
  customerOrderContent(record, selection, { kind: 'customer_po', number: 'po_no', title: 'Customer purchase order' });

export const salesOrderContent = (record: unknown, selection: DocumentSelection): DocumentContent =>
  customerOrderContent(record, selection, { kind: 'sales_order', number: 'so_no', title: 'Sales order' });

/** An order to a supplier. */
export function purchaseOrderContent(record: unknown, selection: DocumentSelection): DocumentContent {
  // Its id, number and currency must be those of the selection, so the currency taken from the
  // selection below is also that of the record.
  const order = selectedSource(record, 'order_no', selection);
  const { currency, reference } = selection;
  const { date, about } = readOrderTerms(order);
  const basis = BASES.get(order.committed_amount_basis);
  // A supplier has to be named by id here, since a missing party would otherwise be printed as a
  // walk-in customer. A basis without a sentence of its own is refused, too, as the notes have to
  // explain what the prices include.
  if (order.po_no !== order.order_no || !isUuid(order.party_id) || !basis) {
    refuse('Selected purchase order source is unavailable');
  }
  const amounts = amountsOf(currency, date);
  const lines = readOrderLines(order.items, (line) => {
    // A line with a service id is read as a service, any other as a product.
    const name = isPresent(line.service_id) ? serviceOf(line) : productOf(line);
    const ordered = saleQuantity(line.ordered_qty);
    const received = part(line.received_qty, ordered);
    // Worked out from cost and quantity instead of read from the line: 3 at 20.00 make 60.00, and
    // a line discount of 5.00 leaves a net of 55.00.
    const gross = amounts.minor(saleLineTotal(line.unit_cost, ordered, currency, date));
    const discount = amounts.minor(line.discount);
    // Keeps the net of each line from falling below zero, where it would quietly lower the sum of
    // the others.
    if (discount > gross) refuse('Purchase order line discount exceeds its value');
    const figures = [amounts.text(line.unit_cost), amounts.write(gross), amounts.write(discount)];
    return { net: gross - discount, row: [name, ordered, received, ...figures] };
  });

  const discount = amounts.minor(order.discount);
  const committed = amounts.minor(order.committed_amount_exact);
  // Line discounts are already off at this point, so the header discount is taken from what
  // remains. Nets of 55.00 and 45.00 with a header discount of 10.00 must give a commitment of
  // exactly 90.00.
  const net = sumOf(lines.map((line) => line.net));
  if (discount > net || net - discount !== committed) refuse('Purchase order commitment does not reconcile');
  return {
    kind: 'purchase order',
    title: `${say('Purchase order')} · ${reference}`,
    party: partyOf(order, 'supplier_name'),
    currency,
    date,
    columns: ['Item', 'Ordered qty', 'Received qty', 'Unit cost', 'Gross ordered price', 'Line discount'],
    columnWidths: [139, 61, 62, 87, 87, 87],
    amountColumns: [3, 4, 5],
    quantityColumns: [1, 2],
    rows: lines.map(({ row }) => row),
    totals: [
      ['Header discount', amounts.write(discount)],
      ['Ordered commitment', amounts.write(committed)],
    ],
    notes: `${say(basis)} ${say(RECEIPT_DECIDES)} ${about}`,
  };
}

export const RECEIPT_DECIDES =
  'Final bill and tax are calculated on receipt. This order does not record a purchase or payment.';
/** Explains why quantity times price isn't the total of the line. */
export const LINES_HOLD_TAX = 'Unit prices are without tax; line totals include it.';
/** What every customer's order says of itself. */
export const COMMITMENT =
  'This is an order commitment, not an invoice or payment receipt. Delivery and invoicing are separate.';

/**
 * Keyed by unknown so that the raw field can be looked up as it is; a value that isn't listed
 * finds nothing, and the order is refused.
 */
const BASES: ReadonlyMap<unknown, string> = new Map([
  ['inclusive_prices', 'Inclusive ordered prices.'],
  ['before_receipt_tax', 'Ordered prices are before receipt tax.'],
]);

/**
 * What sets one kind of customer order apart from another.
 */
interface OrderKind {
  readonly kind: string;
  /** The field of its own number. */
  readonly number: string;
  readonly title: string;
}

/**
 * Unlike an order to a supplier, this takes the line totals as the record states them, since they
 * may hold tax that price times quantity wouldn't show. They are checked through their sum
 * instead.
 */
function customerOrderContent(
  record: unknown,
  selection: DocumentSelection,
  { kind, number, title }: OrderKind,
): DocumentContent {
  const order = selectedSource(record, 'order_no', selection);
  const { currency, reference } = selection;
  const { date, about } = readOrderTerms(order);
  // The number under the kind's own field must repeat the order number, so an order of one kind
  // can't be printed under the title of the other.
  if (order.kind !== kind || order[number] !== order.order_no) refuse('Selected sales order source is unavailable');
  const amounts = amountsOf(currency, date);
  const lines = readOrderLines(order.items, (line) => {
    const name = productOf(line);
    const ordered = saleQuantity(line.ordered_qty);
    const delivered = part(line.delivered_qty, ordered);
    // Called for its check alone: no more can be invoiced than was delivered. The paper doesn't
    // show the quantity.
    part(line.invoiced_qty, delivered);
    const total = amounts.minor(line.line_total);
    // A line without a tax amount counts as untaxed. One taxed line is enough for the notes to
    // explain that line totals include tax.
    const isTaxed = amounts.minor(line.tax_amount ?? '0') > 0n;
    return { total, isTaxed, row: [name, ordered, delivered, amounts.text(line.unit_price), amounts.write(total)] };
  });

  const subtotal = amounts.minor(order.subtotal);
  const discount = amounts.minor(order.discount);
  const tax = amounts.minor(order.tax_amount);
  const total = amounts.minor(order.total);
  const isWhole = subtotal === sumOf(lines.map((line) => line.total));
  // The header tax comes on top of what the discount leaves: a subtotal of 110.00 less 10.00 plus
  // 5.00 must equal a total of 105.00.
  if (!isWhole || discount > subtotal || subtotal - discount + tax !== total) {
    refuse('Sales order totals do not reconcile');
  }
  return {
    kind: 'report',
    title: `${say(title)} · ${reference}`,
    party: partyOf(order, 'customer_name'),
    currency,
    date,
    columns: ['Item', 'Ordered qty', 'Delivered qty', 'Unit price', 'Line commitment'],
    columnWidths: [173, 65, 65, 110, 110],
    amountColumns: [3, 4],
    quantityColumns: [1, 2],
    rows: lines.map(({ row }) => row),
    totals: [
      ['Subtotal', amounts.write(subtotal)],
      ['Header discount', amounts.write(discount)],
      ['Header tax', amounts.write(tax)],
      ['Order commitment', amounts.write(total)],
    ],
    notes: [lines.some(({ isTaxed }) => isTaxed) && say(LINES_HOLD_TAX), say(COMMITMENT), about]
      .filter(Boolean)
      .join(' '),
  };
}

/** What has come or gone of a quantity: nothing at least, and never more than all of it. */
function part(quantity: unknown, whole: string): string {
  // What remains isn't needed; the call is there for the limit it puts on the quantity.
  quantityRemaining(whole, quantity);
  return quantityTotal([quantity]);
}

/**
 * A line that names a product besides its service is refused, as it would be unclear which of them
 * was ordered.
 */
function serviceOf({ service_id: id, service_name: name, product_id }: Fields): string {
  if (!isUuid(id) || isPresent(product_id)) refuse('Order service identity is unavailable');
  return must(isIdentityText, 'Service name is unavailable')(name);
}
