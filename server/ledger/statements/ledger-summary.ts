import { isOtherIncome } from '../../../packages/accounting-core/chart.ts';
import { isBroughtIn } from '../../../packages/database/brought-in.ts';
import { soldWithoutCost } from '../../../packages/database/reads/unknown-costs.ts';
import { isCostOfSales } from '../../../public/shared/expense-breakdown.ts';
import type { ReadCall } from '../../http/route.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { moneyAccountsEver } from '../money/bank-accounts.ts';
import { PRODUCTS } from '../products.ts';
import { PURCHASES } from '../purchases/purchases.ts';
import {
  type AccountSums,
  accountSums,
  type Days,
  earnedBy,
  groupsOf,
  needOrder,
  periodSums,
  totalOf,
} from './account-sums.ts';
import { countSold } from './earned.ts';

/** As the first day of a period, it stands for the whole book. */
const BEGINNING = '0001-01-01';

/**
 * What the ledger says that the business earned and spent, for a device to compare with its own book; and how much of it
 * somebody entered in the journal by hand, so that no document stands behind it.
 */
export function readLedgerSummary(call: LedgerCall, { from = BEGINNING, to = call.today }: Days) {
  needOrder({ from, to });
  const accounts = accountSums(call, { from: from === BEGINNING ? undefined : from, to });
  const byHand = enteredByHand(call, from, to);
  const { income, cost, running } = earnedAndSpent(call, accounts);
  const figures = resultFigures(call, accounts);
  const drift = accounts.reduce((sum, { debit, credit }) => sum + debit - credit, 0n);

  const money = moneyWriter(call);
  const differences = (
    [
      ['Revenue', income, -1n],
      ['Cost of sales', cost, 1n],
      ['Expenses', running, 1n],
    ] as const
  ).flatMap(([figure, rows, sign]) => {
    const difference = rows.reduce((sum, [{ account }]) => sum + sign * (byHand.get(account.id) ?? 0n), 0n);
    const ledger = totalOf(rows);
    if (difference === 0n) return [];
    return { figure, ledger: money(ledger), documents: money(ledger - difference), difference: money(difference) };
  });
  return {
    source: 'ledger',
    currency: call.tenant.currency,
    period: { from, to },
    balanced: drift === 0n,
    drift: money(drift),
    entry_count: countEntries(call, from, to),
    revenue: money(figures.revenue),
    cogs: money(figures.cogs),
    gross_profit: money(figures.gross),
    expenses: money(figures.expenses),
    other_income: money(figures.otherIncome),
    net_profit: money(figures.net),
    reconciliation: { available: true, agrees: differences.length === 0, differences },
  };
}

/** What a period earned and spent, by account; what goods have cost apart from what the business runs on, and revenue apart from the rest. */
export function earnedAndSpent(call: LedgerCall, accounts: readonly AccountSums[]) {
  const groupOf = groupsOf(call);
  const headOf = ({ account: { code } }: AccountSums) => ({ code, group: groupOf(code) });
  const isCost = (one: AccountSums) => isCostOfSales(headOf(one));
  const isOther = (one: AccountSums) => isOtherIncome(headOf(one));
  const [earned, spent] = [earnedBy(accounts, 'Income'), earnedBy(accounts, 'Expense')];
  return {
    income: earned.filter(([one]) => !isOther(one)),
    other: earned.filter(([one]) => isOther(one)),
    cost: spent.filter(([one]) => isCost(one)),
    running: spent.filter(([one]) => !isCost(one)),
  };
}

/** What a period earned and spent in all. Other income counts in the net result alone. */
export function resultFigures(call: LedgerCall, accounts: readonly AccountSums[]) {
  const { income, other, cost, running } = earnedAndSpent(call, accounts);
  const [revenue, otherIncome, cogs, expenses] = [income, other, cost, running].map(totalOf) as [
    bigint,
    bigint,
    bigint,
    bigint,
  ];
  const gross = revenue - cogs;
  return { revenue, otherIncome, cogs, gross, expenses, net: gross + otherIncome - expenses };
}

/** The page that staff begin with: what the period brought by the ledger, and how much there is of what the business works with. */
export function readDashboard(call: ReadCall, { from = call.today, to = call.today }: Days) {
  needOrder({ from, to });
  const accounts = periodSums(call, { from, to });
  const figures = resultFigures(call, accounts);
  const bought = { status: 'posted', from, to } as const;
  const [purchased] = PURCHASES.groups(call, bought, 'r.status', 'CAST(SUM(r.total_minor) AS TEXT) AS total');
  return {
    source: 'ledger',
    currency: call.tenant.currency,
    from,
    to,
    sales_minor: String(figures.revenue),
    cogs_minor: String(figures.cogs),
    gross_profit_minor: String(figures.gross),
    expenses_minor: String(figures.expenses),
    other_income_minor: String(figures.otherIncome),
    net_profit_minor: String(figures.net),
    uncosted_goods: soldWithoutCost(call.book, { from, to }),
    product_count: PRODUCTS.count(call, { status: 'active' }),
    sales_count: countSold(call, earnedAndSpent(call, accounts).income, { from, to }),
    low_stock_count: PRODUCTS.count(call, { status: 'active', low: '1' }),
    document_evidence: { purchases_minor: String(purchased?.total ?? 0) },
  };
}

function countEntries({ book, tenant }: LedgerCall, from: string, to: string): number {
  const row = book.get(
    `SELECT COUNT(*) AS entries FROM journal_entries e
     WHERE tenant_id = ? AND entry_date BETWEEN ? AND ? AND state <> 'superseded' AND NOT ${isBroughtIn('e')}`,
    [tenant.id, from, to],
  );
  return Number(row?.entries);
}

/**
 * Debits less credits by account: of the entries that were written into the journal, and of what took them back. An expense
 * that was paid at once is written there, too, by the forms for money: it counts as the expense that it is.
 */
function enteredByHand(call: LedgerCall, from: string, to: string): ReadonlyMap<unknown, bigint> {
  const { book, tenant } = call;
  const money = JSON.stringify(moneyAccountsEver(call).map(({ id }) => id));
  const rows = book.all(
    `WITH manual AS (
         SELECT id FROM journal_entries e WHERE tenant_id = ?1 AND source_type = 'manual' AND NOT EXISTS (
           SELECT 1 FROM journal_lines l
           WHERE l.journal_entry_id = e.id AND l.credit_minor > 0 AND l.account_id IN (SELECT value FROM json_each(?4))
         )
       ),
       entered AS (
         SELECT id FROM manual UNION ALL
         SELECT id FROM journal_entries
         WHERE tenant_id = ?1 AND source_type = 'reversal' AND source_id IN (SELECT id FROM manual)
       )
     SELECT l.account_id, CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net
     FROM entered CROSS JOIN journal_entries e ON e.id = entered.id CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
     WHERE e.state <> 'superseded' AND e.entry_date BETWEEN ?2 AND ?3 GROUP BY l.account_id`,
    [tenant.id, from, to, money],
  );
  return new Map(rows.map(({ account_id, net }) => [account_id, BigInt(String(net))]));
}
