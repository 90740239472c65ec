import type { BookAdapter } from '../../../../packages/database/open-book.ts';
import type { SqlRow, SqlValue } from '../../../../packages/database/sqlite-like.ts';
import { messageOf } from '../../../shared/reason-of.ts';

export type Book = Pick<BookAdapter, 'all'>;

/** A table that the book doesn't have yet contributes nothing. */
export function read(db: Book, sql: string, params: SqlValue[] = []): SqlRow[] {
  try {
    return db.all(sql, params);
  } catch (error) {
    console.warn('[hydrate] skipped a query:', messageOf(error));
    return [];
  }
}

export const textOf = (value: SqlValue | undefined) => (value == null ? undefined : String(value));

/** What the server deleted: it leaves the lists, also when a merge had brought it back from a book that was behind. */
export const GONE = "COALESCE(sync_state, '') = 'deleted'";

/** A query for all rows of a table, or only for those whose numbers stand in a JSON text, its first parameter. */
export type Reading = (isPart: boolean) => string;

export const among = (row: string, parameter = 1) => `${row} IN (SELECT value FROM json_each(?${parameter}))`;
