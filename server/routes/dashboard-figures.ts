import { day, digits, id, optional, record } from '../http/read.ts';
import { defineRoutes, get } from '../http/route.ts';
import { readExpensePostings, readExpenses } from '../ledger/statements/expense-breakdown.ts';
import { readLedgerSummary } from '../ledger/statements/ledger-summary.ts';

/** What the dashboard shows of the ledger beside the figures of the device. */

const period = record({ from: optional(day), to: optional(day) });

const breakdown = record({
  as_of: optional(day),
  /** One of its accounts, with what was posted there. */
  account_id: optional(id),
  /** Of the breakdown in which the account stood. The answer has its own, so that the page sees what changed. */
  expected_revision: optional(digits({ min: 0, max: Number.MAX_SAFE_INTEGER })),
  limit: optional(digits({ min: 1, max: 200 })),
  after: optional(digits({ min: 0, max: 1_000_000_000 })),
});

export default defineRoutes(
  get('/reports/ledger-summary', { apart: true, query: period }, (call) => readLedgerSummary(call, call.query)),
  get('/reports/expense-breakdown', { apart: true, query: breakdown }, (call) => {
    const { as_of: asOf = call.today, account_id: account, limit = 50, after = 0 } = call.query;
    const expenses = readExpenses(call, asOf);
    return account ? { ...expenses, ...readExpensePostings(call, account, asOf, { limit, after }) } : expenses;
  }),
);
