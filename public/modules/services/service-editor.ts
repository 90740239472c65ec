/*
 * Opens one dialog form for adding a service or changing one. The accounts are loaded first,
 * fieldsFor draws the inputs from them and from the row being changed, and bodyOf checks and
 * converts what was typed when a request is built. Both ways end in openHeldForm but give it
 * different records: a new service uses the one held under 'service-create', while an edit starts
 * with an empty one and sends along the version that it read.
 */
import { type Choice, choicesOf, recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Place } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isIdentityText } from '../../services/answers/answer-reading.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { type HeldRecord, heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { taxFields } from '../../services/taxes/asks-for-tax.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { PRICING, type ServiceRow } from './service-row.ts';

/**
 * Seven days of 1,440 minutes. The message in bodyOf writes the number out, so the two have to
 * change together.
 */
const MOST_MINUTES = 10_080;

const UNCONFIRMED = 'Service confirmation is incomplete; keep this form';

/**
 * Changes work that the business sells, or adds some to it. `saved` gets the service as the server has it; what waits on
 * this device for the connection isn't there yet.
 */
export async function openServiceEditor(
  place: Place,
  existing: ServiceRow | null,
  saved: (service: Fields) => unknown,
): Promise<void> {
  const dialog = place.dialog();
  const accounts = await choicesOf(dialog, 'accounts');
  const fields = fieldsFor(accounts, existing);
  // An unticked checkbox is absent from form data, so taxable then reads as '', which bodyOf takes
  // for false.
  const termsIn = (typed: FormData) => bodyOf((name) => String(typed.get(name) ?? '').trim());
  const keep = (isSent: boolean) => keepForm('trade:services', { of: existing?.id, isSent, lines: () => [] });
  if (!existing) {
    const held = heldRecord('service-create');
    // An intent that is still held means that this form was sent before, and the draft is asked
    // for as a sent one.
    const draft = await keep(held.intent !== null);
    // Accounts and draft were both awaited, so the dialog may have been closed meanwhile. Nothing
    // is opened in it before this check.
    dialog.assertActive();
    openHeldForm(dialog, held, {
      title: 'New Service',
      fields,
      draft,
      texts: { send: 'Create Service', retry: 'Retry same service', unconfirmed: UNCONFIRMED },
      request: (typed) => ({ path: '/services', body: termsIn(typed) }),
      waits: ({ body }) => ({
        label: `New service · ${body.name}`,
        notice: 'New service saved on this device. It is created when the connection returns.',
      }),
      // The id of a new service can't be known beforehand, so any identity text will do. An edit
      // compares with its own id instead.
      accepts: (answer) => isIdentityText(fieldsOf(answer).id),
      saved: (answer) => ({ notice: 'Service created', after: () => saved(fieldsOf(answer)) }),
    });
    return;
  }

  const { id, version } = existing;
  // Whoever opens the service again sees what became of an edit, and begins anew.
  const record: HeldRecord = { identity: null, intent: null, busy: false, refresh: null };
  const draft = await keep(false);
  dialog.assertActive();
  openHeldForm(dialog, record, {
    title: 'Edit Service',
    fields,
    draft,
    texts: { send: 'Save Changes', retry: 'Retry same changes', unconfirmed: UNCONFIRMED },
    // A new key is drawn each time this runs. expected_version goes along only where the row has a
    // whole number: version 3 sends 3, and a row that never got one sends no such member.
    request: (typed) => ({
      method: 'PUT',
      path: `/services/${encodeURIComponent(id)}`,
      key: newRequestId(),
      body: { ...termsIn(typed), ...(Number.isSafeInteger(version) && { expected_version: version }) },
    }),
    waits: ({ body }) => ({
      label: `Service change · ${body.name}`,
      notice: 'Service change saved on this device. It is uploaded when the connection returns.',
    }),
    accepts: (answer) => fieldsOf(answer).id === id,
    outdated: () => saved({ ...existing }),
    saved: (answer) => ({ notice: 'Service updated', after: () => saved(fieldsOf(answer)) }),
  });
}

function bodyOf(typed: (name: string) => string): Fields {
  const pricing = typed('pricing_model');
  // Only these two models need a rate. 'quote' finds nothing here and may go without, while
  // 'hourly' with an empty hourly_rate is refused at that field. A typed 0 counts as a rate, since
  // '0' is a filled string.
  const needed = { fixed: 'price', hourly: 'hourly_rate' }[pricing];
  if (needed && !typed(needed)) throw new WrongField(needed, 'Enter the rate for the selected pricing model');
  // Empty stays '' and is left out of the body further down. What moneyString refuses is thrown
  // again under the field's name, so that the form can point at it.
  const amount = (name: string) => {
    try {
      return typed(name) && moneyString(typed(name));
    } catch (error) {
      throw new WrongField(name, reasonOf(error));
    }
  };
  const duration = typed('duration_minutes');
  // The pattern comes first because Number alone would also take '1.5' or '1e3'. The range then
  // refuses 0 and 10081. An empty duration passes as not given.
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
  // Fields left empty aren't sent at all. A typed 0 is kept, because only '' is dropped. taxable
  // is added afterwards and is sent either way, as true or false.
  const filled = Object.entries(body).filter(([, value]) => value !== '');
  return { ...Object.fromEntries(filled), taxable: typed('taxable') !== '' };
}

function fieldsFor(accounts: readonly Choice[], existing: ServiceRow | null): string {
  const currency = summaryCurrency() ?? '';
  const { name = '', code = '', description = '', pricing_model = 'fixed', duration_minutes = '' } = existing ?? {};
  // Offers the accounts of one type only, and passes on the id that the service has now, if any.
  const accountOf = (name: string, label: string, type: string, none: string) =>
    recordChoice(
      name,
      label,
      accounts.filter((account) => account.type === type),
      { none, textOf: accountTitle, saved: { id: accountIn(existing, name) } },
    );
  // A new service starts at 0. An existing one without this amount stays blank, so that a missing
  // price isn't shown as a price of 0.
  const amount = (name: 'price' | 'hourly_rate', label: string) => {
    const value = existing ? (existing[name] ?? '') : '0';
    return html`<label class="f">${inMarkup([label, { currency }])}<input name="${name}" inputmode="decimal" value="${value}" autocomplete="off" data-no-voice></label>`;
  };
  // Ticked for a new service, and for an old one unless it was saved as not taxable. In that last
  // case the box is also drawn by itself, without taxFields around it.
  const taxable = html`<label class="check"><input type="checkbox" name="taxable" ${safeHtml(existing?.taxable === false ? '' : 'checked')}>${inMarkup('Taxable')}</label>`;
  return html`<label class="f">${inMarkup('Name')}<input name="name" required maxlength="200" dir="auto" value="${name}"></label>
    <div class="fields">
      <label class="f">${inMarkup('Pricing model')}<select name="pricing_model">${wordOptions(PRICING, pricing_model)}</select></label>
      ${safeHtml(amount('price', 'Fixed price ({currency})') + amount('hourly_rate', 'Hourly rate ({currency})'))}
      <label class="f">${inMarkup('Duration (minutes)')}<input name="duration_minutes" inputmode="numeric" value="${duration_minutes}" data-no-voice></label>
      <label class="f">${inMarkup('Code')}<input name="code" maxlength="40" placeholder="SVC-001" value="${code}" data-no-voice></label>
    </div>
    <label class="f">${inMarkup('Description')}<textarea name="description" rows="2" maxlength="2000" dir="auto">${description}</textarea></label>
    ${safeHtml(
      accountOf('revenue_account_id', 'Revenue account', 'Income', 'Default Sales Revenue') +
        accountOf('expense_account_id', 'Purchase expense account', 'Expense', 'Choose when purchasing'),
    )}
    ${safeHtml(existing?.taxable === false ? taxable : taxFields(taxable))}`;
}

const accountIn = (existing: ServiceRow | null, name: string) =>
  name === 'revenue_account_id' ? existing?.revenue_account_id : existing?.expense_account_id;
