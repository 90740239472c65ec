/*
 * Posts refunds for customers and suppliers, writes off what customers owe, and reverses either of
 * these by its id. Two builders make the refund and the reversal routes and wrap their handlers in
 * correction; the write-off route has no such wrapper. Each handler turns its body into terms for
 * the ledger, which reports whether the request was a replay, and a replay adds no second record
 * of the change.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { correction } from '../business/approvals.ts';
import { recordChange } from '../business/audit.ts';
import { day, emptyOr, flag, id, optional, record, text } from '../http/read.ts';
import { defineRoutes, post } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { moneySource } from '../ledger/money/money-source.ts';
import { postRefund, postWriteOff, reverseAdjustment } from '../ledger/money/party-adjustments.ts';
import { tellReversal } from '../ledger/reversals.ts';

/** Credits that are paid out, and debts that are given up. */

const refund = record({
  id: optional(id),
  amount,
  reason: text(2000, { min: 1 }),
  method: optional(text(20)),
  cash_account_id: optional(id),
  date: optional(day),
  reference: emptyOr(text(100)),
});

const writeOff = record({
  id: optional(id),
  amount,
  reason: text(2000, { min: 1 }),
  date: optional(day),
  sale_id: optional(id),
  invoice_id: optional(id),
  against_allowance: optional(flag),
});

const reversal = record({ id: optional(id), reason: optional(text(2000)) });

const refundOf = (path: '/customers/:id/refund' | '/suppliers/:id/refund', type: 'customer' | 'supplier') =>
  post(
    path,
    { body: refund },
    correction(path, (call) => {
      // An id in the body lets the ledger recognise a repeated request. One made here is new each
      // time, so it can't match an earlier refund.
      const { id: refundId = uuidv7(), date = call.today, reason, reference, method, cash_account_id } = call.body;
      confirmDate(call, date);
      // Settles the account and the method together. The refund takes both from this result and
      // not from the body, where either may be missing.
      const source = moneySource(call, { payment_method: method, cash_account_id });
      const saved = postRefund(call, type, {
        id: refundId,
        partyId: call.params.id,
        date,
        amountMinor: minorOf(call, call.body.amount),
        reason: reason.trim(),
        cashAccountId: source.id,
        method: source.method,
        reference,
      });
      if (!saved.replayed) recordChange(call, { entity: 'refund', id: refundId, action: 'post' });
      return saved;
    }),
  );

const reversalOf = (path: '/refunds/:id/reverse' | '/write-offs/:id/reverse', kind: 'refund' | 'write_off') =>
  post(
    path,
    { body: reversal },
    correction(path, (call) => {
      // No id is made when the body has none: undefined goes on to the ledger and to the answer
      // alike.
      const { id: reversalId, reason: memo } = call.body;
      const voided = reverseAdjustment(call, kind, call.params.id, { reversalId, memo });
      // Recorded under the refund or write-off that was reversed, not under the id of the
      // reversal.
      if (!voided.replayed) recordChange(call, { entity: kind, id: voided.id, action: 'reverse' });
      return tellReversal(voided, reversalId);
    }),
  );

export default defineRoutes(
  refundOf('/customers/:id/refund', 'customer'),
  refundOf('/suppliers/:id/refund', 'supplier'),
  reversalOf('/refunds/:id/reverse', 'refund'),
  reversalOf('/write-offs/:id/reverse', 'write_off'),

  post('/customers/:id/write-off', { body: writeOff }, (call) => {
    const { id: writeOffId = uuidv7(), date = call.today, reason, sale_id, invoice_id, against_allowance } = call.body;
    confirmDate(call, date);
    // The sale, the invoice and the allowance flag go on as undefined when they weren't sent; how
    // they combine is left to postWriteOff.
    const saved = postWriteOff(call, {
      id: writeOffId,
      partyId: call.params.id,
      date,
      amountMinor: minorOf(call, call.body.amount),
      reason: reason.trim(),
      saleId: sale_id,
      invoiceId: invoice_id,
      againstAllowance: against_allowance,
    });
    if (!saved.replayed) recordChange(call, { entity: 'write_off', id: writeOffId, action: 'post' });
    return saved;
  }),
);
