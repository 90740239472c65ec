import type { Modal } from '../../core/modal.ts';
import {
  isVoided,
  moneyNow,
  openReversalReview,
  type ReversalDraft,
  type ReversalEnds,
  reversalReason,
  reversibleAmount,
} from './document-reversal.ts';
import { newRequestId } from './held-form.ts';

/** Takes money back out of the books that came in or went out. What it had paid is due again. */
export const openPaymentReversalReview = (given: ReversalDraft, ends?: ReversalEnds): Promise<Modal> =>
  openReversalReview(given, {
    ...ends,
    noun: 'payment',
    operation: 'payment.reverse',
    read: ({ source_id: id }, get) => get(`/payments/${id}`),
    isMeant: (payment, { source_reference, currency }) =>
      payment.payment_no === source_reference && payment.currency === currency,
    form(payment, { source_id: id, date: day }) {
      const { date, total } = reversibleAmount(
        { ...payment, total: payment.amount },
        { day: 'payment_date', noun: 'payment' },
      );
      return {
        figures: [date, total],
        effect: [
          payment.direction === 'disbursement'
            ? 'The money goes back into cash or the bank, and what it had paid is owed to the supplier again.'
            : 'The money comes out of cash or the bank again, and what it had paid is owed by the customer again.',
        ],
        reason: reversalReason(day),
        note: ['The journal keeps the original and its reversal.', ...moneyNow(day)],
        request: (_, reason) => ({
          path: `/payments/${id}/reverse`,
          body: { id: newRequestId(), reason, expected_reversal_date: day },
        }),
        accepts: (answer) => isVoided(answer, id),
      };
    },
  });
