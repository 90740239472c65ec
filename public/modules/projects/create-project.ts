/*
 * Opens a dialog in which a customer, a service, a billing mode and a rate are put together into a
 * new project. The services and the customer picker are loaded first, because the fields are built
 * from both. From then on reviewedOperationForm holds the form: ready ties the rate field to the
 * two selects, body turns the typed values into the request for /projects, and describe words that
 * request from its own values.
 */
import { choicesOf, recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import { operationalPartyPicker } from '../../components/operations/customer-field.ts';
import { operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import { servicePrice } from '../../components/operations/work-lines.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { MODES, modeWord, type ProjectRow } from './rows.ts';

/** Agrees with a customer on how their project is billed. These terms stay as they are saved. */
export async function createProject(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const [services, customer] = await Promise.all([choicesOf(dialog, 'services'), operationalPartyPicker(dialog)]);
  // The service is a required choice, so an empty catalogue would leave a form that nobody could
  // complete. It stops here, before any form is built.
  if (services.length === 0) throw new Error('Create a service in the catalogue first.');

  return reviewedOperationForm(dialog, {
    title: 'New project',
    key: 'new-project',
    path: '/projects',
    fields: html`<div class="grid2">
      ${safeHtml(operationField('Project title', html`<input name="title" required maxlength="200" dir="auto" autocomplete="off">`))}
      ${safeHtml(customer.field)}
      ${safeHtml(recordChoice('service_id', 'Billing service', services, { none: 'Choose service', isRequired: true }))}
      ${safeHtml(operationField('Billing terms', html`<select name="billing_mode">${wordOptions(MODES)}</select>`))}
      ${safeHtml(operationField('Hourly rate or fixed fee', html`<input name="rate" required inputmode="decimal" autocomplete="off">`))}
    </div>`,
    note: html`<p class="note">${inMarkup('Saved commercial terms cannot be edited. Time needs approval before billing. No work-in-progress or payroll cost is calculated.')}</p>`,
    ready(form) {
      const rate = part<HTMLInputElement>(form, '[name="rate"]');
      // The order counts: propose unpacks the values as service first, mode second.
      const terms = ['service_id', 'billing_mode'].map((name) => part<HTMLSelectElement>(form, `[name="${name}"]`));
      // The last figure that propose wrote. A field that still holds it may be replaced; any other
      // filled field counts as typed.
      let proposed = '';
      const propose = () => {
        // What somebody typed stays.
        if (rate.value && rate.value !== proposed) return;
        const [service, mode] = terms.map(({ value }) => value);
        const chosen = services.find(({ id }) => id === service);
        // The price of an hour is no fee for the whole, nor the other way round.
        const isSuited = (chosen?.pricing_model === 'hourly') === (mode === 'time');
        // An hourly service with mode 'time' compares true with true, so its price is proposed.
        // After a switch to 'fixed' it is true against false, and the earlier proposal is emptied
        // instead of standing as the fee.
        proposed = isSuited ? servicePrice(chosen) : '';
        rate.value = proposed;
      };
      for (const choice of terms) choice.addEventListener('change', propose);
    },
    // The rate stays text from moneyString on, and checked names 'rate' as the field that a
    // refusal belongs to.
    body: (typed) => ({
      title: String(typed.get('title')).trim(),
      ...customer.chosenIn(typed),
      service_id: String(typed.get('service_id')),
      billing_mode: String(typed.get('billing_mode')) as ProjectRow['billing_mode'],
      rate: checked('rate', () => moneyString(typed.get('rate'))),
    }),
    // What is left in others holds the customer's fields, from which nameOf finds the name, along
    // with service_id.
    describe: ({ title, billing_mode, rate, ...others }) => [
      [title, customer.nameOf(others), say(modeWord(billing_mode)), `${summaryCurrency()} ${rate}`].join(' · '),
      'Save nonposting contract terms. No invoice or payment.',
    ],
    unconfirmed: 'Saved project terms differ. Reconcile this action.',
    saved,
  });
}
