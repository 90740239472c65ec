/*
 * Lists recent attendance and records it one employee and one day at a time. After a present day
 * is saved, the form opens again for the next active employee with nothing known for that day.
 * `begin` carries employee, date and regular minutes from one form to the next, and `goesOn` says
 * whether there is to be another; `save` sets both before `changed` reads them. The row of forms
 * ends when `nextUnmarked` finds nobody or the person closes the form.
 */
import { actionButton } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import { asSent, type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { DAY_STATES } from '../../shared/working-week.ts';
import {
  amountField,
  choiceField,
  dayField,
  type Employee,
  employeeField,
  filled,
  LACKING,
  readEmployees,
  rowsOf,
} from './employee-fields.ts';
import { listPlace } from './list-place.ts';

/** Who worked when. */
export function openAttendance(page: Page, host: HTMLElement): Register {
  const add = actionButton('attendance', 'Record attendance', { icon: 'plus', isMain: true, posts: '/attendance' });
  const about = html`${inMarkup('Latest 500 records. Overtime enters payroll; absence deductions require the configured pay policy.')}`;
  return openRegister(page, listPlace(host, add, about), {
    read: async () => ({ rows: readEntries(await page.get('/attendance')) }),
    draw: ATTENDANCE.draw,
    empty: () => ({ icon: 'users', title: 'No attendance recorded.' }),
    failure: unavailable('users', LACKING),
  });
}

/**
 * Only the name must be filled. The other fields come as sent, so the cells turn them into text
 * themselves.
 */
const readEntries = rowsOf({
  employee_name: filled,
  ...asSent('employee_no', 'work_date', 'regular_minutes', 'overtime_minutes', 'status'),
});
export type AttendanceRow = ReturnType<typeof readEntries>[number];

/**
 * A status that isn't among `DAYS` is shown as it was sent instead of being left blank.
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
  /**
   * Absent when the form was opened by hand; present when it follows another, which `save` uses to
   * tell the two apart.
   */
  readonly employee_id?: string;
  readonly work_date?: string;
  /**
   * Without a value the form begins with 480, which is eight hours.
   */
  readonly regular_minutes?: number;
}

/** Whoever marks a day's presence goes on with the next employee, until they close the form. */
export async function recordAttendance(page: Page, changed: () => unknown, begin: Marked = {}): Promise<void> {
  const dialog = page.dialog();
  const employees = readEmployees(await dialog.get('/employees'));
  const { employee_id: chosen, work_date = fiscalToday(), regular_minutes = 480 } = begin;
  // Accepts one to four digits up to 1440, the minutes of a full day. So '0480' gives 480, '7.5'
  // and an empty field fail the pattern, and '1441' fails the limit.
  const minutes = (typed: FormData, name: string) => {
    const text = String(typed.get(name)).trim();
    if (/^\d{1,4}$/.test(text) && Number(text) <= 1440) return Number(text);
    throw new WrongField(name, 'Choose an employee, date and whole minutes between 0 and 1440');
  };
  let goesOn = false;
  openRecordDialog(dialog, {
    isNew: true,
    title: 'Record attendance',
    fields: html`<div class="grid2">${employeeField(employees, chosen)}${dayField('work_date', 'Work date', work_date, true)}
      ${amountField('regular_minutes', 'Regular minutes', String(regular_minutes))}${amountField('overtime_minutes', 'Overtime minutes', '0')}
      ${choiceField('status', 'Status', DAYS)}</div>`,
    submit: 'Save attendance',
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
    // If the post fails, nothing below runs, and the values for the next form stay as they were.
    async save(body) {
      await dialog.post('/attendance', body);
      const isPresent = body.status === 'present';
      // A single absence is recorded by itself, and its hours are nobody else's.
      goesOn = isPresent || chosen !== undefined;
      const { employee_id, work_date } = body;
      // An absence moves on employee and date but keeps the earlier minutes. After a present day
      // of 420, an absence with 0 still lets the next form begin with 420. Overtime isn't carried
      // over and starts at 0 each time.
      begin = isPresent ? body : { ...begin, employee_id, work_date };
    },
    saved: 'Attendance saved',
    async changed() {
      // The list is refreshed without waiting, so the next form doesn't depend on it.
      void changed();
      const next = goesOn && (await nextUnmarked(page, employees, begin));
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
  const [marked, leaves] = await Promise.all(answers).catch(() => []);
  // If either read fails, both values are `undefined` and the row of forms ends quietly, since
  // nobody can be offered without knowing what is already recorded.
  if (!isList(marked) || !isList(leaves)) return undefined;
  // Dates written year first compare correctly as text. Approved leave from the 4th to the 6th
  // covers the 5th, while half a day, 0.5, leaves the person to be marked.
  const isWholeDay = ({ status, start_date, end_date, days }: Fields) =>
    status === 'approved' && String(start_date) <= work_date && String(end_date) >= work_date && Number(days) >= 1;
  const known = [...marked.map(fieldsOf), ...leaves.map(fieldsOf).filter(isWholeDay)];
  // The search runs on from the last person to the end and doesn't wrap round: after index 2 of
  // five, only 3 and 4 are tried. An unknown id gives -1, so it starts at the top.
  const at = employees.findIndex(({ id }) => id === last);
  return employees
    .slice(at + 1)
    .find(({ id, status }) => status === 'active' && !known.some(({ employee_id }) => employee_id === id));
}

const DAYS = Object.entries(DAY_STATES);
