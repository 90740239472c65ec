import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError, definiteRefusal } from '../../shared/api-error.ts';
import { isTaken } from '../../shared/expected-owner.ts';

/** An answer that arrived, whatever its status. */
export interface Answered {
  readonly answer: Response;
  /** The parsed JSON; an empty record when the answer isn't JSON. */
  readonly data: unknown;
  readonly isJson: boolean;
}

export interface AttemptHooks {
  /** A read found no server, though a later attempt may find it. */
  onUnavailable(): void;
  /** `inFlight` counts the attempts of the whole page. */
  onAttempt(index: number, inFlight: number): void;
}

/** From the sending to the end of the answer. */
const REQUEST_TIMEOUT_MS = 12_000;
const READ_RETRY_DELAYS_MS = [250, 750];
/** After so long without a word the line may be dead, and a browser goes on waiting on it. */
const SILENT_MS = 3_000;
/** On a slow line, what is longer would only be in its own way. */
const SHORT_BODY = 32 * 1024;
const TRY_AGAIN_ON: ReadonlySet<number> = new Set([502, 503, 504]);

export const isRead = (method = 'GET'): boolean => method === 'GET' || method === 'HEAD';

/** The worker answers so in place of a server that it can't reach. */
export const isOfflineAnswer = ({ status }: Response, data: unknown): data is { error?: unknown } =>
  status === 503 && isRecord(data) && data.code === 'SERVER_UNREACHABLE' && data.offline === true;

/**
 * Sends requests: a read up to three times, a write once. On a line that fell silent both go again by themselves, if the server knows
 * a repeat of the write by its key. When no answer comes, it says why in words for the person.
 */
export function createAttempts({ network, timers }: Pick<Platform, 'network' | 'timers'>) {
  let inFlight = 0;

  /** Fails as the caller's signal does, or with the `ApiError` that tells why there is no answer. */
  async function fetchWithPolicy(url: string, request: RequestInit, hooks: AttemptHooks): Promise<Answered> {
    const signal = request.signal ?? undefined;
    const reads = isRead(request.method);
    const pauses = reads ? READ_RETRY_DELAYS_MS : [];
    for (let index = 0; ; index += 1) {
      if (signal?.aborted) throw cancelled();
      const pause = pauses[index];
      try {
        const answered = await attempt(url, request, index, hooks);
        if (reads && isOfflineAnswer(answered.answer, answered.data)) hooks.onUnavailable();
        if (pause === undefined || !TRY_AGAIN_ON.has(answered.answer.status)) return checked(answered);
      } catch (error) {
        if (signal?.aborted || error instanceof ApiError) throw error;
        if (reads) hooks.onUnavailable();
        if (pause === undefined) throw connectionError(error);
      }
      // A cancel ends the pause at once, and is told above.
      await timers.wait(pause, signal).catch(() => {});
    }
  }

  async function attempt(url: string, request: RequestInit, index: number, hooks: AttemptHooks): Promise<Answered> {
    const { signal } = request;
    const ending = new AbortController();
    const cancel = () => ending.abort(signal?.reason);
    signal?.addEventListener('abort', cancel, { once: true });
    const stop = timers.after(REQUEST_TIMEOUT_MS, () => ending.abort(new DOMException('No answer', 'TimeoutError')));
    inFlight += 1;
    hooks.onAttempt(index, inFlight);
    try {
      return await firstAnswer(url, { ...request, signal: ending.signal });
    } catch (error) {
      throw ending.signal.aborted ? ending.signal.reason : error;
    } finally {
      inFlight -= 1;
      stop();
      // Of several sendings, the others are no longer waited for.
      ending.abort();
      signal?.removeEventListener('abort', cancel);
    }
  }

  /** The first sending goes on meanwhile: the line may only be slow. */
  async function firstAnswer(url: string, request: RequestInit): Promise<Answered> {
    const reads = isRead(request.method);
    let begins = false;
    const send = async () => {
      const answer = await network.fetch(url, request);
      begins = true;
      return read(answer);
    };
    const goesOn = () => {
      begins = false;
      return new Promise<never>(() => {});
    };
    const sent = [send()];
    if (!reads && !mayComeTwice(url, request)) return Promise.race(sent);
    for (;;) {
      const silence = timers.wait(SILENT_MS, request.signal ?? undefined);
      const answered = await Promise.race([
        ...sent,
        silence.then(() => begins || globalThis.networkManager?.dropDead()),
      ]);
      if (typeof answered === 'object') return answered;
      // A long report would only keep the server busy twice.
      if (begins || (reads && !answered)) return Promise.race(sent);
      sent.push(send().then((again) => (reads || settles(again) ? again : goesOn())));
    }
  }

  function connectionError(cause: unknown): ApiError {
    if (cause instanceof DOMException && cause.name === 'TimeoutError') {
      return new ApiError(
        'The server took too long to respond. Your saved offline work is unchanged; retry when the connection is stable.',
        { status: 0, code: 'API_TIMEOUT', cause },
      );
    }
    if (!network.online()) {
      return new ApiError('You are offline. What you enter is kept here and uploads once you are connected.', {
        status: 0,
        code: 'DEVICE_OFFLINE',
        cause,
      });
    }
    return new ApiError(SILENT_SERVER, { status: 0, code: 'API_UNREACHABLE', cause });
  }

  return fetchWithPolicy;
}

export const SILENT_SERVER = 'You are online, but Zarlen’s server doesn’t answer. Try again in a moment.';

export const cancelled = () => new DOMException('Cancelled', 'AbortError');

/** Questions that are asked on the way to a posting. They post nothing themselves. */
const QUESTION = /\/(?:submission-status|ai-entry\/commands\/reviews(?:\/[^/]+\/confirm)?)$/;

const mayComeTwice = (url: string, { headers, body }: RequestInit): boolean =>
  (QUESTION.test(url) || new Headers(headers).has('Idempotency-Key')) && String(body ?? '').length <= SHORT_BODY;

/** Whether the answer to a repeat tells what became of the write: the first sending may be in work, or done before the session ended. */
function settles({ answer: { status }, data }: Answered): boolean {
  const { code } = Object(data) as { code?: unknown };
  return status < 400 || (status !== 401 && !isTaken(code) && definiteRefusal({ status, code }));
}

/** An answer that breaks off is no answer; only a whole one can be malformed. */
async function read(answer: Response): Promise<Answered> {
  const isJson = answer.headers.get('content-type')?.includes('application/json') ?? false;
  if (!isJson) {
    answer.body?.cancel().catch(() => {});
    return { answer, data: {}, isJson };
  }
  const text = await answer.text();
  try {
    return { answer, data: JSON.parse(text), isJson };
  } catch (cause) {
    return { answer, data: new Unreadable(cause), isJson };
  }
}

/** Stands in the place of JSON that can't be parsed until it is clear that no other attempt follows. */
class Unreadable {
  readonly cause: unknown;
  constructor(cause: unknown) {
    this.cause = cause;
  }
}

function checked(answered: Answered): Answered {
  const { answer, data } = answered;
  if (!(data instanceof Unreadable)) return answered;
  throw new ApiError('The server’s answer can’t be read. Try again.', {
    status: answer.status,
    code: 'API_PROTOCOL_ERROR',
    cause: data.cause,
  });
}
