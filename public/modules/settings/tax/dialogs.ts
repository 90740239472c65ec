/*
 * Two dialogs that post a tax code and a tax rate, each built on openRecordDialog. Both read the
 * existing codes before the form opens: one to turn away a duplicate, the other to fill its list
 * of choices. What is typed goes through bodyOf into a body, save posts that body, and the
 * caller's callback is handed on as `changed`. The rate dialog also reads the server's answer, to
 * word its own toast and to give the caller the rate that was saved.
 */
import type { Page } from '../../../components/page.ts';
import { openRecordDialog } from '../../../components/record-dialog.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import { html, safeHtml } from '../../../core.ts';
import { browserPlatform } from '../../../platform/browser-platform.ts';
import { fieldsOf } from '../../../services/answers/answer-reading.ts';
import { readTaxCodes, readTaxRates } from '../../../services/answers/tax-settings-contract.ts';
import { fiscalToday } from '../../../services/fiscal-date.ts';

/**
 * The keys become the values that are posted, the labels only what is read. The joined options
 * pass through safeHtml so that the form's template takes them as markup and not as text.
 */
const options = (choices: Readonly<Record<string, string>>) =>
  safeHtml(
    Object.entries(choices)
      .map(([value, label]) => html`<option value="${value}">${say(label)}</option>`)
      .join(''),
  );

const TYPES = {
  sales: 'Sales — tax you charge customers',
  purchase: 'Purchase — tax you can reclaim',
  withholding: 'Withholding',
  other: 'Other',
};

const MODES = {
  exclusive: 'Exclusive — added on top of the price',
  inclusive: 'Inclusive — already inside the price',
};

/**
 * FormData gives null for a field that isn't in the form; here that becomes '', so callers get a
 * trimmed string either way.
 */
const textOf = (typed: FormData, name: string) => String(typed.get(name) ?? '').trim();

/** A tax that the business charges or pays. Without a rate nothing comes of it. */
export async function openCodeDialog(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // Read once, as the dialog opens; bodyOf compares with this list and doesn't ask the server
  // again.
  const known = readTaxCodes(await dialog.get('/tax/codes'));
  openRecordDialog(dialog, {
    isNew: true,
    title: 'Add Tax Code',
    fields: html`
      <label class="f">${inMarkup('Code')}<input name="code" required maxlength="20" autocapitalize="characters" placeholder="${say('e.g. STD, GST, VAT')}"></label>
      <label class="f">${inMarkup('Name')}<input name="name" maxlength="200" dir="auto" placeholder="${say('e.g. Standard sales tax')}"></label>
      <label class="f">${inMarkup('Type')}<select name="tax_type">${options(TYPES)}</select></label>
      <p class="muted">${inMarkup('Adding a code changes nothing on its own. Invoices are only checked once the code has a rate.')}</p>`,
    submit: 'Save Tax Code',
    bodyOf(typed) {
      // The attribute autocapitalize is only a hint to on-screen keyboards, so the case is settled
      // here: 'gst ' is compared and sent as 'GST'.
      const code = textOf(typed, 'code').toUpperCase();
      // The server would change the one that is there, with the accounts in which its tax is kept.
      if (known.some((other) => other.code === code)) throw new Error('There is a tax code of this name already.');
      return { code, name: textOf(typed, 'name'), tax_type: textOf(typed, 'tax_type') };
    },
    save: (body) => dialog.post('/tax/codes', body),
    saved: 'Tax code saved',
    changed: saved,
  });
}

/** A rate as the server has saved it. */
export interface SavedRate {
  readonly id: string;
  readonly code: string;
  readonly from: string;
  /** Nothing can be taxed by it before somebody has recorded what it was checked against. */
  readonly waits: boolean;
}

/**
 * The answer is read twice: readTaxRates checks it as a list of one, and fieldsOf picks out the
 * id. If either gives nothing usable the result is undefined, though the rate has been posted by
 * then.
 */
function readSavedRate(answer: unknown): SavedRate | undefined {
  const [rate] = readTaxRates([answer]);
  const { id } = fieldsOf(answer);
  if (!rate || typeof id !== 'string') return undefined;
  const { tax_code: code, valid_from: from, review_required, review_state } = rate;
  // Takes an explicit true: with review_required true and no review_state the rate waits, with
  // review_required absent it doesn't.
  return { id, code, from, waits: review_required === true && review_state !== 'recorded' };
}

/** A rate that was there already, or ends where the next one begins, is no news that people expect. */
function sayWhatHolds(answer: unknown): Phrase {
  // Two facts give four sentences: whether valid_to is a string, and whether `replayed` is set. A
  // null or absent valid_to counts as open-ended.
  const { valid_to: until, replayed } = fieldsOf(answer);
  if (typeof until === 'string') {
    return replayed
      ? ['Nothing has changed: this rate was there already, and holds until {until}.', { until }]
      : ['Tax rate saved. It holds until {until}.', { until }];
  }
  return replayed
    ? 'Nothing has changed: this rate was there already.'
    : 'Tax rate saved — invoices for this code are now checked';
}

/** What a tax comes to from a day on. */
export async function openRateDialog(page: Page, changed: (rate?: SavedRate) => unknown): Promise<void> {
  const dialog = page.dialog();
  // Written by save and read by `changed` below. It stays undefined until a post has succeeded,
  // and also when the answer can't be read as a rate.
  let saved: SavedRate | undefined;
  const codes = readTaxCodes(await dialog.get('/tax/codes'));
  // Stops before the form is built, since its required list would have nothing to choose from.
  if (codes.length === 0) throw new Error('Add a tax code first — a rate belongs to one');
  // Codes and names are the business's own words, so they don't go through say as the labels in
  // options do.
  const choices = codes.map(({ code, name }) => html`<option value="${code}">${code} — ${name}</option>`).join('');
  const today = fiscalToday(browserPlatform().clock.now());
  openRecordDialog(dialog, {
    isNew: true,
    title: 'Add Tax Rate',
    fields: html`
      <label class="f">${inMarkup('Tax code')}<select name="tax_code" required data-no-i18n>${safeHtml(choices)}</select></label>
      <label class="f">${inMarkup('Rate (%)')}<input name="rate_percent" type="number" inputmode="decimal" required min="0" max="100" step="0.0001" placeholder="17"></label>
      <label class="f">${inMarkup('In force from')}<input name="valid_from" type="date" required value="${today}"></label>
      <label class="f">${inMarkup('Until (leave blank for open-ended)')}<input name="valid_to" type="date">
        <small class="hint">${inMarkup('After this day no rate holds until you add the next one.')}</small></label>
      <label class="f">${inMarkup('Applied')}<select name="mode">${options(MODES)}</select></label>
      <p class="muted">${inMarkup('From then on an invoice with another rate isn’t saved.')}</p>`,
    submit: 'Save Rate',
    bodyOf(typed) {
      const valid_to = textOf(typed, 'valid_to');
      // The rate is sent as the text that was typed, so 17.5 isn't turned into a floating-point
      // number on the way. An empty end date is left out of the body altogether, because spreading
      // '' adds no key.
      return {
        tax_code: textOf(typed, 'tax_code'),
        rate_percent: textOf(typed, 'rate_percent'),
        valid_from: textOf(typed, 'valid_from'),
        mode: textOf(typed, 'mode'),
        ...(valid_to && { valid_to }),
      };
    },
    // No fixed `saved` sentence is given to this dialog, unlike the one for codes: what to say
    // depends on the answer.
    async save(body) {
      const answer = await dialog.post('/tax/rates', body);
      saved = readSavedRate(answer);
      dialog.toast(sayWhatHolds(answer));
    },
    // Wrapped in a function so that `saved` is read when the callback runs, not while the dialog
    // is being built, when it is still undefined.
    changed: () => changed(saved),
  });
}
