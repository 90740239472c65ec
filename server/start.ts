import type { Worker } from 'node:worker_threads';
import fastify from 'fastify';
import { readFamilies } from './families.ts';
import { lookDaily } from './http/daily.ts';
import { openLaterSteps } from './http/later-steps.ts';
import { HTTP_TERMS, listenAt } from './http/listen.ts';
import { phoneAccess } from './http/origin.ts';
import { registerRoutes } from './http/register-routes.ts';
import type { Family } from './http/route.ts';
import { registerSupport } from './http/site-facts.ts';
import { registerVisits } from './http/site-visits.ts';
import { registerStatic } from './http/static.ts';
import { type Post, startWebhookPost, type WebhookPost } from './integrations/deliver-webhooks.ts';
import { type CopyTerms, keepCopies } from './ledger/sync/keep-copies.ts';
import { createBusinesses } from './store/businesses.ts';
import { openDataFolder } from './store/data-folder.ts';
import type { Migration } from './store/migrations.ts';
import type { PASSWORD_COST } from './store/passwords.ts';
import { createPeople } from './store/people.ts';
import type { Renewal } from './store/up-to-date.ts';

export interface ServerOptions {
  /** Holds people, sessions and every business's book. */
  dataDir: string;
  /**
   * Its name, if it works in the folder beside others. Who starts them holds the folder (`openDataFolder`), and clears up after each
   * that has ended (`clearAfter`).
   */
  clerk?: string;
  /** The built pages; without it the server answers `/api` alone. */
  webRoot?: string;
  /** 0 takes a free one. */
  port?: number;
  now?: () => number;
  /** Origins of the phone application's pages, which call from outside with a token of their own. */
  phoneOrigins?: readonly string[];
  /** Routes beside those in the folder, for tests. */
  families?: readonly Family[];
  /** Starts a thread that brings a large book up to date. Without it that is done in this one. */
  renewingThread?: (renewal: Renewal) => Worker;
  /** When a business gets a new copy for its devices, and the thread that makes it. */
  copies?: CopyTerms;
  /** Sends messages to other software, in place of the network. */
  postWebhook?: Post;
  /** Cheaper hashes, for tests. */
  passwordCost?: typeof PASSWORD_COST;
}

export interface RunningServer {
  url: string;
  close(): Promise<void>;
}

const DAY_MS = 86_400_000;

/**
 * Starts the book server. What a person can mend fails with a `StartError`: its message is one plain sentence, its code
 * says which.
 */
export async function startServer(options: ServerOptions): Promise<RunningServer> {
  const { dataDir, clerk, webRoot, port = 0, now = Date.now, phoneOrigins = [], passwordCost } = options;
  const families = [...(await readFamilies()), ...(options.families ?? [])];
  const folder = openDataFolder(dataDir, clerk !== undefined);
  const businesses = createBusinesses(folder.businesses, migrationsOf(families), now, {
    server: clerk,
    renewApart: options.renewingThread,
  });
  const app = fastify({
    ...HTTP_TERMS,
    // A line that a clerk closes could be the one on which a sale is just coming.
    ...(clerk !== undefined && { keepAliveTimeout: DAY_MS }),
  });
  const routes = families.flatMap((family) => family.default);
  const beginDay = lookDaily(families.flatMap(({ daily = [] }) => daily));
  const later = openLaterSteps(businesses.works, now);
  const copies = keepCopies(businesses, now, options.copies ?? {});
  let webhookPost: WebhookPost | undefined;
  const end = async () => {
    webhookPost?.close();
    later.close();
    await app.close();
    // It waits for the statement that is in hand.
    await copies.close();
    businesses.close();
    folder.close();
  };
  let ended: Promise<void> | undefined;
  const close = () => {
    ended ??= end();
    return ended;
  };
  try {
    const people = createPeople(folder.people, folder.secrets, passwordCost);
    app.addHook('onRequest', async (request, answer) => {
      answer.headers(phoneAccess(request.headers, phoneOrigins));
    });
    webhookPost = startWebhookPost({ people, businesses, now }, options.postWebhook);
    registerRoutes(app, routes, {
      ...{ people, businesses, now, phoneOrigins, beginDay, copies, later },
      hasDoor: clerk !== undefined,
    });
    app.get('/healthz', async () => ({ status: 'ok' }));
    registerSupport(app, {});
    if (webRoot) registerVisits(app, { file: folder.people, hasPage: registerStatic(app, webRoot, {}), now });
    return { url: await listenAt(app, port), close };
  } catch (error) {
    await close();
    throw error;
  }
}

export const migrationsOf = (families: readonly Family[]): Migration[] =>
  families.flatMap(({ migrations = [] }) => migrations);
