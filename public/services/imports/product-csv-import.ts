import { type Phrase, say } from '../../core/phrases.ts';
import { type CsvRecord, csvRecords } from '../../shared/csv-records.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { ungrouped } from '../exact-input.ts';
import { cellText, figureText, isShortened, separatorOf } from '../files/shell-csv.ts';

/** What a valid row of the file says. Prices and quantities are as the checks write them. */
export type ProductCsvRow = { line: number } & Record<Field, string>;

export interface CsvProblem {
  readonly line: number;
  /** Absent where the whole row is wrong. */
  readonly column?: string;
  readonly message: string;
}

/** The rules by which the same things are checked when a person types them. */
export interface ProductCsvChecks {
  /** The business's day: opening stock without a date is of today. */
  readonly today: string;
  /** Gives the amount as it is kept, or fails. */
  amount(text: string): string;
  quantity(text: string): string;
  isDate(text: string): boolean;
  readonly maxErrors?: number;
}

export interface ProductCsv {
  rows: ProductCsvRow[];
  /** Nothing may be imported while there is one. */
  errors: CsvProblem[];
  warnings: CsvProblem[];
  /** How many rows the file has below its header. */
  records: number;
}

const MOST_ERRORS = 500;
const NEVER_CLOSED = 'A quoted value is never closed, so the rest of the file cannot be read.';

/** The headings by which a column is known, by their letters and digits alone: those of forms and other templates among them. */
const HEADINGS = {
  name: ['name', 'product', 'productname', 'item'],
  sku: ['sku', 'code', 'itemcode'],
  barcode: ['barcode', 'upc', 'ean'],
  category_name: ['category', 'categoryname'],
  brand: ['brand', 'manufacturer'],
  purchase_price: ['purchaseprice', 'cost', 'buyprice'],
  selling_price: ['sellingprice', 'price', 'sellprice'],
  opening_qty: ['openingqty', 'openingstock', 'openingquantity', 'stockqty', 'stock', 'quantity', 'qty'],
  opening_date: ['openingdate', 'openingstockdate'],
  min_stock: ['minstock', 'min', 'minimumstock'],
  unit: ['unit'],
} satisfies Record<string, readonly string[]>;

type Field = keyof typeof HEADINGS;

/** They count where no column has one of those: beside "Price", a "Sale price" is something else. */
const OTHER_HEADINGS: Readonly<Partial<Record<Field, readonly string[]>>> = {
  purchase_price: ['unitcost', 'costprice'],
  selling_price: ['saleprice'],
};

const FIELDS = Object.keys(HEADINGS) as Field[];

const LABELS: Readonly<Partial<Record<Field, string>>> = {
  sku: 'SKU',
  purchase_price: 'purchase price',
  selling_price: 'selling price',
  opening_qty: 'opening quantity',
  opening_date: 'opening date',
  min_stock: 'minimum stock',
};

/** People write them with commas, or in Urdu digits. */
const FIGURES: ReadonlySet<Field> = new Set([
  'purchase_price',
  'selling_price',
  'opening_qty',
  'opening_date',
  'min_stock',
]);

const labelOf = (field: Field) => LABELS[field] ?? field;

/** Reads a file of products, with every problem in it by its line and column. */
export function parseProductCsv(text: string, checks: ProductCsvChecks): ProductCsv {
  const [header, ...records] = csvRecords(text, separatorOf(text));
  const file: ProductCsv = { rows: [], errors: [], warnings: [], records: records.length };
  const fail = (line: number, message: Phrase, field?: Field) => {
    if (file.errors.length >= (checks.maxErrors ?? MOST_ERRORS)) return;
    file.errors.push({ line, ...(field && { column: labelOf(field) }), message: say(message) });
  };
  if (!header) {
    fail(1, 'The file is empty. Use the template: a header row, then one product per row.');
    return file;
  }
  if (header.unterminated) {
    fail(header.line, NEVER_CLOSED);
    return file;
  }

  const headings = header.values.map((heading) => heading.toLowerCase().replace(/[^a-z0-9]/g, ''));
  const columnOf = (names: readonly string[] = []) => headings.findIndex((heading) => names.includes(heading));
  const columns = Object.fromEntries(
    FIELDS.map((field) => {
      const known = columnOf(HEADINGS[field]);
      return [field, known < 0 ? columnOf(OTHER_HEADINGS[field]) : known];
    }),
  ) as Record<Field, number>;
  if (columns.name < 0) {
    fail(header.line, 'The header row has no name column (name, product or item). Nothing was imported.');
  }
  if (records.length === 0) fail(header.line, 'The file has a header but no product rows.');
  file.warnings.push(...leftOut(header, records, Object.values(columns)));

  const checkDuplicates = duplicateFinder();
  for (const record of records) {
    const { line, values } = record;
    if (record.unterminated) {
      fail(line, NEVER_CLOSED);
      break;
    }
    if (values.slice(headings.length).some((value) => value.trim() !== '')) {
      const counts = { values: values.length, columns: headings.length };
      fail(line, ['Has {values} values but the header has {columns} columns. Check for an unquoted comma.', counts]);
    }
    const row = rowOf(record, columns, checks.today);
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
  return file;
}

/** True for text that a spreadsheet would run, or take for a number. */
export const formulaLike = (value: unknown): boolean => /^[=+\-@\t\r]/.test(String(value ?? ''));

function rowOf({ line, values }: CsvRecord, columns: Record<Field, number>, today: string): ProductCsvRow {
  const defaults: Partial<Record<Field, string>> = {
    purchase_price: '0',
    selling_price: '0',
    opening_qty: '0',
    opening_date: today,
    min_stock: '0',
    unit: 'pcs',
  };
  const textOf = (field: Field) => cellText(values[columns[field]]);
  const cells = FIELDS.map((field) => {
    const text = FIGURES.has(field) ? ungrouped(figureText(textOf(field))) : textOf(field);
    return [field, text || (defaults[field] ?? '')];
  });
  return { line, ...(Object.fromEntries(cells) as Record<Field, string>) };
}

/** Stock or prices under a heading that nobody knows would come in as zero, and look saved. */
function leftOut(header: CsvRecord, records: readonly CsvRecord[], known: readonly number[]): CsvProblem[] {
  const isLeftOut = (at: number) => !known.includes(at) && records.some(({ values }) => values[at]?.trim());
  return header.values.flatMap((heading, at) =>
    isLeftOut(at)
      ? [{ line: header.line, column: heading.trim() || String(at + 1), message: say(COLUMN_LEFT_OUT) }]
      : [],
  );
}

const COLUMN_LEFT_OUT = 'This column is not imported. If it is needed, give it the heading that the template has.';

const SHORTENED =
  'The spreadsheet has shortened this number to {value}. Give the column the format "Text" there, and enter the number anew.';

const FORMULA_KEPT =
  '"{value}" begins like a spreadsheet formula. It is stored as plain text and never run; exports neutralise it.';

const formulaWarnings = (row: ProductCsvRow): CsvProblem[] =>
  (['name', 'sku', 'barcode', 'category_name', 'brand', 'unit'] as const)
    .filter((field) => formulaLike(row[field]))
    .map((field) => ({
      line: row.line,
      column: labelOf(field),
      message: say([FORMULA_KEPT, { value: row[field] }]),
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
    normalise(field, quantity, '"{value}" is not a valid quantity: {reason}');
  }
  if (!isTrue(() => isDate(row.opening_date)))
    fail('opening_date', ['"{value}" is not a date. Use YYYY-MM-DD.', { value: row.opening_date }]);
}

function isTrue(test: () => boolean): boolean {
  try {
    return test();
  } catch {
    return false;
  }
}

/** Finds what an earlier row of the file has named already, that row's own errors notwithstanding. */
function duplicateFinder(): (row: ProductCsvRow, fail: FailRow) => void {
  const seen = new Map<string, number>();
  return (row, fail) => {
    for (const field of ['sku', 'barcode', 'name'] as const) {
      const value = row[field];
      if (value === '' || isShortened(value)) continue;
      const key = `${field} ${field === 'name' ? value.toLowerCase() : value}`;
      const line = seen.get(key);
      if (line === undefined) seen.set(key, row.line);
      else {
        const found = { column: say(labelOf(field)), value, line };
        fail(field, ['Duplicate {column} "{value}" — already on line {line}.', found]);
      }
    }
  };
}
