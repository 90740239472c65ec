/*
 * Keeps the employees and what was agreed to pay them. Creating an employee can be repeated under
 * the same id: the second request skips the writing and answers with the stored employee. Changing
 * one passes on the full set of fields. Pay is kept per employee and found again by the day from
 * which it takes effect.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { day, emptyOr, id, optional, record, text } from '../http/read.ts';
import { defineRoutes, del, get, post, put } from '../http/route.ts';
import { addEmployee, changeEmployee, listEmployees, needFreeNumber, readEmployee } from '../ledger/employees.ts';
import {
  compensation,
  compensationMigration,
  coveringCompensationMigration,
  listCompensation,
  replacedCompensationMigration,
  saveCompensation,
  withdrawCompensation,
} from '../ledger/payroll/compensation.ts';
import { askedBefore } from '../ledger/versions.ts';

/** The people on the payroll. */

export const migrations = [compensationMigration, replacedCompensationMigration, coveringCompensationMigration];

/**
 * Shared by creating and changing, so a limit altered here holds for both.
 */
const terms = {
  employee_no: text(40, { min: 1 }),
  name: text(200, { min: 1 }),
  job_title: emptyOr(text(120)),
};
/**
 * The first day of work may be left empty here, and today is taken instead. A later change has to
 * name it.
 */
const employee = record({ id: optional(id), ...terms, hire_date: emptyOr(day) });

export default defineRoutes(
  get('/employees', listEmployees),

  post('/employees', { body: employee }, (call) => {
    const { id: employeeId = uuidv7(), employee_no, name, job_title, hire_date } = call.body;
    // The test for a free number belongs inside this branch: on a repeat, the number is already
    // held by this very employee, and the retry would be refused.
    if (!askedBefore(call, employeeId, call.body)) {
      // Trimmed before the test, so that " E7 " is compared and stored as "E7". The change route
      // trims in the same way.
      const employeeNo = employee_no.trim();
      needFreeNumber(call, employeeNo);
      addEmployee(call, employeeId, {
        employeeNo,
        name,
        jobTitle: job_title ?? undefined,
        hireDate: hire_date ?? call.today,
      });
    }
    return readEmployee(call, employeeId);
  }),

  put('/employees/:id', { body: record({ ...terms, hire_date: day, termination_date: emptyOr(day) }) }, (call) => {
    const { employee_no, name, job_title, hire_date: hireDate, termination_date: lastDay } = call.body;
    // An empty job title arrives as undefined, while an empty last day is handed on as it was
    // read.
    changeEmployee(call, call.params.id, {
      employeeNo: employee_no.trim(),
      name,
      jobTitle: job_title ?? undefined,
      hireDate,
      lastDay,
    });
    return readEmployee(call, call.params.id);
  }),

  get('/employees/:id/compensation', (call) => listCompensation(call, call.params.id)),
  post('/employees/:id/compensation', { body: compensation }, (call) => {
    saveCompensation(call, call.params.id, call.body);
    // Saving is followed by a fresh read of the list, from which the entry with the day just sent
    // is picked.
    return listCompensation(call, call.params.id).find(
      ({ effective_from }) => effective_from === call.body.effective_from,
    );
  }),
  del('/employees/:id/compensation/:agreed', (call) => {
    withdrawCompensation(call, call.params.id, call.params.agreed);
    return {};
  }),
);
