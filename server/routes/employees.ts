import { uuidv7 } from '../../packages/shared/uuid.ts';
import { day, emptyOr, id, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { addEmployee, employeeNumbers, listEmployees, tellEmployee } from '../ledger/employees.ts';
import { findMaster } from '../ledger/masters.ts';
import {
  compensation,
  compensationMigration,
  listCompensation,
  saveCompensation,
} from '../ledger/payroll/compensation.ts';
import { askedBefore } from '../ledger/versions.ts';

/** The people on the payroll. */

export const migrations = [compensationMigration];

const employee = record({
  id: optional(id),
  employee_no: text(40, { min: 1 }),
  name: text(200, { min: 1 }),
  job_title: emptyOr(text(120)),
  hire_date: emptyOr(day),
});

export default defineRoutes(
  get('/employees', listEmployees),

  post('/employees', { body: employee }, (call) => {
    const { id: employeeId = uuidv7(), employee_no, name, job_title, hire_date } = call.body;
    if (!askedBefore(call, employeeId, call.body)) {
      const employeeNo = employee_no.trim();
      if (employeeNumbers(call).includes(employeeNo)) {
        refuse(409, 'EMPLOYEE_NO_TAKEN', [
          'There is an employee with the number {number} already.',
          { number: employeeNo },
        ]);
      }
      addEmployee(call, employeeId, {
        employeeNo,
        name,
        jobTitle: job_title ?? undefined,
        hireDate: hire_date ?? call.today,
      });
    }
    return tellEmployee(findMaster(call, 'employee', employeeId) ?? {});
  }),

  get('/employees/:id/compensation', (call) => listCompensation(call, call.params.id)),
  post('/employees/:id/compensation', { body: compensation }, (call) => {
    saveCompensation(call, call.params.id, call.body);
    return listCompensation(call, call.params.id).find(
      ({ effective_from }) => effective_from === call.body.effective_from,
    );
  }),
);
