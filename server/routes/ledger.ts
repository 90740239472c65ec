import { day, optional, record } from '../http/read.ts';
import { defineRoutes, get } from '../http/route.ts';
import { readTrialBalance } from '../ledger/accounts/trial-balance.ts';

export default defineRoutes(
  get('/ledger/trial-balance', { query: record({ as_of: optional(day) }) }, (call) =>
    readTrialBalance(call, call.query.as_of),
  ),
);
