/*
 * Reads withholding tax certificates from a server answer and lays one out as a report document.
 * readCertificates checks that the answer is for the payment asked about and passes its rows
 * through readOne, which also defines the WithholdingCertificate type. certificateContent then
 * takes such a checked certificate and builds a table of one row, its total and the notes on its
 * standing. Failed checks here share one message.
 */
import { writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { isDigits } from '../../../packages/shared/exact-text.ts';
import { say } from '../../core/phrases.ts';
import {
  asSent,
  isFilledText,
  isList,
  isOneOf,
  isText,
  must,
  optional,
  readRows,
  recordOf,
  refuse,
} from '../answers/answer-reading.ts';
import type { DocumentContent } from '../merchant-document-actions.ts';
import { FILERS } from '../taxes/tax-rule-review/kinds.ts';
import { amountsOf } from './commitment-source.ts';

const UNAVAILABLE = 'The withholding certificate is incomplete.';
const filled = must(isFilledText, UNAVAILABLE);
const text = must(isText, UNAVAILABLE);
/**
 * One reader for both supplier and business. The name is required, while address and tax number
 * may be missing, which describe allows for.
 */
const named = recordOf({ name: text, address: optional(text), tax_number: optional(text) }, UNAVAILABLE);

/**
 * The type of a certificate is derived from this reader, so a field added or loosened here changes
 * the type for its users as well.
 */
const readOne = recordOf(
  {
    id: filled,
    number: filled,
    currency: filled,
    payment_id: filled,
    payment_no: filled,
    supplier_id: filled,
    payment_date: filled,
    issued_on: filled,
    section: filled,
    filer_status: filled,
    gross: filled,
    tax: filled,
    status: must(isOneOf('posted', 'corrected', 'void'), UNAVAILABLE),
    rate_ppm: must(isDigits, UNAVAILABLE),
    supplier: named,
    business: named,
    corrects: optional(recordOf({ number: filled }, UNAVAILABLE)),
    corrected_by: optional(text),
    reason: optional(text),
  },
  UNAVAILABLE,
);

/** That tax was withheld from a supplier's payment, as it was issued. */
export type WithholdingCertificate = ReturnType<typeof readOne>;

/**
 * Reads a bare list of certificates without tying it to a payment; an empty list passes here,
 * unlike in readCertificates.
 */
export const readCertificateRows = (rows: unknown): WithholdingCertificate[] =>
  readRows(must(isList, UNAVAILABLE)(rows), readOne);

/** Those of a payment, the latest first: at least one. */
export function readCertificates(answer: unknown, paymentId: string): WithholdingCertificate[] {
  // The list is taken over as sent and checked in the next step, row by row.
  const { payment_id, certificates } = recordOf({ payment_id: filled, ...asSent('certificates') }, UNAVAILABLE)(answer);
  const read = readCertificateRows(certificates);
  // Refuses certificates of another payment as well as an empty list, so callers can take the
  // first element without a test.
  return payment_id === paymentId && read.length > 0 ? read : refuse(UNAVAILABLE);
}

/**
 * The rate is in parts per million, and 10000 of these make one percent; hence the four decimals.
 * A rate_ppm of "55000" is 5.5 percent. BigInt can't fail here because the reader admits only
 * digits.
 */
export const rateOf = ({ rate_ppm }: Pick<WithholdingCertificate, 'rate_ppm'>): string =>
  `${writeShortDecimal(BigInt(rate_ppm), 4)}%`;

/** The paper that the supplier gets. */
export function certificateContent(certificate: WithholdingCertificate): DocumentContent {
  const { number, currency, payment_date, supplier, section, filer_status, issued_on, gross, tax } = certificate;
  // This text writes amounts and hides the validator of the same name in this function. It goes by
  // the day of the payment, while the document itself is dated by the day of issue.
  const { text } = amountsOf(currency, payment_date);
  return {
    kind: 'report',
    title: `${say('Withholding tax certificate')} · ${number}`,
    party: describe(supplier),
    currency,
    date: issued_on,
    columns: ['Payment date', 'Statutory section', 'Filer status', 'Tax rate', 'Amount', 'Tax withheld'],
    columnWidths: [75, 108, 75, 55, 105, 105],
    amountColumns: [4, 5],
    quantityColumns: [3],
    rows: [
      [payment_date, section, say(FILERS[filer_status] ?? filer_status), rateOf(certificate), text(gross), text(tax)],
    ],
    totals: [['Tax withheld', text(tax)]],
    notes: notesOf(certificate),
  };
}

/**
 * Parts that are missing or empty are filtered out, so no stray separator is left: a name alone
 * stands without a dot.
 */
const describe = ({ name, address, tax_number }: WithholdingCertificate['supplier']) =>
  [name, address, tax_number && say(['NTN or CNIC {number}', { number: tax_number }])].filter(Boolean).join(' · ');

/**
 * A certificate can both replace an earlier one and be replaced itself, so these sentences are
 * independent and may appear together.
 */
function notesOf({ status, business, payment_no, ...certificate }: WithholdingCertificate): string {
  const { corrects, corrected_by, reason } = certificate;
  // The first sentence is there for every certificate. The others yield a falsy value when they
  // don't apply, which the filter below removes before joining.
  const notes = [
    say(['Withheld by {business} from payment {number}.', { business: describe(business), number: payment_no }]),
    corrects && say(['This certificate takes the place of {number}.', { number: corrects.number }]),
    reason && say(['Reason: {reason}', { reason }]),
    corrected_by && say(['Corrected by {number}: this one no longer holds.', { number: corrected_by }]),
    status === 'void' && say('The payment was taken back: this certificate no longer holds.'),
  ];
  return notes.filter(Boolean).join(' ');
}
