/*
 * Lists payment batches, prepares a batch for a run with unpaid wages, and moves a batch from one
 * status to the next. `STEPS` governs the moves: the row buttons, their handlers and the paths
 * posted to are all built from its step names. `prepareBatch` gathers accounts and runs before it
 * opens its form, while `move` serves every later step with one shared form. After success both
 * call `changed`, and when the list has its rows it calls `showed`, which lets the page renew its
 * figures.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import { choicesOf, recordChoice, usualSource } from '../../components/choices.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { dayOr, fieldsOf, isFilledText } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';
import { payrollMinor } from '../../services/papers/payroll-run.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { filled, LACKING, rowsOf } from './employee-fields.ts';
import { listPlace } from './list-place.ts';
import { money, OFFLINE, readRuns, remaining, runPath } from './run-rows.ts';

/**
 * A batch without a run number, status, valid date or valid total is refused, so the table and the
 * forms needn't check these again.
 */
const readBatches = rowsOf({
  run_no: filled,
  status: filled,
  payment_date: dayOr(LACKING),
  total_minor: (value) => payrollMinor(value, LACKING),
});
export type Batch = ReturnType<typeof readBatches>[number];

// Beside the button that only closes the question.
const CANCEL = ['cancel', 'Cancel batch'] as const;
/**
 * The keys are batch statuses, and each step name is also the last part of the path it posts to. A
 * draft can be approved or cancelled; a paid batch can only be reconciled. A status without an
 * entry gets no buttons.
 */
const STEPS: Readonly<Record<string, readonly (readonly [step: string, label: string])[]>> = {
  draft: [['approve', 'Approve'], CANCEL],
  approved: [['submit', 'Mark submitted'], CANCEL],
  // Can still be cancelled, because the bank may have refused it.
  submitted: [['pay', 'Record bank payment'], CANCEL],
  paid: [['reconcile', 'Reconcile']],
};
/**
 * Joins the steps of all statuses into one handler each: seven pairs become five entries, because
 * cancelling occurs three times. A step must therefore have the same label wherever it appears.
 */
const LABELS = new Map(Object.values(STEPS).flat());

/** Wages that go through the bank as one payment. The person pays at the bank, and records here what was done. */
export function openBatches(page: Page, host: HTMLElement, showed: () => unknown): Register {
  const posts = '/payroll/runs/:id/payment-batch';
  const prepare = actionButton('prepare', 'Prepare batch', { icon: 'plus', isMain: true, posts });
  const about = html`${inMarkup('Latest 200 batches. Submission records an internal status; it does not send money to a bank.')}`;
  const batches: Register = openRegister(page, listPlace(host, prepare, about), {
    read: async () => ({ rows: readBatches(await page.get('/payroll/payment-batches')) }),
    draw: TABLE.draw,
    empty: () => ({ icon: 'file', title: 'No payment batches.' }),
    failure: unavailable('alert', LACKING),
    // Called without a list there is nothing new to report, so the figures are renewed only when
    // rows are at hand.
    about: (list) => list && void showed(),
    actions: Object.fromEntries(
      [...LABELS].map(([step, label]) => [step, (batch: Batch) => move(page, batch, { step, label }, batches.reload)]),
    ),
  });
  return batches;
}

const TABLE = recordTable<Batch>('Payment batches', [
  { title: 'Run', cell: ({ run_no }) => run_no, isCode: true },
  { title: 'Date', cell: ({ payment_date }) => dateMarkup(payment_date) },
  { title: 'Amount', cell: ({ total_minor }) => money(total_minor), isFigure: true },
  { title: 'Status', cell: ({ status }) => badge(status) },
  {
    title: 'Actions',
    cell: ({ status }) =>
      rowActions(
        ...(STEPS[status] ?? []).map(([step, label]) =>
          rowAction(step, label, { posts: `/payroll/payment-batches/:id/${step}` }),
        ),
      ),
  },
]);

/**
 * A caller with a reviewed draft can pass the run and date to begin with, and its own dialog.
 * Everything that could rule out a batch is checked before the form opens.
 */
export async function prepareBatch(
  page: Page,
  changed: () => unknown,
  draft: Readonly<Record<string, unknown>> = {},
  dialog: Dialog = page.dialog(),
): Promise<void> {
  const [accounts, summary] = await Promise.all([choicesOf(page, 'accounts'), page.get('/payroll/summary')]);
  const head = accounts.find(({ code }) => code === AccountCode.Bank);
  const bank = usualSource(accounts, 'bank');
  // Offers the main bank account and the accounts directly beneath it. Only an explicit `active:
  // false` excludes one, so an account without that field stays. Without a main account the list
  // is empty and no choice is shown.
  const banks = accounts.filter((one) => one.active !== false && (one === head || (head && one.parent_id === head.id)));
  const runs = readRuns(summary).filter((run) => remaining(run) > 0n);
  // The reviewed run may have been paid in the meantime. Opening the form anyway would leave
  // another run selected.
  if (draft.run_id && !runs.some(({ id }) => id === draft.run_id)) {
    throw new Error('Reviewed payroll run is no longer unpaid.');
  }
  if (!bank || runs.length === 0) {
    throw new Error('There is no posted run with wages to pay, or no bank account to pay them from.');
  }
  // Each option is finished markup with its values already escaped, so the joined text goes
  // through `safeHtml` below; otherwise the tags would appear as text.
  const options = runs.map(
    (run) =>
      html`<option value="${run.id}" ${run.id === draft.run_id ? safeHtml('selected') : ''}>${run.run_no} · ${money(remaining(run))}</option>`,
  );
  openHeldForm(dialog, heldRecord('payroll-batch'), {
    title: 'Prepare bank payment batch',
    terms: html`<p class="muted">${inMarkup('A batch reserves no money. Recording payment settles only the run’s remaining net wages. Transfer money through your bank before recording it here.')}</p>`,
    fields: html`<div class="grid2">
      <label class="f">${inMarkup('Run and remaining wages')}<select name="run" required data-no-i18n>${safeHtml(options.join(''))}</select></label>
      <label class="f">${inMarkup('Payment date')}<input type="date" name="payment_date" required value="${draft.date ?? fiscalToday()}"></label>
      <label class="f">${inMarkup('Bank reference')}<input name="reference" maxlength="120" autocomplete="off"></label>
      ${banks.length > 1 ? safeHtml(recordChoice('bank', 'Bank account', banks, { none: 'Choose an account', isRequired: true, saved: bank, textOf: (account) => accountChoice(account, banks) })) : ''}
    </div>`,
    texts: {
      send: 'Prepare batch',
      retry: 'Retry same batch',
      unconfirmed: 'Batch action was not confirmed',
      offline: OFFLINE,
    },
    // With at most one account the form has no bank field, `get` gives null, and the usual account
    // is sent. A reference left blank is sent as null, not as empty text.
    request: (typed) => ({
      path: runPath(String(typed.get('run')), '/payment-batch'),
      key: newRequestId(),
      body: {
        payment_date: dayOr('Choose a run and date')(typed.get('payment_date')),
        bank_account_id: String(typed.get('bank') ?? bank.id),
        external_reference: String(typed.get('reference')).trim() || null,
      },
    }),
    // The body carries no id of its own to compare with, so a filled id in the answer is what
    // confirms the batch.
    accepts: (answer) => isFilledText(fieldsOf(answer).id),
    saved: () => ({ notice: 'Payment batch prepared', after: changed }),
  });
}

function move(
  page: Page,
  batch: Batch,
  { step, label }: { step: string; label: string },
  changed: () => unknown,
): void {
  const { run_no: run, payment_date: date } = batch;
  const terms = { run, date, amount: money(batch.total_minor), status: say(batch.status) };
  // The name holds both step and batch, so an approval held for one batch isn't confused with its
  // cancellation or with another batch.
  openHeldForm(page.dialog(), heldRecord(`payroll-batch-${step}-${batch.id}`), {
    title: label,
    danger: step === 'cancel',
    terms: html`<p>${inMarkup(['{run} · {date} · {amount} · current status {status}.', terms])}</p>
      <p class="muted">${inMarkup('Recording payment settles accrued net wages. Confirm actual bank evidence; no provider transfer is sent.')}</p>`,
    texts: {
      send: label,
      retry: 'Retry same request',
      unconfirmed: 'Batch action was not confirmed',
      offline: OFFLINE,
    },
    endsWithRefusal: true,
    // The step stands in the path and the body stays empty: date, amount and status in the terms
    // are only shown, not sent.
    request: () => ({
      path: `/payroll/payment-batches/${encodeURIComponent(batch.id)}/${step}`,
      key: newRequestId(),
      body: {},
    }),
    // The answer must name the very batch that was moved. The reload afterwards brings its new
    // status and with it the buttons for the next step.
    accepts: (answer) => fieldsOf(answer).id === batch.id,
    saved: () => ({ after: changed }),
  });
}
