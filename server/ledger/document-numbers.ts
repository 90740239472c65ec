import type { NumberPrefix } from '../../packages/database/posting/posting.ts';
import { storedSetting } from '../business/settings.ts';
import type { LedgerCall } from './feed.ts';
import { missesNothing } from './sync/after-restore.ts';

/**
 * Sales are numbered as the owner has chosen, each choice in a series of its own. What a till has printed on its receipt comes from
 * `public/shared/receipt-number.ts`.
 */
function salesPrefix({ book }: LedgerCall): string {
  const chosen = storedSetting(book, 'invoice_prefix')?.replace(/-+$/, '');
  return chosen || 'INV';
}

/** How many sales others may have saved on the days that are gone. */
const GONE_TOO = 1_000;

/**
 * A till that knows a later number than the books shows that they were put back to an earlier day. Its customers have papers with the
 * numbers of the days that are gone, and so have those of the other tills: none of them comes again.
 */
export function nextInvoice(call: LedgerCall): string {
  const series = salesPrefix(call);
  const [, known, digits] = /^(.+)-(\d{6,9})$/.exec(call.headers?.lastInvoice ?? '') ?? [];
  const isAhead = known === series && Number(digits) > (lastNumbers(call)[series] ?? 0);
  if (isAhead) goOnBehind(call, { [series]: Number(digits) + GONE_TOO });
  return nextNumber(call, series);
}

/** The next number of a series, such as INV-000042. A refused document gives its number back. */
export function nextNumber({ book }: Pick<LedgerCall, 'book'>, prefix: NumberPrefix | (string & {})): string {
  const row = book.get(
    `INSERT INTO server_numbers (prefix, last) VALUES (?, 1)
     ON CONFLICT (prefix) DO UPDATE SET last = last + 1 RETURNING last`,
    [prefix],
  );
  return `${prefix}-${String(row?.last).padStart(6, '0')}`;
}

/** The last number of each series. */
export const lastNumbers = ({ book }: Pick<LedgerCall, 'book'>): Record<string, number> =>
  Object.fromEntries(
    book.all('SELECT prefix, last FROM server_numbers').map(({ prefix, last }) => [String(prefix), Number(last)]),
  );

/** How many documents of a kind may be gone. Entries that came from another program may look like one with a far higher number. */
const BELIEVED = 100_000;

/**
 * When the books were put back to an earlier day, devices still know what came after it, and tell the highest numbers that they have
 * seen.
 */
export function goOnBehind(call: Pick<LedgerCall, 'book'>, numbers: Readonly<Record<string, number>>): void {
  if (missesNothing(call)) return;
  const known = lastNumbers(call);
  const told = Object.entries(numbers).filter(([series, last]) => last < (known[series] ?? 0) + BELIEVED);
  raiseNumbers(call, Object.fromEntries(told));
}

/** Papers with these numbers are in people's hands; no new document gets one of them. */
export function raiseNumbers({ book }: Pick<LedgerCall, 'book'>, numbers: Readonly<Record<string, number>>): void {
  const raise = 'INSERT INTO server_numbers VALUES (?, ?) ON CONFLICT DO UPDATE SET last = MAX(last, excluded.last)';
  for (const [series, last] of Object.entries(numbers)) book.run(raise, [series, last]);
}
