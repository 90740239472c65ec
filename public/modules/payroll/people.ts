/*
 * Covers the people side of payroll: who is employed, what pay was agreed from which day, when
 * they worked and when they were on leave. Lists are read from the server, checked row by row and
 * drawn as registers, while changes go through dialogs that turn typed text into a request body
 * before posting. Amounts are shown in major units but sent in minor units. Compensation is kept
 * as dated records, so its form starts from the agreement that holds on the relevant day.
 * Attendance can run on from one employee to the next, carrying the day and the minutes along.
 */
import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRecordView } from '../../components/record-view.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { withdraw } from '../../components/withdraw.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml, ui } from '../../core.ts';
import {
  asSent,
  type Fields,
  fieldsOf,
  isFilledText,
  isList,
  must,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { heldOn, lastDayOf } from '../../shared/held-terms.ts';
import { BASES } from './payslips.ts';
import { majorText, money } from './run-rows.ts';
import { typedMinor } from './schedule.ts';
import { percentToBps } from './typed-amounts.ts';

const LACKING = 'Payroll records unavailable';
/**
 * For fields a row can't do without. A missing or empty one makes the reading throw, so the list
 * fails as a whole instead of showing a row that can't be acted on.
 */
const filled = must(isFilledText, LACKING);
/**
 * The id, number and name must be filled. The rest are passed on as sent and may be absent, which
 * is why the table falls back to a dash for job and payment method.
 */
const readEmployee = recordOf(
  {
    id: filled,
    employee_no: filled,
    name: filled,
    ...asSent('job_title', 'status', 'payment_method', 'hire_date', 'termination_date'),
  },
  LACKING,
);
export type Employee = ReturnType<typeof readEmployee>;

/**
 * Throws if the answer isn't a list or if one of its records is incomplete, so callers never get a
 * shortened list.
 */
export const readEmployees = (answer: unknown): Employee[] => must(isList, LACKING)(answer).map(readEmployee);

/** Who is employed, and what was agreed with each of them from which day on. */
export function openEmployees(page: Page, host: HTMLElement): Register {
  host.innerHTML = html`<div class="card__actions">${safeHtml(
    actionButton('employee', 'Add an employee', { icon: 'plus', isMain: true, posts: '/employees' }),
  )}</div><div data-list></div>`;
  // The action keys answer to the names given to the row buttons in the table, so renaming one
  // means renaming the other.
  return openRegister(page, part(host, '[data-list]'), {
    read: async () => ({ rows: readEmployees(await page.get('/employees')) }),
    draw: EMPLOYEES.draw,
    empty: () => ({ icon: 'users', title: 'No employees.' }),
    failure: unavailable('users', LACKING),
    actions: {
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
    // A known last day takes the place of the status badge. The status then only decides the
    // wording: still active reads as leaving on that day, otherwise as having left.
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
  // Made once for the form, so a repeated press speaks of the same employee. The compensation path
  // in save is built from this id as well.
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
      if (!text('employee_no') || !text('name')) throw new Error('An employee needs a number and a name');
      // A blank salary stays undefined, which means no pay is to be set. A typed 0 is an amount
      // and gets recorded as such.
      const salary = text('salary') ? readAmount(typed, 'salary') : undefined;
      // An emptied hire date falls back to today's fiscal date. The same day becomes the first day
      // of the pay.
      const hired = text('hire_date') || fiscalToday();
      return { salary, employee: { id, employee_no: text('employee_no'), name: text('name'), hire_date: hired } };
    },
    async save({ salary, employee }) {
      // The employee has to exist before pay can be attached to it. On a second press this sends
      // the same id again.
      await dialog.post('/employees', employee);
      const path = compensationPath(id);
      // Ends here if no salary was typed or if pay is already on record. The second check keeps a
      // repeated press from adding the same pay twice, for instance after an answer was lost.
      if (salary === undefined || readHistory(await dialog.get(path)).length > 0) return;
      const pay = { effective_from: employee.hire_date, base_salary_minor: salary, currency: summaryCurrency() };
      try {
        await dialog.post(path, pay);
      } catch (error) {
        // Only the pay was refused. The employee is saved, and has to appear in the list.
        await changed();
        // Rethrown so that save still fails. Swallowing the error would make the form end as if
        // the pay had been recorded too.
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
    // Each input goes out trimmed under its own name, so an input added to the form is sent
    // without further code here. A cleared last day travels as an empty string.
    bodyOf: (typed) => Object.fromEntries([...typed].map(([field, value]) => [field, String(value).trim()])),
    save: (body) => dialog.put(`/employees/${encodeURIComponent(id)}`, body),
    saved: 'Saved',
    changed: page.redraw,
  });
}

const compensationPath = (id: string) => `/employees/${encodeURIComponent(id)}/compensation`;
/**
 * Refuses an answer that isn't a list, but doesn't check the records themselves. Code that uses
 * them therefore supplies its own defaults.
 */
const readHistory = (answer: unknown): Fields[] =>
  must(isList, 'Compensation unavailable')(answer).map((record) => fieldsOf(record));

/** What an instruction says: from which day on, how much is paid or kept back, and what its review sends the change through. */
interface Instructed {
  readonly date?: unknown;
  readonly amount?: unknown;
  readonly deducted?: unknown;
  readonly dialog?: Dialog;
}

/**
 * Shows the history first, even when an instruction brought the person here. The instructed values
 * wait in the closure and reach the form once "Set compensation" is pressed. The history read here
 * is the one the form later works from.
 */
export async function openCompensation(page: Page, employee: Employee, instructed: Instructed = {}): Promise<void> {
  const dialog = page.dialog();
  const history = readHistory(await dialog.get(compensationPath(employee.id)));
  const { close } = openRecordView(dialog, {
    title: ['Compensation of {name}', { name: employee.name }],
    draw(body) {
      // A record without a last day reads "onwards". Zero base pay comes back from amountOf as an
      // empty string, so money('0') stands in to keep the figure visible.
      const records = history.map(
        (record) => html`<div data-record="${record.id}"><p><b>${dateMarkup(record.effective_from)}</b> ${
          lastDay(record, history)
            ? inMarkup(['through {date}', { date: fmt.date(lastDay(record, history)) }])
            : inMarkup('onwards')
        } · ${ownText(amountOf(record, 'base_salary_minor') || money('0'))} · ${inMarkup(BASES[String(record.pay_basis ?? 'period')] ?? 'Basis unavailable')}
          ${safeHtml(partsOf(record))}</p>
          ${rowActions(rowAction('withdraw', 'Withdraw', { posts: '/employees/:id/compensation' }))}</div>`,
      );
      body.innerHTML = html`<p class="muted">${inMarkup('Configured pay by effective date. These settings do not record wages or cash payments.')}</p>
        ${safeHtml(records.join('') || html`<p>${inMarkup('No compensation configured.')}</p>`)}`;
    },
    buttons: actionButton('set', 'Set compensation', { isMain: true, posts: '/employees/:id/compensation' }),
    actions: {
      set() {
        // Closes this view before the form opens. Saving the form opens a new view, which reads
        // the history again.
        close();
        setCompensation(page, employee, history, instructed);
      },
      withdraw: (agreed) =>
        withdraw(dialog, `${compensationPath(employee.id)}/${encodeURIComponent(agreed)}`, () => {
          close();
          // Opened anew without the instruction, so instructed values aren't offered a second time
          // after a withdrawal.
          return openCompensation(page, employee);
        }),
    },
  });
}

/**
 * Brings a record into the shape the shared date functions work with. An absent or empty end
 * becomes null, and the record itself rides along so that a match leads back to it.
 */
const termsOf = (record: Fields) => ({
  from: String(record.effective_from),
  to: record.effective_to ? String(record.effective_to) : null,
  record,
});

/**
 * The whole history is handed over with the record, because a record without effective_to doesn't
 * tell by itself where it ends.
 */
const lastDay = (record: Fields, history: readonly Fields[]) => lastDayOf(termsOf(record), history.map(termsOf));

/** What is agreed besides the base pay, a line each. */
function partsOf(record: Fields): string {
  // The nested defaults are read for their total only, so the currency is passed from the record
  // around them.
  const total = (field: string) => amountOf(fieldsOf(record[field]), 'total_minor', record.currency);
  // The rate is held in hundredths of a percent: 1250 shows as 12.50%. It is shown as a percentage
  // and never as money.
  const rate = Number(fieldsOf(record.employer_contribution_defaults).rate_bps ?? 0);
  const parts = [
    ['Overtime per hour', amountOf(record, 'overtime_rate_minor')],
    ['Allowances per payroll period', total('allowance_defaults')],
    ['Deductions per payroll period', total('deduction_defaults')],
    ['Employer contribution per period', total('employer_contribution_defaults')],
    ['Employer contribution (% of gross)', rate === 0 ? '' : `${(rate / 100).toFixed(2)}%`],
  ] as const;
  // An empty value drops its whole line, so only what was really agreed is listed.
  return parts.map(([label, value]) => (value ? html`<br>${inMarkup(label)} ${ownText(value)}` : '')).join('');
}

/** Nothing where nothing was agreed. */
function amountOf(record: Fields, field: string, currency: unknown = record.currency): string {
  // BigInt keeps large sums exact. A missing field counts as 0 and gives an empty string, which
  // the callers use as the sign for leaving it out.
  const minor = BigInt(String(record[field] ?? 0));
  return minor === 0n ? '' : minorMoney(minor, String(currency));
}

/**
 * The first value of each pair is what the request carries as pay_basis, the second is the label.
 * With no earlier agreement none is marked as selected, so the browser starts on the first.
 */
const CHOICES = [
  ['period', 'Fixed period pay'],
  ['calendar_period', 'Period pay prorated by calendar days'],
  ['daily', 'Daily rate — recorded present days'],
  ['hourly', 'Hourly rate — recorded regular minutes'],
] as const;

/**
 * Fills the form from three sources in order of preference: the instruction, the agreement that
 * holds on the relevant day, and blank or zero defaults. Without a dialog from a review it takes
 * an ordinary one from the page.
 */
function setCompensation(
  page: Page,
  employee: Employee,
  history: readonly Fields[],
  { date, amount, deducted, dialog = page.dialog() }: Instructed,
): void {
  // An instructed day decides not only the date in the form but also which agreement the other
  // fields are filled from.
  const today = isFilledText(date) ? date : fiscalToday();
  // If no agreement holds on that day, the first record of the history serves as the pattern. With
  // no history at all the empty object leaves each field to its default.
  const now = heldOn(history.map(termsOf), today)?.record ?? history[0] ?? {};
  // Whoever came with a file has no pay yet, and is paid from the first day.
  const first = isFilledText(employee.hire_date) ? employee.hire_date : today;
  const total = (field: string) => majorText(String(fieldsOf(now[field]).total_minor ?? 0));
  const rate = Number(fieldsOf(now.employer_contribution_defaults).rate_bps ?? 0);
  // Whether it comes on top of what is kept back already, or in its place, nobody has said.
  const isFirstDeduction = Number(fieldsOf(now.deduction_defaults).total_minor ?? 0) === 0;
  // With nothing deducted so far, an instructed 50 is put straight into the deductions field. If
  // 30 is deducted already, the field keeps 30 and a note mentions the 50, leaving the person to
  // enter either 80 or 50.
  openRecordDialog(dialog, {
    isNew: history.length === 0,
    title: 'Set compensation',
    fields: html`<p>${ownText(employee.name)}</p><div class="grid2">
      ${dayField('effective_from', 'Effective from', date ?? now.effective_from ?? first, true)}
      ${dayField('effective_to', 'Effective until (optional)', now.effective_to)}
      ${choiceField('pay_basis', 'Pay basis', CHOICES, now.pay_basis)}
      ${amountField('base', 'Base pay or daily/hourly rate', String(amount ?? (now.base_salary_minor === undefined ? '' : majorText(now.base_salary_minor))))}
      ${amountField('overtime', 'Overtime per hour', majorText(now.overtime_rate_minor ?? '0'))}
      ${amountField('allowances', 'Allowances per payroll period', total('allowance_defaults'))}
      ${amountField('deductions', 'Deductions per payroll period', deducted && isFirstDeduction ? String(deducted) : total('deduction_defaults'))}
      ${amountField('employer', 'Employer contribution per period', total('employer_contribution_defaults'))}
      ${amountField('employer_rate', 'Employer contribution (% of gross)', (rate / 100).toFixed(2))}</div>
      ${safeHtml(deducted && !isFirstDeduction ? html`<p class="note">${inMarkup([ALSO_DEDUCTED, { amount: fmt.money(String(deducted), summaryCurrency()) }])}</p>` : '')}
      <p class="muted">${inMarkup('Calendar proration uses this payroll period’s days. Missing attendance does not count as absence. Partial multi-day leave needs individual dated records.')}
      ${inMarkup('Allowances, deductions and employer contributions are for the whole period, also when somebody joins, leaves or takes unpaid leave in it.')}
      ${inMarkup('Employer contributions add to employer cost; they do not reduce employee take-home pay. Tax rates are configured separately.')}</p>`,
    submit: 'Save compensation',
    bodyOf(typed) {
      // An emptied date input gives an empty string, which skips the order check below and is
      // later sent as null, meaning no end.
      const [from, to] = [String(typed.get('effective_from')), String(typed.get('effective_to'))];
      // Both are year-month-day text, so plain comparison follows the calendar. An end on the
      // first day itself is allowed and makes a one-day agreement.
      if (to && to < from) throw new WrongField('effective_to', 'End date must follow the effective date');
      const rate_bps = percentToBps(typed.get('employer_rate'));
      // Tests for undefined and not for a falsy value, since a rate of 0 is valid.
      if (rate_bps === undefined) {
        throw new WrongField(
          'employer_rate',
          'Employer percentage must be between 0 and 100 with at most two decimal places',
        );
      }
      // An agreement that starts on the same day is the one being changed, and its revision goes
      // along as the expected one. When none starts that day, null is sent instead.
      const same = history.find(({ effective_from }) => effective_from === from);
      // What else stands in these records is kept.
      const kept = (field: string) => fieldsOf((same ?? now)[field] ?? {});
      // The kept fields are spread first and the typed totals after them, so an old total can't
      // win over the new one. Amounts are text in minor units, as readAmount returns them.
      return {
        effective_from: from,
        effective_to: to || null,
        expected_revision: same?.revision ?? null,
        currency: summaryCurrency(),
        pay_basis: String(typed.get('pay_basis')),
        base_salary_minor: readAmount(typed, 'base'),
        overtime_rate_minor: readAmount(typed, 'overtime'),
        allowance_defaults: { ...kept('allowance_defaults'), total_minor: readAmount(typed, 'allowances') },
        deduction_defaults: { ...kept('deduction_defaults'), total_minor: readAmount(typed, 'deductions') },
        employer_contribution_defaults: {
          ...kept('employer_contribution_defaults'),
          total_minor: readAmount(typed, 'employer'),
          rate_bps,
        },
      };
    },
    async save(body) {
      // The body is already checked at this point, so the question shows exactly the figures and
      // dates that will be sent. If there is a last day, a further sentence says what follows it.
      const isSure = await confirmReviewedAction(dialog.active, {
        title: 'Save compensation configuration?',
        message: [
          say([
            body.effective_to
              ? 'From {date} through {end} · Base {base} · Deductions {deductions}. Review all components. This changes future calculations, not existing posted wages or cash.'
              : 'From {date} · Base {base} · Deductions {deductions}. Review all components. This changes future calculations, not existing posted wages or cash.',
            {
              end: fmt.date(body.effective_to),
              date: fmt.date(body.effective_from),
              base: money(body.base_salary_minor),
              deductions: money(String(body.deduction_defaults.total_minor ?? 0)),
            },
          ]),
          ...(body.effective_to ? [say(afterwards(history, body.effective_from, body.effective_to))] : []),
        ].join(' '),
        confirmText: 'Save compensation',
      });
      // Throws because a plain return would let save resolve just as it does after a successful
      // post.
      if (!isSure) throw new Error('Compensation was not saved');
      await dialog.post(compensationPath(employee.id), body);
    },
    saved: 'Compensation saved',
    // Opens the view again after saving, which fetches the history with the new record in it.
    changed: () => openCompensation(page, employee),
  });
}

const ALSO_DEDUCTED =
  'You asked to deduct {amount}. Some is deducted already: enter both together, or the new amount alone.';

/** What holds once an agreement with a last day is over. Who leaves has to be entered as such. */
function afterwards(history: readonly Fields[], from: string, to: string): Phrase {
  // A record starting on the day being saved is left out, so the agreement under edit isn't named
  // as its own successor.
  const others = history.filter(({ effective_from }) => effective_from !== from).map(termsOf);
  // The first day after the end decides: for an end on 2025-03-31, it is the agreement holding on
  // 2025-04-01 that gets named.
  const next = heldOn(others, calendarShift(to, 1))?.record;
  return next
    ? [
        'After that, base {base} holds. For somebody who leaves, enter their last day at work under "Edit".',
        { base: money(next.base_salary_minor) },
      ]
    : 'After that, no pay is agreed.';
}

/** Who worked when. */
export function openAttendance(page: Page, host: HTMLElement): Register {
  host.innerHTML = html`<div class="card__actions">${safeHtml(
    actionButton('attendance', 'Record attendance', { icon: 'plus', isMain: true, posts: '/attendance' }),
  )}</div>
    <p class="muted">${inMarkup('Latest 500 records. Overtime enters payroll; absence deductions require the configured pay policy.')}</p>
    <div data-list></div>`;
  return openRegister(page, part(host, '[data-list]'), {
    // One entry without an id or employee name makes the whole reading fail, and the register then
    // shows its failure notice.
    read: async () => ({ rows: must(isList, LACKING)(await page.get('/attendance')).map(readEntry) }),
    draw: ATTENDANCE.draw,
    empty: () => ({ icon: 'users', title: 'No attendance recorded.' }),
    failure: unavailable('users', LACKING),
  });
}

const readEntry = recordOf(
  {
    id: filled,
    employee_name: filled,
    ...asSent('employee_no', 'work_date', 'regular_minutes', 'overtime_minutes', 'status'),
  },
  LACKING,
);

export type AttendanceRow = ReturnType<typeof readEntry>;

/**
 * The status is looked up among the choices of the form so that both use the same label. A status
 * not found there is shown as it was sent.
 */
const ATTENDANCE = recordTable<AttendanceRow>('Recent attendance', [
  { title: 'Employee', cell: ({ employee_no, employee_name }) => `${employee_no} · ${employee_name}` },
  { title: 'Date', cell: ({ work_date }) => dateMarkup(work_date) },
  { title: 'Regular minutes', cell: ({ regular_minutes }) => String(regular_minutes), isFigure: true },
  { title: 'Overtime minutes', cell: ({ overtime_minutes }) => String(overtime_minutes), isFigure: true },
  { title: 'Status', cell: ({ status }) => badge(DAYS.find(([name]) => name === status)?.[1] ?? String(status)) },
]);

/** What is marked for one after the other stays as it was. */
interface Marked {
  readonly employee_id?: string;
  readonly work_date?: string;
  readonly regular_minutes?: number;
}

/** Whoever marks a day's presence goes on with the next employee, until they close the form. */
export async function recordAttendance(page: Page, changed: () => unknown, begin: Marked = {}): Promise<void> {
  const dialog = page.dialog();
  const employees = readEmployees(await dialog.get('/employees'));
  // Whether an employee was handed in matters beyond the preselection: it tells save that this
  // form is part of a series. Regular minutes start at 480, which is eight hours.
  const { employee_id: chosen, work_date = fiscalToday(), regular_minutes = 480 } = begin;
  // Takes whole minutes up to 1440, the length of a day. "90" passes, while a blank, "-5", "7.5"
  // and "1441" are refused with the error tied to the field.
  const minutes = (typed: FormData, name: string) => {
    const text = String(typed.get(name)).trim();
    if (/^\d{1,4}$/.test(text) && Number(text) <= 1440) return Number(text);
    throw new WrongField(name, 'Choose an employee, date and whole minutes between 0 and 1440');
  };
  // Set by save and read afterwards in changed, so it has to live outside both.
  let goesOn = false;
  openRecordDialog(dialog, {
    isNew: true,
    title: 'Record attendance',
    fields: html`<div class="grid2">${employeeField(employees, chosen)}${dayField('work_date', 'Work date', work_date, true)}
      ${amountField('regular_minutes', 'Regular minutes', String(regular_minutes))}${amountField('overtime_minutes', 'Overtime minutes', '0')}
      ${choiceField('status', 'Status', DAYS)}</div>`,
    submit: 'Save attendance',
    // The id is made here, so each time the typed values are read the entry gets a new one.
    bodyOf: (typed) => ({
      ...{
        id: newRequestId(),
        employee_id: String(typed.get('employee_id')),
        work_date: String(typed.get('work_date')),
      },
      regular_minutes: minutes(typed, 'regular_minutes'),
      overtime_minutes: minutes(typed, 'overtime_minutes'),
      status: String(typed.get('status')),
    }),
    async save(body) {
      await dialog.post('/attendance', body);
      const isPresent = body.status === 'present';
      // A single absence is recorded by itself, and its hours are nobody else's.
      goesOn = isPresent || chosen !== undefined;
      const { employee_id, work_date } = body;
      // A present day passes its minutes on. Another status updates just the employee and the
      // date: after 450 minutes for one person and an absence for the second, the third form still
      // starts at 450.
      begin = isPresent ? body : { ...begin, employee_id, work_date };
    },
    saved: 'Attendance saved',
    async changed() {
      // Not awaited, so the next form doesn't wait for the list behind it to refresh.
      void changed();
      const next = goesOn && (await nextUnmarked(page, employees, begin));
      // Calls itself with the next employee preselected, which keeps the series going. It ends
      // when nobody is left or the form is closed without saving.
      if (next) await recordAttendance(page, changed, { ...begin, employee_id: next.id });
    },
  });
}

/** Who comes after the one in the list. What is known of a day, such as an absence or leave, isn't offered to be written over. */
async function nextUnmarked(
  page: Page,
  employees: readonly Employee[],
  { employee_id: last, work_date = '' }: Marked,
): Promise<Employee | undefined> {
  const answers = [page.get(`/attendance?work_date=${work_date}`), page.get('/leave')];
  // If either read fails both values are undefined, and the check below ends the series. Without
  // knowing what is recorded, nobody is suggested.
  const [marked, leaves] = await Promise.all(answers).catch(() => []);
  if (!isList(marked) || !isList(leaves)) return undefined;
  // Leave hides a person only if it is approved, covers the day and counts at least one day.
  // Someone with half a day, 0.5, is still offered, because they may have worked the rest.
  const isWholeDay = ({ status, start_date, end_date, days }: Fields) =>
    status === 'approved' && String(start_date) <= work_date && String(end_date) >= work_date && Number(days) >= 1;
  const known = [...marked.map(fieldsOf), ...leaves.map(fieldsOf).filter(isWholeDay)];
  // If the last employee isn't in the list this is -1, so the slice starts at 0 and the search
  // covers everybody. Nobody before the last one is revisited otherwise.
  const at = employees.findIndex(({ id }) => id === last);
  return employees
    .slice(at + 1)
    .find(({ id, status }) => status === 'active' && !known.some(({ employee_id }) => employee_id === id));
}

/**
 * Serves both the form and the attendance table. The first entry is what a new form starts on, and
 * save compares against its value 'present'.
 */
const DAYS = [
  ['present', 'Present'],
  ['absent', 'Absent'],
  ['leave', 'Leave'],
  ['holiday', 'Holiday'],
] as const;

/** Who was on leave, and who asks for it. */
export function openLeave(page: Page, host: HTMLElement): Register {
  host.innerHTML = html`<div class="card__actions">${safeHtml(
    actionButton('leave', 'Request leave', { icon: 'plus', isMain: true, posts: '/leave' }) +
      actionButton('leave-type', 'Add leave type', { posts: '/leave/types' }),
  )}</div>
    <p class="muted">${inMarkup('Unpaid leave reduces pay that is prorated by calendar days, and no other pay.')} ${inMarkup('Latest 200 requests.')}</p>
    <div data-list></div>`;
  // Held in a constant because approving and taking back reload this same register once their
  // request has gone through.
  const leave: Register = openRegister(page, part(host, '[data-list]'), {
    read: async () => ({ rows: must(isList, LACKING)(await page.get('/leave')).map(readLeave) }),
    draw: LEAVE.draw,
    empty: () => ({ icon: 'users', title: 'No leave requests.' }),
    failure: unavailable('users', LACKING),
    actions: {
      async approve({ id }) {
        // An error here skips the toast and the reload, so approval is announced only after the
        // server has taken it.
        await page.post(`/leave/${encodeURIComponent(id)}/approve`, {});
        page.toast('Leave approved');
        await leave.reload();
      },
      async cancel({ id, employee_name, start_date, end_date }) {
        const isSure = await confirmReviewedAction(page.active, {
          title: 'Take back this leave?',
          message: [
            '{name} · {from} – {to}. The days count as worked again, unless they are recorded otherwise.',
            { name: employee_name, from: fmt.date(start_date), to: fmt.date(end_date) },
          ],
          confirmText: 'Take back',
          danger: true,
        });
        // Leaves before the request, so a declined question changes nothing.
        if (!isSure) return;
        await page.post(`/leave/${encodeURIComponent(id)}/cancel`, {});
        page.toast('Leave taken back');
        await leave.reload();
      },
    },
  });
  return leave;
}

/**
 * Only the id and the employee name are required. Dates, days and status are taken as sent and
 * turned into text where they are drawn.
 */
const readLeave = recordOf(
  {
    id: filled,
    employee_name: filled,
    ...asSent('employee_no', 'start_date', 'end_date', 'leave_name', 'days', 'status'),
  },
  LACKING,
);

export type LeaveRow = ReturnType<typeof readLeave>;

const LEAVE = recordTable<LeaveRow>('Recent leave requests', [
  { title: 'Employee', cell: ({ employee_no, employee_name }) => `${employee_no} · ${employee_name}` },
  { title: 'Dates', cell: ({ start_date, end_date }) => `${fmt.date(start_date)} – ${fmt.date(end_date)}` },
  { title: 'Type', cell: ({ leave_name }) => String(leave_name) },
  { title: 'Days', cell: ({ days }) => String(days), isFigure: true },
  { title: 'Status', cell: ({ status }) => badge(String(status)) },
  {
    title: 'Action',
    cell({ status }) {
      // Cancelled leave gets an empty cell. Approval is offered for pending requests alone, while
      // taking back stays possible after approval.
      if (status === 'cancelled') return '';
      const approve = status === 'pending' ? [rowAction('approve', 'Approve', { posts: '/leave/:id/approve' })] : [];
      return rowActions(...approve, rowAction('cancel', 'Take back', { posts: '/leave/:id/cancel' }));
    },
  },
]);

export async function requestLeave(page: Page, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // Employees and leave types load side by side, and an error in either keeps the form from
  // opening.
  const [employees, types] = await Promise.all([
    dialog.get('/employees').then(readEmployees),
    dialog.get('/leave/types').then((answer) => must(isList, LACKING)(answer).map(fieldsOf)),
  ]);
  // Without a leave type the select would be empty, so a hint is shown instead of the form.
  if (types.length === 0) return ui.toast('Add a leave type first', 'warn');
  // Shared by all presses of this one form, so a repeated request can be recognised by its id.
  const id = newRequestId();
  const options = types.map(
    ({ id, name, paid }) => [String(id), `${name} · ${say(paid ? 'Paid leave' : 'Unpaid leave')}`] as const,
  );
  openRecordDialog(dialog, {
    isNew: true,
    title: 'Request leave',
    fields: html`<div class="grid2">${employeeField(employees)}${choiceField('leave_type_id', 'Leave type', options)}
      ${dayField('start_date', 'Start date', '', true)}${dayField('end_date', 'End date', '', true)}
      ${amountField('days', 'Days requested', '')}</div>`,
    submit: 'Request leave',
    bodyOf(typed) {
      const body = Object.fromEntries([...typed].map(([name, value]) => [name, String(value).trim()]));
      const { start_date = '', end_date = '', days = '' } = body;
      // Refuses an end before the start, while the same day for both is fine. The pattern also
      // turns down a blank, and the last test catches "0" and "0.0", which the pattern lets
      // through.
      if (start_date > end_date || !/^\d+(\.\d{1,2})?$/.test(days) || Number(days) === 0) {
        throw new Error('Choose employee, type, dates and positive days');
      }
      // The form's id is written after the typed fields and therefore stands.
      return { ...body, id };
    },
    save: (body) => dialog.post('/leave', body),
    saved: 'Leave requested',
    changed,
  });
}

export function addLeaveType(page: Page, changed: () => unknown): void {
  const dialog = page.dialog();
  const id = newRequestId();
  openRecordDialog(dialog, {
    isNew: true,
    title: 'Add leave type',
    fields: html`<div class="grid2">${textField('code', 'Code', { required: true })}${textField('name', 'Name', { required: true })}
      ${amountField('annual_days', 'Annual entitlement (days)', '')}
      ${choiceField('paid', 'Pay treatment', [
        ['true', 'Paid leave'],
        ['false', 'Unpaid leave'],
      ])}</div>`,
    submit: 'Add leave type',
    bodyOf(typed) {
      const text = (name: string) => String(typed.get(name)).trim();
      const annual_days = text('annual_days');
      // Code and name are trimmed first, so blanks alone don't count. The entitlement stays text
      // and is sent as typed: "12.5" goes out as "12.5", with no rounding on the way.
      if (!text('code') || !text('name') || !/^\d+(\.\d{1,2})?$/.test(annual_days)) {
        throw new Error('Give a code, name and exact entitlement');
      }
      // The select's value is text, and only 'true' becomes paid leave.
      return { id, code: text('code'), name: text('name'), annual_days, paid: text('paid') === 'true' };
    },
    save: (body) => dialog.post('/leave/types', body),
    saved: 'Leave type added',
    changed,
  });
}

// Fields

function readAmount(typed: FormData, name: string): string {
  // The field name goes to checked along with the work, so that an error thrown inside can be tied
  // to that input.
  return checked(name, () => {
    const minor = typedMinor(typed.get(name));
    // Two cases are refused alike: text that gives no amount, and a negative one, recognised by
    // its leading minus. Zero passes.
    if (minor === undefined || minor.startsWith('-')) {
      throw new Error("Enter an amount of zero or more with at most the currency's decimals");
    }
    return minor;
  });
}

/**
 * The value is of unknown type because records hand over fields as sent. Null and undefined become
 * an empty input instead of the words.
 */
const textField = (name: string, label: string, { required = false, value = '' as unknown } = {}) =>
  safeHtml(
    html`<label class="f">${inMarkup(label)}<input name="${name}" value="${value ?? ''}" maxlength="120" autocomplete="off" dir="auto" ${safeHtml(required ? 'required' : '')}></label>`,
  );

export const dayField = (name: string, label: string, value: unknown, required = false) =>
  safeHtml(
    html`<label class="f">${inMarkup(label)}<input type="date" name="${name}" value="${value ?? ''}" ${safeHtml(required ? 'required' : '')}></label>`,
  );

/**
 * A text input with a decimal keypad and not a number input, so the typed characters arrive
 * unchanged and each form checks them itself. It also serves days, minutes and percentages.
 */
export const amountField = (name: string, label: string, value: string) =>
  safeHtml(
    html`<label class="f">${inMarkup(label)}<input name="${name}" inputmode="decimal" autocomplete="off" dir="ltr" data-no-voice value="${value}"></label>`,
  );

export const choiceField = (
  name: string,
  label: string,
  options: readonly (readonly [value: string, text: string])[],
  chosen?: unknown,
) => {
  // The comparison is strict, so a chosen value of another type, such as a number against text,
  // selects nothing. The browser then shows the first option.
  const markup = options.map(
    ([value, text]) =>
      html`<option value="${value}" ${safeHtml(value === chosen ? 'selected' : '')} data-i18n="${text}">${text}</option>`,
  );
  return safeHtml(
    html`<label class="f">${inMarkup(label)}<select name="${name}">${safeHtml(markup.join(''))}</select></label>`,
  );
};

/** Who has left comes last: their last days may still have to be recorded. */
export const employeeField = (employees: readonly Employee[], chosen?: unknown) => {
  const isHere = ({ status }: Employee) => status === 'active';
  // Filtering twice keeps the given order within each group: active employees first, then the
  // others. Series of attendance entries follow the original order and not this one.
  const markup = [...employees.filter(isHere), ...employees.filter((one) => !isHere(one))].map(
    ({ id, employee_no, name }) =>
      html`<option value="${id}" ${safeHtml(id === chosen ? 'selected' : '')}>${employee_no} · ${name}</option>`,
  );
  return safeHtml(
    html`<label class="f">${inMarkup('Employee')}<select name="employee_id" required data-no-i18n>${safeHtml(markup.join(''))}</select></label>`,
  );
};
