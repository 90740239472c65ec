/*
 * Registers one form for each kind of movement and turns what is entered there into a balanced
 * journal entry of two lines. `fieldsOf` draws the fields, `start` connects them to the poster,
 * the spoken words, the party notice and the preview, and `save` builds the entry with `entryOf`
 * and posts it. The fields `first` and `second` are places on screen; the movement's `debit` says
 * which of them is debited. Words for a form that is about to open wait in `ENTRY_PREFILL` until
 * `start` takes them.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase } from '../../../core/phrases.ts';
import { forgetVoiceDraft } from '../../../services/commands/shell-qv-words.ts';
import {
  accountField,
  type Choice,
  choiceField,
  dateField,
  type Field,
  fieldForm,
  fieldId,
  markupField,
  moneyField,
  noteField,
  refused,
  refuseField,
  textField,
  typedIn,
} from '../../../services/forms/shell-form-runtime.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { jvBlankLine } from '../../../services/ledger/shell-journal-voucher.ts';
import type { JournalPoster } from '../../../services/ledger/shell-reviewed-journal.ts';
import type { AccountHead } from '../../../shared/shell-records.ts';
import type { SpokenEntry } from '../../../shared/voice-entry.ts';
import type { Shell } from '../context.ts';
import { normName } from '../lookups.ts';
import { type Account, accountsAgainst, moneyAccounts, spokenAccounts } from './money-accounts.ts';
import { creditOf, MOVEMENTS, type MoneyFormKind, type Movement } from './money-movements.ts';
import { partyMatch, showPartyNotice } from './party-notice.ts';
import { spokenFields } from './spoken-entry.ts';

/** Money out, money in and transfers: everyday journal entries of two lines. */
export interface MoneyFormFunctions {
  /** Opens one of the forms and fills it from these words. */
  openSpokenEntry(kind: MoneyFormKind, words: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends MoneyFormFunctions {}
}

const KINDS = Object.keys(MOVEMENTS) as MoneyFormKind[];
/** The forms as the reader of sentences calls them. */
const SPOKEN_KINDS = { payment: 'payout', receipt: 'payin', transfer: 'xfer' } as const;
const REVIEW = 'Review transaction type, party, amount, {currency}, date and both accounts before saving.';

export function installMoneyForms(shell: Shell): MoneyFormFunctions {
  const { $, S, FORMS_STATE: FORMS } = shell;
  /** The words with which the next form opens. */
  let ENTRY_PREFILL = '';
  // One poster for all the forms: `start` replaces it at each opening, and `save` posts through
  // it.
  let post: JournalPoster | undefined;

  const control = (name: string) => $<HTMLInputElement | HTMLSelectElement>(`#${fieldId(name)}`);
  const typed = (name: string) => typedIn(fieldId(name), shell);
  // An absent value empties the field, and a field that this form doesn't have is passed over. A
  // select shows no choice when the value isn't among its options.
  function write(name: string, value: string | null | undefined): void {
    const field = control(name);
    if (field) field.value = value ?? '';
  }

  function fillFields(kind: MoneyFormKind, entry: SpokenEntry): readonly Phrase[] {
    const movement = MOVEMENTS[kind];
    write('amount', entry.amount);
    // `debit` holds the name of a field: at 'second', the debited account is written into the
    // second field and the credited one into the first.
    write(movement.debit, entry.debit?.code);
    write(creditOf(movement), entry.credit?.code);
    if (movement.party) write('party', entry.payee);
    // That of a transfer names both accounts; without one of them it is written anew when the entry is saved.
    const isWhole = kind !== 'xfer' || (entry.debit?.code && entry.credit?.code);
    if (entry.narration && isWhole) write('memo', entry.narration);
    // A spoken 'receipt' maps to 'payin': in that form nothing is remarked, in 'payout' the person
    // is asked to confirm. The fields are filled either way.
    if (!entry.kind || SPOKEN_KINDS[entry.kind] === kind) return [];
    return ['The words suggest another transaction type. Confirm the selected type and choose the correct accounts.'];
  }

  /** Gives the amount as it was typed: the rules of the voucher read it. */
  const amountField: Field<string> = {
    draw: moneyField('Amount').draw,
    read(id) {
      const amount = typedIn(id, shell);
      // Null counts as zero here, so unreadable text and "0" are both refused.
      const isPositive = (shell.jvMinor(amount) ?? 0n) > 0n;
      return isPositive ? amount : refused(id, shell, 'Enter the amount as a positive figure');
    },
  };

  // `first` offers the cash and bank accounts; `second` offers what the movement allows, which is
  // cash and bank again where its `against` is empty. `control`, `typed` and `drawPreview` find
  // the fields by these keys, so a renamed key must change there too.
  function fieldsOf(kind: MoneyFormKind) {
    const movement = MOVEMENTS[kind];
    const { example, first, second, party, road } = movement;
    const needs = kind === 'xfer' ? 'Choose both accounts' : 'Choose the account for each side';
    return {
      kind: choiceField(
        'Transaction type',
        KINDS.map((other): Choice => [other, MOVEMENTS[other].title]),
        { value: kind },
      ),
      ...spokenFields('Say it', example, 'Fill from my words'),
      amount: amountField,
      first: accountField(first, moneyAccounts(), { needs }),
      party: party ? textField(party, { max: 80 }) : markupField(''),
      second: accountField(second, accountsAgainst(shell, movement), { needs }),
      date: dateField('Date'),
      reference: textField('Reference (optional)', { max: 120 }),
      review: noteField([REVIEW, { currency: S.cur }]),
      memo: textField('Narration', { max: 200 }),
      preview: markupField(html`<table class="table posts-as" id="${fieldId('preview')}"></table>`),
      road: markupField(
        road
          ? html`<p class="two-ends">${inMarkup(road.question)}
              <button type="button" class="btn" data-sheet="${road.form}">${inMarkup(road.button)}</button></p>`
          : '',
      ),
    };
  }

  function start(kind: MoneyFormKind): void {
    const movement = MOVEMENTS[kind];
    post = shell.reviewedShellJournal();
    const preview = () => drawPreview(shell, movement);
    const notice = () => showPartyNotice(shell, movement);
    const fill = shell.bindSpokenEntry({
      accounts: () => spokenAccounts(shell),
      fill: (entry) => fillFields(kind, entry),
      ready: 'Check the entry below, then tap Save.',
      // Values written by code raise no change or input event, so the listeners below don't run
      // for them.
      filled() {
        notice();
        preview();
      },
    });
    // Opens the form of the chosen type and takes only the words along; amounts and accounts
    // picked by hand are not passed on. The control is looked up again for the focus, since the
    // new form has its own.
    control('kind')?.addEventListener('change', () => {
      openSpokenEntry(typed('kind') as MoneyFormKind, typed('words'));
      control('kind')?.focus();
    });
    control('party')?.addEventListener('change', notice);
    for (const name of ['amount', 'first', 'second']) control(name)?.addEventListener('input', preview);
    // One listener on the surrounding element serves the button whenever it is drawn. The match is
    // looked up again at the click, since the party may have been changed in between.
    $(`#${fieldId('heard')}`)?.addEventListener('click', ({ target }) => {
      if (!(target instanceof Element) || !target.closest('[data-record-party]')) return;
      const match = partyMatch(shell, movement);
      if (match?.form) shell.openEntryPartyPayment(match.form, match.party.c, typed('amount'));
    });

    const words = ENTRY_PREFILL;
    // Used once: the next form that opens without words must start empty.
    ENTRY_PREFILL = '';
    write('words', words);
    if (words) fill();
    else preview();
  }

  function openSpokenEntry(kind: MoneyFormKind, words: string): void {
    // Set before the form opens, because `start` takes the words as soon as it runs.
    ENTRY_PREFILL = words;
    shell.openForm(kind);
  }

  for (const kind of KINDS) {
    const movement = MOVEMENTS[kind];
    FORMS[kind] = fieldForm(shell, {
      t: movement.title,
      s: movement.subtitle,
      fields: () => fieldsOf(kind),
      live: () => start(kind),
      async save(entered) {
        // Both lists can hold the same account, and debit and credit on one account would cancel
        // each other out.
        if (entered.first.c === entered.second.c) {
          return refuseField(shell, 'second', 'The two accounts must be different');
        }
        // The accounts offered here leave out the control accounts, so this entry would not change
        // what a known party owes or is owed.
        if (showPartyNotice(shell, movement)) {
          const sentence = `This person is in your khata: record their payment from the button above, not as ${movement.isNot}.`;
          return refuseField(shell, 'party', sentence);
        }
        const entry = entryOf(shell, kind, entered);
        if ('error' in entry) {
          shell.toast(entry.error);
          return false;
        }
        // Anything but true, a missing poster included, counts as not saved, and the voice draft
        // is then kept.
        const isSaved = (await post?.(entry)) === true;
        if (isSaved) void forgetVoiceDraft(entered.words);
        return isSaved;
      },
    });
  }

  return { openSpokenEntry };
}

/** Shows the entry that the fields come to. */
function drawPreview(shell: Shell, movement: Movement): void {
  const preview = shell.$(`#${fieldId('preview')}`);
  if (!preview) return;
  const typed = (name: string) => typedIn(fieldId(name), shell);
  const minor = shell.jvMinor(typed('amount'));
  // Null and zero both show the dash.
  const amount = minor ? shell.majorOf(minor) : '—';
  const nameOf = (head: AccountHead | null) =>
    safeHtml(head ? html`<bdi>${accountName(head)}</bdi>` : html`<i>${inMarkup('choose an account')}</i>`);
  // With `debit` at 'second' and an amount of 500, the second account stands in the debit row and
  // the first in the credit row, each with 500.
  const [debit, credit] = [movement.debit, creditOf(movement)].map((place) => nameOf(shell.acctOf(typed(place))));
  preview.innerHTML = html`<thead>
      <tr><th>${inMarkup('Posts as')}</th><th class="num">${inMarkup('Debit')}</th><th class="num">${inMarkup('Credit')}</th></tr>
    </thead>
    <tbody>
      <tr><td>${debit}</td><td class="num">${amount}</td><td></td></tr>
      <tr><td>${credit}</td><td></td><td class="num">${amount}</td></tr>
    </tbody>`;
}

/** Money that moved, as the person entered it. */
interface EnteredMovement {
  amount: string;
  /**
   * The cash or bank account, whichever side it is posted to.
   */
  first: Account;
  second: Account;
  party: string | undefined;
  date: string;
  reference: string;
  /**
   * When blank, `narrationOf` composes the narration.
   */
  memo: string;
}

/** The journal entry of a movement, or why there can't be one. */
function entryOf(shell: Shell, kind: MoneyFormKind, entered: EnteredMovement) {
  const { amount, first, second, party = '', date, reference, memo } = entered;
  const [debit, credit] = MOVEMENTS[kind].debit === 'first' ? [first, second] : [second, first];
  const built = shell.jvBuildLines([
    { ...jvBlankLine(), ac: debit.c, dr: amount },
    { ...jvBlankLine(), ac: credit.c, cr: amount },
  ]);
  if ('error' in built) return built;
  // The account ids are matched by position, so the built lines must keep the order in which they
  // were handed over: debit, then credit.
  return {
    lines: built.lines.map((line, at) => ({ ...line, accountId: [debit, credit][at]?.uid })),
    memo: memo ? withName(memo, party) : narrationOf(kind, debit.n, credit.n, party),
    entryDate: date,
    ...(reference && { reference }),
  };
}

/** The narration with the name of whoever isn't in the khata: the entry has no other place for it. */
const withName = (memo: string, party: string) =>
  normName(memo).includes(normName(party)) ? memo : `${memo} · ${party}`;

/** The narration where the person wrote none. Books are kept in English, whatever the screen speaks. */
function narrationOf(kind: MoneyFormKind, debit: string, credit: string, party: string): string {
  if (kind === 'xfer') return `Transfer from ${credit} to ${debit}`;
  // A payout of "Petty Cash" for "Entertainment" to "Corner Shop" reads "Cash paid to Corner Shop
  // as entertainment". A receipt into "Main Bank" for "Sales Revenue" without a party reads
  // "Received as sales revenue".
  const isOut = kind === 'payout';
  // Judged by the name of the money account: without "cash" in it, the sentence says just "Paid"
  // or "Received".
  const isCash = (isOut ? credit : debit).toLowerCase().includes('cash');
  const verb = isOut ? (isCash ? 'Cash paid' : 'Paid') : isCash ? 'Cash received' : 'Received';
  const counterparty = party && ` ${isOut ? 'to' : 'from'} ${party}`;
  return `${verb}${counterparty} as ${(isOut ? debit : credit).toLowerCase()}`;
}
