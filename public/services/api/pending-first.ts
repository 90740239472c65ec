import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { say } from '../../core/phrases.ts';
import { ApiError } from '../../shared/api-error.ts';
import { type PageTargets, send } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { confirmReviewedAction } from '../owned-confirmation.ts';
import { isSameRequest } from '../recovery/forget-submission.ts';
import type { SubmissionIntent, SubmissionRequest } from '../recovery/submission-intents.ts';
import { summaryOf } from '../reviews/pending-submissions-summary.ts';
import { routeOf } from './call.ts';
import { captureOwner } from './exchange.ts';

type Entry = Pick<SubmissionRequest, 'path' | 'body'>;

const CHECK_FIRST =
  'An earlier entry like this may be saved on the server. Reconnect and check it under Pending submissions first. Nothing new was saved.';
const MAY_BE_THE_SAME =
  'The server gave no answer to an earlier entry, so that may be saved already: {entry}. Save this one only if it isn’t the same.';

/** What the server may already have must be settled there before this device sells by itself. */
export async function refuseWhilePending(path: string, message: string): Promise<void> {
  if ((await pendingLike(path)).length > 0) throw new ApiError(message, { code: 'SUBMISSION_PENDING' });
}

/** The earlier ones of which the person has said that something else was entered since. */
const toldApart = new Set<string>();

/**
 * Call it before this device keeps a document while the server may already have one of its kind. Somebody who missed the answer
 * may be entering the same one again, and only they know: it asks them, and fails unless this is another one. It doesn't ask about
 * what is `listed`: they have seen that, and it goes up by itself.
 */
export async function askWhilePending(
  page: PageTargets,
  { path, body }: Entry,
  listed: readonly Entry[] = [],
): Promise<void> {
  const owner = businessOwner();
  for (const earlier of await pendingLike(path)) {
    if (toldApart.has(earlier.digest) || listed.some((one) => isSameRequest(one, earlier))) continue;
    const isSame = idIn(body) !== undefined && idIn(body) === idIn(earlier.body);
    if (isSame || !(await isAnother(earlier, owner.holds))) {
      // It may be another tab's, and the person is sent to the list that has it.
      send(page, 'zarlen:recovery-changed');
      throw new ApiError(CHECK_FIRST, { code: 'SUBMISSION_PENDING' });
    }
    toldApart.add(earlier.digest);
  }
}

function isAnother(earlier: SubmissionIntent, active: () => boolean): Promise<boolean> {
  const entry = summaryOf({ ...earlier, created: fmt.moment(earlier.created) })
    .map((part) => part.map(({ text, isWord }) => (isWord ? say(text) : text)).join(' '))
    .join(' · ');
  return confirmReviewedAction(active, {
    title: say('Is this another entry?'),
    message: [MAY_BE_THE_SAME, { entry }],
    confirmText: say('It’s another one, save it'),
    // Nobody says so by a second Enter.
    danger: true,
  });
}

async function pendingLike(path: string): Promise<SubmissionIntent[]> {
  const verify = captureOwner();
  const kept = await keptSubmissions();
  verify();
  return kept.filter((submission) => routeOf(submission.path) === routeOf(path));
}

const idIn = (body: unknown) => (isRecord(body) && body.id) || undefined;

async function keptSubmissions() {
  try {
    const recovery = globalThis.ZarlenSubmissionRecovery;
    if (!recovery) throw new Error('The recovery of submissions did not start');
    return await recovery.pendingSubmissions();
  } catch (cause) {
    if (isRecord(cause) && cause.code) throw cause;
    throw new ApiError(
      'This device can’t read what it has saved. Make room on it or close other tabs of the app, then try again. Nothing new was saved.',
      { code: 'OFFLINE_RECOVERY_STORAGE_UNAVAILABLE', cause },
    );
  }
}
