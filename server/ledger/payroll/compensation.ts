import { isDeepStrictEqual } from 'node:util';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { lastDayOf } from '../../../public/shared/held-terms.ts';
import { HIDDEN, recordChange } from '../../business/audit.ts';
import { day, digits, Misfit, oneOf, optional, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, Reader } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { needCurrency } from '../money/money-source.ts';
import { partId } from '../money/split-payments.ts';
import { nameEnd } from '../named-ends.ts';
import { tell } from '../record.ts';
import { withRevision } from '../versions.ts';
import { PAY_BASES, type PayBasis, type PayTerms } from './pay.ts';
import { daysOf, WAGES_POSTED } from './withholding.ts';

/** What was agreed with each employee, from which day on. A change alters no wages that were worked out before. */

/** An object whose named members are amounts; others are kept as they came. */
const defaults: Reader<Record<string, unknown>> = (value) => {
  if (!isRecord(value) || JSON.stringify(value).length > 4000) throw new Misfit('must be a small record');
  const { total_minor = '0', rate_bps = 0 } = value;
  return { ...value, total_minor: String(digits()(total_minor)), rate_bps: digits({ max: 10_000 })(rate_bps) };
};

export const compensation = record({
  effective_from: day,
  effective_to: optional(day),
  expected_revision: optional(text(64)),
  currency: optional(text(3)),
  pay_basis: optional(oneOf(...PAY_BASES)),
  base_salary_minor: digits(),
  overtime_rate_minor: optional(digits()),
  allowance_defaults: optional(defaults),
  deduction_defaults: optional(defaults),
  employer_contribution_defaults: optional(defaults),
});

/** The latest first. */
export const listCompensation = (call: LedgerCall, employeeId: string) =>
  rowsOf(call, employeeId).map((row) =>
    withRevision({
      ...tell(row, 'id employee_id effective_from effective_to currency base_salary_minor overtime_rate_minor'),
      currency_id: currencyId(String(row.currency)),
      pay_basis: row.pay_basis ?? 'period',
      allowance_defaults: read(row.allowance_defaults),
      deduction_defaults: read(row.deduction_defaults),
      employer_contribution_defaults: read(row.employer_defaults),
    }),
  );

export function saveCompensation(call: Call, employeeId: string, terms: ReturnType<typeof compensation>): void {
  const { book, tenant } = call;
  needCurrency(call, terms.currency);
  const employee =
    findMaster(call, 'employee', employeeId) ?? refuse(404, 'EMPLOYEE_NOT_FOUND', 'There is no such employee.');
  const { effective_from: from, effective_to: to = null } = terms;
  if (to !== null && to < from) refuse(422, 'COMPENSATION_DATES', 'End date must follow the effective date');
  const pay = terms.base_salary_minor + Number(terms.allowance_defaults?.total_minor ?? 0);
  const isPerPeriod = terms.pay_basis !== 'daily' && terms.pay_basis !== 'hourly';
  if (isPerPeriod && Number(terms.deduction_defaults?.total_minor ?? 0) > pay) {
    refuse(422, 'DEDUCTIONS_ABOVE_PAY', 'Deductions cannot exceed the pay');
  }
  const history = listCompensation(call, employeeId);
  const same = history.find(({ effective_from }) => effective_from === from);
  const agreed = {
    effective_to: to,
    base_salary_minor: String(terms.base_salary_minor),
    overtime_rate_minor: String(terms.overtime_rate_minor ?? 0),
    pay_basis: terms.pay_basis ?? 'period',
    allowance_defaults: terms.allowance_defaults ?? {},
    deduction_defaults: terms.deduction_defaults ?? {},
    employer_contribution_defaults: terms.employer_contribution_defaults ?? {},
  };
  // It was saved before, and its answer got lost.
  if (same && isDeepStrictEqual({ ...same, ...agreed }, same)) return;
  if (same?.revision !== terms.expected_revision) {
    refuse(409, 'COMPENSATION_CHANGED', [
      'Somebody else changed the pay of {name} meanwhile. Open it again.',
      { name: String(employee.name) },
    ]);
  }

  // An agreement from the same day is replaced, but kept here: if the day was a slip, it is back once the new one is withdrawn.
  const replaced = same && JSON.stringify(recordsOf(call, String(same.id)));
  if (same) dropCompensation(call, String(same.id));
  const id = uuidv7();
  insert(book, 'employee_compensation', {
    id,
    tenant_id: tenant.id,
    employee_id: employeeId,
    effective_from: from,
    effective_to: to,
    base_salary_minor: terms.base_salary_minor,
    overtime_rate_minor: terms.overtime_rate_minor ?? 0,
    currency: tenant.currency,
    allowance_defaults: JSON.stringify(terms.allowance_defaults ?? {}),
    deduction_defaults: JSON.stringify(terms.deduction_defaults ?? {}),
  });
  insert(book, 'server_compensation', {
    id,
    pay_basis: terms.pay_basis ?? 'period',
    employer_defaults: JSON.stringify(terms.employer_contribution_defaults ?? {}),
    replaced: replaced ?? null,
  });
  nameEnd(call, id, to);
  tellChange(call, employeeId);
}

function tellChange(call: Call, employeeId: string): void {
  publishChange(call, 'employee', 'UPDATE', employeeId);
  recordChange(call, { entity: 'employee', id: employeeId, action: 'update', after: { compensation: HIDDEN } });
}

/** Takes back what was agreed from a wrong day, as long as no wages in the books went by it. What held before holds again. */
export function withdrawCompensation(call: Call, employeeId: string, id: string): void {
  const { book } = call;
  const agreed = rowsOf(call, employeeId);
  const withdrawn = agreed.find((one) => one.id === id);
  // An earlier request has withdrawn it, and only the answer got lost.
  if (!withdrawn) return;
  const gone = daysOf(withdrawn);
  const run = postedRun(call, employeeId, { ...gone, to: lastDayOf(gone, agreed.map(daysOf)) }, id);
  if (run) refuse(409, 'WAGES_POSTED', [WAGES_POSTED, { run }]);
  dropCompensation(call, id);
  const [former, its]: readonly (SqlRow | undefined)[] = JSON.parse(String(withdrawn.replaced ?? '[]'));
  if (former) insert(book, 'employee_compensation', { ...former, effective_from: gone.from });
  if (its) insert(book, 'server_compensation', its);
  // Earlier releases ended an agreement where the next one began, and kept no other end of it.
  book.run(
    `UPDATE employee_compensation SET effective_to = NULL
     WHERE employee_id = ? AND effective_to = ? AND id NOT IN (SELECT id FROM server_named_ends)`,
    [employeeId, calendarShift(gone.from, -1)],
  );
  tellChange(call, employeeId);
}

/** An agreement as it is stored. */
const recordsOf = ({ book }: Call, id: string): readonly (SqlRow | null)[] =>
  ['employee_compensation', 'server_compensation'].map(
    (table) => book.get(`SELECT * FROM ${table} WHERE id = ?`, [id]) ?? null,
  );

function dropCompensation({ book }: Call, id: string): void {
  book.run('DELETE FROM server_compensation WHERE id = ?', [id]);
  book.run('DELETE FROM employee_compensation WHERE id = ?', [id]);
}

/**
 * The latest run in the books with wages of somebody for any of these days; of those that were worked out once an agreement
 * stood, if one is named: ids follow each other in time.
 */
export const postedRun = (
  { book }: LedgerCall,
  employeeId: string,
  { from, to }: { readonly from: string; readonly to: string | null },
  agreed = '',
): string | undefined => {
  const row = book.get(
    `SELECT r.run_no FROM server_payslips s JOIN server_payroll_runs r ON r.id = s.run_id
     WHERE s.employee_id = ? AND r.status IN ('posted', 'paid') AND r.period_end >= ? AND r.period_start <= COALESCE(?, r.period_start)
       AND s.id > ? ORDER BY r.period_end DESC`,
    [employeeId, from, to, agreed],
  );
  return row && String(row.run_no);
};

export const termsOf = (call: LedgerCall, employeeId: string): PayTerms[] =>
  rowsOf(call, employeeId).map((row) => {
    const amount = (value: unknown) => BigInt(String(value ?? 0));
    const employer = read(row.employer_defaults);
    return {
      ...daysOf(row),
      basis: (row.pay_basis ?? 'period') as PayBasis,
      base: amount(row.base_salary_minor),
      overtime: amount(row.overtime_rate_minor),
      allowances: amount(read(row.allowance_defaults).total_minor),
      deductions: amount(read(row.deduction_defaults).total_minor),
      employer: amount(employer.total_minor),
      employerBps: amount(employer.rate_bps),
    };
  });

/** Payslips name their currency by an id, which is the same one for a code everywhere. */
export const currencyId = (code: string): string => partId(code, 0);

const read = (json: unknown): Record<string, unknown> => JSON.parse(String(json ?? '{}'));

const rowsOf = ({ book, tenant }: LedgerCall, employeeId: string): SqlRow[] =>
  book.all(
    `SELECT c.*, s.pay_basis, s.employer_defaults, s.replaced FROM employee_compensation c
     LEFT JOIN server_compensation s ON s.id = c.id
     WHERE c.tenant_id = ? AND c.employee_id = ? ORDER BY c.effective_from DESC`,
    [tenant.id, employeeId],
  );

export const compensationMigration: Migration = {
  id: '2026-12-28 compensation',
  sql: `CREATE TABLE server_compensation (
    id TEXT PRIMARY KEY,
    pay_basis TEXT NOT NULL,
    employer_defaults TEXT NOT NULL
  ) WITHOUT ROWID`,
};

export const replacedCompensationMigration: Migration = {
  id: '2026-12-31 replaced compensation',
  // The agreement that stood there from the same day on, as JSON of its records: it holds again once this one is withdrawn.
  sql: 'ALTER TABLE server_compensation ADD COLUMN replaced TEXT',
};

const DAY_BEFORE_NEXT = `SELECT date(MIN(next.effective_from), '-1 day') FROM employee_compensation next
  WHERE next.employee_id = one.employee_id AND next.effective_from > one.effective_from`;

export const coveringCompensationMigration: Migration = {
  id: '2027-01-01 covering compensation',
  // What held before a raise for some months holds again after them, so nothing ends any more where the next agreement begins.
  // Whose pay had a last day in earlier releases may have left then: they stay as they are.
  sql: `
    UPDATE employee_compensation AS one SET effective_to = (SELECT last_day FROM server_named_ends WHERE id = one.id)
    WHERE effective_to = (${DAY_BEFORE_NEXT})
      AND employee_id NOT IN (SELECT employee_id FROM employee_compensation AS one
        WHERE effective_to IS NOT NULL AND effective_to IS NOT (${DAY_BEFORE_NEXT}));
    -- Devices show what holds today, and for that get all that was agreed.
    INSERT INTO server_feed (kind, operation, entity_id, op_id, hlc, payload, received_at)
      SELECT 'employee', 'UPDATE', id, lower(hex(randomblob(6))), (SELECT hlc FROM server_feed ORDER BY seq DESC LIMIT 1),
        '', strftime('%Y-%m-%dT%H:%M:%fZ') FROM employees WHERE EXISTS (SELECT 1 FROM server_feed)`,
};
