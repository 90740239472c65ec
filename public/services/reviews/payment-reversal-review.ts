/*
 * Supplies `openReversalReview` with what is special to a payment: how it is read, matched with
 * the draft, shown and posted to its own `reverse` path. Reading comes first, because the
 * payment's direction decides whether suppliers or customers are offered as the other party. That
 * list is shared between `read` and `form` through one variable of the opened review.
 */
import type { Modal } from '../../core/modal.ts';
import type { Transport } from '../../shared/http-client.ts';
import { asSent, type Fields, fieldsOf, isIdentityText, must, recordOf } from '../answers/answer-reading.ts';
import type { SearchedChoice } from '../dialogs/narrow-choices.ts';
import { pagedList } from '../response-validators.ts';
import {
  isVoided,
  moneyNow,
  openReversalReview,
  type ReversalDraft,
  type ReversalEnds,
  reversalReason,
  reversibleAmount,
} from './document-reversal.ts';
import { chosenIn, forAnother } from './for-another.ts';
import { newRequestId } from './held-form.ts';

/** Takes money back out of the books that came in or went out. What it had paid is due again. */
export function openPaymentReversalReview(given: ReversalDraft, ends?: ReversalEnds): Promise<Modal> {
  let others: readonly SearchedChoice[] | undefined;
  return openReversalReview(given, {
    ...ends,
    noun: 'payment',
    operation: 'payment.reverse',
    async read({ source_id: id }, get) {
      const payment = await get(`/payments/${id}`);
      // Asked for once per review: a repeated read fetches the payment anew but keeps this list,
      // even an empty one.
      others ??= await othersLike(fieldsOf(payment), get);
      return payment;
    },
    // The id alone is not enough: number and currency must also equal those in the draft.
    isMeant: (payment, { source_reference, currency }) =>
      payment.payment_no === source_reference && payment.currency === currency,
    form(payment, { source_id: id, date: day }) {
      // A payment carries its sum as `amount`, so a copy passes it on as `total`.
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
        fields: forAnother(FOR, others ?? []),
        note: ['The journal keeps the original and its reversal.', ...moneyNow(day)],
        // Each call makes a new id, so a repeat of the same reversal has to reuse the request
        // already built.
        request: (fields, reason) => ({
          path: `/payments/${id}/reverse`,
          body: {
            id: newRequestId(),
            reason,
            expected_reversal_date: day,
            ...chosenIn(fields, FOR),
          },
        }),
        accepts: (answer) => isVoided(answer, id),
      };
    },
  });
}

const FOR = 'for_party_id';
const identity = must(isIdentityText, 'A record to choose from lacks its name');
const readParty = recordOf(
  { id: identity, name: identity, ...asSent('phone') },
  'A record to choose from lacks its name',
);

/** Those for whom the payment may have been. Who may not see them takes it back all the same. */
async function othersLike({ direction, party_id }: Fields, get: Transport['get']) {
  const path = direction === 'disbursement' ? '/suppliers' : '/customers';
  // Any failure here gives an empty list, so it can't block the reversal.
  const answer = await get(path).catch(() => []);
  return pagedList(answer, `GET ${path}`, readParty)
    .rows.filter(({ id }) => id !== party_id)
    .map(({ id, name, phone }): SearchedChoice => [id, phone ? `${name} · ${phone}` : name]);
}
