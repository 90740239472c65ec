/*
 * Builds the form that bills a project, either for ticked time entries or for its fixed fee.
 * Charges are summed as whole minor units in BigInt and become text in the major unit only for the
 * tax field. The ticked boxes are the one source of the selection: net, tax and request body are
 * each worked out from them afresh. While the form is open, a change in it reads the tax again for
 * the chosen day.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { majorText, minorMoney } from '../../components/operations/amounts.ts';
import { billFields } from '../../components/operations/bill-fields.ts';
import { type DueTax, readServiceTax } from '../../components/operations/due-tax.ts';
import { reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Dialog } from '../../components/page.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import type { ProjectChange } from './project-changes.ts';
import { modeWord, type Project, rateOf, type TimeEntry } from './rows.ts';

/** Approved time that waits for its invoice. */
export const unbilledTime = ({ time }: Project): TimeEntry[] =>
  time.filter(({ status, billing_id }) => status === 'approved' && !billing_id);

/** Bills the approved time that is ticked, or the one fee. */
export async function billProject({ page, project, saved }: ProjectChange): Promise<void> {
  const { id, version, title, customer_name, currency, billing_mode: mode, taxable } = project;
  // Stays empty for a fixed fee, so that no time is offered.
  const work = mode === 'time' ? unbilledTime(project) : [];
  // Gives single prices, not their sum, because the tax contained in them is worked out from the
  // list. A fixed fee ignores the ids. With entries of 5000 and 2500 ticked this is [5000n,
  // 2500n], and the net is 7500n.
  const pricesOf = (ids: readonly string[]) =>
    mode === 'fixed'
      ? [BigInt(project.rate_minor)]
      : work.filter((entry) => ids.includes(entry.id)).map((entry) => BigInt(entry.charge_minor));
  const netOf = (ids: readonly string[]) => sum(pricesOf(ids));
  const dialog = page.dialog();
  const taxOn = ({ on, inside }: DueTax, ids: readonly string[]) =>
    majorText(taxable ? on(netOf(ids)) + inside(pricesOf(ids)) : 0n, currency);
  const due = await readServiceTax(dialog, fiscalToday());
  // Starts from all entries, as every box is ticked when the form opens.
  const tax = taxOn(
    due,
    work.map((entry) => entry.id),
  );
  const bill = billFields({
    currency,
    net: (form) => netOf(tickedIn(form)),
    tax,
    code: due.code,
    inside: (code, form) => (taxable ? due.inside(pricesOf(tickedIn(form)), code) : 0n),
  });

  return reviewedOperationForm(dialog, {
    title: 'Review project invoice',
    key: `bill:${id}`,
    path: `/projects/${id}/bill`,
    terms: html`<p>${ownText(title)} · ${ownText(rateOf(project))} · ${inMarkup(modeWord(mode))}</p>`,
    fields: workMarkup(project, work) + bill.fields,
    note: html`<p class="note">${inMarkup('Posts customer receivables, service revenue and reviewed tax. No payment is collected. Tax must match the dated rule.')}</p>`,
    ready: (form) => followWork(dialog, form, (tax) => taxOn(tax, tickedIn(form))),
    preview: bill.preview,
    body(typed) {
      const time_ids = typed.getAll('time_ids').map(String);
      // Catches both an empty selection and ticked entries whose charges are all zero. A fixed fee
      // has no boxes and passes with an empty list.
      if (mode === 'time' && netOf(time_ids) === 0n) {
        throw new Error('Choose approved time that comes to an amount above zero.');
      }
      // The version is the one read before the form opened, so the request names the state that
      // the person saw.
      return { expected_version: version, time_ids, ...bill.termsOf(typed) };
    },
    describe: (body) => [
      `${title} · ${customer_name}`,
      bill.phraseOf(body),
      ['Selected time entries: {count}', { count: body.time_ids.length }],
      'Create one canonical service sale. No payment is collected.',
    ],
    unconfirmed: 'Project invoice is unconfirmed. Reconcile the original request.',
    saved,
  });
}

const tickedIn = (form: HTMLFormElement): string[] =>
  [...form.querySelectorAll<HTMLInputElement>('[name="time_ids"]:checked')].map(({ value }) => value);

function workMarkup({ billing_mode, currency }: Project, work: readonly TimeEntry[]): string {
  if (billing_mode === 'fixed') {
    return html`<p class="note">${inMarkup('One fixed fee after completed work. Prior billings, including reversed invoices, are retained.')}</p>`;
  }
  const boxes = work.map(
    ({ id, work_date, minutes, notes, charge_minor }) => html`<label class="check">
      <input type="checkbox" name="time_ids" value="${id}" checked>
      <span>${dateMarkup(work_date)} · ${inMarkup(['{count} minutes', { count: minutes }])} ·
        ${ownText(minorMoney(charge_minor, currency))} · ${ownText(notes)}</span></label>`,
  );
  const none = html`<p class="muted">${inMarkup('No approved time waits for its invoice.')}</p>`;
  return html`<fieldset><legend>${inMarkup('Approved unbilled time')}</legend>${safeHtml(boxes.join('') || none)}</fieldset>`;
}

/** The tax is that of what is ticked, on the day of the invoice. */
function followWork(dialog: Dialog, form: HTMLFormElement, taxOn: (tax: DueTax) => string): void {
  const field = part<HTMLInputElement>(form, '[name="tax_amount"]');
  const code = part<HTMLInputElement>(form, '[name="tax_code"]');
  const day = part<HTMLInputElement>(form, '[name="invoice_date"]');
  // The code that the form itself set last; a field that differs from it was changed by hand.
  let due = code.value;
  let newest = 0;
  form.addEventListener('change', async ({ target }) => {
    // Who has typed another code knows its tax.
    if (target === field || code.value !== due || !day.value) return;
    // Numbers each reading. If the day is changed twice quickly, the first answer holds 1 while
    // the newest is 2, and it is dropped.
    newest += 1;
    const own = newest;
    const tax = await readServiceTax(dialog, day.value).catch(() => undefined);
    // Without the rates, the person knows the tax.
    if (own !== newest || tax === undefined || !dialog.active() || field.matches(':disabled')) return;
    // Remembered together with the field, or the next change would take the new code for a typed
    // one.
    due = tax.code;
    code.value = due;
    // The boxes are read now, after the wait, so ticks made meanwhile count.
    field.value = taxOn(tax);
    // Setting a value in script fires no event, so listeners for typing are told here. It is an
    // input event, not a change, and so doesn't start this handler again.
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
}
