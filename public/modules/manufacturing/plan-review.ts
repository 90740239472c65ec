/*
 * Asks for a planning horizon, has the person confirm it, and sends it to the server as a planning
 * run. The shared reviewed submission drives the steps: `request` checks the field and builds the
 * body, `question` repeats that body in words, `accepts` judges the answer, and `saved` hands it
 * to the caller.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { openReviewedSubmission, type ReviewDraft } from '../../services/reviews/reviewed-submission.ts';

export interface PlanDraft extends ReviewDraft {
  /**
   * Only fills the field at first. What is sent is read from the form again.
   */
  horizon_days: number;
}

/** Works out what has to be made and bought in the next days. It orders nothing. */
export const reviewManufacturingPlan = (
  given: PlanDraft,
  parentActive: () => boolean,
  onDone: (plan: unknown) => unknown,
): Promise<Modal> =>
  openReviewedSubmission<PlanDraft>({
    draft: given,
    kind: 'manufacturing-mrp',
    operation: 'manufacturing.mrp',
    parentActive,
    prepare: ({ draft }) => ({
      title: 'Review material requirements plan',
      terms: html`<p>Use actual demand, stock, open supply and configured item policies. This creates suggestions only; it does not approve or convert orders, reserve payment or post stock/cash.</p>`,
      fields: html`<label class="f">${inMarkup('Planning horizon (days)')}
        <input name="horizon_days" inputmode="numeric" required value="${draft.horizon_days}"></label>`,
      texts: {
        send: 'Review planning',
        retry: 'Retry same plan',
        offline: 'Reconnect before planning.',
        held: 'Retry the same plan.',
        unconfirmed: 'Planning result is unconfirmed. Keep the original request.',
      },
      key: 'manufacturing-plan-',
      request(fields) {
        const typed = String(fields.get('horizon_days')).trim();
        const days = Number(typed);
        // The pattern is needed besides the range, because `Number` alone would take "1e2" as 100
        // and "0x10" as 16. "007" passes as 7; 0 and 3651 are refused, as is an empty field.
        if (!/^\d+$/.test(typed) || days < 1 || days > 3650) {
          throw new Error('Choose a whole horizon from 1 to 3650 days.');
        }
        return { path: '/mrp/run', body: { horizon_days: days } };
      },
      // Takes the days from the body and not from the draft, so the person confirms the very
      // number that goes out.
      question: ({ body }) => ({
        title: 'Create this material requirements plan?',
        message: [
          '{days} days from the current planning date. Suggestions only; no order conversion, stock or cash posting.',
          { days: Number(body.horizon_days) },
        ],
        confirmText: 'Create plan',
      }),
      // A run that has an id but another status than `completed` doesn't count as a result. An
      // empty list of planned orders does: it means that nothing is needed.
      accepts: (answer) =>
        isRecord(answer) &&
        isRecord(answer.run) &&
        Boolean(answer.run.id) &&
        answer.run.status === 'completed' &&
        Array.isArray(answer.planned_orders),
      saved: (answer) => ({ after: () => onDone(answer) }),
    }),
  });
