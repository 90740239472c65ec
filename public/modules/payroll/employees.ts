/*
 * Lists the employees and lets somebody be added, edited or taken to their compensation. A person
 * and their pay are saved under separate paths, so adding somebody with a salary takes two posts,
 * the person first. The id is made in the browser when the dialog opens, which lets both posts,
 * and a repeated press, mean the same person. The table names its row actions, and the register
 * holds what each of them does.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { compensationPath, openCompensation, readHistory } from './compensation.ts';
import {
  amountField,
  dayField,
  type Employee,
  LACKING,
  readAmount,
  readEmployees,
  textField,
} from './employee-fields.ts';
import { listPlace } from './list-place.ts';

/** Who is employed, and what was agreed with each of them from which day on. */
export function openEmployees(page: Page, host: HTMLElement): Register {
  const add = actionButton('employee', 'Add an employee', { icon: 'plus', isMain: true, posts: '/employees' });
  return openRegister(page, listPlace(host, add), {
    // Asks the server at each read, so a redraw shows what was saved.
    read: async () => ({ rows: readEmployees(await page.get('/employees')) }),
    draw: EMPLOYEES.draw,
    empty: () => ({ icon: 'users', title: 'No employees.' }),
    failure: unavailable('users', LACKING),
    actions: {
      // `edit` and `pay` have to match the names given to `rowAction` in the table's last column.
      edit: (employee) => editEmployee(page, employee),
      pay: (employee) => openCompensation(page, employee),
    },
  });
}

const EMPLOYEES = recordTable<Employee>('Employees', [
  { title: 'Name', cell: ({ name }) => name },
  { title: 'No.', cell: ({ employee_no }) => employee_no, isCode: true },
  { title: 'Job', cell: ({ job_title }) => String(job_title ?? '—') },
  {
    title: 'Status',
    // A last day takes the place of the status. Somebody still active with a last day is shown as
    // leaving on it, anybody else with one as having left.
    cell: ({ status, termination_date: last }) =>
      last
        ? inMarkup([status === 'active' ? 'Leaves on {date}' : 'Left on {date}', { date: fmt.date(last) }])
        : badge(String(status)),
  },
  { title: 'Payment', cell: ({ payment_method }) => inMarkup(String(payment_method ?? '—')) },
  {
    title: 'Compensation',
    cell: () => rowActions(rowAction('pay', 'History / change'), rowAction('edit', 'Edit', { posts: '/employees' })),
  },
]);

/** Adds somebody with their pay. If only the pay was refused, the next press sends only the pay. */
export function addEmployee(page: Page, changed: () => unknown): void {
  const dialog = page.dialog();
  // Made once per dialog, not per press. An id made while saving would turn a second press into a
  // second employee.
  const id = newRequestId();
  openRecordDialog(dialog, {
    isNew: true,
    title: 'Add an employee',
    fields: html`<div class="grid2">${textField('employee_no', 'Employee no.', { required: true })}${textField('name', 'Name', { required: true })}
      ${dayField('hire_date', 'Hire date', fiscalToday())}${amountField('salary', 'Monthly salary', '')}</div>
      <p class="muted">${inMarkup('A monthly salary is paid whole, also for the month in which somebody joins or leaves. To pay by days, choose that under Compensation.')}</p>`,
    submit: 'Add',
    bodyOf(typed) {
      const text = (name: string) => String(typed.get(name)).trim();
      // The browser's `required` accepts a field of spaces; after trimming, this check doesn't.
      if (!text('employee_no') || !text('name')) throw new Error('An employee needs a number and a name');
      // An empty salary means that none was agreed, and no pay is sent. A typed 0 is an amount and
      // is saved as such.
      const salary = text('salary') ? readAmount(typed, 'salary') : undefined;
      // A hire date that was cleared falls back to the fiscal today, since the pay needs a first
      // day.
      const hired = text('hire_date') || fiscalToday();
      return { salary, employee: { id, employee_no: text('employee_no'), name: text('name'), hire_date: hired } };
    },
    async save({ salary, employee }) {
      // A second press posts the same id again, and relies on the server taking it for the same
      // employee.
      await dialog.post('/employees', employee);
      const path = compensationPath(id);
      // Without a salary this ends before anything is read. A history that isn't empty means the
      // pay has arrived already, for instance when only its answer was lost, so it isn't set
      // twice.
      if (salary === undefined || readHistory(await dialog.get(path)).length > 0) return;
      // Pay starts on the hire date. Overtime, allowances and the pay basis aren't sent; they can
      // be set later under Compensation.
      const pay = { effective_from: employee.hire_date, base_salary_minor: salary, currency: summaryCurrency() };
      try {
        await dialog.post(path, pay);
      } catch (error) {
        // Only the pay was refused. The employee is saved, and has to appear in the list.
        await changed();
        // Thrown on after the list was refreshed, so the refusal is still reported and the dialog
        // doesn't count as saved.
        throw error;
      }
    },
    saved: 'Employee added',
    changed,
  });
}

/** Wages of days before the first day and after the last one leave a person out. */
function editEmployee(page: Page, employee: Employee): void {
  const { id, employee_no, name, job_title, hire_date, termination_date } = employee;
  const dialog = page.dialog();
  openRecordDialog(dialog, {
    isNew: false,
    title: 'Edit employee',
    fields: html`<div class="grid2">${textField('employee_no', 'Employee no.', { required: true, value: employee_no })}
      ${textField('name', 'Name', { required: true, value: name })}${textField('job_title', 'Job', { value: job_title })}
      ${dayField('hire_date', 'Hire date', hire_date, true)}${dayField('termination_date', 'Last day at work (if they leave)', termination_date)}</div>`,
    submit: 'Save',
    // Sends each field of the form, also the empty ones: clearing the last day at work sends an
    // empty text and not nothing, so the server can tell that it was taken out.
    bodyOf: (typed) => Object.fromEntries([...typed].map(([field, value]) => [field, String(value).trim()])),
    save: (body) => dialog.put(`/employees/${encodeURIComponent(id)}`, body),
    saved: 'Saved',
    changed: page.redraw,
  });
}
