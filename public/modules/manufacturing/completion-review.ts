/*
 * Checks a wanted reversal of a production completion against the server's record, has the person
 * confirm it and sends it. The draft is tested first, before anything is fetched; then prepare
 * gets the order, finds the completion and compares it with what the person saw. The day found by
 * readReversal runs through the terms, the question and the request, so the day confirmed is the
 * day sent. onDone is handed over as what follows a saved reversal.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { isDocumentId, newDocumentId } from '../../services/document-identity.ts';
import { financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { readReversal } from '../../services/reviews/reversal-day.ts';
import { openReviewedSubmission, type ReviewDraft } from '../../services/reviews/reviewed-submission.ts';
import { CORRECTION_TOO_SHORT, fullReason } from '../../shared/written-reasons.ts';
import { costText } from './order-row.ts';

/** A receipt of finished goods that the person wants undone, as they saw it. */
export interface CompletionDraft extends ReviewDraft {
  completion_id: string;
  order_id: string;
  order_no: string;
  quantity: string;
  total_cost_minor: string;
  currency: string;
  /** The day of the reversal. */
  date: string;
}

/** Takes finished goods back out of the stock and into the work in progress, at what they had cost. */
export async function reviewProductionCompletion(
  given: CompletionDraft,
  parentActive: () => boolean,
  onDone: () => unknown,
): Promise<Modal> {
  // An empty date fails here, and so does one that financialDate gives back in another form. The
  // currency must still be that of the summary, since the cost is shown in it.
  const isMeant =
    isDocumentId(given.completion_id) &&
    isDocumentId(given.order_id) &&
    given.currency === summaryCurrency() &&
    given.date &&
    financialDate(given.date) === given.date;
  if (!isMeant) throw new Error('Check the completion and posting date again.');

  return openReviewedSubmission<CompletionDraft>({
    draft: given,
    kind: `production-completion-reversal:${given.completion_id}`,
    operation: 'manufacturing.completionreverse',
    parentActive,
    async prepare({ draft, held, get }) {
      const { completion_id: id, order_id, order_no, quantity, total_cost_minor: cost, currency } = draft;
      const { production_order, completions } = fieldsOf(await get(`/production-orders/${order_id}`));
      // Yields false or undefined when there is no list or no match; isRecord below turns both
      // into the refusal.
      const completion = isList(completions) && completions.find((one) => isRecord(one) && one.id === id);
      // Quantity and cost are compared as exact texts: a draft with '5' does not match a record
      // with '5.00'. The order number is checked too, so a draft can't show one order and point to
      // another.
      const isSame =
        isRecord(completion) &&
        fieldsOf(production_order).order_no === order_no &&
        completion.quantity === quantity &&
        completion.total_cost_minor === cost;
      // What is held may have gone through.
      if (!isSame || (completion.reversal_id && !held)) {
        throw new Error('The actual completion changed or already reversed. Review its production history.');
      }
      // The completion's own day goes first; the day in the draft stands in when the record has
      // none.
      const day = String(completion.completed_date ?? draft.date);
      const known = await readReversal({ get }, { day, id });
      // Shared by the terms and the question, so both show the same figures.
      const values = {
        order: order_no,
        quantity,
        cost: costText(cost, currency),
        date: known.day,
      };
      return {
        title: 'Review production completion reversal',
        terms: html`<p>${inMarkup(['{order} · {quantity} units · {cost} · {date}', values])}</p>
          <p>Reverse this actual completion, including a recorded partial completion. Untouched finished goods and their original cost return to WIP. Original material and labour accruals remain. Consumed stock or missing original cost basis refuses.</p>`,
        reason: fullReason('Correction reason', CORRECTION_TOO_SHORT),
        danger: true,
        takesBack: { day, id, known },
        texts: {
          send: 'Review reversal',
          retry: 'Retry same reversal',
          offline: 'Reconnect before confirming a production correction.',
          held: 'Retry the same completion reversal.',
          unconfirmed: 'The correction is unconfirmed. Keep its original request.',
        },
        request(_fields, reason) {
          // One new id does three things: it goes into the key, names the reversal in the body and
          // is what `accepts` looks for in reversal_id.
          const reversalId = newDocumentId();
          return {
            key: `production-completion-reversal-${reversalId}`,
            path: `/production-completions/${id}/reverse`,
            body: { id: reversalId, reason, expected_reversal_date: known.day },
          };
        },
        question: () => ({
          title: 'Reverse this production completion?',
          message: [
            '{order} · {quantity} units · {cost} on {date}. Restore original cost to WIP; no new material or cash transaction.',
            values,
          ],
          confirmText: 'Reverse completion',
        }),
        // The answer must name this completion, this order and the very id sent; a reversal under
        // another id does not confirm this request.
        accepts: (answer, { body }) =>
          isRecord(answer) && answer.id === id && answer.order_id === order_id && answer.reversal_id === body.id,
        saved: () => ({
          text: 'Completion reversed at original cost. Review its production history before recording a replacement completion.',
          link: { text: 'Open actual production history', href: `#/manufacturing?id=${encodeURIComponent(order_id)}` },
          after: onDone,
        }),
      };
    },
  });
}
