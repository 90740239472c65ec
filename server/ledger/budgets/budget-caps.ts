/*
 * Keeps the monthly spending limits of expense accounts and sets them against what was posted.
 * saveCap and removeCap both pass the plan through needDraft before they touch a limit, and end in
 * noteChange, which raises the plan's version and records the change. The reading functions share
 * one SELECT, so a limit comes with the code and name of its account. Amounts stay in minor units
 * until moneyWriter turns them into text for the answer.
 */
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { monthDays } from '../../../packages/shared/calendar-day.ts';
import type { BudgetRule } from '../../../public/modules/budgeting/budget-rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { liveAccount } from '../accounts/accounts.ts';
import { moneyWriter } from '../amounts.ts';
import { monthText } from '../day-text.ts';
import type { LedgerCall } from '../feed.ts';
import { needSame } from '../versions.ts';
import { spentOn } from './budget-control.ts';
import { addPlan, needDraft, plansOf, readPlan } from './budget-plans.ts';

/** The most that may be spent on an expense account in a month, as one version of the budget has it. */
export interface Cap {
  /**
   * Chosen by the caller: an id that is stored already edits that limit, and a new one creates it.
   */
  readonly id: string;
  /** The plan that the cap belongs to. Without one it goes into the draft of its month, which is begun where there is none. */
  readonly planId: string | undefined;
  readonly accountId: string;
  /**
   * Written like 2026-03, since checkBudgets compares it with the first seven characters of an
   * entry's date.
   */
  readonly month: string;
  readonly limitMinor: number;
  readonly notes: string;
}

export function saveCap(call: Call, { id, planId, accountId, month, limitMinor, notes }: Cap): SqlRow {
  const { book } = call;
  const days = monthDays(month) ?? refuse(422, 'BAD_MONTH', ['{month} is no month.', { month }]);
  const { type, active, is_control, name } = liveAccount(call, accountId);
  if (type !== 'Expense' || active !== 1 || is_control === 1) {
    refuse(422, 'EXPENSE_ACCOUNT_REQUIRED', ['{name} is no expense account that is in use.', { name: String(name) }]);
  }
  // With a limit of zero, listCaps would warn before anything is spent, as 0 >= 0 holds.
  if (limitMinor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
  const plan = planId
    ? readPlan(call, planId)
    : (plansOf(call, month).find(({ status }) => status === 'draft') ??
      addPlan(call, { name: `Budget ${monthText(month)}`, ...days }));
  needDraft(plan);
  // Sharing a single day is enough. A plan from 2025-04-01 to 2026-03-31 takes 2026-03 but not
  // 2026-04, because 2026-03-31 sorts before 2026-04-01.
  if (String(plan.period_start) > days.end || String(plan.period_end) < days.start) {
    refuse(422, 'BUDGET_DAYS', ['{name} does not cover {month}.', { name: String(plan.name), month }]);
  }
  // The order matters: the comparison with the stored row, the search for a second limit and the
  // insert all take these by position.
  const terms = [String(plan.id), month, accountId];
  const known = book.get('SELECT * FROM server_budget_caps WHERE id = ?', [id]);
  // An edit may change only the limit and the notes. Plan, month and account are compared here
  // because the upsert below would silently leave them as they were.
  if (known) needSame([known.plan_id, known.month, known.account_id].every((value, at) => value === terms[at]));
  else if (book.get('SELECT 1 FROM server_budget_caps WHERE plan_id = ? AND month = ? AND account_id = ?', terms)) {
    refuse(409, 'BUDGET_CAP_EXISTS', [
      '{name} has a limit for {month} already. Open it again to change it.',
      { name: String(name), month },
    ]);
  }
  // Saving the same values again writes nothing, so the plan's version stays and no change is
  // recorded. A new limit always passes, as there is no stored one to equal.
  if (known?.limit_minor !== limitMinor || known.notes !== notes) {
    book.run(
      `INSERT INTO server_budget_caps (id, plan_id, month, account_id, limit_minor, notes) VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET limit_minor = excluded.limit_minor, notes = excluded.notes`,
      [id, ...terms, limitMinor, notes],
    );
    noteChange(call, plan, { account: String(name), month, limit_minor: limitMinor });
  }
  return readCap(call, id);
}

export function removeCap(call: Call, id: string): void {
  // Read before the delete, because the record of the change still needs the account's name and
  // the month.
  const cap = readCap(call, id);
  const plan = readPlan(call, String(cap.plan_id));
  needDraft(plan);
  call.book.run('DELETE FROM server_budget_caps WHERE id = ?', [id]);
  noteChange(call, plan, { account: String(cap.account_name), month: String(cap.month), limit_minor: null });
}

/** Whoever has the version open has another one before them now. */
function noteChange(call: Call, { id, name }: SqlRow, after: Readonly<Record<string, string | number | null>>): void {
  call.book.run('UPDATE server_budget_plans SET version = version + 1 WHERE id = ?', [String(id)]);
  recordChange(call, { entity: 'budget_plan', id: String(id), action: 'update', reference: String(name), after });
}

const SELECT = `SELECT c.*, a.code AS account_code, a.name AS account_name, a.type AS account_type, a.active AS account_active
  FROM server_budget_caps c JOIN accounts a ON a.id = c.account_id`;

const readCap = ({ book }: LedgerCall, id: string): SqlRow =>
  book.get(`${SELECT} WHERE c.id = ?`, [id]) ??
  refuse(404, 'BUDGET_CAP_NOT_FOUND', 'There is no such limit in the budget.');

/** All limits of a version. */
export function allocationsOf(call: LedgerCall, planId: string) {
  const money = moneyWriter(call);
  return call.book
    .all(`${SELECT} WHERE c.plan_id = ? ORDER BY c.month, a.code`, [planId])
    .map(({ account_id, account_code, account_name, account_active, month, limit_minor }) => ({
      account_id,
      account_code,
      account_name,
      account_active: account_active === 1,
      month,
      limit_amount: money(limit_minor),
    }));
}

/** The limits of a month with what was spent. Without a version, those of the approved one, or else of the latest. */
export function listCaps(call: LedgerCall, month: string, planId: string | undefined) {
  const plans = plansOf(call, month);
  // A plan asked for by id is taken whatever its status, and gives an empty list if it has no
  // limits in this month.
  const plan = planId ? readPlan(call, planId) : (plans.find(({ status }) => status === 'approved') ?? plans[0]);
  if (!plan) return [];
  const money = moneyWriter(call);
  const caps = call.book.all(`${SELECT} WHERE c.plan_id = ? AND c.month = ? ORDER BY a.code`, [String(plan.id), month]);
  return caps.map(({ id, plan_id, account_id, account_code, account_name, account_type, notes, limit_minor }) => {
    const limit = BigInt(Number(limit_minor));
    const spent = spentOn(call, String(account_id), month);
    // Multiplied rather than divided, so nothing is rounded. With a limit of 50000 and 80 percent,
    // 40000 warns and 39999 doesn't; 50001 is over. checkBudgets draws the same lines, so change
    // both together.
    const isNear = spent * 100n >= limit * BigInt(Number(plan.warn_percent));
    return {
      id,
      plan_id,
      account_id,
      account_code,
      account_name,
      account_type,
      notes,
      limit_amount: money(limit),
      actual_spent: money(spent),
      remaining: money(limit - spent),
      alert: spent > limit ? 'over' : isNear ? 'warning' : 'ok',
    } satisfies ReadAs<BudgetRule>;
  });
}

/** What was posted on the account of a limit in its month. */
export function activityOf(call: LedgerCall, id: string) {
  const { account_id, month } = readCap(call, id);
  const { start = '', end = '' } = monthDays(month) ?? {};
  const money = moneyWriter(call);
  // CROSS JOIN makes SQLite begin with the entries, and the plus sign keeps it from using an index
  // on the account. An entry with two lines on the account shows up twice, and credits count as
  // negative.
  return call.book
    .all(
      `SELECT e.id AS entry_id, e.entry_date, e.reference, e.source_type, COALESCE(l.memo, e.memo) AS memo,
         CAST(l.debit_minor - l.credit_minor AS TEXT) AS actual
       FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
       WHERE e.tenant_id = ? AND e.state = 'final' AND +l.account_id = ? AND e.entry_date BETWEEN ? AND ?
       ORDER BY e.entry_date DESC, e.rowid DESC, l.line_no`,
      [call.tenant.id, String(account_id), start, end],
    )
    .map(({ actual, ...line }) => ({ ...line, actual: money(actual) }));
}
