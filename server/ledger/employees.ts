import { insert } from '../../packages/database/insert.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { Employee } from '../../public/modules/payroll/employee-fields.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { shift } from './accounts/periods.ts';
import type { LedgerCall } from './feed.ts';
import { createMaster, editMaster, findMaster } from './masters.ts';
import { postedRun } from './payroll/compensation.ts';
import { tell } from './record.ts';

/** A person on the payroll. */
export interface NewEmployee {
  readonly employeeNo: string;
  readonly name: string;
  readonly jobTitle?: string | undefined;
  readonly hireDate: string;
  /** What they earn from the first day on, in minor units. */
  readonly pay?: { readonly base: number; readonly allowance: number; readonly deduction: number } | undefined;
}

export function addEmployee(call: LedgerCall, id: string, { employeeNo, name, jobTitle, hireDate, pay }: NewEmployee) {
  const { book, tenant } = call;
  if (pay) {
    insert(book, 'employee_compensation', {
      id: uuidv7(),
      tenant_id: tenant.id,
      employee_id: id,
      effective_from: hireDate,
      base_salary_minor: pay.base,
      currency: tenant.currency,
      allowance_defaults: JSON.stringify({ total_minor: String(pay.allowance) }),
      deduction_defaults: JSON.stringify({ total_minor: String(pay.deduction) }),
    });
  }
  // Devices are told of both at once.
  createMaster(call, 'employee', id, {
    employee_no: employeeNo,
    name: name.trim(),
    job_title: jobTitle?.trim() || null,
    hire_date: hireDate,
  });
}

/**
 * Puts right what was typed wrongly. Pay that was agreed from the first day on begins with it; wages that are in the books went
 * by the days of that person, and stay as they are.
 */
export function changeEmployee(
  call: Call,
  id: string,
  { employeeNo, name, jobTitle, hireDate, lastDay }: Omit<NewEmployee, 'pay'> & LastDay,
) {
  const before = findMaster(call, 'employee', id) ?? refuse(404, 'EMPLOYEE_NOT_FOUND', 'There is no such employee.');
  const hired = String(before.hire_date);
  if (lastDay && lastDay < hireDate) {
    refuse(422, 'LAST_DAY', 'The last day at work cannot lie before the hire date.');
  }
  if (employeeNo !== before.employee_no) needFreeNumber(call, employeeNo);
  const run = hireDate > hired && postedRun(call, id, { from: hired, to: shift(hireDate, { days: -1 }) });
  if (run) {
    refuse(409, 'WAGES_POSTED', [
      'The wages of {run} hold days before {date}. Reverse that run first, or choose an earlier day.',
      { run, date: hireDate },
    ]);
  }
  const [first, next] = call.book.all(
    'SELECT id, effective_from, effective_to FROM employee_compensation WHERE employee_id = ? ORDER BY effective_from LIMIT 2',
    [id],
  );
  const ends = [first?.effective_to, next?.effective_from].filter((day) => typeof day === 'string');
  if (first?.effective_from === hired && ends.every((day) => hireDate < day)) {
    call.book.run('UPDATE employee_compensation SET effective_from = ? WHERE id = ?', [hireDate, String(first.id)]);
  }
  editMaster(call, 'employee', id, {
    employee_no: employeeNo,
    name: name.trim(),
    job_title: jobTitle?.trim() || null,
    hire_date: hireDate,
    ...(lastDay !== undefined && { termination_date: lastDay }),
  });
}

interface LastDay {
  /** The last day at work of somebody who leaves; null where they stay. Without it, the one in the books holds. */
  readonly lastDay?: string | null | undefined;
}

export function needFreeNumber(call: LedgerCall, number: string): void {
  if (!employeeNumbers(call).includes(number)) return;
  refuse(409, 'EMPLOYEE_NO_TAKEN', ['There is an employee with the number {number} already.', { number }]);
}

export const employeeNumbers = (call: LedgerCall): string[] =>
  employeeRows(call).map(({ employee_no }) => String(employee_no));

export const listEmployees = (call: LedgerCall) => employeeRows(call).map((row) => tellEmployee(call, row));

export const readEmployee = (call: LedgerCall, id: string) =>
  tellEmployee(call, findMaster(call, 'employee', id) ?? {});

/** Whether somebody is employed on a day, or will be soon. */
export const worksOn = ({ termination_date: lastDay }: SqlRow, day: string): boolean =>
  typeof lastDay !== 'string' || lastDay >= day;

const employeeRows = ({ book, tenant }: LedgerCall): SqlRow[] =>
  book.all('SELECT * FROM employees WHERE tenant_id = ? ORDER BY employee_no, id', [tenant.id]);

const tellEmployee = ({ today }: LedgerCall, row: SqlRow) =>
  ({
    ...tell(row, 'id employee_no name job_title hire_date termination_date payment_method'),
    status: worksOn(row, today) ? row.status : 'left',
  }) satisfies ReadAs<Employee>;
