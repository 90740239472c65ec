import { createReadStream, rmSync } from 'node:fs';
import { pipeline } from 'node:stream';
import { createGunzip } from 'node:zlib';
import type { FastifyRequest } from 'fastify';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { definiteRefusal } from '../../public/shared/api-error.ts';
import { checkAccess } from '../business/access.ts';
import { warnOfEmptyCash } from '../ledger/money/moved-money.ts';
import type { Copies } from '../ledger/sync/keep-copies.ts';
import { inOneLook } from '../sqlite.ts';
import type { Businesses } from '../store/businesses.ts';
import type { People } from '../store/people.ts';
import type { Session } from '../store/sessions.ts';
import { addressOf } from './address.ts';
import { commit, replyOf } from './commit.ts';
import { takesGzip } from './compression.ts';
import { readCookie } from './cookie.ts';
import { refusalOf } from './errors.ts';
import type { LaterSteps } from './later-steps.ts';
import { readBody } from './read.ts';
import { type Refusal, refuse } from './refusal.ts';
import { type Call, type CallHeaders, type DailyWork, type OpenCall, Reply, type Route } from './route.ts';
import {
  AcceptedMeanwhile,
  type Answered,
  acceptedAnswer,
  noteRefusal,
  oneAtATime,
  refusedAnswer,
  type Submission,
} from './submissions.ts';
import type { Upload } from './uploads.ts';

export interface Services {
  readonly people: People;
  readonly businesses: Businesses;
  readonly now: () => number;
  /** Origins of the phone application's pages. */
  readonly phoneOrigins: readonly string[];
  readonly beginDay: DailyWork;
  readonly copies: Copies;
  readonly later: LaterSteps;
  /** Whether a door stands before this server, which lets others pass between the steps of something long (`GOES_ON`). */
  readonly hasDoor: boolean;
}

const JSON_TYPE = 'application/json; charset=utf-8';
/** How long a proved password counts for routes that ask for one. */
const PROOF_HOLDS_MS = 10 * 60_000;

/** One call of a route, from the checks to the answer. */
export async function perform(route: Route, request: FastifyRequest, services: Services): Promise<Reply> {
  const open: OpenCall = {
    now: new Date(services.now()),
    headers: headersOf(request),
    people: services.people,
    businesses: services.businesses,
    session: request.session,
  };
  const { session } = request;
  const handle = route.handle as (call: object) => unknown;
  if (route.who === 'anyone' || route.who === 'person' || !session) {
    return replyOf(await handle({ ...open, ...contentOf(route, request) }));
  }

  const tenant = services.businesses.openBusiness(session.tenantId);
  const today = businessDay(open.now, tenant.timezone);
  services.beginDay({ book: tenant.book, tenant, now: open.now, today, businesses: services.businesses });
  services.copies.renew(tenant);
  services.later.goOn(tenant);
  const submission = submissionOf(route, request, session, open.headers);
  // A repeat gets its answer before anything is asked again: what was accepted stays accepted.
  const known = submission && (acceptedAnswer(tenant.book, submission) ?? toldRefused(tenant.book, submission, open));
  if (known) return knownReply(known);

  let answer: Reply | undefined;
  const warnings: Call['warnings'] = [];
  const write = <T>(work: () => T) => {
    const written = commit({ ...open, book: tenant.book, tenant, today, session, warnings }, submission, work);
    answer = written.answer;
    services.later.goOn(tenant);
    return written.value;
  };
  return oneAtATime(services.businesses.works, tenant.id, submission, async () => {
    if (route.who !== 'session') checkAccess(tenant, session.role, route.method, pathOf(route, request), request.body);
    if (route.stepUp) checkProof(session, open.now);
    const call: Call = {
      ...open,
      ...contentOf(route, request),
      session,
      tenant,
      role: session.role,
      book: tenant.book,
      today,
      warnings,
      write,
      submission,
      sendPacked: (path, terms) => packedReply(path, request, terms),
    };
    const work = () => handle(call);
    const isRead = route.method === 'GET';
    const value = route.ownWrites
      ? await work()
      : isRead
        ? inOneLook(tenant.book, work)
        : write(() => warnOfEmptyCash(call, work));
    return answer ?? replyOf(value);
  }).catch((error) => {
    if (error instanceof AcceptedMeanwhile) return knownReply(error.accepted);
    const refusal = refusalOf(error);
    try {
      if (submission && !answer && isFinal(refusal)) noteRefusal(tenant.book, submission, refusal);
    } catch {
      // The refusal couldn't be noted, as on a full disk. The person is told of it all the same.
    }
    throw error;
  });
}

const knownReply = ({ answer, status }: Answered) => new Reply(answer, { status });

/** Sends a packed file, unpacked for clients that don't take gzip. A passing file is deleted afterwards. */
function packedReply(path: string, { headers }: FastifyRequest, { isPassing = false } = {}): Reply {
  const isPacked = takesGzip(headers['accept-encoding']);
  const file = createReadStream(path);
  if (isPassing) file.once('close', () => rmSync(path, { force: true }));
  const body = isPacked ? file : pipeline(file, createGunzip(), () => {});
  return new Reply(body, { headers: { 'content-type': JSON_TYPE, ...(isPacked && { 'content-encoding': 'gzip' }) } });
}

/** A question for the password is no refusal: the page asks, and sends the write again. */
const isFinal = (refusal: Refusal) => definiteRefusal(refusal) && refusal.code !== 'STEP_UP_REQUIRED';

/** Checks the rights before a large body is uploaded. Routes that take one need the same rights whatever it holds. */
export function checkBeforeUpload(route: Route, request: FastifyRequest, { businesses }: Services): void {
  const { session } = request;
  if (route.who || !session) return;
  checkAccess(businesses.openBusiness(session.tenantId), session.role, route.method, pathOf(route, request), undefined);
}

function checkProof(session: Session, now: Date): void {
  // A proof from the future was given while the clock ran ahead, and proves nothing for years.
  if (Math.abs(now.getTime() - session.provedAt.getTime()) <= PROOF_HOLDS_MS) return;
  refuse(403, 'STEP_UP_REQUIRED', 'Confirm your password to continue.');
}

/** What the handler sees of the request itself: only what the route reads. */
const contentOf = ({ body, query, isUpload }: Route, request: FastifyRequest) => ({
  params: request.params,
  query: query && readBody(query, textsOf(request.query as Record<string, string | string[]>)),
  body: isUpload ? request.body : body && readBody(body, request.body),
});

/** An empty value of a query is none: forms write the names of all their fields. */
const textsOf = (query: Record<string, string | string[]>) =>
  Object.fromEntries(
    Object.entries(query)
      .map(([name, value]) => [name, Array.isArray(value) ? value[0] : value])
      .filter(([, value]) => value !== ''),
  );

/** The path as the screens write it, built from the matched route, so that no spelling of an address changes a right. */
const pathOf = ({ path }: Route, { params }: FastifyRequest) =>
  path.replace(/:(\w+)/g, (_, name: string) => encodeURIComponent((params as Record<string, string>)[name] ?? ''));

/**
 * Of several sendings, the first may arrive last. Somebody was told by then that it is refused, so it stays so, whatever has changed
 * in the books. Only with a date that was asked for it is another question.
 */
const toldRefused = (book: SqliteLike, submission: Submission, { headers }: OpenCall) =>
  submission.requestId && !headers.confirmedDate ? refusedAnswer(book, submission) : undefined;

function submissionOf(
  route: Route,
  request: FastifyRequest,
  session: Session,
  { idempotencyKey: key, requestId }: CallHeaders,
) {
  if (key === undefined || route.method === 'GET') return undefined;
  const path = request.url.replace(/^\/api/, '');
  const body = route.isUpload ? (request.body as Upload).digest : request.body;
  return { personId: session.personId, key, method: route.method, path, body, requestId } satisfies Submission;
}

function headersOf({ headers, raw }: FastifyRequest): CallHeaders {
  const text = (name: string) => {
    const value = headers[name];
    if (typeof value !== 'string' || value === '') return undefined;
    if (value.length > 200) refuse(400, 'INVALID_HEADER', ['The header {name} is too long.', { name }]);
    return value;
  };
  return {
    requestId: text('x-request-id'),
    idempotencyKey: text('idempotency-key'),
    commandReviewId: text('x-command-review-id'),
    confirmedDate: text('x-confirm-future-date'),
    lastInvoice: text('x-last-invoice'),
    waitedMs: /^\d{1,13}$/.test(text('x-waited-ms') ?? '') ? Number(text('x-waited-ms')) : undefined,
    platform: text('x-client-platform'),
    // A proxy may stand between, so the page's own address tells.
    isEncrypted: headers.origin?.startsWith('https:') ?? false,
    takesBrotli: /\bbr\b/.test(String(headers['accept-encoding'])),
    address: addressOf(raw),
    browser: readCookie(headers.cookie),
  };
}
