/*
 * Reads spending from the ledger in two depths: a breakdown of the account totals through a day,
 * and the single postings behind one account, page by page. Both are bounded by a last day and
 * have no first one.
 */
import { isBroughtIn } from '../../../packages/database/brought-in.ts';
import { accountTotals } from '../../../packages/database/reads/ledger-totals.ts';
import { type ExpenseBreakdown, expensesOf } from '../../../public/shared/expense-breakdown.ts';
import type { LedgerCall } from '../feed.ts';
import { groupsOf } from './account-sums.ts';

/** Everything that was ever spent through a day. `revision` changes with every posting. */
export function readExpenses(call: LedgerCall, asOf: string): ExpenseBreakdown & { readonly revision: number } {
  const posted = accountTotals(call.book, { to: asOf }).map(({ debit, credit, periodNet, ...account }) => ({
    ...account,
    debit: BigInt(debit),
    credit: BigInt(credit),
    net: BigInt(periodNet),
  }));
  // Not bounded by asOf: an entry dated after that day moves the revision too, even where the
  // figures stay the same. An empty feed gives 0.
  const latest = call.book.get("SELECT seq FROM server_feed WHERE kind = 'journal_entry' ORDER BY seq DESC LIMIT 1");
  return {
    source: 'ledger',
    as_of: asOf,
    currency: call.tenant.currency,
    ...expensesOf(posted, groupsOf(call)),
    revision: Number(latest?.seq ?? 0),
  };
}

interface Page {
  readonly limit: number;
  /** How many have been read before. */
  readonly after: number;
}

/** What was posted to one of these accounts, the latest first. */
export function readExpensePostings({ book }: LedgerCall, accountId: string, asOf: string, { limit, after }: Page) {
  // One line more than the page holds is asked for, to learn whether another page follows. With
  // limit 50 and after 100, a 51st line makes the next cursor "150"; exactly 50 lines make it
  // null. Entry, then line number, settles the order within a day, so that pages don't mix lines.
  const lines = book.all(
    `SELECT e.entry_date AS date, e.reference, COALESCE(l.memo, e.memo) AS memo, e.source_type,
       CAST(l.debit_minor AS TEXT) AS debit_minor, CAST(l.credit_minor AS TEXT) AS credit_minor
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
     WHERE l.account_id = ? AND e.entry_date <= ? AND e.state <> 'superseded' AND NOT ${isBroughtIn('e')}
     ORDER BY e.entry_date DESC, e.rowid DESC, l.line_no LIMIT ? OFFSET ?`,
    [accountId, asOf, limit + 1, after],
  );
  const hasMore = lines.length > limit;
  return { transactions: lines.slice(0, limit), next_cursor: hasMore ? String(after + limit) : null };
}
