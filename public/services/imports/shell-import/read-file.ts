import { LONGEST_NAME } from '../../../../packages/shared/text-lengths.ts';
import { say } from '../../../core/phrases.ts';
import { type CsvRow, type CsvTable, isShortened } from '../../files/shell-csv.ts';
import { type DayOrder, dayReader } from './days.ts';
import {
  type ImportFile,
  type ImportGround,
  type ImportKind,
  type ImportRow,
  type Rename,
  RowProblem,
  refuseCut,
  refuseRow,
} from './kind.ts';

/** Why a file can't be imported, and its row. */
export interface FileProblem {
  /** The row as the person counts it; null where the problem is that of no single row, or says itself which one it is. */
  readonly row: number | null;
  readonly error: string;
  /** One word for all rows that are wrong in the same way; `at` is then the row's number in any case. */
  readonly kind?: string;
  readonly at?: number;
}

export type ReadFile =
  | { readonly problems: readonly FileProblem[] }
  | {
      readonly file: ImportFile;
      readonly rows: readonly ImportRow[];
      /** The rows as the person typed them. */
      readonly typed: readonly CsvRow[];
      readonly renames: readonly Rename[] | null;
    };

const SHORTENED =
  'row {number}: the spreadsheet has shortened a number to {value}. Choose the workbook (.xlsx) itself, which has all its digits, or leave the column out';
const NAMELESS = 'this file has no column "name". Its headings must be those of the template.';

/** Reads all rows, also after one that is wrong, and finds the records for which they stand. */
export async function readFile(
  ground: Omit<ImportGround, 'days' | 'business'>,
  importer: ImportKind,
  { head, rows }: CsvTable,
  dayOrder: DayOrder | undefined,
): Promise<ReadFile> {
  // Every row would be passed over, and the import would end as if all were well.
  if (!importer.isNameless && !head.includes('name')) return { problems: [{ row: null, error: say(NAMELESS) }] };
  const column = importer.dates;
  const days = dayReader(column ? rows.map((row) => row.figure(column)) : [], dayOrder);
  if (days.unclear) {
    const unclear = '{date} could be two different days. Write the dates like 2026-08-01.';
    return { problems: [{ row: null, error: say([unclear, { date: days.unclear }]) }] };
  }
  const business = globalThis.ZarlenTenantSession?.context()?.tenantId ?? '';
  const file = importer.open({ ...ground, days, business });
  const problems: FileProblem[] = [];
  const typed = rows.filter((row) => importer.isNameless || row.cell('name'));
  /** What `work` gives for a row, unless it finds something wrong there. */
  const attempt = <Found>(row: CsvRow, work: () => Found): Found[] => {
    try {
      return [work()];
    } catch (error) {
      const kind = error instanceof RowProblem && !error.isRepeat ? { kind: error.message, at: row.number } : {};
      problems.push({ row: namesItsRow(error) ? null : row.number, error: problemOf(error), ...kind });
      return [];
    }
  };
  const read = typed.flatMap((row, at) =>
    attempt(row, () => {
      refuseCut(row);
      const isTooLong = !importer.isNameless && row.cell('name').length > LONGEST_NAME;
      if (isTooLong)
        refuseRow(['row {number}: the name has more than {most} letters', { number: row.number, most: LONGEST_NAME }]);
      const shortened = head.map((column) => row.cell(column)).find(isShortened);
      if (shortened) refuseRow([SHORTENED, { number: row.number, value: shortened }]);
      return file.read(row, at);
    }),
  );
  if (problems.length > 0) return { problems };
  try {
    const renames = file.match ? await file.match() : [];
    for (const [at, row] of typed.entries()) attempt(row, () => read[at]?.check?.());
    return problems.length > 0 ? { problems } : { file, rows: read, typed, renames };
  } catch (error) {
    return { problems: [{ row: null, error: problemOf(error) }] };
  }
}

const namesItsRow = (error: unknown) => error instanceof RowProblem && error.message.startsWith('row {number}');

export function problemOf(error: unknown): string {
  if (!(error instanceof RowProblem)) throw error;
  return error.advice ? `${say(error.phrase)}. ${say(error.advice)}` : say(error.phrase);
}
