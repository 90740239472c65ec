/*
 * Shows the advances and the withheld tax, and sends the requests that pay out, recover, write off
 * or remit. Amounts from the server are checked and held as bigint minor units; typed amounts are
 * parsed by `amountMinor` and sent as text in minor units. The forms share one pattern: `request`
 * builds path, key and body, `accepts` compares the answer with what was sent, and `saved` hands
 * on `changed`, which refreshes the open list. Paying out and remitting also put a question with
 * the amount as typed, and can begin from a draft.
 */
import { WAY_CHOICES } from '../../../packages/accounting-core/ways-to-pay.ts';
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { asSent, fieldsOf, isFilledText, listOf, must, recordOf } from '../../services/answers/answer-reading.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { payrollMinor } from '../../services/papers/payroll-run.ts';
import { reviewAdvanceReversal } from '../../services/reviews/advance-reversal-review.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { amountField, choiceField, dayField, employeeField, readEmployees } from './employee-fields.ts';
import { offerFurther, paidFrom } from './paid-from.ts';
import { majorText, money, OFFLINE } from './run-rows.ts';

const LACKING = 'Advances unavailable';
/**
 * Gives a bad amount the same refusal text as a missing name or id, so the list fails with one
 * message.
 */
const minor = (value: unknown) => payrollMinor(value, LACKING);

/**
 * The id, the name and the three amounts must be there, or the record is refused. The fields in
 * `asSent` are taken unchecked, which is why later code wraps them in `String` or gives a
 * fallback.
 */
const readAdvance = recordOf(
  {
    id: must(isFilledText, LACKING),
    employee_name: must(isFilledText, LACKING),
    principal_minor: minor,
    outstanding_minor: minor,
    installment_minor: minor,
    ...asSent('advance_no', 'currency', 'status'),
  },
  LACKING,
);
const readAdvances = listOf(readAdvance, LACKING);
export type Advance = ReturnType<typeof readAdvance>;

/** Money lent to employees, which later payslips bring back. */
export function openAdvances(page: Page, host: HTMLElement): Register {
  host.innerHTML = html`<p class="muted">${inMarkup('Money lent to an employee is an asset the shop is owed, not an expense. It is recovered from later payslips.')}</p>
    <div class="card__actions">${safeHtml(
      actionButton('advance', 'Disburse an advance', { icon: 'plus', isMain: true, posts: '/payroll/advances' }),
    )}</div><div data-list></div>`;
  // The actions name `advances` before it has a value. That works because they run only on a
  // click, after `openRegister` has returned.
  const advances: Register = openRegister(page, part(host, '[data-list]'), {
    read: async () => ({ rows: readAdvances(await page.get('/payroll/advances')) }),
    draw: TABLE.draw,
    empty: () => ({ icon: 'wallet', title: 'No advances.' }),
    failure: unavailable('wallet', LACKING),
    actions: {
      repay: (advance) => repay(page, advance, advances.reload),
      'write-off': (advance) => writeOff(page, advance, advances.reload),
      // Unlike the two actions above, no form here asks for a date: today's fiscal day is passed
      // on. The currency is the advance's own, not that of the summary.
      reverse: ({ id, advance_no, currency }) =>
        reviewAdvanceReversal(
          { advance_id: id, advance_no: String(advance_no), currency: String(currency), date: fiscalToday() },
          page.active,
          advances.reload,
        ),
    },
  });
  return advances;
}

const TABLE = recordTable<Advance>('Outstanding advances', [
  { title: 'Employee', cell: ({ employee_name }) => employee_name },
  { title: 'Advance paid', cell: ({ principal_minor }) => money(principal_minor), isFigure: true },
  { title: 'Outstanding', cell: ({ outstanding_minor }) => money(outstanding_minor), isFigure: true },
  { title: 'Per run', cell: ({ installment_minor }) => money(installment_minor), isFigure: true },
  { title: 'Status', cell: ({ status }) => badge(String(status ?? '—').replaceAll('_', ' ')) },
  {
    title: 'Actions',
    // Buttons appear only while an advance is open and something is still owed. Reversing needs
    // the whole sum outstanding: with 50000 lent and 50000 owed all three are offered, with 30000
    // owed only paying back and writing off.
    cell({ status, outstanding_minor, principal_minor }) {
      if (status !== 'open' || minor(outstanding_minor) === 0n) return '';
      const isWhole = minor(outstanding_minor) === minor(principal_minor);
      return rowActions(
        rowAction('repay', 'Paid back', { posts: '/payroll/advances/:id/repay' }),
        rowAction('write-off', 'Write off', { posts: '/payroll/advances/:id/write-off' }),
        isWhole ? rowAction('reverse', 'Reverse', { posts: '/payroll/advances/:id/reverse' }) : '',
      );
    },
  },
]);

/**
 * Goes beside the body so that the question can show the sum in major units; the body holds minor
 * units only.
 */
interface Typed extends ReviewedRequest {
  /** As the person typed it. */
  readonly amount: string;
}

/**
 * Values a form begins with. Their types are unknown, so each use turns them into text or falls
 * back when they are absent.
 */
type Draft = Readonly<Record<string, unknown>>;

/**
 * The button opens this with an empty draft; a caller with prepared values can pass them along
 * with its own dialog. Employees are read before the form opens, so a failed read rejects and no
 * form appears.
 */
export async function disburse(
  page: Page,
  changed: () => unknown,
  draft: Draft = {},
  dialog = page.dialog(),
): Promise<void> {
  const currency = summaryCurrency() ?? '';
  const employees = readEmployees(await dialog.get('/employees')).filter(({ status }) => status === 'active');
  // Refused outright, because the reviewed person would be missing from the choices and the form
  // would no longer match what was reviewed.
  if (draft.employee_id && !employees.some(({ id }) => id === draft.employee_id)) {
    throw new Error('Reviewed employee is no longer active.');
  }
  openHeldForm<Typed>(dialog, heldRecord('payroll-advance'), {
    title: 'Disburse an advance',
    fields: html`<div class="grid2">${employeeField(employees, draft.employee_id)}${amountField('amount', 'Amount', String(draft.amount ?? ''))}
      ${amountField('installment', 'Recovered per run', String(draft.installment ?? ''))}${dayField('date', 'Date', draft.date ?? fiscalToday(), true)}
      ${choiceField('source', 'Paid from', WAY_CHOICES, draft.source)}</div>`,
    texts: {
      send: 'Disburse',
      retry: 'Retry same advance',
      unconfirmed: 'Advance was not confirmed',
      offline: OFFLINE,
    },
    // Not awaited: the form can be used while further sources are still being fetched.
    ready: (form) => void offerFurther(dialog, part<HTMLSelectElement>(form, '[name="source"]')),
    request(typed) {
      const text = (name: string) => String(typed.get(name)).trim();
      // The amount is parsed for its currency and date, and `checked` ties a failure to the field
      // of that name.
      const read = (name: string) => checked(name, () => amountMinor(text(name), currency, text('date')));
      const [amount, installment] = [read('amount'), read('installment')];
      const employee = employees.find(({ id }) => id === text('employee_id'));
      // The recovery per run may equal the advance, which then comes back in one run, but may not
      // exceed it: 500 with 500 passes, 500 with 600 is refused. Zero is refused for both.
      if (!employee || amount <= 0n || installment <= 0n || installment > amount) {
        throw new Error('Choose an active employee and positive exact advance/recovery amounts within the advance.');
      }
      // One id serves three ends: it names the record in the body, makes the key distinct, and
      // must come back as `advance_no` before the answer is accepted.
      const id = newRequestId();
      return {
        path: '/payroll/advances',
        key: `payroll-advance-${id}`,
        amount: text('amount'),
        body: {
          id,
          employee_id: employee.id,
          amount_minor: String(amount),
          installment_minor: String(installment),
          advance_date: text('date'),
          ...paidFrom(text('source')),
        },
      };
    },
    // The sum is formatted from the typed text, the recovery from the minor units in the body. The
    // source shown is the account that will actually be sent.
    question: ({ amount, body }) => ({
      title: 'Confirm employee advance',
      message: [
        'Advance {currency} {amount} to {name} from {source} on {date}, recovering {installment} per run? This is an employee receivable, not salary expense.',
        {
          currency,
          amount: fmt.amount(amount, currency),
          source: say(String(body.from_account)),
          date: String(body.advance_date),
          name: employees.find(({ id }) => id === body.employee_id)?.name ?? '',
          installment: money(body.installment_minor),
        },
      ],
      confirmText: 'Disburse advance',
    }),
    accepts: (answer, { body }) => fieldsOf(answer).advance_no === body.id,
    saved: () => ({ notice: 'Employee advance recorded', after: changed }),
  });
}

/** An employee brings money back, all of it or a part. */
function repay(page: Page, advance: Advance, changed: () => unknown): void {
  const dialog = page.dialog();
  const currency = summaryCurrency() ?? '';
  const terms = { name: advance.employee_name, amount: money(advance.outstanding_minor) };
  // The held record is named after the advance, so a request held for one advance isn't mixed up
  // with another's. Paying out, which has no advance yet, uses one name for all.
  openHeldForm(dialog, heldRecord(`payroll-repay-${advance.id}`), {
    title: 'Paid back',
    terms: html`<p>${inMarkup(['{name} · Outstanding {amount}', terms])}</p>
      <p class="muted">${inMarkup('The next wages keep back only what is left.')}</p>`,
    fields: html`<div class="grid2">${amountField('amount', 'Amount', majorText(advance.outstanding_minor))}
      ${dayField('date', 'Date', fiscalToday(), true)}${choiceField('source', 'Received into', WAY_CHOICES)}</div>`,
    texts: {
      send: 'Record payment',
      retry: 'Retry same request',
      unconfirmed: 'Advance was not confirmed',
      offline: OFFLINE,
    },
    ready: (form) => void offerFurther(dialog, part<HTMLSelectElement>(form, '[name="source"]')),
    request(typed) {
      const [date, source] = [String(typed.get('date')), paidFrom(typed.get('source'))];
      const amount = checked('amount', () => amountMinor(String(typed.get('amount')).trim(), currency, date));
      // The refusal is shown at the field. The field begins with everything outstanding, so
      // sending it unchanged repays the whole, and a smaller sum repays a part.
      if (amount <= 0n) throw new WrongField('amount', 'Enter an amount above zero.');
      const id = newRequestId();
      // `paidFrom` describes money going out, but here it comes in. The account is therefore
      // renamed, so `from_account: 'x'` is sent as `to_account: 'x'`, and whatever else belongs to
      // the source goes along unchanged.
      const { from_account: to_account, ...account } = source;
      return {
        path: `/payroll/advances/${encodeURIComponent(advance.id)}/repay`,
        key: id,
        body: { id, amount_minor: String(amount), payment_date: date, to_account, ...account },
      };
    },
    // The entry named in the answer must carry the id that was sent; an answer about another entry
    // doesn't count as confirmation.
    accepts: (answer, { body }) => fieldsOf(answer).journal_entry_id === body.id,
    saved: () => ({ notice: 'Saved', after: changed }),
  });
}

/**
 * No amount is asked for or sent, only a reason and a date. The sum in the terms is the balance as
 * the list last read it.
 */
function writeOff(page: Page, advance: Advance, changed: () => unknown): void {
  const terms = { name: advance.employee_name, amount: money(advance.outstanding_minor) };
  openHeldForm(page.dialog(), heldRecord(`payroll-write-off-${advance.id}`), {
    title: 'Write off the outstanding balance',
    danger: true,
    terms: html`<p>${inMarkup(['{name} · Outstanding {amount}', terms])}</p>`,
    reason: { label: 'Reason', min: 1, max: 500, short: true, refusal: 'Give a reason' },
    fields: dayField('date', 'Date', fiscalToday(), true).markup,
    texts: {
      send: 'Write off',
      retry: 'Retry same request',
      unconfirmed: 'Advance was not confirmed',
      offline: OFFLINE,
    },
    request(typed, reason) {
      const id = newRequestId();
      // The id becomes a single segment of the path, so it is encoded; a slash inside it would
      // otherwise address something else.
      return {
        path: `/payroll/advances/${encodeURIComponent(advance.id)}/write-off`,
        key: id,
        body: { id, reason, write_off_date: String(typed.get('date')) },
      };
    },
    accepts: (answer, { body }) => fieldsOf(answer).journal_entry_id === body.id,
    saved: () => ({ notice: 'Advance written off', after: changed }),
  });
}

/** Tax that was withheld belongs to the tax office. */
export async function openTax(page: Page, host: HTMLElement, withheld: unknown): Promise<void> {
  // Read before anything is drawn, so a failure rejects and leaves the place as it was. This is
  // the total still held, while `withheld` concerns the latest run alone; the two may differ.
  const held = await heldTax(page);
  // Only `undefined`, meaning there is no run, drops the sentence. A run that withheld 0 is still
  // reported.
  const latest = withheld === undefined ? '' : inMarkup(['Latest run withheld {amount}.', { amount: money(withheld) }]);
  host.innerHTML = html`<p>${inMarkup('Tax withheld from wages is money held on the authority’s behalf. Remitting more than was withheld is refused.')}</p>
    <p>${latest} <b>${inMarkup(['Not passed on yet: {amount}.', { amount: money(held) }])}</b></p><div class="card__actions">${safeHtml(
      actionButton('remit', 'Remit withheld tax', { icon: 'plus', isMain: true, posts: '/payroll/tax-remittances' }),
    )}</div>`;
}

/** What was withheld and not passed on yet, in minor units. */
const heldTax = async (page: Page) => payrollMinor(fieldsOf(await page.get('/payroll/settings')).tax_held_minor);

/** Begins with all that is held. */
export async function remitHeld(page: Page, changed: () => unknown): Promise<void> {
  // Asked for again at the click, since the figure on the tab may be older than the last
  // remittance.
  const held = await heldTax(page);
  // With nothing held the field stays empty instead of showing a zero, which the form would refuse
  // anyway.
  remit(page, changed, held === 0n ? {} : { amount: majorText(held) });
}

/**
 * Doesn't wait for anything: the caller supplies the amount to begin with. The date has no default
 * of today, unlike the other forms here, so it must come from the draft or be typed.
 */
export function remit(page: Page, changed: () => unknown, draft: Draft = {}, dialog = page.dialog()): void {
  const currency = summaryCurrency() ?? '';
  openHeldForm<Typed>(dialog, heldRecord('payroll-tax-remittance'), {
    title: 'Remit withheld tax',
    fields: html`<div class="grid2">${amountField('amount', 'Amount withheld to remit', String(draft.amount ?? ''))}
      ${dayField('date', 'Payment date', draft.date, true)}${choiceField('source', 'Paid from', WAY_CHOICES, draft.source)}</div>`,
    texts: {
      send: 'Remit',
      retry: 'Retry same remittance',
      unconfirmed: 'Remittance was not confirmed',
      offline: OFFLINE,
    },
    ready: (form) => void offerFurther(dialog, part<HTMLSelectElement>(form, '[name="source"]')),
    request(typed) {
      const text = (name: string) => String(typed.get(name)).trim();
      // Comes before the amount, because the amount is parsed for this date and an empty one would
      // be reported as a wrong amount.
      if (!text('date')) throw new Error('State the actual remittance date.');
      const amount = checked('amount', () => amountMinor(text('amount'), currency, text('date')));
      if (amount <= 0n) throw new Error('Give a positive exact amount to remit.');
      const id = newRequestId();
      return {
        path: '/payroll/tax-remittances',
        key: `payroll-remit-${id}`,
        amount: text('amount'),
        body: { id, employee_tax_minor: String(amount), payment_date: text('date'), ...paidFrom(text('source')) },
      };
    },
    question: ({ amount, body }) => ({
      title: 'Confirm payroll tax remittance',
      message: [
        '{currency} {amount} from {source} on {date}. Confirm actual payment against employee withholding; no wages or bank transfer are created.',
        {
          currency,
          amount: fmt.amount(amount, currency),
          source: say(String(body.from_account)),
          date: String(body.payment_date),
        },
      ],
      confirmText: 'Record remittance',
    }),
    // For a remittance too, the id sent must return as that of the journal entry.
    accepts: (answer, { body }) => fieldsOf(answer).journal_entry_id === body.id,
    saved: () => ({ notice: 'Tax remitted', after: changed }),
  });
}
