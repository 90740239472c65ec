/*
 * Opens a form for a new service and sends what was typed to the server. The accounts are fetched
 * first, since the form's two account lists are built from them. On sending, the fields are
 * checked and turned into a body without the empty ones; a wrong entry throws an error that names
 * its field. The caller gets the service from the server's answer, not from the form.
 */
import { type Choice, choicesOf, recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Place } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import { type Fields, fieldsOf, isIdentityText } from '../../services/values/answer-reading.ts';
import { reasonOf } from '../../shared/reason-of.ts';

const PRICING = [
  ['fixed', 'Fixed price'],
  ['hourly', 'Hourly'],
  ['quote', 'Quote'],
] as const;

/**
 * The error message for the duration has this number in its text, so the two have to change
 * together.
 */
const MOST_MINUTES = 10_080;

/** Adds work to what the business sells. `saved` gets the service as the server has it. */
export async function openNewService(place: Place, saved: (service: Fields) => unknown): Promise<void> {
  const dialog = place.dialog();
  // Awaited before the form opens. If it fails, no form appears and the caller's promise rejects.
  const accounts = await choicesOf(dialog, 'accounts');
  openHeldForm(dialog, heldRecord('service-create'), {
    title: 'New Service',
    fields: fieldsFor(accounts),
    texts: {
      send: 'Create Service',
      retry: 'Retry same service',
      unconfirmed: 'Service confirmation is incomplete; keep this form',
    },
    // A field that is absent reads as empty text, and that is how an unticked checkbox arrives.
    request: (typed) => ({ path: '/services', body: bodyOf((name) => String(typed.get(name) ?? '').trim()) }),
    // An answer without a usable id doesn't count as confirmation that the service was created.
    accepts: (answer) => isIdentityText(fieldsOf(answer).id),
    saved: (answer) => ({ notice: 'Service created', after: () => saved(fieldsOf(answer)) }),
  });
}

/**
 * Builds the request body from trimmed texts. The field names here have to match those in
 * `fieldsFor`, because a misspelt one would just read as empty.
 */
function bodyOf(typed: (name: string) => string): Fields {
  const pricing = typed('pricing_model');
  // Quoted work has no entry, so no rate is asked for. The test is for empty text, so the 0 that
  // the form starts with counts as filled in.
  const needed = { fixed: 'price', hourly: 'hourly_rate' }[pricing];
  if (needed && !typed(needed)) throw new WrongField(needed, 'Enter the rate for the selected pricing model');
  // Leaves an empty amount empty and ties a failure to its field. Both amounts go through here
  // whatever the pricing model, so a malformed hourly rate also stops a service with a fixed
  // price.
  const amount = (name: string) => {
    try {
      return typed(name) && moneyString(typed(name));
    } catch (error) {
      throw new WrongField(name, reasonOf(error));
    }
  };
  const duration = typed('duration_minutes');
  // The digits are tested first because Number alone would take `1e3` as well. `90` passes; `0`,
  // `1.5` and `10081` don't.
  if (duration && !(/^\d+$/.test(duration) && Number(duration) >= 1 && Number(duration) <= MOST_MINUTES)) {
    throw new WrongField('duration_minutes', 'Duration must be a whole number of minutes from 1 to 10080');
  }
  const body = {
    code: typed('code'),
    name: typed('name'),
    description: typed('description'),
    pricing_model: pricing,
    price: amount('price'),
    hourly_rate: amount('hourly_rate'),
    duration_minutes: duration && Number(duration),
    revenue_account_id: typed('revenue_account_id'),
    expense_account_id: typed('expense_account_id'),
  };
  // Fields left empty are dropped, so the server gets no empty code or account id. A duration of
  // `90` has become the number 90 by now and stays.
  const filled = Object.entries(body).filter(([, value]) => value !== '');
  // Added after the filter and sent either way: an unticked box gives false and not a missing
  // field.
  return { ...Object.fromEntries(filled), taxable: typed('taxable') !== '' };
}

function fieldsFor(accounts: readonly Choice[]): string {
  const currency = summaryCurrency() ?? '';
  // Offers just the accounts of one type; `none` is the wording for choosing no account, in which
  // case the body leaves the field out.
  const accountOf = (name: string, label: string, type: string, none: string) =>
    recordChoice(
      name,
      label,
      accounts.filter((account) => account.type === type),
      { none, textOf: ({ code, name: account }) => `${code} · ${account}` },
    );
  const amount = (name: string, label: string) =>
    html`<label class="f">${inMarkup([label, { currency }])}<input name="${name}" inputmode="decimal" value="0" autocomplete="off" data-no-voice></label>`;
  return html`<label class="f">${inMarkup('Name')}<input name="name" required maxlength="200"></label>
    <div class="fields">
      <label class="f">${inMarkup('Pricing model')}<select name="pricing_model">${wordOptions(PRICING)}</select></label>
      ${safeHtml(amount('price', 'Fixed price ({currency})') + amount('hourly_rate', 'Hourly rate ({currency})'))}
      <label class="f">${inMarkup('Duration (minutes)')}<input name="duration_minutes" inputmode="numeric" data-no-voice></label>
      <label class="f">${inMarkup('Code')}<input name="code" maxlength="40" placeholder="SVC-001" data-no-voice></label>
    </div>
    <label class="f">${inMarkup('Description')}<textarea name="description" rows="2" maxlength="2000"></textarea></label>
    ${safeHtml(
      accountOf('revenue_account_id', 'Revenue account', 'Income', 'Default Sales Revenue') +
        accountOf('expense_account_id', 'Purchase expense account', 'Expense', 'Choose when purchasing'),
    )}
    <label class="check"><input type="checkbox" name="taxable" checked>${inMarkup('Taxable')}</label>`;
}
