import { approvalsMigration, approve, listApprovals, listOwnRequests, reject } from '../business/approvals.ts';
import { record, text } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { soldLow } from '../ledger/sales/customer-orders.ts';

export const migrations = [approvalsMigration];

/** Returns and reversals that wait for a manager. */
export default defineRoutes(
  get('/correction-approvals', (call) => ({
    items: listApprovals(call).map((asked) => ({ ...asked, sold_low: soldLow(call, String(asked.path)) })),
  })),
  get('/correction-requests', { who: 'session' }, (call) => ({ items: listOwnRequests(call) })),
  post('/correction-approvals/:id/approve', { ownWrites: true }, (call) => approve(call, call.params.id)),
  post('/correction-approvals/:id/reject', { body: record({ reason: text(1000, { min: 1 }) }) }, (call) =>
    reject(call, call.params.id, call.body.reason),
  ),
);
