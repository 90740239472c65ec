/*
 * Opens one payroll run for review, with its totals, a card for each payslip and the salary
 * payments made so far. The run is read from the server and checked against the row it was opened
 * from before anything is drawn. From the same view documents can be produced, and a payment can
 * be reversed through a separate form that asks for a reason. A completed reversal goes back
 * through the view's closing callback to the caller.
 */
import { rowAction } from '../../components/actions.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isFilledText, isList } from '../../services/answers/answer-reading.ts';
import { readPayrollRun } from '../../services/papers/payroll-run.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import type { TakenBack } from '../../services/reviews/reversal-day.ts';
import { PAY_LINES } from '../../shared/pay-lines.ts';
import { fullReason } from '../../shared/written-reasons.ts';
import { documentButtons, payrollDocuments } from './documents.ts';
import { money, OFFLINE, type RunRow, runPath, TONES } from './run-rows.ts';

const NOT_POSTED = 'This calculation has not posted wages or moved cash.';
/**
 * Keyed by run status. A status without an entry, such as reversed, gets the general sentence in
 * the view instead.
 */
const MEANING: Readonly<Record<string, string>> = {
  calculated: NOT_POSTED,
  approved: NOT_POSTED,
  posted: 'Wages are accrued. Posting this run has not paid employees.',
  paid: 'This run is marked paid.',
};

/**
 * Also used for the compensation history, so a change of wording here shows in both places.
 */
export const BASES: Readonly<Record<string, string>> = {
  period: 'Fixed period pay',
  calendar_period: 'Calendar-day period pay',
  daily: 'Daily recorded work',
  hourly: 'Hourly recorded work',
  outside_period: 'Outside employment dates',
};

/** Shows what each employee gets of a run and why. A run that doesn't add up is never shown. */
export async function openPayslips(page: Page, row: RunRow, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // Kept as a function because the documents read the run again when they are asked for, rather
  // than reusing the answer the view was drawn from.
  const read = () => dialog.get(runPath(row.id));
  const answer = await read();
  // The row goes in along with the answer, so the run is read against what the list showed. If
  // this throws, no view has been opened yet.
  const { record: run, slips } = readPayrollRun(answer, row);
  // Payments that aren't a list count as none, and the view then says that no salary payments are
  // recorded.
  const payments = isList(run.payments) ? run.payments.map(fieldsOf) : [];
  const status = String(run.status);
  const totals = {
    gross: money(run.gross_minor),
    tax: money(run.tax_withheld_minor),
    recovered: money(run.advances_recovered_minor),
    net: money(run.net_pay_minor),
  };
  // Nobody is owed wages that were taken back.
  const left = status === 'reversed' ? 0n : run.net_remaining_minor;
  const paid = { paid: money(run.net_paid_minor), left: money(left) };
  const documents = payrollDocuments(dialog, async () => [{ run: await read(), summary: row }]);
  const { el, closing } = openRecordView(dialog, {
    title: ['Payroll review · {run}', { run: row.run_no }],
    state: badge(status, TONES[status]),
    draw(body) {
      body.innerHTML = html`<p>${inMarkup(MEANING[status] ?? 'Review the run status before taking any action.')}</p>
        <p>${inMarkup(['Gross {gross} · Tax {tax} · Advance recovery {recovered} · Net {net}', totals])}</p>
        <p>${inMarkup('Other deductions')} ${ownText(money(run.employee_deductions_minor))}</p>
        ${safeHtml(slips.map(slipMarkup).join(''))}
        <p role="status" data-document-status></p>
        <h3>${inMarkup('Salary payments')}</h3>
        <p>${inMarkup(['Recorded {paid} · Remaining {left}', paid])}</p>
        ${safeHtml(payments.map(paymentMarkup).join('') || html`<p>${inMarkup('No salary payments recorded.')}</p>`)}`;
    },
    actions: {
      ...documents(() => el),
      'reverse-payment'(id) {
        // The id comes from the pressed row. The payment's day and journal entry are looked up in
        // the payments read when the view was opened.
        const { payment_date, journal_entry_id } = payments.find((payment) => payment.id === id) ?? {};
        const paid = { day: String(payment_date), id: String(journal_entry_id) };
        // The reversal gets a dialog of its own from the page, and the callback is wrapped by this
        // view's closing.
        reversePayment(page.dialog(), id, { takesBack: paid, changed: closing(changed) });
      },
    },
  });
}

function slipMarkup(slip: Fields): string {
  const basis = fieldsOf(slip.pay_basis_snapshot);
  // Tests for null and undefined rather than for a falsy value, so a contract of 0 still shows its
  // two lines. Older snapshots without the field skip both.
  const hasContract = basis.contract_minor !== null && basis.contract_minor !== undefined;
  const facts = [
    ...PAY_LINES.map(([label, field]) => [label, money(slip[field])] as const),
    ['Pay basis', basis.basis ? say(BASES[String(basis.basis)] ?? 'Basis unavailable') : say(NO_BASIS)] as const,
    ...(hasContract
      ? [
          ['Eligible contract', money(basis.contract_minor)] as const,
          ['Unpaid-time reduction', money(basis.absence_minor)] as const,
        ]
      : []),
    [
      'Withholding basis',
      isFilledText(slip.tax_rule_basis) ? basisText(slip.tax_rule_basis) : say('Not recorded'),
    ] as const,
  ];
  return html`<details class="card" data-record="${slip.id}">
    <summary>${ownText(`${slip.employee_no} · ${slip.name}`)} ${inMarkup(['Net {net}', { net: money(slip.net_pay_minor) }])}</summary>
    ${safeHtml(factList(facts))}
    <div class="card__actions">${safeHtml(documentButtons('payslip'))}</div>
  </details>`;
}

/** As the run recorded it, with its day as people write it. */
function basisText(basis: string): string {
  // "Tax year 2025, schedule from 2025-04-01" yields 2025 and the date, which go into a
  // translatable phrase with the date formatted. Text of another shape doesn't match, the empty
  // list leaves both undefined, and the basis is shown as recorded.
  const [, year, from] = /^Tax year (\d+), schedule from (\d{4}-\d\d-\d\d)$/.exec(basis) ?? [];
  return year && from ? say(['Tax year {year}, schedule from {date}', { year, date: fmt.date(from) }]) : basis;
}

const NO_BASIS = 'Pay basis snapshot not recorded for this historical run.';

/**
 * A reversal entry marks the payment as taken back. Such a payment stays listed, but without the
 * button, so it can't be reversed a second time from here.
 */
function paymentMarkup({ id, payment_date, amount_minor, reversal_entry_id }: Fields): string {
  const state: Phrase = reversal_entry_id ? 'Reversed' : 'Posted cash / bank settlement';
  const button = reversal_entry_id
    ? ''
    : rowAction('reverse-payment', 'Reverse payment', { posts: '/payroll/settlements/:id/reverse' });
  return html`<p data-record="${id}">${dateMarkup(payment_date)} · <span class="num" data-no-i18n>${money(amount_minor)}</span> · ${inMarkup(state)} ${safeHtml(button)}</p>`;
}

function reversePayment(
  dialog: Dialog,
  id: string,
  { takesBack, changed }: { takesBack: TakenBack; changed: () => unknown },
): void {
  // The held record is named after the payment, so what is held for one payment isn't mixed up
  // with another's.
  openHeldForm(dialog, heldRecord(`payroll-payment-reverse-${id}`), {
    title: 'Reverse salary payment',
    danger: true,
    takesBack,
    reason: fullReason(),
    texts: {
      send: 'Reverse payment',
      retry: 'Retry same reversal',
      unconfirmed: 'Payroll action was not confirmed',
      offline: OFFLINE,
    },
    request: (_, reason) => ({
      path: `/payroll/settlements/${encodeURIComponent(id)}/reverse`,
      key: newRequestId(),
      body: { reason },
    }),
    // An answer counts as success only if it names this very payment and carries a reversal entry.
    // Any other answer is not accepted, even if the request itself went through.
    accepts: (answer) => fieldsOf(answer).id === id && isFilledText(fieldsOf(answer).reversal_entry_id),
    saved: () => ({ notice: 'Salary payment reversed', after: changed }),
  });
}
