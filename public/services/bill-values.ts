/*
 * Reads the server's answers about supplier bills into checked values, and holds the answer to a
 * change against what the person reviewed. `readBillSummary` settles identity, date, currency and
 * totals first; `readBillDetail` then reads the lines with that date and currency. The
 * confirmations compare an answer with the bill read earlier, or with the terms of a new one, and
 * refuse it when they differ. Totals and unit prices are compared as minor units, not as text.
 * `billDraftSourceBody` turns a draft back into a request body, which `confirmBillUpdated` can
 * compare with the server's draft.
 */
import { percentUnits } from '../../packages/shared/exact-text.ts';
import { type Fields, isIdentityText, isOneOf, isText, must, readFields } from './answers/answer-reading.ts';
import {
  type ConfirmedAnswer,
  isReversed,
  refuseAnswer,
  type TradeDocument,
  totalOf,
  tradeDocumentReading,
} from './answers/trade-document-reading.ts';
import { amountMinor, financialDate } from './financial-summary.ts';
import { saleQuantity } from './pos-cart-values.ts';

export type BillStatus = 'draft' | 'received' | 'partial' | 'paid' | 'void';

/** A supplier's bill as the server has it. */
export interface Bill extends TradeDocument<BillStatus> {
  readonly bill_number: string;
  readonly supplier_name: string;
  readonly due_date: string | null;
  readonly po_reference: string | null;
}

export interface BillLine {
  readonly description: string;
  readonly quantity: string;
  readonly price_mode: 'exclusive' | 'inclusive';
  readonly tax_code: string;
  readonly unit_price_exact: string;
  readonly account_id: string;
  /** At most two decimals. */
  readonly discountPercent: string | number;
  /** At most four decimals. */
  readonly taxPercent: string | number;
  readonly account_name?: unknown;
}

export interface BillDetail extends Bill {
  readonly lines: readonly BillLine[];
}

/** What is sent to change a draft. Amounts and percentages are texts as typed. */
export interface BillBody {
  party_id: string;
  issue_date: string;
  due_date?: string | null;
  po_reference?: string | null;
  items: readonly BillItem[];
}

export interface BillItem {
  description: string;
  quantity: string;
  unit_price: string;
  discount_percent: string;
  tax_percent: string;
  tax_code: string;
  price_mode: 'exclusive' | 'inclusive';
  account_id: string;
}

/**
 * The names under which an answer may carry the bill's identity; the confirmations look it up by
 * the same list as the reading.
 */
const ID = ['id', 'billId'];
const NUMBER = ['bill_number', 'billNumber'];
const DISCOUNT_DECIMALS = 2;
const TAX_DECIMALS = 4;

/** What the two lists of one answer are compared by. */
const LISTED = [
  'id',
  'bill_number',
  'date',
  'currency',
  'status',
  'party_id',
  'supplier_name',
  'total',
  'amount_paid',
  'amount_due',
  'due_date',
  'po_reference',
];

const isStatus = isOneOf('draft', 'received', 'partial', 'paid', 'void');
const isPriceMode = isOneOf('exclusive', 'inclusive');
const metadata = must(isText, 'Bill metadata is unavailable', refuseAnswer);

/**
 * Binds the shared reading of trade documents to bills: how a day is read, and the text for each
 * kind of refusal. A value that `financialDate` can't read as a day is refused here, so the code
 * below can rely on having a date.
 */
const bills = tradeDocumentReading({
  day: (value) => financialDate(value) ?? refuseAnswer('Bill date is unavailable'),
  data: 'Bill data is unavailable',
  missing: 'Bill source field is unavailable',
  aliases: 'Bill source aliases do not match',
  identity: 'Bill identity is unavailable',
  terms: 'Bill currency or status is unavailable',
  amount: 'Bill amount is invalid',
  totals: 'Bill totals do not reconcile',
  list: 'Bill list is unavailable',
  repeated: 'Bill identity is duplicated',
  lists: 'Bill list aliases do not match',
  lines: 'Bill lines are unavailable',
});

/**
 * Without an `expectedId` any bill is accepted, as for the rows of a list. Date and currency are
 * read before the totals, because the totals are read in that currency for that day.
 */
export function readBillSummary(answer: unknown, expectedId: string | null = null): Bill {
  const source = bills.record(answer);
  const id = bills.text(source, ID);
  const bill_number = bills.text(source, NUMBER);
  if (expectedId !== null && id !== expectedId) refuseAnswer('The selected bill identity does not match');
  const date = bills.day(source, ['issue_date', 'bill_date', 'billDate']);
  const { currency } = readFields(source, { currency: bills.identity });
  const status = bills.status(currency, source.status, isStatus);
  // The source is spread first so that the checked fields replace raw ones of the same name. Its
  // other fields stay on the bill as they were sent, unchecked.
  return {
    ...source,
    id,
    bill_number,
    date,
    currency,
    status,
    ...bills.totals(source, currency, date),
    ...readFields(source, { party_id: bills.identity }),
    supplier_name: bills.text(source, ['supplier_name', 'supplierName']),
    due_date: bills.optionalDay(source, ['due_date', 'dueDate']),
    po_reference: bills.optional(source, ['po_reference', 'poReference'], metadata),
  };
}

/** For other pages and the phone application: nothing here calls it. */
export function readBillList(answer: unknown): Bill[] {
  return bills.list(answer, 'bills', (row) => readBillSummary(row), LISTED);
}

export function readBillDetail(answer: unknown, expectedId: string): BillDetail {
  const bill = readBillSummary(answer, expectedId);
  // The summary has to come first: `readLine` takes the currency and date of the bill to read the
  // prices.
  return { ...bill, lines: bills.lines(bill, (line) => readLine(line, bill)) };
}

/** Proves that a draft was posted with the total that the person reviewed. */
export function confirmBillPosted(answer: unknown, bill: Bill): ConfirmedAnswer {
  const posted = bills.record(answer);
  if (
    bills.text(posted, ID) !== bill.id ||
    // Something may have been paid on it since the answer that was lost.
    !isOneOf('received', 'partial', 'paid')(posted.status) ||
    posted.currency !== bill.currency ||
    !isIdentityText(posted.transactionId)
  ) {
    refuseAnswer('Bill posting is unconfirmed; review the actual bill before retrying');
  }
  // Only the total is compared, not what is paid or due: a payment made after the posting changes
  // those two but leaves the total as it was.
  if (bills.confirmedTotal(posted, bill.currency, bill.date) !== totalOf(bill)) {
    refuseAnswer('Posted bill total does not match the reviewed bill');
  }
  return posted;
}

/** Proves that this very payment was recorded. */
export function confirmBillPayment(answer: unknown, bill: Bill, paymentId: string): ConfirmedAnswer {
  // The status alone would prove little, since an earlier payment also leaves a bill partial. The
  // matching `paymentId` is what ties the answer to this payment.
  const paid = bills.record(answer);
  if (
    bills.text(paid, ID) !== bill.id ||
    paid.paymentId !== paymentId ||
    paid.currency !== bill.currency ||
    !isOneOf('partial', 'paid')(paid.status)
  ) {
    refuseAnswer('Bill payment is unconfirmed; review the actual bill before retrying');
  }
  const totals = bills.confirmedTotals(paid, bill.currency, bill.date);
  // The answer must agree with the reviewed bill and also within itself. In minor units, a total
  // of 10000 with 4000 paid and 6000 due passes; with 5000 due it is refused, even though the
  // total is right.
  if (totals.total !== totalOf(bill) || totals.total !== totals.paid + totals.due) {
    refuseAnswer('Bill payment totals are unconfirmed');
  }
  return paid;
}

/** Proves that the bill was created; the reviewed total is in minor units. */
export function confirmBillCreated(
  answer: unknown,
  id: string,
  currency: string,
  date: string,
  reviewedTotal: bigint | null = null,
): ConfirmedAnswer {
  const created = bills.record(answer);
  // Any known status passes here, not just a draft, so a caller that needs a certain one has to
  // look at it.
  if (bills.text(created, ID) !== id || created.currency !== currency || !isStatus(created.status)) {
    refuseAnswer('Bill creation is unconfirmed; review the saved bill before retrying');
  }
  // Called for its check alone: the number isn't known beforehand, so there is nothing to compare
  // it with.
  bills.text(created, NUMBER);
  const total = bills.confirmedTotal(created, currency, date);
  // Null means that no total was reviewed, and only this comparison is left out. The sum of paid
  // and due is checked below in either case.
  if (reviewedTotal !== null && total !== reviewedTotal) {
    refuseAnswer('Created bill total does not match the reviewed draft');
  }
  const { paid, due } = bills.confirmedTotals(created, currency, date);
  if (total !== paid + due) refuseAnswer('Bill creation totals are unconfirmed');
  return created;
}

/** Proves that the server's draft holds what the body says: before a change the old terms, after it the new ones. */
export function confirmBillUpdated(
  answer: unknown,
  bill: Bill,
  body: BillBody,
  reviewedTotal: bigint | null = null,
): BillDetail {
  // Reading the whole detail first means that the answer passes the same checks as any bill, its
  // lines included, before it is compared.
  const saved = readBillDetail(answer, bill.id);
  if (reviewedTotal !== null && totalOf(saved) !== reviewedTotal) {
    refuseAnswer('Saved bill total does not match the reviewed draft');
  }
  // For the due date and the reference, null and left out count as the same, so a body that omits
  // them matches a bill that has none. The number of lines is compared here because the check
  // below walks through the items of the body and wouldn't notice a further saved line.
  if (
    saved.status !== 'draft' ||
    saved.bill_number !== bill.bill_number ||
    saved.currency !== bill.currency ||
    saved.party_id !== body.party_id ||
    saved.date !== body.issue_date ||
    (saved.due_date ?? '') !== (body.due_date ?? '') ||
    (saved.po_reference ?? '') !== (body.po_reference ?? '') ||
    saved.lines.length !== body.items.length
  ) {
    refuseAnswer('Saved bill does not match the reviewed draft');
  }
  // Lines are matched by position: the same lines saved in another order are refused.
  if (!body.items.every((item, at) => isSavedAs(item, saved.lines[at], saved))) {
    refuseAnswer('Saved bill lines do not match the reviewed draft');
  }
  return saved;
}

/** The body that would leave a draft as it is. */
export function billDraftSourceBody(bill: BillDetail): BillBody {
  // Percentages may be numbers on a line, but the body carries text, hence the conversion. The
  // price comes from `unit_price_exact`, the field that `readLine` has checked.
  return {
    party_id: bill.party_id,
    issue_date: bill.date,
    due_date: bill.due_date ?? '',
    po_reference: bill.po_reference ?? '',
    items: bill.lines.map((line) => ({
      description: line.description,
      quantity: line.quantity,
      unit_price: line.unit_price_exact,
      discount_percent: String(line.discountPercent),
      tax_percent: String(line.taxPercent),
      tax_code: line.tax_code,
      price_mode: line.price_mode,
      account_id: line.account_id,
    })),
  };
}

export function confirmBillReversed(answer: unknown, bill: Bill, reversalId: string): Bill {
  // Read in full, unlike the answers to a posting or a payment, so the caller gets a checked bill
  // that can take the place of the old one.
  const reversed = readBillSummary(answer, bill.id);
  if (reversed.bill_number !== bill.bill_number || !isReversed(reversed, bill, reversalId)) {
    refuseAnswer('Bill reversal is unconfirmed; review the actual bill before retrying');
  }
  return reversed;
}

/** The text of a typed amount, for the request that carries it on. */
export function billMoneyInput(value: unknown, currency: string, date: string, positive = false): string {
  if (!isText(value) || !date || !financialDate(date)) return refuseAnswer('Enter a dated exact bill amount');
  const text = value.trim();
  const minor = amountMinor(text, currency, date);
  if (minor < 0n) refuseAnswer('Bill amount is invalid');
  // Zero passes unless `positive` is set. Amounts below zero were already refused above, so
  // comparing with zero is enough.
  if (positive && minor === 0n) refuseAnswer('Enter an amount greater than zero');
  // The minor amount served only the checks. What goes on is the typed text without outer spaces:
  // 12.50 with a space on either side is returned as 12.50.
  return text;
}

function readLine(line: Fields, { currency, date }: Bill): BillLine {
  const { description, quantity, price_mode, tax_code, discountPercent, taxPercent } = line;
  if (!isText(description) || !isText(quantity) || !isPriceMode(price_mode) || !isIdentityText(tax_code)) {
    return refuseAnswer('Bill line source is incomplete');
  }
  // The result is dropped: the line keeps its quantity as sent, and `isSavedAs` converts it again
  // when it compares.
  saleQuantity(quantity);
  const unit_price_exact = bills.amountText(line, ['unit_price_exact', 'unit_price', 'unitPrice'], currency, date);
  // The line's amount is read for its check alone. It reaches the result only through the spread
  // of `line`, under the name the server used.
  bills.amountText(line, ['amount_exact', 'amount'], currency, date);
  const account_id = bills.text(line, ['account_id', 'accountId']);
  return {
    ...line,
    description,
    quantity,
    price_mode,
    tax_code,
    unit_price_exact,
    account_id,
    discountPercent: percentage(discountPercent, DISCOUNT_DECIMALS),
    taxPercent: percentage(taxPercent, TAX_DECIMALS),
  };
}

function percentage(value: unknown, decimals: number): string | number {
  // `decimals` is the limit for the kind of percentage, two for a discount and four for tax. The
  // value keeps its form: the number 7.5 stays a number and the text 7.5 stays text, so whoever
  // compares or sends it has to convert it first.
  if (percentUnits(String(value), decimals) === undefined) refuseAnswer('Bill percentage source is incomplete');
  return typeof value === 'number' ? value : String(value);
}

/**
 * Quantities, prices and percentages are converted before they are compared, so that their values
 * count and not their spelling. The other fields must be equal to the letter: a description saved
 * without a trailing space that was typed doesn't match. A missing line is ruled out first, since
 * the rest reads its fields.
 */
function isSavedAs(item: BillItem, line: BillLine | undefined, { currency, date }: Bill): boolean {
  return (
    line !== undefined &&
    line.description === item.description &&
    saleQuantity(line.quantity) === saleQuantity(item.quantity) &&
    amountMinor(line.unit_price_exact, currency, date) === amountMinor(item.unit_price, currency, date) &&
    line.account_id === item.account_id &&
    line.tax_code === item.tax_code &&
    line.price_mode === item.price_mode &&
    percentUnits(String(line.discountPercent), DISCOUNT_DECIMALS) ===
      percentUnits(item.discount_percent, DISCOUNT_DECIMALS) &&
    percentUnits(String(line.taxPercent), TAX_DECIMALS) === percentUnits(item.tax_percent, TAX_DECIMALS)
  );
}
