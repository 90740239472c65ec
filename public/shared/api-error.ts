import { isRecord } from '../../packages/shared/record.ts';

export interface ApiErrorDetails {
  /** HTTP status; 0 when no answer arrived. */
  status?: number | undefined;
  code?: string | undefined;
  /** The server's whole answer, for a screen that shows what was wrong row by row. */
  body?: unknown;
  /** The server doesn't know this screen yet. */
  notImplemented?: boolean;
  /** The outcome is known and nothing is left to send, so forms drop what they kept and offer no retry. */
  settled?: boolean;
  /** Set when the server holds the request for a manager. */
  approvalId?: string | null;
  cause?: unknown;
}

/** The failure of a server call: a sentence for the person, with the status and a code for the program. */
export class ApiError extends Error {
  override readonly name = 'ApiError';
  readonly status: number | undefined;
  readonly code: string | undefined;
  readonly body: unknown;
  readonly notImplemented: boolean;
  readonly settled: boolean;
  readonly approvalId: string | null;

  constructor(message: string, details: ApiErrorDetails = {}) {
    super(message, 'cause' in details ? { cause: details.cause } : undefined);
    this.status = details.status;
    this.code = details.code;
    this.body = details.body;
    this.notImplemented = details.notImplemented ?? false;
    this.settled = details.settled ?? false;
    this.approvalId = details.approvalId ?? null;
  }
}

/** Statuses and codes that leave the outcome open. */
const NOT_REFUSED: ReadonlySet<unknown> = new Set([
  408,
  429,
  'IDEMPOTENCY_IN_FLIGHT',
  'IDEMPOTENCY_COMMITTED_NO_RESPONSE',
]);

/**
 * True when a failed write proves that the server posted nothing, also when it holds the request for a manager
 * (`settled`). After any other failure the write may have happened: keep the request and send the very same one again.
 */
export function definiteRefusal(error: unknown): boolean {
  if (!(error instanceof Object) || !('status' in error)) return false;
  const status = Number(error.status);
  const code = 'code' in error ? error.code : undefined;
  return status >= 400 && status <= 499 && !NOT_REFUSED.has(status) && !NOT_REFUSED.has(code);
}

/** The person gave this very request up before it arrived. */
export const GIVEN_UP = 'SUBMISSION_GIVEN_UP';

/** An earlier request for the same path is in work or has an open outcome, so this one was not sent. */
const NOT_SENT: ReadonlySet<unknown> = new Set(['SUBMISSION_PENDING', 'SUBMISSION_IN_FLIGHT']);

/** True when the request never left the device, because an earlier one of its kind has to be settled first. */
export const wasNotSent = (error: unknown): boolean => isRecord(error) && NOT_SENT.has(error.code);

/**
 * What a failed write means for the form that holds its request, whose outcome was open before or not.
 * - `approval`: a manager decides. It is settled, and nothing is left to send.
 * - `refused`: nothing was saved, and nothing of the request is left anywhere.
 * - `held`: it may have been saved. Only the very same request may be sent again.
 */
export function settleFailure(error: unknown, wasUncertain: boolean): 'approval' | 'refused' | 'held' {
  const { code, settled } = isRecord(error) ? error : {};
  if (code === 'APPROVAL_REQUIRED') return 'approval';
  // After an open outcome a refusal says nothing about the first sending, unless the server settles it.
  if (wasUncertain) return settled === true && definiteRefusal(error) ? 'refused' : 'held';
  // A request that was not sent may be the earlier one, entered again after a reload. Once the person finds that one saved,
  // they must be able to give this one up.
  return definiteRefusal(error) || wasNotSent(error) ? 'refused' : 'held';
}

/** Marks a failed write as settled, once it is proved that nothing of it is left anywhere: its form may drop the request. */
export const settledFailure = (error: ApiError): ApiError =>
  new ApiError(error.message, { ...error, settled: true, cause: error });

/** The codes that the transports and the service worker give when no answer has come. */
const NO_ANSWER: ReadonlySet<unknown> = new Set([
  'API_TIMEOUT',
  'API_UNREACHABLE',
  'DEVICE_OFFLINE',
  'REQUEST_TIMEOUT',
  'SERVER_UNREACHABLE',
]);
const GATEWAY: ReadonlySet<unknown> = new Set([502, 503, 504]);

/** True when the request ended without any answer of the server, so that it may have acted or not. */
export function gotNoAnswer(error: unknown): boolean {
  if (!(error instanceof ApiError)) return error instanceof TypeError;
  // The server itself always gives a code.
  return NO_ANSWER.has(error.code) || (error.code === undefined && GATEWAY.has(error.status));
}

/** True when the server keeps a write for a manager instead of posting it. */
export function heldForApproval(answer: unknown): answer is { approval_id: string; message?: unknown } {
  return isRecord(answer) && answer.pending_approval === true && typeof answer.approval_id === 'string';
}

/** The failure of a write that is held for a manager: nothing is posted, and nothing is left to send. */
export function approvalRequired(answer: { approval_id?: string; message?: unknown }): ApiError {
  const message =
    'Sent for approval. A manager, admin or owner must approve this before it is posted; nothing has changed in the books yet.';
  return new ApiError(String(answer.message || message), {
    status: 409,
    code: 'APPROVAL_REQUIRED',
    settled: true,
    approvalId: answer.approval_id ?? null,
  });
}
