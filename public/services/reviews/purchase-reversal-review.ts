/*
 * Supplies what is particular to purchases for the shared reversal review: which record is read,
 * whether it is the one meant, what the form shows, what is sent and which answer counts. One flag
 * of the draft selects between two sets of terms, and both the operation and the form take theirs
 * from it, so the two agree.
 */
import type { Modal } from '../../core/modal.ts';
import { REASON_TOO_SHORT, SHORTEST_REASON } from '../../shared/written-reasons.ts';
import {
  isVoided,
  openReversalReview,
  type ReversalDraft,
  type ReversalEnds,
  readPayments,
  reversalReason,
  reversibleAmount,
} from './document-reversal.ts';

export interface PurchaseReversalDraft extends ReversalDraft {
  /** Services were bought: their expense is taken back, and goods only where nobody has touched them. */
  service_correction?: boolean;
}

/**
 * The empty reason leaves the rules of reversalReason as they are; the set for services overrides
 * its minimum and its refusal.
 */
const GOODS = {
  operation: 'purchase.reverse',
  action: 'reverse',
  reason: {},
  effect: 'The goods that are still there go back, and the supplier isn’t owed for them.',
  condition: 'Remaining goods must still be available for the purchase return.',
};
const SERVICES = {
  operation: 'service.purchasecorrect',
  action: 'reverse-services',
  reason: { min: SHORTEST_REASON, refusal: REASON_TOO_SHORT },
  effect: 'The purchase is taken back: its goods leave your stock, and the supplier isn’t owed for them.',
  condition: 'That works only while nothing of it was sold, returned or paid.',
};

/** Takes back one posted purchase. What was paid to the supplier is reviewed by itself, before. */
export const openPurchaseReversalReview = (given: PurchaseReversalDraft, ends?: ReversalEnds): Promise<Modal> =>
  openReversalReview(given, {
    ...ends,
    noun: 'purchase',
    operation: termsOf(given).operation,
    read: ({ source_id: id }, get) => get(`/purchases/${id}`),
    // The bill number and the currency must both equal those of the draft, so an id that leads to
    // another purchase isn't taken for the one meant.
    isMeant: (purchase, { source_reference, currency }) =>
      purchase.bill_no === source_reference && purchase.currency === currency,
    form(purchase, draft) {
      const { source_id: id, date: day } = draft;
      const { action, reason, effect, condition } = termsOf(draft);
      const { date, total } = reversibleAmount(purchase, { day: 'purchase_date', noun: 'purchase' });
      return {
        figures: [date, total],
        effect: [effect],
        reason: { ...reversalReason(day), ...reason },
        note: ['Supplier payments must be reviewed separately first.', condition],
        // Besides the written reason, the request carries the payments read from the reviewed
        // purchase and the day of the draft, not values read anew.
        request: (_fields, written) => ({
          path: `/purchases/${id}/${action}`,
          body: {
            reason: written,
            expected_payments: readPayments(purchase),
            expected_reversal_date: day,
          },
        }),
        accepts: (answer) => isVoided(answer, id),
        href: `#/purchases?id=${encodeURIComponent(id)}`,
        rightly:
          purchase.stands_alone === true &&
          Boolean(purchase.supplier_id) &&
          `#/purchases?replaces=${encodeURIComponent(id)}`,
      };
    },
  });

/**
 * An absent flag counts as false and gives the terms for goods.
 */
const termsOf = ({ service_correction }: PurchaseReversalDraft) => (service_correction ? SERVICES : GOODS);
