import { insert } from '../../packages/database/insert.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { Employee } from '../../public/modules/payroll/people.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import type { LedgerCall } from './feed.ts';
import { createMaster } from './masters.ts';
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

export const employeeNumbers = (call: LedgerCall): string[] =>
  employeeRows(call).map(({ employee_no }) => String(employee_no));

export const listEmployees = (call: LedgerCall) => employeeRows(call).map(tellEmployee);

const employeeRows = ({ book, tenant }: LedgerCall): SqlRow[] =>
  book.all('SELECT * FROM employees WHERE tenant_id = ? ORDER BY employee_no, id', [tenant.id]);

export const tellEmployee = (row: SqlRow) =>
  tell(row, 'id employee_no name job_title hire_date status payment_method') satisfies ReadAs<Employee>;
