/*
 * Turns an untyped journal answer into a list of rows or one posted entry, and refuses an answer
 * that fails a check. Both readers settle the day before they read an amount, because amountMinor
 * takes the currency and the day with it. For a single entry, the lines go through readLine first,
 * and then the two sides are summed and compared. Fields without a check of their own are carried
 * along as they came.
 */
import { isRecord } from '../../packages/shared/record.ts';
import {
  checkFields,
  type Fields,
  fieldsOf,
  isList,
  isPresent,
  isText,
  must,
  optional,
  readRows,
  refuse,
} from './answers/answer-reading.ts';
import { isDocumentId } from './document-identity.ts';
import { amountMinor, financialDate, sumAmounts } from './financial-summary.ts';

/** A row of the journal list. */
export interface JournalRow {
  readonly id: string;
  readonly date: string;
  readonly entry_date: string;
  readonly currency: string;
  readonly total: string;
  readonly reference?: string | null | undefined;
  readonly ref?: string | null | undefined;
  readonly memo?: string | null | undefined;
  readonly source_type?: string | null | undefined;
  /**
   * Passed on unchecked, hence unknown: whoever uses it must test its type.
   */
  readonly is_reversed?: unknown;
}

export interface JournalLine {
  readonly account_id: string;
  readonly code: string;
  readonly name: string;
  readonly debit: string;
  readonly credit: string;
  readonly memo?: unknown;
  readonly party_id?: unknown;
  readonly party_name?: unknown;
}

/** A posted entry that balances. */
export interface JournalEntry {
  readonly id: string;
  readonly date: string;
  readonly currency: string;
  readonly lines: readonly JournalLine[];
  /** The sums of the two sides. */
  readonly debit: string;
  readonly credit: string;
  readonly reference?: unknown;
  readonly ref?: unknown;
  readonly memo?: unknown;
  readonly source_type?: unknown;
  readonly is_reversed?: unknown;
}

const optionalText = optional(must(isText, 'Journal description is unavailable.'));

const DESCRIPTION = { reference: optionalText, ref: optionalText, memo: optionalText, source_type: optionalText };

export function readJournalList(answer: unknown): JournalRow[] {
  return readRows(must(isList, 'Journal register is unavailable.')(answer), (row) => {
    if (!isRecord(row) || !isDocumentId(row.id)) return refuse('Journal register identity is unavailable.');
    const day = financialDate(row.date);
    // The list needs both dates, and both must read as the same day.
    if (!day || financialDate(row.entry_date) !== day) return refuse('Journal date is unavailable.');
    if (amountMinor(row.total, row.currency, day) < 0n) refuse('Journal amount is invalid.');
    checkFields(row, DESCRIPTION);
    // A strict comparison: null in one field and nothing in the other is refused too.
    if (row.reference !== row.ref) refuse('Journal reference is inconsistent.');
    // The checked values stand after the spread, so they replace what the answer held under those
    // names.
    return { ...row, id: row.id, date: day, entry_date: day, currency: String(row.currency), total: String(row.total) };
  });
}

/** Refuses an entry that isn't the one asked for, that is in another currency or that doesn't balance. */
export function readJournalDetail(answer: unknown, id: string, currency: string): JournalEntry {
  const { lines } = fieldsOf(answer);
  if (!isRecord(answer) || answer.id !== id || !isDocumentId(id) || !isList(lines) || lines.length < 2) {
    return refuse('Selected journal identity or lines are unavailable.');
  }
  const { date, entry_date: entryDate } = answer;
  const day = financialDate(date ?? entryDate);
  // Compared as they arrived, so one day written in two ways is refused too.
  const hasTwoDates = isPresent(date) && isPresent(entryDate) && date !== entryDate;
  // An entry without a currency passes and gets the one asked for.
  const isOtherCurrency = isPresent(answer.currency) && answer.currency !== currency;
  if (!day || hasTwoDates || isOtherCurrency) return refuse('Selected journal date or currency has changed.');

  const posted = readRows(lines, (line) => readLine(fieldsOf(line), currency, day), 'lines');
  const sumOf = (side: 'debit' | 'credit') =>
    sumAmounts(
      posted.map((line) => line[side]),
      currency,
      day,
    );
  const [debit, credit] = [sumOf('debit'), sumOf('credit')];
  // A debit of 100 against credits of 60 and 40 passes; against 60 and 30 the entry is refused.
  if (debit !== credit) refuse('The selected posted journal is unbalanced.');
  return { ...answer, id, date: day, currency, lines: posted, debit, credit };
}

function readLine(line: Fields, currency: string, day: string): JournalLine {
  const { account_id, code, name, debit, credit } = line;
  if (!isDocumentId(account_id) || !isText(code) || !isText(name)) {
    return refuse('Journal account identity is unavailable.');
  }
  const [debitMinor, creditMinor] = [amountMinor(debit, currency, day), amountMinor(credit, currency, day)];
  // A line of 5 and 0 passes, and so does 0 and 0; 5 and 5 is refused, as is a negative side.
  if (debitMinor < 0n || creditMinor < 0n || (debitMinor > 0n && creditMinor > 0n)) {
    refuse('Journal sides are invalid.');
  }
  // The amounts go out as the text of what came in; the minor units serve only the check above.
  return { ...line, account_id, code, name, debit: String(debit), credit: String(credit) };
}
