import { insert } from '../../packages/database/insert.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { type FrequencyWord, type Recurrence, recurrence } from '../../public/shared/recurrence.ts';
import { enabledModules } from '../business/modules.ts';
import { refusalOf } from '../http/errors.ts';
import { refuse } from '../http/refusal.ts';
import type { Migration } from '../store/migrations.ts';
import { needParty } from './accounts/control-parties.ts';
import { postJournalEntry } from './accounts/journal.ts';
import { openDayFrom } from './accounts/periods.ts';
import { dayText } from './day-text.ts';
import type { LedgerCall } from './feed.ts';
import { changePause, keepPause, pausesOf } from './schedule-pauses.ts';
import { needLatest } from './versions.ts';

/** Entries that come again: rent, interest, the share of something paid ahead. */

export const recurringEntries: readonly Migration[] = [
  {
    id: '2026-12-27 recurring entries',
    sql: `
      CREATE TABLE server_recurring (
        id TEXT PRIMARY KEY,
        title TEXT NOT NULL,
        memo TEXT NOT NULL,
        frequency TEXT NOT NULL,
        amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
        currency TEXT NOT NULL,
        debit_account_id TEXT NOT NULL REFERENCES accounts (id),
        credit_account_id TEXT NOT NULL REFERENCES accounts (id),
        next_run_date TEXT NOT NULL,
        last_run_date TEXT,
        -- Without a limit it goes on until somebody stops it.
        max_runs INTEGER,
        run_count INTEGER NOT NULL DEFAULT 0,
        -- It spreads what was paid ahead.
        recognition INTEGER NOT NULL,
        status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'paused'))
      )`,
  },
  {
    id: '2026-12-28 runs of recurring entries',
    sql: `
      -- The day of the month that it keeps to.
      ALTER TABLE server_recurring ADD COLUMN kept_day INTEGER NOT NULL DEFAULT 1;
      UPDATE server_recurring SET kept_day = CAST(substr(next_run_date, 9) AS INTEGER);
      -- Each time is posted once, whoever asks for it.
      CREATE TABLE server_recurring_runs (
        schedule_id TEXT NOT NULL,
        run_date TEXT NOT NULL,
        entry_id TEXT NOT NULL,
        PRIMARY KEY (schedule_id, run_date)
      ) WITHOUT ROWID;`,
  },
];

interface Posted {
  readonly schedule_id: string;
  readonly run_date: string;
  readonly entry_id: string;
}

/** What a business left for years goes on with the next look: all others wait meanwhile. */
const MOST_AT_ONCE = 500;

/**
 * Posts whatever has come due, each on its own day. One that is refused stays due, and holds up no other: `refused` tells
 * why, by its schedule.
 */
export function postDueEntries(call: LedgerCall): { executed: Posted[]; refused: Map<string, string> } {
  const executed: Posted[] = [];
  const refused = new Map<string, string>();
  const due = call.book
    .all(
      "SELECT id FROM server_recurring WHERE status = 'active' AND next_run_date <= ? ORDER BY next_run_date, rowid",
      [call.today],
    )
    .map((row) => String(row.id));
  // Who has switched them off could not see nor stop them, and enters by hand what goes on meanwhile.
  if (!enabledModules(call.book).includes('advanced-accounting')) {
    for (const id of due) leaveOutPast(call, find(call, id));
    return { executed, refused };
  }
  for (const id of due) {
    try {
      for (let row = find(call, id); isDue(row, call.today) && executed.length < MOST_AT_ONCE; row = find(call, id)) {
        executed.push(postRun(call, row));
      }
    } catch (error) {
      const refusal = refusalOf(error);
      if (refusal.status >= 500) throw error;
      refused.set(id, refusal.message);
    }
  }
  return { executed, refused };
}

/** What is left out counts: a lease ends when it should. */
function leaveOutPast(call: LedgerCall, row: SqlRow): void {
  // What was paid ahead is used up all the same.
  if (row.recognition === 1) return;
  const { after } = recurrenceOf(call, row);
  let [next, run_count] = [String(row.next_run_date), Number(row.run_count)];
  for (; next < call.today && !isComplete({ ...row, run_count }); run_count += 1) next = after(next);
  const status = isComplete({ ...row, run_count }) ? 'paused' : 'active';
  call.book.run('UPDATE server_recurring SET next_run_date = ?, run_count = ?, status = ? WHERE id = ?', [
    next,
    run_count,
    status,
    String(row.id),
  ]);
  keepPause(call, String(row.id), { since: String(row.next_run_date), until: next });
}

const isDue = (row: SqlRow, today: string) => row.status === 'active' && String(row.next_run_date) <= today;

/** Posts the next time today. Of one that was posted before, as the person's list didn't show yet, the entry is given. */
export function runNow(call: LedgerCall, id: string, seen: string | undefined): Posted & { replayed: boolean } {
  const row = find(call, id);
  const before = call.book.get('SELECT * FROM server_recurring_runs WHERE schedule_id = ? AND run_date = ?', [
    id,
    seen ?? null,
  ]);
  if (before) return { schedule_id: id, run_date: String(seen), entry_id: String(before.entry_id), replayed: true };
  if (row.status !== 'active')
    refuse(409, 'SCHEDULE_PAUSED', ['{name} is paused. Activate it first.', { name: String(row.title) }]);
  // What was left out since is not posted as the month after it.
  needLatest(row.title, String(row.next_run_date), seen);
  return { ...postRun(call, row, call.today), replayed: false };
}

/** What would have come due during a pause is left out. */
export function setRunning(call: LedgerCall, id: string, isRunning: boolean): void {
  const row = find(call, id);
  if (isRunning === (row.status === 'active')) return;
  if (isRunning && isComplete(row))
    refuse(409, 'SCHEDULE_COMPLETED', ['{name} has run as often as it should.', { name: String(row.title) }]);
  const due = String(row.next_run_date);
  const status = isRunning ? 'active' : 'paused';
  const next = changePause(call, id, { before: String(row.status), status, due })
    ? recurrenceOf(call, row).from(due)
    : due;
  call.book.run('UPDATE server_recurring SET status = ?, next_run_date = ? WHERE id = ?', [status, next, id]);
}

const find = ({ book }: LedgerCall, id: string): SqlRow =>
  book.get('SELECT * FROM server_recurring WHERE id = ?', [id]) ??
  refuse(404, 'SCHEDULE_NOT_FOUND', 'There is no such recurring schedule.');

const isComplete = ({ max_runs, run_count }: SqlRow) => max_runs !== null && Number(run_count) >= Number(max_runs);

const recurrenceOf = (
  call: LedgerCall,
  { id = null, frequency, kept_day, next_run_date: next = null }: SqlRow,
): Recurrence => {
  const ahead = call.book
    .all('SELECT run_date FROM server_recurring_runs WHERE schedule_id = ? AND run_date > ?', [id, next])
    .map(({ run_date }) => ({ since: String(run_date), until: calendarShift(String(run_date), 1) }));
  return recurrence(String(frequency) as FrequencyWord, Number(kept_day), [...pausesOf(call, String(id)), ...ahead]);
};

/**
 * Whoever takes back what "Run Now" posted ahead of its day wants it on that day, also if that has passed by now: it comes due
 * again. What was posted on its day or later stays taken back.
 */
export function undoRun(call: LedgerCall, scheduleId: string, entryId: string): void {
  const run = call.book.get(
    `DELETE FROM server_recurring_runs WHERE schedule_id = ? AND entry_id = ?
       AND run_date > (SELECT entry_date FROM journal_entries WHERE id = entry_id) RETURNING run_date`,
    [scheduleId, entryId],
  );
  const row = run && call.book.get('SELECT * FROM server_recurring WHERE id = ?', [scheduleId]);
  if (!row) return;
  const due = recurrenceOf(call, row).from(String(run.run_date));
  call.book.run(
    'UPDATE server_recurring SET next_run_date = MIN(next_run_date, ?), run_count = run_count - 1, status = ? WHERE id = ?',
    [due, isComplete(row) ? 'active' : String(row.status), scheduleId],
  );
}

function postRun(call: LedgerCall, row: SqlRow, onDay?: string): Posted {
  const text = (name: string) => String(row[name]);
  const [id, due] = [text('id'), text('next_run_date')];
  // Books that were closed meanwhile stay as they are. What would go into a month that hasn't begun waits for it.
  const open = openDayFrom(call, due);
  const isAhead = open > call.today;
  const date = onDay ?? (isAhead ? call.today : open);
  const [debit, credit] = [text('debit_account_id'), text('credit_account_id')];
  return call.book.transaction(() => {
    for (const account of [debit, credit]) needParty(call, account, undefined);
    const entry_id = postJournalEntry(call, {
      date,
      memo: [text('title'), text('memo'), date === due ? '' : `due ${dayText(due)}`].filter(Boolean).join(' · '),
      source: { type: 'recurring_journal', id },
      lines: [
        { account: debit, debit: Number(row.amount_minor) },
        { account: credit, credit: Number(row.amount_minor) },
      ],
    });
    const run = { schedule_id: id, run_date: due, entry_id };
    insert(call.book, 'server_recurring_runs', run);
    const run_count = Number(row.run_count) + 1;
    call.book.run(
      'UPDATE server_recurring SET next_run_date = ?, last_run_date = ?, run_count = ?, status = ? WHERE id = ?',
      [
        recurrenceOf(call, row).after(due),
        date,
        run_count,
        isComplete({ ...row, run_count }) ? 'paused' : 'active',
        id,
      ],
    );
    return run;
  });
}
