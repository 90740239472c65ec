/*
 * Opens the dialog that records wages already paid outside the app against one payroll run. A held
 * payment for a different run stops everything before the form appears. Otherwise the typed amount
 * becomes exact minor units, is held against what the run still owes, and goes out under an id of
 * its own. The answer is accepted only if it brings that same id back.
 */
import { WAY_CHOICES } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml, ui } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { choiceField, dayField } from './employee-fields.ts';
import { offerFurther, paidFrom } from './paid-from.ts';
import { majorText, money, OFFLINE, type RunRow, remaining, runPath } from './run-rows.ts';

interface Payment extends ReviewedRequest {
  readonly run_id: string;
  readonly amount: string;
}

const AT_THE_BANK =
  'A payment batch for these wages is at the bank. Record it under "Payment batches"; what is paid here besides, employees get twice.';

/** Records money that employees really got. One payment at a time may be unsettled, whichever run it is for. */
export function openSalaryPayment(
  page: Page,
  run: RunRow,
  changed: () => unknown,
  draft: Readonly<Record<string, unknown>> = {},
  dialog = page.dialog(),
): void {
  // The name of the held record carries no run, so whatever is found may belong to another run.
  // That is why its `run_id` is compared before the dialog is filled.
  const record = heldRecord<Payment>('payroll-salary-payment');
  if (record.intent && record.intent.run_id !== run.id) {
    ui.toast(
      'An earlier salary payment is unconfirmed. Reconcile that original run in Pending submissions first.',
      'error',
    );
    return;
  }
  // Taken once, when the dialog opens. It prefills the field, caps the amount and is sent as
  // `expected_remaining_minor`, so all three speak of the same balance even if the run changes
  // meanwhile.
  const left = remaining(run);
  const currency = summaryCurrency() ?? '';
  const { amount = majorText(left), date = fiscalToday(), source = 'cash' } = draft;
  openHeldForm(dialog, record, {
    title: 'Record salary payment',
    terms: html`<p>${inMarkup(['{run} · Remaining {amount}', { run: run.run_no, amount: money(left) }])}</p>
      <p class="muted">${inMarkup('Record only money actually paid. Partial settlement leaves remaining salary payable.')}</p>
      ${safeHtml(run.batch_status === 'submitted' ? html`<p class="note" role="alert">${inMarkup(AT_THE_BANK)}</p>` : '')}`,
    fields: html`<div class="grid2">
      <label class="f">${inMarkup('Amount paid')}<input name="amount" required inputmode="decimal" autocomplete="off" dir="ltr" data-no-voice value="${amount}"></label>
      ${dayField('payment_date', 'Payment date', date, true)}${choiceField('from_account', 'Paid from', WAY_CHOICES, source)}</div>`,
    texts: {
      send: 'Record payment',
      retry: 'Retry same payment',
      unconfirmed: 'Salary payment was not confirmed',
      offline: OFFLINE,
    },
    ready: (form) => void offerFurther(dialog, part<HTMLSelectElement>(form, '[name="from_account"]')),
    request(typed) {
      const [paid, payment_date] = [String(typed.get('amount')).trim(), String(typed.get('payment_date'))];
      const minor = checked('amount', () => amountMinor(paid, currency, payment_date));
      // Both sides are bigint minor units, so nothing is lost to rounding. With 500000 left,
      // 500000 passes, while 0 and 500001 are refused.
      if (minor <= 0n || minor > left)
        throw new WrongField('amount', 'Enter a positive payment within remaining salary.');
      // Made only once the amount has passed. The one id ends the key, goes into the body and is
      // what `accepts` looks for, so these three must not get ids of their own.
      const id = newRequestId();
      return {
        run_id: run.id,
        amount: paid,
        path: runPath(run.id, '/pay'),
        key: `payroll-payment-${id}`,
        body: {
          id,
          amount_minor: String(minor),
          payment_date,
          ...paidFrom(typed.get('from_account')),
          expected_remaining_minor: String(left),
        },
      };
    },
    // Asks about the request as it will be sent, not about the form, so the person confirms the
    // very amount, source and date in the body.
    question: ({ amount: paid, body }) => ({
      title: 'Confirm salary payment',
      message: [
        'Record {currency} {amount} actually paid from {source} on {date} against {run}? This settles net pay and does not expense wages again or initiate a bank transfer.',
        {
          currency,
          amount: fmt.amount(paid, currency),
          source: say(String(body.from_account)),
          date: String(body.payment_date),
          run: run.run_no,
        },
      ],
      confirmText: 'Confirm salary payment',
    }),
    outdated: changed,
    // An answer that names another payment, or none, does not confirm this one.
    accepts: (answer, { body }) => fieldsOf(answer).payment_id === body.id,
    saved: () => ({ notice: 'Salary payment recorded', after: changed }),
  });
}
