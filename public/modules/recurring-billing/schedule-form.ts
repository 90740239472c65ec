/*
 * Opens the dialog in which a person writes down a recurring schedule of invoices or bills, and
 * saves it once they have confirmed a summary. The choices and tax rates are loaded first; then
 * `openHeldForm` gets a set of callbacks that share `lines` and `tax`. `ready` creates the line
 * editor, so it has to run before the callbacks that read the lines. `request` checks the input
 * and builds the terms, `question` sums them up, and `verify` compares them with what the server
 * kept.
 */
import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { choicesOf, offered, recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Place } from '../../components/page.ts';
import { element } from '../../core/element.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { fmt, html, isAway, safeHtml } from '../../core.ts';
import { fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import {
  confirmRecurringTerms,
  type RecurringBody,
  type RecurringLine,
  recurringDetail,
  recurringLine,
} from '../../services/recurring-billing-values.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { DAYS_TO_PAY } from '../../shared/days-to-pay.ts';
import { PRICE_MODES } from '../trade/trade-line.ts';
import { comesTo, type KindNames, RECURRENCES, recurrenceWord, usualTax } from './kinds.ts';

interface ScheduleRequest extends ReviewedRequest {
  /**
   * Kept beside the body, because the question, the comparison after saving and the refilling of
   * the lines all read it.
   */
  readonly terms: RecurringBody;
  /** Whom the person chose, by name. */
  readonly party: string;
}

/**
 * Quantities, prices and percentages are text, as typed. The empty description, account and price
 * are there to be filled in: the column checks refuse the first two as they stand. `tax` brings
 * both the rate and the price mode.
 */
const blankLine = (tax: ReturnType<typeof usualTax>): RecurringLine => ({
  description: '',
  account_id: '',
  quantity: '1',
  unit_price: '',
  ...tax,
  discount_percent: '0',
});

/** Writes a schedule down. No draft is made by that. */
export async function openScheduleForm(place: Place, names: KindNames, saved: () => unknown): Promise<void> {
  if (await isAway()) return;
  const dialog = place.dialog();
  // Accounts and parties are needed, so a failure of either ends the opening. A failure to read
  // the tax rates does not: an empty list takes their place and the form still opens.
  const [all, parties, rates] = await Promise.all([
    choicesOf(dialog, 'accounts'),
    choicesOf(dialog, names.parties),
    dialog.get('/tax/rates').catch(() => []),
  ]);
  // Whoever overlooks the tax would send invoices without it, month after month.
  const taxOn = (day: string) => usualTax(names, (isList(rates) ? rates : []) as Rows<TaxRateRow>, day);
  // The usual tax for the start date now chosen. New lines begin with it, and the change of date
  // below needs it to tell which lines still carry the old rate.
  let tax = taxOn(fiscalToday());
  // Makes a new object each time, because `typedTaxes` tells lines apart by identity; a shared
  // blank line would mark them all at once.
  const newLine = () => blankLine(tax);
  // The flag may come as a boolean or as 0 and 1. An account without it counts as active.
  const accounts = all.filter(({ type, active }) => type === names.accounts && active !== false && active !== 0);
  if (accounts.length === 0) throw new Error('Add an account for this first.');
  const currency = summaryCurrency() ?? '';
  const heads = offered(accounts, { textOf: accountTitle });
  // Invoices and bills are held apart, so an unfinished attempt at one does not show up in the
  // form of the other.
  const held = heldRecord<ScheduleRequest>(`recurring:create:${names.kind}`);
  let lines: LineEditor<RecurringLine>;
  const draft = await keepForm<RecurringLine>('recurring-schedule-form', {
    of: names.path,
    isSent: held.intent !== null,
    // A function, not a value: `lines` is still unassigned here and gets its editor only in
    // `ready`.
    lines: () => lines.all(),
  });
  /** Lines whose rate somebody typed: it stays, whatever day is chosen. */
  const typedTaxes = new WeakSet<RecurringLine>();

  openHeldForm<ScheduleRequest>(dialog, held, {
    title: 'New schedule',
    draft,
    fields: html`<div class="grid2">
        <label class="f">${inMarkup('Number template')}<input name="template" required maxlength="100" dir="ltr"
          autocomplete="off" placeholder="MAINT-{date}-{count}"></label>
        ${safeHtml(recordChoice('party_id', names.party, parties, { none: 'Choose a party', isRequired: true }))}
        <label class="f">${inMarkup('Frequency')}<select name="recurrence_type">${wordOptions(RECURRENCES, 'monthly')}</select></label>
        <label class="f">${inMarkup('Start date')}<input type="date" name="start_date" required value="${fiscalToday()}"></label>
        <label class="f">${inMarkup('End date')}<input type="date" name="end_date"></label>
        <label class="f">${inMarkup('Due after days')}<input type="number" name="due_days_offset" required min="0" max="365" step="1" value="${DAYS_TO_PAY}"></label>
      </div>
      <label class="f">${inMarkup('Notes')}<textarea name="notes" rows="2" maxlength="1000" dir="auto"></textarea></label>
      <p class="muted">${inMarkup(['{currency} · Include {count} in document numbers to avoid duplicates.', { currency, count: '{count}' }])}</p>
      <div data-lines></div>
      <p data-total></p>
      <button type="button" class="btn" data-add>${inMarkup('Add line')}</button>`,
    texts: {
      send: 'Review schedule',
      retry: 'Retry same schedule',
      saving: 'Saving schedule…',
      offline: 'Reconnect before saving this schedule.',
      unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      unverified: 'This schedule can’t be shown. Open it again.',
    },
    ready(form) {
      const host = element('div', {});
      part(form, '[data-lines]').replaceChildren(host);
      // The lines of an attempt already held come first, then those of a kept draft, and only then
      // one blank line. A held attempt has to show what it would send again.
      lines = lineEditor<RecurringLine>(host, {
        columns: columnsFor(heads, currency),
        lines: held.intent?.terms.items ?? draft.before?.lines ?? [newLine()],
        name: 'Schedule line {number}',
        remove: 'Remove line',
        least: 1,
        // Marks the line as soon as either tax field is entered, even if the value equals the
        // usual one, so that a later change of date leaves it alone.
        entered(line, field) {
          if (field === 'tax_percent' || field === 'price_mode') typedTaxes.add(line);
        },
      });
      part(form, '[data-add]').addEventListener('click', () => lines.add(newLine()));
      const first = part<HTMLInputElement>(form, '[name="start_date"]');
      first.addEventListener('change', () => {
        const next = taxOn(first.value);
        // If the old rate is '15' and the new day has '5', an untouched line at '15' goes to '5'
        // and takes the new price mode too. A line whose tax was typed stays, and so does one with
        // another rate. The lines are changed in place, which keeps their identity for
        // `typedTaxes`; `refresh` then shows the new values.
        for (const line of lines.all()) {
          if (line.tax_percent === tax.tax_percent && !typedTaxes.has(line)) Object.assign(line, next);
        }
        // Moved on only after the loop, which compares with the old rate. Set earlier, it would
        // make the lines to be changed look as if they differed.
        tax = next;
        lines.refresh();
      });
    },
    // Returns true even when no total can be shown; unfinished input is caught in `request`
    // instead.
    preview(form) {
      const day = part<HTMLInputElement>(form, '[name="start_date"]').value;
      tell(part(form, '[data-total]'), totalOf(lines.all(), currency, day));
      return true;
    },
    request(fields) {
      const text = (name: string) => String(fields.get(name) ?? '').trim();
      const [start_date, end_date, party_id] = [text('start_date'), text('end_date'), text('party_id')];
      if (!text('template')) throw new WrongField('template', 'Enter a number template.');
      // Date inputs give year, month and day in fixed width, so comparing the text compares the
      // days. An end on the day of the start is accepted, and an empty end means that there is
      // none.
      if (end_date && end_date < start_date) throw new WrongField('end_date', "The end can't be before the start.");
      lines.check();
      // The template goes under the name that the kind asks for, such as `bill_number_template`
      // for bills. Spreading an empty `end_date` adds nothing, so the field is absent rather than
      // blank.
      const terms: RecurringBody = {
        [names.template]: text('template'),
        party_id,
        recurrence_type: text('recurrence_type'),
        start_date,
        ...(end_date && { end_date }),
        due_days_offset: Number(text('due_days_offset')),
        currency,
        notes: text('notes'),
        items: lines.all().map((line) => recurringLine({ ...line }, currency)),
      };
      // The name is only for the summary; the server is sent the id.
      const party = parties.find(({ id }) => id === party_id)?.name ?? '';
      return { path: names.path, body: { ...terms }, terms, party, key: newRequestId() };
    },
    question: ({ terms, party }) => ({
      title: 'Save recurring schedule?',
      message: summaryOf(terms, party, names, (id) => accounts.find((one) => one.id === id)?.name ?? ''),
      confirmText: 'Save schedule',
    }),
    accepts: (answer) => isDocumentId(fieldsOf(answer).id),
    // An id in the answer does not show what was stored. The schedule is therefore read again
    // under that id and compared with the terms that were sent.
    async verify(answer, { terms }) {
      const id = String(fieldsOf(answer).id);
      const kept = await dialog.get(`${names.path}/${encodeURIComponent(id)}/review`);
      return Boolean(confirmRecurringTerms(recurringDetail(kept, names.kind, id), terms, names.kind));
    },
    saved: () => ({ notice: 'Schedule saved.', after: saved }),
  });
}

/**
 * The columns of the line editor. A `check` refuses a line by throwing; for quantity and unit
 * price the parser itself serves as the check, and its result is not needed here.
 */
const columnsFor = (heads: ReturnType<typeof offered>, currency: string) =>
  [
    {
      label: 'Description',
      field: 'description',
      isText: true,
      check({ description }: RecurringLine) {
        if (!description.trim()) throw new Error('Choose an account and describe each line.');
      },
    },
    {
      label: 'Account',
      field: 'account_id',
      // The empty value comes first so that a blank line, whose `account_id` is '', shows the
      // prompt. The check below refuses it if it is left so.
      choices: () => [['', say('Choose an account')] as const, ...heads],
      check({ account_id }: RecurringLine) {
        if (!account_id) throw new Error('Choose an account and describe each line.');
      },
    },
    { label: 'Quantity', field: 'quantity', check: ({ quantity }: RecurringLine) => saleQuantity(quantity) },
    {
      label: 'Unit price',
      field: 'unit_price',
      check: ({ unit_price }: RecurringLine) => moneyString(unit_price, { currency }),
    },
    { label: 'Tax %', field: 'tax_percent', isTax: true },
    {
      label: 'Price includes tax',
      field: 'price_mode',
      choices: () => PRICE_MODES.map(([mode, text]) => [mode, say(text)] as const),
      isTax: true,
    },
    { label: 'Discount %', field: 'discount_percent' },
  ] as const;

/** Nothing while the lines are unfinished. */
function totalOf(lines: readonly RecurringLine[], currency: string, day: string): Phrase {
  // The preview works on half-typed lines, and a price that cannot be read would throw. Only the
  // preview is this lenient: `summaryOf` calls `comesTo` directly, so an error there is not
  // hidden.
  try {
    return comesTo(lines, currency, day);
  } catch {
    return '';
  }
}

/** What is about to be saved, line by line. */
function summaryOf(terms: RecurringBody, party: string, names: KindNames, accountOf: (id: string) => string): string {
  const items = terms.items.map((line) =>
    [
      line.description,
      `${line.quantity} × ${fmt.money(line.unit_price, terms.currency)}`,
      accountOf(line.account_id),
      say(['{percent}% tax', { percent: line.tax_percent }]),
      say(['{percent}% discount', { percent: line.discount_percent }]),
    ].join(' · '),
  );
  // `names.template` picks the one template field that `request` filled in for this kind.
  const head = [
    String(terms[names.template]),
    party,
    terms.currency,
    say(recurrenceWord(terms.recurrence_type)),
    fmt.date(terms.start_date),
  ];
  // Priced for the start date, as in the preview, so that the question names the total of the same
  // day.
  const total = say(comesTo(terms.items, terms.currency, terms.start_date));
  // One fact to a line: the head, the end date or a note that there is none, then each item, and
  // the total last.
  return [...head, terms.end_date ? fmt.date(terms.end_date) : say('No end date'), ...items, total].join('\n');
}
