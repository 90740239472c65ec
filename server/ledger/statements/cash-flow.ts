/*
 * Tells the cash of a period as operating, investing and financing flows, or else lists the
 * journals that stand in the way. Report and review both get their arguments from `asked`, so they
 * put their question to the same book, days and cash accounts.
 */
import { readCashFlowDoubts, readExactCashFlow } from '../../../public/shared/journal-cash-flow.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { moneyAccountsEver } from '../money/bank-accounts.ts';
import { bookOf } from '../posting.ts';
import { groupsOf, needOrder } from './account-sums.ts';

/**
 * Both days are required here, unlike in `Days`, where either may be left out.
 */
interface Period {
  readonly from: string;
  readonly to: string;
}

/** The cash of a period, by what it was for. It fails while that isn't known of every journal. */
export const cashFlowOf = (call: LedgerCall, period: Period) => readExactCashFlow(...asked(call, period));

/**
 * Returned as a fixed pair, so that callers can spread it into the two parameters of the shared
 * readings.
 */
const asked = (call: LedgerCall, { from, to }: Period) => {
  const cashCodes = moneyAccountsEver(call).map(({ code }) => code);
  return [
    { db: call.book, identity: bookOf(call).identity, groupOf: groupsOf(call) },
    { from, to, cashCodes },
  ] as const;
};

export function readCashFlowReport(call: LedgerCall, { from, to }: Period) {
  needOrder({ from, to });
  const money = moneyWriter(call);
  const flow = cashFlowOf(call, { from, to });
  const bands = [flow.Operating, flow.Investing, flow.Financing] as const;
  const [operating, investing, financing] = bands.map(({ inflowMinor, outflowMinor }) => ({
    inflow: money(inflowMinor),
    outflow: money(outflowMinor),
    net: money(inflowMinor - outflowMinor),
  }));
  // Added up in minor units, not from the written amounts. Inflows of 900 and outflows of 400 make
  // 500; with 1000 at the opening, `reconciled` is true only if the closing cash is 1500.
  const change = bands.reduce((sum, { inflowMinor, outflowMinor }) => sum + inflowMinor - outflowMinor, 0n);
  return {
    from,
    to,
    currency: call.tenant.currency,
    opening_cash: money(flow.openingMinor),
    operating,
    investing,
    financing,
    net_change: money(change),
    closing_cash: money(flow.closingMinor),
    reconciled: flow.openingMinor + change === flow.closingMinor,
  };
}

/** The journals because of which there is no report, the earliest first. */
export function readCashFlowReview(call: LedgerCall, { from, to }: Period) {
  needOrder({ from, to });
  // A map from the id of a journal to its reason. The ids go into the query as one JSON parameter,
  // however many there are; with none it is '[]' and no rows come back.
  const reasons = readCashFlowDoubts(...asked(call, { from, to }));
  const entries = call.book.all(
    `SELECT entry_date AS date, reference, id AS entry_id, source_type FROM journal_entries
     WHERE id IN (SELECT value FROM json_each(?)) ORDER BY entry_date, rowid`,
    [JSON.stringify([...reasons.keys()])],
  );
  // The order is that of the query, so each reason is looked up again by the entry's id.
  return { items: entries.map((entry) => ({ ...entry, reason: reasons.get(String(entry.entry_id)) })) };
}
