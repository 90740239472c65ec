import { onTestFinished, vi } from 'vitest';
import { LocalDatabase } from '../../../packages/database/local-database.ts';
import { syncAppliers } from '../../../packages/sync/appliers/sync-appliers.ts';
import { LocalDatabaseAdapter } from '../../../public/local/local-database-adapter.ts';
import { SyncPullManager } from '../../../public/local/sync/pull-manager.ts';
import { SyncPushManager } from '../../../public/local/sync/push-manager.ts';
import { SyncIntegration } from '../../../public/local/sync/sync-integration.ts';
import type { Platform } from '../../../public/platform/platform.ts';
import { timersFrom } from '../../../public/platform/timers.ts';
import { createUploader } from '../../../public/services/session/uploader.ts';
import { createTenantSession } from '../../../public/services/tenant-session.ts';
import { openSql } from '../../database/book.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import type { Client } from '../../server/harness.ts';

/** What happens to a request on its way; `deliver` brings it to the server. */
export type Way = (path: string, body: string, deliver: () => Promise<Response>) => Promise<Response>;

export type Device = Awaited<ReturnType<typeof openDevice>>;

/** A page of its own against the real server: the owner is signed in, the book is open and can sync. */
export async function openDevice(owner: Client, deviceId: string) {
  const device = { way: ((_path, _body, deliver) => deliver()) as Way };
  const platform = impatient(owner, (...request) => device.way(...request));
  const page = {
    ZarlenTenantSession: createTenantSession(platform),
    ZarlenUploader: createUploader(platform, async () => {}),
  };
  /** One page at a time has the names that its units look each other up by. */
  const onPage = async <T>(work: () => Promise<T>): Promise<T> => {
    vi.unstubAllGlobals();
    for (const [name, unit] of Object.entries(page)) vi.stubGlobal(name, unit);
    return work();
  };

  const identity = await onPage(async () => {
    await page.ZarlenUploader.restoreFromServer();
    const context = page.ZarlenTenantSession.context();
    if (!context) throw new Error('The owner could not sign in on the device');
    return context;
  });
  const { tenantId, userId, currency } = identity;
  const book = new LocalDatabase(openSql(), { tenantId, userId, deviceId, functionalCurrency: currency });
  book.migrate();
  const adapter = new LocalDatabaseAdapter(book, platform);
  Object.assign(page, { __ZARLEN_V6_LOCAL__: book, ZarlenDB: { db: adapter } });

  const sync = await onPage(async () => {
    const pull = new SyncPullManager(platform, adapter, syncAppliers);
    const made = new SyncIntegration(platform, adapter, pull, new SyncPushManager(platform, book));
    made.initialize();
    return made;
  });
  onTestFinished(() => sync.destroy());
  return Object.assign(device, { book, db: book.db, sync: () => onPage(() => sync.triggerManualSync()) });
}

/** Waits as long as the machine takes; what ends silent requests after a minute stays out of the way. */
function impatient(client: Client, travel: Way): Platform {
  const platform = fakePlatform();
  const timers = timersFrom((ms, work) => {
    if (ms >= 60_000) return () => {};
    const timer = setImmediate(work);
    return () => clearImmediate(timer);
  });
  const fetch: typeof globalThis.fetch = async (path, { method = 'GET', headers, body } = {}) => {
    const deliver = () => {
      const given = Object.fromEntries(new Headers(headers));
      return client.send(method, String(path).replace('/api', ''), body ?? undefined, given);
    };
    return travel(String(path), String(body ?? ''), deliver);
  };
  // The book stamps what it writes by the same clock.
  const clock = { ...platform.clock, now: () => Date.now() };
  return { ...platform, clock, timers, network: { online: () => true, fetch } };
}
