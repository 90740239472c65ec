/*
 * Receives, refunds and corrects the deposit of a rental agreement, each through a reviewed form
 * that posts to the agreement's address. Receipts and refunds share one form and differ in their
 * wording, the proposed amount and the warning about debt. Before either opens, a suitable
 * liability ledger must exist; if there is none, one is created and the movement starts again. A
 * correction first settles on which day it may be posted, then accepts only an answer that exactly
 * mirrors the original movement.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { readFiscalPeriod } from '../../../packages/accounting-core/offline-sales-context.ts';
import { wayName } from '../../../packages/accounting-core/ways-to-pay.ts';
import { type Choice, choicesOf, recordChoice } from '../../components/choices.ts';
import { majorText, minorMoney } from '../../components/operations/amounts.ts';
import { namesIn, operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page, Place } from '../../components/page.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText, isList, must, refuse } from '../../services/answers/answer-reading.ts';
import { moneyString } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { PRODUCTION_ACCOUNTS } from '../../services/ledger/production-accounts.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import type { AgreementChange } from './agreement-changes.ts';
import { type Agreement, type Movement, movementWord } from './rows.ts';

/** The deposit of an agreement is the customer's money: it goes between cash or bank and a liability, and nowhere else. */

const FORMS = {
  receipt: {
    title: 'Receive rental deposit',
    note: 'Debit cash or bank; credit refundable-deposit liability. No revenue, tax or customer invoice allocation.',
    effect: 'Debit cash/bank and credit deposit liability. No invoice, tax or revenue.',
  },
  refund: {
    title: 'Refund rental deposit',
    note: 'Debit refundable-deposit liability; credit cash or bank. No revenue, tax or customer invoice allocation.',
    effect: 'Debit deposit liability and credit cash/bank. No invoice, tax or revenue.',
  },
} as const;

/**
 * The whole held deposit is to be recorded as refunded, with the part kept back entered as a
 * payment, so the liability is cleared and the debt is reduced separately.
 */
const STILL_OWED =
  '{name} still owes {amount}. Keep {kept} of the money: record the whole deposit as refunded here, and {kept} as a payment on their page.';

export async function moveDeposit(change: AgreementChange, kind: 'receipt' | 'refund'): Promise<void> {
  const { page, agreement, saved } = change;
  const { id, version, title, customer_name, asset, currency, deposit } = agreement;
  const dialog = page.dialog();
  const [sources, accounts] = await Promise.all([choicesOf(dialog, 'sources'), choicesOf(dialog, 'accounts')]);
  // Choices are narrowed before the form is built, so the select cannot offer an unsuitable
  // ledger.
  const ledgers = accounts.filter((account) => isDepositLedger(account, agreement));
  if (ledgers.length === 0) {
    // After the ledger is saved, the whole function runs again and reads the accounts anew, which
    // is how the new ledger comes to be among them.
    return openDepositLedger(page, accounts, () => moveDeposit(change, kind));
  }
  const held = BigInt(deposit.held_minor);
  // Proposes what is still missing for a receipt and all that is held for a refund. Agreed 50000
  // and held 20000, in minor units, gives 30000 to receive or 20000 to refund. The person can
  // change the amount.
  const due = kind === 'receipt' ? BigInt(agreement.deposit_minor) - held : held;
  // Only the title stays in form and is spread into the options; note needs markup around it and
  // effect belongs to the review.
  const { note, effect, ...form } = FORMS[kind];
  // Debt matters only when money goes back, so a receipt counts it as zero and shows no warning.
  const owed = kind === 'refund' ? BigInt(deposit.owed_minor) : 0n;
  // What may be kept is the smaller of debt and deposit: owed 12000 of 50000 held keeps 12000,
  // while owed 70000 keeps 50000 at most.
  const debt = {
    name: customer_name,
    amount: minorMoney(owed, currency),
    kept: minorMoney(owed < held ? owed : held, currency),
  };
  return reviewedOperationForm(dialog, {
    ...form,
    key: `rental-${kind}:${id}`,
    path: `/contracts/${id}/deposits`,
    terms: html`<p>${ownText(customer_name)} · ${ownText(asset.identity)}</p>
      ${safeHtml(owed > 0n ? html`<p class="note">${inMarkup([STILL_OWED, debt])}</p>` : '')}`,
    fields: html`<div class="grid2">
      ${safeHtml(operationField('Deposit movement date', html`<input type="date" name="movement_date" required value="${fiscalToday()}">`))}
      ${safeHtml(operationField('Deposit amount', html`<input name="amount" required inputmode="decimal" value="${majorText(due, currency)}" autocomplete="off">`))}
      ${safeHtml(
        recordChoice('cash_account_id', 'Cash or bank ledger', sources, {
          none: 'Choose cash or bank ledger',
          isRequired: true,
          textOf: ({ name, method }) => `${name} · ${say(wayName(method))}`,
        }),
      )}
      ${safeHtml(
        recordChoice('liability_account_id', 'Refundable-deposit liability ledger', ledgers, {
          none: 'Choose separate liability ledger',
          isRequired: true,
          textOf: accountTitle,
          saved: { id: ledgers.length === 1 ? ledgers[0]?.id : undefined },
        }),
      )}</div>`,
    reason: { label: 'Reason', refusal: 'Give a reason' },
    ready(sheet) {
      // Fills the reason with the form's title only where it is empty, so a reason already there
      // is left alone.
      part<HTMLTextAreaElement>(sheet, '[name="reason"]').value ||= say(form.title);
    },
    note: html`<p class="note">${inMarkup(note)}</p>`,
    // The expected version is that of the agreement as it was shown, and the amount is read in the
    // agreement's currency and must be above zero.
    body: (typed, reason) => ({
      id: newRequestId(),
      expected_version: version,
      kind,
      movement_date: String(typed.get('movement_date')),
      amount: checked('amount', () => moneyString(typed.get('amount'), { currency, positive: true })),
      cash_account_id: String(typed.get('cash_account_id')),
      liability_account_id: String(typed.get('liability_account_id')),
      reason,
    }),
    describe: ({ amount, movement_date: day, cash_account_id, liability_account_id, reason }) => [
      [title, customer_name, `${currency} ${amount}`, fmt.date(day)].join(' · '),
      `${namesIn(sources)(cash_account_id)} ↔ ${namesIn(ledgers)(liability_account_id)}`,
      reason,
      effect,
    ],
    saved,
  });
}

/**
 * Where the search for an unused code begins.
 */
const FIRST_CODE = 2300;

/** Where no account can hold a deposit yet, it is opened on the way. */
function openDepositLedger(page: Page, accounts: readonly Choice[], saved: () => unknown): Promise<void> {
  // Codes are compared as text, whatever type the choices carry them in.
  const taken = new Set(accounts.map((account) => String(account.code)));
  let code = FIRST_CODE;
  // Takes the first gap: with 2300 and 2301 in use, the new account gets 2302.
  while (taken.has(String(code))) code += 1;
  return reviewedOperationForm(page.dialog(), {
    title: 'New Account',
    key: 'rental-deposit-ledger',
    path: '/accounts',
    terms: html`<p class="note">${inMarkup('Create an active separate refundable-deposit liability account first.')}</p>`,
    fields: operationField(
      'Account name',
      html`<input name="name" required maxlength="200" value="${say('Rental deposits')}" dir="auto" autocomplete="off">`,
    ),
    sends: 'Save',
    // The person gives only the name; code and type are fixed here, and the type must be Liability
    // for isDepositLedger to let the account through afterwards.
    body: (typed) => ({ code: String(code), name: String(typed.get('name')).trim(), type: 'Liability' }),
    describe: ({ name }) => [`${code} · ${name}`],
    // An answer without a proper id does not count as an account having been created.
    accepts: (answer) => isIdentityText(fieldsOf(answer).id),
    saved,
  });
}

/** Taxes and accruals have these to themselves. */
const USED_OTHERWISE = new Set<unknown>([AccountCode.TaxPayable, AccountCode.AccruedExpenses]);

/** Production's has a code that a business may have given to deposits. */
const isForProduction = ({ code, name }: Choice) =>
  PRODUCTION_ACCOUNTS.some((account) => account.code === code && account.name === name);

/** A liability of its own, to which nothing else posts by itself. A deposit stays in the one where it began. */
function isDepositLedger(account: Choice, { currency, deposit }: Agreement): boolean {
  const { id, type, code, active, isControl, system, is_tax: isForTax, currency: own } = account;
  // Once the agreement has a deposit ledger, the id alone decides and the tests below no longer
  // apply. Receipts and refunds so meet in one account, and the balance can return to zero.
  if (deposit.liability_account_id) return id === deposit.liability_account_id;
  // Any one of these marks rules the account out, so that deposits do not mix with amounts other
  // parts of the books post there.
  const isUsed = isControl || system || isForTax || USED_OTHERWISE.has(code) || isForProduction(account);
  // An account without a currency of its own serves any agreement; one that has a currency must
  // match. Active has to be exactly true, so a missing value counts as inactive.
  return type === 'Liability' && active === true && !isUsed && (!own || own === currency);
}

/** Takes back a movement that was recorded wrongly. */
export async function correctDeposit({ page, agreement, saved }: AgreementChange, movement: Movement): Promise<void> {
  const { id, version, title, currency } = agreement;
  const { movement_date: day, delta_minor } = movement;
  const dialog = page.dialog();
  // Settled before the form opens, because the day is shown in the terms and sent along. If no day
  // is open, this throws and no form appears.
  const date = await reversalDate(dialog, day);
  const amount = minorMoney(delta_minor, currency, day);
  return reviewedOperationForm(dialog, {
    title: 'Correct deposit movement',
    key: `rental-reverse:${movement.id}:${id}`,
    path: `/contracts/${id}/deposits/${movement.id}/reverse`,
    terms: html`<p>${inMarkup(movementWord(movement))} · <span class="num">${amount}</span> · ${dateMarkup(day)}</p>
      <p>${inMarkup('Correction date')}: ${dateMarkup(date)}</p>`,
    reason: { label: 'Reason', refusal: 'Give a reason' },
    danger: true,
    note: html`<p class="note">${inMarkup('Post the exact opposite of this original deposit movement. The original journal and custody history remain.')}</p>`,
    // Sends the day the person was shown as the expected one, beside the version of the agreement.
    body: (_typed, reason) => ({ id: newRequestId(), expected_version: version, expected_reversal_date: date, reason }),
    describe: ({ reason }) => [
      `${title} · ${say(movementWord(movement))} · ${amount}`,
      ['Correction date {date} · {reason}', { date: fmt.date(date), reason }],
      'Post the exact opposite cash/bank and liability amounts. No invoice or custody change.',
    ],
    // The answer must hold a movement with the opposite amount on the same two accounts. An
    // original of 20000 needs the text -20000, and a refund of -5000 needs 5000; anything else
    // leaves the correction unconfirmed.
    accepts(answer) {
      const opposite = fieldsOf(fieldsOf(answer).movement);
      return (
        opposite.delta_minor === String(-BigInt(delta_minor)) &&
        opposite.cash_account_id === movement.cash_account_id &&
        opposite.liability_account_id === movement.liability_account_id
      );
    },
    unconfirmed: 'Deposit correction is unconfirmed.',
    saved,
  });
}

const UNAVAILABLE = 'Rental data is unavailable.';

/** The movement's own day; today where that is closed. A day is open when its year and its month are. */
export async function reversalDate(place: Pick<Place, 'get'>, own: string): Promise<string> {
  // The periods may come as a bare list or inside an object. One unreadable period refuses the
  // whole answer, since skipping it could make a closed day look open.
  const answer = await place.get('/fiscal-periods');
  const list = isList(answer) ? answer : fieldsOf(answer).periods;
  const periods = must(isList, UNAVAILABLE)(list).map((period) => readFiscalPeriod(period) ?? refuse(UNAVAILABLE));
  const isOpen = (day: string) => {
    // Both ends belong to the period, and a day can lie in several at once, such as a month and
    // its year.
    const around = periods.filter(({ start, end }) => start <= day && end >= day);
    // The length is tested because every is true for an empty list, which would make a day outside
    // all periods look open. An open year with a closed month counts as closed.
    return around.length > 0 && around.every(({ status }) => status === 'open');
  };
  // Where no periods are kept at all, nothing is closed and the movement's own day stands.
  if (periods.length === 0 || isOpen(own)) return own;
  const today = fiscalToday();
  if (isOpen(today)) return today;
  // Neither the original day nor today can take the posting, and no other day is tried.
  throw new Error('No open period is available for this correction.');
}
