/*
 * Carries one API request from its options to data or an error. `requestOnce` asks the device
 * routes first and then the server, and `conclude` sorts the answer: a 401 in JSON may end the
 * session, other refusals become errors, and good data is learned from, copied and tagged. The
 * token and the refusal flag are shared by all requests, so a 401 against a held sign-in also
 * stops later ones until somebody signs in again. The owner is captured at the start and checked
 * again after the network has been waited for.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { refusalText } from '../../core/refusal-text.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError, approvalRequired, heldForApproval } from '../../shared/api-error.ts';
import { listen, send, sendServerWrite } from '../../shared/events.ts';
import { expectedOwner, noteSessionTaken } from '../../shared/expected-owner.ts';
import type { RequestOptions } from '../../shared/http-client.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { isOfflineSalesReadPath } from '../../shared/offline-sales.ts';
import { businessOwner, signedIn } from '../../shared/owner-snapshot.ts';
import { storeOpenSale } from '../../shared/sale-draft.ts';
import { localKeys, ownedKeys, sessionKeys } from '../../shared/storage-keys.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { endsKeptAccess } from '../session/ended-access.ts';
import { apiPath } from '../session/uploader/transport.ts';
import { afterWrites } from '../session/writes-first.ts';
import { captureApiRequestOwner } from './api-request-owner.ts';
import { type Answered, createAttempts, isOfflineAnswer, isWrite } from './attempts.ts';
import { type Call, type ReadSources, routeOf } from './call.ts';
import type { DeviceRoutes } from './device-routes.ts';
import { noteServerAnswer } from './network-manager.ts';
import type { LearnForOfflineSales } from './offline-catalogue.ts';
import type { OfflineMode } from './offline-mode.ts';

/** One question and its answer, from the device or the server. Nobody is asked anything on the way. */
export interface Exchange {
  requestOnce(path: string, options: RequestOptions): Promise<unknown>;
  /** This exchange has itself ended the session and says so with this error. */
  endedSession(error: object): boolean;
  setApiToken(token: string | null): void;
}

export interface Collaborators {
  mode: OfflineMode;
  routes: DeviceRoutes;
  sources: ReadSources;
  learn: LearnForOfflineSales;
  /** The page's own address, where an ended session leads to the sign-in. */
  address: { hash: string };
}

/**
 * The name must end at a slash or at the end of the path: `/auth/mfa/verify` matches,
 * `/auth/logins` doesn't.
 */
const SIGN_IN_PATH = /^\/auth\/(?:login|signup|recover|mfa)(?:\/|$)/;
/** Whoever signs in may have another business open than this page. */
const ENTERS_ANY_BUSINESS: ReadonlySet<string> = new Set(['/auth/login', '/auth/signup', '/auth/recover']);
/** What a network between page and server answers as well, with a page of its own. */
const GATE: ReadonlySet<number> = new Set([401, 403]);
const SIGN_IN_SCREEN = /\/(?:login|signup|setup)/;

export function createExchange(platform: Platform, collaborators: Collaborators): Exchange {
  const { clock, page, phone, storage } = platform;
  const { mode, routes, sources, learn, address } = collaborators;
  const fetchWithPolicy = createAttempts(platform);
  /** The server ended the session that this page had. Only a new sign-in opens the road again. */
  let onlineAuthorityRefused = false;
  // Errors are recognised by identity, not by code: the AUTH_REQUIRED that `refuseEndedSession`
  // throws later isn't in here, because that request didn't end the session. Being weak, the set
  // keeps no error alive.
  const currentAuthFailures = new WeakSet<object>();

  async function requestOnce(path: string, options: RequestOptions): Promise<unknown> {
    const { method = 'GET' } = options;
    const start = clock.elapsed();
    // One object for the whole request: `sendToServer` changes it while attempts run, and `timed`
    // reads it at the end. A copy would report the starting values.
    const transport = { source: 'device' as 'device' | 'network', retryCount: 0, concurrentRequests: 0 };
    const call: Call = {
      path,
      method,
      options,
      verify: captureOwner(),
      timed(status, headers = new Headers()) {
        const duration = Math.round(clock.elapsed() - start);
        globalThis.__PERF_LOGS__?.recordResponse(path, duration, status, headers, transport);
      },
    };
    // Sent before the device or the server is asked, so listeners also hear of writes that are
    // refused afterwards.
    if (isWrite(path, method)) sendServerWrite(page);
    // Stands before the device routes, so after an ended session even a request that the device
    // could answer is refused.
    refuseEndedSession(path);
    const onDevice = await routes.answer(call);
    if (onDevice) return onDevice.answer;

    await storeOpenSale();
    // Storing the open sale takes time, in which the owner can change. Without this check the
    // request would go out under the next one's sign-in.
    call.verify();
    // Read before sending, because a 401 is judged by the sign-in that the request left with. By
    // the time it arrives, another request may have cleared the token.
    const heldAuthority = holdsAuthority();
    transport.source = 'network';
    let answered: Answered;
    try {
      answered = await sendToServer(call, transport);
      // Nothing was done. Somebody may have signed in in another tab meanwhile, and asked again the server says so.
      if (answered.answer.status === 401 && heldAuthority && !phone) {
        // Sent again once at most, with headers built anew, so a token that changed meanwhile is
        // used. A second 401 goes on to `conclude`.
        call.verify();
        answered = await sendToServer(call, transport);
      }
      call.verify();
      call.timed(answered.answer.status, answered.answer.headers);
    } catch (error) {
      // A changed owner comes before the network error, so `standIn` isn't asked to read the
      // device for somebody else.
      call.verify();
      call.timed(error instanceof ApiError ? (error.status ?? 0) : 0);
      return routes.standIn(call, error);
    }
    // Outside the `try`: a refusal thrown by `conclude` goes straight to the caller and isn't
    // mistaken for a failed transport.
    return conclude(call, answered, heldAuthority);
  }

  async function sendToServer(call: Call, transport: { retryCount: number; concurrentRequests: number }) {
    const { path, method, options } = call;
    const isSale = savesSale(path, method);
    const isSalesRead = method === 'GET' && !options.serverOnly && !isHostedAccess() && isOfflineSalesReadPath(path);
    if (isSale) globalThis.__PERF_LOGS__?.recordInvoiceStage('api-send');
    const url = apiPath(path);
    const answered = await fetchWithPolicy(
      globalThis.__zarlenApiUrl?.(url) ?? url,
      {
        ...options,
        method,
        headers: headersOf(path, options),
        body: options.body === undefined ? null : JSON.stringify(options.body),
        credentials: 'include',
      },
      {
        onAttempt(index, inFlight) {
          transport.retryCount = index;
          // Keeps the peak over the attempts: 2, 5 and then 3 in flight leave 5, while the retry
          // count is simply overwritten.
          transport.concurrentRequests = Math.max(transport.concurrentRequests, inFlight);
        },
        onUnavailable() {
          // Throws if the owner has changed, so one owner's failed read doesn't note a silence for
          // the next.
          call.verify();
          if (isSalesRead) mode.noteSilence();
        },
      },
    );
    const { answer, data } = answered;
    // The worker's sentence recommends the book on the device, which staff don't have.
    if (isHostedAccess() && isOfflineAnswer(answer, data)) data.error = 'Could not reach the server';
    // For a read, the offline answer is turned into an error with status 0, which lands in the
    // `catch` of `requestOnce` and so reaches `standIn`. A write with such an answer goes on to
    // `conclude` as a refusal or a result.
    if (method === 'GET' && isOfflineAnswer(answer, data)) {
      throw new ApiError(String(data.error || 'The server is unreachable'), { status: 0, code: 'API_UNREACHABLE' });
    }
    noteServerAnswer(answer);
    // Comes after the throw above, so an offline answer to a sales read isn't noted as one from
    // the server.
    if (isSalesRead) mode.noteAnswer();
    if (isSale) globalThis.__PERF_LOGS__?.recordInvoiceStage('api-response');
    return answered;
  }

  // A function and not a constant, because the tenant, and with it the key, can change while the
  // exchange lives.
  const numbersKey = () => ownedKeys.documentNumbers(globalThis.ZarlenTenantSession?.context()?.tenantId ?? '');
  const numbers = () => fieldsOf(storage.local.readJson(numbersKey()));

  /** By the last number of a sale, the server knows when its books were put back to a day before it. */
  function noteInvoice(sale: unknown): void {
    const { invoice_no } = fieldsOf(sale);
    // The spread keeps whatever else is stored under this key. An answer without a number leaves
    // the last one standing.
    if (invoice_no) storage.local.write(numbersKey(), JSON.stringify({ ...numbers(), sale: invoice_no }));
  }

  function headersOf(path: string, { headers, method }: RequestOptions): Record<string, string> {
    const token = globalThis.__ZARLEN_API_TOKEN;
    const { sale } = savesSale(path, method) ? numbers() : {};
    // Later entries win: the caller may replace the content type, but the token, platform and
    // owner headers replace the caller's of the same name. Without a token no `Authorization` is
    // sent, and the request relies on its cookies.
    return {
      'Content-Type': 'application/json',
      ...headers,
      ...(sale ? { 'X-Last-Invoice': String(sale) } : {}),
      ...(phone && { 'X-Client-Platform': phone.platform }),
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(!ENTERS_ANY_BUSINESS.has(routeOf(path)) && expectedOwner(globalThis.ZarlenTenantSession?.context())),
    };
  }

  async function conclude(call: Call, { answer, data, isJson }: Answered, heldAuthority: boolean): Promise<unknown> {
    const { path, method } = call;
    const noteAccess = (allowed: boolean) => {
      // Only a read that went out with a sign-in says anything about this person's rights. A
      // refusal of an unsigned request would otherwise be noted against them.
      if (method !== 'GET' || !heldAuthority) return;
      const identity = globalThis.ZarlenTenantSession?.context() ?? null;
      globalThis.ZarlenOfflineAuth?.noteOfflineReferenceAccess(identity, path, allowed);
    };
    // A Wi-Fi that asks for a sign-in answers so, too, and knows nothing about anybody here.
    if (answer.status === 401 && isJson) {
      const refused = new ApiError('Your session expired. Sign in again; queued offline work has not been deleted.', {
        status: 401,
        code: 'AUTH_REQUIRED',
      });
      currentAuthFailures.add(refused);
      // Captured now and asked again inside the callback: if another owner is there by the time it
      // runs, the new session isn't ended for the old one's 401.
      const owner = businessOwner();
      const isShutOut = endsKeptAccess(storage.local, data);
      // `isShutOut` ends the session even if the request held no sign-in. Otherwise an unsigned
      // 401 leaves the shared state alone and at most leads to the sign-in page.
      if (heldAuthority || isShutOut) afterWrites(platform, () => owner.holds() && endSession(true));
      else endSession(false);
      return routes.standIn(call, refused);
    }
    if (answer.status === 403 && isJson) noteAccess(false);
    // A 401 or 403 that isn't JSON passes this line and is put down to the network below. A 502
    // page isn't in `GATE` and is thrown here as a refusal.
    if (!answer.ok && (isJson || !GATE.has(answer.status))) throw noteSessionTaken(page, refusal(answer.status, data));
    // Also catches a page that came with status 200, before anything is learned from it or copied.
    if (!isJson) {
      throw new ApiError(
        'Something else answered in place of the server. If your Wi-Fi asks you to sign in, do that, then try again.',
        {
          status: answer.status,
          code: 'API_PROTOCOL_ERROR',
        },
      );
    }
    if (savesSale(path, method)) noteInvoice(data);
    await learn(call, data);
    // Such an answer has a good status, yet the work waits for approval. Thrown as an error, it
    // can't be taken for done, and the steps below are skipped.
    if (heldForApproval(data)) throw approvalRequired(data);
    noteAccess(true);
    const copies = isHostedAccess() ? undefined : globalThis.ZarlenOfflineCopies;
    // Not awaited: the caller gets the answer without waiting for the copy to be written.
    if (method === 'GET' && copies?.keepable(path)) void copies.rememberCopy(path, data);
    return sources.tag(data, 'server');
  }

  function endSession(heldAuthority: boolean): void {
    if (heldAuthority) {
      // Clearing the token in the next step doesn't undo this, since only a real token resets the
      // flag.
      onlineAuthorityRefused = true;
      setApiToken(null);
      globalThis.ZarlenOfflineAuth?.clearCachedAuth();
      // With an uploader, the ending is left to it. Without one the event is sent from here, and
      // the listener below clears the token once more, which changes nothing.
      if (globalThis.ZarlenUploader) globalThis.ZarlenUploader.invalidateSession();
      else send(page, 'zarlen:session-cleared');
      send(page, 'zarlen:online-auth-expired');
    }
    const mayStay = !heldAuthority && mode.sellsOffline();
    // Whoever is already on a sign-in, sign-up or setup screen stays there. Someone without a
    // sign-in may also stay where the device sells offline.
    if (!mayStay && !SIGN_IN_SCREEN.test(address.hash)) address.hash = '#/login';
  }

  function refuseEndedSession(path: string): void {
    const { ZarlenUploader, ZarlenTenantSession, __ZARLEN_API_TOKEN } = globalThis;
    // A token isn't the only proof: an authenticated uploader with a tenant context opens the road
    // too, for as long as both hold, without resetting the flag.
    const signedInAgain = __ZARLEN_API_TOKEN || (ZarlenUploader?.isAuthenticated() && ZarlenTenantSession?.context());
    // Sign-in paths pass even after a refusal; otherwise nobody could get a new session.
    if (!onlineAuthorityRefused || signedInAgain || SIGN_IN_PATH.test(routeOf(path))) return;
    throw new ApiError('Sign in online again. Your saved drafts and queued work are kept.', {
      status: 401,
      code: 'AUTH_REQUIRED',
    });
  }

  function setApiToken(token: string | null): void {
    // Null or an empty token clears the bearer but leaves an earlier refusal in force.
    if (token) onlineAuthorityRefused = false;
    globalThis.__ZARLEN_API_TOKEN = token || null;
    forgetOlderTokens();
  }

  /** Earlier releases kept the bearer where every script and every later user of the device could read it. */
  function forgetOlderTokens(): void {
    for (const key of [localKeys.olderToken, localKeys.oldestToken]) storage.local.remove(key);
    for (const key of [sessionKeys.olderToken, sessionKeys.oldestToken]) storage.session.remove(key);
  }

  // Runs at creation as well, so older tokens are removed even if no token is ever set.
  forgetOlderTokens();
  // A session that is cleared elsewhere on the page takes the token of this exchange with it.
  listen(page, 'zarlen:session-cleared', () => setApiToken(null));

  return { requestOnce, endedSession: (error) => currentAuthFailures.has(error), setApiToken };
}

const savesSale = (path: string, method?: string) => method === 'POST' && routeOf(path) === '/sales';

/** Gives a check that fails once the person, the business or the sign-in is another one. */
export function captureOwner(): () => void {
  // Both snapshots are taken at this moment, so call it before the first wait. Without an uploader
  // only the business check remains.
  const verifySignIn = globalThis.ZarlenUploader?.captureAuthentication();
  const verifyBusiness = captureApiRequestOwner(signedIn);
  return () => {
    verifyBusiness();
    verifySignIn?.();
  };
}

const holdsAuthority = () =>
  Boolean(globalThis.__ZARLEN_API_TOKEN) || globalThis.ZarlenUploader?.isAuthenticated() === true;

function refusal(status: number, data: unknown): ApiError {
  const body = isRecord(data) ? data : {};
  const isServerFault = status >= 500;
  const message = isServerFault
    ? 'The server could not complete the request. Your local queued work is unchanged.'
    : `Request failed (${status})`;
  // The server's own text wins over the general message, and its code over ours unless it is
  // empty. Without a code, 422 gives REQUEST_REJECTED and 503 gives SERVER_ERROR; a 501 is a
  // SERVER_ERROR that is also marked `notImplemented`.
  return new ApiError(refusalText(body) ?? message, {
    status,
    code: typeof body.code === 'string' && body.code ? body.code : isServerFault ? 'SERVER_ERROR' : 'REQUEST_REJECTED',
    body: data,
    notImplemented: status === 501,
  });
}
