/*
 * Reads the trial balance, the balance sheet, the profit and loss and the ledger of one account.
 * Each route checks its days and hands them to the reader of its statement; nothing is written.
 * The first two take a single day, the others a period.
 */
import { day, optional, record } from '../http/read.ts';
import { defineRoutes, get } from '../http/route.ts';
import { readAccountLedger } from '../ledger/statements/account-ledger.ts';
import { readBalanceSheet } from '../ledger/statements/balance-sheet.ts';
import { readProfitAndLoss } from '../ledger/statements/profit-and-loss.ts';
import { readTrialBalance } from '../ledger/statements/trial-balance.ts';

/** The statements of the ledger. */

const position = record({ as_of: optional(day) });
const period = record({ from: optional(day), to: optional(day) });
/**
 * Every bound is optional, and a missing one reaches the statement as undefined.
 */
const periods = record({
  from: optional(day),
  to: optional(day),
  compare_from: optional(day),
  compare_to: optional(day),
});

export default defineRoutes(
  get('/ledger/trial-balance', { query: position }, (call) => readTrialBalance(call, call.query.as_of)),
  get('/ledger/balance-sheet', { query: position }, (call) => readBalanceSheet(call, call.query.as_of)),
  get('/ledger/pl', { query: periods }, (call) => {
    // The flat query becomes two periods, and the second is passed even if neither of its bounds
    // was sent.
    const { from, to, compare_from, compare_to } = call.query;
    return readProfitAndLoss(call, { from, to }, { from: compare_from, to: compare_to });
  }),
  get('/ledger/gl/:id', { query: period }, (call) => readAccountLedger(call, call.params.id, call.query)),
);
