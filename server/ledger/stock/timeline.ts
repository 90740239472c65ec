import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDay, businessDaySpan } from '../../../packages/shared/business-day.ts';
import { decodeHlc } from '../../../packages/shared/hlc.ts';
import type { Migration } from '../../store/migrations.ts';
import type { LedgerCall } from '../feed.ts';

/**
 * When each movement of goods happened, in milliseconds; 0 for what was taken back, for it never did. A new one has no moment until the
 * end of its transaction.
 */
export const momentsMigration: Migration = {
  id: '2027-01-03 moments of movements',
  sql: `
    ALTER TABLE stock_movements ADD COLUMN server_moment INTEGER;
    CREATE INDEX server_new_movements ON stock_movements (source_id) WHERE server_moment IS NULL;`,
  run: noteEarlier,
};

/** Up to then, things stood in the order in which they were entered for a day. */
function noteEarlier(book: SqliteLike): void {
  const timezone = String(book.get('SELECT timezone FROM server_business')?.timezone ?? 'UTC');
  const days = book.all('SELECT DISTINCT movement_date AS day FROM stock_movements').map(({ day }) => String(day));
  const starts = Object.fromEntries(days.map((day) => [day, businessDaySpan(day, timezone).start.getTime()]));
  book.run(
    `WITH days AS MATERIALIZED (SELECT key AS day, value AS start FROM json_each(?))
     UPDATE stock_movements SET server_moment = iif(sync_state = 'deleted', 0,
       (SELECT start FROM days WHERE day = movement_date) + MIN(stock_movements.rowid, 80000000))`,
    [JSON.stringify(starts)],
  );
  for (const row of book.all(
    `SELECT source_type, source_id FROM stock_movements m WHERE ${TAKES_BACK} GROUP BY 1, 2`,
  )) {
    forget(book, row);
  }
  book.exec('CREATE INDEX server_timeline ON stock_movements (product_id, server_moment) WHERE server_moment > 0');
}

/** As SQL, whether a movement takes another one back. A transfer is taken back by another one. */
const TAKES_BACK = `(movement_type = 'reversal' OR (source_type = 'stock_transfer' AND EXISTS (
  SELECT 1 FROM server_documents WHERE id = m.source_id AND content ->> '$.reverses_id' IS NOT NULL)))`;

/** Notes when the latest movements happened. To be called at the end of the transaction that wrote them. */
export function noteMoments(call: Pick<LedgerCall, 'book' | 'tenant' | 'now'>): void {
  const { book, tenant, now } = call;
  const latest = book.all(
    `SELECT source_type, source_id, movement_date, COALESCE(s.hlc, p.hlc, m.hlc) AS hlc, MAX(${TAKES_BACK}) AS is_back
     FROM stock_movements m LEFT JOIN sales s ON source_type = 'sale' AND s.id = source_id
     LEFT JOIN purchases p ON source_type = 'purchase' AND p.id = source_id
     WHERE server_moment IS NULL GROUP BY 1, 2, 3`,
  );
  for (const row of latest) {
    if (row.is_back === 1) {
      forget(book, row);
      continue;
    }
    const entered = decodeHlc(String(row.hlc))?.physical ?? now.getTime();
    book.run(
      'UPDATE stock_movements SET server_moment = ? WHERE server_moment IS NULL AND source_id = ? AND movement_date = ?',
      [momentOf(String(row.movement_date), entered, tenant.timezone), String(row.source_id), String(row.movement_date)],
    );
  }
}

/** Something happened when it was entered, if that was on its day. What is entered later stands at the end of that day. */
export function momentOf(day: string, entered: number, timezone: string): number {
  if (businessDay(new Date(entered), timezone) === day) return entered;
  const { start, end } = businessDaySpan(day, timezone);
  return entered < start.getTime() ? start.getTime() : end.getTime();
}

/** A document and what took it back never happened. */
function forget(book: SqliteLike, { source_type = null, source_id = null }: SqlRow): void {
  book.run(
    `UPDATE stock_movements SET server_moment = 0 WHERE source_type = ?1 AND (source_id = ?2 OR source_id IN (
       SELECT content ->> '$.reverses_id' FROM server_documents WHERE id = ?2 AND kind = 'stock_transfer'))`,
    [source_type, source_id],
  );
}
