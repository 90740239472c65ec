import { type Phrase, say } from '../../core/phrases.ts';
import { isOffline } from '../../core/state.ts';
import { toast } from '../../core/toast.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { definiteRefusal, settleFailure } from '../../shared/api-error.ts';
import type { Transport } from '../../shared/http-client.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { getFromServer } from '../api.ts';
import { newDocumentId, stampCreateBody } from '../document-identity.ts';
import type { ReviewRecord } from '../live-sale-review.ts';
import { recoverablePath } from '../recovery/submission-routes.ts';
import { stateOf, wasRefused } from '../submission-recovery.ts';
import { LateAnswer } from '../view-workflow.ts';

/** A write as it is sent. */
export interface ReviewedRequest {
  /** `POST` when there is none. */
  method?: 'POST' | 'PATCH' | 'PUT' | undefined;
  path: string;
  body: Readonly<Record<string, unknown>>;
  /** The server answers a repeat under the same key with its first answer. What posts without one is given one. */
  key?: string | undefined;
}

/** A request that the person has confirmed, kept until somebody knows what became of it. */
export type ReviewIntent<Request extends ReviewedRequest = ReviewedRequest> = Readonly<Request> & {
  /** The request may have been saved. Stays so: a later refusal says nothing about the first sending. */
  uncertain: boolean;
  /** Why its last sending told nothing, for whoever opens the form again. */
  failure: string;
  /** What became of it while nobody looked at its form. The next press tells it, and sends nothing. */
  outcome?: SubmissionResult;
};

export interface HeldSubmission<Request extends ReviewedRequest> {
  review: ReviewRecord<ReviewIntent<Request>>;
  /** The form still belongs to its business, person and screen. */
  active(): boolean;
  /** Refuses an offline device before anything else; without it the way to the server decides. */
  offline?: string | undefined;
  /** Without a connection, keeps the request on this device, from where it is sent later. Nothing is refused as `offline` then. */
  keep?: ((intent: ReviewIntent<Request>) => Promise<unknown>) | undefined;
  /** Reads the form. What this throws is told to the person, and nothing is kept. */
  build(): Request | Promise<Request>;
  /** The last question; without it the person's press was the confirmation. */
  confirm?: (request: Request) => Promise<boolean>;
  send(intent: ReviewIntent<Request>): Promise<unknown>;
  /** Whether the answer shows that this very request was saved; may throw a sentence of its own. */
  accepts(answer: unknown, intent: ReviewIntent<Request>): boolean;
  /** Said when the answer doesn't show it. */
  unconfirmed: string;
  /** Reads the record again after the posting. */
  verify?: ((answer: unknown, intent: ReviewIntent<Request>) => Promise<boolean>) | undefined;
  /** Said when the record that was read again doesn't show the posting, or couldn't be read. */
  unverified?: string | undefined;
}

/**
 * What became of a press on the button.
 * - `nothing`: another sending is under way, the form has gone, or the person said no.
 * - `invalid`: nothing was sent, and nothing is kept.
 * - `saved`: the server's answer proves it, or the request waits on this device (`keep`).
 * - `approval`: a manager decides; nothing is left to send.
 * - `refused`: nothing was saved, and the request is dropped.
 * - `held`: it may be saved. The next press sends the very same request.
 */
export type SubmissionResult =
  | { readonly end: 'nothing' }
  | { readonly end: 'saved'; readonly answer: unknown }
  | { readonly end: 'invalid' | 'approval' | 'refused' | 'held'; readonly message: string; readonly code?: unknown };

/**
 * The way of every form that posts: the person confirms a request, it is kept, then sent once. As long as its outcome is
 * open it can only be sent again as it is, also from a form that was opened later. What became of it is kept in the same way, until
 * a form that is looked at has told it.
 */
export async function submitHeld<Request extends ReviewedRequest>(
  submission: HeldSubmission<Request>,
): Promise<SubmissionResult> {
  const { review, active } = submission;
  if (review.busy || !active()) return { end: 'nothing' };
  const outcome = review.intent?.outcome;
  if (outcome) {
    review.intent = null;
    return outcome;
  }
  review.busy = true;
  review.refresh?.();
  try {
    return await attempt(submission);
  } finally {
    review.busy = false;
    review.refresh?.();
  }
}

async function attempt<Request extends ReviewedRequest>(
  submission: HeldSubmission<Request>,
): Promise<SubmissionResult> {
  const { review, active, offline, keep, unconfirmed, unverified = unconfirmed } = submission;
  const hold = (kept: ReviewIntent<Request>, reason: string): SubmissionResult => {
    kept.uncertain = true;
    // If the form was closed meanwhile, that may be the only reason, and says nothing to the person.
    kept.failure = active() ? reason : '';
    return { end: 'held', message: kept.failure };
  };
  const settle = (sent: ReviewIntent<Request>, end: SubmissionResult): SubmissionResult => {
    if (!active()) sent.outcome = end;
    // Another business may have emptied the record, and a new request may stand there.
    else if (review.intent === sent) review.intent = null;
    return end;
  };

  // The server may be back since anybody looked.
  if (offline && isOffline() && !keep && !(await globalThis.networkManager?.isReached())) {
    return review.intent ? hold(review.intent, offline) : { end: 'invalid', message: offline };
  }
  const intent = review.intent ?? (await prepare(submission));
  if ('end' in intent) return intent;
  review.intent = intent;
  review.refresh?.();

  if (keep && isOffline()) {
    try {
      return settle(intent, { end: 'saved', answer: await keep(intent) });
    } catch (error) {
      if (intent.uncertain) return hold(intent, reasonOf(error));
      // Nothing was sent, neither now nor before.
      return settle(intent, { end: 'refused', message: reasonOf(error) });
    }
  }

  let answer: unknown;
  try {
    answer = await submission.send(intent);
  } catch (error) {
    const isLate = intent.uncertain && definiteRefusal(error);
    const end = settleFailure(error, intent.uncertain && !(isLate && (await wasNeverTaken(intent))));
    if (end === 'held') return hold(intent, SIGNED_IN_ANEW.has(codeOf(error)) ? unconfirmed : reasonOf(error));
    return settle(intent, { end, message: reasonOf(error), code: codeOf(error) });
  }

  // From here on no failure is a refusal: the server has taken the request.
  try {
    if (!submission.accepts(answer, intent)) return hold(intent, unconfirmed);
  } catch (error) {
    return hold(intent, reasonOf(error));
  }
  // A form that has gone reads nothing: then the answer alone is the proof.
  if (submission.verify && !(await submission.verify(answer, intent).catch(() => !active()))) {
    return hold(intent, unverified);
  }
  return settle(intent, { end: 'saved', answer });
}

/** The answer came to an earlier sign-in. These would send the person away from the form, whose "Retry" is right. */
const SIGNED_IN_ANEW: ReadonlySet<unknown> = new Set(['API_SESSION_CHANGED', 'SESSION_CHANGED']);

/** The request that the person has confirmed, or why there is none. */
async function prepare<Request extends ReviewedRequest>({
  active,
  build,
  confirm = async () => true,
}: HeldSubmission<Request>): Promise<ReviewIntent<Request> | SubmissionResult> {
  try {
    const request = await build();
    if (!active() || !(await confirm(request)) || !active()) return { end: 'nothing' };
    // What the way to the server would add to a new document is added once, so that a repeat is the same document.
    const body = structuredClone(request.body);
    const { method = 'POST', path } = request;
    if (method === 'POST') stampCreateBody(path, body);
    // A new document that is kept on the device gets its key there, always the same one.
    const isKeyed = request.key || (method === 'POST' && body.id && recoverablePath(path, { method }));
    const key = isKeyed ? request.key : `recovery-${body.id ?? newDocumentId()}`;
    return { ...request, key, body, uncertain: false, failure: '' };
  } catch (error) {
    return { end: 'invalid', message: reasonOf(error) };
  }
}

/** Whether the server never took the request, by its key: a late refusal alone says nothing about the first sending. */
const wasNeverTaken = async (request: ReviewedRequest): Promise<boolean> =>
  request.key ? wasRefused(asSent(request), getFromServer) : false;

/**
 * For whoever comes back to a form with a request that was sent before: has it press its button once the server knows what became of
 * it. Then that is told, and nothing is saved. One that never arrived is refused from then on, where only the server can have it
 * (`givesUp`): so the form can be changed.
 */
export async function tellAnswered(
  { review, active }: Pick<HeldSubmission<ReviewedRequest>, 'active' | 'review'>,
  press: () => unknown,
  terms: { readonly givesUp: boolean },
): Promise<void> {
  const { intent } = review;
  const isWaiting = () => active() && !review.busy && review.intent === intent;
  while (intent && isWaiting()) {
    const state = intent.outcome ? 'completed' : await stateOf(asSent(intent), getFromServer, terms).catch(() => null);
    if (state === 'completed' && isWaiting()) press();
    if (state !== 'in_progress') return;
    await browserPlatform().timers.wait(ASKS_AGAIN_MS);
  }
}

const ASKS_AGAIN_MS = 1_000;

const asSent = ({ method = 'POST', path, body, key = `recovery-${body.id}` }: ReviewedRequest) => ({
  method,
  path,
  body,
  headers: { 'Idempotency-Key': key },
});

/**
 * Sends a copy of a request, so that nothing that is added on the way changes what is kept. The answer comes also when the person
 * has left the view.
 */
export async function sendThrough(
  transport: Transport,
  { method, path, body, key }: ReviewedRequest,
): Promise<unknown> {
  const copy = structuredClone(body);
  const keyed = key ? [{ headers: { 'Idempotency-Key': key } }] : [];
  try {
    if (method === 'PATCH') return await transport.patch(path, copy, ...keyed);
    if (method === 'PUT') return await transport.put(path, copy, ...keyed);
    return await (key ? transport.postOnce(path, copy, key) : transport.post(path, copy));
  } catch (error) {
    if (error instanceof LateAnswer) return error.answer;
    throw error;
  }
}

const REFUSED_SINCE = '{form}: nothing was saved. {reason}';

/** For whoever has left the form, and would believe that it is in the books. */
export const tellRefused = (form: Phrase, reason: string): void =>
  toast([REFUSED_SINCE, { form: say(form), reason: say(reason) }], 'error');
