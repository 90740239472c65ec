import { isCostOfSales } from '../../../public/shared/expense-breakdown.ts';
import { refuse } from '../../http/refusal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { type AccountSums, type Days, earnedBy, listed, needOrder, periodSums, totalOf } from './account-sums.ts';

const RETURNS = '4100';
/** Income that no customer paid for goods or work: discounts and interest received, what assets brought, and the rest. */
const OTHER_INCOME = ['4200', '4270', '4900', '4950'];

/** What a period earned and spent. Beside another period, both stand in the one state of the books that this call sees. */
export function readProfitAndLoss(call: LedgerCall, days: Days, earlier: Days = {}) {
  const current = profitAndLoss(call, days);
  if (!earlier.from && !earlier.to) return current;
  if (!earlier.from || !earlier.to) refuse(422, 'INVALID_PERIOD', 'Choose both days of the period to compare with.');
  return { ...current, comparison: { consistency: 'single-snapshot', previous: profitAndLoss(call, earlier) } };
}

function profitAndLoss(call: LedgerCall, { from, to }: Days) {
  needOrder({ from, to });
  const accounts = periodSums(call, { from, to });
  const [income, expenses] = [earnedBy(accounts, 'Income'), earnedBy(accounts, 'Expense')];
  const groups = groupsOf(call);
  const isOther = ([{ account }]: Earned) =>
    OTHER_INCOME.includes(account.code) || groups.get(account.id) === 'Other Income';
  const returns = -totalOf(income.filter(([{ account }]) => account.code === RETURNS));
  const sales = totalOf(income.filter((one) => !isOther(one))) + returns;
  const cost = totalOf(
    expenses.filter(([{ account }]) => isCostOfSales({ ...account, group: groups.get(account.id) })),
  );

  const money = moneyWriter(call);
  const posted = (amounts: readonly Earned[]) => amounts.filter(([, amount]) => amount !== 0n);
  return {
    source: 'ledger',
    canonical: true,
    currency: call.tenant.currency,
    from: from ?? null,
    to: to ?? null,
    groups: {
      Income: listed(call, 'amount', posted(income)),
      Expense: listed(call, 'amount', posted(expenses)),
    },
    income_total: money(totalOf(income)),
    expense: money(totalOf(expenses)),
    net: money(totalOf(income) - totalOf(expenses)),
    summary: {
      gross_sales: money(sales),
      // Sales are posted after their discounts, so the ledger doesn't know these.
      discounts: null,
      returns: money(returns),
      cogs: money(cost),
      // Of all income, as the dashboards and the reports of devices count it.
      gross_profit: money(totalOf(income) - cost),
    },
  };
}

type Earned = readonly [AccountSums, bigint];

/** Under what the business groups its own accounts. */
export const groupsOf = ({ book }: LedgerCall): ReadonlyMap<unknown, unknown> =>
  new Map(
    book
      .all('SELECT id, sub_classification FROM server_accounts WHERE sub_classification IS NOT NULL')
      .map(({ id, sub_classification: group }) => [id, group]),
  );
