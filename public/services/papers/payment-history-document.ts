/*
 * Builds the voucher of one chosen payment from its party's payment history. The payment is looked
 * up again and compared with the selection, then the party is compared, and only after that are
 * the day, the amount, the method and the account read into the paper. A mismatch on the way
 * refuses the voucher, because the history may have changed since the person chose.
 */
import type { PaymentColumns } from '../../../packages/database/posting/payment.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { say } from '../../core/phrases.ts';
import {
  dayOr,
  type Fields,
  fieldsOf,
  isIdentityText,
  isList,
  isOneOf,
  isPresent,
  isText,
  must,
  optional,
  refuse,
} from '../answers/answer-reading.ts';
import type { DocumentContent } from '../merchant-document-actions.ts';
import { isSettlement } from '../parties/party-context.ts';
import { factLines, factsOf, needTodaysDecimals, paperAmounts, paperTitle } from './paper-source.ts';

/** The payment that a person chose among the documents of a party. */
export interface PaymentSelection {
  /**
   * Finds the row; the reference, the currency and the settlement flag then confirm that it is
   * still the same payment.
   */
  readonly id: string;
  /** The number that people know it by. */
  readonly reference: string;
  readonly currency: string;
  readonly partyId: string;
  /** We paid a supplier; otherwise a customer paid us. */
  readonly supplier: boolean;
  /** No money of its own: a payment that was put against a document. */
  readonly settlement: boolean;
}

/** What the voucher of each kind of payment says. */
const WORDS = {
  settlement: { title: 'Document settlement', row: 'Applied to document for {name}', total: 'Applied amount' },
  withheld: { title: 'Tax withheld', row: 'Tax withheld from {name}', total: 'Tax withheld' },
  customer: { title: 'Receipt voucher', row: 'Received from {name}', total: 'Received' },
  supplier: { title: 'Payment voucher', row: 'Paid to {name}', total: 'Paid' },
} as const;

/**
 * A kind without an entry here gets the general sentence in meaningOf.
 */
const MEANINGS: Partial<Record<keyof typeof WORDS, string>> = {
  settlement:
    'Recorded application against this invoice or bill. Its public reference is the document number, not a separate payment receipt.',
  withheld: 'Kept back from the payment for the tax office. The reference is the number of its certificate.',
};

/** The voucher of one payment, found in what the server now tells of the party's payments. */
export function paymentHistoryContent(source: unknown, selection: PaymentSelection, party: unknown): DocumentContent {
  const payment = findPayment(source, selection);
  const { currency, supplier, settlement, reference } = selection;
  // All three statuses get a paper, but only 'posted' gets the words of a completed payment;
  // another status is refused.
  const status = must(isOneOf('posted', 'void', 'pending_approval'), 'Payment status is unavailable')(payment.status);

  const { id: partyId, partyType, displayName } = fieldsOf(party);
  const type = supplier ? 'supplier' : 'customer';
  // The party is handed in apart from the payment. Without this test, the voucher could carry the
  // name of a different party or say "Received from" about a supplier.
  if (partyId !== selection.partyId || partyType !== type) refuse('Payment party identity has changed');
  const name = must(isIdentityText, 'Payment party name is unavailable')(displayName);

  const date = dayOr('Payment date is unavailable')(payment.payment_date);
  const positive = 'Payment amount must be positive';
  // paperAmounts refuses an amount below zero with this same sentence but lets zero through, so
  // zero is caught here.
  if (paperAmounts(currency, date, positive).minor(payment.amount) === 0n) refuse(positive);
  needTodaysDecimals(currency, date, 'Historical payment currency scale needs a confirmed contract');
  // The paper prints the amount as it was saved; the minor units above serve only the check.
  const amount = String(payment.amount);
  const method = must(isIdentityText, 'Payment method is unavailable')(payment.method);

  // The order decides: withheld tax comes before a settlement, and a settlement before the side of
  // the party. A supplier payment with withheld_from is titled "Tax withheld" even if it is a
  // settlement; with neither, it is a "Payment voucher".
  const kind = isPresent(payment.withheld_from) ? 'withheld' : settlement ? 'settlement' : type;
  const words = WORDS[kind];
  // A payment that isn't posted must not read as money that moved: its total says "Recorded
  // amount" instead of, say, "Received", and its notes open with the status. That matters most for
  // 'pending_approval', since paperTitle marks only drafts and void papers.
  return {
    kind: 'voucher',
    title: paperTitle(`${say(words.title)} · ${reference}`, status),
    party: name,
    partyLines: paymentLines(payment),
    currency,
    date,
    columns: ['Description', 'Method', 'Amount'],
    columnWidths: [283, 120, 120],
    amountColumns: [2],
    rows: [[say([words.row, { name }]), say(method), amount]],
    totals: [[status === 'posted' ? words.total : 'Recorded amount', amount]],
    notes: [
      meaningOf(status, kind),
      say(['Source: {source}', { source: ledgerSource(payment) }]),
      say(['External reference: {reference}', { reference: externalReference(payment) }]),
    ].join('\n'),
  };
}

/** What both papers of a payment say below its party. So far all that it states has a place of its own there. */
export const paymentLines = (payment: Fields): string[] =>
  factLines(factsOf(payment, {} satisfies PaymentColumns<OnBothPapers>));

/**
 * Columns that the two papers already print in places of their own. They are left out of what the
 * empty table in paymentLines has to cover; a further column needs a label there, or undefined, to
 * compile.
 */
type OnBothPapers =
  | ('id' | 'direction' | 'partyId' | 'amountMinor' | 'currency')
  | ('paymentDate' | 'method' | 'cashAccountId' | 'reference');

function findPayment(source: unknown, { id, reference, currency, settlement }: PaymentSelection): Fields {
  const rows = must(isList, 'Current payment history is unavailable')(fieldsOf(source).rows);
  // Entries that aren't records are skipped. Two rows with the chosen id are refused like none at
  // all, as nothing tells which one was meant.
  const [payment, ...others] = rows.filter(isRecord).filter((row) => row.id === id);
  if (!payment || others.length > 0 || !isUuid(id)) refuse('Selected payment is unavailable in current history');
  const number = must(isIdentityText, 'Public payment reference is unavailable')(payment.payment_number);
  const isSame = number === reference && payment.currency === currency;
  // The flag decides the wording of the voucher, so a payment that has since become a settlement,
  // or stopped being one, is refused.
  if (!isSame || isSettlement(payment) !== settlement) {
    refuse('Selected payment reference, currency or source has changed');
  }
  return payment;
}

function meaningOf(status: string, kind: keyof typeof WORDS): string {
  // The status takes the place of the kind's own explanation, so a void settlement says only that
  // it isn't a posted payment.
  if (status !== 'posted') return say(['Status: {status}. This is not a posted payment.', { status: say(status) }]);
  return say(MEANINGS[kind] ?? 'This voucher records the saved payment; it does not verify a provider transfer.');
}

/** The account that the money went through. */
function ledgerSource({ cash_account_id: id, cash_account_name: name }: Fields): string {
  // Only when both the id and the name are absent does the paper say so in words. One without the
  // other, such as an id with no name, is refused.
  if (!isPresent(id) && !isPresent(name)) return say('unavailable; review the original journal');
  must(isUuid, 'Payment source identity is unavailable')(id);
  return say(must(isIdentityText, 'Payment source name is unavailable')(name));
}

function externalReference(payment: Fields): string {
  // A field that wasn't sent differs from an empty one: without the key the paper says
  // "unavailable", while null or mere blanks give "none recorded".
  if (!('reference' in payment)) return say('unavailable');
  const text = optional(must(isText, 'Payment external reference is unavailable'))(payment.reference);
  return text?.trim() || say('none recorded');
}
