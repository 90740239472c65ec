/*
 * Turns the server's answer for one quotation into the content of its paper, after making sure
 * that it is the quotation and customer asked for. Printed figures stay as the server wrote them.
 * Line amounts, subtotal and tax are also parsed, so that taxInPrices can choose the subtotal's
 * label and a note.
 */
import { say } from '../../core/phrases.ts';
import {
  type Fields,
  fieldsOf,
  isIdentityText,
  isList,
  isText,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { amountMinor } from '../financial-summary.ts';
import type { DocumentContent } from '../merchant-document-actions.ts';
import { taxInPrices } from './tax-in-prices.ts';

/** The paper of an offer, with every figure as the server wrote it. */
export function quotationContent(
  source: unknown,
  { id, partyId, party }: { readonly id: string; readonly partyId: string; readonly party: string },
): DocumentContent {
  const quotation: Fields = fieldsOf(source);
  const { lines, quotation_no, valid_until, notes } = quotation;
  // The customer is compared as well as the id, because `party` is printed from the caller and not
  // from the answer.
  if (quotation.id !== id || quotation.party_id !== partyId || !isList(lines)) refuse(MISMATCH);
  const number = must(isIdentityText, MISMATCH)(quotation_no);
  // Without a date this stays empty, and the filter at the notes leaves the line out.
  const until = valid_until && say(['Valid until {date}.', { date: String(valid_until) }]);
  const [date, currency] = [String(quotation.issue_date), String(quotation.currency)];
  const minor = (value: unknown) => amountMinor(value, currency, date);
  const words = taxInPrices(
    lines.map((line) => minor(fieldsOf(line).amount)),
    minor(quotation.subtotal),
    minor(quotation.tax),
  );
  // Positions in the column lists count from 0 and follow the order of each row; the widths add up
  // to 523.
  return {
    kind: 'quotation',
    title: say(['Quotation {number}', { number }]),
    party,
    date,
    currency,
    columns: ['Description', 'Qty', 'Unit price', 'Tax %', 'Amount'],
    columnWidths: [188, 60, 100, 60, 115],
    amountColumns: [2, 4],
    quantityColumns: [1, 3],
    rows: readRows(lines, (line) => {
      const { description, quantity, unit_price, discount_percent: percent, tax_percent, amount } = fieldsOf(line);
      // With the discount, or quantity times price wouldn't be the amount of the line.
      const isLess = isText(percent) && /[1-9]/.test(percent);
      // A discount of "0.00" has no digit from 1 to 9 and goes unmentioned. With "10.00", 2 at
      // 50.00 comes to 90.00, and the description says why.
      const text = isLess ? say(['{text} (discount {percent}%)', { text: String(description), percent }]) : description;
      return [text, quantity, unit_price, tax_percent, amount];
    }),
    totals: [
      [words.subtotal, String(quotation.subtotal)],
      ['Tax', String(quotation.tax)],
      ['Total', String(quotation.total)],
    ],
    notes: [words.note && `${say(words.note)}.`, until, notes, say('This is an offer, not an invoice.')]
      .filter(Boolean)
      .join('\n'),
  };
}

/**
 * Shared by the refusals for a wrong id, a wrong customer, lines that are no list and an
 * unreadable number. It may stand below its use, since it is read only when the function runs.
 */
const MISMATCH = 'Quotation does not match this customer';
