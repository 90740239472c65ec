import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError } from '../../shared/api-error.ts';
import { routeOf } from './call.ts';
import { captureOwner } from './exchange.ts';

const CHECK_FIRST =
  'An earlier entry like this may be saved on the server. Reconnect and check it under Pending submissions first. Nothing new was saved.';

/**
 * What the server may already have must be settled there before this device keeps another document of its kind: whoever
 * missed the answer enters the same one again.
 */
export async function refuseWhilePending(path: string, message = CHECK_FIRST): Promise<void> {
  const verify = captureOwner();
  const kept = await keptSubmissions();
  verify();
  if (kept.some((submission) => routeOf(submission.path) === routeOf(path))) {
    throw new ApiError(message, { code: 'SUBMISSION_PENDING' });
  }
}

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
