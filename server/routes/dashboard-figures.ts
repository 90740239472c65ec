import { day, digits, id, oneOf, optional, record } from '../http/read.ts';
import { defineRoutes, get } from '../http/route.ts';
import { largeEntries } from '../ledger/accounts/entry-authors.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { BRIEFING_LANGUAGES } from '../ledger/statements/briefing-words.ts';
import { readDailyBriefing } from '../ledger/statements/daily-briefing.ts';
import { readExpensePostings, readExpenses } from '../ledger/statements/expense-breakdown.ts';
import { readDashboard, readLedgerSummary } from '../ledger/statements/ledger-summary.ts';
import { readToday } from '../ledger/statements/trading-reports.ts';

/** What the dashboard shows of the ledger beside the figures of the device. */

const period = record({ from: optional(day), to: optional(day) });

const breakdown = record({
  as_of: optional(day),
  /** One of its accounts, with what was posted there. */
  account_id: optional(id),
  /** The revision of the breakdown in which the account stood. The answer has its own, so that the page sees what changed. */
  expected_revision: optional(digits({ min: 0, max: Number.MAX_SAFE_INTEGER })),
  limit: optional(digits({ min: 1, max: 200 })),
  after: optional(digits({ min: 0, max: 1_000_000_000 })),
});

const briefing = record({
  lang: optional(oneOf(...BRIEFING_LANGUAGES)),
  date: optional(day),
  /** Sent by pages that want fresh figures. They are always fresh. */
  refresh: optional(oneOf('1')),
});
const controls = record({ days: digits({ min: 1, max: 31 }), threshold: amount });

export default defineRoutes(
  get('/dashboard', { query: period }, (call) => readDashboard(call, call.query)),
  get('/dashboard/today', readToday),
  get('/reports/daily-briefing', { query: briefing }, (call) =>
    readDailyBriefing(call, { lang: call.query.lang ?? 'en', date: call.query.date }),
  ),
  get('/reports/ledger-summary', { query: period }, (call) => readLedgerSummary(call, call.query)),
  get('/reports/expense-breakdown', { query: breakdown }, (call) => {
    const { as_of: asOf = call.today, account_id: account, limit = 50, after = 0 } = call.query;
    const expenses = readExpenses(call, asOf);
    return account ? { ...expenses, ...readExpensePostings(call, account, asOf, { limit, after }) } : expenses;
  }),
  get('/reports/director-controls', { query: controls }, (call) => {
    const { days, threshold } = call.query;
    return { large_entries: largeEntries(call, { days, fromMinor: minorOf(call, threshold) }) };
  }),
);
