import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';

/** An account and all those under which it stands. Books that were restored may hold a circle: each account is looked at once. */
export const accountsAbove = (book: SqliteLike, id: string): unknown[] =>
  book
    .all(
      `WITH RECURSIVE above (id) AS (VALUES (?) UNION SELECT a.parent_id FROM accounts a JOIN above ON a.id = above.id)
       SELECT id FROM above`,
      [id],
    )
    .map((account) => account.id);
