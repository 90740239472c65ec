/*
 * Builds the form for a new rental agreement: who hires which asset, for which days, under which
 * service, with what deposit and charge periods. Services, assets and customers are loaded first,
 * then any earlier input is recovered, and only then is the form opened. The charge periods live
 * in a line editor outside the ordinary form fields, so they are made in ready, checked and read
 * in body, and copied into drafts separately. Availability can be checked beforehand, but that
 * answer does not block saving.
 */
import { actionButton, serveActions } from '../../components/actions.ts';
import { choicesOf, chooseAdded, recordChoice } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { operationalPartyPicker, type WorkCustomer } from '../../components/operations/customer-field.ts';
import {
  type ChangeEnds,
  heldBody,
  namesIn,
  operationField,
  reviewedOperationForm,
} from '../../components/operations/operation-form.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, tell } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, isOffline, safeHtml } from '../../core.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { followDay } from '../../services/forms/date-fields.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { openServiceEditor } from '../services/service-editor.ts';
import { assetEditor } from './asset-editor.ts';
import { type Availability, assetChoices, daysText, readAvailability } from './rows.ts';

/**
 * This is what is posted to /contracts and also what a held body gives back, so the review and the
 * recovery of charge periods both depend on its field names.
 */
type AgreementBody = WorkCustomer & {
  readonly title: string;
  readonly asset_id: string;
  readonly service_id: string;
  readonly start_date: string;
  readonly end_date: string;
  readonly deposit_amount: string;
  readonly charges: readonly ChargePeriod[];
};

/**
 * Unlike the body around it, a charge period is mutable, because the change listener in
 * editCharges rewrites its days in place.
 */
interface ChargePeriod {
  from_date: string;
  to_date: string;
  amount: string;
}

/**
 * The form and heldBody must use the same key, or an earlier body would not be found again.
 */
const KEY = 'rental-contract';
const MOST_CHARGES = 200;

/** What was chosen before the form opened. */
interface Beginning extends Pick<ChangeEnds, 'kept'> {
  readonly asset_id?: string;
  readonly from?: string;
  readonly to?: string;
}

/** Agrees with a customer on what they hire, for how long and for how much. These terms stay as they are saved. */
export async function contractEditor(page: Page, saved: () => unknown, begin: Beginning = {}): Promise<void> {
  const dialog = page.dialog();
  const [services, assets, customer] = await Promise.all([
    choicesOf(dialog, 'services'),
    dialog.get('/rentals').then(assetChoices),
    operationalPartyPicker(dialog),
  ]);
  // An agreement cannot be made without a service. The service editor opens instead and, once
  // saved, starts this editor again with the same beginning, so the chosen asset and days are not
  // lost.
  if (services.length === 0) {
    dialog.toast('Create an actual rental service first.', 'warn');
    return openServiceEditor(page, null, () => contractEditor(page, saved, begin));
  }
  const currency = summaryCurrency();
  // With no days given, the agreement starts and ends today. With only from given, say 2025-03-10,
  // it ends on that day too.
  const { asset_id: chosen, from = fiscalToday(), to = from, kept } = begin;
  const assetChoice = recordChoice('asset_id', 'Rental asset', assets, {
    none: 'Choose rental asset',
    isRequired: true,
    saved: { id: chosen },
  });
  // What is added without a connection can be chosen once the server has it.
  const addAsset = isOffline() ? '' : actionButton('new-asset', 'Add rental asset', { icon: 'plus' });
  // Assigned in ready, once the form exists. The closures that read it, lines and body, must not
  // run before then.
  let charges: LineEditor<ChargePeriod>;
  // A held body comes before a kept draft: its charge periods are used when both exist, and the
  // draft is told of it through isSent.
  const sent = heldBody<AgreementBody>(KEY);
  const draft = await keepForm<ChargePeriod>('rental-agreement-form', {
    of: chosen,
    isSent: sent !== undefined,
    // The rows are copied because the editor goes on changing its own objects, and a draft should
    // not change with them.
    lines: () => charges.all().map((charge) => ({ ...charge })),
  });
  // Several requests were awaited above, and the person may have left the dialog meanwhile.
  dialog.assertActive();

  return reviewedOperationForm<AgreementBody>(dialog, {
    title: 'New rental agreement',
    key: KEY,
    path: '/contracts',
    draft,
    fields: html`<div class="grid2">
        ${safeHtml(operationField('Agreement title', html`<input name="title" required maxlength="200" dir="auto" autocomplete="off">`))}
        <div class="field-row field-row--wraps">${safeHtml(assetChoice + addAsset)}</div>
        ${safeHtml(customer.field)}
        ${safeHtml(recordChoice('service_id', 'Rental service', services, { none: 'Choose service', isRequired: true, saved: { id: services.length === 1 ? services[0]?.id : undefined } }))}
        ${safeHtml(operationField('Agreement starts', html`<input type="date" name="start_date" required value="${from}">`))}
        ${safeHtml(operationField('Agreement ends', html`<input type="date" name="end_date" required value="${to}">`))}
      </div>
      <div class="row-actions">
        <button type="button" class="btn" data-check>${inMarkup('Check selected availability')}</button>
      </div>
      <span role="status" data-availability></span>
      ${safeHtml(operationField('Agreed refundable deposit', html`<input name="deposit_amount" required inputmode="decimal" value="0" autocomplete="off">`))}
      <div data-charges></div>
      <button type="button" class="btn" data-add>${inMarkup('Add charge period')}</button>`,
    note: html`<p class="note">${inMarkup('Save explicit charge periods and a deposit term only. Receive the deposit separately. Charges invoice only after their service period ends. No automatic proration, late fee or finance lease.')}</p>`,
    ready(form) {
      followDay(form, ['start_date', 'end_date']);
      // Runs before serveAvailability and the actions, and gives charges the value that body
      // depends on. With neither a held body nor a draft, editCharges starts with one row for the
      // whole time.
      charges = editCharges(form, sent?.charges ?? draft.before?.lines);
      serveAvailability(dialog, form);
      serveActions(dialog, form, {
        'new-asset': () =>
          assetEditor(dialog, (answer) => {
            // assetChoices reads a list, so the single answer is wrapped in one. The new choice
            // goes to the select together with assets, the list that describe searches for names.
            for (const asset of assetChoices([answer])) chooseAdded(part(form, '[name="asset_id"]'), assets, asset);
          }),
      });
    },
    body(typed) {
      // The line editor checks its own rows first, since the form data in typed is not where the
      // charge periods are read from.
      charges.check();
      const text = (name: string) => String(typed.get(name)).trim();
      return {
        title: text('title'),
        asset_id: text('asset_id'),
        ...customer.chosenIn(typed),
        service_id: text('service_id'),
        start_date: text('start_date'),
        end_date: text('end_date'),
        deposit_amount: checked('deposit_amount', () => moneyString(text('deposit_amount'))),
        charges: charges.all().map((charge) => ({ ...charge })),
      };
    },
    // What remains in others is the customer part of the body, which the customer picker turns
    // back into a name.
    describe: ({ title, asset_id, service_id, start_date, end_date, charges, deposit_amount, ...others }) => [
      title,
      [namesIn(assets)(asset_id), customer.nameOf(others), namesIn(services)(service_id)].join(' · '),
      daysText(start_date, end_date),
      ...charges.map(
        ({ from_date, to_date, amount }): Phrase => `${daysText(from_date, to_date)} · ${currency} ${amount}`,
      ),
      [
        'Agreed refundable deposit {amount}. Save immutable terms only; no money received or revenue posted.',
        { amount: `${currency} ${deposit_amount}` },
      ],
    ],
    saved,
    kept,
  });
}

/**
 * Ties the charge rows to the dates of the agreement. Given rows are used as they are; otherwise
 * one row covers the whole time and waits for an amount.
 */
function editCharges(form: HTMLFormElement, held: readonly ChargePeriod[] | undefined): LineEditor<ChargePeriod> {
  const [start, end] = ['start_date', 'end_date'].map((name) => part<HTMLInputElement>(form, `[name="${name}"]`));
  // Reads the inputs at each call, so a row added later gets the dates as they stand then.
  const wholeTime = () => ({ from_date: start?.value ?? '', to_date: end?.value ?? '' });
  const charges = lineEditor<ChargePeriod>(part(form, '[data-charges]'), {
    name: 'Agreed charge period {number}',
    columns: [
      { label: 'Charge starts', field: 'from_date', isDay: true },
      { label: 'Charge ends', field: 'to_date', isDay: true },
      {
        label: 'Agreed charge amount',
        field: 'amount',
        // A charge must be more than zero, whereas the deposit starts at 0 and is not held to
        // that.
        check: ({ amount }) => moneyString(amount, { positive: true }),
      },
    ],
    lines: held ?? [{ ...wholeTime(), amount: '' }],
    remove: 'Remove charge period',
    least: 1,
  });
  part(form, '[data-add]').addEventListener('click', () => {
    // At 200 rows the button does nothing more.
    if (charges.all().length < MOST_CHARGES) charges.add({ ...wholeTime(), amount: '' });
  });

  // What is charged for the whole time follows it.
  let before = wholeTime();
  // Rows that matched the old dates exactly take the new ones. With an agreement from 1 to 10 May
  // moved to end on 12 May, a row from 1 to 10 May becomes 1 to 12 May, but one from 1 to 5 May
  // was set by hand and stays.
  form.addEventListener('change', () => {
    const now = wholeTime();
    for (const charge of charges.all()) {
      if (charge.from_date === before.from_date && charge.to_date === before.to_date) Object.assign(charge, now);
    }
    // Must come after the loop, which compares with the old dates; without it the next change
    // would compare with dates already left behind.
    before = now;
    // The days were written straight into the row objects, so the editor has to be told to show
    // them.
    charges.refresh();
  });
  return charges;
}

/** Says whether the chosen asset is free on the chosen days, before anything is agreed. */
function serveAvailability(dialog: Dialog, form: HTMLFormElement): void {
  const place = part(form, '[data-availability]');
  const written = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value;
  // Numbers the checks, so that a slow answer to an earlier press cannot overwrite a later one. If
  // press 1 is answered after press 2, its own is 1 while newest is 2, and it is dropped.
  let newest = 0;
  part(form, '[data-check]').addEventListener('click', async () => {
    // Counted before the input is examined, so even a press with bad dates makes a pending answer
    // obsolete.
    newest += 1;
    const own = newest;
    try {
      const [asset, from, to] = ['asset_id', 'start_date', 'end_date'].map(written);
      // Date inputs give year-month-day text, which sorts as dates do, so comparing the strings is
      // enough. Equal days are allowed. The error is caught below and shown in the same place as
      // an answer.
      if (!asset || !from || !to || from > to) throw new Error('Choose an asset and valid availability dates.');
      const answer = readAvailability(await dialog.get(`/rentals/${asset}?from=${from}&to=${to}`));
      if (own === newest) place.innerHTML = availabilityMarkup(answer);
    } catch (error) {
      if (own === newest) tell(place, reasonOf(error));
    }
  });
}

/**
 * Each part is already fit for markup, hence the plain join; the caller puts the result into
 * innerHTML.
 */
const availabilityMarkup = ({ identity, available, currently_checked_out: isOut }: Availability): string =>
  [
    ownText(identity),
    inMarkup(available ? 'Available for these dates' : 'Unavailable for these dates'),
    ...(isOut ? [inMarkup('Still checked out')] : []),
  ]
    .map((word) => html`${word}`)
    .join(' · ');
