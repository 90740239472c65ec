import type { Pause } from '../../public/shared/recurrence.ts';
import type { Migration } from '../store/migrations.ts';
import type { LedgerCall } from './feed.ts';

/** When what comes again was paused, whether it is an expense, an entry, an invoice or a bill. */
export const schedulePauses: Migration = {
  id: '2026-12-30 pauses of schedules',
  sql: `
    CREATE TABLE server_schedule_pauses (
      schedule_id TEXT NOT NULL,
      since TEXT NOT NULL,
      -- The day on which it went on; none while it is paused.
      until TEXT,
      PRIMARY KEY (schedule_id, since)
    ) WITHOUT ROWID;
    -- While a schedule is paused nobody can change anything else of it.
    INSERT INTO server_schedule_pauses
      SELECT entity_id, substr(MAX(created_at), 1, 10), NULL FROM server_audit
      WHERE entity_id IN (
        SELECT id FROM server_expense_schedules WHERE status = 'paused'
        UNION ALL SELECT id FROM server_recurring WHERE status = 'paused'
        UNION ALL SELECT id FROM server_recurring_billing WHERE status = 'paused')
      GROUP BY entity_id;`,
};

export const pausesOf = ({ book }: LedgerCall, scheduleId: string): Pause[] =>
  book
    .all('SELECT since, until FROM server_schedule_pauses WHERE schedule_id = ? AND until IS NOT NULL', [scheduleId])
    .map(({ since, until }) => ({ since: String(since), until: String(until) }));

/** Keeps what was left out without a pause of its own, so that it stays so when something earlier comes due again. */
export function keepPause({ book }: LedgerCall, scheduleId: string, { since, until }: Pause): void {
  if (since === until) return;
  book.run(
    `INSERT INTO server_schedule_pauses VALUES (?, ?, ?)
     ON CONFLICT (schedule_id, since) DO UPDATE SET until = MAX(until, excluded.until)`,
    [scheduleId, since, until],
  );
}

/** Keeps when a pause begins and ends. True where the schedule goes on; `due` is where it had stopped. */
export function changePause(
  { book, today }: LedgerCall,
  scheduleId: string,
  { before, status, due }: { readonly before: string; readonly status: string; readonly due: string },
): boolean {
  if (before === 'active' && status === 'paused') {
    book.run(
      `INSERT INTO server_schedule_pauses (schedule_id, since) VALUES (?, ?)
       ON CONFLICT (schedule_id, since) DO UPDATE SET until = NULL`,
      [scheduleId, today],
    );
  }
  if (before !== 'paused' || status !== 'active') return false;
  const ended = book.get(
    'UPDATE server_schedule_pauses SET until = ? WHERE schedule_id = ? AND until IS NULL RETURNING since',
    [today, scheduleId],
  );
  // Of books from an old backup nobody knows since when it was paused.
  if (!ended) book.run('INSERT OR IGNORE INTO server_schedule_pauses VALUES (?, ?, ?)', [scheduleId, due, today]);
  return true;
}
