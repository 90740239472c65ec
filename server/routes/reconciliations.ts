import { day, id, list, record, text } from '../http/read.ts';
import { defineRoutes, get, LISTS, post } from '../http/route.ts';
import { amount } from '../ledger/amounts.ts';
import { listReconciliations, reconcile } from '../ledger/banking/reconciliations.ts';

const reconciliation = record({
  id,
  bank_account_id: id,
  statement_date: day,
  statement_balance: amount,
  cleared_line_ids: list(id, { max: 200_000 }),
  notes: text(2000),
});

export default defineRoutes(
  get('/reconciliations', listReconciliations),
  post('/reconciliation', { body: reconciliation, bodyLimit: LISTS }, (call) => reconcile(call, call.body)),
);
