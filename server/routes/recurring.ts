import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { insert } from '../../packages/database/insert.ts';
import { checkManualAccounts } from '../../packages/database/posting/journal.ts';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { ENTRY_FREQUENCIES, keptDay } from '../../public/shared/recurrence.ts';
import { recordChange } from '../business/audit.ts';
import { day, flag, id, oneOf, optional, record, text, whole } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, del, get, post } from '../http/route.ts';
import { needParty } from '../ledger/accounts/control-parties.ts';
import { accountByCode, needNoAdvance } from '../ledger/accounts/journal.ts';
import { amount, majorText, minorOf } from '../ledger/amounts.ts';
import type { LedgerCall } from '../ledger/feed.ts';
import { needCurrency } from '../ledger/money/money-source.ts';
import { minor } from '../ledger/read-amounts.ts';
import { tell } from '../ledger/record.ts';
import { postDueEntries, recurringEntries, runNow, setRunning } from '../ledger/recurring-entries.ts';
import { askedBefore } from '../ledger/versions.ts';

export const migrations = recurringEntries;

/** What is due is posted on its day, whatever page is opened first. */
export const daily = postDueEntries;

const schedule = record({
  id: optional(id),
  title: text(200, { min: 1 }),
  memo: optional(text(2000)),
  frequency: oneOf(...ENTRY_FREQUENCIES),
  max_runs: optional(whole({ min: 1, max: 1200 })),
  recognition: optional(flag),
  /** The forms state the one, reviewed instructions the other. */
  amount: optional(amount),
  amount_minor: optional(minor),
  currency: optional(text(3)),
  debit_account_id: id,
  credit_account_id: id,
  next_run_date: day,
});

export default defineRoutes(
  // What was entered today for today, or for a day before, is due now.
  get('/recurring', { ownWrites: true }, (call) => {
    const { executed, refused } = postDueEntries(call);
    const rows = listSchedules(call).map((row) => ({ ...row, problem: refused.get(row.id) ?? null }));
    return { rows, executed };
  }),

  post('/recurring', { body: schedule }, (call) => {
    const { book, body, tenant } = call;
    const { id: scheduleId = uuidv7(), title, debit_account_id: debit, credit_account_id: credit } = body;
    if (!askedBefore(call, scheduleId, body)) {
      needCurrency(call, body.currency);
      const amountMinor = body.amount_minor ?? minorOf(call, body.amount ?? '0');
      if (amountMinor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
      if (debit === credit) refuse(422, 'SAME_ACCOUNT', 'Choose two different accounts.');
      // A mistyped year would post hundreds of entries.
      if (body.next_run_date < calendarShift(call.today, -MOST_DAYS_BACK)) {
        refuse(422, 'RUN_DATE_TOO_EARLY', 'The first run can lie at most a year back.');
      }
      // What nobody may post by hand could never be posted when it is due.
      for (const account of [debit, credit]) needParty(call, account, undefined);
      checkManualAccounts([debit, credit], accountByCode(call, AccountCode.Inventory));
      needNoAdvance(call, [{ account: credit, credit: amountMinor }]);
      insert(book, 'server_recurring', {
        id: scheduleId,
        title: title.trim(),
        memo: body.memo ?? '',
        frequency: body.frequency,
        amount_minor: amountMinor,
        currency: tenant.currency,
        debit_account_id: debit,
        credit_account_id: credit,
        next_run_date: body.next_run_date,
        kept_day: keptDay(body.next_run_date),
        max_runs: body.max_runs ?? null,
        recognition: body.recognition ? 1 : 0,
      });
      recordChange(call, { entity: 'recurring_entry', id: scheduleId, action: 'create', reference: title.trim() });
    }
    return readSchedule(call, scheduleId);
  }),

  // The screen names the run that it shows as the next one, so that nobody posts it twice.
  post('/recurring/run-now/:id', { body: optional(record({ run_date: optional(day) })) }, (call) => {
    const { id: scheduleId } = call.params;
    const run = runNow(call, scheduleId, call.body?.run_date);
    if (!run.replayed) recordChange(call, { entity: 'recurring_entry', id: scheduleId, action: 'post' });
    return run;
  }),

  // Without a status it changes to the other one; with it, a request that comes again changes nothing.
  post('/recurring/:id/toggle', { body: optional(record({ status: optional(oneOf('active', 'paused')) })) }, (call) => {
    const { id: scheduleId } = call.params;
    const before = listSchedules(call, scheduleId)[0]?.status;
    const { status = before === 'active' ? 'paused' : 'active' } = call.body ?? {};
    setRunning(call, scheduleId, status === 'active');
    if (status !== before) {
      recordChange(call, { entity: 'recurring_entry', id: scheduleId, action: 'update', after: { status } });
    }
    return readSchedule(call, scheduleId);
  }),

  // What it has posted stays in the books.
  del('/recurring/:id', (call) => {
    const { id: scheduleId } = call.params;
    const [before] = listSchedules(call, scheduleId);
    call.book.run('DELETE FROM server_recurring WHERE id = ?', [scheduleId]);
    if (before) {
      recordChange(call, {
        entity: 'recurring_entry',
        id: scheduleId,
        action: 'erase',
        reference: before.title,
      });
    }
    return { id: scheduleId, deleted: true };
  }),
);

const MOST_DAYS_BACK = 366;

const listSchedules = (call: LedgerCall, only: string | null = null) =>
  call.book
    .all(
      `SELECT r.*, d.code AS debit_code, d.name AS debit_name, c.code AS credit_code, c.name AS credit_name
       FROM server_recurring r
       JOIN accounts d ON d.id = r.debit_account_id
       JOIN accounts c ON c.id = r.credit_account_id
       WHERE ?1 IS NULL OR r.id = ?1 ORDER BY r.next_run_date, r.rowid`,
      [only],
    )
    .map((row) => ({
      ...tell(row, 'memo frequency currency debit_account_id credit_account_id next_run_date last_run_date'),
      ...tell(row, 'max_runs run_count debit_code debit_name credit_code credit_name'),
      id: String(row.id),
      title: String(row.title),
      status: String(row.status),
      amount: majorText(call, Number(row.amount_minor)),
      recognition: row.recognition === 1,
    }));

const readSchedule = (call: LedgerCall, id: string) =>
  listSchedules(call, id)[0] ?? refuse(404, 'SCHEDULE_NOT_FOUND', 'There is no such recurring schedule.');
