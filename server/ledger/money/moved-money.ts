import { DEFAULT_CHART } from '../../../packages/accounting-core/chart.ts';
import { CASH_BELOW_ZERO, CASH_CODE } from '../../../public/shared/events.ts';
import { inEnglish, type Reason } from '../../../public/shared/fill-message.ts';
import { mayRead } from '../../business/access.ts';
import type { Call } from '../../http/route.ts';
import { balanceOf } from '../accounts/accounts.ts';
import { majorText } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { moneyAccounts, moneyAccountsEver } from './bank-accounts.ts';

/** What a write brings to the books, as somebody reads it who has to decide about it. */
export interface Brought {
  /** The day on which it counts; null where it posts nothing. */
  readonly date: string | null;
  readonly money: readonly {
    /** Its id in the chart: people may call it otherwise by tomorrow. */
    readonly account: string;
    readonly date: string;
    /** Less than 0 where it leaves the account. */
    readonly minor: number;
  }[];
}

/** Does a write, and tells beside its value which cash and bank accounts it moved, and on which days. */
export function watchMoney<Value>(call: LedgerCall, work: () => Value): { value: Value; brought: Brought } {
  const { book } = call;
  const last = book.get('SELECT COALESCE(MAX(rowid), 0) AS last FROM journal_entries')?.last ?? 0;
  const value = work();
  const first = book.get('SELECT entry_date FROM journal_entries WHERE rowid > ? ORDER BY rowid LIMIT 1', [last]);
  if (!first) return { value, brought: { date: null, money: [] } };
  const money = book.all(
    `SELECT l.account_id AS account, e.entry_date AS date, SUM(l.debit_minor - l.credit_minor) AS minor
     FROM journal_entries e
     CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
     WHERE e.rowid > ? AND l.account_id IN (SELECT value FROM json_each(?))
     GROUP BY l.account_id, e.entry_date HAVING minor <> 0 ORDER BY l.account_id, e.entry_date`,
    [last, JSON.stringify(moneyAccountsEver(call).map(({ id }) => id))],
  );
  return {
    value,
    brought: {
      date: String(first.entry_date),
      money: money.map(({ account, date, minor }) => ({
        account: String(account),
        date: String(date),
        minor: Number(minor),
      })),
    },
  };
}

/**
 * Does a write, and warns whoever does it of the cash and bank accounts that are below zero after it and weren't before: nearly always,
 * a receipt wasn't entered.
 */
export function warnOfEmptyCash<Value>(call: Call, work: () => Value): Value {
  const { value, brought } = watchMoney(call, work);
  const isEmptied = ({ id }: { readonly id: string }) => {
    const change = brought.money.reduce((sum, { account, minor }) => sum + (account === id ? minor : 0), 0);
    const held = change < 0 ? balanceOf(call, id) : 0;
    return held < 0 && held >= change;
  };
  const isShown = brought.money.length > 0 && mayRead(call, '/bank-accounts');
  for (const { id, code, name } of isShown ? moneyAccounts(call).filter(isEmptied) : []) {
    const isOurWord = DEFAULT_CHART.some((account) => account.code === code && account.name === name);
    const amount = majorText(call, balanceOf(call, id));
    const phrase: Reason = [CASH_BELOW_ZERO, { name: isOurWord ? [name] : name, amount }];
    call.warnings.push({ code: CASH_CODE, message: inEnglish(phrase), phrase });
  }
  return value;
}

/** Whether the same money moves, on whatever day. */
export function movesAlike(one: Brought, other: Brought): boolean {
  const sums = new Map<string, number>();
  const add = ({ money }: Brought, sign: 1 | -1) => {
    for (const { account, minor } of money) sums.set(account, (sums.get(account) ?? 0) + sign * minor);
  };
  add(one, 1);
  add(other, -1);
  return [...sums.values()].every((minor) => minor === 0);
}
