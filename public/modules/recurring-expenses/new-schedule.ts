/*
 * Runs the form that plans a new recurring expense. newSchedule loads the choices the person may
 * use, fieldsFor draws them, and followSettlement keeps the paying account and the supplier in
 * step with the chosen settlement. On sending, body turns the typed fields into a ScheduleBody,
 * which describe puts into words and isSavedAs later compares with what the server stored. The
 * lists loaded at the start serve all of these steps, so ids picked in the form can be turned back
 * into codes and names without asking again.
 */
import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { type Choice, choicesOf, recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import { namesIn, operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Dialog, Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isList, minorOf, sameJson } from '../../services/answers/answer-reading.ts';
import { unlessOff } from '../../services/api/unless-off.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';
import { taxFields } from '../../services/taxes/asks-for-tax.ts';
import { FREQUENCIES } from '../../shared/recurrence.ts';
import { matchAccount } from '../expenses/expense-form.ts';
import { CATEGORY_NAMES, SETTLEMENTS, settlementOf } from '../expenses/expense-kinds.ts';
import { followTax, rateOptions } from '../expenses/expense-tax.ts';
import { readExpenseSchedule } from './schedule-row.ts';

/**
 * The request as it is sent. Amounts are text in the form moneyString gives, and the optional
 * fields are left out rather than sent empty.
 */
type ScheduleBody = {
  readonly title: string;
  readonly frequency: string;
  readonly start_date: string;
  readonly end_date?: string;
  readonly terms: {
    readonly account_code: string;
    readonly category: string;
    readonly amount: string;
    readonly tax_amount: string;
    readonly tax_code: string;
    readonly payment_method: string;
    readonly cash_account_id?: string;
    readonly party_id?: string;
    readonly notes: string;
  };
};

/** Writes down what is spent again and again. It posts nothing. */
export async function newSchedule(page: Page, may: Permits, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // The lists load together. Without permission, sources become an empty list but suppliers become
  // undefined, and the difference matters: undefined removes the supplier field and the owed
  // settlement from the form. A failed load of accounts stops everything, while failed tax rates
  // count as none.
  const [accounts, sources, suppliers, taxes] = await Promise.all([
    choicesOf(dialog, 'accounts'),
    may('payment.create') ? choicesOf(dialog, 'sources') : [],
    may('supplier.view') ? unlessOff(choicesOf(dialog, 'suppliers')) : undefined,
    // Without them the tax is typed.
    dialog.get('/tax/rates').catch(() => []),
  ]);
  // The active flag may be a boolean or a number, so both false and 0 exclude an account. One
  // without the flag is kept.
  const heads = accounts.filter(({ type, active }) => type === 'Expense' && active !== false && active !== 0);
  if (heads.length === 0) throw new Error('Add an expense account first.');
  // With neither a paying account nor suppliers, fieldsFor would have no settlement to offer, so
  // this stops before a form is drawn.
  if (sources.length === 0 && !suppliers) {
    throw new Error('You need a cash account or a supplier for this.');
  }
  const currency = summaryCurrency() ?? '';
  // An answer that isn't a list is treated as no rates.
  const rates = (isList(taxes) ? taxes : []) as Rows<TaxRateRow>;

  // The key is fixed because the schedule has no id yet, so one unfinished new schedule is held at
  // a time.
  return reviewedOperationForm<ScheduleBody>(dialog, {
    title: 'New recurring expense',
    key: 'expense-schedule:new',
    path: '/expense-schedules',
    fields: fieldsFor(heads, sources, rates, suppliers),
    note: html`<p class="note">${inMarkup('This only plans the expense. Each time it is due, you look at it and save it. Zarlen sends no money itself.')}</p>`,
    ready(form) {
      // The listener answers later changes. The direct call after it is needed because drawing the
      // form fires no change event, and the first settlement must already have its accounts filled
      // in.
      part(form, '[name="payment_method"]').addEventListener('change', () => followSettlement(form, sources));
      followSettlement(form, sources);
      followTax(form, rates, currency, 'start_date');
      matchAccount(form, heads);
    },
    // Builds the request from the typed fields. An error that belongs to one field is raised under
    // that field's name, so the form can point at it.
    body(typed) {
      // A field that isn't there reads as empty text, for example party_id when no supplier field
      // was drawn.
      const text = (name: string) => String(typed.get(name) ?? '').trim();
      const [start_date, end_date, source, party] = ['start_date', 'end_date', 'cash_account_id', 'party_id'].map(text);
      // Date inputs give year, month and day in that order, so comparing the text compares the
      // days. An end on the start day passes, and an empty end means the schedule has none.
      if (end_date && end_date < String(start_date)) {
        throw new WrongField('end_date', "The end can't be before the start.");
      }
      // Spreading an empty string adds no keys, which is how blank optional fields stay out of the
      // request. The amount must be above zero, while the tax may be zero, as the form's starting
      // value is. A blank tax code becomes STD.
      return {
        title: text('title'),
        frequency: text('frequency'),
        start_date: String(start_date),
        ...(end_date && { end_date }),
        terms: {
          account_code: codeIn(heads, text('account_id')),
          category: text('category'),
          amount: checked('amount', () => moneyString(text('amount'), { currency, positive: true })),
          tax_amount: checked('tax_amount', () => moneyString(text('tax_amount'), { currency })),
          tax_code: text('tax_code') || 'STD',
          payment_method: text('payment_method'),
          ...(source && { cash_account_id: source }),
          ...(party && { party_id: party }),
          notes: text('notes'),
        },
      };
    },
    // Takes its values from the request body, not from the fields on screen, so it describes
    // exactly what is sent. The source is the paying account's name if there is one, otherwise the
    // supplier's.
    describe: ({ title, frequency, start_date, end_date, terms }) => [
      `${title} · ${say(frequency)} · ${fmt.date(start_date)} – ${end_date ? fmt.date(end_date) : say('No end date')}`,
      [
        '{currency} {net} net + {tax} tax ({code}) · account {account} · {settlement} · {source}',
        {
          currency,
          net: terms.amount,
          tax: terms.tax_amount,
          code: terms.tax_code,
          account: terms.account_code,
          settlement: say(settlementOf(terms.payment_method)),
          source: terms.cash_account_id
            ? namesIn(sources)(terms.cash_account_id)
            : namesIn(suppliers ?? [])(terms.party_id),
        },
      ],
      terms.notes,
      'This only plans it. Each time it is due, you confirm it.',
    ],
    // Compares against the body that was sent, using the id the server gave the new schedule.
    verify: (answer, { body }) => isSavedAs(dialog, String(fieldsOf(answer).id), body),
    unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
    unverified: 'The server saved something else. Open the schedule again.',
    saved,
  });
}

/**
 * The field holds an account id, but the request wants its code. The list must be the one the
 * field was drawn from: an id not found in it would yield the text "undefined".
 */
const codeIn = (accounts: readonly Choice[], id: string) => String(accounts.find((one) => one.id === id)?.code);

/**
 * Builds the fields as one piece of markup. Their names are the contract with body and
 * followSettlement, which look them up by those names.
 */
function fieldsFor(
  heads: readonly Choice[],
  sources: readonly Choice[],
  rates: Rows<TaxRateRow>,
  suppliers?: readonly Choice[],
): string {
  // Offers a settlement just when it can be completed: "ap" needs a supplier list, any other key
  // needs at least one source with that method. With no sources but a supplier list, "ap" is the
  // one left.
  const methods = SETTLEMENTS.filter(([key]) =>
    key === 'ap' ? suppliers : sources.some(({ method }) => method === key),
  );
  const fields = [
    operationField('Title', html`<input name="title" required maxlength="200" dir="auto" autocomplete="off">`),
    operationField('Frequency', html`<select name="frequency">${wordOptions(FREQUENCIES, 'Monthly')}</select>`),
    operationField('Start date', html`<input type="date" name="start_date" required value="${fiscalToday()}">`),
    operationField('End date', html`<input type="date" name="end_date">`),
    recordChoice('account_id', 'Expense account', heads, {
      none: 'Choose an account',
      isRequired: true,
      textOf: (one) => accountChoice(one, heads),
    }),
    operationField('Category', html`<select name="category">${wordOptions(CATEGORY_NAMES, 'rent')}</select>`),
    operationField('Amount without tax', html`<input name="amount" required inputmode="decimal" autocomplete="off">`),
    taxFields(
      operationField(
        'Tax amount',
        html`<input name="tax_amount" required inputmode="decimal" value="0" autocomplete="off">`,
      ) +
        operationField(
          'Tax code',
          html`<select name="tax_code">${safeHtml(rateOptions(rates, fiscalToday()))}</select>`,
        ),
    ),
    operationField('Settlement', html`<select name="payment_method">${wordOptions(methods)}</select>`),
    html`<div data-source>${safeHtml(recordChoice('cash_account_id', 'Paid from', sources, { none: 'Choose the account', textOf: (one) => accountChoice(one, sources) }))}</div>`,
    suppliers ? recordChoice('party_id', 'Supplier', suppliers, { none: 'Choose supplier' }) : '',
  ].join('');
  // Shown to the person as the description, but sent as notes.
  const notes = html`<textarea name="notes" rows="2" required maxlength="2000" dir="auto"></textarea>`;
  return html`<div class="grid2">${safeHtml(fields)}</div>${safeHtml(operationField('Description', notes))}`;
}

/** Money comes from an account of the chosen kind; what is owed comes from none yet, and is owed to somebody. */
function followSettlement(form: HTMLFormElement, sources: readonly Choice[]): void {
  // Runs once when the form is ready and again on each change of settlement. It refills the
  // account list, then decides which of account and supplier is required.
  const { value: method } = part<HTMLSelectElement>(form, '[name="payment_method"]');
  const isOwed = method === 'ap';
  const host = part(form, '[data-source]');
  const source = part<HTMLSelectElement>(host, 'select');
  const offered = sources.filter((one) => one.method === method);
  // Keeps the earlier choice if it is still offered. Otherwise a single account is picked at once,
  // and with none or several the field goes back to blank. This has to read the value before the
  // options are replaced, because replacing them loses the selection.
  const kept = offered.find(({ id }) => id === source.value) ?? (offered.length === 1 ? offered[0] : undefined);
  const options = offered.map((account) => new Option(accountChoice(account, sources), account.id));
  source.replaceChildren(new Option(say('Choose the account'), ''), ...options);
  // Set after the new options are in place, since a select can't take a value it has no option
  // for.
  source.value = kept?.id ?? '';
  // Hiding alone wouldn't do: a hidden field that is still required would block sending, and one
  // that is still enabled would submit its value. So an owed expense also disables the field and
  // lifts the requirement.
  host.hidden = isOwed;
  source.disabled = isOwed;
  source.required = !isOwed;
  // The field may be absent, so a plain query is used and null is passed over. With a paid
  // settlement the supplier stays available but optional.
  const supplier = form.querySelector<HTMLSelectElement>('[name="party_id"]');
  if (supplier) supplier.required = isOwed;
}

/** Reads the schedule again. Amounts are the same however they are written. */
async function isSavedAs(dialog: Dialog, id: string, sent: ScheduleBody): Promise<boolean> {
  const { title, frequency, start_date, end_date, currency, terms } = readExpenseSchedule(
    await dialog.get(`/expense-schedules/${id}`),
  );
  // Amounts are compared in minor units, so "5" and "5.00" agree in a currency with two decimals.
  // Both sides use the saved schedule's currency because the request carries none. The other terms
  // are compared as they stand.
  const inMinor = ({ amount, tax_amount, ...others }: ScheduleBody['terms'] | typeof terms) => ({
    ...others,
    net: String(minorOf(amount, currency, undefined)),
    tax: String(minorOf(tax_amount, currency, undefined)),
  });
  // A missing end date and a null one both become null here, so they count as equal.
  const dates = [start_date, end_date ?? null];
  return (
    sameJson([title, frequency, ...dates], [sent.title, sent.frequency, sent.start_date, sent.end_date ?? null]) &&
    sameJson(inMinor(terms), inMinor(sent.terms))
  );
}
