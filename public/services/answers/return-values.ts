/*
 * Checks returns of goods and credit notes on their way between the pages and the server, and
 * refuses with a sentence what doesn't fit. For a new return, the source document is read for what
 * is left of its goods, then the request is built from the chosen lines, and the answer is
 * compared with the id that was sent. Saved returns and credit notes are read in the same manner,
 * as are the answers when one is made void. Amounts and quantities go on as text, and an amount is
 * checked for its currency and day, so these two are settled before it.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { summaryCurrency } from '../financial-summary.ts';
import { needTodaysDecimals, paperAmounts } from '../papers/paper-source.ts';
import {
  dayOr,
  type Fields,
  isBoolean,
  isFilledList,
  isIdentityText,
  isList,
  isOneOf,
  isPresent,
  isText,
  must,
  optional,
  readFields,
  readRows,
  refuse,
} from './answer-reading.ts';

/** Goods come back from a customer, or go back to a supplier. */
export type ReturnType = 'customer' | 'supplier';

/** A line of goods in the body of a return. */
export interface ReturnedItem {
  readonly product_id: string;
  readonly qty: string;
}

/** What is posted for a return. `sale_id` or `purchase_id` names the document that it is made against. */
export interface ReturnBody {
  readonly id: string;
  readonly sale_id?: string;
  readonly purchase_id?: string;
  readonly return_date: string;
  readonly reason: string;
  readonly items: readonly ReturnedItem[];
  /** From where the money goes back, if the sale was to nobody known. */
  readonly cash_account_id?: string;
  /** Nobody can buy the goods any more. */
  readonly is_spoilt?: boolean;
  /** Where the goods lie that go back to the supplier; without it, where they came. */
  readonly warehouse_id?: string;
}

/**
 * What `returnRequest` starts from: the products and quantities are `unknown` until it has read
 * them.
 */
export interface NewReturn extends Pick<ReturnBody, 'cash_account_id' | 'is_spoilt' | 'warehouse_id'> {
  readonly id: string;
  readonly type: ReturnType;
  readonly sourceId: string;
  readonly date: string;
  readonly reason: string;
  readonly items: readonly { readonly product_id: unknown; readonly qty: unknown }[];
}

/** The sale or purchase whose goods can be returned. */
export interface ReturnSource {
  readonly currency: string;
  /** The number that people know it by. */
  readonly reference: string;
  /** The till or bank account that has the money of a customer whom nobody knows. */
  readonly paid_into?: string | undefined;
  /** What is left of the goods after earlier returns. */
  readonly items: readonly { readonly product_id: string; readonly name: string; readonly qty: string }[];
}

/**
 * The lookahead asks for a digit other than 0 somewhere: '0.5' and '10' pass, '0.00' doesn't. Nor
 * do '.5', '1.', '-1' or '1.23456', which has five decimals.
 */
const QUANTITY = /^(?=.*[1-9])\d+(?:\.\d{1,4})?$/;

const identity = must(isIdentityText, 'Return identity is unavailable');
const day = dayOr('Return date is unavailable');
const returnType = isOneOf('customer', 'supplier');

/** The text stays as it was written. */
export function returnQuantity(value: unknown): string {
  // Text goes to the pattern as it is, but a number only if it is whole: 3 becomes '3', while the
  // number 2.5 becomes '' and is refused, though the text '2.5' is fine.
  const text = isText(value) || Number.isSafeInteger(value) ? String(value) : '';
  return QUANTITY.test(text)
    ? text
    : refuse('Enter an exact return quantity greater than zero, with up to 4 decimal places');
}

export function readReturnDocument(record: unknown, id: string) {
  const saved = dataOf(record);
  const date = day(saved.return_date);
  const currency = identity(saved.currency);
  const { type, status } = saved;
  if (saved.id !== id || !returnType(type) || !isOneOf('posted', 'void')(status)) {
    refuse('Return identity or status does not match');
  }
  const amount = amountOn(currency, date);
  const head = readFields(saved, { return_no: identity, total: amount });
  const notTwice = uniqueProducts('Return product identity is duplicated');
  const items = readRows(
    must(isFilledList, 'Return items are unavailable')(saved.items),
    (row) => {
      const item = dataOf(row);
      const named = readFields(item, { product_id: identity, product_name: identity });
      notTwice(named.product_id);
      // Checked values come last, so they win over the raw ones of the same name; an amount sent
      // as a number leaves as text.
      return {
        ...item,
        ...named,
        ...readFields(item, { qty: returnQuantity, unit_price: amount, line_total: amount }),
      };
    },
    'items',
  );
  const others = readFields(saved, {
    tax: optional(amount),
    party_name: optional(must(isText, 'Return party is unavailable')),
    reason: optional(must(isText, 'Return reason is unavailable')),
    credit_note_no: optional(identity),
  });
  // These two don't refuse: a `given_back` that isn't text counts as none, and anything but true
  // as not spoilt.
  const refund = isText(saved.given_back) ? saved.given_back : undefined;
  const isSpoilt = saved.is_spoilt === true;
  return { ...saved, ...head, ...others, id, type, status, date, currency, items, refund, isSpoilt };
}

/** `partyId` is the party chosen in the form; empty for a sale to nobody known. */
export function readReturnSource(
  record: unknown,
  { id, type, partyId }: { readonly id: string; readonly type: ReturnType; readonly partyId: string },
): ReturnSource {
  // Without this, any other kind would be taken for a supplier's in the choice below.
  if (!returnType(type)) refuse('Return source kind is unavailable');
  const source = dataOf(record);
  const [party, number] =
    type === 'customer' ? [source.customer_id, source.invoice_no] : [source.supplier_id, source.bill_no];
  // Null and absent count as empty here, so a sale without a customer fits the `partyId` '', and a
  // sale with one doesn't.
  if (source.id !== id || source.status !== 'posted' || String(party ?? '') !== String(partyId ?? '')) {
    refuse('Choose a posted document belonging to this party');
  }
  const currency = summaryCurrency();
  if (!currency || source.currency !== currency) {
    refuse('Only goods sold in your own currency can come back here');
  }
  const notTwice = uniqueProducts('Source product identity is duplicated');
  // Lines that name no product are dropped; a row that is no record, or an empty one, still
  // refuses the whole document.
  const goods = must(
    isList,
    'Source document items are unavailable',
  )(source.items)
    .map(dataOf)
    .filter(({ product_id }) => isPresent(product_id) && product_id !== '');
  // A line without `returnable_qty` stays open, for its quantity is then taken from `qty_exact` or
  // `qty`.
  const open = goods.filter(({ returnable_qty: left }) => left !== '0');
  // Tells goods that are all used up from a document that had none, which is refused further down.
  if (open.length === 0 && goods.length > 0) refuse('Everything on this document was returned already.');
  const items = readRows(
    open,
    (item) => {
      const { product_id, product_name: name } = readFields(item, { product_id: identity, product_name: identity });
      notTwice(product_id);
      return { product_id, name, qty: returnQuantity(item.returnable_qty ?? item.qty_exact ?? item.qty) };
    },
    'items',
  );
  if (items.length === 0) refuse('Nothing of this bill can come back');
  const paid_into = isText(source.paid_into) ? source.paid_into : undefined;
  return { currency, reference: identity(number), ...(paid_into && { paid_into }), items };
}

/**
 * Builds the body to post. `identity` and `day` are called at the start only for their refusals:
 * the ids and the date go out exactly as given.
 */
export function returnRequest({ id, type, sourceId, date, reason, items, ...more }: NewReturn): ReturnBody {
  identity(id);
  identity(sourceId);
  day(date);
  if (!returnType(type) || !isFilledList(items)) refuse('Choose the original document and at least one returned item');
  if (type === 'customer' && !isIdentityText(reason)) refuse('Choose the reason for this return.');
  const notTwice = uniqueProducts('Return product identity is duplicated');
  // The three optional fields are left out when empty or false, and a warehouse goes along for a
  // supplier only.
  return {
    id,
    ...(type === 'customer' ? { sale_id: sourceId } : { purchase_id: sourceId }),
    return_date: date,
    reason,
    items: items.map((item) => {
      const product_id = identity(item.product_id);
      notTwice(product_id);
      return { product_id, qty: returnQuantity(item.qty) };
    }),
    ...(more.cash_account_id && { cash_account_id: more.cash_account_id }),
    ...(more.is_spoilt && { is_spoilt: true }),
    ...(type === 'supplier' && more.warehouse_id && { warehouse_id: more.warehouse_id }),
  };
}

/** The server's answer to a new return. */
export function confirmReturn(answer: unknown, id: string, currency: string, date: string) {
  const saved = dataOf(answer);
  if (saved.id !== id) {
    refuse('The server’s answer was for another return. See the list before you enter it again');
  }
  // The total is checked by the currency and day that the caller passes, not by what the answer
  // says of them.
  return { ...saved, ...readFields(saved, { return_no: identity, total: amountOn(currency, date) }) };
}

/**
 * Both flags have to be there as booleans, but either value will do, so a return that was void
 * already passes as well.
 */
export function confirmReturnReversal(answer: unknown, id: string) {
  const saved = dataOf(answer);
  const { status, replayed, already_reversed } = saved;
  if (saved.id !== id || status !== 'void' || !isBoolean(replayed) || !isBoolean(already_reversed)) {
    refuse('It isn’t known whether the return was taken back. See the list before you try again');
  }
  return { ...saved, id, replayed, already_reversed };
}

/** A credit note as it is right before it is made void. */
export function readCreditNote(record: unknown, id: string, reference: string, currency: string) {
  const note = dataOf(record);
  const date = day(note.issued_at);
  const { status } = note;
  const isSame = note.id === id && note.credit_no === reference && note.currency === currency;
  if (!isSame || !isOneOf('open', 'void')(status)) refuse('Credit note identity or status does not match');
  const balance = amountOn(currency, date)(note.balance);
  // Any digit but 0 means that something is left: '0.00' passes, '0.01' is refused.
  if (status === 'void' && /[1-9]/.test(balance)) refuse('Voided credit note balance is unconfirmed');
  return { ...note, id, status, balance };
}

/** `date` is the business's today. */
export function confirmCreditVoid(answer: unknown, id: string, reference: string, currency: string, date: string) {
  const note = dataOf(answer);
  if (note.id !== id || note.credit_no !== reference || note.status !== 'void') {
    refuse('It isn’t known whether the credit note was cancelled. Look at it before you try again');
  }
  return { ...note, id, released: amountOn(currency, date)(note.released) };
}

/**
 * An empty record is refused like no record at all, before any single field is looked at.
 */
function dataOf(value: unknown): Fields {
  return isRecord(value) && Object.keys(value).length > 0 ? value : refuse('Return data is unavailable');
}

/** An amount as it was saved. */
function amountOn(currency: string, date: string) {
  return (value: unknown): string => {
    needTodaysDecimals(
      currency,
      date,
      'This currency had other decimals on that date. This return can’t be saved here',
    );
    // The result isn't used: the amount goes on as it was sent, so '1250.50' stays '1250.50'.
    paperAmounts(currency, date, 'Return amount is invalid').minor(value);
    return String(value);
  };
}

/**
 * Each call starts a set of its own, so make one per document: a shared one would refuse a product
 * that stands on two of them. Ids are compared as exact text.
 */
function uniqueProducts(repeated: string): (product: string) => void {
  const seen = new Set<string>();
  return (product) => {
    if (seen.has(product)) refuse(repeated);
    seen.add(product);
  };
}
