import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { type Closable, closedAlong } from '../../shared/fiscal-periods.ts';
import type { Transport } from '../../shared/http-client.ts';
import { fieldsOf, isIdentityText, isList, must } from '../answers/answer-reading.ts';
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

/** A year of the books or one of its months, as the server lists it. */
export interface FiscalPeriod extends Closable {
  readonly name: string;
  /** How many requests for approval count in it. */
  readonly asked: number;
  /** Wages of its days that aren't posted yet. */
  readonly waiting: readonly unknown[];
}

export async function readFiscalPeriods({ get }: Pick<Transport, 'get'>): Promise<FiscalPeriod[]> {
  return validators.requiredArray(await get('/fiscal-periods'), 'GET /fiscal-periods').map(readPeriod);
}

const identity = must(isIdentityText, 'A period lacks its name.');

function readPeriod(row: unknown): FiscalPeriod {
  const { id, kind, parentId, name, startDate, endDate, status, asked, waiting } = fieldsOf(row);
  return {
    id: identity(id),
    kind: String(kind ?? 'year'),
    parentId,
    name: identity(name),
    start: String(startDate),
    end: String(endDate),
    status: String(status),
    asked: Number(asked ?? 0),
    waiting: isList(waiting) ? waiting : [],
  };
}

const RUNNING = "It isn't over yet: nobody can sell or enter anything in it afterwards.";
const ALONG = 'What is still open before it is closed, too: {names}.';
const ASKED =
  'Requests that wait for approval: {count}. Decide about them first, under “Returns”: afterwards they may have to be entered again.';
const WAGES_WAIT = 'Wages that aren’t posted yet: {names}. Afterwards they are posted in the next open month.';

/** What somebody should know before a period is closed or locked. */
export function closingNotes(periods: readonly FiscalPeriod[], period: FiscalPeriod): Phrase[] {
  const along = closedAlong(periods, period);
  // What a year tells is told of its months, too.
  const closed = [period, ...along.filter(({ parentId }) => !along.some(({ id }) => id === parentId))];
  const count = closed.reduce((sum, { asked }) => sum + asked, 0);
  const wages = closed.flatMap(({ waiting }) => waiting);
  return [
    ...(period.end >= fiscalToday() ? [RUNNING] : []),
    ...(along.length > 0 ? [[ALONG, { names: namesOf(along) }] as const] : []),
    ...(count > 0 ? [[ASKED, { count }] as const] : []),
    ...(wages.length > 0 ? [[WAGES_WAIT, { names: wages.join(', ') }] as const] : []),
  ];
}

/** Several periods by the first and the last of them: there may be years of months. */
export const namesOf = (periods: readonly FiscalPeriod[]): string =>
  [...new Set([periods[0]?.name, periods.at(-1)?.name])].join(' – ');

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
      const periods = await readFiscalPeriods({ get });
      const period = periods.find((one) => one.id === id);
      // What is held may have gone through.
      if (!period || !(held || period.status === 'open')) {
        throw new Error('Choose a period that is still open.');
      }
      const notes = closingNotes(periods, period).map((note) => html`<p><b>${inMarkup(note)}</b></p>`);
      const days = { start: fmt.date(period.start), end: fmt.date(period.end) };
      return {
        title,
        terms: html`<p><bdi data-no-i18n>${period.name}</bdi> · ${inMarkup(['{start} → {end}', days])}</p>
          ${safeHtml(notes.join(''))}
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
          message: [warning, { period: period.name, ...days }],
          confirmText,
          danger: true,
        }),
        accepts: (answer) => isRecord(answer) && answer.id === id && answer.status === status,
        saved: (answer) => ({ notice: 'Saved', after: () => onDone(answer) }),
      };
    },
  });
}
