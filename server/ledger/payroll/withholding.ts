import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { TaxBracket } from '../../../public/modules/payroll/schedule.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { heldOn, lastDayOf } from '../../../public/shared/held-terms.ts';
import { recordChange } from '../../business/audit.ts';
import { day, digits, list, oneOf, optional, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { withRevision } from '../versions.ts';
import type { Bracket } from './pay.ts';

/** The tax that is kept back from wages: brackets that hold between two days. What a posted run went by is never deleted. */

export const schedule = record({
  jurisdiction: oneOf('default'),
  expected_revision: text(64),
  effective_from: day,
  effective_to: optional(day),
  tax_year: whole({ min: 1, max: 9999 }),
  brackets: list(record({ threshold_minor: digits(), rate_bps: whole({ max: 10_000 }), fixed_minor: digits() }), {
    min: 1,
    max: 100,
  }),
});

/** The latest schedule first, each from its lowest bracket up, with the last day on which it can hold. */
export function reviewSchedules(call: LedgerCall) {
  const active = activeSchedules(call);
  const rows = call.book.all(
    'SELECT * FROM server_withholding ORDER BY effective_from DESC, active DESC, effective_to, threshold_minor, rowid',
  );
  return withRevision({
    rules: rows.map(
      (row): ReadAs<TaxBracket> => ({
        jurisdiction: 'default',
        tax_code: 'EMPLOYEE_WITHHOLDING',
        ...tell(row, 'effective_from tax_year threshold_minor fixed_minor rate_bps active'),
        effective_to: row.active ? lastDayOf(daysOf(row), active) : daysOf(row).to,
      }),
    ),
  });
}

/** Terms as their table has them. */
export const daysOf = ({ effective_from, effective_to }: SqlRow) => ({
  from: String(effective_from),
  to: effective_to === null ? null : String(effective_to),
});

const activeSchedules = ({ book }: LedgerCall) =>
  book.all('SELECT DISTINCT effective_from, effective_to FROM server_withholding WHERE active = 1').map(daysOf);

export function saveSchedule(call: Call, wanted: ReturnType<typeof schedule>): void {
  const { book } = call;
  const { effective_from: from, effective_to: to = null, tax_year, brackets } = wanted;
  if (reviewSchedules(call).revision !== wanted.expected_revision) {
    refuse(409, 'PAYROLL_TAX_STALE', STALE);
  }
  const thresholds = new Set(brackets.map(({ threshold_minor }) => threshold_minor));
  if (!thresholds.has(0)) refuse(422, 'NO_FIRST_BRACKET', 'One bracket must start at zero.');
  if (thresholds.size < brackets.length) refuse(422, 'BRACKET_TWICE', 'Two brackets start at the same income.');
  if (to !== null && to < from) refuse(422, 'SCHEDULE_DATES', 'A schedule cannot end before it begins.');
  book.run('UPDATE server_withholding SET active = 0 WHERE active = 1 AND effective_from = ?', [from]);
  for (const bracket of brackets) {
    insert(book, 'server_withholding', { effective_from: from, effective_to: to, tax_year, ...bracket, active: 1 });
  }
  recordChange(call, { ...TRAIL, id: uuidv7(), reference: String(tax_year), after: { effective_from: from } });
}

const TRAIL = { entity: 'withholding', action: 'update' } as const;

/** Takes back the schedule that begins on a day, as long as no wages in the books went by it. The one before it holds again. */
export function withdrawSchedule(call: Call, from: string, seen: string): void {
  const { book } = call;
  // An earlier request has taken it back, and only the answer got lost.
  if (!activeSchedules(call).some((one) => one.from === from)) return;
  if (reviewSchedules(call).revision !== seen) refuse(409, 'PAYROLL_TAX_STALE', STALE);
  // Payslips name the schedule that they went by: those from before this one was entered went by another, also on its days.
  const run = book.get(
    `SELECT run_no FROM server_payroll_runs r JOIN server_payslips s ON s.run_id = r.id
     WHERE status IN ('posted', 'paid') AND tax_rule_basis LIKE '%' || ? ORDER BY payment_date DESC`,
    [basisFrom(from)],
  );
  if (run) refuse(409, 'WAGES_POSTED', [WAGES_POSTED, { run: String(run.run_no) }]);
  book.run('UPDATE server_withholding SET active = 0 WHERE active = 1 AND effective_from = ?', [from]);
  recordChange(call, { ...TRAIL, id: uuidv7(), reference: from, before: { effective_from: from } });
}

const STALE = 'Somebody else changed the withholding schedules meanwhile.';
export const WAGES_POSTED =
  'The wages of {run} were posted by it. Reverse that run first, then withdraw it and post them again.';

const basisFrom = (day: string) => `schedule from ${day}`;

/** The brackets of a day. Without any, nobody can say what to keep back, so no wages are worked out. */
export function scheduleOn(call: LedgerCall, date: string): { basis: string; brackets: Bracket[] } {
  const held = heldOn(activeSchedules(call), date);
  const rows = call.book.all('SELECT * FROM server_withholding WHERE active = 1 AND effective_from = ?', [
    held?.from ?? null,
  ]);
  const [first] = rows;
  if (!first) {
    refuse(422, 'WITHHOLDING_MISSING', [
      'No withholding schedule holds on {date}. Set one in Payroll operations, under Withholding schedule; a rate of 0 keeps nothing back.',
      { date },
    ]);
  }
  return {
    basis: `Tax year ${first.tax_year}, ${basisFrom(String(first.effective_from))}`,
    brackets: rows.map(({ threshold_minor, rate_bps, fixed_minor }) => ({
      threshold: BigInt(Number(threshold_minor)),
      rateBps: BigInt(Number(rate_bps)),
      fixed: BigInt(Number(fixed_minor)),
    })),
  };
}

export const withholdingMigration: Migration = {
  id: '2026-12-28 withholding schedules',
  sql: `CREATE TABLE server_withholding (
    effective_from TEXT NOT NULL,
    effective_to TEXT,
    tax_year INTEGER NOT NULL,
    threshold_minor INTEGER NOT NULL CHECK (threshold_minor >= 0),
    rate_bps INTEGER NOT NULL,
    fixed_minor INTEGER NOT NULL,
    active INTEGER NOT NULL
  )`,
};

const DAY_BEFORE_NEXT = `SELECT date(MIN(next.effective_from), '-1 day') FROM server_withholding next
  WHERE next.active = 1 AND next.effective_from > one.effective_from`;

export const coveringSchedulesMigration: Migration = {
  id: '2027-01-01 covering withholding schedules',
  // As agreed pay (`coveringCompensationMigration`): nothing ends any more where the next schedule begins.
  sql: `
    UPDATE server_withholding AS one SET effective_to = (SELECT last_day FROM server_named_ends WHERE id = 'withholding ' || one.effective_from)
    WHERE active = 1 AND effective_to = (${DAY_BEFORE_NEXT}) AND NOT EXISTS (
      SELECT 1 FROM server_withholding AS one WHERE active = 1 AND effective_to IS NOT NULL AND effective_to IS NOT (${DAY_BEFORE_NEXT}))`,
};
