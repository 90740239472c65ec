import { CLS, classOfType } from '../../shared/account-classes.ts';
import type { AccountClass, AccountHead } from '../../shared/shell-records.ts';
import { accountName } from '../ledger/account-name.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import type { ReportNeeds } from './report.ts';

/** An account with what the book holds of it, in minor units on the side on which the account grows. */
export interface BookAccount {
  readonly code: string;
  /** The name as it is shown. */
  readonly name: string;
  readonly kind: AccountClass;
  /** The sub-class, under which the chart groups it. */
  readonly group: string;
  readonly balance: bigint;
  /** The balance without what the business brought into its book. */
  readonly earned: bigint;
  /** How often it was posted to. */
  readonly lines: number;
}

const byCode = new Intl.Collator('en', { numeric: true });

/** A figure of the book. What isn't a whole number of minor units is never shown. */
export function whole(value: unknown): bigint {
  try {
    return documentMoney.whole(value);
  } catch {
    throw new Error('Canonical report amount is unavailable or inexact');
  }
}

/**
 * The whole chart by code, with all balances of the day in one question: what every statement is made of. The book says what
 * is posted where; the shell's chart gives the names, also of accounts that nothing was posted to.
 */
export function bookAccounts({ read, heads, day: to }: Pick<ReportNeeds, 'read' | 'heads' | 'day'>): BookAccount[] {
  const reader = read();
  const posted = new Map(reader.financialReport({ to }).rows.map((row) => [row.code, row]));
  const balances = new Map(reader.accountBalances({ to }).map(({ code, balanceMinor }) => [code, balanceMinor]));
  const isKnown = ({ c: code, sy, srv }: AccountHead) =>
    posted.has(code) || balances.has(code) || sy !== undefined || srv !== undefined;
  const chart = new Map<string, Pick<AccountHead, 'c' | 'n' | 'k' | 's'>>();
  for (const head of heads) {
    if (!head.c || chart.has(head.c) || !Object.hasOwn(CLS, head.k)) {
      throw new Error('Canonical report account metadata is incomplete');
    }
    // An account that was made here a moment ago isn't in the device book yet, and has no entries.
    if (isKnown(head)) chart.set(head.c, head);
  }
  for (const { code, name, type } of posted.values()) {
    const head = chart.get(code) ?? { c: code, n: name, s: '' };
    chart.set(code, { ...head, k: classOfType(type) });
  }
  return [...chart.values()]
    .sort((one, other) => byCode.compare(one.c, other.c))
    .map((head) => {
      const row = posted.get(head.c);
      const sign = isDebitKind(head.k) ? 1n : -1n;
      return {
        code: head.c,
        name: accountName(head),
        kind: head.k,
        group: head.s,
        balance: sign * (row ? whole(row.debitMinor) - whole(row.creditMinor) : whole(balances.get(head.c))),
        earned: sign * whole(row?.periodNetDebitMinor ?? 0),
        lines: row?.lines ?? 0,
      };
    });
}

/** Whether accounts of this kind grow on the debit side. */
export const isDebitKind = (kind: AccountClass): boolean => kind === 'asset' || kind === 'expense';

export const totalOf = (accounts: readonly BookAccount[], figure: 'balance' | 'earned'): bigint =>
  accounts.reduce((sum, account) => sum + account[figure], 0n);
