import { isRecord } from '../../../../packages/shared/record.ts';
import { refusalText } from '../../../core/refusal-text.ts';
import type { Platform } from '../../../platform/platform.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { listen, sendServerWrite } from '../../../shared/events.ts';
import { expectedOwner, noteSessionTaken } from '../../../shared/expected-owner.ts';
import { storeOpenSale } from '../../../shared/sale-draft.ts';
import { noteServerAnswer } from '../../api/network-manager.ts';
import { repeatAfterStepUp } from '../../api/step-up.ts';
import { endsKeptAccess, keptHeaders } from '../ended-access.ts';
import { afterWrites } from '../writes-first.ts';
import type { LiveSession, UploaderSession } from './session.ts';

export interface RequestOptions {
  method?: 'GET' | 'POST' | 'PUT';
  /** Sent as JSON. A file is JSON already, and may be longer than a text can be. */
  body?: object;
  /** A form with a recording, sent as it is in place of a body. */
  upload?: FormData;
  requestId?: string;
  /** False for calls that need no session, such as a sign-in. */
  auth?: boolean;
  /** Deadline of the whole attempt. */
  timeoutMs?: number;
  /** When the answer must begin, where that may be long before its end. */
  beginsWithinMs?: number;
  /** It can be sent once more, so it needn't wait for an answer that was lost with the line. Reads always can. */
  repeats?: boolean;
  signal?: AbortSignal;
  /** Gives what the server answers as a file. */
  asFile?: boolean;
}

/** The uploader's way to the server. An answer meant for an earlier session reaches nobody. */
export interface Transport {
  /** Gives the parsed answer, undefined for an empty one. Asks for the password where the server wants it proved again. */
  request(path: string, options?: RequestOptions): Promise<unknown>;
  /** One attempt, without questions and without telling anybody about a write. */
  requestOnce(path: string, options?: RequestOptions): Promise<unknown>;
}

export interface TransportHooks {
  /** The books may have changed: what was read before counts no more. */
  dropReads(): void;
  /** The server's books are of another epoch than this device's. */
  epochRefused(): void;
}

declare global {
  /** Sends long bodies compressed. Off unless somebody sets it. */
  var ZARLEN_COMPRESS_UPLOADS: boolean | undefined;
}

export const LOGOUT = '/api/auth/logout';

/** A bad line may swallow an answer without a word. Nobody can do anything before it is given up. */
export const SIGN_IN_DEADLINE_MS = 60_000;

/** Below this, compressing costs more than it saves. */
const MIN_COMPRESS_BYTES = 1_400;

/** What has had no answer for so long when the server is back was lost. */
const LOST_MS = 5_000;
/**
 * On a line that tells nothing, not even that it is gone, it is given up after such a time. A browser has six connections to a server:
 * with a lost request on each of them, it would never hear that the line is back.
 */
const GIVEN_UP_MS = 30_000;
/** Sooner where somebody waits for one of them. */
const YIELDS_MS = 2_000;

/** Posts that change neither books nor settings. */
const CHANGES_NOTHING = /\/(sync\/(events\/ticket|handshake)|auth\/choices)(\?|$)/;

export function createTransport(platform: Platform, live: LiveSession, hooks: TransportHooks): Transport {
  const { clock, network, page, phone } = platform;

  async function request(path: string, options: RequestOptions = {}): Promise<unknown> {
    const isWrite = (options.method ?? 'GET') !== 'GET' && !CHANGES_NOTHING.test(path);
    if (!isWrite) return withStepUp(path, options);
    const { sessionEpoch } = live;
    hooks.dropReads();
    try {
      return await withStepUp(path, options);
    } finally {
      if (live.sessionEpoch === sessionEpoch) {
        // A read that began during the write may have seen the book before it.
        hooks.dropReads();
        sendServerWrite(page, 'uploader');
      }
    }
  }

  async function withStepUp(path: string, options: RequestOptions): Promise<unknown> {
    const send = () => requestOnce(path, options);
    const prove = (route: string, body: object) => requestOnce(apiPath(route), { method: 'POST', body });
    try {
      return await send();
    } catch (failure) {
      return repeatAfterStepUp(failure, prove, send);
    }
  }

  async function requestOnce(path: string, options: RequestOptions = {}, isAgain = false): Promise<unknown> {
    const { method = 'GET', auth = true } = options;
    const started = clock.elapsed();
    const { session, sessionEpoch } = live;
    const moved = () => live.sessionEpoch !== sessionEpoch;
    const replaced = () => live.session !== session;
    // Signing out must reach the server whatever happens to the session meanwhile.
    const guarded = auth && apiPath(path) !== LOGOUT;
    const headers = headersOf(options, auth ? session : null);

    if (guarded) await storeOpenSale();
    const isReady = options.body instanceof Blob;
    const body =
      options.upload ??
      (isReady ? (options.body as Blob) : options.body && (await compressed(JSON.stringify(options.body), headers)));
    if (guarded && (moved() || replaced())) throw sessionChanged('Session changed before the request was sent');

    function refuseLate(status: number, what: 'response' | 'body'): void {
      if (!guarded) return;
      if (moved()) throw sessionChanged(`Session changed; discarded stale ${what}`);
      if (status === 401 && replaced()) {
        throw sessionChanged('Session changed; discarded stale authentication response');
      }
    }

    const end = earlyEnd(platform, { repeats: method === 'GET' || CHANGES_NOTHING.test(path), ...options });
    let answer: Response | undefined;
    try {
      // Across origins the phone's bearer signs in; cookies go to the page's own server alone.
      const settings: RequestInit = { method, headers, credentials: 'same-origin', signal: end.signal };
      answer = await network.fetch(addressOf(path), body === undefined ? settings : { ...settings, body });
      end.answerBegins();
      noteServerAnswer(answer);
      refuseLate(answer.status, 'response');
      if (answer.ok && options.asFile) {
        const file = await answer.blob();
        refuseLate(answer.status, 'body');
        return file;
      }
      const text = await answer.text();
      refuseLate(answer.status, 'body');
      if (answer.ok) return readAnswer(text, answer.status);

      const refusal = noteSessionTaken(page, refusalOf(text, answer.status));
      if (refusal.code === 'DATA_EPOCH_CHANGED') hooks.epochRefused();
      const isShutOut = endsKeptAccess(platform.storage.local, refusal.body);
      // They may be at work with the books of this device.
      if (isShutOut && !session) afterWrites(platform, () => !replaced() && live.clear());
      // A Wi-Fi that asks for a sign-in answers so, too, with a page of its own.
      if (refusal.status === 401 && auth && session && !replaced() && !isWebPage(text)) {
        // Somebody may have signed in in another tab meanwhile, and asked again the server says so.
        if (!isAgain && !phone) return await requestOnce(path, options, true);
        afterWrites(platform, () => !replaced() && live.clear());
      }
      throw refusal;
    } catch (error) {
      throw end.reason(error);
    } finally {
      end.forget();
      if (!moved() && !replaced()) {
        const duration = clock.elapsed() - started;
        globalThis.__PERF_LOGS__?.recordResponse(apiPath(path), duration, answer?.status ?? 0, answer?.headers ?? null);
      }
    }
  }

  function headersOf({ upload, requestId }: RequestOptions, session: UploaderSession | null): Headers {
    const headers = new Headers(session ? expectedOwner(session) : keptHeaders(platform.storage.local));
    if (!upload) headers.set('Content-Type', 'application/json');
    if (requestId) headers.set('X-Request-ID', requestId);
    if (phone) headers.set('X-Client-Platform', phone.platform);
    if (session?.token) headers.set('Authorization', `Bearer ${session.token}`);
    return headers;
  }

  return { request, requestOnce: (path, options) => requestOnce(path, options) };
}

/** The server's path of what a caller wrote with or without `/api`. */
export function apiPath(path: string): string {
  const route = path.startsWith('/') ? path : `/${path}`;
  return route.startsWith('/api/') ? route : `/api${route}`;
}

/** Why this phone application can reach no server; null when it can, and in a browser. */
export function nativeApiConfigurationError(): ApiError | null {
  if (!globalThis.__ZARLEN_API_NATIVE__ || globalThis.__ZARLEN_API_BASE_URL__) return null;
  const message =
    globalThis.__ZARLEN_API_CONFIG_ERROR__ ||
    'Mobile API server is not configured for this build. Rebuild the APK with ZARLEN_API_BASE_URL set.';
  return new ApiError(message, { code: 'API_BASE_NOT_CONFIGURED' });
}

const addressOf = (path: string) => globalThis.__zarlenApiUrl?.(path) ?? path;

const sessionChanged = (message: string) => new ApiError(message, { code: 'SESSION_CHANGED' });

/** What may end a request before its answer is whole: the caller, or the deadline. */
function earlyEnd(
  { clock, page, timers: { after } }: Pick<Platform, 'clock' | 'page' | 'timers'>,
  { timeoutMs, beginsWithinMs, repeats, signal }: RequestOptions,
) {
  const ending = new AbortController();
  const end = () => ending.abort();
  const stopTimer = timeoutMs === undefined ? undefined : after(timeoutMs, end);
  const stopWaiting = beginsWithinMs === undefined ? undefined : after(beginsWithinMs, end);
  const started = clock.elapsed();
  const endAfter = (ms: number) => () => clock.elapsed() - started >= ms && end();
  const stopListening = repeats
    ? [
        listen(page, 'zarlen:server-reached', endAfter(LOST_MS)),
        listen(page, 'zarlen:server-silent', endAfter(GIVEN_UP_MS)),
        listen(page, 'zarlen:lines-needed', endAfter(YIELDS_MS)),
      ]
    : [];
  const answerBegins = () => {
    stopWaiting?.();
    for (const stop of stopListening) stop();
  };
  if (signal?.aborted) end();
  signal?.addEventListener('abort', end);

  return {
    signal: ending.signal,
    answerBegins,
    /** The failure as the caller is told. */
    reason(cause: unknown): unknown {
      if (cause instanceof ApiError || !ending.signal.aborted) return cause;
      if (signal?.aborted) return new ApiError('Request cancelled.', { code: 'REQUEST_CANCELLED', cause });
      const seconds = Math.round((clock.elapsed() - started) / 1000);
      const message = `The server did not answer completely within ${seconds} seconds. Check the connection and retry the download.`;
      return new ApiError(message, { code: 'REQUEST_TIMEOUT', cause });
    },
    forget() {
      stopTimer?.();
      answerBegins();
      signal?.removeEventListener('abort', end);
    },
  };
}

/** A success that isn't JSON comes from a network in between, such as a hotel's sign-in page: nobody knows the outcome. */
function readAnswer(text: string, status: number): unknown {
  if (text === '') return undefined;
  const answer = parsed(text);
  if (answer !== undefined) return answer;
  throw new ApiError(
    'Something else answered in place of the server. If your Wi-Fi asks you to sign in, do that, then try again.',
    {
      status,
      code: 'API_PROTOCOL_ERROR',
    },
  );
}

const isWebPage = (text: string) => /^\s*</.test(text);

function refusalOf(text: string, status: number): ApiError {
  const answer = parsed(text) ?? (text && !isWebPage(text) ? { error: text } : {});
  const { error, message, code } = isRecord(answer) ? answer : {};
  return new ApiError(refusalText(answer) ?? String(error || message || `HTTP ${status}`), {
    status,
    body: answer,
    code: typeof code === 'string' && code ? code : undefined,
  });
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The body with its header; plain text when compressing brings nothing or fails. */
async function compressed(text: string, headers: Headers): Promise<string | ArrayBuffer> {
  const wanted = globalThis.ZARLEN_COMPRESS_UPLOADS === true && text.length >= MIN_COMPRESS_BYTES;
  if (!wanted || typeof CompressionStream === 'undefined') return text;
  try {
    const stream = new Blob([text]).stream().pipeThrough(new CompressionStream('gzip'));
    const bytes = await new Response(stream).arrayBuffer();
    if (bytes.byteLength >= text.length) return text;
    headers.set('Content-Encoding', 'gzip');
    return bytes;
  } catch {
    return text;
  }
}
