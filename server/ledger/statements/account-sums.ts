import { compareText } from '../../../packages/database/reads/ageing-values.ts';
import { type AccountTotals, accountTotals } from '../../../packages/database/reads/ledger-totals.ts';
import { refuse } from '../../http/refusal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';

/** A range of days, both ends included; without an end it goes as far as the book does. */
export interface Days {
  readonly from?: string | undefined;
  readonly to?: string | undefined;
}

/** What was posted to an account. Amounts are minor units, debits above zero. */
export interface AccountSums {
  readonly account: { readonly id: string; readonly account_id: string; readonly code: string; readonly name: string };
  readonly type: string;
  readonly debit: bigint;
  readonly credit: bigint;
  /** What the days that were asked for brought, without what the business brought into its book. */
  readonly period: bigint;
}

/**
 * What every statement is made of: all accounts that were posted to through the last of these days. Devices read their own
 * book by the same query, so their figures and these agree.
 */
export function accountSums({ book }: LedgerCall, { from, to }: Days): AccountSums[] {
  return accountTotals(book, { to, period: { from } }).map(sumsOf);
}

/** What a period alone brought to each account: what was posted before isn't read. */
export function periodSums({ book }: LedgerCall, { from, to }: Days): AccountSums[] {
  return accountTotals(book, { to, since: from, period: { from } }).map(sumsOf);
}

/** SQL for the balances that were brought into the book with an entry `e`, unless they were taken back. */
export const BROUGHT_IN = `e.source_type = 'opening_balance' AND e.state <> 'superseded' AND NOT EXISTS (
  SELECT 1 FROM journal_entries r WHERE r.tenant_id = e.tenant_id AND r.source_type = 'reversal' AND r.source_id = e.id)`;

/** SQL for the entries `e` that brought a business here from a day on: it may take some weeks to enter them. */
export const movedFrom = (day: string) => `e.entry_date BETWEEN ${day} AND date(${day}, '+1 month') AND ${BROUGHT_IN}`;

/**
 * The accounts at the end of a period where the business moved here: with the balances that came in from that last day or the next
 * one on. Income and costs among them were those of the period.
 */
export function withOpening(
  { book, tenant }: LedgerCall,
  accounts: AccountSums[],
  { to = '', openedOn: day }: Days & { readonly openedOn?: string | undefined },
): AccountSums[] {
  if (!day) return accounts;
  const known = new Map(accounts.map((one) => [one.account.id, one]));
  const rows = book.all(
    `SELECT a.id, a.code, a.name, a.type, CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net,
       CAST(SUM(iif(e.entry_date > ?3, l.debit_minor, 0)) AS TEXT) AS debit,
       CAST(SUM(iif(e.entry_date > ?3, l.credit_minor, 0)) AS TEXT) AS credit
     FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id JOIN accounts a ON a.id = l.account_id
     WHERE e.tenant_id = ?1 AND ${movedFrom('?2')} GROUP BY a.id`,
    [tenant.id, day, to],
  );
  for (const { id, code, name, type, net, debit, credit } of rows) {
    const account = { id: String(id), account_id: String(id), code: String(code), name: String(name) };
    const one = known.get(account.id) ?? { account, type: String(type), debit: 0n, credit: 0n, period: 0n };
    known.set(account.id, {
      ...one,
      debit: one.debit + BigInt(String(debit)),
      credit: one.credit + BigInt(String(credit)),
      period: one.period + (type === 'Income' || type === 'Expense' ? BigInt(String(net)) : 0n),
    });
  }
  return [...known.values()].sort((one, other) => compareText(one.account.code, other.account.code));
}

const sumsOf = ({ id, code, name, type, debit, credit, periodNet }: AccountTotals): AccountSums => ({
  account: { id, account_id: id, code, name },
  type,
  debit: BigInt(debit),
  credit: BigInt(credit),
  period: BigInt(periodNet),
});

/** The accounts of a type with what they hold, on the side on which the type grows. */
export function heldBy(accounts: readonly AccountSums[], type: string): [AccountSums, bigint][] {
  const isDebit = type === 'Asset' || type === 'Expense';
  return accounts
    .filter((one) => one.type === type)
    .map((one) => [one, isDebit ? one.debit - one.credit : one.credit - one.debit]);
}

/** The accounts of a type with what the period brought, on the side on which the type grows. */
export function earnedBy(accounts: readonly AccountSums[], type: 'Income' | 'Expense'): [AccountSums, bigint][] {
  return accounts.filter((one) => one.type === type).map((one) => [one, type === 'Expense' ? one.period : -one.period]);
}

export const totalOf = (amounts: readonly (readonly [unknown, bigint])[]): bigint =>
  amounts.reduce((total, [, amount]) => total + amount, 0n);

/** What the period earned, as the statement of profit or loss ends. */
export const resultOf = (accounts: readonly AccountSums[]): bigint =>
  totalOf(earnedBy(accounts, 'Income')) - totalOf(earnedBy(accounts, 'Expense'));

/** What was earned from the beginning: the book closes no year into its equity, so this stands beside the equity accounts. */
export const earnedSoFar = (accounts: readonly AccountSums[]): bigint =>
  totalOf(heldBy(accounts, 'Income')) - totalOf(heldBy(accounts, 'Expense'));

/** The accounts as a statement lists them, each with its amount under the name that the statement gives it. */
export function listed<Name extends string>(
  call: LedgerCall,
  name: Name,
  amounts: readonly (readonly [Pick<AccountSums, 'account' | 'type'>, bigint])[],
) {
  const money = moneyWriter(call);
  return amounts.map(([{ account, type }, amount]) => ({
    ...account,
    type,
    ...({ [name]: money(amount) } as Record<Name, string>),
  }));
}

export function needOrder({ from, to }: Days): void {
  if (from && to && from > to) refuse(422, 'INVALID_PERIOD', 'The first day must not come after the last.');
}

/** Tells in which group of its chart the business has put an account, by its code. */
export function groupsOf({ book }: LedgerCall): (code: string) => unknown {
  const rows = book.all(
    'SELECT a.code, s.sub_classification AS name FROM server_accounts s JOIN accounts a ON a.id = s.id',
  );
  const groups = new Map(rows.map(({ code, name }) => [code, name]));
  return (code) => groups.get(code);
}
