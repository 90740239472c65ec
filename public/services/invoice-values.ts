import { powerOfTen } from '../../packages/shared/decimal.ts';
import { decimalUnits } from '../../packages/shared/exact-text.ts';
import { type Fields, isIdentityText, isOneOf, isPresent, isText, readFields } from './answers/answer-reading.ts';
import {
  type ConfirmedAnswer,
  isReversed,
  refuseAnswer,
  type TradeDocument,
  totalOf,
  tradeDocumentReading,
} from './answers/trade-document-reading.ts';
import { amountMinor, financialDate } from './financial-summary.ts';
import { quantityTotal, saleQuantity } from './pos-cart-values.ts';

export type InvoiceStatus = 'draft' | 'sent' | 'partial' | 'paid' | 'void';

/** A sales invoice as the server has it. */
export interface Invoice extends TradeDocument<InvoiceStatus> {
  readonly invoice_number: string;
  readonly customer_name: string;
  readonly due_date: string;
  readonly notes: string | null;
}

export interface InvoiceLine {
  readonly description: string;
  readonly quantity: string;
  readonly unit_price_exact: string;
  readonly amount_exact: string;
  readonly account_id: string;
  /** At most two decimals. */
  readonly discountPercent: string | number;
  /** At most four decimals. */
  readonly taxPercent: string | number;
  readonly account_name?: unknown;
  readonly tax_code?: unknown;
  readonly price_mode?: unknown;
}

export interface InvoiceDetail extends Invoice {
  readonly lines: readonly InvoiceLine[];
}

/** What is sent to change a draft. Bodies are compared as JSON text, so the order of the members counts. */
export interface InvoiceBody {
  party_id: string;
  issue_date: string;
  due_date: string;
  notes: string | null;
  items: InvoiceItem[];
}

export interface InvoiceItem {
  description: string;
  quantity: string;
  unit_price: string;
  discount_percent: string;
  tax_percent: string;
  account_id: string;
  /** Only of a line for services. */
  tax_code?: 'SVC';
  /** Only where the price holds the tax. */
  price_mode?: 'inclusive';
}

const ID = ['id', 'invoiceId'];

/** What the two lists of one answer are compared by. */
const LISTED = [
  'id',
  'invoice_number',
  'date',
  'due_date',
  'currency',
  'status',
  'party_id',
  'customer_name',
  'total',
  'amount_paid',
  'amount_due',
  'notes',
];

const isStatus = isOneOf('draft', 'sent', 'partial', 'paid', 'void');

const invoices = tradeDocumentReading({
  day: invoiceDay,
  data: 'Invoice data is unavailable',
  missing: 'Invoice source field is unavailable',
  aliases: 'Invoice aliases do not match',
  identity: 'Invoice identity is unavailable',
  terms: 'Invoice currency or status is unavailable',
  amount: 'Invoice amount is invalid',
  totals: 'Invoice totals do not reconcile',
  list: 'Invoice list is unavailable',
  repeated: 'Invoice identity is duplicated',
  lists: 'Invoice list aliases do not match',
  lines: 'Invoice lines are unavailable',
});

/**
 * A percentage as a whole number: of two decimals hundredths of a per cent, of four parts per million. These are the
 * units of the line calculator.
 */
export function invoicePercent(value: unknown, scale = 2): bigint {
  const units = scale === 2 || scale === 4 ? decimalUnits(String(value), scale) : undefined;
  if (units === undefined) {
    return refuseAnswer(`Enter a percentage from 0 to 100 with up to ${scale} decimal places`);
  }
  return units > 100n * powerOfTen(scale) ? refuseAnswer('Enter a percentage from 0 to 100') : units;
}

export function readInvoiceSummary(answer: unknown, expectedId: string | null = null): Invoice {
  const source = invoices.record(answer);
  const id = invoices.text(source, ID);
  const invoice_number = invoices.text(source, ['invoice_number', 'invoiceNumber']);
  const date = invoices.day(source, ['issue_date', 'issueDate']);
  const { currency } = readFields(source, { currency: invoices.identity });
  if (expectedId !== null && id !== expectedId) refuseAnswer('The selected invoice identity does not match');
  const status = invoices.status(currency, source.status, isStatus);
  return {
    ...source,
    id,
    invoice_number,
    date,
    currency,
    status,
    ...invoices.totals(source, currency, date),
    ...readFields(source, { party_id: invoices.identity }),
    customer_name: invoices.text(source, ['customer_name', 'customerName']),
    due_date: invoices.day(source, ['due_date', 'dueDate']),
    notes: notesOf(source),
  };
}

/** For other pages and the phone application: nothing here calls it. */
export function readInvoiceList(answer: unknown): Invoice[] {
  return invoices.list(answer, 'invoices', (row) => readInvoiceSummary(row), LISTED);
}

export function readInvoiceDetail(answer: unknown, expectedId?: string | null): InvoiceDetail {
  const invoice = readInvoiceSummary(answer, expectedId);
  return { ...invoice, lines: invoices.lines(invoice, (line) => readLine(line, invoice)) };
}

/** The body that would leave a draft as it is. */
export function invoiceDraftBody(answer: unknown): InvoiceBody {
  const { party_id, date, due_date, notes, lines } = readInvoiceDetail(answer);
  return {
    party_id,
    issue_date: date,
    due_date,
    notes,
    items: lines.map((line) => ({
      description: line.description,
      quantity: quantityTotal([line.quantity]),
      unit_price: line.unit_price_exact,
      discount_percent: String(line.discountPercent),
      tax_percent: String(line.taxPercent),
      account_id: line.account_id,
      ...(line.tax_code === 'SVC' && { tax_code: 'SVC' }),
      ...(line.price_mode === 'inclusive' && { price_mode: 'inclusive' as const }),
    })),
  };
}

/** The text of a typed amount, for the request that carries it on. */
export function invoiceMoneyInput(value: unknown, currency: string, date: unknown, positive = false): string {
  const text = String(value).trim();
  const minor = amountMinor(text, currency, invoiceDay(date));
  if (minor < 0n) refuseAnswer('Invoice amount is invalid');
  if (positive && minor === 0n) refuseAnswer('Enter an amount greater than zero');
  return text;
}

/** Proves that a draft was posted with the total that the person reviewed. */
export function confirmInvoicePosted(answer: unknown, invoice: Invoice): ConfirmedAnswer {
  const posted = invoices.record(answer);
  if (
    invoices.text(posted, ID) !== invoice.id ||
    // Something may have been paid on it since the answer that was lost.
    !isOneOf('sent', 'partial', 'paid')(posted.status) ||
    posted.currency !== invoice.currency ||
    !isIdentityText(posted.transactionId) ||
    invoices.confirmedTotal(posted, invoice.currency, invoice.date) !== totalOf(invoice)
  ) {
    refuseAnswer('It isn’t known whether the invoice was posted. Look at it before you try again');
  }
  return posted;
}

/** Proves that this very payment was recorded, or is held for a manager. */
export function confirmInvoicePayment(answer: unknown, invoice: Invoice, paymentId: string): ConfirmedAnswer {
  const paid = invoices.record(answer);
  const { status, pendingApproval: isPending } = paid;
  if (
    invoices.text(paid, ID) !== invoice.id ||
    paid.paymentId !== paymentId ||
    paid.currency !== invoice.currency ||
    !isOneOf('sent', 'partial', 'paid')(status) ||
    !isOneOf(undefined, null, true, false)(isPending)
  ) {
    refuseAnswer('It isn’t known whether the payment was saved. Look at the invoice before you try again');
  }
  const totals = invoices.confirmedTotals(paid, invoice.currency, invoice.date);
  if (
    totals.total !== totalOf(invoice) ||
    totals.total !== totals.paid + totals.due ||
    (status === 'sent' && isPending !== true)
  ) {
    refuseAnswer('It isn’t known whether the payment was saved. Look at the invoice before you try again');
  }
  return paid;
}

export function confirmInvoiceReversed(answer: unknown, invoice: Invoice, reversalId: string): Invoice {
  const reversed = readInvoiceSummary(answer, invoice.id);
  if (reversed.invoice_number !== invoice.invoice_number || !isReversed(reversed, invoice, reversalId)) {
    refuseAnswer('It isn’t known whether the invoice was taken back. Look at it before you try again');
  }
  return reversed;
}

function invoiceDay(value: unknown): string {
  const day = financialDate(value);
  return day && !day.startsWith('0000') ? day : refuseAnswer('Invoice date is unavailable');
}

/** An invoice without notes says so. */
function notesOf({ notes }: Fields): string | null {
  return isText(notes) || notes === null ? notes : refuseAnswer('Invoice notes are unavailable');
}

function readLine(line: Fields, { currency, date }: Invoice): InvoiceLine {
  const description = invoices.identity(line.description);
  const quantity = isText(line.quantity) ? line.quantity : refuseAnswer('Invoice quantity is unavailable');
  saleQuantity(quantity);
  const unit_price_exact = invoices.amountText(line, ['unit_price_exact', 'unit_price', 'unitPrice'], currency, date);
  const amount_exact = invoices.amountText(line, ['amount_exact', 'amount'], currency, date);
  const account_id = invoices.text(line, ['account_id', 'accountId']);
  const { discountPercent, taxPercent } = line;
  if (!isPresent(discountPercent) || !isPresent(taxPercent)) {
    return refuseAnswer('Invoice percentage source is unavailable');
  }
  return {
    ...line,
    description,
    quantity,
    unit_price_exact,
    amount_exact,
    account_id,
    discountPercent: percentage(discountPercent, 2),
    taxPercent: percentage(taxPercent, 4),
  };
}

function percentage(value: unknown, scale: number): string | number {
  invoicePercent(value, scale);
  return typeof value === 'number' ? value : String(value);
}
