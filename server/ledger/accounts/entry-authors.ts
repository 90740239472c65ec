/*
 * Records under whose session an entry was posted and reads that back as a list of large recent
 * entries by other people. `publishEntry` calls `keepAuthor` for an entry that already stands in
 * the book; `largeEntries` later joins those records with the entry and its lines.
 */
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
  const author = [session.personId, session.email];
  const find = 'SELECT id FROM server_authors WHERE person_id = ? AND email = ?';
  const add = 'INSERT INTO server_authors (person_id, email) VALUES (?, ?) RETURNING id';
  // An author is a pair of person and email, so someone whose email changes gets a second row and
  // older entries keep the address they were posted under.
  const { id = null } = book.get(find, author) ?? book.get(add, author) ?? {};
  // The first record of an entry stays: publishing it again changes neither time nor author.
  book.run('INSERT INTO server_posted_entries VALUES (?, ?, ?) ON CONFLICT DO NOTHING', [now.getTime(), entryId, id]);
}

const MOST_TOLD = 200;
const DAY_MS = 86_400_000;

/** What others have posted in the last days from an amount on, the largest first. */
export function largeEntries(call: Call, { days, fromMinor }: { days: number; fromMinor: number }) {
  const { book, session, now } = call;
  const money = moneyWriter(call);
  // The window runs back from this moment, not from midnight: 7 days are 604,800,000 ms.
  const since = now.getTime() - days * DAY_MS;
  // Debits alone give the size, as the credits of a balanced entry equal them. The person is
  // compared by id, so one's own entries stay out under an earlier email, too.
  return book
    .all(
      `SELECT e.id, e.entry_date, e.reference, e.memo, a.email AS posted_by, p.posted_ms,
         CAST(SUM(l.debit_minor) AS TEXT) AS total
       FROM server_posted_entries p
       JOIN server_authors a ON a.id = p.author_id
       JOIN journal_entries e ON e.id = p.entry_id AND e.state <> 'superseded'
       JOIN journal_lines l ON l.journal_entry_id = e.id
       WHERE p.posted_ms >= ? AND a.person_id <> ?
       GROUP BY e.id HAVING SUM(l.debit_minor) >= ? ORDER BY SUM(l.debit_minor) DESC, p.posted_ms DESC LIMIT ${MOST_TOLD}`,
      [since, session.personId, fromMinor],
    )
    .map(({ total, posted_ms, ...entry }) => ({
      ...entry,
      posted_at: new Date(Number(posted_ms)).toISOString(),
      total: money(total),
    }));
}
