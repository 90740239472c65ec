/*
 * Moves a payment to another party by reversing it and posting a new one with the same amount,
 * cash account, reference and method. What the new posting needs is read from the old payment
 * first, then comes the reversal, then the posting. The caller gets back the result of the
 * reversal, not the new id.
 */
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { findDocument } from '../documents.ts';
import { readParty } from '../parties.ts';
import { type Reversal, reversePayment } from '../reversals.ts';
import { payWithholding, sameDeduction } from '../tax/withholding.ts';
import type { Voided } from '../voids.ts';
import { refundFromAdvance } from './party-adjustments.ts';
import { postPayment } from './post-payment.ts';
import { isAdvance, oldestFirst, postAllocatedPayment } from './settlements.ts';

/**
 * Takes a payment back that was entered for the wrong customer or supplier, and enters it for the right one: the money moved once,
 * as the bank says, so that this can be done behind the lock of its account, too.
 */
export function payForAnother(call: Call, id: string, partyId: string, reversal: Reversal): Voided {
  const payment = findDocument(call, 'payment', id);
  const direction = payment?.direction === 'disbursement' ? 'disbursement' : 'receipt';
  readParty(call, partyId, direction === 'receipt' ? 'customer' : 'supplier');
  if (payment?.party_id === partyId) refuse(422, 'SAME_PARTY', 'This payment is theirs already. Choose somebody else.');
  const date = reversalDay(call, String(payment?.payment_date));
  const ahead = isAdvance(call, id);
  const deduction = direction === 'disbursement' ? sameDeduction(call, id, partyId) : undefined;
  const voided = reversePayment(call, id, { ...reversal, date, despite: 'statement' });
  // A repeated request must stop here: the new payment gets a fresh id each time, so going on
  // would post it twice.
  if (voided.replayed || !payment) return voided;
  const terms = {
    id: uuidv7(),
    direction,
    partyId,
    amountMinor: Number(payment.amount_minor),
    cashAccountId: String(payment.cash_account_id),
    reference: payment.reference === null ? null : String(payment.reference),
  } as const;
  const method = String(payment.method);
  if (ahead || deduction) {
    // Bills are settled by the cash and the tax withheld together: 90000 paid with 10000 withheld
    // allocates 100000.
    const grossMinor = terms.amountMinor + (deduction?.taxMinor ?? 0);
    // Without an advance, only a deduction leads here, and only disbursements have one, so the
    // party is a supplier.
    const allocations = ahead ? [] : oldestFirst(call, { partyId, isCustomer: false }, grossMinor);
    const allocated = { ...terms, date, method, isAdvance: ahead, allocations };
    if (deduction) payWithholding(call, allocated, deduction);
    else postAllocatedPayment(call, allocated);
    if (ahead) refundFromAdvance(call, terms.id);
  } else {
    // Any method but cash posts as bank, and its own name goes along: "cheque" gives "bank" and
    // "cheque", while "bank" gives no extra name.
    const kind = method === 'cash' ? 'cash' : 'bank';
    postPayment(call, { ...terms, paymentDate: date, method: kind }, undefined, method === kind ? undefined : method);
  }
  recordChange(call, { entity: 'payment', id: terms.id, action: 'post' });
  return voided;
}
