import type { Place } from '../../components/page.ts';
import { refusalText } from '../../core/refusal-text.ts';
import { fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import type { ProductCsvRow } from '../../services/imports/product-csv-import.ts';
import { PART } from '../../services/imports/shell-import/parts.ts';
import { validators } from '../../services/response-validators.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';

/** Goods of a spreadsheet on their way to the server. */

export type ImportedRow = ProductCsvRow;

export interface ImportResult extends Readonly<Record<(typeof COUNTS)[number], number>> {
  readonly errors: readonly RefusedGoods[];
}

export interface RefusedGoods {
  /** Where the file names them. */
  readonly line: number;
  readonly name: string;
  readonly error: string;
}

/** One file. It goes out part by part, so that nobody at a till waits for it, and each part is taken once. */
export interface GoodsImport {
  readonly rows: readonly ImportedRow[];
  /** What became of the first ones, part by part. */
  readonly results: ImportResult[];
  /** How many rows those were. */
  taken: number;
  /** By this, the server knows the next part when it comes again. */
  key: string;
}

const COUNTS = ['created', 'updated', 'skipped', 'rejected'] as const;

export const importOf = (rows: readonly ImportedRow[]): GoodsImport => ({
  rows,
  results: [],
  taken: 0,
  key: newRequestId(),
});

/** Whether both came from the same rows. */
export const isSameImport = (one: GoodsImport, other: GoodsImport): boolean =>
  one.rows.length === other.rows.length && JSON.stringify(one.rows) === JSON.stringify(other.rows);

/** Sends what has no answer yet. After a failure the same import goes on where it ended. */
export async function sendImport(place: Pick<Place, 'postOnce'>, list: GoodsImport): Promise<ImportResult> {
  const { rows, results } = list;
  while (list.taken < rows.length) {
    const part = rows.slice(list.taken, list.taken + PART);
    const products = part.map(({ line: _, ...row }) => row);
    const answer = await place.postOnce('/products/bulk-import', { products }, list.key);
    results.push(resultOf(answer, part));
    list.taken += part.length;
    list.key = newRequestId();
  }
  const sums = COUNTS.map((name) => [name, results.reduce((sum, result) => sum + result[name], 0)]);
  const errors = results.flatMap((result) => result.errors);
  return { ...(Object.fromEntries(sums) as Record<(typeof COUNTS)[number], number>), errors };
}

/** The answer, once it accounts for every row that was sent. */
function resultOf(answer: unknown, sent: readonly ImportedRow[]): ImportResult {
  const result = validators.requiredObject(answer, 'Product import', [...COUNTS, 'errors', 'products']);
  const created = countOf(result.created);
  const updated = countOf(result.updated);
  const skipped = countOf(result.skipped);
  const rejected = countOf(result.rejected);
  const { errors, products } = result;
  const isWhole =
    created + updated + skipped + rejected === sent.length &&
    Array.isArray(errors) &&
    errors.length === rejected &&
    Array.isArray(products) &&
    products.length === sent.length - rejected;
  if (!isWhole) {
    return refuse('It isn’t known whether every row was saved. Look at your stock before you import again');
  }
  const refused = errors.map((told) => {
    const { line = 0, name = '' } = sent[Number(fieldsOf(told).row) - 1] ?? {};
    return { line, name, error: refusalText(told) ?? '' };
  });
  return { created, updated, skipped, rejected, errors: refused };
}

const countOf = (value: unknown): number =>
  Number.isSafeInteger(value) && Number(value) >= 0
    ? Number(value)
    : refuse('It isn’t known whether this list was saved. Look at your stock before you import again');
