/*
 * Takes the money stated for one sale or purchase and posts it as one payment per account.
 * `payDocument` checks currency, date, document, sum and amount due before `postPayment` gets the
 * first part. The ids tie the parts together: the first bears the id of the whole, and `partId`
 * derives the others from it, so a repeated request meets the payments it made before.
 */
import { createHash } from 'node:crypto';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { day, id, optional, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { confirmDate } from '../accounts/periods.ts';
import { amount, majorText, minorOf } from '../amounts.ts';
import { findDocument } from '../documents.ts';
import { splits } from '../sales/sale-body.ts';
import { askedBefore } from '../versions.ts';
import { moneySource, needCurrency } from './money-source.ts';
import { postPayment } from './post-payment.ts';
import { findPayable } from './settlements.ts';

/** Money on one sale or purchase, as its dialog states it. */
export const documentPayment = record({
  id: optional(id),
  amount,
  currency: optional(text(3)),
  payment_date: optional(day),
  payment_method: optional(text(20)),
  cash_account_id: optional(id),
  bank_account_id: optional(id),
  reference: optional(text(200)),
  /** Where the money came from, if from more than one account. */
  splits: optional(splits),
});

/**
 * Only `amount` must be there; `payDocument` fills in a missing id and date.
 */
export type DocumentPayment = Partial<ReturnType<typeof documentPayment>> & { readonly amount: string };

/** Records what was paid on one sale or purchase: a payment for each account, the first under the id of the whole. */
export function payDocument(call: Call, kind: 'sale' | 'purchase', documentId: string, payment: DocumentPayment) {
  // A request without an id gets a new one each time, so it can't be recognised as a repeat.
  const { id: paymentId = uuidv7(), payment_date: date = call.today, reference } = payment;
  needCurrency(call, payment.currency);
  confirmDate(call, date);
  const document = findDocument(call, kind, documentId);
  if (!document) refuse(404, 'DOCUMENT_NOT_FOUND', ['There is no such {kind}.', { kind: [kind] }]);
  if (document.status === 'void') refuse(409, 'DOCUMENT_NOT_OPEN', ['This {kind} was taken back.', { kind: [kind] }]);
  const total = minorOf(call, payment.amount);
  // Without splits the payment itself serves as the only part.
  const parts = (payment.splits ?? [payment]).map((part) => ({
    source: moneySource(call, part),
    amountMinor: minorOf(call, part.amount),
  }));
  // Compared in minor units: 6000 and 4000 make up 10000, while 6000 and 3999 are refused.
  if (parts.reduce((sum, { amountMinor }) => sum + amountMinor, 0) !== total) {
    refuse(422, 'BAD_SPLITS', 'The parts of this payment do not add up to its amount.');
  }
  // A repeat skips this check, because its first posting has already lowered what is due: a sale
  // paid in full has 0 left, and the same request would be refused.
  if (!askedBefore(call, paymentId, { kind, documentId, ...payment })) {
    const { reference: number, totalMinor, paidMinor } = findPayable(call, kind, documentId);
    // Somebody else may have taken the money meanwhile.
    if (total > totalMinor - paidMinor) {
      refuse(409, 'OVER_ALLOCATED_DOCUMENT', ['This is more than is due on {document}.', { document: number }]);
    }
  }
  // The position decides a part's id, so a repeat has to list its splits in the same order.
  const posted = parts.map(({ source, amountMinor }, at) =>
    postPayment(call, {
      id: at === 0 ? paymentId : partId(paymentId, at),
      direction: kind === 'sale' ? 'receipt' : 'disbursement',
      [`${kind}Id`]: documentId,
      amountMinor,
      method: source.method,
      cashAccountId: source.id,
      currency: call.tenant.currency,
      paymentDate: date,
      reference,
    }),
  );
  // One new part is enough for the whole to count as new and be recorded.
  const replayed = posted.every((part) => part.replayed);
  if (!replayed) recordChange(call, { entity: 'payment', id: paymentId, action: 'post' });
  // With splits, `payment_no` is the number of the first part, while `amount` is the total.
  return {
    id: paymentId,
    [`${kind}_id`]: documentId,
    payment_no: findDocument(call, 'payment', paymentId)?.payment_no,
    currency: call.tenant.currency,
    amount: majorText(call, total),
    payment_date: date,
    replayed,
  };
}

/** The id for a part of a document: the same whenever the document is sent again. */
export function partId(id: string, at: number): string {
  const hex = createHash('sha256').update(`${id}:${at}`).digest('hex');
  // Shapes the first 32 hex digits as a UUID of version 8; the digits at 12 and 16 give way to the
  // fixed version and variant.
  return [hex.slice(0, 8), hex.slice(8, 12), `8${hex.slice(13, 16)}`, `8${hex.slice(17, 20)}`, hex.slice(20, 32)].join(
    '-',
  );
}
