/*
 * Reads the figures that a group needs from one book: its accounts with their sums, and the totals
 * of its position and result. All of them are derived from one reading of the account sums, and
 * the caller holds the book still meanwhile.
 */
import type { ReadCall } from '../../http/route.ts';
import { accountSums, type Days, earnedSoFar, needOrder, resultOf, totalOf } from '../statements/account-sums.ts';
import { positionOf } from '../statements/position.ts';
import { nextUnsettled } from '../stock/settling.ts';
import { withRevision } from '../versions.ts';

/** What a group takes from the book of one business: the figures of its own statements, all from one moment. */
export type MemberBook = ReturnType<typeof readMemberBook>;

export function readMemberBook(call: ReadCall, days: Required<Days>) {
  needOrder(days);
  const accounts = accountSums(call, days);
  const { assets, liabilities, equity } = positionOf(call, accounts, days.to);
  // Only what stands in here goes into the digest. The bigint sums become text first, so that the
  // figures can be written as JSON.
  const figures = {
    accounts: accounts.map(({ account: { id, code, name }, type, debit, credit }) => ({
      id,
      code,
      name,
      type,
      debit_minor: String(debit),
      credit_minor: String(credit),
    })),
    assets_minor: String(totalOf(assets)),
    liabilities_minor: String(totalOf(liabilities)),
    equity_minor: String(totalOf(equity)),
    profit_minor: String(resultOf(accounts)),
    earned_minor: String(earnedSoFar(accounts)),
  };
  // The moment and the waiting costs are left out of the digest: the same figures read a minute
  // later must give the same one.
  return {
    ...figures,
    snapshot_at: call.now.toISOString(),
    costs_wait: nextUnsettled(call.book) !== undefined,
    digest: withRevision(figures).revision,
  };
}
