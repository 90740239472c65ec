import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { monthDays } from '../../../packages/shared/calendar-day.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { BudgetPlan } from '../../../public/modules/budgeting/budget-rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { changeVersion, needLatest } from '../versions.ts';

/**
 * What a business means to spend on each expense account, month by month. A version is written as a draft. Once approved, it
 * stays as it is and holds what is posted (`budget-control.ts`), until another one for the same days is approved.
 */

export const CONTROL_MODES = ['track', 'warn', 'block'] as const;

/** The versions that cover days of a month, the latest first. */
export function plansOf({ book }: LedgerCall, month: string): SqlRow[] {
  const { start = '', end = '' } = monthDays(month) ?? {};
  return book.all(
    'SELECT * FROM server_budget_plans WHERE period_start <= ? AND period_end >= ? ORDER BY version_no DESC, rowid DESC',
    [end, start],
  );
}

export const readPlan = ({ book }: LedgerCall, id: string): SqlRow =>
  book.get('SELECT * FROM server_budget_plans WHERE id = ?', [id]) ??
  refuse(404, 'BUDGET_NOT_FOUND', 'There is no such budget version.');

export const tellPlan = (plan: SqlRow) =>
  ({
    ...tell(plan, 'id version_no name status period_start period_end control_mode warn_percent'),
    revision: Number(plan.version),
  }) satisfies ReadAs<BudgetPlan>;

/** Begins an empty draft for these days. */
export function addPlan(call: Call, { name, start, end }: { name: string; start: string; end: string }): SqlRow {
  const { book } = call;
  const id = uuidv7();
  const terms = { version_no: latestNo(call, start, end) + 1, name, period_start: start, period_end: end };
  insert(book, 'server_budget_plans', { id, ...terms });
  recordChange(call, { entity: 'budget_plan', id, action: 'create', reference: name, after: terms });
  return readPlan(call, id);
}

const latestNo = ({ book }: LedgerCall, start: string, end: string, status = '%'): number =>
  Number(
    book.get(
      `SELECT COALESCE(MAX(version_no), 0) AS no FROM server_budget_plans
       WHERE period_start <= ? AND period_end >= ? AND status LIKE ?`,
      [end, start, status],
    )?.no,
  );

/** How many months a budget may have. Nobody needs more, and a slip in the year would write thousands. */
const MOST_MONTHS = 60;

/** Copies the limits of a version into a new draft for other days: month by month, and again from the first after the last. */
export function copyPlan(
  call: Call,
  sourceId: string,
  { seen, ...terms }: { seen: number; name: string; start: string; end: string },
): SqlRow {
  const { book } = call;
  const source = readPlan(call, sourceId);
  needLatest(source.name, Number(source.version), seen);
  const [from, to] = [
    monthsIn(String(source.period_start), String(source.period_end)),
    monthsIn(terms.start, terms.end),
  ];
  if (terms.end < terms.start) refuse(422, 'BUDGET_DAYS', 'A budget cannot end before it begins.');
  if (to.length > MOST_MONTHS) refuse(422, 'BUDGET_DAYS', 'A budget covers five years at most.');
  const plan = addPlan(call, terms);
  for (const [at, month] of to.entries()) {
    const like = from.includes(month) ? month : from[at % from.length];
    const caps = book.all('SELECT * FROM server_budget_caps WHERE plan_id = ? AND month = ?', [sourceId, like ?? '']);
    for (const cap of caps)
      insert(book, 'server_budget_caps', { ...cap, id: uuidv7(), plan_id: String(plan.id), month });
  }
  return plan;
}

function monthsIn(start: string, end: string): string[] {
  const months: string[] = [];
  for (
    let day = `${start.slice(0, 7)}-01`;
    day <= end && months.length <= MOST_MONTHS;
    day = shift(day, { months: 1 })
  ) {
    months.push(day.slice(0, 7));
  }
  return months;
}

/** Sets how a draft will hold what is spent, and approves it where that is wanted. */
export function changePlan(
  call: Call,
  id: string,
  { seen, isApproved, ...controls }: { seen: number; isApproved: boolean; control_mode: string; warn_percent: number },
): void {
  const { book } = call;
  const plan = readPlan(call, id);
  const name = String(plan.name);
  needDraft(plan);
  const status = isApproved ? 'approved' : 'draft';
  changeVersion(call, { ...PLAN, name }, plan, { ...controls, status }, { seen });
  if (!isApproved) return;
  if (!book.get('SELECT 1 FROM server_budget_caps WHERE plan_id = ?', [id])) {
    refuse(409, 'BUDGET_EMPTY', ['{name} has no limits yet.', { name }]);
  }
  const others = book.all(
    "SELECT * FROM server_budget_plans WHERE period_start = ? AND period_end = ? AND id <> ? AND status <> 'archived'",
    [String(plan.period_start), String(plan.period_end), id],
  );
  for (const other of others) {
    // Whoever is about to approve another draft has seen that it replaces the version before this one.
    const terms = other.status === 'approved' ? { status: 'archived' } : {};
    changeVersion(call, { ...PLAN, name: String(other.name) }, other, terms, { seen: undefined });
  }
  // What is approved last holds, also over one for a part of these days that was begun later.
  const [start, end] = [String(plan.period_start), String(plan.period_end)];
  if (latestNo(call, start, end, 'approved') > Number(plan.version_no)) {
    book.run('UPDATE server_budget_plans SET version_no = ? WHERE id = ?', [latestNo(call, start, end) + 1, id]);
  }
}

const PLAN = { entity: 'budget_plan', table: 'server_budget_plans' };

export function needDraft({ name, status }: SqlRow): void {
  if (status === 'draft') return;
  refuse(409, 'BUDGET_FROZEN', [
    '{name} is {status}, and its limits stay as they are. Make a new version.',
    { name: String(name), status: [String(status)] },
  ]);
}
