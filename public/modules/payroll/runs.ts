/*
 * Shows the payroll runs with the steps that each status allows, and opens the form for each step.
 * Calculating, approving, posting and reversing go through a held form, which gets a request, a
 * test of the server's answer and a notice. Approving, posting and reversing first read the run
 * again, so the dialog rests on more than the list row. After a step from the list is saved, the
 * register reloads, and the new status decides which buttons come next.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { dayOr, fieldsOf, isFilledText, isList } from '../../services/answers/answer-reading.ts';
import { validatePayrollReview } from '../../services/papers/payroll-run.ts';
import { withoutPay } from '../../services/payroll/without-pay.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { fullReason } from '../../shared/written-reasons.ts';
import { listPlace } from './list-place.ts';
import { openPayslips } from './payslips.ts';
import { money, OFFLINE, periodText, type RunRow, readRuns, remaining, runPath, TONES } from './run-rows.ts';
import { openSalaryPayment } from './salary-payment.ts';

/** Each step of a month's wages is one of its own: worked out, approved, posted, paid. */
export function openRuns(page: Page, host: HTMLElement, showed: (runs?: readonly RunRow[]) => void): Register {
  const posts = '/payroll/runs/calculate';
  const calculate = actionButton('calculate', 'Calculate payroll', { icon: 'plus', isMain: true, posts });
  // The handlers name `runs` while it is still being made. That works because they use it only
  // when an action is called, after `openRegister` has returned.
  const runs: Register = openRegister(page, listPlace(host, calculate), {
    read: async () => ({ rows: readRuns(await page.get('/payroll/summary')) }),
    draw: TABLE.draw,
    empty: () => ({ icon: 'users', title: 'No payroll runs yet.' }),
    failure: unavailable('alert', 'Payroll unavailable'),
    // `showed` gets undefined when there is no list, and an empty array when there are no runs.
    about: (list) => showed(list?.rows),
    actions: {
      slips: (run) => openPayslips(page, run, runs.reload),
      approve: (run) => decide(page, run, 'approve', runs.reload),
      post: (run) => decide(page, run, 'post', runs.reload),
      pay: (run) => openSalaryPayment(page, run, runs.reload),
      reverse: (run) => reverse(page, run, runs.reload),
    },
  });
  return runs;
}

/**
 * Each name has to match a handler in `openRuns`, and it is also the last part of the path that
 * the button posts to. A run whose status isn't listed offers its payslips and nothing else.
 */
const ACTIONS: Readonly<Record<string, readonly (readonly [name: string, label: string])[]>> = {
  calculated: [['approve', 'Approve']],
  approved: [['post', 'Post']],
  posted: [
    ['pay', 'Pay'],
    ['reverse', 'Reverse'],
  ],
  paid: [['reverse', 'Reverse']],
};

const TABLE = recordTable<RunRow>('Runs', [
  { title: 'Run', cell: ({ run_no }) => run_no, isCode: true },
  { title: 'Period', cell: periodText },
  { title: 'Status', cell: ({ status }) => badge(status, TONES[status]) },
  { title: 'Gross', cell: ({ gross_minor }) => money(gross_minor), isFigure: true },
  { title: 'Tax', cell: ({ tax_withheld_minor }) => money(tax_withheld_minor), isFigure: true },
  { title: 'Net', cell: ({ net_pay_minor }) => money(net_pay_minor), isFigure: true },
  {
    title: 'Actions',
    cell(run) {
      // A posted run with nothing left to pay loses Pay but keeps Reverse.
      const steps = (ACTIONS[run.status] ?? []).filter(([name]) => name !== 'pay' || remaining(run) > 0n);
      return rowActions(
        rowAction('slips', 'Review payslips'),
        ...steps.map(([name, label]) => rowAction(name, label, { posts: `/payroll/runs/:id/${name}` })),
      );
    },
  },
]);

/** Asks the server to work out what everybody earned. Nothing is posted by it. */
export function openCalculation(
  page: Page,
  changed: () => unknown,
  draft: Readonly<Record<string, unknown>> = {},
  dialog = page.dialog(),
): void {
  // The field name is also the key into `draft`, so a caller fills the dates in beforehand by
  // passing `period_start`, `period_end` or `payment_date`.
  const dateField = (name: string, label: string) =>
    safeHtml(
      html`<label class="f">${inMarkup(label)}<input type="date" name="${name}" required value="${draft[name]}"></label>`,
    );
  openHeldForm(dialog, heldRecord('payroll-calculation'), {
    title: 'Run payroll for a period',
    fields: html`<div class="grid2">${dateField('period_start', 'Period start')}${dateField('period_end', 'Period end')}
      ${dateField('payment_date', 'Payment date')}</div>`,
    texts: {
      send: 'Calculate',
      retry: 'Retry same calculation',
      unconfirmed: 'Calculated run was not confirmed.',
      offline: OFFLINE,
    },
    request(typed) {
      // The date is checked here again, whatever the input's `required` let through, and the
      // message names all three fields because it doesn't tell which one was wrong.
      const date = (name: string) => dayOr('Give a period start, end and payment date')(typed.get(name));
      const period_window = {
        period_start: date('period_start'),
        period_end: date('period_end'),
        payment_date: date('payment_date'),
      };
      // A new id is made each time `request` runs, so a repeat counts as the same calculation only
      // if the request already built is sent again, key included.
      const key = `payroll-calculate-${newRequestId()}`;
      return { path: '/payroll/runs/calculate', key, body: { period_window } };
    },
    // The dates in the question come from the body about to be sent, not from the fields, so the
    // person confirms exactly what goes out.
    question: ({ body }) => ({
      title: 'Calculate payroll draft?',
      message: [
        'Calculate {period_start} to {period_end}, payment date {payment_date}, from actual employee compensation, deductions and withholding? This posts no wages and pays no cash. Missing configuration refuses the entire calculation.',
        fieldsOf(body.period_window) as Record<string, string>,
      ],
      confirmText: 'Calculate draft',
    }),
    // An answer without an id, or with another status than calculated, isn't taken as success.
    accepts: (answer) => isFilledText(fieldsOf(answer).id) && fieldsOf(answer).status === 'calculated',
    saved: () => ({ notice: 'Payroll calculated; review payslips before approval and posting', after: changed }),
  });
}

/**
 * The keys are also the end of the path and part of the held record's name. `status` is what the
 * server's answer must show for the step to count as done.
 */
const STEPS = {
  approve: {
    title: 'Approve payroll run?',
    send: 'Approve run',
    meaning: 'Approval confirms the actual payslips; it posts no wages and pays no cash.',
    notice: 'Run approved',
    status: 'approved',
  },
  post: {
    title: 'Post payroll accrual?',
    send: 'Post accrual',
    meaning: 'Posting accrues wages and payables; it does not pay employees.',
    notice: 'Wages accrued; salary payment remains separate',
    status: 'posted',
  },
} as const;

/** The person confirms the figures that the server has now, not those of the list. */
async function decide(page: Page, { id }: RunRow, step: keyof typeof STEPS, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const run = fieldsOf(await dialog.get(runPath(id)));
  // Stands before any figure is formatted: if the check throws, no form opens and nothing can be
  // confirmed.
  validatePayrollReview(run);
  const { title, send, meaning, notice, status } = STEPS[step];
  // With nobody hired later this is an empty text, and the note below is left out.
  const later = isList(run.hired_later) ? run.hired_later.join(', ') : '';
  // Wages of a period ending 31 March with a posting date of 1 April get the note about closed
  // books. When approving, the note is left out even if the dates differ.
  const isLater = step === 'post' && run.posting_date !== run.period_end;
  const figures = {
    run: String(run.run_no),
    gross: money(run.gross_minor),
    tax: money(run.tax_withheld_minor),
    deductions: money(run.employee_deductions_minor),
    net: money(run.net_pay_minor),
  };
  // The name carries both step and id, so approving a run and posting it are held apart, and so
  // are two different runs.
  openHeldForm(dialog, heldRecord(`payroll-${step}-${id}`), {
    title,
    terms: html`<p>${inMarkup(['{run}: gross {gross}, deductions {deductions}, tax {tax}, net {net}.', figures])}</p>
      <p>${inMarkup(meaning)}</p>
      ${safeHtml(isLater ? html`<p class="note">${inMarkup([POSTED_LATER, { date: fmt.date(run.posting_date) }])}</p>` : '')}
      ${safeHtml(later && html`<p class="note">${inMarkup([HIRED_LATER, { names: later }])}</p>`)}
      ${safeHtml(
        withoutPay(run)
          .map((note) => html`<p class="note">${inMarkup(note)}</p>`)
          .join(''),
      )}`,
    texts: { send, retry: 'Retry same request', unconfirmed: 'Payroll action was not confirmed', offline: OFFLINE },
    endsWithRefusal: true,
    request: () => ({ path: runPath(id, `/${step}`), body: {}, key: newRequestId() }),
    // Both must fit: after posting, the answer has to name this very run and say posted. An answer
    // that still says approved doesn't pass.
    accepts: (answer) => fieldsOf(answer).id === id && fieldsOf(answer).status === status,
    saved: () => ({ notice, after: changed }),
  });
}

const HIRED_LATER =
  'Not in this run, because they were hired later: {names}. If that is wrong, correct their hire date under Employees.';
const POSTED_LATER =
  'The books of their month are closed, so these wages are posted on {date}. Their entry names the days they were earned.';

/**
 * Run number and net come from the list row; the run is read again just for its posting date,
 * which the terms name as the day used when no other is given.
 */
async function reverse(page: Page, run: RunRow, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const { posting_date } = fieldsOf(await dialog.get(runPath(run.id)));
  openHeldForm(dialog, heldRecord(`payroll-reverse-${run.id}`), {
    title: 'Reverse this run',
    danger: true,
    terms: html`<p>${inMarkup(['{run}: net {net}', { run: run.run_no, net: money(run.net_pay_minor) }])}</p>
      <p>${inMarkup('Salary payments recorded for it are taken back too, today or on the reversal date. Record what was really paid against the corrected run with that same date: cash and bank of earlier days then stay as they were.')}</p>
      <p>${inMarkup(['Without a reversal date, the wages go back on {date}, the day of their entry.', { date: fmt.date(posting_date) }])}</p>`,
    reason: fullReason(),
    fields: html`<label class="f">${inMarkup('Reversal date (optional)')}<input type="date" name="reversal_date"></label>`,
    texts: {
      send: 'Reverse run',
      retry: 'Retry same reversal',
      unconfirmed: 'Payroll action was not confirmed',
      offline: OFFLINE,
    },
    request(typed, reason) {
      // An empty field leaves the key out of the body altogether: `{ reason }` goes out, not a
      // blank `reversal_date`. With 30 April typed, the body holds both.
      const reversal_date = String(typed.get('reversal_date') ?? '');
      return {
        path: runPath(run.id, '/reverse'),
        key: newRequestId(),
        body: { reason, ...(reversal_date && { reversal_date }) },
      };
    },
    // Proof of a reversal is the id of its entry, together with the id of this run; the status
    // isn't looked at.
    accepts: (answer) => fieldsOf(answer).id === run.id && isFilledText(fieldsOf(answer).reversal_entry_id),
    saved: () => ({
      notice: 'Run reversed — the original entry stands and a reversing entry was posted',
      after: changed,
    }),
  });
}
