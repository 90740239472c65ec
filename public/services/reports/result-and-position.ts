/*
 * Makes the profit statement and the balance sheet from the accounts that bookAccounts gives. Both
 * pick their accounts by class with `of` and stay in bigint minor units until plain or less writes
 * the amounts. The profit statement counts what was `earned`, the balance sheet the `balance`,
 * which also has what was brought in, so the two profits can differ. For the balance sheet lineOf
 * makes the lines, the trade credits then change sides, and only after that are the sums taken.
 */
import {
  type BalanceSheetLine,
  reclassifyTradeCredits,
} from '../../../packages/accounting-core/calculators/trade-credits.ts';
import { AccountCode, isOtherIncome } from '../../../packages/accounting-core/chart.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { say } from '../../core/phrases.ts';
import { CLS_TO_SERVER_TYPE } from '../../shared/account-classes.ts';
import type { ReportRow } from '../../shared/drawn-report.ts';
import { isCostOfSales } from '../../shared/expense-breakdown.ts';
import type { AccountClass } from '../../shared/shell-records.ts';
import { percentage } from '../ledger-summary-contract.ts';
import { type BookAccount, bookAccounts, totalOf, whole } from './book-accounts.ts';
import {
  allDates,
  amountsIn,
  columns,
  heading,
  indented,
  NONE,
  type ReportMaker,
  row,
  total,
  warning,
} from './report.ts';
import { costsUnknown } from './unknown-costs.ts';

/** Whose balances are those of customers and suppliers. */
const TRADE_CODES = [AccountCode.AccountsReceivable, AccountCode.AccountsPayable];

/** The lines that no account of the chart has. */
const ADVANCES = ['Customer credits / advances', 'Supplier prepayments / debit balances'];

/** What the business has earned and spent up to the day, without what it brought into its book. */
export const profitAndLoss: ReportMaker = (needs) => {
  const { plain, less } = amountsIn(needs.currency);
  const accounts = bookAccounts(needs);
  const expenses = accounts.filter(({ kind }) => kind === 'expense');
  const income = of(accounts, 'revenue');
  const others = income.filter(isOtherIncome);
  // Other income comes off the revenue but stays in the net profit. With income of 1,000, 100 of
  // it other, and expenses of 600, 400 of them cost of sales, revenue is 900, gross profit 500,
  // operating costs 200 and net profit 500 − 200 + 100 = 400.
  const revenue = totalOf(income, 'earned') - totalOf(others, 'earned');
  const cost = totalOf(expenses.filter(isCostOfSales), 'earned');
  const spent = totalOf(expenses, 'earned');
  const net = totalOf(income, 'earned') - spent;
  // Accounts at zero get no row. That changes no total, since the net profit comes from all
  // expenses and not from these rows.
  const operating = expenses.filter((account) => !isCostOfSales(account) && account.earned !== 0n);
  // The base has no other income, while net profit does: revenue of 100, other income of 50 and no
  // costs give 150 over 100.
  const share = (amount: bigint) => percentage(amount, revenue);
  const uncosted = needs.read().soldWithoutCost();
  return {
    sub: allDates(needs),
    cols: columns('Line', 'Amount*', '% revenue*'),
    rows: [
      row(say('Revenue'), plain(revenue), share(revenue)),
      indented(say('Cost of Goods Sold'), less(cost), share(cost)),
      total(say('Gross Profit'), plain(revenue - cost), share(revenue - cost)),
      ...operating.map(({ code, name, earned }) => ({
        ...indented(name, less(earned), share(earned)),
        led: `ac:${code}`,
      })),
      ...(operating.length === 0 ? [indented(say('Operating expenses'), NONE, NONE)] : []),
      ...others
        .filter(({ earned }) => earned !== 0n)
        .map(({ code, name, earned }) => ({ ...indented(name, plain(earned), share(earned)), led: `ac:${code}` })),
      total(say('Net Profit'), plain(net), share(net)),
      ...(uncosted === 0 ? [] : [warning(say(costsUnknown(uncosted)), NONE, NONE)]),
    ],
  };
};

/** What customers have paid too much is owed to them, and stands on that side; with suppliers it is the other way round. */
export const balanceSheet: ReportMaker = (needs) => {
  const { plain } = amountsIn(needs.currency);
  const accounts = bookAccounts(needs);
  // lineOf makes new objects, so what happens to these lists further down leaves `accounts` as it
  // was.
  const [assets, liabilities, equity] = (['asset', 'liability', 'equity'] as const).map((kind) =>
    of(accounts, kind).map(lineOf),
  ) as [BalanceSheetLine[], BalanceSheetLine[], BalanceSheetLine[]];
  const reader = needs.read();
  // One question for each code keeps the positions of customers apart from those of suppliers.
  const positions = TRADE_CODES.map((code) => [code, reader.partyPositions([code], needs.day).map(whole)] as const);
  // The id is the code, as accountId is in lineOf: heads and lines must go on calling an account
  // by the same key.
  const heads = accounts.map(({ code, kind }) => ({ id: code, code, type: CLS_TO_SERVER_TYPE[kind] }));
  // Nothing is taken from its return: it works on the two lists themselves, and so has to run
  // before they are summed and shown.
  reclassifyTradeCredits(heads, assets, liabilities, new Map(positions));

  // Also what was brought in: it isn't in the equity accounts either.
  const profit = totalOf(of(accounts, 'revenue'), 'balance') - totalOf(of(accounts, 'expense'), 'balance');
  const [owned, owed, capital] = [assets, liabilities, equity].map((lines) =>
    sum(lines.map(({ amountMinor }) => amountMinor)),
  ) as [bigint, bigint, bigint];
  // The same as Total Assets less the Liabilities + Equity row. Assets of 500 against 200 owed,
  // 250 of capital and 40 of profit leave 10, which gets a warning row of its own.
  const gap = owned - owed - capital - profit;
  // Lines of zero are dropped from view only; the totals come from the full lists. Names in
  // ADVANCES go through say because they are the program's own words, while names of accounts stay
  // as written.
  const section = (title: string, lines: readonly BalanceSheetLine[]): ReportRow[] => {
    const shown = lines.filter(({ amountMinor }) => amountMinor !== 0n);
    return [
      heading(say(title), ''),
      ...shown.map(({ code, name, amountMinor }) => ({
        ...indented(ADVANCES.includes(name) ? say(name) : name, plain(amountMinor)),
        ...(code && { led: `ac:${code}` }),
      })),
      ...(shown.length === 0 ? [indented(say('None'), NONE)] : []),
    ];
  };
  return {
    sub: say(['As at {day}', { day: needs.day }]),
    cols: columns('Line', 'Amount*'),
    rows: [
      ...section('ASSETS', assets),
      total(say('Total Assets'), plain(owned)),
      ...section('LIABILITIES', liabilities),
      total(say('Total Liabilities'), plain(owed)),
      ...section('EQUITY', equity),
      indented(say('Profit to date (not yet in retained earnings)'), plain(profit)),
      total(say('Liabilities + Equity'), plain(owed + capital + profit)),
      ...(gap === 0n ? [] : [warning(say('Unreconciled difference'), plain(gap))]),
    ],
  };
};

/**
 * A const, like lineOf below: the makers can use both because they run after the module has
 * loaded. Code at the top level above this line could not.
 */
const of = (accounts: readonly BookAccount[], kind: AccountClass) => accounts.filter((one) => one.kind === kind);

const lineOf = ({ code, name, balance }: BookAccount): BalanceSheetLine => ({
  accountId: code,
  code,
  name,
  amountMinor: balance,
});
