/*
 * Keeps schedules of repeating expenses and posts one occurrence at a time when a person asks for
 * it. A schedule holds the entered terms as JSON and the next due day; posting turns the terms
 * into an expense, links it to the due day in the runs table and moves the schedule on to the
 * following day. Posting and changes of status both compare the revision that the person saw with
 * the present one. A schedule whose next day lies past its end becomes completed.
 */
import type { WayToPay } from '../../packages/accounting-core/ways-to-pay.ts';
import { insert } from '../../packages/database/insert.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { divRound } from '../../packages/shared/decimal.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { ExpenseSchedule } from '../../public/modules/recurring-expenses/schedule-row.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import {
  type Frequency,
  type FrequencyWord,
  keptDay,
  type Recurrence,
  recurrence,
} from '../../public/shared/recurrence.ts';
import { recordChange } from '../business/audit.ts';
import { listOf } from '../http/list.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import type { Migration } from '../store/migrations.ts';
import { isClosed, openDayFrom } from './accounts/periods.ts';
import { majorText, minorOf } from './amounts.ts';
import { dayText } from './day-text.ts';
import type { LedgerCall } from './feed.ts';
import { checkExpense, checkTaxCode, type Expense, recordExpense } from './money/expenses.ts';
import { moneySource } from './money/money-source.ts';
import { tell } from './record.ts';
import { changePause, pausesOf } from './schedule-pauses.ts';
import { isUnregistered } from './tax/tax-locations.ts';
import { newRateOn } from './tax/tax-rates.ts';
import { needLatest, withRevision } from './versions.ts';

/**
 * Expenses that come again, such as rent. A person looks each one through before it is posted, on the day it was due; where its
 * books are closed, on the first open day.
 */

export const expenseSchedules: Migration = {
  id: '2026-12-28 recurring expenses',
  sql: `
    CREATE TABLE server_expense_schedules (
      id TEXT PRIMARY KEY,
      title TEXT NOT NULL,
      frequency TEXT NOT NULL,
      start_date TEXT NOT NULL,
      end_date TEXT,
      -- What was entered, as JSON: the page compares it with what it sent.
      terms TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'paused', 'cancelled', 'completed')),
      next_run_date TEXT NOT NULL,
      generation_count INTEGER NOT NULL DEFAULT 0
    );
    CREATE INDEX expense_schedules_by_day
      ON server_expense_schedules (status IN ('cancelled', 'completed'), next_run_date);
    -- Each time is posted once, whoever asks for it.
    CREATE TABLE server_expense_runs (
      schedule_id TEXT NOT NULL REFERENCES server_expense_schedules (id),
      scheduled_for TEXT NOT NULL,
      expense_id TEXT NOT NULL REFERENCES expenses (id),
      PRIMARY KEY (schedule_id, scheduled_for)
    ) WITHOUT ROWID;`,
};

/**
 * Amounts stay as the text that was entered and become minor units in expenseOf, each time they
 * are needed. The whole object is stored as JSON, so a field renamed here would no longer be found
 * in schedules saved before.
 */
export interface ExpenseTerms {
  readonly account_code: string;
  readonly category: string;
  readonly amount: string;
  readonly tax_amount: string;
  readonly tax_code: string;
  /**
   * With 'ap' no money source is looked up and paidFrom is null; the other ways go through
   * moneySource.
   */
  readonly payment_method: WayToPay | 'ap';
  readonly cash_account_id?: string | undefined;
  readonly party_id?: string | undefined;
  readonly notes: string;
}

/** What somebody still has to do with comes first, the next one at the top. */
export const SCHEDULES = listOf(
  'server_expense_schedules',
  { search: ['r.title'], order: "r.status IN ('cancelled', 'completed'), r.next_run_date, r.rowid" },
  (call) => (row) => tellSchedule(call, row),
);

/**
 * The revision that callers send back as seen is made here. postOccurrence and setScheduleStatus
 * build the same form again to compare it, so a field added here takes part in both.
 */
const tellSchedule = ({ tenant }: Pick<LedgerCall, 'tenant'>, row: SqlRow) =>
  withRevision({
    ...tell(row, 'id title status frequency start_date end_date next_run_date generation_count'),
    currency: tenant.currency,
    terms: termsOf(row),
  }) satisfies ReadAs<Omit<ExpenseSchedule, 'terms'>>;

const termsOf = ({ terms }: SqlRow): ExpenseTerms => JSON.parse(String(terms));

const LATEST_RUNS = 20;

/** The schedule with what was posted of it, the latest first. */
export function readSchedule(call: LedgerCall, id: string) {
  // A run whose expense was deleted is still listed, as void. Its day counts as posted too,
  // because postOccurrence looks for the run and not for the state of the expense.
  const runs = call.book.all(
    `SELECT s.scheduled_for, s.expense_id, e.expense_no, iif(e.sync_state = 'deleted', 'void', 'posted') AS status
     FROM server_expense_runs s JOIN expenses e ON e.id = s.expense_id
     WHERE s.schedule_id = ? ORDER BY s.scheduled_for DESC LIMIT ?`,
    [id, LATEST_RUNS],
  );
  const schedule = tellSchedule(call, find(call, id));
  // The day on which the expense would be posted now; it differs from next_run_date when the books
  // of that day are closed.
  const posting_date = openDayFrom(call, String(schedule.next_run_date));
  // Optional ids become null for the query below, where a comparison with null finds no row and
  // the name comes out as null.
  const { account_code, cash_account_id = null, party_id = null } = schedule.terms;
  // What it names may have gone meanwhile, and it can still be cancelled.
  const names = call.book.get(
    `SELECT (SELECT name FROM accounts WHERE tenant_id = ? AND code = ?) AS account_name,
       (SELECT name FROM accounts WHERE id = ?) AS source_name,
       (SELECT display_name FROM parties WHERE id = ?) AS party_name`,
    [call.tenant.id, account_code, cash_account_id, party_id],
  );
  return { ...schedule, ...names, posting_date, runs: runs.map((run) => ({ ...run })) };
}

const find = (call: LedgerCall, id: string): SqlRow =>
  SCHEDULES.find(call, id) ?? refuse(404, 'SCHEDULE_NOT_FOUND', 'There is no such recurring schedule.');

export interface NewSchedule {
  readonly title: string;
  readonly frequency: Frequency;
  readonly start_date: string;
  readonly end_date?: string | undefined;
  readonly terms: ExpenseTerms;
}

/**
 * Tries the terms out as an expense before anything is saved, so that terms which checkExpense
 * refuses never become a schedule. The first occurrence falls on the start date itself.
 */
export function addSchedule(call: Call, { terms, ...schedule }: NewSchedule) {
  const { title, start_date, end_date = null } = schedule;
  // Days are compared as text, which works for year-month-day. A schedule may start and end on the
  // same day.
  if (end_date !== null && end_date < start_date) {
    refuse(422, 'BAD_RANGE', 'The schedule must not end before it starts.');
  }
  const expense = expenseOf(call, terms);
  checkExpense(call, expense);
  // Without tax the code isn't checked, and the check goes by the start date, not by today.
  if (expense.taxMinor > 0) checkTaxCode(call, expense.taxCode, start_date);
  const id = uuidv7();
  // end_date stands after the spread so that a missing one is stored as null. Status and
  // generation_count come from the defaults of the table.
  insert(call.book, 'server_expense_schedules', {
    id,
    ...schedule,
    end_date,
    next_run_date: start_date,
    terms: JSON.stringify(terms),
  });
  recordChange(call, { entity: 'expense_schedule', id, action: 'create', after: { title, start_date } });
  return readSchedule(call, id);
}

/**
 * Leaves out id and date, which exist only once an occurrence is posted. It looks up the money
 * source anew at each call.
 */
const expenseOf = (call: LedgerCall, terms: ExpenseTerms): Omit<Expense, 'id' | 'date'> => ({
  accountCode: terms.account_code,
  netMinor: minorOf(call, terms.amount),
  taxMinor: minorOf(call, terms.tax_amount),
  taxCode: terms.tax_code,
  paidFrom: terms.payment_method === 'ap' ? null : moneySource(call, terms),
  partyId: terms.party_id,
  category: terms.category,
  notes: terms.notes,
});

/** Posts the expense that is due, on its day. Of one that was posted before, as the person didn't see yet, the same is told. */
export function postOccurrence(call: Call, id: string, { day, seen }: { readonly day: string; readonly seen: string }) {
  // The day names the occurrence and seen the revision that the person looked at. Nothing is
  // written before all checks have passed.
  const row = find(call, id);
  const title = String(row.title);
  const before = call.book.get(
    'SELECT expense_id FROM server_expense_runs WHERE schedule_id = ? AND scheduled_for = ?',
    [id, day],
  );
  // Must come before the comparison of revisions: posting changes next_run_date and
  // generation_count, so a repeated request with the old revision would be refused instead of
  // getting its expense.
  if (before) return tellRun(call, id, String(before.expense_id));
  needLatest(title, tellSchedule(call, row).revision, seen);
  // The day must be exactly the next one and not in the future, so overdue occurrences are posted
  // in order. With 5 January and 5 February both open, February is refused until January is done.
  if (row.status !== 'active' || row.next_run_date !== day || day > call.today) {
    refuse(409, 'NOTHING_DUE', ['Nothing of {name} is due on {date}.', { name: title, date: day }]);
  }
  // The tax is checked for the day it was due, even if the expense is posted on a later open day.
  needPresentTax(call, row, day);
  const expenseId = uuidv7();
  const expense = expenseOf(call, termsOf(row));
  const date = openDayFrom(call, day);
  // A shifted expense says when it was due: notes of "Office" for 2026-12-05 become "Office · due
  // 5 Dec 2026". Empty parts are dropped, so no separator stands alone.
  const notes = [expense.notes, date === day ? '' : `due ${dayText(day)}`].filter(Boolean).join(' · ');
  recordExpense(call, { ...expense, notes, id: expenseId, date, description: title });
  recordChange(call, { entity: 'expense', id: expenseId, action: 'post', after: { schedule: title } });
  // Comes after recordExpense, as the run refers to a row in expenses. The primary key allows one
  // run for a schedule and day.
  insert(call.book, 'server_expense_runs', { schedule_id: id, scheduled_for: day, expense_id: expenseId });
  // Counts on from the due day and not from the posting date, so closed books don't shift the
  // rhythm.
  const next = recurrenceOf(call, row).after(day);
  call.book.run(
    `UPDATE server_expense_schedules
     SET generation_count = generation_count + 1, next_run_date = ?, status = ? WHERE id = ?`,
    [next, activeUntilEnd(row, next), id],
  );
  return tellRun(call, id, expenseId);
}

/** What a person looks through is the tax that was saved. When its rate has changed, that is no longer right. */
function needPresentTax(call: Call, row: SqlRow, date: string): void {
  // No rate is compared where the business is unregistered on that day.
  if (isUnregistered(call, date)) return;
  const { tax_code, ...terms } = termsOf(row);
  const [net, tax] = [terms.amount, terms.tax_amount].map((amount) => minorOf(call, amount)) as [number, number];
  // Rates are in millionths: a net of 10000 at 200000 ppm gives 2000. BigInt keeps the product
  // exact before it is divided and rounded.
  const taxBy = (ppm: bigint) => Number(divRound(BigInt(net) * ppm, 1_000_000n));
  // The saved terms hold an amount of tax but no rate, so newRateOn gets a test for whether a rate
  // leads to that amount. Zero tax skips the search, and undefined lets the posting go on. If it
  // gave 210000 ppm for a net of 10000 saved with 2000 tax, the refusal would name 2100 as due.
  const rate = tax === 0 ? undefined : newRateOn(call, tax_code, date, (ppm) => taxBy(ppm) === tax);
  if (rate === undefined) return;
  refuse(409, 'TAX_CHANGED', [
    'The tax rate has changed: on {date} it comes to {due}, not {tax}. Cancel this schedule and save a new one from that day.',
    { date, due: majorText(call, taxBy(rate)), tax: majorText(call, tax) },
  ]);
}

const tellRun = ({ book }: LedgerCall, schedule_id: string, expense_id: string) => ({
  schedule_id,
  expense_id,
  expense_no: book.get('SELECT expense_no FROM expenses WHERE id = ?', [expense_id])?.expense_no,
});

/**
 * Pauses, resumes or cancels. The status that is stored can differ from the one asked for:
 * resuming a schedule whose next day lies past its end completes it.
 */
export function setScheduleStatus(
  call: Call,
  id: string,
  { status, seen }: { readonly status: 'active' | 'paused' | 'cancelled'; readonly seen: string },
) {
  const row = find(call, id);
  const [title, before] = [String(row.title), String(row.status)];
  needLatest(title, tellSchedule(call, row).revision, seen);
  // Cancelled and completed are final here; neither can be made active again.
  if (before === 'cancelled' || before === 'completed') {
    refuse(409, 'SCHEDULE_ENDED', ['{name} has ended. Save a new schedule instead.', { name: title }]);
  }
  const due = String(row.next_run_date);
  // changePause runs first, and openFrom reads the pauses afterwards through recurrenceOf. Where
  // it gives false, the due day stays as it was.
  const next = changePause(call, id, { before, status, due }) ? openFrom(call, row, due) : due;
  const now = status === 'active' ? activeUntilEnd(row, next) : status;
  call.book.run('UPDATE server_expense_schedules SET status = ?, next_run_date = ? WHERE id = ?', [now, next, id]);
  recordChange(call, {
    entity: 'expense_schedule',
    id,
    action: 'update',
    before: { status: before },
    after: { status: now },
  });
  return readSchedule(call, id);
}

/** What is due in books that are closed is left out after a pause: whoever entered it by hand gets rid of it in this way. */
const openFrom = (call: Call, row: SqlRow, due: string): string =>
  recurrenceOf(call, row).from(due, (day) => day < call.today && isClosed(call, day));

/**
 * Built from the start date and the schedule's pauses each time, so the rhythm doesn't depend on
 * earlier postings.
 */
const recurrenceOf = (call: Call, { id, frequency, start_date }: SqlRow): Recurrence =>
  recurrence(String(frequency) as FrequencyWord, keptDay(String(start_date)), pausesOf(call, String(id)));

/**
 * The end date itself still counts: with an end of 2026-12-31, a next day of 2026-12-31 stays
 * active and 2027-01-31 completes the schedule. Without an end date it stays active.
 */
const activeUntilEnd = ({ end_date }: SqlRow, next: string) =>
  end_date !== null && next > String(end_date) ? 'completed' : 'active';
