import { scaleDecimal } from '../../../packages/shared/decimal.ts';
import { decimalsIn, isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { say } from '../../core/phrases.ts';
import { type Fields, fieldsOf, isFilledText, isList, refuse } from '../answers/answer-reading.ts';
import type { ExportRow } from './export-file.ts';

/** The journal of a period, for an accountant who keeps these books in another program too. */
export type JournalFormat = 'quickbooks' | 'xero' | 'excel';

interface JournalLine {
  /** Of its journal, counted from 1 in this file. Lines of one number make one entry there. */
  readonly number: number;
  readonly line: Fields;
  /** The number of the journal that it takes back; empty for one of another period. */
  readonly reverses: number | '';
  readonly hasDebit: boolean;
  readonly hasCredit: boolean;
}

const DECIMALS = 8;

/** The columns by which QuickBooks Online imports journals, then what shows the accountant where each line came from. */
export const journalExportCsvRows = (journal: Fields): ExportRow[] =>
  balancedLines(journal).map(({ number, line, reverses, hasDebit, hasCredit }) => ({
    'Journal No.': number,
    'Journal Date': line.entry_date,
    'Account Name': line.account_name,
    Debits: hasDebit ? line.debit : '',
    Credits: hasCredit ? line.credit : '',
    Description: line.memo || '',
    Name: line.party_name || '',
    'Account Code': line.account_code,
    Reference: line.reference || '',
    Currency: journal.currency,
    'Line Currency': line.line_currency || '',
    'Amount in Line Currency': line.line_amount || '',
    Reverses: reverses,
  }));

/** The columns by which Xero imports manual journals. It has one amount for both sides: credits are below zero. */
export function journalExportXeroRows(journal: Fields): ExportRow[] {
  const lines = balancedLines(journal);
  const memoOf = new Map(
    lines
      .filter(({ line }) => line.memo)
      .reverse()
      .map(({ number, line }) => [number, line.memo]),
  );
  return lines.map(({ number, line, hasDebit, hasCredit }) => {
    if (hasDebit && hasCredit) {
      refuse(say(['Journal {number} has a line with both a debit and a credit; nothing was exported.', { number }]));
    }
    const credit = hasCredit ? negated(String(line.credit)) : '0.00';
    return {
      // Xero takes lines of the same narration and date for one journal: all of a journal have its first memo, after its number.
      '*Narration': [`Journal ${number}`, memoOf.get(number)].filter(Boolean).join(' - '),
      '*Date': String(line.entry_date).split('-').reverse().join('/'),
      Description: [line.memo, line.party_name, line.reference].filter(Boolean).join(' | '),
      '*AccountCode': line.account_code,
      '*TaxRate': 'Tax Exempt',
      '*Amount': hasDebit ? line.debit : credit,
      TrackingName1: '',
      TrackingOption1: '',
      TrackingName2: '',
      TrackingOption2: '',
    };
  });
}

const ENDINGS: Readonly<Partial<Record<string, string>>> = { xero: '_xero.csv', excel: '.xlsx' };

export const journalExportFileNameFor = (
  { from, to, currency }: Fields,
  format: JournalFormat | (string & {}),
): string => `journal-lines_${from}_to_${to}_${currency}${ENDINGS[format] ?? '.csv'}`;

/** For other pages and the phone application: nothing here calls it. */
export const journalExportFileName = (journal: Fields): string => journalExportFileNameFor(journal, 'quickbooks');

/** The lines with the numbers of their journals, or a refusal: half a journal must not reach other books. */
function balancedLines({ lines, currency, consistency }: Fields): JournalLine[] {
  if (!isList(lines) || !isFilledText(currency)) refuse('The journal export is unavailable.');
  if (consistency !== 'single-snapshot') refuse('The journal export was not read in one state of the books.');
  const journals = new Map<unknown, { readonly number: number; balance: bigint }>();
  const read = lines.map(fieldsOf).map((line) => {
    const journal = journals.get(line.journal_id) ?? { number: journals.size + 1, balance: 0n };
    journals.set(line.journal_id, journal);
    const [debit, credit] = [unitsOf(line.debit), unitsOf(line.credit)];
    journal.balance += debit - credit;
    return { number: journal.number, line, hasDebit: debit !== 0n, hasCredit: credit !== 0n };
  });
  for (const { number, balance } of journals.values()) {
    if (balance === 0n) continue;
    refuse(say(['Journal {number} in this file does not balance; nothing was exported.', { number }]));
  }
  return read.map((one) => ({ ...one, reverses: journals.get(one.line.reversal_of)?.number ?? '' }));
}

function unitsOf(amount: unknown): bigint {
  if (!isSignedDecimal(amount) || decimalsIn(amount) > DECIMALS) refuse('A journal amount is unavailable.');
  return scaleDecimal(amount, 10n ** BigInt(DECIMALS));
}

const negated = (amount: string) => (amount.startsWith('-') ? amount.slice(1) : `-${amount}`);
