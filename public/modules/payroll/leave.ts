/*
 * Shows the recent leave requests as a table and offers the forms that add a request or a leave
 * type. Rows are read from the server, checked, and drawn with buttons that depend on their
 * status. Approving or taking back posts to the server and then reloads the register, so the table
 * shows the server's state and not a local guess. The two forms validate what was typed before
 * posting it, and report back through the callback they are given.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, ui } from '../../core.ts';
import { asSent, fieldsOf, listOf } from '../../services/answers/answer-reading.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import {
  amountField,
  choiceField,
  dayField,
  employeeField,
  filled,
  LACKING,
  readEmployees,
  rowsOf,
  textField,
} from './employee-fields.ts';
import { listPlace } from './list-place.ts';

/** Who was on leave, and who asks for it. */
export function openLeave(page: Page, host: HTMLElement): Register {
  const buttons =
    actionButton('leave', 'Request leave', { icon: 'plus', isMain: true, posts: '/leave' }) +
    actionButton('leave-type', 'Add leave type', { posts: '/leave/types' });
  const about = html`${inMarkup('Unpaid leave reduces pay that is prorated by calendar days, and no other pay.')} ${inMarkup('Latest 200 requests.')}`;
  // The actions below refer to this constant. That works because they run on a press, after the
  // register has been assigned.
  const leave: Register = openRegister(page, listPlace(host, buttons, about), {
    read: async () => ({ rows: readLeave(await page.get('/leave')) }),
    draw: LEAVE.draw,
    empty: () => ({ icon: 'users', title: 'No leave requests.' }),
    failure: unavailable('users', LACKING),
    actions: {
      async approve({ id }) {
        await page.post(`/leave/${encodeURIComponent(id)}/approve`, {});
        page.toast('Leave approved');
        await leave.reload();
      },
      async cancel({ id, employee_name, start_date, end_date }) {
        // Nothing is posted until the person confirms, and declining leaves both the row and the
        // list as they are.
        const isSure = await confirmReviewedAction(page.active, {
          title: 'Take back this leave?',
          message: [
            '{name} · {from} – {to}. The days count as worked again, unless they are recorded otherwise.',
            { name: employee_name, from: fmt.date(start_date), to: fmt.date(end_date) },
          ],
          confirmText: 'Take back',
          danger: true,
        });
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
 * An employee name has to be filled text, while the other columns are taken as sent. That is why
 * the table wraps several of them in String().
 */
const readLeave = rowsOf({
  employee_name: filled,
  ...asSent('employee_no', 'start_date', 'end_date', 'leave_name', 'days', 'status'),
});
export type LeaveRow = ReturnType<typeof readLeave>[number];

const LEAVE = recordTable<LeaveRow>('Recent leave requests', [
  { title: 'Employee', cell: ({ employee_no, employee_name }) => `${employee_no} · ${employee_name}` },
  { title: 'Dates', cell: ({ start_date, end_date }) => `${fmt.date(start_date)} – ${fmt.date(end_date)}` },
  { title: 'Type', cell: ({ leave_name }) => String(leave_name) },
  { title: 'Days', cell: ({ days }) => String(days), isFigure: true },
  { title: 'Status', cell: ({ status }) => badge(String(status)) },
  {
    title: 'Action',
    cell({ status }) {
      // A cancelled request has no further step. A pending one can be approved or taken back, and
      // one in another status can only be taken back.
      if (status === 'cancelled') return '';
      const approve = status === 'pending' ? [rowAction('approve', 'Approve', { posts: '/leave/:id/approve' })] : [];
      return rowActions(...approve, rowAction('cancel', 'Take back', { posts: '/leave/:id/cancel' }));
    },
  },
]);

export async function requestLeave(page: Page, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // Both lists are fetched at once, and the form waits for both. If either fails, the whole call
  // rejects and no form opens.
  const [employees, types] = await Promise.all([
    dialog.get('/employees').then(readEmployees),
    dialog.get('/leave/types').then(listOf(fieldsOf, LACKING)),
  ]);
  // A request needs a type to choose, so without one the form isn't opened.
  if (types.length === 0) return ui.toast('Add a leave type first', 'warn');
  // Made once per opened form and not per press, so sending the same form again carries the same
  // id. The id in the callback below is a leave type's and hides this one only there.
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
      // Dates compare correctly as text because date inputs give year-month-day. Days take up to
      // two decimals: "1.5" passes, "1.234" and "-1" fail the pattern, and "0.00" fits it but is
      // refused as zero.
      if (start_date > end_date || !/^\d+(\.\d{1,2})?$/.test(days) || Number(days) === 0) {
        throw new Error('Choose employee, type, dates and positive days');
      }
      // The id comes last so that no form field of that name could replace it.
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
      // Unlike requested days, an entitlement of 0 is accepted here. A blank one fails the
      // pattern, because at least one digit is needed.
      if (!text('code') || !text('name') || !/^\d+(\.\d{1,2})?$/.test(annual_days)) {
        throw new Error('Give a code, name and exact entitlement');
      }
      // The select yields text, so the comparison turns it into a boolean. The string 'false'
      // would otherwise count as true.
      return { id, code: text('code'), name: text('name'), annual_days, paid: text('paid') === 'true' };
    },
    save: (body) => dialog.post('/leave/types', body),
    saved: 'Leave type added',
    changed,
  });
}
