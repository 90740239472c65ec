/*
 * Works out how much of the profit in the accounts belongs to one tax period. With evidence that
 * names declared accounts, allocate splits their trading profit over the chosen tax periods, by
 * days or by what the books show for each. Otherwise the tax period's own days are summed, and
 * count only if declared accounts have exactly those days. A null share comes with a problem,
 * while the profit and the working are still told.
 */
import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { type Fraction, fraction, plus } from '../../../packages/shared/fraction.ts';
import type { AccountsAllocation, CTDraft } from '../../../public/shared/uk/ct-data.ts';
import type { AllocatedAccounts } from '../../../public/shared/uk/ct-working.ts';
import type { ReadCall } from '../../http/route.ts';
import { ledgerSource } from './accounts-books.ts';
import { type Profit, profitOf } from './ct-books.ts';
import { type DayRange, daysIn, tellFraction, wholePence } from './ct-tax.ts';
import type { DeclaredPeriod } from './preparation-kind.ts';

/** The periods that the company has declared. */
export interface Periods {
  readonly accounts: readonly DeclaredPeriod[];
  readonly tax: readonly DeclaredPeriod[];
}

/** The profit in the accounts from which a tax period begins. */
export interface AccountsProfit {
  /** The days whose journals it is made of. */
  readonly days: DayRange;
  /**
   * For allocated accounts this is the profit of all their days, not the share; bridgeProfit takes
   * the difference off as its first step.
   */
  readonly profit: Profit;
  /** What of it belongs to the tax period; null while that isn't settled. */
  readonly share: bigint | null;
  readonly told: (AccountsAllocation & Partial<AllocatedAccounts>) | null;
  readonly problems: readonly string[];
}

/** Accounts of the very days of the tax period are all its own. Others are allocated, on evidence. */
export function accountsProfit(
  call: ReadCall,
  draft: CTDraft,
  period: DeclaredPeriod,
  periods: Periods,
): AccountsProfit {
  const { accounts_allocation: evidence, tax_expense_account_id: taxAccount } = draft;
  const accounts = evidence && periods.accounts.find(({ id }) => id === evidence.accounts_period_id);
  if (evidence && accounts) return allocate(call, draft, period, periods, { evidence, accounts });

  const profit = profitOf(call, period, taxAccount);
  const isCovered = periods.accounts.some(({ start, end }) => start === period.start && end === period.end);
  const problem = evidence ? 'accounts_period_is_not_declared' : 'accounts_allocation_is_missing';
  // Evidence that names undeclared accounts blocks the share even where the days match.
  const isSettled = isCovered && !evidence;
  return {
    days: period,
    profit,
    share: isSettled ? profit.beforeTax : null,
    told: evidence ?? null,
    problems: isSettled ? [] : [problem],
  };
}

interface Evidence {
  readonly evidence: AccountsAllocation;
  readonly accounts: DeclaredPeriod;
}

function allocate(
  call: ReadCall,
  { tax_expense_account_id: taxAccount, period_evidence: { trade_commenced_on: commenced } }: CTDraft,
  period: DeclaredPeriod,
  { tax }: Periods,
  { evidence, accounts }: Evidence,
): AccountsProfit {
  const earnedIn = (days: DayRange) => profitOf(call, days, taxAccount);
  const profit = earnedIn(accounts);
  const tradedBefore = commenced <= accounts.start;
  const trading = { start: tradedBefore ? accounts.start : commenced, end: accounts.end };
  // Accounts from 1 January with a trade begun on 1 March have January and February summed here.
  // That result is left out of the split, and unless it is zero it also blocks the share.
  const preTrading = tradedBefore
    ? 0n
    : earnedIn({ start: accounts.start, end: calendarShift(commenced, -1) }).beforeTax;
  const inTrade = profit.beforeTax - preTrading;

  // The order matters to the running total and to isUnbroken below. The filter makes a new array,
  // so sorting leaves the declared periods alone.
  const covered = tax
    .filter(({ id }) => evidence.period_ids.includes(id))
    .sort((one, other) => (one.start < other.start ? -1 : 1));
  // Shares stay exact fractions until they are rounded below. The floor of one day avoids a
  // division by zero or less when the trade began after the accounts ended.
  const shareOf = (days: DayRange): Fraction =>
    evidence.method === 'time_apportioned_days'
      ? fraction(inTrade * BigInt(daysIn(days)), BigInt(Math.max(1, daysIn(trading))))
      : fraction(earnedIn(days).beforeTax);
  let before = fraction(0n);
  const allocations = covered.map(({ id, start, end }) => {
    const share = shareOf({ start, end });
    const until = plus(before, share);
    // Rounds the running total and takes differences, so no penny is lost between periods. 100
    // pence over three equal periods adds up to 100, where three thirds each rounded down would
    // give 99.
    const pence = wholePence(until) - wholePence(before);
    before = until;
    return {
      period_id: id,
      start,
      end,
      days: daysIn({ start, end }),
      pbt_rational_minor: tellFraction(share),
      pbt_minor: String(pence),
    };
  });
  const own = allocations.find(({ period_id }) => period_id === period.id)?.pbt_minor ?? null;

  const blockers = [
    ...(evidence.review_state === 'reviewed' ? [] : ['The allocation is not reviewed']),
    ...(preTrading === 0n ? [] : ['The days before the trade began have a profit or loss']),
    ...(isUnbroken(covered, trading) && evidence.period_ids.length === covered.length
      ? []
      : ['The chosen tax periods do not cover the accounts period from the beginning of the trade']),
    ...(covered.some(({ id }) => id === period.id) ? [] : ['This tax period is not among the chosen ones']),
  ];
  const reconciled = blockers.length === 0;
  return {
    days: accounts,
    profit,
    share: reconciled && own !== null ? BigInt(own) : null,
    told: {
      ...evidence,
      accounts_period: { id: accounts.id, start: accounts.start, end: accounts.end },
      accounts_snapshot_sha256: ledgerSource(call, accounts).sha256,
      accounts_pbt_minor: String(profit.beforeTax),
      pre_trading_pbt_minor: String(preTrading),
      trading_pbt_minor: String(inTrade),
      trading_days: Math.max(0, daysIn(trading)),
      reconciled,
      blockers,
      allocations,
    },
    problems: reconciled ? [] : ['accounts_allocation_is_not_reconciled'],
  };
}

/** The periods follow each other without a gap, from the first to the last of these days. */
function isUnbroken(periods: readonly DayRange[], { start, end }: DayRange): boolean {
  // Each start must be the day after the end before it, so overlaps fail as gaps do. For a
  // calendar year split at the end of June, both lists read 1 January, 1 July, 1 January. The
  // periods must come sorted.
  const starts = [...periods.map((one) => one.start), calendarShift(end, 1)];
  const follows = [start, ...periods.map((one) => calendarShift(one.end, 1))];
  return periods.length > 0 && starts.every((day, at) => day === follows[at]);
}
