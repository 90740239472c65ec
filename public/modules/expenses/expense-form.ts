/*
 * Opens the form for a new expense, turns what is typed into a checked request and judges the
 * answer. Accounts, suppliers, tax rates and payment sources are read first; fields, preview and
 * request then choose from those same lists. An expense typed by hand gets help with tax, category
 * and account, while one from an instruction needs a named source and a confirmation. The held
 * record links one opening to the next: while it has an intent, an expense is still waiting for
 * its answer. Amounts travel as decimal strings and are compared as bigint minor units.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { isWayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { ExpenseColumns } from '../../../packages/database/posting/expense.ts';
import { type Choice, choicesOf, recordChoice, usualSource } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Dialog, Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, isOffline, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { unlessOff } from '../../services/api/unless-off.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { getV6OfflineCreate, isDocumentId, newDocumentId } from '../../services/document-identity.ts';
import { decimalString, typedNumber } from '../../services/exact-input.ts';
import { amountMinor, sumAmounts, summaryCurrency, writtenDay } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';
import { pendingTwin } from '../../services/recovery/forget-submission.ts';
import { validators } from '../../services/response-validators.ts';
import { type EnteredField, enterAgain } from '../../services/reviews/entered-fields.ts';
import { type HeldRecord, heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { taxFields } from '../../services/taxes/asks-for-tax.ts';
import type { Transport } from '../../shared/http-client.ts';
import { worksSignedOut } from '../../shared/opening-books.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { CATEGORY_NAMES, categoryAt, headOf, SETTLEMENTS } from './expense-kinds.ts';
import { followTax, rateOptions } from './expense-tax.ts';

interface Expense extends ReviewedRequest {
  /** What the business pays in all, and from where. */
  readonly total: string;
  /**
   * The name of the paying account, or the words for supplier payables. The confirming question
   * shows it; the body doesn't carry it.
   */
  readonly credited: string;
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

/**
 * What the form starts from; with nothing given it is an empty expense of today. An instruction is
 * written into the fields as they are built, while `again` is entered into the finished form.
 */
interface ExpenseStart {
  readonly instruction?: CommandDraft;
  readonly day?: string;
  /** An expense that was taken back: only what was wrong in it is typed anew. */
  readonly again?: Fields;
}

/** The largest sum that the book can hold. */
const MOST_MINOR = 2n ** 63n - 1n;

/**
 * Writes an expense and posts it. What an instruction came to is settled through a named account, and the person confirms the
 * journal first. A posted expense is never edited: it is taken back and written anew.
 */
export async function expModal(
  place: Place,
  saved: () => unknown,
  { instruction, day = fiscalToday(), again }: ExpenseStart = {},
): Promise<void> {
  // Typed expenses share the record "expense", and an instruction has "expense:" with its review
  // id. So an unanswered one of either kind doesn't block the other.
  const review = instruction?.command_review_id;
  const held = heldRecord<Expense>(['expense', review].filter(Boolean).join(':'));
  // This has to come before `held.intent` is read below: it may clear the intent, and the form
  // then opens for a new expense.
  if (!instruction && isOffline() && getV6OfflineCreate()) await leaveToPending(held);
  // The transport of a held expense comes first. Without one, an instruction gets a transport for
  // its review, and a typed expense has none.
  const calls = held.intent?.calls ?? (instruction && commandReviewTransport(review, { operation: 'expense.create' }));
  const dialog = place.dialog(calls);
  const currency = summaryCurrency() ?? '';
  // The advice to sync is added to the reason, and the first error stays attached as the cause.
  const lists = await readLists(dialog, instruction).catch((error) => {
    throw new Error(`${say(reasonOf(error))} ${say(REOPEN)}`, { cause: error });
  });
  // An instruction brings its own values, so no draft is kept or laid over them.
  const draft = instruction
    ? undefined
    : await keepForm('expense-form', { isSent: held.intent !== null, lines: () => [] });
  // The dialog may have been closed during the waits above, and then nothing more should be drawn
  // in it.
  dialog.assertActive();
  const { accounts, sources, rates } = lists;
  // Closed accounts stay in `accounts`, where the preview can still name them, but they are not
  // picked as the usual account.
  const open = accounts.filter(isOpen);
  // A method that is no way to pay, such as `ap`, settles through accounts payable. Undefined
  // means that no such open account is on this device; the preview says so and the request is
  // refused.
  const settled = (method: string) =>
    isWayToPay(method) ? usualSource(open, method) : open.find(({ code }) => code === AccountCode.AccountsPayable);
  /** The account that somebody has chosen beside "Cash" or "Bank". */
  const chosenSource = (method: string, id: string) =>
    sources.find((source) => source.id === id && (instruction || source.method === method));

  openHeldForm<Expense>(dialog, held, {
    title: 'Add Expense',
    fields: fieldsFor(lists, day, instruction),
    draft,
    texts: {
      send: 'Add Expense',
      retry: 'Retry same expense',
      held: 'It isn’t known whether this expense was saved. Tap Retry; don’t enter it again.',
      unconfirmed: 'It isn’t known whether this expense was saved. Tap Retry; don’t enter it again.',
      /** The book on this device takes a new one, but not what may have reached the server. */
      get offline() {
        // It is a getter because the held intent can change while the form is open. Undefined
        // means that the expense can be saved without a connection.
        return held.intent || instruction || !getV6OfflineCreate() ? OFFLINE : undefined;
      },
    },
    ready(form) {
      // Old entries go in only where neither a held expense nor a draft would be overwritten. It
      // must happen before `matchAccount`, which takes an account that it finds in the form as
      // chosen.
      if (again && !held.intent && !draft?.before) enterAgain(form, enteredIn(again));
      // The form of an instruction has no tax rate field, so there is nothing for the tax to
      // follow, and its account is already settled.
      if (!instruction) {
        followTax(form, rates, currency);
        matchAccount(form, lists.heads);
      }
      // It runs once by hand as well, since the first value of a field fires no change event.
      const show = () => (instruction ? showSource(form) : offerSources(form, sources, settled));
      part(form, '[name="payment_method"]').addEventListener('change', show);
      show();
    },
    preview(form) {
      // The form of an instruction has no settlement line, so this may be null.
      const line = form.querySelector('[data-settlement]');
      const method = part<HTMLSelectElement>(form, '[name="payment_method"]').value;
      const source = part<HTMLSelectElement>(form, '[name="cash_account_id"]').value;
      const chosen = chosenSource(method, source);
      const account = chosen ? accounts.find(({ id }) => id === chosen.id) : settled(method);
      const text = account ? accountChoice(account, accounts) : say(NO_SETTLEMENT);
      tell(part(form, '[data-total]'), totalOf(form, currency));
      // The line is a live region: writing the same text again could make a screen reader repeat
      // it.
      if (line && line.textContent !== text)
        line.innerHTML = account ? html`${ownText(text)}` : html`${inMarkup(text)}`;
      return true;
    },
    request(typed) {
      // A field that the form doesn't have reads as empty text.
      const text = (name: string) => String(typed.get(name) ?? '').trim();
      const day = checked('expense_date', () =>
        writtenDay(text('expense_date'), 'Accounting date is unavailable', 'Accounting date is invalid'),
      );
      const account = accounts.find(({ id }) => id === text('account_id'));
      if (!account) throw new WrongField('account_id', 'Choose what the money was for.');
      // The account says already what it was for.
      const description = text('description') || account.name;
      // Gives the amount twice: the decimal string goes into the body, the minor units serve the
      // comparisons.
      const exact = (name: string) => {
        const amount = decimalString(typedNumber(text(name)));
        return [amount, amountMinor(amount, currency, day)] as const;
      };
      const [amount, net] = checked('amount', () => exact('amount'));
      // The net amount must be above zero, whereas a tax of exactly zero passes below.
      if (net <= 0n) throw new WrongField('amount', 'Write the amount, more than 0.');
      const [tax_amount, tax] = checked('tax_amount', () => exact('tax_amount'));
      // The sum is tested, not just its parts. With a net of 9223372036854775800 minor units, a
      // tax of 7 still fits and a tax of 8 is refused.
      if (tax < 0n || net + tax > MOST_MINOR) {
        throw new WrongField('tax_amount', 'Check the tax and the total.');
      }
      const payment_method = text('payment_method');
      // No supplier is sent as null, not as empty text. Only an expense that is owed must have
      // one.
      const party_id = text('party_id') || null;
      if (payment_method === 'ap' && !party_id) {
        throw new WrongField('party_id', 'Choose to whom you owe it.');
      }
      const source = chosenSource(payment_method, text('cash_account_id'));
      // For an instruction, `chosenSource` finds a source whatever its method, so a mismatch is
      // caught here. For a typed expense such a source isn't found at all, and the usual account
      // pays.
      if (instruction && payment_method !== 'ap' && source?.method !== payment_method) {
        throw new WrongField('cash_account_id', 'Choose the cash or bank account from which it was paid.');
      }
      // An instruction settled by `ap` may still find a source from the hidden field. It does no
      // harm to the request: the body and `credited` both test for `ap` themselves.
      const credited = source ?? settled(payment_method);
      if (!credited) throw new WrongField('payment_method', NO_SETTLEMENT);
      // The id is made here, and `accepts` expects it back. Description and notes become one text:
      // "Tea" and "for guests" give "Tea — for guests", which `enteredIn` takes apart again.
      const terms = {
        id: newDocumentId(),
        currency,
        expense_date: day,
        category: text('category'),
        account_code: String(account.code),
        party_id,
        amount,
        tax_amount,
        payment_method,
        notes: [description, text('notes')].filter(Boolean).join(' — '),
      } satisfies ExpenseColumns<'amountMinor' | 'expenseAccountId'>;
      // With no tax, an empty code or STD is left out and another code is sent. With tax above
      // zero a code goes along, STD if none was chosen. An instruction sends neither description
      // nor tax code.
      const others = instruction
        ? { ...(source && payment_method !== 'ap' && { cash_account_id: source.id }) }
        : // The book on this device keeps no taxes. Without any, only what is zero-rated or exempt has a code to keep.
          {
            description,
            ...((tax > 0n || !['', 'STD'].includes(text('tax_code'))) && { tax_code: text('tax_code') || 'STD' }),
            // Nor does it ask for an account where the usual one pays.
            ...(source && source.id !== settled(payment_method)?.id && { cash_account_id: source.id }),
          };
      // The total is added up from the same two strings that the body carries, so the question
      // shows what is sent.
      return {
        path: '/expenses',
        body: { ...terms, ...others },
        total: sumAmounts([amount, tax_amount], currency, day),
        credited: payment_method === 'ap' ? say('supplier payables') : credited.name,
        calls,
      };
    },
    ...(instruction && { question: (expense) => questionFor(expense, currency) }),
    // For an instruction the matching id isn't enough: the expense must be posted. A typed one may
    // come back with another status.
    accepts(answer, { body }) {
      const { id, status } = fieldsOf(answer);
      return id === body.id && (!instruction || status === 'posted');
    },
    saved: () => ({
      notice: instruction ? 'Expense saved' : isOffline() || worksSignedOut() ? ON_DEVICE : 'Expense saved',
      after: saved,
    }),
  });
}

/**
 * The book on this device takes the next expense, and asks whether it is another one. The one without an answer stands under Pending
 * submissions, as after a reload.
 */
async function leaveToPending(held: HeldRecord<Expense>): Promise<void> {
  // The intent is remembered, because the lookup below takes time. It is cleared only if it is
  // listed as pending, nothing is being sent and the record still holds this same intent;
  // otherwise a newer one could be lost.
  const { intent } = held;
  const isListed = intent && (await pendingTwin(intent)) !== undefined;
  if (isListed && !held.busy && held.intent === intent) held.intent = null;
}

/**
 * These names serve twice, as fields of the old expense and as fields of the form. The date isn't
 * among them, as it comes in by `day`.
 */
const FIELDS = ['category', 'account_id', 'description', 'payment_method', 'party_id', 'cash_account_id'];

/** Tax comes by its rate, which nobody knows any more: then amount and tax are entered together, as in any expense. */
function enteredIn(expense: Fields): readonly EnteredField[] {
  const text = (name: string) => String(expense[name] ?? '');
  // Any digit but zero means that there was tax: "15.00" leaves the amount to be typed anew,
  // "0.00" carries it over.
  const names = /[1-9]/.test(text('tax_amount')) ? FIELDS : ['amount', ...FIELDS];
  // This form writes the description before the notes.
  const [notes, before] = [text('notes'), text('description')];
  // From "Tea — for guests" with the description "Tea" only "for guests" remains, and from "Tea"
  // alone nothing. Without this the description would be written into the notes twice on saving.
  // Notes that begin otherwise stay whole.
  const rest = notes.startsWith(before) ? notes.slice(before.length).replace(/^ — /, '') : notes;
  const entered = [...names.map((name) => [name, text(name)] as const), ['notes', rest] as const];
  return entered.map(([name, value]) => ({ name, value, label: undefined }));
}

const REOPEN = 'Sync first, then open this form again. What you entered is kept.';
const NO_SETTLEMENT = 'Your accounts aren’t on this device yet. Sync first, then save.';
const ON_DEVICE = 'Expense saved on this device. It is listed here once the connection is back.';
const OFFLINE = 'This expense needs a connection. What you entered is kept: connect, then save again.';

function questionFor({ body, total, credited }: Expense, currency: string): Question {
  const money = (amount: unknown) => fmt.money(String(amount), currency, String(body.expense_date));
  return {
    title: 'Save this expense?',
    message: [
      '{date} · {net} and {tax} tax. {total} from {account}.',
      {
        date: String(body.expense_date),
        net: money(body.amount),
        tax: money(body.tax_amount),
        account: credited,
        total: money(total),
      },
    ],
    confirmText: 'Save expense',
  };
}

/**
 * Both false and 0 mean closed; an account that doesn't say counts as open.
 */
const isOpen = ({ active }: Choice) => active !== false && active !== 0;

async function readLists(dialog: Dialog, instruction?: CommandDraft) {
  // All four are asked for at once. A failure to read the accounts stops the form in either case,
  // and for an instruction so does a failure of the sources.
  const [accounts, suppliers = [], rates, sources] = await Promise.all([
    choicesOf(dialog, 'accounts'),
    unlessOff(choicesOf(dialog, 'suppliers')),
    // Without them the tax is typed.
    instruction ? [] : dialog.get('/tax/rates').catch(() => []),
    // Without them the usual accounts pay.
    instruction ? readSources(dialog) : readSources(dialog).catch(() => []),
  ]);
  // Only these can be chosen as what the money was for. The full list is returned beside them,
  // since the settling accounts are of other types.
  const heads = accounts.filter((account) => account.type === 'Expense' && isOpen(account));
  if (instruction) {
    const { account_id, account_code, party_id } = instruction;
    // Id and code must both fit: an account whose code has changed since the instruction was
    // written is refused.
    const isThere = heads.some(({ id, code }) => id === account_id && String(code) === account_code);
    if (!isThere || (party_id && !suppliers.some(({ id }) => id === party_id))) {
      throw new Error('That account or supplier isn’t there any more.');
    }
  }
  return { accounts, heads, suppliers, sources, rates: (isList(rates) ? rates : []) as Rows<TaxRateRow> };
}

async function readSources({ get }: Pick<Place, 'get'>): Promise<readonly Choice[]> {
  const sources = validators.array(await get('/payment-sources'), 'GET /payment-sources').map(fieldsOf);
  return sources.map((source) => {
    // One unfit source refuses the whole list. A typed expense then goes on with no sources, while
    // an instruction stops.
    const { id, method } = source;
    if (!isDocumentId(id) || !isWayToPay(method)) {
      throw new Error('Payment source list is unconfirmed');
    }
    // The name is replaced by one worked out among all the sources, and the choices and the
    // question then show it.
    return { ...source, id: String(id), name: accountChoice(source, sources) };
  });
}

type Lists = Awaited<ReturnType<typeof readLists>>;

/** A cup of tea is no rent because that stands first. */
const NOT_CHOSEN = 'Choose what it was for…';

function fieldsFor({ heads, suppliers, sources, rates }: Lists, first: string, instruction?: CommandDraft): string {
  // Without an instruction this gives the fallback, so one set of fields serves both ways in.
  const given = (name: string, usual = '') => String(instruction?.[name] ?? usual);
  const day = given('date', first);
  // An instruction names an account but no category, so the category is worked out from the
  // account.
  const category = instruction ? categoryAt(heads.find(({ id }) => id === given('account_id'))) : '';
  const account = recordChoice('account_id', 'Expense account', heads, {
    none: NOT_CHOSEN,
    isRequired: true,
    saved: { id: given('account_id') },
    textOf: (one) => accountChoice(one, heads),
  });
  const supplier = recordChoice('party_id', 'Supplier', suppliers, {
    none: 'No supplier',
    saved: { id: given('party_id') },
  });
  const source = recordChoice('cash_account_id', 'Named cash / bank account', sources, {
    none: 'Choose the account…',
    saved: { id: given('cash_account_id') },
  });
  // The result is wrapped markup, not a plain string. That is why the tax field below takes its
  // `.markup` before it is joined to the rate field.
  const amount = (name: string, label: string, typed: string) =>
    safeHtml(html`<label class="f">${inMarkup(label)}
      <input name="${name}" required inputmode="decimal" autocomplete="off" dir="ltr" data-no-voice value="${typed}"></label>`);
  const taxRate = html`<label class="f">${inMarkup('Tax rate')}<select name="tax_code">${safeHtml(rateOptions(rates, day))}</select></label>`;
  return html`<div class="grid2">
      <div>${amount('amount', 'Amount *', given('amount'))}<p class="hint" role="status" data-total></p></div>
      <label class="f">${inMarkup('Date')}<input type="date" name="expense_date" required value="${day}"></label>
      <label class="f">${inMarkup('Category')}<select name="category" required>${wordOptions([['', NOT_CHOSEN], ...CATEGORY_NAMES], category)}</select></label>
      ${safeHtml(account)}
    </div>
    <label class="f">${inMarkup('Description')}
      <input name="description" maxlength="500" autocomplete="off" dir="auto" value="${instruction ? given('memo') || say('Reviewed expense') : ''}"></label>
    <div class="grid2">
      <label class="f">${inMarkup('Settlement')}<select name="payment_method">${wordOptions(SETTLEMENTS, given('payment_method', 'cash'))}</select></label>
      ${safeHtml(supplier)}
      ${safeHtml(taxFields((instruction ? '' : taxRate) + amount('tax_amount', 'Tax amount', '0').markup))}
    </div>
    <div data-source>${safeHtml(source)}</div>
    ${safeHtml(instruction ? html`<p class="hint">${inMarkup(NET_NOTE)}</p>` : html`<p class="hint" role="status" data-settlement></p>`)}
    <label class="f">${inMarkup('Notes')}<textarea name="notes" rows="2" maxlength="1400" dir="auto"></textarea></label>`;
}

/**
 * Category and account say nearly the same: what the person chooses proposes the other, until they choose that too. What stands
 * there from before was chosen.
 */
export function matchAccount(form: HTMLFormElement, heads: readonly Choice[]): void {
  const category = part<HTMLSelectElement>(form, '[name="category"]');
  const account = part<HTMLSelectElement>(form, '[name="account_id"]');
  // An account that is already filled in marks both fields as chosen, so neither is changed by a
  // proposal.
  const chosen = new Set(account.value ? [category, account] : []);
  const follow = (from: HTMLSelectElement, other: HTMLSelectElement, proposed: () => string | undefined) =>
    from.addEventListener('input', () => {
      // Whoever changes a field has chosen it, and from then on it is no longer proposed to. If
      // Rent is picked first, the account follows; if the person then picks another account, a
      // later change of category leaves that alone.
      chosen.add(from);
      const value = proposed();
      // Setting a value from code fires no input event, so a proposal doesn't count as a choice. A
      // value that the other list doesn't have is passed over.
      if (!chosen.has(other) && [...other.options].some((option) => option.value === value)) other.value = value ?? '';
    });
  // An emptied category proposes the empty choice, which takes back an account that was only
  // proposed.
  follow(category, account, () => category.value && headOf(category.value, heads)?.id);
  follow(account, category, () => categoryAt(heads.find(({ id }) => id === account.value)));
}

/** The tax comes to the amount by itself, and its field may be out of sight: what is paid altogether stands by the amount. */
function totalOf(form: HTMLFormElement, currency: string): Phrase {
  const [net, tax, day] = ['amount', 'tax_amount', 'expense_date'].map(
    (name) => part<HTMLInputElement>(form, `[name="${name}"]`).value,
  );
  try {
    // The preview reads the amounts as the request does, so both come to the same total.
    const typed = [net, tax].map((amount) => decimalString(typedNumber(amount ?? '')));
    // Without tax the total is the amount itself and nothing is shown. With 100 and a tax of 15
    // the line gives 115.
    if (amountMinor(typed[1], currency, day) === 0n) return '';
    return ['{amount} with tax', { amount: fmt.money(sumAmounts(typed, currency, day), currency, day) }];
  } catch {
    // Saving says what is wrong with them.
    return '';
  }
}

const NET_NOTE = 'Write the amount without tax, and the tax beside it. Zarlen sends no money itself.';

/** What is owed is paid from no account yet. */
function showSource(form: HTMLFormElement): void {
  const host = part(form, '[data-source]');
  const isOwed = part<HTMLSelectElement>(form, '[name="payment_method"]').value === 'ap';
  host.hidden = isOwed;
  // A required field that is hidden and empty would keep the browser from submitting the form,
  // with nothing to be seen.
  part<HTMLSelectElement>(host, 'select').required = !isOwed;
}

/** Who has several tills or bank accounts says which one pays; it begins with the usual one. */
function offerSources(
  form: HTMLFormElement,
  sources: readonly Choice[],
  settled: (method: string) => Choice | undefined,
): void {
  const method = part<HTMLSelectElement>(form, '[name="payment_method"]').value;
  const host = part(form, '[data-source]');
  const field = part<HTMLSelectElement>(host, 'select');
  // A source in another currency isn't offered, since the expense is written in the currency of
  // the books.
  const fitting = sources.filter((source) => source.method === method && source.currency === summaryCurrency());
  // With one fitting source there is nothing to choose, so the field is out of sight. Its value is
  // still set below and still read by the request.
  host.hidden = fitting.length < 2;
  for (const option of field.options) {
    option.hidden = !fitting.some(({ id }) => id === option.value);
    // Some browsers show hidden options all the same; disabled ones can't be picked there either.
    option.disabled = option.hidden;
  }
  // A choice that still fits is kept. After a change from cash to bank the till no longer fits,
  // and the usual bank takes its place.
  if (fitting.some(({ id }) => id === field.value)) return;
  // A list that was kept for offline may know another main bank.
  const usual = settled(method);
  // If the usual account isn't among the fitting ones, the field is left empty. The request then
  // names no source and falls back on the usual account.
  field.value = fitting.find(({ id }) => id === usual?.id)?.id ?? '';
}
