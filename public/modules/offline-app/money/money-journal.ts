/*
 * Turns a money movement picked by kind into a two-line journal entry and hands it to the voucher
 * form. Opening looks the kind up in a fixed table, fills two account lists to suit it and
 * remembers the table row; the sheet's button later reads the fields and uses that same row to
 * decide which account is debited. So an opening has to succeed before the button has any effect.
 * Nothing is posted here: saving is left to the voucher form and its own button.
 */
import { AccountCode } from '../../../../packages/accounting-core/chart.ts';
import { html } from '../../../core/markup.ts';
import { tell } from '../../../core/phrases.ts';
import { accountChoice } from '../../../services/ledger/account-name.ts';
import { jvControlKind } from '../../../services/ledger/shell-journal-voucher.ts';
import { answers, button, choice, field, mainButton, sheet, sub } from '../../../services/shell-assets/parts.ts';
import type { EntryNote } from '../../../shared/entry-notes.ts';
import { leads } from '../../../shared/roles.ts';
import type { AccountClass } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { type Account, moneyAccounts } from './money-accounts.ts';

/**
 * The short way to five everyday movements of money. The journal voucher opens with the entry; in the simple layout it is saved at
 * once, and nobody has to read debits and credits.
 */
export interface MoneyJournalFunctions {
  /** Opens the sheet for a movement; does nothing for an unknown one. */
  openMoneyJournal(kind: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends MoneyJournalFunctions {}
}

interface Movement {
  readonly title: EntryNote;
  /** The class of the account that stands against the money. */
  readonly class: AccountClass;
  /** The groups of that class under which the account may stand; any when absent. */
  readonly subs?: readonly string[];
  /**
   * Set, the money account is debited; absent, it is credited.
   */
  readonly isMoneyIn?: true;
  /** The code of the account that is chosen at first. Without it, the first of the chart. */
  readonly usual?: string;
}

/**
 * The keys are the kinds that `openMoneyJournal` accepts. The asset purchase names no usual
 * account, so the person has to see and choose the other account even in the simple layout.
 */
const MOVEMENTS: ReadonlyMap<string, Movement> = new Map<string, Movement>([
  ['contribution', { title: 'Owner contribution', class: 'equity', isMoneyIn: true, usual: AccountCode.OwnerCapital }],
  ['income', { title: 'Other income', class: 'revenue', isMoneyIn: true, usual: AccountCode.OtherIncome }],
  ['asset', { title: 'Asset purchase', class: 'asset', subs: ['Fixed Asset'] }],
  // Heads that came from the server, as suggested ones do, stand under nothing.
  [
    'withdrawal',
    { title: 'Owner withdrawal', class: 'equity', subs: ['Capital', 'Drawings', ''], usual: AccountCode.OwnerCapital },
  ],
  ['other-payment', { title: 'Other payment', class: 'expense', usual: AccountCode.OtherExpenses }],
]);

const SHEET = sheet(
  'moneyJournalSheet',
  {
    title: '',
    titleId: 'moneyJournalTitle',
    lead: sub('Choose the accounts and amount, then review the balanced journal before posting.'),
  },
  `${field('moneyJournalAmount', 'Amount', 'type="text" inputmode="decimal" autocomplete="off"')}
  ${choice('moneyJournalCash', 'Cash or bank account', '')}
  ${choice('moneyJournalOther', 'Other account', '')}
  ${field('moneyJournalNote', 'Description', 'type="text" maxlength="200"')}
  <p class="err" id="moneyJournalError" role="alert"></p>
  ${answers(button('Cancel', 'data-close'), mainButton('Review entry', 'id="moneyJournalContinue"'))}`,
);

export function installMoneyJournal(shell: Shell): MoneyJournalFunctions {
  const { $, root, toast } = shell;
  // The sheet must be in the page before the lookups below, which are made once and kept for every
  // later opening.
  root.insertAdjacentHTML('beforeend', SHEET);
  const amount = $<HTMLInputElement>('#moneyJournalAmount');
  const note = $<HTMLInputElement>('#moneyJournalNote');
  const cash = $<HTMLSelectElement>('#moneyJournalCash');
  const other = $<HTMLSelectElement>('#moneyJournalOther');
  const problem = $('#moneyJournalError');
  // The row of the last successful opening. It is set only after all checks have passed.
  let movement: Movement | undefined;

  function openMoneyJournal(kind: string): void {
    const wanted = MOVEMENTS.get(kind);
    if (!wanted) return;
    const refusal = refusalNow();
    if (refusal) {
      toast(refusal);
      return;
    }
    const sources = moneyAccounts();
    // Money accounts are taken out because they can share the class: an asset purchase would
    // otherwise offer cash against cash. A head without a group counts as '', so it passes for a
    // withdrawal, which lists '', but not for an asset purchase, which lists only 'Fixed Asset'.
    const others = shell
      .uniqueAccounts()
      .filter(
        (head) =>
          head.k === wanted.class &&
          !sources.some(({ c }) => c === head.c) &&
          !jvControlKind(head) &&
          (wanted.subs?.includes(head.s ?? '') ?? true),
      );
    // From here on a failed check leaves no sheet open, only the message; the refusals above leave
    // the sheets as they are.
    shell.closeSheets();
    if (sources.length === 0) {
      toast('Your cash and bank accounts aren’t here yet: sync first');
      return;
    }
    if (others.length === 0) {
      toast(`Add the required cash and ${wanted.class} accounts to your chart first`);
      return;
    }
    movement = wanted;
    tell($('#moneyJournalTitle'), wanted.title);
    if (cash) cash.innerHTML = options(sources);
    // The usual account may be missing from the chart or filtered out above. Then the list keeps
    // its first entry.
    const hasUsual = others.some(({ c }) => c === wanted.usual);
    if (other) {
      other.innerHTML = options(others);
      if (hasUsual) other.value = String(wanted.usual);
    }
    // Compared with true to get a real boolean: `toggleAttribute` given undefined would flip the
    // attribute instead of setting it.
    const isSimple = shell.callIfThere('phoneSimple') === true;
    $('#moneyJournalSheet .sub')?.toggleAttribute('hidden', isSimple);
    // Hidden only when the usual account is already selected. `review` still reads the value of
    // the hidden list.
    other?.closest('.fld')?.toggleAttribute('hidden', isSimple && hasUsual);
    tell($('#moneyJournalContinue'), isSimple ? 'Save' : 'Review entry');
    for (const typed of [amount, note]) if (typed) typed.value = '';
    problem?.replaceChildren();
    shell.sheet('#moneyJournalSheet', true);
    amount?.focus();
  }

  // Gives the first reason that stands in the way, or null when the sheet may open.
  function refusalNow(): string | null {
    if (!leads(shell.dailyRole())) return 'Your role cannot create this entry';
    if (!globalThis.Money) return 'Exact currency amounts are unavailable on this device';
    return shell.shellExponent() === null ? 'The business currency is unavailable' : null;
  }

  function review({ title, isMoneyIn }: Movement): void {
    const typed = amount?.value.trim() ?? '';
    const money = cash?.value;
    const counter = other?.value;
    // An amount that can't be read gives null, counts as 0n and is refused just as zero is.
    if (!((shell.jvMinor(typed) ?? 0n) > 0n)) {
      tell(problem, 'Enter an amount above zero, without too many decimals.');
    } else if (!money || !counter || money === counter) {
      tell(problem, 'Choose two different accounts.');
    } else {
      // A contribution of 500 debits cash and credits capital; a withdrawal of 500 debits capital
      // and credits cash. Both lines carry the same typed text, so the entry balances.
      const [debit, credit] = isMoneyIn ? [money, counter] : [counter, money];
      const lines = [
        { ac: debit, dr: typed, cr: '', pt: '' },
        { ac: credit, dr: '', cr: typed, pt: '' },
      ];
      // Reached only when both checks pass, so after an error the sheet stays open with what was
      // typed.
      shell.closeSheets();
      // The books are kept in English, whatever the screen speaks.
      const words = note?.value.trim() || title;
      shell.openForm('jv', undefined, () => {
        shell.fillJournalVoucher(lines, words);
        // Has to follow the filling, or the form would be saved without these lines.
        if (shell.callIfThere('phoneSimple')) $('#formSave')?.click();
      });
    }
  }

  $('#moneyJournalContinue')?.addEventListener('click', () => {
    shell.tap();
    if (movement) review(movement);
  });

  return { openMoneyJournal };
}

function options(heads: readonly Account[]): string {
  const accounts = heads.map(({ c: code, n: name }) => ({ code, name }));
  return accounts
    .map((one) => html`<option value="${one.code}" data-no-i18n>${accountChoice(one, accounts)}</option>`)
    .join('');
}
