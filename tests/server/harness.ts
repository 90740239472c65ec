import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base } from 'vitest';
import { record, text } from '../../server/http/read.ts';
import { defineRoutes, post } from '../../server/http/route.ts';
import { type RunningServer, type ServerOptions, startServer } from '../../server/start.ts';

/**
 * A test against the real book server, in a folder of its own:
 *
 * ```ts
 * test('a cashier sells', async ({ server }) => {
 *   const owner = await server.signUp();
 *   const cashier = await server.hire(owner, 'cashier');
 *   const sale = await cashier.post('/sales', { … });
 *   await expect(cashier.post('/sales', {})).rejects.toMatchObject({ status: 422, code: 'INVALID_FIELD' });
 *   server.pass({ days: 1 });
 * });
 * ```
 */
export const test = base.extend('server', async ({ onTestFinished }) => {
  const server = await startTestServer();
  // A clean-up of the fixture has no limit, and one that fails once fails each further try of the test, too.
  onTestFinished(server.close);
  return server;
});

export interface TestServer {
  readonly url: string;
  readonly dataDir: string;
  /** The file of the business in which this person works. */
  bookOf(person: Client): Promise<string>;
  /** A new business; the client is signed in as its owner. */
  signUp(details?: Record<string, unknown>): Promise<Client>;
  /** Somebody new who works in this business with that role, and is signed in there. A second shop is their own. */
  hire(employer: Client, role: string): Promise<Client>;
  /** Somebody whom the data folder knows. */
  signIn(account: Pick<Client, 'email' | 'password'>): Promise<Client>;
  /** Somebody who isn't signed in. With a platform, the phone application. */
  visitor(platform?: string): Client;
  /** Moves the server's clock on. */
  pass(time: { days?: number; hours?: number; minutes?: number; seconds?: number }): void;
  now(): Date;
  /** Stops the server and starts it again on the same folder and port. */
  restart(whileStopped?: () => Promise<void>): Promise<void>;
  close(): Promise<void>;
}

/** Paths are written as the screens write them, without `/api`. What isn't a success is thrown as a `RefusedCall`. */
export interface Client {
  readonly email: string;
  readonly password: string;
  get(path: string, headers?: Headers): Promise<Answer>;
  post(path: string, body?: unknown, headers?: Headers): Promise<Answer>;
  put(path: string, body?: unknown, headers?: Headers): Promise<Answer>;
  patch(path: string, body?: unknown, headers?: Headers): Promise<Answer>;
  delete(path: string, body?: unknown, headers?: Headers): Promise<Answer>;
  /** The answer as it came, whatever it is. */
  send(method: string, path: string, body?: unknown, headers?: Headers): Promise<Response>;
}

/** Whoever only reads and writes. */
export type Caller = Pick<Client, 'get' | 'post' | 'put' | 'patch' | 'delete'>;

// biome-ignore lint/suspicious/noExplicitAny: a test looks into answers of every shape
export type Answer = any;
type Headers = Record<string, string>;

export class RefusedCall extends Error {
  readonly status: number;
  readonly code: string;
  readonly body: Answer;

  constructor(status: number, body: Answer) {
    super(body.error);
    this.status = status;
    this.code = body.code;
    this.body = body;
  }
}

export interface TestTerms extends Partial<ServerOptions> {
  /** Starts another server than the one that shares this process. */
  serve?: typeof startServer;
}

let people = 0;

/** Puts people into a business at once, whatever the screens ask for before. */
const staff = {
  default: defineRoutes(
    post(
      '/test/staff',
      { who: 'session', ownWrites: true, body: record({ email: text(254), role: text(20) }) },
      ({ people, tenant, body }) => people.join(people.find(body)?.id ?? '', tenant.id, body.role),
    ),
  ),
};

/** For tests that share one server: start it in `beforeAll`, close it in `afterAll`. A data folder that is given stays. */
export async function startTestServer({
  families = [],
  serve = startServer,
  ...options
}: TestTerms = {}): Promise<TestServer> {
  const dataDir = options.dataDir ?? (await mkdtemp(join(tmpdir(), 'zarlen-')));
  let moment = Date.parse('2026-03-10T07:00:00Z');
  const start = (port: number) =>
    serve({
      port,
      now: () => moment,
      passwordCost: { log2: 8, parallel: 1 },
      // Without a thread of their own they would hold up the server: only for tests that are about them.
      copies: { after: Infinity },
      families: [staff, ...families],
      ...options,
      dataDir,
    });
  let running: RunningServer = await start(0);

  const server: TestServer = {
    dataDir,
    url: running.url,
    bookOf: async (person) => join(dataDir, 'businesses', `${(await person.get('/auth/me')).tenant_id}.sqlite`),
    async signUp(details = {}) {
      people += 1;
      const account = { email: `owner${people}@shop.example`, password: 'a long password for the test' };
      const client = clientOf(running.url, undefined, account);
      await client.post('/auth/signup', { ...account, shop_name: 'Corner shop', ...details });
      return client;
    },
    async hire(employer, role) {
      const worker = await server.signUp({ shop_name: 'Own shop' });
      await employer.post('/test/staff', { email: worker.email, role });
      await worker.post('/auth/switch-shop', await employer.get('/auth/me'));
      return worker;
    },
    async signIn(account) {
      const client = clientOf(running.url, undefined, account);
      await client.post('/auth/login', account);
      return client;
    },
    visitor: (platform) => clientOf(running.url, platform),
    pass({ days = 0, hours = 0, minutes = 0, seconds = 0 }) {
      moment += (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1000;
    },
    now: () => new Date(moment),
    async restart(whileStopped = async () => {}) {
      await running.close();
      await whileStopped();
      running = await start(Number(new URL(running.url).port));
    },
    async close() {
      await running.close();
      if (!options.dataDir) await rm(dataDir, { recursive: true });
    },
  };
  return server;
}

/** `url` may give another server for each request. */
export function clientOf(
  url: string | (() => string),
  platform?: string,
  account = { email: '', password: '' },
): Client {
  let cookie: string | undefined;
  let bearer: string | undefined;

  async function send(method: string, path: string, body?: unknown, headers: Headers = {}) {
    const response = await fetch(`${typeof url === 'string' ? url : url()}/api${path}`, {
      method,
      headers: {
        'content-type': 'application/json',
        ...(cookie && { cookie }),
        ...(platform && { 'x-client-platform': platform }),
        ...(bearer && { authorization: `Bearer ${bearer}` }),
        ...headers,
      },
      ...(body !== undefined && { body: isReady(body) ? body : JSON.stringify(body) }),
    });
    cookie = response.headers.get('set-cookie')?.split(';')[0] ?? cookie;
    return response;
  }

  const ask =
    (method: string) =>
    async (path: string, body?: unknown, headers?: Headers): Promise<Answer> => {
      const response = await send(method, path, body, headers);
      const answer = await response.json();
      if (!response.ok) throw new RefusedCall(response.status, answer);
      if (platform) bearer = answer.token ?? bearer;
      return answer;
    };

  return {
    ...account,
    send,
    get: (path, headers) => ask('GET')(path, undefined, headers),
    post: ask('POST'),
    put: ask('PUT'),
    patch: ask('PATCH'),
    delete: ask('DELETE'),
  };
}

const isReady = (body: unknown): body is string | Uint8Array<ArrayBuffer> =>
  typeof body === 'string' || body instanceof Uint8Array;
