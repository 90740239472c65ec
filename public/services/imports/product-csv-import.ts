import { USUAL_UNIT } from '../../../packages/shared/item-fields.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { type CsvRecord, csvRecords } from '../../shared/csv-records.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { ungrouped } from '../exact-input.ts';
import { cellText, figureText, isShortened, separatorOf } from '../files/shell-csv.ts';
import { findHeadings, GOODS, type GoodsColumn, isTotal, unknownPrice } from './list-headings.ts';
import { dayReader } from './shell-import/days.ts';
import { writtenQuantity } from './written-amount.ts';

/** What a valid row of the file says. Prices and quantities are as the checks write them. */
export type ProductCsvRow = { line: number } & Record<Field, string>;

export interface CsvProblem {
  readonly line: number;
  /** The column that is wrong; absent where the whole row is. */
  readonly column?: string;
  readonly message: string;
  /** One word for all that are wrong in the same way. What each says for itself has none. */
  readonly kind?: string;
}

/** The rules by which the same things are checked when a person types them. */
export interface ProductCsvChecks {
  /** Of which day opening stock is where its row has no date. */
  readonly openingDay: string;
  /** Gives the amount as it is kept, or fails. */
  amount(text: string): string;
  quantity(text: string): string;
  isDate(text: string): boolean;
  readonly maxErrors?: number;
}

export interface ProductCsv {
  rows: ProductCsvRow[];
  /** What is wrong in the file. Nothing may be imported while there is any. */
  errors: CsvProblem[];
  warnings: CsvProblem[];
  /** How many products the file has below its headings, right or wrong. */
  records: number;
  /** Whether there is stock, and no column that says what it cost. */
  isUnvalued: boolean;
}

const MOST_ERRORS = 500;
const NEVER_CLOSED = 'A quotation mark in this file is never closed. Correct it and choose the file again.';

/** People are told that the other two aren't imported. */
type Field = Exclude<GoodsColumn, 'total_value' | 'tax_rate'>;
const FIELDS = (Object.keys(GOODS) as GoodsColumn[]).filter(
  (column): column is Field => column !== 'total_value' && column !== 'tax_rate',
);

const LABELS: Readonly<Partial<Record<Field, string>>> = {
  sku: 'SKU',
  purchase_price: 'purchase price',
  selling_price: 'selling price',
  opening_qty: 'opening quantity',
  opening_date: 'opening date',
  min_stock: 'minimum stock',
};

/** The columns of figures, which people write with commas, or in Urdu digits. */
const FIGURES: ReadonlySet<Field> = new Set([
  'purchase_price',
  'selling_price',
  'opening_qty',
  'opening_date',
  'min_stock',
]);

const labelOf = (field: Field) => say(LABELS[field] ?? field);

/** Reads a file of products, with every problem in it by its line and column. */
export function parseProductCsv(text: string, checks: ProductCsvChecks): ProductCsv {
  const lines = csvRecords(text, separatorOf(text)).filter(({ values }) => values.some((value) => value.trim()));
  const list = lines.map(({ values }) => values);
  const { at, columns } = findHeadings(list, GOODS);
  const header = lines[at];
  const listed = lines.slice(at + 1).filter(({ values }) => !isTotal(values));
  const isPriced = listed.some(({ values }) => values[columns.selling_price]?.trim());
  const isRemark = ({ values }: CsvRecord) => {
    const [at, ...more] = [...values.keys()].filter((place) => values[place]?.trim());
    const isItsOwn = at === columns.name || !Object.values(columns).includes(at ?? -1);
    return isPriced && more.length === 0 && isItsOwn;
  };
  const records = listed.filter((record) => !isRemark(record));
  const file: ProductCsv = { rows: [], errors: [], warnings: [], records: records.length, isUnvalued: false };
  const fail = (line: number, message: Phrase, field?: Field) => {
    if (file.errors.length >= (checks.maxErrors ?? MOST_ERRORS)) return;
    const kind = typeof message === 'string' ? message : message[0];
    file.errors.push({
      line,
      ...(field && { column: labelOf(field) }),
      message: say(message),
      ...(kind !== DUPLICATE && { kind }),
    });
  };
  if (!header) {
    fail(1, 'This file is empty. Write the headings first, then one product in each row.');
    return file;
  }
  if (header.unterminated) {
    fail(header.line, NEVER_CLOSED);
    return file;
  }
  // Said once, and not for each row.
  if (columns.name < 0) {
    fail(header.line, 'No column has the names of the goods. Write "Name" above it and choose the file again.');
    return file;
  }
  if (records.length === 0) fail(header.line, 'The file has a header but no product rows.');
  const unknown = unknownPrice(list);
  if (unknown) {
    fail(header.line, unknown);
    return file;
  }
  file.warnings.push(
    ...leftOut(
      header,
      records,
      FIELDS.map((field) => columns[field]),
    ),
  );

  for (const { line, values } of listed.filter(isRemark)) {
    file.warnings.push({ line, message: say([REMARK_LEFT_OUT, { text: values.join('').trim() }]) });
  }

  const checkDuplicates = duplicateFinder();
  const days = dayReader(records.map(({ values }) => cellText(values[columns.opening_date])));
  for (const record of records) {
    const { line, values } = record;
    if (record.unterminated) {
      fail(line, NEVER_CLOSED);
      break;
    }
    if (values.slice(header.values.length).some((value) => value.trim() !== '')) {
      const counts = { values: values.length, columns: header.values.length };
      fail(line, [
        'This row has {values} fields, but there are {columns} headings. Look for a comma too many.',
        counts,
      ]);
    }
    const row = rowOf(record, columns, checks.openingDay);
    row.opening_date = days.read(row.opening_date) ?? row.opening_date;
    let isValid = true;
    const failRow: FailRow = (field, message) => {
      isValid = false;
      fail(line, message, field);
    };
    if (row.name === '') failRow('name', 'A product name is required.');
    for (const field of ['sku', 'barcode'] as const) {
      if (isShortened(row[field])) failRow(field, [SHORTENED, { value: row[field] }]);
    }
    file.warnings.push(...formulaWarnings(row));
    checkFigures(row, checks, failRow);
    checkDuplicates(row, failRow);
    if (isValid) file.rows.push(row);
  }
  file.isUnvalued = columns.purchase_price < 0 && file.rows.some((row) => row.opening_qty !== '0');
  const [free, ...more] = file.rows.filter((row) => isZero(row.selling_price));
  if (free) {
    const message = more.length === 0 ? ONE_UNPRICED : MORE_UNPRICED;
    const values = { name: free.name, count: more.length };
    file.warnings.push({ line: free.line, column: labelOf('selling_price'), message: say([message, values]) });
  }
  return file;
}

const ONE_UNPRICED = '{name} has no selling price in this file.';
const MORE_UNPRICED = '{name} and {count} more have no selling price in this file.';

const isZero = (amount: string) => !/[1-9]/.test(amount);

/** True for text that a spreadsheet would run, or take for a number. */
export const formulaLike = (value: unknown): boolean => /^[=+\-@\t\r]/.test(String(value ?? ''));

function rowOf({ line, values }: CsvRecord, columns: Record<Field, number>, openingDay: string): ProductCsvRow {
  const defaults: Partial<Record<Field, string>> = {
    purchase_price: '0',
    selling_price: '0',
    opening_qty: '0',
    opening_date: openingDay,
    min_stock: '0',
    unit: USUAL_UNIT,
  };
  const textOf = (field: Field) => cellText(values[columns[field]]);
  const cells = FIELDS.map((field) => {
    const text = FIGURES.has(field) ? ungrouped(figureText(textOf(field))) : textOf(field);
    return [field, text];
  });
  const row = Object.fromEntries(cells) as Record<Field, string>;
  const { quantity, unit } = writtenQuantity(row.opening_qty);
  const told = {
    ...row,
    opening_qty: quantity,
    min_stock: writtenQuantity(row.min_stock).quantity,
    unit: row.unit || unit,
  };
  return {
    line,
    ...(Object.fromEntries(FIELDS.map((field) => [field, told[field] || (defaults[field] ?? '')])) as typeof row),
  };
}

/** Stock or prices under a heading that nobody knows would come in as zero, and look saved. */
function leftOut(header: CsvRecord, records: readonly CsvRecord[], known: readonly number[]): CsvProblem[] {
  const isLeftOut = (at: number) => {
    const told = records.map(({ values }) => values[at]?.trim()).filter(Boolean);
    // "S. No." only counts the lines.
    const isNumbering = told.length > 2 && told.every((text, place) => text === String(place + 1));
    return !known.includes(at) && told.length > 0 && !isNumbering;
  };
  return header.values.flatMap((heading, at) =>
    isLeftOut(at)
      ? [{ line: header.line, column: heading.trim() || String(at + 1), message: say(COLUMN_LEFT_OUT) }]
      : [],
  );
}

/** Prices may change without notice, says the last line; "Biscuits", says the one above them. */
const REMARK_LEFT_OUT = '"{text}" stands alone in its line, so it isn\'t taken for an item.';

const COLUMN_LEFT_OUT =
  'This column is not imported. Is it one that the template has? Then write its name above it as the template does.';

const SHORTENED =
  'The spreadsheet has shortened this number to {value}. Choose the workbook (.xlsx) itself, which has all its digits, or leave the column out.';

const FORMULA_KEPT = '"{value}" looks like a formula. It is kept as plain text.';

const formulaWarnings = (row: ProductCsvRow): CsvProblem[] =>
  (['name', 'sku', 'barcode', 'category_name', 'brand', 'unit'] as const)
    .filter((field) => formulaLike(row[field]))
    .map((field) => ({
      line: row.line,
      column: labelOf(field),
      message: say([FORMULA_KEPT, { value: row[field] }]),
      kind: FORMULA_KEPT,
    }));

type FailRow = (field: Field, message: Phrase) => void;

/** Puts figures into the form in which they are kept. */
function checkFigures(row: ProductCsvRow, { amount, quantity, isDate }: ProductCsvChecks, fail: FailRow): void {
  const normalise = (field: Field, check: (text: string) => string, refusal: string) => {
    try {
      row[field] = check(row[field]);
    } catch (error) {
      fail(field, [refusal, { value: row[field], reason: say(reasonOf(error, '')) }]);
    }
  };
  for (const field of ['purchase_price', 'selling_price'] as const) {
    const value = row[field];
    if (!/^[=@]/.test(value)) normalise(field, amount, '"{value}" is not a valid amount: {reason}');
    else fail(field, ['"{value}" is a formula, not an amount. Enter the amount itself.', { value }]);
  }
  for (const field of ['opening_qty', 'min_stock'] as const) {
    if (/^-\d/.test(row[field])) fail(field, [BELOW_ZERO, { value: row[field] }]);
    else normalise(field, quantity, '"{value}" is not a valid quantity: {reason}');
  }
  if (!isTrue(() => isDate(row.opening_date)))
    fail('opening_date', ['"{value}" is not a date. Use YYYY-MM-DD.', { value: row.opening_date }]);
}

const BELOW_ZERO = '"{value}" is below zero. Write how many are really there, or 0.';

function isTrue(test: () => boolean): boolean {
  try {
    return test();
  } catch {
    return false;
  }
}

const DUPLICATE = 'Duplicate {column} "{value}" — already on line {line}.';

/** Finds what an earlier row of the file has named already, that row's own errors notwithstanding. */
function duplicateFinder(): (row: ProductCsvRow, fail: FailRow) => void {
  const seen = new Map<string, ProductCsvRow>();
  return (row, fail) => {
    for (const field of ['sku', 'barcode', 'name'] as const) {
      const value = row[field];
      if (value === '' || isShortened(value)) continue;
      const key = `${field} ${field === 'name' ? value.toLowerCase() : value}`;
      const before = seen.get(key);
      if (!before) seen.set(key, row);
      // Two codes are two things, also where both are called "Tea".
      else if (field !== 'name' || !row.sku || !before.sku || row.sku === before.sku) {
        fail(field, [DUPLICATE, { column: labelOf(field), value, line: before.line }]);
      }
    }
  };
}
