/*
 * Turns the server's answer for one invoice or bill into the content of its paper. tradePaper
 * first checks that the answer is the document that was chosen, then reads status, date and exact
 * amounts, works out how tax relates to the prices, and finally builds rows and totals. Minor
 * units serve for comparing and subtracting; total, paid and due are shown in the server's own
 * text. A required value that is missing or malformed refuses the whole paper.
 */
import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { say } from '../../core/phrases.ts';
import {
  dayOr,
  type Fields,
  fieldsOf,
  isFilledText,
  isIdentityText,
  isList,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import type { DocumentContent } from '../merchant-document-actions.ts';
import { saleQuantity } from '../pos-cart-values.ts';
import { buyerLines } from './buyer-lines.ts';
import { paperAmounts, paperTitle } from './paper-source.ts';
import { withoutColon } from './sale-pdf-words.ts';
import { taxByRate, taxInPrices, taxLabel, withRates } from './tax-in-prices.ts';

/** An invoice or a bill that a person chose among the documents of a customer or supplier. */
export interface TradeSelection {
  /**
   * Also picks the title and the field that holds the number: invoice_number or bill_number.
   */
  readonly kind: 'invoice' | 'bill';
  readonly id: string;
  readonly partyId: string;
  /** The name of the party. */
  readonly party: string;
  readonly currency: string;
}

export interface TradePaper {
  readonly number: string;
  readonly content: DocumentContent;
  /** For the business's own eyes. */
  readonly notes: string;
  /** What is still to be paid. Nobody owes a draft, nor what was taken back. */
  readonly due: string | undefined;
}

const TITLES = { invoice: 'Invoice {number}', bill: 'Bill {number}' } as const;

/** The paper of the document in the figures that the server wrote. */
export function tradePaper(answer: unknown, { kind, id, partyId, party, currency }: TradeSelection): TradePaper {
  const document: Fields = fieldsOf(answer);
  const { lines, due_date: dueDate, notes, tax_amount: tax } = document;
  // The answer must match the selection in id, party and currency, or one party's figures could
  // appear under another's name, as the name on the paper comes from the selection.
  if (document.id !== id || document.party_id !== partyId || document.currency !== currency || !isList(lines)) {
    refuse('Document identity or currency does not match this party');
  }
  // A document without a number is named by its id.
  const number = String(document[`${kind}_number`] ?? id);
  const status = must(isIdentityText, 'Document status is unavailable')(document.status);
  const amount = must(isSignedDecimal, 'Exact document amount is unavailable');
  const lineAmount = must(isSignedDecimal, 'Exact line amount is unavailable');
  const isOwed = status !== 'draft' && status !== 'void';
  // Read only when something can be owed, so a draft or void document isn't refused for lacking an
  // amount due. Undefined also leaves out the Paid and Due rows below.
  const due = isOwed ? amount(document.amount_due_exact) : undefined;
  // The two kinds name their date differently; whichever is present is used, issue_date first.
  const date = dayOr('Document date is unavailable')(document.issue_date ?? document.bill_date);
  const { minor, write } = paperAmounts(currency, date, 'Document amount is invalid.');
  const total = amount(document.total_exact);
  // Missing, unreadable or zero tax becomes 0n, because Number gives NaN or 0 and neither is above
  // zero. The tax rows are then left out.
  const taxMinor = Number(tax) > 0 ? minor(tax) : 0n;
  // Derived by subtraction: a total of 1180.00 with tax of 180.00 leaves 1000.00 before tax.
  const beforeTax = minor(total) - taxMinor;
  // Compares the sum of the lines with the amount before tax. With 1000.00 before tax and 180.00
  // tax, lines of 1180.00 give "Prices include tax", lines of 1100.00 give "Some prices include
  // tax", and lines of 1000.00 give no note and thus no subtotal row.
  const words = taxInPrices(
    lines.map((line) => minor(fieldsOf(line).amount_exact)),
    beforeTax,
    taxMinor,
  );
  // One entry for each line, untaxed ones included, because names below finds the rate by
  // position. Filtering here would give lines the rate of another.
  const taxed = lines.map((line) => {
    const { tax_amount: own, taxPercent: percent } = fieldsOf(line);
    return { tax: isSignedDecimal(own) ? minor(own) : 0n, percent: isFilledText(percent) ? percent : undefined };
  });
  // The rate is added to a name only if the lines differ in rate; on a paper with one rate the
  // names stay plain.
  const names = withRates(
    lines.map((line, at) => ({ name: String(fieldsOf(line).description), percent: taxed[at]?.percent })),
  );
  // The first ten characters are the day, so a time after it is cut off.
  const until = isFilledText(dueDate) ? say(['Due {date}', { date: dueDate.slice(0, 10) }]) : '';
  return {
    number,
    due,
    notes: isFilledText(notes) ? notes : '',
    content: {
      kind,
      title: paperTitle(say([TITLES[kind], { number }]), status),
      party,
      partyLines: buyerLines(document),
      date,
      currency,
      columns: ['Description', 'Qty', 'Unit price', 'Amount'],
      columnWidths: [223, 70, 115, 115],
      amountColumns: [2, 3],
      quantityColumns: [1],
      rows: readRows(
        lines.map((line, at) => ({ ...fieldsOf(line), description: names[at] })),
        (line) => {
          const { description, quantity, unit_price_exact, amount_exact, discountPercent: percent } = fieldsOf(line);
          // With the discount, or quantity times price wouldn't be the amount of the line.
          const less = Number(percent) > 0 ? ` (${say(['Discount {percent}%', { percent: String(percent) }])})` : '';
          // A line "Desk" with a discount of 10 reads "Desk (Discount 10%)"; without a discount
          // above zero nothing is added.
          const what = `${description}${less}`;
          return [what, saleQuantity(quantity), lineAmount(unit_price_exact), lineAmount(amount_exact)];
        },
        'lines',
      ),
      totals: [
        ...(words.note ? [[words.subtotal, write(beforeTax)] as const] : []),
        ...(taxMinor > 0n ? taxByRate(taxed, taxMinor) : []).map(
          (part) => [withoutColon(taxLabel(part.percent)), write(part.tax)] as const,
        ),
        ['Total', total],
        ...(due === undefined
          ? []
          : ([
              ['Paid', amount(document.amount_paid_exact)],
              ['Due', due],
            ] as const)),
      ],
      notes: [words.note && say(words.note), until].filter(Boolean).join(' · '),
    },
  };
}
