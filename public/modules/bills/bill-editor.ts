/*
 * Opens a bill in a dialog: a form for a new bill or a draft, a plain view for a posted one.
 * `billModal` reads the choice lists first, then gives `openHeldForm` a set of callbacks that
 * share `form` and `lines`. Both are filled in `ready`, so the others depend on it having run.
 * What is typed goes through `preview` for the total, `request` for the body, `question` for a
 * confirmation and `accepts` for comparing the answer with what was sent. A request held from
 * before brings its own lines and transport, so that it is repeated and not rebuilt.
 */
import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { actionButton, serveActions } from '../../components/actions.ts';
import { type Choice, choicesOf, offered, recordChoice } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Dialog, Place } from '../../components/page.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml, ui } from '../../core.ts';
import { fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import {
  type BillBody,
  type BillDetail,
  billMoneyInput,
  confirmBillCreated,
  confirmBillUpdated,
  readBillDetail,
} from '../../services/bill-values.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { amountMinor, summaryCurrency, writtenDay } from '../../services/financial-summary.ts';
import { addCalendarDays, fiscalToday } from '../../services/fiscal-date.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { validators } from '../../services/response-validators.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { tradesIn } from '../../services/session/enabled-modules.ts';
import { DAYS_TO_PAY } from '../../shared/days-to-pay.ts';
import type { Transport } from '../../shared/http-client.ts';
import { pageMoney } from '../../shared/money.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { proposeDueDate } from '../trade/due-date.ts';
import { openPostedDocument, PAID_NOTE } from '../trade/posted-view.ts';
import { followSavedDraft } from '../trade/saved-draft.ts';
import { followDay, MOST_LINES, type Pricing, priceLine, priceLines, taxPercentOn } from '../trade/trade-line.ts';
import { BILL, stateBadge } from './bill-kind.ts';
import { type BillLine, billColumns, billItem, blankLine, instructedLine, savedLines } from './bill-line.ts';

/** A bill as it is about to be saved. */
interface BillRequest extends ReviewedRequest {
  /**
   * A new bill also carries the id made on this device, a changed draft the revision that it
   * starts from.
   */
  readonly body: BillBody & Readonly<Record<string, unknown>>;
  /**
   * As typed, with the supplier's tax amounts, so that the editor can be filled from a held
   * request.
   */
  readonly lines: readonly BillLine[];
  /** What the person saw that it comes to, in minor units. */
  readonly total: bigint;
  /**
   * The name, for the label of a bill that waits. It is empty if the chosen id isn't in the list
   * of suppliers.
   */
  readonly supplier: string;
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

/**
 * With neither of them the form begins blank, or with what was kept of an unfinished one.
 */
export interface BillStart {
  /** The saved bill. Without one, a new bill is written. */
  readonly bill?: BillDetail | undefined;
  /** What a new bill begins with, once somebody has read the instruction through. */
  readonly instruction?: CommandDraft | undefined;
}

/** Under which most purchases are taxed. */
const PURCHASE_TAX_CODE = 'STDP';

/**
 * Needs nothing but `get`, so a page and a dialog can both serve it. The id is encoded to stay a
 * single part of the path, whatever characters it has.
 */
export const readBill = async ({ get }: Pick<Place, 'get'>, id: string): Promise<BillDetail> =>
  readBillDetail(await get(`/bills/${encodeURIComponent(id)}`), id);

/** Writes a bill or changes a draft, and shows one that is posted. `saved` follows, with the id of a new bill. */
export async function billModal(
  place: Place,
  { bill, instruction }: BillStart,
  saved: (id?: string) => unknown,
): Promise<void> {
  // Leaves before any held request is looked up or any list is read: only a draft gets the form.
  if (bill && bill.status !== 'draft') return openPosted(place, bill, saved);

  // An instruction is a bill of its own: the one that was open before waits.
  const review = instruction?.command_review_id;
  // Keeps held requests apart. Bill 7 gives "edit:7", an instruction under review r1 gives
  // "draft:r1", and a plain new bill gives "draft", because the filter drops the absent review.
  const kind = bill ? `edit:${bill.id}` : ['draft', review].filter(Boolean).join(':');
  const held = heldRecord<BillRequest>(`expense-bill-${kind}`);
  // A held request goes out by the transport that it was first given, even if that was none.
  // Otherwise only an instruction gets one of its own, tied to its review.
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(review, { operation: 'bill.create' });
  const own = place.dialog(calls);
  // A saved bill stays in its own currency, also when the business now reports in another.
  const currency = bill?.currency ?? summaryCurrency() ?? '';
  // Has to be complete before the form is built: the supplier field, the account and tax code
  // columns and the tax rates all come from here.
  const lists = await readLists(own, { bill, isSent: held.intent !== null });
  // Only a plain new bill is kept between visits; a draft and an instruction have their own
  // source. The callback reads `lines`, which is declared further down, so it must not run before
  // `ready` has filled it.
  const kept =
    bill || instruction
      ? undefined
      : await keepForm<BillLine>('bill-form', { isSent: held.intent !== null, lines: () => lines.all() });
  // The reads above were awaited, and the person may have left the dialog meanwhile. This has to
  // pass before anything is built on it.
  own.assertActive();

  // Follows the draft as the server has it. Its `base` later decides between creating and
  // changing, and `isInDoubt` whether the button for reviewing the saved bill is shown.
  const draft = followSavedDraft<BillDetail, BillRequest>(own, held, {
    noun: 'bill',
    opened: bill,
    read: (id) => readBill(own, id),
    // A new bill has no earlier state to compare with, so the answer is no without looking.
    isSavedAs: (now, intent) => bill !== undefined && isSavedAs(now, bill, intent),
    heads: lists.heads,
    texts: { stale: STALE, posted: POSTED, missing: NOT_SAVED },
  });
  const { dialog } = draft;
  // Set by the review action and read after saving, where it makes the saved bill open again.
  let opensSaved = false;
  let form: HTMLFormElement;
  let lines: LineEditor<BillLine>;
  // A function, because the issue date can change at any time and rates and amounts depend on it.
  // It reads the field anew on each call, so it can't be used before `form` is set.
  const pricing = (): Pricing => ({
    currency,
    day: dayOf(part<HTMLInputElement>(form, '[name="issue_date"]').value),
    money: billMoneyInput,
  });
  const taxOf = (code: string) => taxPercentOn(lists.rates, code, pricing().day);
  // The purchase code is filled in only if a rate for it is known on the issue date. Without one
  // the line falls back to the defaults of `blankLine`.
  const newLine = () => {
    const tax_percent = taxOf(PURCHASE_TAX_CODE);
    return blankLine(tax_percent === undefined ? {} : { tax_code: PURCHASE_TAX_CODE, tax_percent });
  };

  const modal = openHeldForm<BillRequest>(dialog, held, {
    title: bill ? ['Edit Bill {number}', { number: bill.bill_number }] : 'Create Bill',
    fields: fieldsFor({ bill, instruction }, lists.suppliers),
    draft: kept,
    note: html`<p class="muted">${inMarkup(TAX_NOTE)}</p>
      ${safeHtml(tradesIn('inventory') && !bill ? goodsNote() : '')}
      <div>${safeHtml(actionButton('review-saved', 'Review saved bill'))}</div>`,
    texts: {
      send: bill ? 'Save' : 'Create',
      retry: 'Retry same bill',
      held: 'Retry keeps the original bill terms. Review the saved bill before creating another.',
      unconfirmed: 'Bill creation is unconfirmed; review the saved bill before retrying',
      ...(bill && { offline: 'Editing a saved bill needs a connection. New bills can be made offline.' }),
    },
    ready(opened) {
      form = opened;
      // Where the first lines come from: a saved bill, else the kept form, else the instruction.
      // The lines of a held request go before all of these, and if nothing is found the editor
      // starts with one new line, since it must keep at least one.
      const first = bill ? savedLines(bill) : (kept?.before?.lines ?? linesOf(instruction));
      lines = lineEditor<BillLine>(part(form, '[data-lines]'), {
        columns: billColumns(pricing, lists),
        lines: held.intent?.lines ?? (first.length > 0 ? first : [newLine()]),
        remove: 'Remove line',
        keepsOne: 'Keep at least one bill line',
        entered(line, field) {
          // A code with a known rate brings its percent; one without leaves the percent as it was.
          // A line at 10 that changes to a code rated 5 gets 5, and stays at 10 if the new code
          // has no rate on that day.
          if (field === 'tax_code') line.tax_percent = taxOf(line.tax_code) ?? line.tax_percent;
        },
      });
      // The lines are passed as a function, so that those added after this point are reached too.
      followDay(part(form, '[name="issue_date"]'), lists.rates, () => lines.all());
      // A form that was sent or kept already has a due date that somebody may have chosen. A saved
      // bill isn't given a proposal at all.
      const isBegun = held.intent !== null || kept?.before !== undefined;
      const terms = { party: 'party_id', day: 'issue_date', usualDays: DAYS_TO_PAY, isBegun };
      if (!bill) proposeDueDate(form, lists.suppliers, terms);
      part(form, '[data-add]').addEventListener('click', () => {
        // The message writes its number out, so a change to `MOST_LINES` has to be made there as
        // well.
        if (lines.all().length < MOST_LINES) lines.add(newLine());
        else ui.toast('A bill supports up to 100 lines', 'warn');
      });
    },
    preview(shown) {
      part(shown, '[data-act="review-saved"]').hidden = !draft.isInDoubt();
      // Calculated columns such as the tax preview also depend on the issue date, so they are
      // drawn again even if no line was touched.
      lines.refresh();
      const [isComputed, text] = totalOf(lines.all(), pricing);
      const total = part(shown, '[data-total]');
      // A screen reader says it again whenever it is written.
      if (total.textContent !== say(text)) tell(total, text);
      // False while a price is missing or the amounts can't be worked out.
      return isComputed;
    },
    request(fields) {
      // Nothing to start from means that the bill is created; otherwise the draft is changed. This
      // is asked at sending and not when the form opens, because a review in between can alter it.
      const base = draft.base();
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      // `checked` ties an unreadable day to its field, so that the error can be shown there.
      const issue_date = checked('issue_date', () => dayOf(typed('issue_date')));
      const due_date = checked('due_date', () => dayOf(typed('due_date')));
      // The same day is allowed. With an issue date of 2025-03-10, a due date of 2025-03-09 is
      // refused.
      if (due_date < issue_date) throw new WrongField('due_date', "The due date can't be before the date.");
      // Must pass before the lines are turned into items and priced below.
      lines.check();
      const terms: BillBody = {
        party_id: typed('party_id'),
        issue_date,
        due_date,
        po_reference: typed('po_reference'),
        items: lines.all().map(billItem),
      };
      // Total and items come from the same lines at the same moment. `accepts` relies on that when
      // it holds the answer against this total.
      const known = {
        calls,
        lines: lines.all(),
        total: priceLines(lines.all(), pricing()).totalMinor,
        supplier: lists.suppliers.find(({ id }) => id === terms.party_id)?.name ?? '',
      };
      // The id is made here and not by the server. A repeated request therefore names the same
      // bill, and the answer can be checked for that id.
      if (!base) return { ...known, path: '/bills', body: { id: newDocumentId(), ...terms } };
      const path = `/bills/${encodeURIComponent(base.id)}`;
      // The revision tells which state of the draft was changed, so a change by somebody else in
      // the meantime can be noticed.
      return { ...known, method: 'PUT', path, body: { ...terms, revision: base.revision } };
    },
    question(request) {
      const { total, body } = request;
      const amount = `${currency} ${pageMoney().format(total, currency, body.issue_date)}`;
      // One question at most. Differing tax goes first, as its text also names the amount; a plain
      // bill whose tax agrees is saved without being asked about.
      return otherTaxQuestion(request, pricing(), amount) ?? (instruction && draftQuestion(amount));
    },
    ...(!bill && {
      // Only a new bill can wait on the device. For a saved one this adds nothing, which agrees
      // with the `offline` text above.
      waits: ({ supplier, total, body }) => ({
        label: [
          'Supplier bill',
          supplier,
          body.issue_date,
          `${currency} ${pageMoney().format(total, currency, body.issue_date)}`,
        ].join(' · '),
        notice: 'Bill saved on this device as a draft. It is created on the server when the connection returns.',
      }),
    }),
    // The answer has to match the request, including the total in minor units. For a change it is
    // also compared with the bill that was opened.
    accepts: (answer, { body, total }) =>
      Boolean(
        bill
          ? confirmBillUpdated(answer, bill, body, total)
          : confirmBillCreated(answer, String(body.id), currency, body.issue_date, total),
      ),
    saved(answer) {
      const { id } = fieldsOf(answer);
      return {
        notice: bill ? 'Bill updated' : 'Bill created',
        // The caller hears of the saving first, and gets an id only for a new bill. The bill is
        // then read afresh, so one that has been posted by now opens in the plain view instead of
        // the form.
        async after() {
          await saved(bill ? undefined : String(id));
          if (opensSaved) await billModal(place, { bill: await readBill(place, String(id)) }, saved);
        },
      };
    },
  });

  serveActions(dialog, modal.el, {
    async 'review-saved'() {
      // Without a positive result the form stays as it is, and nothing is sent.
      if (!(await draft.review())) return;
      opensSaved = true;
      // `requestSubmit` checks the fields and raises the submit event, as a click on the button
      // would; `submit` would do neither. The flag has to be set before, because `saved` follows
      // from this.
      form.requestSubmit();
    },
  });
}

const STALE = 'Another user changed this draft. Your fields are preserved; review the latest bill before saving.';
const POSTED = 'The latest bill is posted; your fields remain available to copy.';
const NOT_SAVED = 'The server has no such bill yet. Retry the same bill.';
const TAX_NOTE = 'Configured nonrecoverable purchase tax is included in the selected expense or asset account.';

const goodsNote = () =>
  html`<p class="muted">${inMarkup('Goods for the stock are entered as a purchase, which receives them too.')}
    <a href="#/purchases?action=new">${inMarkup('New purchase')}</a></p>`;

/**
 * Asked only for a bill that began as an instruction, where the person didn't type the terms.
 */
const draftQuestion = (amount: string): Question => ({
  title: 'Save supplier bill draft',
  message: [
    'Save this supplier bill for {amount}? This creates a non-posting draft and does not receive stock or pay cash.',
    { amount },
  ],
  confirmText: 'Save draft',
});

/** The bill is saved with the tax that its rates give, whatever the supplier has written. */
function otherTaxQuestion({ lines }: BillRequest, pricing: Pricing, amount: string): Question | undefined {
  const { currency, day } = pricing;
  const { taxMinor } = priceLines(lines, pricing);
  // Each line counts with the supplier's amount if there is one, else with its calculated tax.
  // With two decimals, calculated taxes of 5.00 and 3.00 and a supplier's 5.10 on the first line
  // give 510 + 300 = 810 against 800.
  const written = lines.reduce(
    (sum, line) =>
      sum + (line.tax_amount ? amountMinor(line.tax_amount, currency, day) : priceLine(line, pricing).taxMinor),
    0n,
  );
  // Only the sums are compared: 5.10 and 2.90 written against a tax of 8.00 raise no question.
  if (written === taxMinor) return undefined;
  const plain = (minor: bigint) => `${currency} ${pageMoney().format(minor, currency, day)}`;
  return {
    title: 'Supplier tax differs',
    message: [
      'The tax that you copied from the supplier comes to {written}. The tax rate gives {tax}, and the bill is saved with that: {amount} in all. If the supplier is right, go back and correct the rate.',
      { written: plain(written), tax: plain(taxMinor), amount },
    ],
    confirmText: 'Save with calculated tax',
  };
}

const dayOf = (text: string) => writtenDay(text, 'Accounting date is unavailable', 'Accounting date is invalid');

/**
 * Lines that aren't a list count as none, and the form then begins with one new line.
 */
const linesOf = (instruction?: CommandDraft) =>
  Array.isArray(instruction?.lines) ? instruction.lines.map(fieldsOf).map(instructedLine) : [];

/**
 * Turns a check that throws into yes or no. Any error counts as no, so a bill that can't be
 * compared is never taken for the saved one.
 */
function isSavedAs(now: BillDetail, bill: BillDetail, { body, total }: BillRequest): boolean {
  try {
    confirmBillUpdated(now, bill, body, total);
    return true;
  } catch {
    return false;
  }
}

/** What the bill comes to, or why that can't be said yet. */
function totalOf(lines: readonly BillLine[], pricing: () => Pricing): [isComputed: boolean, text: Phrase] {
  // A price not yet typed is no error: the total stays empty instead of giving a reason.
  if (lines.some(({ unit_price }) => !unit_price?.trim())) return [false, ''];
  try {
    // Called inside the `try`, because reading the issue date can fail too. The person then sees
    // the reason in place of the total.
    const terms = pricing();
    const { currency, day } = terms;
    const { taxableMinor, discountMinor, taxMinor, totalMinor } = priceLines(lines, terms);
    const plain = (minor: bigint) => pageMoney().format(minor, currency, day);
    const values = {
      currency,
      subtotal: plain(taxableMinor),
      discount: plain(discountMinor),
      tax: plain(taxMinor),
      total: plain(totalMinor),
    };
    return [true, [DRAFT_TOTAL, values]];
  } catch (error) {
    return [false, ['Tax preview unavailable: {reason}', { reason: say(reasonOf(error)) }]];
  }
}

const DRAFT_TOTAL =
  'Draft preview · {currency} · Before tax {subtotal} · Discount {discount} · Tax {tax} · Payable {total}';

const REOPEN = 'Connect and open this form once: then it works without a connection, too.';

/**
 * What can be chosen. What can't be read is said, and the rest of the form can be used. A device that has never seen the accounts or
 * suppliers has nothing to choose from: then only what was sent before can be sent again.
 */
async function readLists(dialog: Dialog, { bill, isSent }: { bill?: BillDetail | undefined; isSent: boolean }) {
  // Lets each list fail alone: the problem is shown and the list is empty, while the others go on.
  const read = async <Row>(reading: Promise<readonly Row[]>, problem: string): Promise<readonly Row[]> => {
    try {
      return await reading;
    } catch (error) {
      // Thrown on purpose through `Promise.all`, so that the form doesn't open at all. A held
      // request is exempt because it brings its own lines.
      if (codeOf(error) === 'OFFLINE_COPY_MISSING' && !isSent) throw new Error(REOPEN, { cause: error });
      dialog.toast([`${problem}: {reason}`, { reason: say(reasonOf(error)) }], 'error');
      return [];
    }
  };
  // Errors from checking the answer end in the same `read` as a failed request.
  const codes = dialog.get('/tax/codes').then((answer) => validators.array(answer, 'GET /tax/codes').map(fieldsOf));
  const [accounts, taxCodes, suppliers, rates] = await Promise.all([
    read(choicesOf(dialog, 'accounts'), 'Accounts unavailable'),
    read(codes, 'Tax codes unavailable'),
    read(choicesOf(dialog, 'suppliers'), 'Suppliers unavailable'),
    // Without them nothing is filled in.
    dialog.get('/tax/rates').catch(() => []),
  ]);
  // A bill brings no money, though it may be paid in cash. Goods come into the stock with a purchase, which counts them too.
  const money = accounts.filter(({ role }) => role === 'cash' || role === 'bank').map(({ id }) => id);
  // Matches the cash or bank account itself and an account directly below it. If 12 is a bank
  // account, one with parent 12 is left out as well.
  const holdsMoney = ({ id, parent_id }: Choice) => money.includes(id) || money.includes(String(parent_id));
  // Expense accounts are all let through; the tests for control and money apply to assets alone.
  const heads = accounts.filter(
    (one) => one.type === 'Expense' || (one.type === 'Asset' && one.is_control !== true && !holdsMoney(one)),
  );
  const choices = offered(heads, { textOf: accountTitle });
  // What a saved line has stays with it, also when nobody may choose it any more.
  const saved = new Map(bill?.lines.map(({ account_id: id, account_name: name }) => [id, String(name ?? '—')]));
  // Accounts that the bill uses but that aren't on offer, under the names the bill has for them.
  // The map is keyed by id, so two lines on the same account add one entry. If no accounts could
  // be read, these are the whole choice.
  const gone = [...saved].filter(([id]) => !choices.some(([one]) => one === id));
  // Stands in when no suppliers could be read, so that a draft still shows its own.
  const own = bill ? [{ id: bill.party_id, name: bill.supplier_name }] : [];
  // Rates that aren't a list count as none. A tax code is offered unless it is marked inactive
  // outright; one without the mark stays.
  return {
    heads,
    rates: (isList(rates) ? rates : []) as Rows<TaxRateRow>,
    accounts: [...choices, ...gone],
    taxCodes: taxCodes
      .filter(({ active }) => active !== false)
      .map((account) => [String(account.code), accountTitle(account)] as const),
    suppliers: suppliers.length > 0 ? suppliers : (own as readonly Choice[]),
  };
}

function fieldsFor({ bill, instruction }: BillStart, suppliers: readonly Choice[]): string {
  const today = fiscalToday();
  const text = (value: unknown) => String(value ?? '');
  // An instruction names no due date, so that is left empty here. A new bill is due `DAYS_TO_PAY`
  // after today: if that were 30, one begun on 2025-03-01 would be due on 2025-03-31.
  const begun = bill
    ? { supplier: bill.party_id, issued: bill.date, due: text(bill.due_date), reference: text(bill.po_reference) }
    : instruction
      ? {
          supplier: text(instruction.party_id),
          issued: text(instruction.date),
          due: '',
          reference: text(instruction.reference),
        }
      : { supplier: '', issued: today, due: addCalendarDays(today, DAYS_TO_PAY), reference: '' };
  const supplier = recordChoice('party_id', 'Supplier', suppliers, {
    none: 'Choose a supplier…',
    isRequired: true,
    saved: { id: begun.supplier, name: bill?.supplier_name },
  });
  // The field names and the `data-lines`, `data-add` and `data-total` marks are how `billModal`
  // finds these parts, so they have to change together.
  return html`<div class="grid2">
      ${safeHtml(supplier)}
      <label class="f">${inMarkup('PO Reference')}
        <input name="po_reference" maxlength="200" autocomplete="off" dir="auto" placeholder="${say('Optional')}" value="${begun.reference}"></label>
      <label class="f">${inMarkup('Issue Date')}<input type="date" name="issue_date" required value="${begun.issued}"></label>
      <label class="f">${inMarkup('Due Date')}<input type="date" name="due_date" required value="${begun.due}"></label>
    </div>
    <div data-lines></div>
    <button type="button" class="btn" data-add>${inMarkup('Add line')}</button>
    <p role="status" data-total></p>`;
}

/**
 * Expects any status but draft, which `billModal` has already turned away.
 */
function openPosted(place: Place, bill: BillDetail, saved: () => unknown): void {
  const { status, currency, date, total } = bill;
  // Only an unpaid bill is described as one that can be taken back. A partly paid one gets the
  // same note as a paid one.
  const isUnpaid = status === 'received';
  const notes = {
    void: 'This bill is voided. The original record remains visible.',
    unpaid: 'Is it wrong? Take it back, then enter it again.',
    paid: PAID_NOTE,
  };
  openPostedDocument(
    place,
    BILL,
    bill,
    {
      title: ['View Bill {number}', { number: bill.bill_number }],
      state: stateBadge(status),
      facts: [
        ['Due Date', bill.due_date ? dateMarkup(bill.due_date) : '—'],
        ['PO Reference', bill.po_reference || '—'],
      ],
      total: ['Saved bill total: {total}', { total: fmt.money(total, currency, date) }],
      note: status === 'void' ? notes.void : isUnpaid ? notes.unpaid : notes.paid,
    },
    saved,
  );
}
