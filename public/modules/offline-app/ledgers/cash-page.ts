/*
 * Lists each till and bank account with its balance up to today, and their sum. The codes come
 * from the book and from the open and closed cash sources; each is then looked up among the
 * accounts and its balance asked of the book. All balances are read before anything is written, so
 * the page shows either a complete list with its total or one row with the reason.
 */
import { sum } from '../../../../packages/shared/decimal.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { readyBook } from '../../../services/book/whole-book.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import { cashSources, closedCashSources } from '../../../services/ledger/cash-sources.ts';
import { whole } from '../../../services/reports/book-accounts.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { openingOr } from '../../../shared/device-book.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

/** What is in the drawer and at the bank. */
export interface CashPageFunctions {
  renderCashbook(): void;
  /** The codes of every till and bank account. */
  cashCodes(): string[];
}

interface MoneyAccount {
  readonly code: string;
  readonly name: string;
  readonly balance: bigint;
}

declare module '../context.ts' {
  interface ShellFunctions extends CashPageFunctions {}
}

export function installCashPage(shell: Shell): CashPageFunctions {
  const { $, D } = shell;

  // The set drops a code that several sources name. The sort compares text, not numbers: 1010
  // comes before 102.
  const cashCodes = () => {
    const sources = [...cashSources(), ...closedCashSources()];
    return [...new Set([...bookCashCodes(D), ...sources.map(({ code }) => code)])].sort();
  };

  /** Fails when one of them has no balance: a part is no total. */
  function moneyAccounts(): MoneyAccount[] {
    // flatMap lets a code give no row at all: an empty array vanishes from the result, a single
    // object is kept.
    const reader = shell.canonicalRead();
    const closed = new Map(closedCashSources().map(({ code, name }) => [code, name]));
    return cashCodes().flatMap((code) => {
      const head = shell.acctOf(code);
      if (!head) {
        // A code without an account still counts while money is left on it. With a balance of zero
        // it gives no row; with 250 it appears under the name of its closed source, or else under
        // its code.
        const left = whole(reader.accountBalanceByCode(code, { to: shell.isoToday() }) ?? 0);
        return left === 0n ? [] : { code, name: closed.get(code) ?? code, balance: left };
      }
      // One that was made here a moment ago holds nothing yet, unless it came with a balance.
      const isNew = !head.sy && !head.srv && Number(head.b) === 0;
      // Only a missing balance falls back to zero, and only for a new account: one with neither sy
      // nor srv set and with b at zero. For others null stays null and leads to the error below,
      // which takes the whole total away.
      const balance = reader.accountBalanceByCode(code, { to: shell.isoToday() }) ?? (isNew ? 0 : null);
      if (balance !== null) return { code, name: accountName(head), balance: whole(balance) };
      throw new Error('A cash or bank account has no balance yet. Sync the account and try again.');
    });
  }

  // Takes minor units through exact decimal text to the written amount, so no sum passes through a
  // floating-point number here.
  const amount = (minor: bigint) => documentMoney.amount(shell.majorOf(minor));

  const rowMarkup = ({ code, name, balance }: MoneyAccount) =>
    html`<tr data-led="ac:${code}">
      <td><button type="button" class="link" data-led="ac:${code}">${ownText(name)}</button> <small>${code}</small></td>
      <td>${inMarkup('Bank & Cash')}</td>
      <td class="num" dir="ltr" data-no-i18n>${amount(balance)}</td>
    </tr>`;

  function show(rows: readonly string[], ...subtitle: Phrase[]): void {
    writeList($('#cashTable tbody'), rows);
    tell($('#cashSub'), ...subtitle);
  }

  return {
    cashCodes,

    renderCashbook() {
      // Whether the book is ready is settled before any account is asked.
      try {
        readyBook(shell.canonicalRead());
        const accounts = moneyAccounts();
        const total = amount(sum(accounts.map(({ balance }) => balance)));
        const totals = html`<tr class="total">
          <td colspan="2">${inMarkup('Total liquid')}</td><td class="num" dir="ltr" data-no-i18n>${total}</td></tr>`;
        show(
          [...accounts.map(rowMarkup), totals],
          ['{amount} liquid funds', { amount: total }],
          ...shell.updatingNote(),
        );
      } catch (error) {
        // The reason fills the one row that replaces the list, so no balance of an earlier drawing
        // stays in the table.
        const reason = say(reasonOf(error, 'Could not read the cash balances'));
        const row = html`<tr><td colspan="3" class="mt" role="status">${reason}</td></tr>`;
        show([row], openingOr('Cash balances unavailable'));
      }
    },
  };
}
