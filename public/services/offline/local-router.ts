/*
 * Answers method-and-path calls inside the page from a table of registered handlers. A call first
 * passes two gates: POSTs of financial documents are kept from the handlers, and an unready
 * database stops the rest except its health path. The first matching route then runs against a
 * recorder that holds what the handler answers. `dispatchSync` returns that answer, or a deferred
 * one when the handler gives back a promise; `dispatch` waits for the promise and alone can post
 * financial documents, through the device book. Failures of handlers and of posting come back as
 * answers with a status, not as exceptions.
 */
import type { LocalRouter, RouterAnswer } from '../../shared/local-router.ts';
import { publish } from '../../shared/publish.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { createStored } from '../api/device-save.ts';
import { getV6OfflineCreate, OFFLINE_IDENTITY_BLOCKED } from '../document-identity.ts';

/** Answers requests inside the page. Financial documents never reach its handlers: they have one writer. */
export interface Router extends LocalRouter, Record<Method, (path: string, handler: Handler) => void> {
  readonly routes: readonly Route[];
  /** Runs a handler to its end, so that its writes can share a transaction with the caller's. */
  dispatchSync(
    method: string,
    path: string,
    body?: unknown,
    query?: Record<string, string>,
  ): RouterAnswer | DeferredAnswer | undefined;
}

const METHODS = ['get', 'post', 'put', 'patch', 'delete'] as const;
type Method = (typeof METHODS)[number];

/** What it gives back counts only when it is a promise; the answer goes through `response`. */
export type Handler = (request: RouteRequest, response: RouteResponse) => unknown;

export interface RouteRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  /** The values of the `:names` of the path. */
  params: Record<string, string>;
  body: unknown;
  headers: Record<string, string>;
}

export interface RouteResponse {
  status(code: number): RouteResponse;
  setHeader(name: string, value: string): RouteResponse;
  json(value: unknown): void;
  send(text: string): void;
}

/**
 * `keys[0]` names the first capture group of `re`, `keys[1]` the second, so both must come from
 * the same path.
 */
interface Route {
  m: Method;
  re: RegExp;
  keys: readonly string[];
  fn: Handler;
}

/** Marks the answer of a handler that ends later. */
export const ASYNC_ROUTE: unique symbol = Symbol('async-route');

/**
 * The answer is read through a function because a handler may record it only after its first
 * await; read it when `promise` has settled.
 */
export interface DeferredAnswer {
  __async: typeof ASYNC_ROUTE;
  promise: PromiseLike<unknown>;
  /** What the handler has answered so far. */
  resultRef(): RouterAnswer | undefined;
}

declare global {
  var ZarlenRouter: Router | undefined;
}

/**
 * Each pattern covers the whole path, with or without `/api` and a final slash:
 * `/api/bills/42/payment/` matches, `/bills/42` doesn't.
 */
const FINANCIAL_CREATES = [
  '/sales',
  '/purchases',
  '/expenses',
  '/journal',
  '/sales/:id/pay',
  '/pos/checkout',
  '/invoices',
  '/bills',
  '/returns',
  '/purchase-returns',
  '/stock-adjustments',
  '/invoices/:id/payment',
  '/bills/:id/payment',
].map((path) => new RegExp(`^(?:/api)?${path.replace(':id', '[^/]+')}/?$`));

/**
 * Exempt from the check of the book, so the state of a book that isn't ready can still be asked
 * for.
 */
const HEALTH = '/api/db/health';

export function createLocalRouter(): Router {
  const routes: Route[] = [];

  const register =
    (m: Method) =>
    (path: string, fn: Handler): void => {
      const keys: string[] = [];
      // `/items/:id/lines/:line` gives the keys `id` and `line` and the pattern
      // `^/items/([^/]+)/lines/([^/]+)$`. A value never spans a slash.
      const pattern = path.replace(/:(\w+)/g, (_, name: string) => {
        keys.push(name);
        return '([^/]+)';
      });
      // The lookup takes the first match, so a fixed path must be registered before a `:name` path
      // that also fits it.
      routes.push({ m, re: new RegExp(`^${pattern}$`), keys, fn });
    };

  function dispatchSync(
    method: string,
    path: string,
    body?: unknown,
    query: Record<string, string> = {},
  ): RouterAnswer | DeferredAnswer | undefined {
    // This stands before the lookup, so a handler registered for such a path isn't run. Both
    // refusals are a 503 with the same code; only the sentence tells whether an authority exists.
    if (isFinancialCreate(method, path)) {
      return getV6OfflineCreate()
        ? refused('The device book saves this document later than this call ends. Use dispatch.')
        : noAuthority();
    }
    const ailing = path === HEALTH ? undefined : bookTrouble();
    if (ailing) return ailing;

    const route = routes.find(({ m, re }) => m === method.toLowerCase() && re.test(path));
    if (!route) return { status: 404, json: { error: `No local route: ${method} ${path}` } };
    const { response, answer } = recorder();
    try {
      const values = route.re.exec(path)?.slice(1) ?? [];
      // Decoding after the match keeps an encoded slash inside its value: `a%2Fb` arrives as
      // `a/b`. A malformed escape throws and is answered with 500.
      const params = Object.fromEntries(route.keys.map((key, at) => [key, decodeURIComponent(values[at] ?? '')]));
      const promise = route.fn({ method, path, query, params, body, headers: {} }, response);
      return isPromise(promise) ? { __async: ASYNC_ROUTE, promise, resultRef: answer } : answer();
    } catch (error) {
      return failed(error);
    }
  }

  async function dispatch(
    method: string,
    path: string,
    body: unknown,
    query: Record<string, string>,
  ): Promise<RouterAnswer> {
    if (isFinancialCreate(method, path)) return create(path, body);
    const answer = dispatchSync(method, path, body, query);
    // A handler that ended without answering gives an empty answer here, but undefined from
    // `dispatchSync`.
    if (!answer || !('__async' in answer)) return answer ?? {};
    try {
      await answer.promise;
      return answer.resultRef() ?? {};
    } catch (error) {
      return failed(error);
    }
  }

  return {
    routes,
    ...(Object.fromEntries(METHODS.map((method) => [method, register(method)])) as Record<
      Method,
      ReturnType<typeof register>
    >),
    hasRoutes: () => routes.length > 0,
    dispatchSync,
    dispatch,
  };
}

/** Not frozen: the phone puts a `dispatch` of its own around this one. */
export const installLocalRouter = () => publish('ZarlenRouter', createLocalRouter(), { freeze: false });

/**
 * The query is cut off first, so `/api/sales?draft=1` is still recognised. Other methods on these
 * paths go to the ordinary routes.
 */
const isFinancialCreate = (method: string, path: string) =>
  method.toUpperCase() === 'POST' && FINANCIAL_CREATES.some((pattern) => pattern.test(path.replace(/\?.*$/s, '')));

/** Posts into the device book, and answers when the document is stored. */
async function create(path: string, body: unknown): Promise<RouterAnswer> {
  // Runs before the authority is asked for, so one that it registers serves this same request.
  globalThis.__registerZarlenV6Offline?.();
  const post = getV6OfflineCreate();
  if (!post) return noAuthority();
  try {
    return { status: 200, json: await createStored(post, path, body) };
  } catch (error) {
    const { status, code, message } = (error instanceof Error ? error : {}) as Partial<
      Record<'status' | 'code' | 'message', unknown>
    >;
    // A refusal with status 409 and code `PERIOD_CLOSED` keeps both. An error without a usable
    // status becomes 503, and one without a code gets the blocked-identity code.
    return {
      status: Number(status) || 503,
      json: { error: message || 'v6 offline create failed', code: code || OFFLINE_IDENTITY_BLOCKED },
    };
  }
}

const refused = (error: string): RouterAnswer => ({ status: 503, json: { error, code: OFFLINE_IDENTITY_BLOCKED } });

const noAuthority = () =>
  refused(
    'Cannot save this document offline: the older device book numbers its records in a way that the server cannot take over. The document id is kept. Open the device book, or connect and save again.',
  );

/**
 * Only a health report that says it isn't ok stops a request. No database object, or a check that
 * throws, lets it through to its handler.
 */
function bookTrouble(): RouterAnswer | undefined {
  try {
    const health = globalThis.ZarlenDB?.healthCheck();
    if (!health || health.ok) return undefined;
    const { reason, ...rest } = health;
    const missing = 'missing' in rest ? rest.missing : undefined;
    return { status: 503, json: { error: `Database not ready: ${reason}`, missing } };
  } catch {
    return undefined;
  }
}

/**
 * The status is copied when the body is recorded: `status(404)` before `json` gives 404, after it
 * the answer stays 200. A second body replaces the first, and headers go only with `send`.
 */
function recorder(): { response: RouteResponse; answer(): RouterAnswer | undefined } {
  let status = 200;
  let recorded: RouterAnswer | undefined;
  const headers: Record<string, string> = {};
  const response: RouteResponse = {
    status(code) {
      status = code;
      return response;
    },
    setHeader(name, value) {
      headers[name] = value;
      return response;
    },
    json(value) {
      recorded = { status, json: value };
    },
    send(raw) {
      recorded = { status, raw, headers };
    },
  };
  return { response, answer: () => recorded };
}

const isPromise = (value: unknown): value is PromiseLike<unknown> =>
  value instanceof Object && 'then' in value && typeof value.then === 'function';

const failed = (error: unknown): RouterAnswer => ({
  status: 500,
  json: { error: reasonOf(error, 'Route handler error') },
});
