import { DEFAULT_CHART, SystemAccount } from '../../../../packages/accounting-core/chart.ts';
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
  REFUSED,
  refuseField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { cashSources } from '../../../services/ledger/cash-sources.ts';
import { jvBlankLine, jvControlKind } from '../../../services/ledger/shell-journal-voucher.ts';
import type { JournalPoster } from '../../../services/ledger/shell-reviewed-journal.ts';
import { enabledModules } from '../../../services/session/enabled-modules.ts';
import type { AccountClass, AccountHead, Party } from '../../../shared/shell-records.ts';
import type { SpokenAccount, SpokenEntry } from '../../../shared/voice-entry.ts';
import type { Shell } from '../context.ts';
import { normName } from '../lookups.ts';
import { spokenFields } from './spoken-entry.ts';

/** Money out, money in and transfers: everyday journal entries of two lines. */
export interface MoneyFormFunctions {
  /** Opens one of the forms and fills it from these words. */
  openSpokenEntry(kind: MoneyFormKind, words: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends MoneyFormFunctions {}
}

export type MoneyFormKind = 'payout' | 'payin' | 'xfer';

/** The receipt or the payment of a party. */
type PartyForm = 'rcpt' | 'pay';
/** The two fields for accounts, in the order in which people think of them. */
type AccountPlace = 'first' | 'second';
type Account = Pick<AccountHead, 'c' | 'n' | 'uid'>;

/** A party whose balance the money moves. Without a form it is a refund, which belongs to the returns. */
interface PartyMatch {
  party: Party;
  label: string;
  form: PartyForm | undefined;
}

/** What makes the three forms differ. */
interface Movement {
  title: string;
  subtitle: string;
  example: string;
  first: string;
  second: string;
  debit: AccountPlace;
  /** Which accounts may stand against the money, the usual ones first. None: it goes to another account of money. */
  against: readonly AccountClass[];
  /** The counterparty's field. */
  party?: string;
  /** Whose names lead to which form instead. The first that fits counts. */
  parties: readonly (readonly [list: 'customers' | 'suppliers', label: string, form?: PartyForm])[];
  /** What the money of a party is not. */
  isNot: string;
  /** The way to the party's form, for whoever came here for it. */
  road?: { question: string; button: string; form: PartyForm };
}

const MOVEMENTS: Readonly<Record<MoneyFormKind, Movement>> = {
  payout: {
    title: 'Paid money',
    subtitle: 'Money that went out: what for, and from which cash or bank account.',
    example: 'Ahmed ko petty cash se 1000 entertainment ke liye diye',
    first: 'Paid from',
    second: 'For',
    debit: 'second',
    against: ['expense', 'asset', 'liability', 'equity'],
    party: 'Paid to',
    parties: [
      ['suppliers', 'supplier payment', 'pay'],
      ['customers', 'customer refund'],
    ],
    isNot: 'an expense',
    road: { question: 'Paying a supplier’s bill?', button: 'Pay supplier', form: 'pay' },
  },
  payin: {
    title: 'Received money',
    subtitle: 'Money that came in: into which cash or bank account, and what for.',
    example: 'Bilal se repair ke 5000 bank mein mile',
    first: 'Received into',
    second: 'For',
    debit: 'first',
    // Also what was lent, advanced or held back comes home.
    against: ['revenue', 'liability', 'equity', 'asset'],
    party: 'Received from',
    parties: [
      ['customers', 'customer payment', 'rcpt'],
      ['suppliers', 'supplier refund'],
    ],
    isNot: 'income',
    road: { question: 'Money from a customer’s khata?', button: 'Receive payment', form: 'rcpt' },
  },
  xfer: {
    title: 'Transfer',
    subtitle: 'Money moved between your own cash and bank accounts.',
    example: 'e.g. Deposit 50000 cash in bank',
    first: 'From',
    second: 'To',
    debit: 'second',
    against: [],
    parties: [],
    isNot: '',
  },
};

/** What the system itself posts to is seldom paid or earned by hand; but for these. */
const PAID_BY_HAND: readonly string[] = [
  SystemAccount.SalesRevenue,
  SystemAccount.SalariesExpense,
  SystemAccount.BankCharges,
  SystemAccount.BankInterestIncome,
  SystemAccount.TaxPayable,
];
const SELDOM_PAID = codesOf((role) => !PAID_BY_HAND.includes(role));

const ADVANCES = codesOf((role) => role === SystemAccount.EmployeeAdvances);

const KINDS = Object.keys(MOVEMENTS) as MoneyFormKind[];
/** As the reader of sentences calls them. */
const SPOKEN_KINDS = { payment: 'payout', receipt: 'payin', transfer: 'xfer' } as const;
const REVIEW = 'Review transaction type, party, amount, {currency}, date and both accounts before saving.';

export function installMoneyForms(shell: Shell): MoneyFormFunctions {
  const { $, D, S, FORMS_STATE: FORMS } = shell;
  /** For the form that opens next. */
  let ENTRY_PREFILL = '';
  let post: JournalPoster | undefined;

  const control = (name: string) => $<HTMLInputElement | HTMLSelectElement>(`#${fieldId(name)}`);
  const typed = (name: string) => control(name)?.value.trim() ?? '';
  function write(name: string, value: string | null | undefined): void {
    const field = control(name);
    if (field) field.value = value ?? '';
  }

  // Accounts

  /** None where the device book isn't open to the person: then nothing can be posted either. */
  function moneyAccounts(): (SpokenAccount & Account)[] {
    try {
      return cashSources().map(({ id, code, name, moneyKind }) => {
        return { uid: id, c: code, n: name, k: 'asset', s: 'Bank & Cash', m: moneyKind };
      });
    } catch {
      return [];
    }
  }

  function accountsAgainst({ against }: Movement): readonly Account[] {
    const money = moneyAccounts();
    if (against.length === 0) return money;
    const isMoney = ({ c }: Account) => money.some((account) => account.c === c);
    // Payroll would take from the next wages what was paid back here, and never what was lent here.
    const isOfPayroll = ({ c }: Account) => ADVANCES.has(c) && enabledModules()?.includes('payroll');
    const heads = shell
      .uniqueAccounts()
      .filter((head) => against.includes(head.k) && !isMoney(head) && !isMovedByDocuments(head) && !isOfPayroll(head));
    const rank = ({ c, k }: AccountHead) => (k === against[0] ? 0 : 2) + (SELDOM_PAID.has(c) ? 1 : 0);
    return heads.sort((one, other) => rank(one) - rank(other));
  }

  /** The chart for the reader of sentences. Only verified accounts may pass for the cash or bank that somebody named. */
  function spokenAccounts(): SpokenAccount[] {
    const money = new Map(moneyAccounts().map((account) => [account.c, account]));
    return shell.uniqueAccounts().map((head) => money.get(head.c) ?? { ...head, m: 'unverified' });
  }

  // The counterparty

  function partyMatch({ parties }: Movement): PartyMatch | undefined {
    const name = normName(typed('party'));
    if (!name) return undefined;
    for (const [list, label, form] of parties) {
      const party = D[list].find(({ n, arch }) => !arch && normName(n) === name);
      if (party) return { party, label, form };
    }
    return undefined;
  }

  function showPartyNotice(movement: Movement): PartyMatch | undefined {
    const area = $(`#${fieldId('heard')}`);
    const match = partyMatch(movement);
    if (!match) $('[data-party-notice]', area ?? undefined)?.remove();
    if (!match || !area) return match;
    const { party, label, form } = match;
    const sentence = form
      ? `{name} is in your khata. Record this as a ${label}, so their balance changes, not as ${movement.isNot}.`
      : `{name} is in your khata. Record this as a ${label} from their khata (Returns / refunds), not as ${movement.isNot}.`;
    const button =
      form && html`<button type="button" class="btn" data-record-party>${inMarkup(`Record ${label}`)}</button>`;
    area.innerHTML = html`<div class="note" role="alert" data-party-notice>
      <p>${inMarkup([sentence, { name: party.n }])}</p>${safeHtml(button)}
    </div>`;
    return match;
  }

  // What will be posted

  function sidesOf({ debit }: Movement): { debit: AccountHead | null; credit: AccountHead | null } {
    const credit = debit === 'first' ? 'second' : 'first';
    return { debit: shell.acctOf(typed(debit)), credit: shell.acctOf(typed(credit)) };
  }

  function drawPreview(movement: Movement): void {
    const preview = $(`#${fieldId('preview')}`);
    if (!preview) return;
    const minor = shell.jvMinor(typed('amount'));
    const amount = minor ? shell.majorOf(minor) : '—';
    const { debit, credit } = sidesOf(movement);
    const nameOf = (head: AccountHead | null) =>
      safeHtml(head ? html`<bdi>${accountName(head)}</bdi>` : html`<i>${inMarkup('choose an account')}</i>`);
    preview.innerHTML = html`<thead>
        <tr><th>${inMarkup('Posts as')}</th><th class="num">${inMarkup('Debit')}</th><th class="num">${inMarkup('Credit')}</th></tr>
      </thead>
      <tbody>
        <tr><td>${nameOf(debit)}</td><td class="num">${amount}</td><td></td></tr>
        <tr><td>${nameOf(credit)}</td><td></td><td class="num">${amount}</td></tr>
      </tbody>`;
  }

  function fillFields(kind: MoneyFormKind, entry: SpokenEntry): readonly Phrase[] {
    const { debit, party } = MOVEMENTS[kind];
    const credit = debit === 'first' ? 'second' : 'first';
    write('amount', entry.amount);
    write(debit, entry.debit?.code);
    write(credit, entry.credit?.code);
    if (party) write('party', entry.payee);
    // That of a transfer names both accounts; without one of them it is written anew when the entry is saved.
    const isWhole = kind !== 'xfer' || (entry.debit?.code && entry.credit?.code);
    if (entry.narration && isWhole) write('memo', entry.narration);
    if (!entry.kind || SPOKEN_KINDS[entry.kind] === kind) return [];
    return ['The words suggest another transaction type. Confirm the selected type and choose the correct accounts.'];
  }

  // The forms

  /** As it was typed: the rules of the voucher read it. */
  const amountField: Field<string> = {
    draw: moneyField('Amount').draw,
    read() {
      const amount = typed('amount');
      if ((shell.jvMinor(amount) ?? 0n) > 0n) return amount;
      refuseField(shell, 'amount', 'Enter the amount as a positive figure');
      return REFUSED;
    },
  };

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
      second: accountField(second, accountsAgainst(movement), { needs }),
      date: dateField('Date'),
      reference: textField('Reference (optional)', { max: 120 }),
      review: noteField([REVIEW, { currency: S.cur }]),
      memo: textField('Narration', { max: 200 }),
      preview: markupField(html`<table class="table posts-as" id="${fieldId('preview')}"></table>`),
      road: markupField(
        road
          ? html`<p class="other-road">${inMarkup(road.question)}
              <button type="button" class="btn" data-sheet="${road.form}">${inMarkup(road.button)}</button></p>`
          : '',
      ),
    };
  }

  function start(kind: MoneyFormKind): void {
    const movement = MOVEMENTS[kind];
    post = shell.reviewedShellJournal();
    const preview = () => drawPreview(movement);
    const notice = () => showPartyNotice(movement);
    const fill = shell.bindSpokenEntry({
      accounts: spokenAccounts,
      fill: (entry) => fillFields(kind, entry),
      ready: 'Check the entry below, then tap Save.',
      filled() {
        notice();
        preview();
      },
    });
    control('kind')?.addEventListener('change', () => {
      openSpokenEntry(typed('kind') as MoneyFormKind, typed('words'));
      control('kind')?.focus();
    });
    control('party')?.addEventListener('change', notice);
    for (const name of ['amount', 'first', 'second']) control(name)?.addEventListener('input', preview);
    $(`#${fieldId('heard')}`)?.addEventListener('click', ({ target }) => {
      if (!(target instanceof Element) || !target.closest('[data-record-party]')) return;
      const match = partyMatch(movement);
      if (match?.form) shell.openEntryPartyPayment(match.form, match.party.c, typed('amount'));
    });

    const words = ENTRY_PREFILL;
    ENTRY_PREFILL = '';
    write('words', words);
    if (words) fill();
    else preview();
  }

  function openSpokenEntry(kind: MoneyFormKind, words: string): void {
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
      async save({ words, amount, first, second, party = '', date, reference, memo }) {
        if (first.c === second.c) return refuseField(shell, 'second', 'The two accounts must be different');
        if (showPartyNotice(movement)) {
          const sentence = `This person is in your khata: record their payment from the button above, not as ${movement.isNot}.`;
          return refuseField(shell, 'party', sentence);
        }
        const [debit, credit] = movement.debit === 'first' ? [first, second] : [second, first];
        const built = shell.jvBuildLines([
          { ...jvBlankLine(), ac: debit.c, dr: amount },
          { ...jvBlankLine(), ac: credit.c, cr: amount },
        ]);
        if ('error' in built) {
          shell.toast(built.error);
          return false;
        }
        const spec = {
          lines: built.lines.map((line, at) => ({ ...line, accountId: [debit, credit][at]?.uid })),
          memo: memo ? withName(memo, party) : narrationOf(kind, debit.n, credit.n, party),
          entryDate: date,
          ...(reference && { reference }),
        };
        const isSaved = (await post?.(spec)) === true;
        if (isSaved) void forgetVoiceDraft(words);
        return isSaved;
      },
    });
  }

  return { openSpokenEntry };
}

/** They are moved by bills, payments and stock documents, never by hand. */
const isMovedByDocuments = (head: AccountHead) =>
  ['Bank & Cash', 'Inventory'].includes(head.s) || jvControlKind(head) !== null;

function codesOf(isMeant: (role: string) => boolean): ReadonlySet<string> {
  return new Set(DEFAULT_CHART.filter(({ role }) => role && isMeant(role)).map(({ code }) => code));
}

/** The entry has no other place for the name of whoever isn't in the khata. */
const withName = (memo: string, party: string) =>
  normName(memo).includes(normName(party)) ? memo : `${memo} · ${party}`;

/** What the books say where the person said nothing. They are kept in English, whatever the screen speaks. */
function narrationOf(kind: MoneyFormKind, debit: string, credit: string, party: string): string {
  if (kind === 'xfer') return `Transfer from ${credit} to ${debit}`;
  const isOut = kind === 'payout';
  const isCash = (isOut ? credit : debit).toLowerCase().includes('cash');
  const verb = isOut ? (isCash ? 'Cash paid' : 'Paid') : isCash ? 'Cash received' : 'Received';
  const counterparty = party && ` ${isOut ? 'to' : 'from'} ${party}`;
  return `${verb}${counterparty} as ${(isOut ? debit : credit).toLowerCase()}`;
}
