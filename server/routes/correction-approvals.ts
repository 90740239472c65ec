import {
  approvalsMigrations,
  approve,
  listApprovals,
  listOwnRequests,
  reject,
  withdraw,
} from '../business/approvals.ts';
import { day, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { soldLow } from '../ledger/sales/customer-orders.ts';

export const migrations = approvalsMigrations;

/** The day on which it counts, as whoever approves has read it. Older pages don't show it. */
const approval = optional(record({ counts_on: optional(day) }));

/** Returns and reversals that wait for a manager. */
export default defineRoutes(
  get('/correction-approvals', (call) => ({
    items: listApprovals(call).map((asked) => ({ ...asked, sold_low: soldLow(call, String(asked.path)) })),
  })),
  get('/correction-requests', { who: 'session' }, (call) => ({ items: listOwnRequests(call) })),
  post('/correction-requests/:id/withdraw', { who: 'session' }, (call) => withdraw(call, call.params.id)),
  post('/correction-approvals/:id/approve', { ownWrites: true, body: approval }, (call) =>
    approve(call, call.params.id, call.body?.counts_on),
  ),
  post('/correction-approvals/:id/reject', { body: record({ reason: text(1000, { min: 1 }) }) }, (call) =>
    reject(call, call.params.id, call.body.reason),
  ),
);
