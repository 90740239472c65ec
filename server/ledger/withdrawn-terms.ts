import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { Migration } from '../store/migrations.ts';
import { shift } from './accounts/periods.ts';

/**
 * Terms that hold from a day on, such as a tax rate, a withholding schedule or somebody's pay, end where the next ones begin. Once
 * those are withdrawn, what stood before holds again, as if they had never been declared.
 */
interface Terms {
  readonly id: string;
  readonly from: string;
  /** The last day. */
  readonly to: string | null;
}

type Reading = { readonly book: SqliteLike };

export const namedEndsMigration: Migration = {
  id: '2026-12-31 named ends',
  sql: `
    -- The last day that somebody named for terms: they may end sooner, where the next ones begin.
    CREATE TABLE server_named_ends (id TEXT PRIMARY KEY, last_day TEXT NOT NULL) WITHOUT ROWID`,
};

/** To be called for all new terms, with the last day that somebody named for them, if any. */
export function nameEnd({ book }: Reading, id: string, lastDay: string | null | undefined): void {
  book.run('DELETE FROM server_named_ends WHERE id = ?', [id]);
  if (lastDay) book.run('INSERT INTO server_named_ends VALUES (?, ?)', [id, lastDay]);
}

/** The last day that somebody named for these terms. */
export function namedEnd({ book }: Reading, id: string): string | undefined {
  const named = book.get('SELECT last_day FROM server_named_ends WHERE id = ?', [id])?.last_day;
  return named ? String(named) : undefined;
}

/**
 * The terms that hold again without these, and until when; nothing where none stood before. `all` may still have these. None
 * goes on into the day `past`.
 */
export function heldAgain(call: Reading, all: readonly Terms[], gone: Terms, past?: string) {
  const before = latest(all.filter(({ id, from }) => id !== gone.id && from <= gone.from));
  if (!before) return undefined;
  const later = [...all.map(({ from }) => from), ...(past ? [past] : [])].filter((day) => day > gone.from);
  const ends = [ownEnd(call, before, gone), ...later.map(dayBefore)].filter((day) => day !== null);
  return { ...before, to: ends.sort()[0] ?? null };
}

const latest = (all: readonly Terms[]) =>
  all.reduce<Terms | undefined>((last, one) => (last && last.from > one.from ? last : one), undefined);

/** Earlier releases kept no end that was named: one on the day before the next terms is that of those. */
const ownEnd = (call: Reading, { id, to }: Terms, next: Terms): string | null =>
  namedEnd(call, id) ?? (to === dayBefore(next.from) ? null : to);

const dayBefore = (day: string) => shift(day, { days: -1 });
