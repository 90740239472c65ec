import { ApiError } from '../../shared/api-error.ts';

/**
 * What a failed sending means for a change that the device keeps and sends by itself.
 * - `later`: it isn't about this change. All wait.
 * - `fault`: the server failed at it, and may do better the next time.
 * - `refused`: the person has to look at it.
 */
export function sendFailure(error: unknown): 'later' | 'fault' | 'refused' {
  const { status = undefined, code = '' } = error instanceof ApiError ? error : {};
  const message = error instanceof Error ? error.message : '';
  if (NOT_ABOUT_IT.has(code) || LATER.has(status) || isBeingAnswered(status, code, message)) return 'later';
  return (status !== undefined && status >= 500) || FAULTS.has(code) ? 'fault' : 'refused';
}

/** How often the server may fail at a change before that steps out of the way of those behind it. */
export const MOST_FAILURES = 10;

const NOT_ABOUT_IT: ReadonlySet<unknown> = new Set([
  'DEVICE_OFFLINE',
  'API_UNREACHABLE',
  'API_TIMEOUT',
  // There was an answer, but the sign-in had changed by then.
  'API_SESSION_CHANGED',
  // Another tab uses the browser's session for something else.
  'TENANT_CHANGED',
  'PERSON_CHANGED',
]);

/** Signed out, too many calls, or a server that is down: it answers another time. */
const LATER: ReadonlySet<unknown> = new Set([0, 401, 408, 429, 502, 503, 504]);

/** An answer that proves nothing: the change may have been saved. */
const FAULTS: ReadonlySet<unknown> = new Set(['API_PROTOCOL_ERROR', 'SUBMISSION_UNCONFIRMED']);

/** The key is still being answered for an earlier sending. */
const isBeingAnswered = (status: number | undefined, code: unknown, message: string) =>
  status === 409 && (code === 'IDEMPOTENCY_IN_FLIGHT' || /in flight|in progress|retry shortly/i.test(message));
