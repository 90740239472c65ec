/*
 * Fetches the accounts that hold money, asks in one form what lies in them, and posts the openings
 * that follow from the answers. readMoney turns the answer into Money rows, and the markup
 * functions divide these by whether an opening was stated before. What a typed amount means
 * depends on the same distinction: the content of today while there is no opening, the opening
 * itself afterwards. Both preview and request read the fields through typedIn, so the line under a
 * field and the amount that is sent come from the same reading.
 */
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import {
  amountIn,
  dayOr,
  fieldsOf,
  isIdentityText,
  isList,
  must,
  optional,
  readFields,
  readRows,
} from '../../services/answers/answer-reading.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { typedNumber, ungrouped } from '../../services/exact-input.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountName } from '../../services/ledger/account-name.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import { pageMoney } from '../../shared/money.ts';

/** A till or bank account with what the books count there, and what of it was there when the shop began. */
interface Money {
  readonly id: string;
  readonly name: string;
  /**
   * Only these are held to the rule that neither the opening nor what is left today may be below
   * zero. For other accounts a negative figure passes.
   */
  readonly isCash: boolean;
  /**
   * In minor units, and with the opening already in it once one was stated. That is why leftToday
   * takes the old opening off before it adds the new one.
   */
  readonly balance: bigint;
  /** Nothing, until somebody has said it. */
  readonly opening: bigint | undefined;
}

/**
 * Asks once what lies in the drawer and at the bank. What the books have counted there since is taken off: the rest was there
 * when the shop began, and the till, Home and the statements count it from then on. An amount that was typed wrongly is put right
 * in the same place.
 */
export async function openMoneyOpenings(place: Place, changed: () => unknown): Promise<void> {
  const currency = summaryCurrency() ?? '';
  const dialog = place.dialog();
  const { day, accounts, others } = readMoney(await dialog.get('/opening-balances/money'), currency);
  const isStated = ({ opening }: Money) => opening !== undefined;
  // Decides more than the title: once every account has an opening, the questions about today and
  // the date field are left out, and request no longer looks at pending uploads.
  const isBegun = accounts.every(isStated);

  openHeldForm(dialog, heldRecord('money-openings'), {
    title: isBegun ? BEGAN : 'What do you have today?',
    fields: html`${safeHtml(isBegun ? '' : todayMarkup(accounts, currency) + dayField(day))}
      ${safeHtml(accounts.some(isStated) ? beganMarkup(accounts.filter(isStated), currency, isBegun) : '')}
      ${others ? safeHtml(html`<p class="hint">${inMarkup([FOREIGN, { currency }])}</p>`) : ''}`,
    texts: {
      send: 'Save',
      retry: 'Save again',
      offline: 'Connect before you enter this.',
      unconfirmed: 'Nobody knows yet whether this was saved. Save again: it is never counted twice.',
    },
    // Works out the line under each field while somebody types, without sending anything. Each
    // account has a try of its own, so a half-typed amount clears its own line and leaves the
    // others standing.
    preview(form) {
      for (const account of accounts) {
        const told = part(form, `[data-told="${account.id}"]`);
        try {
          const typed = typedIn(new FormData(form), account, currency);
          tell(told, ...(typed === undefined ? [] : resultOf(account, typed, currency)));
        } catch {
          // What is half typed is no amount yet.
          told.replaceChildren();
        }
      }
      return true;
    },
    // Collects the accounts whose amount was newly stated or changed, and throws before a body
    // exists if one of them can't be right. The errors name the account id, which is also the name
    // of the input they belong to.
    request(typed) {
      const stated = accounts.flatMap((account) => {
        const amount = checked(account.id, () => typedIn(typed, account, currency));
        if (amount === undefined) return [];
        const opening = openingFrom(account, amount);
        // If the books counted 500 in the drawer and 300 is typed, the opening would be -200, so
        // some outflow was never entered. The next check matters for corrections: with a balance
        // of 200 and an opening of 500, a new opening of 100 would leave -200 today.
        if (account.isCash && opening < 0n) throw new WrongField(account.id, TOO_LITTLE);
        if (account.isCash && leftToday(account, opening) < 0n) throw new WrongField(account.id, NOT_TODAY);
        const text = (minor: bigint) => pageMoney().format(minor, currency);
        // Beside the new opening goes the one that this form was showing, or zero where none had
        // been stated.
        return { account_id: account.id, opening: text(opening), seen: text(account.opening ?? 0n) };
      });
      const [first] = accounts;
      // Fields that are empty or unchanged were dropped above, so this is also reached when
      // somebody saves a correction form without changing it. The message is tied to the first
      // account.
      if (stated.length === 0) throw new WrongField(first?.id ?? '', 'Write what lies there. Nothing at all is 0.');
      // A first opening is the typed amount less the counted balance, so records that haven't
      // arrived yet would be mistaken for money from before. With 1000 in the drawer, 300 counted
      // and a sale of 200 still waiting, the opening would come out as 700 instead of 500. A
      // correction states the opening directly and doesn't depend on this.
      if (!isBegun && (globalThis.__ZARLEN_V6_LOCAL__?.pendingCount() ?? 0) > 0) throw new Error(ON_THEIR_WAY);
      const entry_date = typed.get('entry_date');
      // The day is left out of the body where the form had no date field. The id made here is the
      // one that accepts looks for in the answer.
      const body = { id: newDocumentId(), accounts: stated, ...(entry_date && { entry_date }) };
      return { path: '/opening-balances/money', body };
    },
    accepts: (answer, { body }) => fieldsOf(answer).id === body.id,
    saved: () => ({ notice: 'Saved. Your books count it from the day you began.', after: changed }),
  });
}

const BEGAN = 'What did you have when you began?';
const COUNTED =
  'Did you count the drawer today, and it doesn’t agree? Don’t change this. Write what is missing as an expense, and what is too much as other income.';
const NOT_TODAY =
  'With that, there would be less than nothing in the drawer today. Write what lay there on the first day, not what you count now.';
const FOREIGN = 'Accounts in another currency than {currency} aren’t asked for here.';
const TOO_LITTLE =
  'The books count more there than you found. First enter what was taken out, such as an expense, then count again.';
const ON_THEIR_WAY =
  'Some records of this device are still on their way to the books. Wait until all are uploaded, then save again.';

const UNAVAILABLE = 'What lies in the drawer and at the bank is unavailable';

function readMoney(answer: unknown, currency: string) {
  const { day, accounts } = readFields(fieldsOf(answer), {
    day: dayOr(UNAVAILABLE),
    accounts: must(isList, UNAVAILABLE),
  });
  const rows = readRows(accounts, fieldsOf);
  // Filtered before the amounts are read, because they are all read in this one currency. That
  // rows were dropped is kept in others, and the form then shows a hint about it.
  const own = rows.filter((row) => row.currency === currency);
  const [text, amount] = [must(isIdentityText, UNAVAILABLE), amountIn(currency)];
  return {
    day,
    others: own.length < rows.length,
    accounts: own.map((row): Money => {
      const {
        account_id: id,
        code,
        name,
        ...read
      } = readFields(row, {
        account_id: text,
        code: text,
        name: text,
        balance: amount,
        opening: optional(amount),
      });
      // An opening that the answer lacks stays undefined and doesn't become zero: a first
      // statement is told from a correction by that alone.
      return {
        id,
        name: accountName({ c: code, n: name }),
        isCash: row.type === 'cash',
        balance: amountMinor(read.balance, currency),
        opening: read.opening ? amountMinor(read.opening, currency) : undefined,
      };
    }),
  };
}

/** Nothing where the field is empty, or says what it said before. */
function typedIn(typed: FormData, { id, opening }: Money, currency: string): bigint | undefined {
  const text = String(typed.get(id) ?? '').trim();
  const amount = text ? amountMinor(ungrouped(typedNumber(text)), currency) : undefined;
  // An untouched field still holds the stated opening and so counts as nothing typed. Where no
  // opening exists, a typed 0 differs from undefined and is a real answer.
  return amount === opening ? undefined : amount;
}

/** Who enters it for the first time says what is there now; who puts it right, what was there then. */
const openingFrom = ({ opening, balance }: Money, typed: bigint): bigint =>
  opening === undefined ? typed - balance : typed;

/** What the books count there today once it began with that. */
const leftToday = ({ balance, opening = 0n }: Money, began: bigint): bigint => balance - opening + began;

function resultOf(account: Money, typed: bigint, currency: string) {
  const { balance, opening } = account;
  const amount = (minor: bigint) => minorMoney(minor, currency);
  if (opening !== undefined) {
    // With a balance of 800, an old opening of 500 and 600 typed, this tells of 900.
    return [['Then your books count {amount} there today.', { amount: amount(leftToday(account, typed)) }]] as const;
  }
  // Nothing was counted yet, so the typed amount is the opening as it stands and needs no
  // explanation.
  if (balance === 0n) return [];
  const before = typed - balance;
  const counted = ['Your books have counted {amount} there since you began.', { amount: amount(balance) }] as const;
  // No drawer held less than nothing.
  if (account.isCash && before < 0n) return [counted];
  // With 1000 typed and 300 counted since, the second sentence names 700.
  return [counted, ['So {amount} was there before.', { amount: amount(before) }]] as const;
}

/** Asks for what nobody has said yet. */
function todayMarkup(accounts: readonly Money[], currency: string): string {
  const asked = accounts.filter(({ opening }) => opening === undefined);
  const hint =
    asked.length === accounts.length
      ? 'Count the drawer, and look up what lies at the bank. Leave empty what you don’t use.'
      : 'Leave empty what you don’t use.';
  return html`<p class="hint">${inMarkup(hint)}</p>${safeHtml(asked.map((one) => fieldMarkup(one, currency)).join(''))}`;
}

/** Where something else is asked, too, it is folded away: nobody shall take one question for the other. */
function beganMarkup(accounts: readonly Money[], currency: string, isAlone: boolean): string {
  const fields = html`<p class="hint">${inMarkup(COUNTED)}</p>${safeHtml(accounts.map((one) => fieldMarkup(one, currency)).join(''))}`;
  return isAlone
    ? fields
    : html`<details class="card"><summary>${inMarkup(BEGAN)}</summary>${safeHtml(fields)}</details>`;
}

function fieldMarkup({ id, name, opening }: Money, currency: string) {
  // The wording has to follow the same test as openingFrom: a label that asks for today's amount
  // over a field that is read as the opening would store a wrong figure.
  const question =
    opening === undefined ? '{name}: how much is there now?' : '{name}: how much was there when you began?';
  // Filled with the opening that typedIn compares against, so that leaving it alone sends nothing.
  const value = opening === undefined ? '' : pageMoney().format(opening, currency);
  return html`<label class="f">${inMarkup([question, { name }])}
      <input name="${id}" inputmode="decimal" autocomplete="off" dir="ltr" data-no-voice value="${value}">
      <small class="hint" role="status" data-told="${id}"></small></label>`;
}

/**
 * The browser offers no day after the fiscal today, and the field can't be left empty.
 */
const dayField = (day: string) =>
  html`<label class="f">${inMarkup('The day you began')}
    <input type="date" name="entry_date" required max="${fiscalToday()}" value="${day}"></label>`;
