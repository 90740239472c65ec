import type { Modal } from '../../core/modal.ts';
import {
  isVoided,
  openReversalReview,
  REVERSAL_REASON,
  type ReversalDraft,
  type ReversalEnds,
  reversibleAmount,
} from './document-reversal.ts';

export interface PurchaseReversalDraft extends ReversalDraft {
  /** Services were bought: their expense is taken back, and goods only where nobody has touched them. */
  service_correction?: boolean;
}

const GOODS = {
  operation: 'purchase.reverse',
  action: 'reverse',
  reason: REVERSAL_REASON,
  effect: 'Return eligible remaining goods and reverse their original purchase value, input tax and supplier payable.',
  condition: 'Remaining goods must still be available for the purchase return.',
};
const SERVICES = {
  operation: 'service.purchasecorrect',
  action: 'reverse-services',
  reason: { ...REVERSAL_REASON, min: 8 },
  effect:
    'Reverse the original expense, input tax and payable journal, removing only wholly untouched goods at their recorded receipt cost. No service stock is created.',
  condition: 'Any prior return, payment, order linkage, consumption or changed receipt cost refuses.',
};

/** Takes back one posted purchase. What was paid to the supplier is reviewed by itself, before. */
export const openPurchaseReversalReview = (given: PurchaseReversalDraft, ends?: ReversalEnds): Promise<Modal> =>
  openReversalReview(given, {
    ...ends,
    noun: 'purchase',
    operation: termsOf(given).operation,
    read: ({ source_id: id }, get) => get(`/purchases/${id}`),
    isMeant: (purchase, { source_reference, currency }) =>
      purchase.bill_no === source_reference && purchase.currency === currency,
    form(purchase, draft) {
      const { source_id: id, date: day } = draft;
      const { action, reason, effect, condition } = termsOf(draft);
      const { date, total } = reversibleAmount(purchase, { day: 'purchase_date', noun: 'purchase' });
      return {
        figures: [date, total],
        effect: [
          effect,
          'The original stays visible. A replacement purchase needs a separate review and confirmation.',
        ],
        reason,
        note: ['Supplier payments must be reviewed separately first.', condition],
        request: (_, written) => ({
          path: `/purchases/${id}/${action}`,
          body: { reason: written, expected_reversal_date: day },
        }),
        warning: 'Supplier payments are separate.',
        accepts: (answer) => isVoided(answer, id),
        href: `#/purchases?id=${encodeURIComponent(id)}`,
      };
    },
  });

const termsOf = ({ service_correction }: PurchaseReversalDraft) => (service_correction ? SERVICES : GOODS);
