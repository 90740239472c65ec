import type { Network } from '../../public/platform/platform.ts';

export interface FakeRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: Headers;
  /** The parsed JSON, the text where it isn't JSON, undefined without a body. */
  body: unknown;
}

/** A whole `Response`, or the status and JSON body of one. */
export type FakeAnswer = Response | { status?: number; body?: unknown };
type Answering = FakeAnswer | ((request: FakeRequest) => FakeAnswer | Promise<FakeAnswer>);

export interface FakeNetwork extends Network {
  /**
   * Sets what a route such as `GET /api/settings` answers. Of several answers each serves one request and the last all
   * that follow. A function may take its time, or fail as a lost answer does: `throw connectionLost()`.
   */
  answer(route: string, ...answers: Answering[]): void;
  /** What has reached the server, in order. */
  readonly requests: readonly FakeRequest[];
  /** Fails what is on its way and all that follows, until `restore`. */
  cut(): void;
  restore(): void;
}

export const connectionLost = () => new TypeError('Failed to fetch');

export function fakeNetwork(): { seenFrom(window: EventTarget): FakeNetwork } {
  const routes = new Map<string, Answering[]>();
  const requests: FakeRequest[] = [];
  const windows: EventTarget[] = [];
  let connection = new AbortController();

  async function serve(request: FakeRequest): Promise<Response> {
    requests.push(request);
    const route = `${request.method} ${request.path}`;
    const answers = routes.get(route) ?? [];
    const next = answers.length > 1 ? answers.shift() : answers[0];
    const answer = typeof next === 'function' ? await next(request) : next;
    if (answer instanceof Response) return answer.clone();
    if (!answer) {
      return Response.json({ error: `The test has no answer for ${route}`, code: 'ROUTE_NOT_FOUND' }, { status: 404 });
    }
    const { status = 200, body } = answer;
    return body === undefined ? new Response(null, { status }) : Response.json(body, { status });
  }

  const tell = (name: 'online' | 'offline') => {
    for (const window of windows) window.dispatchEvent(new Event(name));
  };

  const network: FakeNetwork = {
    online: () => !connection.signal.aborted,
    async fetch(input, init) {
      const request = input instanceof Request ? new Request(input, init) : new Request(new URL(input, ORIGIN), init);
      const ended = AbortSignal.any([connection.signal, request.signal]);
      ended.throwIfAborted();
      return Promise.race([aborted(ended), read(request).then(serve)]);
    },
    answer: (route, ...answers) => void routes.set(route, answers),
    requests,
    cut() {
      connection.abort(connectionLost());
      tell('offline');
    },
    restore() {
      connection = new AbortController();
      tell('online');
    },
  };
  return {
    seenFrom(window) {
      windows.push(window);
      return network;
    },
  };
}

const ORIGIN = 'http://localhost';

function aborted(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
}

async function read(request: Request): Promise<FakeRequest> {
  const { pathname, searchParams } = new URL(request.url);
  const text = await request.text();
  return { method: request.method, path: pathname, query: searchParams, headers: request.headers, body: parsed(text) };
}

function parsed(text: string): unknown {
  try {
    return text === '' ? undefined : JSON.parse(text);
  } catch {
    return text;
  }
}
