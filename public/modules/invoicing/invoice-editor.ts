/*
 * Opens one invoice: as a form while it is a draft this person may change, otherwise as a posted
 * document to look at. The saved invoice or the draft of an instruction fills the form, `termsOf`
 * turns the form back into a body, and `openHeldForm` sends it. A request whose outcome is unknown
 * is held with its lines, total and transport, so the same request can be repeated. `isSaved` then
 * compares the server's draft with what was sent, to tell whether it arrived. The inner functions
 * share `form`, `lines` and `day`, which `ready` has to set before the others use them.
 */
import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { actionButton, serveActions } from '../../components/actions.ts';
import { type Choice, choicesOf, offered, recordChoice } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Dialog, Place } from '../../components/page.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { element } from '../../core/element.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml, ui } from '../../core.ts';
import { fieldsOf, isList, sameJson } from '../../services/answers/answer-reading.ts';
import { totalOf } from '../../services/answers/trade-document-reading.ts';
import { unlessWithheld } from '../../services/api/unless-off.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { summaryCurrency, writtenDay } from '../../services/financial-summary.ts';
import {
  type InvoiceBody,
  type InvoiceDetail,
  invoiceDraftBody,
  invoiceMoneyInput,
  readInvoiceDetail,
} from '../../services/invoice-values.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { SERVICE_TAX_CODE } from '../../services/tax-review-policy.ts';
import { DAYS_TO_PAY } from '../../shared/days-to-pay.ts';
import type { Transport } from '../../shared/http-client.ts';
import { pageMoney } from '../../shared/money.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { proposeDueDate } from '../trade/due-date.ts';
import { openPostedDocument } from '../trade/posted-view.ts';
import { followSavedDraft } from '../trade/saved-draft.ts';
import { followDay, MOST_LINES, type Pricing, priceLines, type TradeLine, taxPercentOn } from '../trade/trade-line.ts';
import { heldAs, INVOICE, isBlocked, needUnblocked, stateBadge } from './invoice-kind.ts';
import { blankLine, instructedLine, invoiceColumns, invoiceItem, savedLines } from './invoice-line.ts';

/** A draft as it is about to be saved. */
interface InvoiceRequest extends ReviewedRequest {
  /**
   * What `isSaved` compares with the server's draft, next to the total.
   */
  readonly terms: InvoiceBody;
  /**
   * Kept beside the terms because the line editor needs its own lines to show a held request
   * again.
   */
  readonly lines: readonly TradeLine[];
  /** What the person saw that it comes to, in minor units. */
  readonly total: bigint;
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

/**
 * With both given, the saved invoice goes first: its lines, terms and id are used.
 */
export interface InvoiceStart {
  /** The saved invoice. Without one, the draft of an instruction is written. */
  readonly invoice?: InvoiceDetail | undefined;
  readonly instruction?: CommandDraft | undefined;
}

export const readInvoice = async ({ get }: Pick<Place, 'get'>, id: string): Promise<InvoiceDetail> =>
  readInvoiceDetail(await get(`/invoices/${encodeURIComponent(id)}`), id);

/** Changes a draft, and only shows an invoice that is posted, or that this person may not change. `saved` follows, with the id of a new draft. */
export async function invoiceModal(
  place: Place,
  { invoice, instruction }: InvoiceStart,
  saved: (id?: string) => unknown,
): Promise<void> {
  // Comes before the lists and the held record are touched, as showing an invoice needs neither.
  if (invoice && (invoice.status !== 'draft' || !mayChange())) return openPosted(place, invoice, saved);
  if (invoice) needUnblocked('edit', invoice.id);

  // Each review has its own key. Two instructions therefore don't find each other's held draft,
  // though neither has an invoice id yet.
  const review = instruction?.command_review_id;
  // The draft of an instruction is found again by it, as long as nobody knows whether it was saved.
  const held = heldRecord<InvoiceRequest>(heldAs('edit', invoice?.id ?? `review:${review}`));
  // A held request keeps the transport it was made with, even where that is undefined. Otherwise
  // an instruction gets one bound to its review, and a plain edit gets undefined, which leaves the
  // choice to the place's own default.
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(review, { operation: 'invoice.create' });
  const own = place.dialog(calls);
  const currency = invoice?.currency ?? summaryCurrency() ?? '';
  const lists = await readLists(own, invoice);
  // The dialog may have been closed while the lists were read; nothing below may run then.
  own.assertActive();

  // Keeps track of which saved draft the form builds on. `request` asks it for the base and its
  // revision, and "review-saved" lets it compare the form with the server.
  const draft = followSavedDraft<InvoiceDetail, InvoiceRequest>(own, held, {
    noun: 'invoice',
    opened: invoice,
    read: (id) => readInvoice(own, id),
    isSavedAs: isSaved,
    heads: lists.heads,
    texts: { stale: STALE, posted: POSTED, missing: MISSING },
  });
  const { dialog } = draft;
  // Set in `ready`. The functions below close over these variables, so they can be defined earlier
  // but not called earlier.
  let form: HTMLFormElement;
  let lines: LineEditor<TradeLine>;
  let day = '';
  let opensSaved = false;
  // Ties an unreadable date to its field, so that the error can be shown there.
  const dayIn = (name: string) => checked(name, () => dayOf(part<HTMLInputElement>(form, `[name="${name}"]`).value));
  // A function and not a value, because the issue date can change between two calls.
  const pricing = (): Pricing => ({ currency, day: dayIn('issue_date'), money: invoiceMoneyInput });
  // True when a rate for the service code is known on `day`, or when a line already uses the code.
  // The second part keeps the tax visible on lines that have it, even on a day without a rate.
  const taxesServices = (all: readonly TradeLine[]) =>
    taxPercentOn(lists.rates, SERVICE_TAX_CODE, day) !== undefined ||
    all.some(({ tax_code }) => tax_code === SERVICE_TAX_CODE);

  // The columns are settled when the editor is made. Another set of columns therefore takes a new
  // editor in a new host, with the lines carried over.
  function showLines(first: readonly TradeLine[]): void {
    const host = element('div', {});
    part(form, '[data-lines]').replaceChildren(host);
    lines = lineEditor<TradeLine>(host, {
      columns: invoiceColumns({
        pricing,
        accounts: lists.accounts,
        taxesServices: taxesServices(first),
        holdsTax: first.some(({ price_mode }) => price_mode === 'inclusive'),
      }),
      lines: first,
      remove: 'Remove line',
      least: 1,
      // A new tax code brings its percentage for the day. Where no rate is known, the percentage
      // that the line had stays.
      entered(line, field) {
        if (field === 'tax_code') line.tax_percent = taxPercentOn(lists.rates, line.tax_code, day) ?? line.tax_percent;
      },
    });
  }

  function showDay(next: string): void {
    // Has to be asked before `day` changes, since `taxesServices` reads it. If the answer is the
    // same on both days, a refresh will do; if not, the columns themselves differ and the editor
    // is built anew.
    const had = taxesServices(lines.all());
    day = next;
    if (had === taxesServices(lines.all())) lines.refresh();
    else showLines(lines.all());
  }

  function termsOf(): InvoiceBody {
    const typed = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value;
    const [issue_date, due_date] = [dayIn('issue_date'), dayIn('due_date')];
    // Both dates may be the same day; a due date one day earlier is refused at its own field.
    if (due_date < issue_date) throw new WrongField('due_date', 'Choose valid invoice dates');
    const party_id = typed('party_id');
    if (!party_id) throw new WrongField('party_id', 'Choose a customer');
    const items = lines.all().map((line) => invoiceItem(line, currency, issue_date));
    // Notes of nothing but spaces are sent as null. Other notes go as typed, with their outer
    // spaces.
    return { party_id, issue_date, due_date, notes: typed('notes').trim() ? typed('notes') : null, items };
  }

  const modal = openHeldForm<InvoiceRequest>(dialog, held, {
    title: invoice ? ['Edit Invoice {number}', { number: invoice.invoice_number }] : 'Edit Invoice',
    fields: fieldsFor({ invoice, instruction }, lists.customers),
    note: html`<p class="muted">${inMarkup(APPEND_ONLY)}</p>
      <p class="muted">${inMarkup('An invoice takes no goods off the stock. Enter those as a sale instead.')}</p>
      <div>${safeHtml(actionButton('review-saved', 'Review saved invoice'))}</div>`,
    texts: {
      send: 'Save',
      retry: 'Retry same invoice',
      held: 'Retry keeps the original invoice terms.',
      unconfirmed: invoice
        ? 'It isn’t known whether the change was saved. Look at the invoice before you try again'
        : 'It isn’t known whether the draft was saved. Save it again.',
    },
    ready(opened) {
      form = opened;
      const issued = part<HTMLInputElement>(form, '[name="issue_date"]');
      // Must come before `showLines`, which decides on the tax columns by this day.
      day = issued.value;
      const first = invoice ? savedLines(invoice) : linesOf(instruction);
      // The lines of a held request win over the saved or instructed ones, so a retry shows what
      // was really sent.
      showLines(held.intent?.lines ?? first);
      followDay(issued, lists.rates, () => lines.all(), showDay);
      // With a held request the terms count as begun, since its dates were already settled by an
      // earlier try.
      const terms = { party: 'party_id', day: 'issue_date', usualDays: DAYS_TO_PAY, isBegun: held.intent !== null };
      if (!invoice) proposeDueDate(form, lists.customers, terms);
      part(form, '[data-add]').addEventListener('click', () => {
        // A new line takes the price mode of the last one: after an "inclusive" line comes another
        // "inclusive" one. Without a line before it, it is "exclusive".
        if (lines.all().length < MOST_LINES)
          lines.add({ ...blankLine(), price_mode: lines.all().at(-1)?.price_mode ?? 'exclusive' });
        else ui.toast('An invoice supports up to 100 lines', 'warn');
      });
    },
    preview(shown) {
      // The button is of use only while it is in doubt whether the draft was saved.
      part(shown, '[data-act="review-saved"]').hidden = !draft.isInDoubt();
      const total = part(shown, '[data-total]');
      const text = previewOf(() => {
        // Called for its errors alone. A missing customer or a wrong date thus gives its reason in
        // place of a total that couldn't be saved.
        termsOf();
        const terms = pricing();
        return fmt.money(
          pageMoney().format(priceLines(lines.all(), terms).totalMinor, currency, terms.day),
          currency,
          terms.day,
        );
      });
      // A screen reader says it again whenever it is written.
      if (total.textContent !== say(text)) tell(total, text);
      return true;
    },
    request() {
      // A base means that the draft is on the server: it is changed by PUT, with the revision it
      // was read at, so the server can tell a change made in between. Without a base a new draft
      // is created.
      const base = draft.base();
      lines.check();
      const terms = termsOf();
      // The total is fixed here, with the lines it was worked out from. The question shows this
      // amount and `isSaved` expects it from the server.
      const known = { calls, terms, lines: lines.all(), total: priceLines(lines.all(), pricing()).totalMinor };
      // The id is made here and not by the server, so `verify` can look for the draft even when
      // the answer was lost. The currency is sent with a new draft alone; a change leaves it as it
      // is.
      if (!base) return { ...known, path: '/invoices', body: { id: newDocumentId(), currency, ...terms } };
      const path = `/invoices/${encodeURIComponent(base.id)}`;
      return { ...known, method: 'PUT', path, body: { ...terms, revision: base.revision } };
    },
    ...(instruction && {
      // Asked for an instruction alone, whose terms the person didn't type in here.
      question: ({ total, terms }) => ({
        title: 'Save invoice draft',
        message: [
          'Save this draft for {amount}? It counts only once you post it.',
          { amount: `${currency} ${pageMoney().format(total, currency, terms.issue_date)}` },
        ],
        confirmText: 'Save draft',
      }),
    }),
    // The answer to a new draft names it, and no more.
    accepts: (answer, intent) =>
      invoice ? isSaved(readInvoiceDetail(answer, invoice.id), intent) : fieldsOf(answer).id === intent.body.id,
    ...(!invoice && { verify: async (_, intent) => isSaved(await readInvoice(own, String(intent.body.id)), intent) }),
    saved: (_, { body }) => ({
      notice: invoice ? 'Invoice updated' : 'Invoice draft saved',
      // The caller follows first, so its list is up to date before the editor opens again. The
      // invoice is read anew for that, as the one at hand has the old revision.
      async after() {
        await saved(invoice ? undefined : String(body.id));
        if (invoice && opensSaved)
          await invoiceModal(place, { invoice: await readInvoice(place.dialog(), invoice.id) }, saved);
      },
    }),
  });

  serveActions(dialog, modal.el, {
    async 'review-saved'() {
      // A review that doesn't end in consent leaves the form as it is, and nothing is sent.
      if (!(await draft.review())) return;
      // Set before the form is submitted, because `after` reads it once the save is through.
      opensSaved = true;
      // Runs the form's own validation and its submit event, which a plain `submit()` would skip.
      form.requestSubmit();
    },
  });
}

/**
 * Only a clear false forbids. Where the access object is absent the result is undefined and the
 * form opens; the server still has to accept the change.
 */
const mayChange = () => globalThis.ZarlenBusinessAccess?.may('PUT', '/invoices/:id') !== false;

const STALE = 'Another user changed this draft. Your fields are preserved. Review the latest draft before saving.';
const POSTED = 'The latest invoice is posted; your fields remain available to copy.';
const MISSING = 'The server has no such invoice yet. Retry the same invoice.';
/** A debt that was given up settles an invoice as a payment does. */
const SETTLED =
  'Is it wrong? On the page of its customer, first take each payment back or off this invoice, and take back what was written off.';
const APPEND_ONLY = 'An invoice that is in your books can’t be changed. Check every line before you post it.';

const dayOf = (text: string) => writtenDay(text, 'Accounting date is unavailable', 'Accounting date is invalid');

/**
 * The editor keeps at least one line, so an instruction without a list starts with a blank one.
 */
const linesOf = (instruction?: CommandDraft) =>
  isList(instruction?.lines) ? instruction.lines.map(fieldsOf).map(instructedLine) : [blankLine()];

/** Whether the server's draft is the one that was sent. */
const isSaved = (now: InvoiceDetail, { terms, total }: Pick<InvoiceRequest, 'terms' | 'total'>): boolean =>
  now.status === 'draft' && totalOf(now) === total && sameJson(invoiceDraftBody(now), terms);

/** What the draft comes to, or why that can't be said yet. */
function previewOf(total: () => string): Phrase {
  try {
    // The total is worked out inside the `try`, so whatever it throws on a half-filled form
    // becomes the reason in the text below.
    return ['Draft invoice preview: {total}', { total: total() }];
  } catch (error) {
    // The reason is itself a phrase and is put into words first, to fit as a value in this one.
    return ['Invoice preview unavailable: {reason}', { reason: say(reasonOf(error)) }];
  }
}

/** What can be chosen. What can't be read is said, and the rest of the form can be used. */
async function readLists(dialog: Dialog, invoice?: InvoiceDetail) {
  // Each list catches its own failure. One that can't be read is reported and left empty, and
  // `Promise.all` still delivers the others.
  const read = (reading: Promise<readonly Choice[]>) =>
    reading.catch((error: unknown): readonly Choice[] => {
      dialog.toast(reasonOf(error), 'error');
      return [];
    });
  const [accounts, customers, rates] = await Promise.all([
    read(choicesOf(dialog, 'accounts')),
    read(unlessWithheld('/customers', () => choicesOf(dialog, 'customers')).then((known) => known ?? [])),
    // Without them nothing is filled in.
    dialog.get('/tax/rates').catch(() => []),
  ]);
  // An invoice line is booked as income, so other types of account aren't offered.
  const heads = accounts.filter(({ type }) => type === 'Income');
  const choices = offered(heads, { textOf: accountTitle });
  const known = new Set(choices.map(([id]) => id));
  // A saved line may use an account that is no longer offered. It is added to the choices, or the
  // line would lose it when edited. The map is keyed by id: two lines on the same account add one
  // choice.
  const others = (invoice?.lines ?? []).filter(({ account_id: id }) => !known.has(id));
  return {
    heads,
    customers,
    rates: (isList(rates) ? rates : []) as Rows<TaxRateRow>,
    accounts: [
      ...choices,
      ...new Map(
        others.map(({ account_id: id, account_name: name }) => [
          id,
          String(name ?? say('Account details unavailable')),
        ]),
      ),
    ],
  };
}

function fieldsFor({ invoice, instruction }: InvoiceStart, customers: readonly Choice[]): string {
  const text = (value: unknown) => String(value ?? '');
  // The due date of an instruction starts empty, and `proposeDueDate` can fill it in from the
  // issue date and the customer.
  const begun = invoice
    ? { customer: invoice.party_id, name: invoice.customer_name, issued: invoice.date, due: invoice.due_date }
    : {
        customer: text(instruction?.party_id),
        name: text(instruction?.customer_name),
        issued: text(instruction?.date),
        due: '',
      };
  // The customer at hand is passed besides the list, which is empty when it couldn't be read.
  const customer = recordChoice('party_id', 'Customer', customers, {
    none: 'Choose a customer…',
    isRequired: true,
    saved: { id: begun.customer, name: begun.name },
  });
  return html`<div class="grid2">
      ${safeHtml(customer)}
      <label class="f">${inMarkup('Issue Date')}<input type="date" name="issue_date" required value="${begun.issued}"></label>
      <label class="f">${inMarkup('Due Date')}<input type="date" name="due_date" required value="${begun.due}"></label>
    </div>
    <label class="f">${inMarkup('Notes')}<textarea name="notes" rows="2" maxlength="5000" dir="auto">${text(invoice?.notes ?? instruction?.notes)}</textarea></label>
    <div data-lines></div>
    <button type="button" class="btn" data-add>${inMarkup('Add line')}</button>
    <p role="status" data-total></p>`;
}

/**
 * A paid or partly paid invoice comes with the note on taking payments back first; any other
 * status gets the plain one. Notes appear among the facts only when there are some.
 */
function openPosted(place: Place, invoice: InvoiceDetail, saved: () => unknown): void {
  const { invoice_number: number, status, currency, date, total, due_date: due, notes } = invoice;
  openPostedDocument(
    place,
    INVOICE,
    invoice,
    {
      title: ['View Invoice {number}', { number }],
      state: stateBadge(status),
      facts: [['Due Date', dateMarkup(due)], ...(notes ? [['Notes', notes] as const] : [])],
      total: ['Saved invoice total: {total}', { total: fmt.money(total, currency, date) }],
      note: status === 'paid' || status === 'partial' ? SETTLED : APPEND_ONLY,
      isBlocked: isBlocked('reversal', invoice.id),
    },
    saved,
  );
}
