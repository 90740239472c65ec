import { isRecord } from '../../packages/shared/record.ts';
import { refusalText } from '../core/refusal-text.ts';
import type { Platform } from '../platform/platform.ts';
import {
  ApiError,
  approvalRequired,
  definiteRefusal,
  gotNoAnswer,
  heldForApproval,
  settledFailure,
} from '../shared/api-error.ts';
import { send } from '../shared/events.ts';
import type { OwnerSnapshot } from '../shared/owner-snapshot.ts';
import { publish } from '../shared/publish.ts';
import { isDocumentId } from './document-identity.ts';
import {
  captureRecoverySession,
  createSubmissionIntents,
  intentKey,
  type SubmissionIntents,
  type SubmissionRequest,
} from './recovery/submission-intents.ts';
import { confirmResult, unconfirmed } from './recovery/submission-results/confirm-result.ts';
import { DEFAULT_OUTCOME, submissionRoute } from './recovery/submission-routes.ts';

/**
 * Makes a financial write safe to repeat. It is stored on the device before it is sent, and stays stored until the
 * server's answer proves its result or definitely refuses it. Whoever tries again gets the result of the first try: a
 * stored request is only ever sent under its first key and id.
 */
export interface SubmissionRecovery extends Pick<SubmissionIntents, 'pendingSubmissions' | 'clearSubmission'> {
  /** Sends a write at most once at a time for each person and path, and gives the server's proven answer. */
  durableSubmission(path: string, options: SubmissionOptions, run: SendStored, get: ReadServer): Promise<Answer>;
  /** Asks the server what became of a stored request, and sends nothing. */
  reconcileSubmission(request: SubmissionRequest, get: ReadServer): Promise<SubmissionOutcome>;
  /**
   * Has the server refuse the request if it arrives after all, so that it can be entered anew. False when it was accepted
   * before: then it stands. Fails while the server can't be asked, and then nothing is given up.
   */
  giveUpSubmission(request: SubmissionRequest, get: ReadServer): Promise<boolean>;
  /** The options with an `Idempotency-Key`: the caller's own, else one that belongs to the document. */
  recoveryOptions<Options extends SubmissionOptions>(options: Options): Options & { headers: Record<string, string> };
}

export interface SubmissionOptions {
  method?: string;
  body?: unknown;
  headers?: Readonly<Record<string, string>>;
}

/** Sends a stored request once, exactly as it is. */
export type SendStored = (request: SubmissionRequest) => Promise<unknown>;

/** Reads from the server itself: the device would answer from its own book. */
export type ReadServer = (path: string, options: ServerReadOptions) => Promise<unknown>;

export interface ServerReadOptions {
  serverOnly: true;
  cache: 'no-store';
  method?: 'POST';
  body?: unknown;
  headers?: Readonly<Record<string, string>>;
}

export type Answer = Record<string, unknown>;

/** What the server holds under a key. Any other state than these two: it can't say. */
export interface SubmissionStatus {
  readonly state: 'missing' | 'completed' | (string & {});
  readonly response_status?: unknown;
  readonly response_body?: unknown;
}

/** `application` is the record that proves that the write was done. */
export type SubmissionOutcome =
  | { readonly submission: SubmissionStatus; readonly application?: Answer }
  | { readonly record: Answer; readonly application?: Answer }
  | { readonly missing: true };

declare global {
  var ZarlenSubmissionRecovery: SubmissionRecovery | undefined;
}

/** Failures of the reservation that tell the person what to do. */
const TOLD_AS_THEY_ARE: ReadonlySet<unknown> = new Set([
  'SUBMISSION_PENDING',
  'RECOVERY_STORAGE_BUSY',
  'RECOVERY_VERSION_UNSUPPORTED',
  'RECOVERY_KEY_MISSING',
  'RECOVERY_INTEGRITY_FAILED',
]);
const POSTED: ReadonlySet<unknown> = new Set(['sent', 'received', 'partial', 'paid']);
const UK_COMPANY = '/compliance/uk-company';
const REQUEST = 'X-Request-ID';

/**
 * Tells the server how long ago something was entered, for somebody may have counted the stock since. A device whose clock is wrong
 * still knows that.
 */
export const waitedSince = (entered: string, now: number) => ({
  'X-Waited-Ms': String(Math.max(0, now - Date.parse(entered))),
});

export function createSubmissionRecovery(platform: Platform): SubmissionRecovery {
  const { clock, locks, page, random } = platform;
  const intents = createSubmissionIntents(platform);
  const active = new Set<string>();

  async function durableSubmission(path: string, options: SubmissionOptions, run: SendStored, get: ReadServer) {
    const session = captureRecoverySession();
    const key = intentKey(path);
    if (active.has(key)) throw inFlight();
    const own = privateCopy(options);
    active.add(key);
    let release: (() => void) | null | undefined;
    try {
      release = await locks?.take(`korvel-submission:${key}`);
      if (release === null) throw inFlight();
      session.verify();
      return await submitReserved(path, own, run, get);
    } finally {
      release?.();
      active.delete(key);
    }
  }

  async function submitReserved(path: string, options: SubmissionOptions, run: SendStored, get: ReadServer) {
    const session = captureRecoverySession();
    const { key, digest, existing, created, value } = await reserve(path, options, session);
    const request = { ...value, created };
    /** What can't be deleted now stays listed, and the next check settles it. */
    const forget = async () => {
      await intents.clearSubmission(key, digest).catch(() => {});
      session.verify();
    };

    // A refusal proves only for the very first sending that nothing was written.
    let first = !existing;
    try {
      const earlier = existing ? await earlierResult(request, get) : {};
      session.verify();
      if (earlier.answer) {
        await forget();
        return earlier.answer;
      }
      const waited = existing && waitedSince(created, clock.now());
      const headers = { ...value.headers, [REQUEST]: created, ...waited };
      const answer = provenAnswer(await run({ ...value, headers }), value);
      session.verify();
      if (path === UK_COMPANY) {
        first = false;
        await checkStored(request, get);
        session.verify();
      }
      await forget();
      return earlier.applied ? { ...answer, replayed: true } : answer;
    } catch (error) {
      session.verify();
      if (!(error instanceof ApiError) || !definiteRefusal(error)) throw error;
      const isSettled = first || error.settled || (await wasRefused(request, get));
      session.verify();
      if (!isSettled) throw error;
      await forget();
      // Nothing is kept any more, so no form may hold it either, whatever it remembers of earlier sendings.
      throw settledFailure(error);
    } finally {
      if (session.holds()) send(page, 'zarlen:recovery-changed');
    }
  }

  async function reserve(path: string, options: SubmissionOptions, session: OwnerSnapshot) {
    try {
      const reservation = await intents.reserveSubmission(path, options);
      session.verify();
      return reservation;
    } catch (cause) {
      session.verify();
      // The request that stands in the way may be another tab's, and the person is sent to the list that has it.
      send(page, 'zarlen:recovery-changed');
      if (cause instanceof ApiError && TOLD_AS_THEY_ARE.has(cause.code)) throw cause;
      throw new ApiError(
        'This device has no room to save, so nothing was sent. Make room on it, or use another browser.',
        { code: 'RECOVERY_STORAGE_UNAVAILABLE', cause },
      );
    }
  }

  return {
    durableSubmission,
    reconcileSubmission,
    giveUpSubmission,
    recoveryOptions(options) {
      const id = isRecord(options.body) && options.body.id ? String(options.body.id) : undefined;
      const key = options.headers?.['Idempotency-Key'] || `recovery-${id ?? random.uuid()}`;
      return { ...options, headers: { ...options.headers, 'Idempotency-Key': key } };
    },
    pendingSubmissions: intents.pendingSubmissions,
    clearSubmission: intents.clearSubmission,
  };
}

export const installSubmissionRecovery = (platform: Platform) =>
  publish('ZarlenSubmissionRecovery', createSubmissionRecovery(platform));

/** Why such a request is not sent again: only the person can tell whether it was saved. */
export const NEVER_ARRIVED =
  'The server holds no record of this request and it has no supported client document ID to replay safely. Check the saved records, then discard it or ask an authorized reviewer. No retry was sent.';

/**
 * What became of a request that was stored before: the answer it got, or nothing when it has to be sent again. A result
 * that only the record shows is `applied`: the repeat posts nothing new.
 */
async function earlierResult(
  request: SubmissionRequest,
  get: ReadServer,
): Promise<{ answer?: Answer; applied?: boolean }> {
  const outcome = await reconcileSubmission(request, get);
  if ('missing' in outcome) return {};
  const applied = outcome.application !== undefined;
  if ('record' in outcome) {
    const { record } = outcome;
    const posted = request.path.endsWith('/post') && record.posted_entry_id && POSTED.has(record.status);
    return posted ? { answer: { ...record, transactionId: record.posted_entry_id, replayed: true } } : { applied };
  }
  const { submission } = outcome;
  if (submission.state !== 'missing') return { answer: { ...storedAnswer(submission, request), replayed: true } };
  if (mayBeSentAgain(request)) return { applied };
  throw unconfirmed(NEVER_ARRIVED);
}

/** The answer that the server gave to the request before, judged as if it came now. */
function storedAnswer(submission: SubmissionStatus, request: SubmissionRequest): Answer {
  const { state, response_status: status, response_body: body } = submission;
  if (state !== 'completed') {
    throw unconfirmed(
      'The server cannot confirm a replayable outcome. Keep this original intent and ask an authorized reviewer to reconcile the record. No retry was sent.',
    );
  }
  if (typeof status !== 'number' || !Number.isInteger(status)) throw unconfirmed();
  if (status < 200 || status > 599 || (status >= 300 && status <= 399)) throw unconfirmed();
  if (status < 400) return provenAnswer(body, request);
  const refusal = isRecord(body) ? body : {};
  throw new ApiError(refusalText(body) ?? 'The original request was refused.', {
    status,
    code: String(refusal.code || 'REQUEST_REJECTED'),
    body,
    settled: true,
  });
}

function provenAnswer(answer: unknown, request: SubmissionRequest): Answer {
  if (heldForApproval(answer)) throw approvalRequired(answer);
  return confirmResult(answer, request);
}

/** The company's profile counts as saved only when the server shows it again. */
async function checkStored(request: SubmissionRequest, get: ReadServer): Promise<void> {
  const outcome = await reconcileSubmission(request, get);
  const submission = 'submission' in outcome ? outcome.submission : undefined;
  if (submission?.state !== 'completed' || submission.response_status !== 200) throw unconfirmed();
  confirmResult(submission.response_body, request);
}

/**
 * What the server says of this request. Once that is `completed`, whoever sends it again gets the answer, and posts nothing. With
 * `givesUp`, it refuses one that hasn't arrived, which is an answer, too.
 */
export async function stateOf(
  request: SubmissionRequest,
  get: ReadServer,
  { givesUp = false } = {},
): Promise<SubmissionStatus['state']> {
  const read = readerOf(get);
  const { state } = await statusOf(request, read);
  if (state !== 'missing' || !givesUp) return state;
  const { state: next } = await statusOf(request, read, '/submission-status/give-up');
  return next === 'given_up' ? 'completed' : next;
}

/**
 * Whether the server itself says that it refused this request. A refusal that was only received may be of a repeat, and
 * says nothing about the sending before it.
 */
export async function wasRefused(request: SubmissionRequest, get: ReadServer): Promise<boolean> {
  const known = await statusOf(request, readerOf(get)).catch(() => null);
  if (known?.state !== 'completed') return false;
  const { response_status: status, response_body: body } = known;
  return definiteRefusal({ status, code: isRecord(body) && body.code });
}

function readerOf(get: ReadServer): Read {
  const session = captureRecoverySession();
  return async (path, options) => {
    try {
      return await get(path, { ...options, serverOnly: true, cache: 'no-store' });
    } finally {
      session.verify();
    }
  };
}

async function reconcileSubmission(request: SubmissionRequest, get: ReadServer): Promise<SubmissionOutcome> {
  const read = readerOf(get);
  const [, family, id, action] = DOCUMENT.exec(request.path) ?? [];
  if (family) return documentOutcome(`/${family}`, id, action, request, read);

  const submission = await statusOf(request, read);
  const record = submission.state === 'completed' ? undefined : await pharmacyRecord(request, read);
  if (!record) return { submission };
  return { submission: { state: 'completed', response_status: 200, response_body: record }, application: record };
}

type Read = (path: string, options?: Omit<ServerReadOptions, 'serverOnly' | 'cache'>) => Promise<unknown>;

const DOCUMENT = /^\/(invoices|bills)(?:\/([^/]+)\/(post|payment|reverse))?$/;

/** Invoices and bills show their outcome themselves. */
async function documentOutcome(
  family: string,
  idInPath: string | undefined,
  action: string | undefined,
  { body }: SubmissionRequest,
  read: Read,
): Promise<SubmissionOutcome> {
  const { id: bodyId } = isRecord(body) ? body : {};
  const id = idInPath ?? bodyId;
  if (!id) throw unconfirmed();
  const path = `${family}/${encodeURIComponent(String(id))}`;
  try {
    const record = recordWithId(await read(path), id);
    if (action !== 'payment') return { record };
    const application = recordWithId(await read(`${path}/payment/${encodeURIComponent(String(bodyId))}`), bodyId);
    if (application.document_id && application.document_id !== id) throw unconfirmed();
    return { record, application };
  } catch (error) {
    if (isMissing(error)) return { missing: true };
    throw error;
  }
}

function recordWithId(answer: unknown, id: unknown): Answer {
  if (!isRecord(answer) || 'error' in answer || answer.id !== id) throw unconfirmed();
  return answer;
}

export async function giveUpSubmission(request: SubmissionRequest, get: ReadServer): Promise<boolean> {
  const { state } = await statusOf(request, readerOf(get), '/submission-status/give-up');
  if (state === 'in_progress') throw inFlight();
  if (state !== 'given_up' && state !== 'completed') throw unconfirmed();
  return state === 'given_up';
}

async function statusOf(
  { path, method, body, headers, created }: SubmissionRequest,
  read: Read,
  route = '/submission-status',
): Promise<SubmissionStatus> {
  const question = { key: headers['Idempotency-Key'], method, path, body };
  try {
    const answer = await read(route, {
      method: 'POST',
      body: question,
      ...(created && { headers: { [REQUEST]: created } }),
    });
    return isRecord(answer) && typeof answer.state === 'string' ? { ...answer, state: answer.state } : { state: '' };
  } catch (error) {
    if (!(error instanceof ApiError)) throw error;
    if (NO_SUCH_ROUTE.status.has(error.status) && NO_SUCH_ROUTE.code.has(error.code)) {
      throw new ApiError(
        'This server is older than the app and cannot check pending submissions yet. Nothing was sent again; the original request is kept. Update the server, then check again.',
        { code: 'RECOVERY_SERVER_OUTDATED', cause: error },
      );
    }
    if (!gotNoAnswer(error)) throw error;
    throw new ApiError('Asking the server needs the internet. The entry is kept.', {
      code: 'RECOVERY_OFFLINE',
      cause: error,
    });
  }
}

const NO_SUCH_ROUTE: Readonly<Record<'status' | 'code', ReadonlySet<unknown>>> = {
  status: new Set([404, 405, 501]),
  code: new Set([undefined, 'REQUEST_REJECTED', 'ROUTE_NOT_FOUND', 'SERVER_ERROR']),
};

/** A pharmacy's record proves its own write where the server has lost the key. */
async function pharmacyRecord(request: SubmissionRequest, read: Read): Promise<Answer | undefined> {
  const { path, body } = request;
  const [, kind] = /^\/pharmacy\/([a-z-]+)$/.exec(path) ?? [];
  if (!kind || !submissionRoute(path) || !isRecord(body) || !isDocumentId(body.id)) return undefined;
  try {
    return provenAnswer(await read(`/pharmacy/records/${kind.replaceAll('-', '_')}/${body.id}`), request);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/**
 * True when a request of which the server holds nothing may be sent again: the server knows the document by its id and
 * never posts it a second time.
 */
export function canReplayMissing({ path, method, body }: SubmissionRequest): boolean {
  const repeatable = submissionRoute(path, method)?.route.repeatable ?? false;
  return repeatable && isRecord(body) && Boolean(body.id);
}

/**
 * These are taken back, or come to their next state, once: a repeat gets what the document shows already, whatever the server
 * still knows of the request.
 */
const DONE_ONCE = new RegExp(
  `^/(?:${[
    '(?:sales|purchases|payments|returns|purchase-returns|stock-adjustments|delivery-challans)/[^/]+/reverse',
    'payments/[^/]+/allocations/[^/]+/release',
    'credit-notes/[^/]+/void',
    'fiscal-periods/[^/]+/(?:close|lock)',
    'payroll/runs/(?:calculate|[^/]+/(?:approve|post|reverse|payment-batch))',
    'payroll/(?:settlements|advances)/[^/]+/reverse',
    'payroll/payment-batches/[^/]+/[a-z]+',
  ].join('|')})$`,
);

/** Whoever names the version that they change is refused once it has changed. */
const changesVersion = ({ body }: SubmissionRequest) => isRecord(body) && typeof body.expected_version === 'number';

/** The server knows these by their id as well, though no device posts them by itself. */
const KNOWN_STEP = new RegExp(
  `^/(?:${[
    'purchase-orders/[^/]+/receive',
    'payments/[^/]+/apply-advance',
    'credit-notes/[^/]+/redeem',
    'journal/[^/]+/correct',
    'production-orders(?:/[^/]+/[a-z-]+)?',
    'payroll/(?:advances(?:/[^/]+/write-off)?|tax-remittances|runs/[^/]+/pay)',
  ].join('|')})$`,
);
const hasId = ({ body }: SubmissionRequest) => isRecord(body) && Boolean(body.id);

/** True for a request that can't be done twice, though the server has no record of it. */
export const mayBeSentAgain = (request: SubmissionRequest): boolean =>
  canReplayMissing(request) ||
  DONE_ONCE.test(request.path) ||
  (KNOWN_STEP.test(request.path) && hasId(request)) ||
  changesVersion(request);

/** The id of the record that a write made. For other pages and the phone application: nothing here calls it. */
export function submissionOutcomeIdentity(path: string, answer: unknown): unknown {
  const { outcome } = submissionRoute(path)?.route ?? { outcome: DEFAULT_OUTCOME };
  const named = outcome.map((place) => place.split('.').reduce(memberOf, answer));
  return named.find((id) => id !== undefined && id !== null);
}

const memberOf = (value: unknown, name: string) => (isRecord(value) ? value[name] : undefined);

const isMissing = (error: unknown) => error instanceof ApiError && error.status === 404;

/** The caller may go on editing its form; what is stored and sent stays as it was. */
const privateCopy = ({ method, body, headers }: SubmissionOptions): SubmissionOptions => ({
  ...(method !== undefined && { method }),
  ...(body !== undefined && { body: JSON.parse(JSON.stringify(body)) }),
  headers: { ...headers },
});

const inFlight = () => new ApiError('This is being saved. Wait a moment.', { code: 'SUBMISSION_IN_FLIGHT' });
