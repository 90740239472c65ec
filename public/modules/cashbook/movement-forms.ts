/*
 * Lets somebody write down a bank movement or a transfer between two accounts, either by hand or
 * from an instruction that fills the form. bankingTxModal and moveModal pick the accounts and the
 * first values, and describe their differences as a MovementForm. openMovement does the rest for
 * both: it looks up a movement that is still held, opens the form, builds the request and judges
 * the answer. The form's own terms runs while the request is built, and its proves only once an
 * answer is there.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Place } from '../../components/page.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import { type BankAccount, bankAmount } from '../../services/bank-account-contract.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountName } from '../../services/ledger/account-name.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import type { Transport } from '../../shared/http-client.ts';

export interface MovementStart {
  /** Those of the business, as the server lists them now. */
  readonly banks: readonly BankAccount[];
  /** What fills the form at first, and reviews what is sent. */
  readonly instruction?: CommandDraft | undefined;
}

/** Records cash that was put into a bank or taken out of it, a charge of the bank or its interest. */
export async function bankingTxModal(
  place: Place,
  { banks, instruction }: MovementStart,
  saved: () => unknown,
): Promise<void> {
  const accounts = inBusinessCurrency(banks);
  if (accounts.length === 0) {
    place.toast('Add a bank account first.', 'warn');
    return;
  }
  // The cash comes from the drawer by itself.
  const bank = accounts.find((account) => account.account_code !== AccountCode.Cash) ?? accounts[0];
  // The keys are the names of the form's fields, since begun looks values up by field name. If the
  // drawer is the only account it is preselected all the same, and terms then refuses a deposit or
  // withdrawal on it.
  const begun = beginning(instruction, { type: 'deposit', bank_account_id: bank?.id ?? '' });
  await openMovement(place, { banks, instruction }, saved, {
    kind: 'transaction',
    title: 'Record bank movement',
    about: MOVEMENT_NOTE,
    fields: html`<label class="f">${inMarkup('Movement')}<select name="type">${wordOptions(TYPES, begun('type'))}</select></label>
      ${accountField('bank_account_id', 'Account', accounts, begun('bank_account_id'))}
      <div class="grid2">${amountField('amount', 'Amount *', begun('amount'))}${dayField(begun('date'))}</div>
      ${memoField(begun('memo'))}`,
    send: 'Record movement',
    unconfirmed: 'It isn’t known whether this was saved',
    // Called while the request is being built, so a WrongField thrown here stops the movement
    // before it is sent.
    terms(text, amount) {
      const [type, bank_account_id] = [text('type'), text('bank_account_id')];
      const account = accounts.find(({ id }) => id === bank_account_id);
      if (!account) throw new WrongField('bank_account_id', 'Choose the account');
      const isCash = type === 'deposit' || type === 'withdrawal';
      // A deposit or withdrawal has the drawer as its other side already. With the drawer chosen
      // as the account, too, the cash would move from the drawer into the drawer. A charge or
      // interest has no such other side and isn't checked for this.
      if (isCash && account.account_code === AccountCode.Cash) {
        throw new WrongField(
          'bank_account_id',
          'Choose a bank account: the cash comes from the drawer, or goes there.',
        );
      }
      return { type, bank_account_id, amount: amount('amount', true) };
    },
    // Both are compared as text, so the answer has to repeat the amount in the very form in which
    // bankAmount wrote it.
    proves: (answer, { type, amount }) => answer.type === type && answer.amount === amount,
  });
}

/** Moves money from one account of the business to another. What the bank takes for it is kept apart. */
export async function moveModal(
  place: Place,
  { banks, instruction }: MovementStart,
  saved: () => unknown,
): Promise<void> {
  const accounts = inBusinessCurrency(banks);
  const [first, second] = accounts;
  // The form begins with the first two accounts, and terms demands two different ones, so a single
  // account could never be sent.
  if (!first || !second) {
    place.toast('Add two accounts in the business currency before transferring.', 'warn');
    return;
  }
  // The fee starts at 0 for a form filled by hand. An instruction that names no fee yields an
  // empty text instead, which is why the field below falls back to 0: it is required and couldn't
  // be sent empty.
  const begun = beginning(instruction, { from: first.id, to: second.id, transfer_fee: '0' });
  await openMovement(place, { banks, instruction }, saved, {
    kind: 'move',
    title: 'Transfer between accounts',
    about: '{currency}. Write the fee of the bank apart from the amount.',
    fields: html`<div class="grid2">${accountField('from', ['From', { meaning: 'where' }], accounts, begun('from'))}${accountField('to', ['To', { meaning: 'where' }], accounts, begun('to'))}
        ${amountField('amount', 'Amount *', begun('amount'))}${amountField('transfer_fee', 'Transfer fee', begun('transfer_fee') || '0')}</div>
      ${dayField(begun('date'))}${memoField(begun('memo'))}`,
    send: 'Record transfer',
    unconfirmed: 'It isn’t known whether this was saved',
    terms(text, amount) {
      const [from, to] = [text('from'), text('to')];
      // Both ends are looked up in the accounts that were offered, so an id from elsewhere is
      // refused just as two equal ones are.
      const isListed = [from, to].every((id) => accounts.some((account) => account.id === id));
      if (from === to || !isListed) throw new WrongField('to', 'Choose two different current accounts');
      // Only the amount is asked to be positive; the fee may be 0.
      return { from, to, amount: amount('amount', true), transfer_fee: amount('transfer_fee') };
    },
    // The answer uses other names than the request: moved stands against amount, and fee against
    // transfer_fee.
    proves: (answer, { amount, transfer_fee: fee }) => answer.moved === amount && answer.fee === fee,
  });
}

/**
 * Amounts stay text from the form to the comparison with the answer, so no rounding can come in
 * between.
 */
type Terms = Readonly<Record<string, string>>;

interface Movement extends ReviewedRequest {
  readonly body: Terms;
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

/**
 * All in which the two forms differ. Date, memo, id, sending and the check of the ids belong to
 * openMovement, so terms returns just the fields that are left.
 */
interface MovementForm {
  /** The end of its path. */
  readonly kind: 'transaction' | 'move';
  readonly title: string;
  readonly about: string;
  readonly fields: string;
  readonly send: string;
  readonly unconfirmed: string;
  /** Reads what only this form has. */
  terms(text: (name: string) => string, amount: (name: string, positive?: boolean) => string): Terms;
  /** Whether the answer tells of the very movement. */
  proves(answer: ReturnType<typeof fieldsOf>, sent: Terms): boolean;
}

async function openMovement(
  place: Place,
  { instruction }: MovementStart,
  saved: () => unknown,
  { kind, title, about, fields, send, unconfirmed, terms, proves }: MovementForm,
): Promise<void> {
  const currency = summaryCurrency() ?? '';
  // Undefined for a form filled by hand, and then dropped from the key below: a transfer by hand
  // is held under bank-movement:move, one from review r1 under bank-movement:move:r1.
  const review = instruction?.command_review_id;
  // An instruction is a movement of its own: the one that was open before waits.
  const held = heldRecord<Movement>(['bank-movement', kind, review].filter(Boolean).join(':'));
  // The transport of a movement that is already held goes first, and a new one is made only when
  // nothing is held. Without an instruction both are missing, and calls is undefined.
  const calls =
    held.intent?.calls ??
    (instruction && commandReviewTransport(review, { operation: String(instruction.command_operation ?? '') }));
  const dialog = place.dialog(calls);
  // Only a form filled by hand keeps a draft. With an instruction the first values come from
  // there, and an older draft would compete with them.
  const draft = instruction
    ? undefined
    : await keepForm(`trade:bank-${kind}`, { isSent: held.intent !== null, lines: () => [] });
  // The kept form was awaited, and the dialog may have gone in the meantime. This has to come
  // before anything is put into it.
  dialog.assertActive();
  openHeldForm<Movement>(dialog, held, {
    title,
    draft,
    terms: html`<p>${inMarkup([about, { currency }])}</p>`,
    fields,
    texts: {
      send,
      retry: 'Retry same movement',
      saving: 'Saving…',
      offline: 'Reconnect before saving to the book.',
      held: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      unconfirmed,
    },
    // Builds the body from the shared fields and those of terms. The date is read first because
    // bankAmount takes it along with the currency, and checked ties a bad amount to the name of
    // its field.
    request(typed) {
      const text = (name: string) => String(typed.get(name) ?? '').trim();
      const date = text('date');
      const amount = (name: string, positive = false) =>
        checked(name, () => bankAmount(typedNumber(text(name)), currency, date, positive));
      const body = { id: newDocumentId(), ...terms(text, amount), date, memo: String(typed.get('memo') ?? '') };
      // The transport travels with the request, so that a later opening finds it in held.intent
      // and sends through the same one.
      return { path: `/cashbook/${kind}`, body, calls };
    },
    ...(instruction && { question: ({ body }) => questionFor(body, currency) }),
    // An answer counts as success only if id and entry_id are both the id that was sent and the
    // form's own proof holds. An answer about another movement, or with another amount, is not
    // accepted.
    accepts(answer, { body }) {
      const saved = fieldsOf(answer);
      return saved.id === body.id && saved.entry_id === body.id && proves(saved, body);
    },
    saved: () => ({ notice: kind === 'move' ? 'Transfer recorded' : 'Movement recorded', after: saved }),
  });
}

/**
 * A plain movement has no transfer_fee, so it gets the question without one. A transfer without
 * cost still carries a text such as 0, which is truthy, so its question names the fee. The word
 * that String makes of a missing fee is never seen, as the first question has no place for it.
 */
const questionFor = ({ amount, date, transfer_fee: fee }: Terms, currency: string): Question => ({
  title: 'Confirm bank movement',
  message: [
    fee ? TRANSFER_QUESTION : MOVEMENT_QUESTION,
    { amount: `${currency} ${amount}`, date: fmt.date(date), fee: String(fee) },
  ],
  confirmText: 'Save',
});

const MOVEMENT_QUESTION = '{amount} on {date}. This only writes it down. Zarlen sends no money itself.';
const TRANSFER_QUESTION =
  '{amount} on {date}, and a fee of {fee}. This only writes it down. Zarlen sends no money itself.';
const MOVEMENT_NOTE =
  '{currency}. Cash that you took to the bank or from there, a charge of the bank, or its interest. To move money between two of your accounts, use Transfer.';

/**
 * The first word of each pair is what the form submits as type. terms compares against deposit and
 * withdrawal literally, so renaming one here means changing it there.
 */
const TYPES = [
  ['deposit', 'Cash deposited to bank'],
  ['withdrawal', 'Cash withdrawn from bank'],
  ['charge', 'Bank charge'],
  ['interest', 'Interest received'],
] as const;

/**
 * The typed amount is read in the business currency, and the request names no currency. An account
 * in another one must therefore not be offered, or the same figure would be booked there with
 * another worth.
 */
const inBusinessCurrency = (banks: readonly BankAccount[]) =>
  banks.filter(({ currency }) => currency === summaryCurrency());

/** What stands in a field at first. An instruction leaves empty what it doesn't say. */
const beginning =
  (instruction: CommandDraft | undefined, usual: Terms) =>
  (name: string): string =>
    String((instruction ? instruction[name] : { date: fiscalToday(), ...usual }[name]) ?? '');

/**
 * The options carry the account ids, which terms looks up again when the form is sent. The
 * currency is shown beside each name.
 */
function accountField(name: string, label: Phrase, accounts: readonly BankAccount[], chosen: string): TrustedMarkup {
  const options = accounts.map(
    (bank) =>
      html`<option value="${bank.id}" dir="auto" data-no-i18n ${safeHtml(bank.id === chosen ? 'selected' : '')}>${accountName({ c: bank.account_code, n: bank.name })} · ${bank.currency}</option>`,
  );
  return safeHtml(
    html`<label class="f">${inMarkup(label)}<select name="${name}">${safeHtml(options.join(''))}</select></label>`,
  );
}

/**
 * Also used for the fee, which is therefore required as well and has to start with a figure.
 */
const amountField = (name: string, label: string, typed: string) =>
  safeHtml(html`<label class="f">${inMarkup(label)}
    <input name="${name}" required inputmode="decimal" autocomplete="off" dir="ltr" data-no-voice value="${typed}"></label>`);

const dayField = (day: string) =>
  safeHtml(html`<label class="f">${inMarkup('Date *')}<input type="date" name="date" required value="${day}"></label>`);

const memoField = (memo: string) =>
  safeHtml(
    html`<label class="f">${inMarkup('Memo')}<input name="memo" maxlength="2000" autocomplete="off" dir="auto" value="${memo}"></label>`,
  );
