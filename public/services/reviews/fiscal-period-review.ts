import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { validators } from '../response-validators.ts';
import type { FormTexts } from './held-form.ts';
import { openReviewedSubmission, type ReviewDraft } from './reviewed-submission.ts';

export interface PeriodDraft extends ReviewDraft {
  action: 'close' | 'lock';
  period_id: string;
  /** The operation of the reviewed instruction that the draft came from. */
  command_operation?: string | undefined;
}

const ACTIONS = {
  close: {
    title: 'Review period close',
    effect: 'Closing prevents new entries until an authorized reopening.',
    question: 'Close this period?',
    warning: '{period} · {start} → {end}. Nothing can be entered in it until it is reopened.',
    confirmText: 'Close period',
    status: 'closed',
  },
  lock: {
    title: 'Review period lock',
    effect: 'Locking is permanent; this period cannot be reopened.',
    question: 'Lock this period permanently?',
    warning: '{period} · {start} → {end}. This cannot be reopened.',
    confirmText: 'Lock period',
    status: 'locked',
  },
} as const;

/** The texts of reviews that change how the books are kept. */
export const ADMINISTRATION_TEXTS: FormTexts = {
  send: 'Review and confirm',
  retry: 'Retry same action',
  offline: 'Reconnect before changing the books.',
  saving: 'Saving…',
  unconfirmed: 'It isn’t known whether this was saved. Tap Retry.',
};

/** Said before a period is closed or locked that has days to come. */
export const RUNNING_PERIOD = "It isn't over yet: nobody can sell or enter anything in it afterwards.";

/** Said of a period for which somebody has asked for a correction. */
export const askedFor = (count: unknown): Phrase | undefined =>
  Number(count) > 0
    ? [
        'Requests that wait for approval: {count}. Decide about them first, under “Returns”: afterwards they may have to be entered again.',
        { count: Number(count) },
      ]
    : undefined;

/** Closes or locks one open fiscal period, once the person has seen which. `onDone` gets the server's answer. */
export async function reviewFiscalPeriod(
  given: PeriodDraft,
  onDone: (answer: unknown) => unknown = () => {
    location.hash = '#/business-controls';
  },
): Promise<Modal> {
  const { action, period_id: id, command_operation: operation } = given;
  if (!Object.hasOwn(ACTIONS, action)) throw new Error('Select close or lock.');
  const { title, effect, question, warning, confirmText, status } = ACTIONS[action];
  return openReviewedSubmission<PeriodDraft>({
    draft: given,
    // Each period by itself: a lock whose outcome is open must not stand in the dialog of another one.
    kind: `fiscal-period-${action}:${id}`,
    ...(operation && { operation }),
    async prepare({ held, get }) {
      const periods = validators.array(await get('/fiscal-periods'), 'GET /fiscal-periods').filter(isRecord);
      const period = periods.find((one) => one.id === id);
      // What is held may have gone through.
      if (!period || !(held || period.status === 'open')) {
        throw new Error('Choose a period that is still open.');
      }
      const asked = askedFor(period.asked);
      const days = { start: fmt.date(period.startDate), end: fmt.date(period.endDate) };
      return {
        title,
        terms: html`<p><bdi data-no-i18n>${period.name}</bdi> · ${inMarkup(['{start} → {end}', days])}</p>
          ${safeHtml(String(period.endDate) < fiscalToday() ? '' : html`<p><b>${inMarkup(RUNNING_PERIOD)}</b></p>`)}
          ${safeHtml(asked ? html`<p><b>${inMarkup(asked)}</b></p>` : '')}
          <p>
            ${inMarkup(effect)}
            ${inMarkup('If something in it isn’t done yet, you are told, and it stays open.')}
          </p>`,
        texts: ADMINISTRATION_TEXTS,
        key: 'administration-',
        endsWithRefusal: false,
        request: () => ({ path: `/fiscal-periods/${encodeURIComponent(id)}/${action}`, body: {} }),
        question: () => ({
          title: question,
          message: [warning, { period: String(period.name), ...days }],
          confirmText,
          danger: true,
        }),
        accepts: (answer) => isRecord(answer) && answer.id === id && answer.status === status,
        saved: (answer) => ({ notice: 'Saved', after: () => onDone(answer) }),
      };
    },
  });
}
