import { laterOf } from '../../packages/shared/calendar-day.ts';
import { refuse } from '../http/refusal.ts';
import { type ReversalTerms, reverseJournalEntry } from './accounts/journal.ts';
import { reversalDay, reversalDayOf } from './accounts/reversal-day.ts';
import { entriesOf, findDocument } from './documents.ts';
import type { LedgerCall } from './feed.ts';
import { ownPayments, refundedOf } from './money/payments.ts';
import { isAdvance, reopenPaid, SETTLEMENT } from './money/settlements.ts';
import { needNoReturnSince, writeOffsOf } from './money/write-offs.ts';
import { reopenOrder } from './purchases/purchase-orders.ts';
import { deliverAgain } from './sales/delivered-goods.ts';
import { takeBackWithheld } from './tax/withholding.ts';
import { type Voided, voidDocument } from './voids.ts';

/** How a document is taken back: the id that the screen gave to the reversal, and why. */
export interface Reversal {
  readonly reversalId?: string | undefined;
  readonly memo?: string | undefined;
}

/** What a bank took for a movement of money goes back with it. */
export function reverseFees(call: LedgerCall, movementId: string, terms: Pick<ReversalTerms, 'memo'>): void {
  const fees = entriesOf(call, 'cashbook', movementId).filter((entry) => entry !== movementId);
  for (const fee of fees) reverseJournalEntry(call, fee, terms);
}

interface TradeReversal extends Reversal {
  /** All that was paid for it alone, or only these payments. */
  withPayments?: boolean | readonly string[] | undefined;
  /** The payments that the person saw, by their ids. Earlier pages don't name them. */
  seenPayments?: readonly string[] | undefined;
}

/** Takes a sale or a purchase back. What was returned, refunded or written off of it is to be taken back first. */
export function reverseTrade(
  call: LedgerCall,
  kind: 'sale' | 'purchase',
  id: string,
  { withPayments = false, seenPayments, ...reversal }: TradeReversal = {},
): Voided {
  const follower =
    call.book.get(
      "SELECT number FROM server_documents WHERE source_id = ? AND kind IN ('return', 'write_off') AND status <> 'void'",
      [id],
    ) ?? (kind === 'sale' ? writeOffsOf(call, id)[0] : undefined);
  if (follower) {
    refuse(409, 'DOCUMENT_IN_USE', [
      '{number} belongs to this {kind}. Take it back first.',
      { number: String(follower.number), kind: [kind] },
    ]);
  }
  const document = findDocument(call, kind, id);
  const payments = ownPayments(call, kind, id);
  const back = payments
    .map((one) => String(one.id))
    .filter((one) => (typeof withPayments === 'boolean' ? withPayments : withPayments.includes(one)));
  // Money may have come in, or have been taken back, while the person was reading what the reversal does.
  const known = new Set(payments.map((one) => String(one.id)));
  const isAsSeen = seenPayments === undefined || isSame(known, seenPayments);
  const isAsStated = typeof withPayments === 'boolean' || withPayments.length === back.length;
  if (document?.status !== 'void' && !(isAsSeen && isAsStated)) {
    refuse(
      409,
      'PAYMENTS_CHANGED',
      'What was paid for this has changed meanwhile. Open it again, and read what goes back with it.',
    );
  }
  if (kind === 'sale' && payments.length > 0 && !withPayments) {
    refuse(409, 'HAS_PAYMENTS', 'This sale was paid. Reverse it together with the money taken for it.');
  }
  const day = reversalDay(call, String(document?.sale_date ?? document?.purchase_date));
  for (const payment of back) {
    // Until the document is gone, it stays paid.
    const [entry = ''] = entriesOf(call, 'payment', payment);
    const own = reversalDayOf(call, entry, String(findDocument(call, 'payment', payment)?.payment_date));
    reversePayment(call, payment, { memo: reversal.memo, date: laterOf(day, own) });
  }
  // Where it was paid at once, the right one is entered next.
  const voided = voidDocument(call, kind, id, { ...reversal, despite: 'lock' });
  if (kind === 'purchase') reopenOrder(call, id);
  else if (!voided.replayed) deliverAgain(call, id);
  return voided;
}

const isSame = (known: ReadonlySet<string>, seen: readonly string[]) =>
  known.size === seen.length && seen.every((one) => known.has(one));

/** Takes money back out of the books. What it had paid is due again. */
export function reversePayment(
  call: LedgerCall,
  id: string,
  reversal: Reversal & Pick<ReversalTerms, 'date' | 'despite'> = {},
): Voided {
  const { book } = call;
  const payment = findDocument(call, 'payment', id);
  if (payment?.method === SETTLEMENT) {
    refuse(
      409,
      'SETTLEMENT',
      'No money moved here. Take back the return, the credit or the write-off that it comes from.',
    );
  }
  const isApplied = book.get(
    `SELECT 1 FROM payment_allocations WHERE payment_id = ?1
     UNION ALL SELECT 1 FROM payment_document_allocations WHERE payment_id = ?1`,
    [id],
  );
  if (isApplied && isAdvance(call, id)) {
    refuse(409, 'ADVANCE_APPLIED', 'This advance is applied to documents. Release it from them first.');
  }
  if (refundedOf(call, id) > 0) {
    refuse(409, 'ADVANCE_REFUNDED', 'This advance was refunded. Take the refund back first.');
  }
  if (payment?.sync_state !== 'deleted') needNoReturnSince(call, id);
  const voided = voidDocument(call, 'payment', id, reversal);
  reopenPaid(call, id);
  takeBackWithheld(call, id, reversal);
  return voided;
}

/** What the screens read of a document that was taken back. */
export function tellReversal({ id, reversalIds, replayed }: Voided, askedId?: string) {
  const [reversal_entry_id = null] = reversalIds;
  return {
    id,
    status: 'void',
    replayed,
    already_reversed: replayed && reversal_entry_id !== askedId,
    reversal_entry_id,
    reversal_entry_ids: reversalIds,
  };
}
