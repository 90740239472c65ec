/*
 * Opens the dialog that adds a cash or bank account, or the one that edits it. A new account goes
 * through a held form, because it carries an opening balance and must not be posted twice; an edit
 * is a plain record dialog. Both take the typed details from detailsIn and, after the server's
 * answer, read the accounts again and compare them through isListed. The caller's function is
 * handed on to follow a confirmed save.
 */
import type { Place } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { isOffline } from '../../core/state.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isText } from '../../services/answers/answer-reading.ts';
import { type BankAccount, bankAmount, readBanks } from '../../services/bank-account-contract.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { proposeOpeningDay } from '../../services/forms/opening-day.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';

/** Adds a cash or bank account, or changes what one is called. `changed` follows once the server's list shows it. */
export async function bankModal(
  place: Place,
  existing: BankAccount | undefined,
  changed: () => unknown,
): Promise<void> {
  if (existing) openExisting(place, existing, changed);
  else await openNew(place, changed);
}

/** Posts its opening balance too, so it is sent until somebody knows what became of it, and never as a second one. */
async function openNew(place: Place, changed: () => unknown): Promise<void> {
  const dialog = place.dialog();
  const held = heldRecord('bank-account');
  // The draft is told whether an earlier send is still open, which a stored intent shows. The form
  // has no lines, hence the empty list.
  const draft = await keepForm('trade:bank-account', { isSent: held.intent !== null, lines: () => [] });
  dialog.assertActive();
  openHeldForm(dialog, held, {
    title: 'Add cash or bank account',
    draft,
    fields: html`${nameFields()}${openingFields()}${mainBox()}`,
    ready(form) {
      // Not awaited, so the form can be filled in while the chart loads; proposeCode therefore
      // looks at the field again before it writes.
      void proposeCode(dialog, part(form, '[name="code"]'));
      // A draft from before brings its own date, which a proposal must not replace.
      if (!draft.before) void proposeOpeningDay(part(form, '[name="opening_balance_date"]'));
    },
    preview(form) {
      // The note waits for a whole code: in books kept in USD, EU leaves it hidden and EUR shows
      // it, while usd counts as the same currency because capitals are made first.
      const currency = part<HTMLInputElement>(form, '[name="currency"]').value.trim().toUpperCase();
      part(form, '[data-foreign]').hidden = currency.length < 3 || currency === summaryCurrency();
      return true;
    },
    texts: {
      send: 'Create account',
      retry: 'Retry same account',
      saving: 'Saving…',
      offline: RECONNECT,
      held: NOT_CONFIRMED,
      unconfirmed: UNCONFIRMED,
      unverified: OTHER_DETAILS,
    },
    request(typed) {
      const text = (name: string) => String(typed.get(name) ?? '').trim();
      // Currency and date are read first because bankAmount needs both to read the amount.
      const [currency, opening_balance_date] = [text('currency').toUpperCase(), text('opening_balance_date')];
      const opening_balance = checked('opening_balance', () =>
        bankAmount(typedNumber(text('opening_balance')), currency, opening_balance_date),
      );
      // For another currency, zero passes however it is written, such as 0.00; any digit from 1 to
      // 9 stops the request at this field.
      if (currency !== summaryCurrency() && /[1-9]/.test(opening_balance)) {
        throw new WrongField(
          'opening_balance',
          'Write 0 here. Nothing can be posted to an account in another currency.',
        );
      }
      const opening = { code: text('code'), currency, opening_balance_date, opening_balance };
      return { path: '/bank-accounts', body: { ...detailsIn(typed), ...opening } };
    },
    accepts: (answer) => isText(fieldsOf(answer).id),
    // The code is sent as code but listed as account_code, so it is renamed for the comparison.
    verify: async (answer, { body: { code, ...sent } }) =>
      isListed(await dialog.get('/bank-accounts'), fieldsOf(answer).id, { ...sent, account_code: code }),
    saved: () => ({ notice: 'Account created', after: changed }),
  });
}

/** The first free one behind those of cash and bank: a new owner knows no codes, and whoever does types their own. */
async function proposeCode(place: Place, field: HTMLInputElement): Promise<void> {
  // A chart that can't be loaded becomes an empty one, and then nothing is proposed, since 1020
  // might already be taken.
  const chart = await place.get('/accounts').catch(() => []);
  const taken = Array.isArray(chart) ? chart.map((account) => String(fieldsOf(account).code)) : [];
  // Tries 1020, 1030 and so on up to 1090. With 1020 and 1030 taken it proposes 1040; with all
  // eight taken the field is left to the person.
  const free = Array.from({ length: 8 }, (_, at) => String(1020 + 10 * at)).find((code) => !taken.includes(code));
  if (taken.length > 0 && free && !field.value) field.value = free;
}

function openExisting(place: Place, existing: BankAccount, changed: () => unknown): void {
  const dialog = place.dialog();
  const { id, account_code: code, currency, is_main: isMain } = existing;
  openRecordDialog(dialog, {
    isNew: false,
    title: 'Edit account',
    fields: html`${nameFields(existing)}
      <p><span data-no-i18n>${code} · ${currency}</span>. ${inMarkup('Its currency and the balance with which it began stay as they are.')}</p>
      ${isMain ? safeHtml(html`<p>${inMarkup('This is the primary account.')}</p>`) : mainBox()}`,
    submit: 'Save details',
    bodyOf(typed) {
      if (isOffline()) throw new Error(RECONNECT);
      return detailsIn(typed);
    },
    async save(body) {
      const answer = await dialog.put(`/bank-accounts/${encodeURIComponent(id)}`, body);
      // An answer with another id leaves it unknown whether anything was saved, while a list that
      // differs shows that something else was. The currency joins the comparison though it isn't
      // sent, because an edit must leave it as it was.
      if (fieldsOf(answer).id !== id) throw new Error(UNCONFIRMED);
      if (!isListed(await dialog.get('/bank-accounts'), id, { ...body, currency })) throw new Error(OTHER_DETAILS);
    },
    saved: 'Account updated',
    changed,
  });
}

const RECONNECT = 'Reconnect before saving to the book.';
const NOT_CONFIRMED = 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.';
const UNCONFIRMED = 'It isn’t known whether the account was saved';
const OTHER_DETAILS = 'The server saved something else. Open the account again';

/** The main account stays the main one until another is chosen, so nothing that is sent takes it away. */
function detailsIn(typed: FormData) {
  // Both forms must contain nameFields: a missing field gives null, which String would turn into
  // the word null, and that would pass as a name.
  const name = String(typed.get('name')).trim();
  if (!name) throw new WrongField('name', 'Enter an account name');
  // An unticked box isn't in the form data at all, so is_main is then left out of the body and not
  // sent as 0.
  return { name, institution: String(typed.get('institution')), ...(typed.has('is_main') && { is_main: 1 }) };
}

/** Whether the server lists the account as it was sent. */
function isListed(answer: unknown, id: unknown, sent: Fields): boolean {
  const saved = readBanks(answer).find((bank) => bank.id === id);
  // Compared in one direction: if primary was asked for, it must be listed so; if not, the account
  // may still be the primary one.
  if (!saved || (sent.is_main && !saved.is_main)) return false;
  // Names that weren't sent are skipped, so an edit isn't compared by its code. The others must be
  // equal to the letter.
  return (['name', 'institution', 'currency', 'account_code'] as const).every(
    (name) => !(name in sent) || saved[name] === sent[name],
  );
}

const nameFields = ({ name = '', institution = '' }: Partial<BankAccount> = {}) =>
  safeHtml(html`<label class="f">${inMarkup('Account name *')}
      <input name="name" required maxlength="120" autocomplete="off" dir="auto" value="${name}"></label>
    <label class="f">${inMarkup('Bank / institution (optional)')}
      <input name="institution" maxlength="200" autocomplete="off" dir="auto" value="${institution}"></label>`);

const FOREIGN =
  'These books are kept in {currency}. An account in another currency can be listed, but nothing can be posted to it.';

const openingFields = () =>
  safeHtml(html`<div class="grid2">
      <label class="f">${inMarkup('Number in your books *')}
        <input name="code" required maxlength="20" pattern="[A-Za-z0-9.\\-]+" autocomplete="off" dir="ltr" data-no-voice></label>
      <label class="f">${inMarkup('Currency *')}
        <input name="currency" required maxlength="3" pattern="[A-Za-z]{3}" autocomplete="off" dir="ltr" data-no-voice value="${summaryCurrency() ?? ''}"></label>
      ${balanceFields()}
    </div>
    <p class="hint">${inMarkup('Write what is in this account on that day.')}</p>
    <p class="note" role="status" data-foreign hidden>${inMarkup([FOREIGN, { currency: summaryCurrency() ?? '' }])}</p>`);

const balanceFields = () =>
  safeHtml(html`<label class="f">${inMarkup('Opening date *')}
        <input type="date" name="opening_balance_date" required value="${fiscalToday()}"></label>
      <label class="f">${inMarkup('Opening balance *')}
        <input name="opening_balance" required inputmode="decimal" autocomplete="off" dir="ltr" data-no-voice value="0"></label>`);

/**
 * The box has no value of its own, so detailsIn looks only at whether its name is among the form
 * data.
 */
const mainBox = () =>
  safeHtml(
    html`<label class="check"><input type="checkbox" name="is_main">${inMarkup('Set as primary account')}</label>`,
  );
