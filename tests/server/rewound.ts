import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import fastify, { type InjectOptions } from 'fastify';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { readFamilies } from '../../server/families.ts';
import { lookDaily } from '../../server/http/daily.ts';
import { registerRoutes } from '../../server/http/register-routes.ts';
import { migrationsOf } from '../../server/start.ts';
import { createBusinesses } from '../../server/store/businesses.ts';
import { openDataFolder } from '../../server/store/data-folder.ts';
import { createPeople } from '../../server/store/people.ts';
import { type Answer, type Caller, RefusedCall } from './harness.ts';

/** A business whose owner can live through many histories, each from the same beginning. */
export interface RewoundShop {
  readonly owner: Caller;
  /** The clock of the server. */
  setDay(day: string): void;
  /** Lives through something, and leaves no trace of it in the books. */
  rewound<T>(history: () => Promise<T>): Promise<T>;
  /** Several calls of a history: where one is refused, none has happened. */
  together<T>(calls: () => Promise<T>): Promise<T>;
  close(): void;
}

/**
 * The routes of the real server without its network and disk: each call passes the same checks, and the book is put back
 * instead of made anew. So a history takes a tenth of the time.
 */
export async function openRewoundShop(details: object): Promise<RewoundShop> {
  const dataDir = mkdtempSync(join(tmpdir(), 'zarlen-'));
  const families = await readFamilies();
  const routes = families.flatMap((family) => family.default);
  const folder = openDataFolder(dataDir);
  const begun = new Date('2026-01-01T07:00:00Z');
  let moment = begun.getTime();
  const now = () => moment;
  const files = createBusinesses(folder.businesses, migrationsOf(families), now);
  let book: SqliteLike | undefined;
  const businesses: typeof files = {
    ...files,
    openBusiness(id) {
      const tenant = files.openBusiness(id);
      return book ? { ...tenant, book } : tenant;
    },
  };
  const people = createPeople(folder.people, folder.secrets, { log2: 8, parallel: 1 });
  // Who is signed in stays so, wherever the clock stands.
  const sessions = { ...people.sessions, find: (token: string) => people.sessions.find(token, begun) };
  const app = fastify();
  registerRoutes(app, routes, {
    people: { ...people, sessions },
    businesses,
    now,
    phoneOrigins: [],
    beginDay: lookDaily(families.flatMap(({ daily = [] }) => daily)),
    copies: { renew() {}, close: async () => {} },
    hasDoor: false,
    later: { isWaitedFor: () => false, goOn() {}, close() {} },
  });

  let cookie = '';
  const ask =
    (method: NonNullable<InjectOptions['method']>) =>
    async (path: string, payload?: object): Promise<Answer> => {
      // Nobody enters two things at once.
      moment += 1000;
      const answer = await app.inject({ method, url: `/api${path}`, headers: { cookie }, ...(payload && { payload }) });
      const body = answer.json();
      if (answer.statusCode >= 400) throw new RefusedCall(answer.statusCode, body);
      cookie = String(answer.headers['set-cookie'] ?? cookie).split(';')[0] ?? '';
      return body;
    };
  const post = ask('POST');
  await post('/auth/signup', { email: 'owner@shop.example', password: 'a long password for the test', ...details });
  const { tenant_id } = await ask('GET')('/auth/me');

  return {
    owner: { get: ask('GET'), post, put: ask('PUT'), patch: ask('PATCH'), delete: ask('DELETE') },
    setDay(day) {
      if (!new Date(moment).toISOString().startsWith(day)) moment = Date.parse(`${day}T07:00:00Z`);
    },
    async rewound(history) {
      const { book: file } = files.openBusiness(tenant_id);
      file.run('BEGIN');
      book = withSavepoints(file);
      try {
        return await history();
      } finally {
        book = undefined;
        file.run('ROLLBACK');
      }
    },
    async together(calls) {
      book?.run('SAVEPOINT together');
      try {
        return await calls();
      } catch (error) {
        book?.run('ROLLBACK TO together');
        throw error;
      } finally {
        book?.run('RELEASE together');
      }
    },
    close() {
      files.close();
      folder.close();
      rmSync(dataDir, { recursive: true });
    },
  };
}

/** Within an open transaction each further one is a savepoint. */
function withSavepoints(file: SqliteLike): SqliteLike {
  let depth = 0;
  return {
    ...file,
    transaction(body) {
      depth += 1;
      const point = `history${depth}`;
      file.run(`SAVEPOINT ${point}`);
      try {
        return body();
      } catch (error) {
        file.run(`ROLLBACK TO ${point}`);
        throw error;
      } finally {
        file.run(`RELEASE ${point}`);
        depth -= 1;
      }
    },
  };
}
