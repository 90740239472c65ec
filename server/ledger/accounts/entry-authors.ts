import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';

/** Who posted each entry, and when: its own date may be long past. */
export const entryAuthors: Migration = {
  id: '2026-12-27 who posted each entry',
  sql: `
    CREATE TABLE server_entry_authors (
      entry_id TEXT PRIMARY KEY,
      posted_at TEXT NOT NULL,
      person_id TEXT NOT NULL,
      email TEXT NOT NULL
    ) WITHOUT ROWID;
    CREATE INDEX server_entries_as_posted ON server_entry_authors (posted_at);`,
};

/** What the server posts by itself has no author. */
export function keepAuthor({ book, session, now }: LedgerCall, entryId: string): void {
  if (!session) return;
  const author = [entryId, now.toISOString(), session.personId, session.email];
  book.run('INSERT INTO server_entry_authors VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING', author);
}

const MOST_TOLD = 200;
const DAY_MS = 86_400_000;

/** What others have posted in the last days from an amount on, the largest first. */
export function largeEntries(call: Call, { days, fromMinor }: { days: number; fromMinor: number }) {
  const { book, session, now } = call;
  const money = moneyWriter(call);
  const since = new Date(now.getTime() - days * DAY_MS).toISOString();
  return book
    .all(
      `SELECT e.id, e.entry_date, e.reference, e.memo, a.email AS posted_by, a.posted_at,
         CAST(SUM(l.debit_minor) AS TEXT) AS total
       FROM server_entry_authors a
       JOIN journal_entries e ON e.id = a.entry_id AND e.state <> 'superseded'
       JOIN journal_lines l ON l.journal_entry_id = e.id
       WHERE a.posted_at >= ? AND a.person_id <> ?
       GROUP BY e.id HAVING SUM(l.debit_minor) >= ? ORDER BY SUM(l.debit_minor) DESC, a.posted_at DESC LIMIT ${MOST_TOLD}`,
      [since, session.personId, fromMinor],
    )
    .map(({ total, ...entry }) => ({ ...entry, total: money(total) }));
}
