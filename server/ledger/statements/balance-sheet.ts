/*
 * Builds the balance sheet from one reading of the account sums. `positionOf` divides them into
 * assets, liabilities and equity, and the same sums give the earnings that must stand beside
 * equity for the two sides to meet.
 */
import { startOfYear } from '../accounts/periods.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { accountSums, earnedSoFar, listed, resultOf, totalOf } from './account-sums.ts';
import { positionOf } from './position.ts';

/** What the business has and owes at the end of a day, or in all there is. */
export function readBalanceSheet(call: LedgerCall, asOf?: string) {
  const yearStart = startOfYear(call, asOf ?? call.today);
  // The start of the year bounds only `period`; debits and credits still reach back to the
  // beginning. So `resultOf` gives this year and `earnedSoFar` gives all years.
  const accounts = accountSums(call, { from: yearStart, to: asOf });
  const { assets, liabilities, equity } = positionOf(call, accounts, asOf);
  const earned = earnedSoFar(accounts);
  const thisYear = resultOf(accounts);
  // `earned` already contains this year's result, so that isn't added again: with 500 earned in
  // all and 200 this year, 500 is claimed and 300 is brought forward.
  const [owned, claimed] = [totalOf(assets), totalOf(liabilities) + totalOf(equity) + earned];
  const money = moneyWriter(call);
  return {
    source: 'ledger',
    canonical: true,
    currency: call.tenant.currency,
    as_of: asOf ?? null,
    period_start: yearStart,
    balanced: owned === claimed,
    groups: {
      Asset: listed(call, 'balance', assets),
      Liability: listed(call, 'balance', liabilities),
      Equity: listed(call, 'balance', equity),
    },
    retained_brought_forward: money(earned - thisYear),
    totals: { A: money(owned), LE: money(claimed), net: money(thisYear) },
  };
}
