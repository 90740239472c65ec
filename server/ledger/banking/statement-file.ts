import { exponentOf } from '../../../packages/shared/currency.ts';
import { type CsvRecord, csvRecords } from '../../../public/shared/csv-records.ts';
import type { Phrase } from '../../../public/shared/fill-message.ts';
import { sideColumn } from '../../../public/shared/ledger-sides.ts';
import { plainDigits } from '../../../public/shared/search-text.ts';
import { DATE_FORMATS } from '../../../public/shared/statement-dates.ts';
import { refuse } from '../../http/refusal.ts';
import { amountReader, dayReader } from './statement-values.ts';

export const COLUMNS = ['date', 'amount', 'debit', 'credit', 'description', 'reference', 'transaction_id'] as const;
type Column = (typeof COLUMNS)[number];
/** The heading of each column that the file has. */
export type Headings = Readonly<Partial<Record<Column, string>>>;

export interface ReadingTerms {
  readonly dateFormat: (typeof DATE_FORMATS)[number];
  readonly decimalSeparator: '.' | ',';
  readonly currency: string;
  /** What the person chose. What they left out is not in the file. */
  readonly mapping?: Headings | undefined;
}

export interface StatementRow {
  /** Where it begins in the file. */
  readonly line: number;
  readonly date: string;
  readonly description: string;
  readonly reference: string;
  readonly transactionId: string;
  /** Above zero for money that came in. */
  readonly amount: number;
  /** What the account had after it, where the file says so. */
  readonly balance?: number | undefined;
}

export interface RowProblem {
  readonly line: number;
  readonly column?: string | undefined;
  readonly message: Phrase;
}

export interface StatementFile {
  readonly delimiter: string;
  readonly headers: readonly string[];
  readonly columns: Headings;
  /** The heading of the column with the balance after each row. */
  readonly balances?: string | undefined;
  readonly rows: readonly StatementRow[];
  readonly problems: readonly RowProblem[];
  /** How many rows the bank has not booked yet. They are left out. */
  readonly pending: number;
}

/** What banks call their columns, without what stands in brackets; the likeliest first. */
const NAMES: Readonly<Record<Column, readonly RegExp[]>> = {
  date: [
    /^date$/,
    /^((transaction|txn|tran|trans|trx|posting|post|booking|entry) )?date( and)?( time)?$/,
    /^date posted$/,
    /\bdate$/,
  ],
  amount: [/^(transaction |txn )?(amount|amt)$/],
  debit: [/^(debits?|withdrawals?|money out|paid out|payments?|dr)( amount| amt)?$/],
  credit: [/^(credits?|deposits?|money in|paid in|receipts?|cr)( amount| amt)?$/],
  description: [
    /^(transaction )?(description|narration|particulars)$/,
    // Beside one of those, it only says whether money came in.
    /^(transaction )?details$/,
    /^(memo|remarks|narrative|payee|text)$/,
  ],
  // "Chq/Ref No." holds either.
  reference: [/^((reference|ref|cheque|check|instrument|chq)( (no|number))?( |$))+$/],
  transaction_id: [/^(transaction|txn|trx|bank transaction|unique) id$/, /^(fitid|transaction reference)$/],
};

const DELIMITERS = [',', ';', '\t', '|'];
/** Banks write the name of the account, the period and much else above the headings. */
const PREAMBLE = 60;
/** The headings stand within so many characters. To read a long file whole for each delimiter, all others would wait. */
const START = 64 * 1024;

/** The lines of a statement as a bank exports it. Refuses a file whose columns can't be told; the person then names them. */
export function readStatementFile(text: string, terms: ReadingTerms): StatementFile {
  const { delimiter, records, head } = findHeadings(text, terms);
  const { columns } = head;
  const cell = ({ values }: CsvRecord, column: Column) =>
    values[head.cells.indexOf(columns[column] ?? '\n')]?.trim() ?? '';
  const figure = (record: CsvRecord, column: Column) => plainDigits(cell(record, column));
  const [dayOf, amountOf] = [
    dayReader(terms.dateFormat),
    amountReader(terms.decimalSeparator, exponentOf(terms.currency)),
  ];
  const balances = head.cells.find((heading) => BALANCE.test(plainHeading(heading, terms.currency)));
  const headings = head.cells.join('\n');
  const body = records
    .slice(head.at + 1)
    // Long exports repeat the headings on every page.
    .filter(({ values }) => cellsOf(values).join('\n') !== headings);
  // Some banks write what went out with a minus, in a column of its own. What they took back stands there without one.
  const signs = body.map((record) => Math.sign(amountOf(figure(record, 'debit')) ?? 0));
  const side = signs.reduce((sum, sign) => sum + sign, 0) < 0 ? 1 : -1;
  const movements = body.filter(
    (record) => /\d/.test(figure(record, 'date')) && (amountOf(figure(record, 'amount')) ?? 0) !== 0,
  );
  const isSigned = movements.some((record) => (amountOf(figure(record, 'amount')) ?? 0) < 0);
  // A bank that writes its amounts without a sign says beside them whether they went out or came in.
  const told = isSigned
    ? undefined
    : sideColumn(head.cells, head.cells.indexOf(columns.amount ?? '\n'), (at) =>
        movements.map(({ values }) => sideWord(values[at])),
      );

  let pending = 0;
  const rows: StatementRow[] = [];
  const problems: RowProblem[] = [];
  let undated: RowProblem[] = [];
  for (const record of body) {
    const { line } = record;
    const refuseRow = (column: Column, message: string) =>
      void problems.push({ line, column: columns[column] ?? column, message });
    if (record.unterminated) {
      problems.push({ line, message: 'A quotation mark in this row is never closed.' });
      continue;
    }
    const amounts = (['amount', 'debit', 'credit'] as const).flatMap((column) => {
      const written = figure(record, column);
      // A dash stands for nothing.
      return /\d/.test(written) ? [{ column, minor: amountOf(written) }] : [];
    });
    // A balance or a remark, not a movement.
    if (amounts.every(({ minor }) => minor === 0)) continue;
    if (record.values.some((value) => PENDING.test(value))) {
      pending += 1;
      continue;
    }
    const written = figure(record, 'date');
    if (!/\d/.test(written)) {
      undated.push({ line, column: columns.date, message: 'This row has no date.' });
      continue;
    }
    // Rows without a date are wrong only if a row with a date follows. At the end they are the totals below the table.
    problems.push(...undated);
    undated = [];
    const date = dayOf(written);
    const wrong = amounts.find(({ minor }) => minor === undefined);
    if (!date) refuseRow('date', 'This date does not fit the chosen date format.');
    else if (wrong) refuseRow(wrong.column, 'This amount cannot be read exactly with the chosen decimal separator.');
    else if (amounts.filter(({ minor }) => minor !== 0).length > 1) {
      refuseRow('credit', 'This row has money in and money out.');
    } else {
      const amount = amounts.reduce(
        (sum, { column, minor = 0 }) =>
          sum +
          (column === 'debit' ? side : told?.sideOf(sideWord(record.values[told.at])) === 'debit' ? -1 : 1) * minor,
        0,
      );
      rows.push({
        line,
        date,
        amount,
        description: cell(record, 'description').replace(/\s+/g, ' ').slice(0, 500),
        reference: cell(record, 'reference').slice(0, 200),
        transactionId: cell(record, 'transaction_id').slice(0, 200),
        balance: amountOf(plainDigits(record.values[head.cells.indexOf(balances ?? '\n')] ?? '')),
      });
    }
  }
  return { delimiter, headers: headersOf(head.cells), columns, balances, rows, problems, pending };
}

/** The bank has not booked it yet, and may never do so. */
const PENDING = /^\s*(pending|not (yet )?(booked|posted)|uncleared|failed|declined|rejected|cancell?ed)\s*$/i;

/** Wallets say "Sent" and "Money in" where banks write Dr and Cr. */
const OUT = /^\s*(-|((money|cash|amount) )?(out|sent|paid)|outgoing)\s*$/i;
const IN = /^\s*(\+|((money|cash|amount) )?(in|received)|incoming)\s*$/i;
const sideWord = (text = ''): string => (OUT.test(text) ? 'Dr' : IN.test(text) ? 'Cr' : text);

interface Head {
  readonly at: number;
  readonly cells: readonly string[];
  readonly columns: Headings;
}

/** Beside Urdu, banks put them around days and amounts. Nobody sees them. */
const DIRECTION_MARKS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

function findHeadings(file: string, { currency, mapping }: ReadingTerms) {
  const text = file.replace(DIRECTION_MARKS, '');
  const readings = DELIMITERS.map((delimiter) => {
    const records = csvRecords(text.slice(0, START), delimiter).slice(0, PREAMBLE);
    const lines = records.map(({ values }) => cellsOf(values));
    const movements = new Set(lines.filter(isMovement));
    const heads = lines.flatMap((cells, at): Head[] => {
      if (movements.has(cells)) return [];
      const isMoney = (column: number) => holdsAmounts([...movements].map((line) => line[column] ?? ''));
      return [{ at, cells, columns: mapping ? namedIn(cells, mapping) : columnsIn(cells, currency, isMoney) }];
    });
    const [first = []] = [...movements].sort((one, other) => other.length - one.length);
    const above = lines.indexOf(first) - 1;
    const isNamed = ({ at, cells }: Head) =>
      at <= above && cells.filter(Boolean).length >= first.filter(Boolean).length;
    if (first.length > 0 && !heads.some(isNamed)) {
      // Nothing names the columns: they are known by their numbers, and by what stands there first.
      const cells = first.map((cell, at) => `${at + 1}: ${cell}`.trim());
      heads.push({ at: above, cells, columns: mapping ? namedIn(cells, mapping) : {} });
    }
    return { delimiter, heads };
  });
  const found = readings
    .flatMap(({ heads, ...reading }) =>
      heads
        .filter(isEnough)
        .slice(0, 1)
        .map((head) => ({ ...reading, head })),
    )
    .sort((one, other) => other.head.cells.length - one.head.cells.length);
  const [best] = found;
  if (best) return { ...best, records: csvRecords(text, best.delimiter) };
  const [likeliest] = readings
    .flatMap(({ heads }) => heads.map(({ cells }) => headersOf(cells)))
    .sort((one, other) => other.length - one.length);
  return refuse(
    422,
    'STATEMENT_COLUMNS',
    'The columns of this statement could not be told. It needs a date, and an amount or money in and out.',
    { headers: likeliest ?? [] },
  );
}

const DAYS = DATE_FORMATS.map((format) => dayReader(format));
/** Days and amounts are no longer. */
const LONGEST_FIGURE = 40;
const figureOf = (cell: string) => (cell.length <= LONGEST_FIGURE ? plainDigits(cell) : '');
const isDay = (cell: string) => DAYS.some((dayOf) => dayOf(figureOf(cell)));
const AMOUNTS = (['.', ','] as const).map((separator) => amountReader(separator, 3));
const isAmount = (cell: string) => AMOUNTS.some((amountOf) => amountOf(figureOf(cell)) !== undefined);

/** A day and an amount: no headings, whatever stands above. */
const isMovement = (cells: readonly string[]) => {
  const day = cells.findIndex(isDay);
  return day >= 0 && cells.some((cell, at) => at !== day && isAmount(cell));
};

/** "Receipt" may hold the link to a picture in place of the money that came in. */
const holdsAmounts = (cells: readonly string[]) =>
  cells.some(isAmount) || !cells.some((cell) => /\p{L}{4}/u.test(cell));

const isEnough = ({ columns: { date, amount, debit, credit } }: Head) => Boolean(date && (amount || debit || credit));

/**
 * How many columns a file may have: more than any bank's. Each row is looked through by its headings, and with a million of
 * them everybody else would wait for hours.
 */
const MOST_COLUMNS = 200;
const cellsOf = (values: readonly string[]) =>
  values.slice(0, MOST_COLUMNS).map((value) => value.replace(/\s+/g, ' ').trim());
const headersOf = (cells: readonly string[]) => [...new Set(cells.filter(Boolean))];

/** The columns that the person chose, if the row holds all of their headings; else none. */
function namedIn(cells: readonly string[], mapping: Headings): Headings {
  const chosen = Object.entries(mapping).filter(([, heading]) => heading !== undefined);
  return chosen.every(([, heading]) => heading && cells.includes(heading)) ? Object.fromEntries(chosen) : {};
}

const BALANCE = /^((running|closing|account|ledger) )?balance$/;

const plainHeading = (heading: string, currency: string) =>
  heading
    .replace(/\([^()]*\)/g, ' ')
    .replace(new RegExp(`\\b(${currency}|Rs)\\b`, 'gi'), ' ')
    .replace(/[^A-Za-z]+/g, ' ')
    .trim()
    .toLowerCase();

function columnsIn(cells: readonly string[], currency: string, isMoney: (column: number) => boolean): Headings {
  const plain = cells.map((heading) => plainHeading(heading, currency));
  const placed = COLUMNS.flatMap((column) => {
    const isFitting = (at: number) => !/^(amount|debit|credit)$/.test(column) || isMoney(at);
    const at = NAMES[column]
      .map((name) => plain.findIndex((heading, place) => name.test(heading) && isFitting(place)))
      .find((one) => one >= 0);
    return at === undefined ? [] : [[column, cells[at]] as const];
  });
  const { amount, ...others }: Headings = Object.fromEntries(placed);
  const { debit, credit } = others;
  // Beside both sides, a third amount is something else, such as that in another currency.
  if (debit && credit) return others;
  const { debit: _, credit: __, ...rest } = others;
  return amount ? { ...rest, amount } : rest;
}
