/*
 * Tells what a period earned and spent from the sums of its accounts, on request beside an earlier
 * period. Both periods go through `profitAndLoss`, so their figures are made alike and can be
 * compared field by field. The lists and totals come from `earnedBy`, the summary from
 * `resultFigures`, and both start from the same account sums.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { soldWithoutCost } from '../../../packages/database/reads/unknown-costs.ts';
import { refuse } from '../../http/refusal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { type AccountSums, type Days, earnedBy, listed, needOrder, periodSums, totalOf } from './account-sums.ts';
import { resultFigures } from './ledger-summary.ts';

/** What a period earned and spent. Beside another period, both stand in the one state of the books that this call sees. */
export function readProfitAndLoss(call: LedgerCall, days: Days, earlier: Days = {}) {
  const current = profitAndLoss(call, days);
  // An empty comparison means that none was asked for. With only one day given, the call is
  // refused, although the main period itself may be open at either end.
  if (!earlier.from && !earlier.to) return current;
  if (!earlier.from || !earlier.to) refuse(422, 'INVALID_PERIOD', 'Choose both days of the period to compare with.');
  return { ...current, comparison: { consistency: 'single-snapshot', previous: profitAndLoss(call, earlier) } };
}

function profitAndLoss(call: LedgerCall, { from, to }: Days) {
  needOrder({ from, to });
  const accounts = periodSums(call, { from, to });
  const [income, expenses] = [earnedBy(accounts, 'Income'), earnedBy(accounts, 'Expense')];
  // Returns reduce income and stand there as a negative amount, so the sign is turned. Revenue is
  // already net of them: 900 with returns of 100 gives gross sales of 1000.
  const returns = -totalOf(income.filter(([{ account }]) => account.code === AccountCode.SalesReturns));
  const { revenue, cogs, gross } = resultFigures(call, accounts);

  const money = moneyWriter(call);
  // Accounts that come to zero are left out of the lists only. The totals take them all, which
  // makes no difference to the sums.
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
      gross_sales: money(revenue + returns),
      // Sales are posted after their discounts, so the ledger doesn't know these.
      discounts: null,
      returns: money(returns),
      cogs: money(cogs),
      gross_profit: money(gross),
    },
    uncosted_goods: soldWithoutCost(call.book, { from, to }),
  };
}

type Earned = readonly [AccountSums, bigint];
