import { type PageTargets, send } from '../../shared/events.ts';
import { sameJson } from '../answers/answer-reading.ts';
import type { SubmissionIntent, SubmissionRequest } from './submission-intents.ts';

type Sent = Pick<SubmissionRequest, 'path' | 'body'>;

/** Whether these are one and the same, whoever keeps them: each new record has an id of its own in its body. */
export const isSameRequest = (one: Sent, other: Sent): boolean =>
  one.path === other.path && sameJson(one.body, other.body);

/** The request as it stands under Pending submissions. */
export async function pendingTwin(request: Sent): Promise<SubmissionIntent | undefined> {
  const pending = await globalThis.ZarlenSubmissionRecovery?.pendingSubmissions().catch(() => []);
  return pending?.find((one) => isSameRequest(one, request));
}

/** Call it after the outcome of a request became known elsewhere: it no longer stands under Pending submissions. */
export async function forgetSubmission(page: PageTargets, request: Sent): Promise<void> {
  const kept = await pendingTwin(request);
  if (!kept) return;
  await globalThis.ZarlenSubmissionRecovery?.clearSubmission(kept.key, kept.digest).catch(() => {});
  send(page, 'zarlen:recovery-changed');
}
