import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { Migration } from '../store/migrations.ts';

/**
 * Terms that hold from a day on, such as a tax rate, a withholding schedule or somebody's pay, end where the next ones begin. Only
 * a last day that somebody named stays when those are withdrawn.
 */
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

type Reading = { readonly book: SqliteLike };
