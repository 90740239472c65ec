/*
 * Checks how the queue of offline writes is sent when the connection returns, and what stops a run
 * early. Three notes are queued before each test, and a fake monitor, network and clock drive the
 * manager. A run takes the entries in order and reports to progress and error listeners, whose
 * notices are collected in `heard` and `errors`. What wasn't sent stays in the queue.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NetworkStatus } from '../../public/services/api/network-manager.ts';
import { LegacyLocalDatabase, OfflineAdapter, Outbox } from '../../public/services/older/local-database.ts';
import { type SyncErrorNotice, SyncManager, type SyncNotice } from '../../public/services/sync-manager.ts';
import { type FakePlatform, fakePlatform } from '../fakes/platform.ts';

let platform: FakePlatform;
let outbox: Outbox;
let manager: SyncManager;
let heard: SyncNotice[];
let errors: SyncErrorNotice[];
const monitor = {
  isOnline: true,
  tell: (_: NetworkStatus) => {},
  onStatusChange(callback: (status: NetworkStatus) => void) {
    // Keeps the manager's callback, so that a test can announce a change of connection through
    // `tell`.
    this.tell = callback;
  },
};

beforeEach(async () => {
  platform = fakePlatform();
  vi.stubGlobal('indexedDB', new IDBFactory());
  const context = { tenantId: 'shop' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
  outbox = new Outbox(new LegacyLocalDatabase(), platform);
  const adapter = new OfflineAdapter(monitor, null, outbox, platform.network);
  // The monitor is shared by the tests and one of them takes it offline, so it's reset here.
  monitor.isOnline = true;
  manager = new SyncManager(monitor, adapter, outbox, 'secret', platform.clock);
  [heard, errors] = [[], []];
  // Registered first, so the next listener hears its notices only if a throwing one doesn't stop
  // the round.
  manager.onSyncProgress(() => {
    throw new Error('broken screen');
  });
  manager.onSyncProgress((notice) => heard.push(notice));
  manager.onSyncError((notice) => errors.push(notice));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  for (let at = 1; at <= 3; at += 1) {
    await outbox.enqueue('POST', `/notes/${at}`, { at });
    // Moves the clock between entries, so no two are queued at the same moment.
    await platform.advance(1);
  }
});

test('the connection sends the queue, and who is signed out stops there', async () => {
  // The status is 200, so the entry counts as sent although its body can't be read.
  platform.network.answer('POST /api/notes/1', new Response('not JSON'));
  platform.network.answer('POST /api/notes/2', { status: 401, body: {} });
  monitor.tell({ status: 'auto_sync_triggered' });
  // This notice alone starts no run; going online does.
  expect(manager.isSyncing).toBe(false);
  monitor.tell({ status: 'online', timestamp: '' });
  await manager.syncNow();
  await vi.waitFor(() => expect(manager.isSyncing).toBe(false));

  const { requests } = platform.network;
  // The 401 ends the run, so the third note isn't tried: its retries stay at 0.
  expect(requests.map(({ path }) => path)).toEqual(['/api/notes/1', '/api/notes/2']);
  expect(requests[0]?.headers.get('Authorization')).toBe('Bearer secret');
  const left = await outbox.getPending();
  expect(left).toMatchObject([{ retries: 1, lastError: 'Request failed' }, { retries: 0 }]);
  // The entry's own id is the key, so a later try of the same entry carries the same one.
  expect(requests[1]?.headers.get('Idempotency-Key')).toBe(left[0]?.id);
  expect(heard).toMatchObject([
    { status: 'sync_started' },
    { status: 'operation_synced', processedCount: 1, totalCount: 3 },
    { status: 'auth_failed' },
    { status: 'sync_complete', successCount: 1, failureCount: 1, totalCount: 3 },
  ]);
  // Two of three were attempted and only the second failed.
  expect(errors).toMatchObject([{ failureCount: 1, totalAttempted: 2, errors: [{ path: '/notes/2' }] }]);
  expect(manager.getSyncStatus()).toMatchObject({ lastSyncTime: platform.clock.now(), pendingOperations: 2 });
});

test('a run ends with the connection, or with the business', async () => {
  platform.network.answer('POST /api/notes/1', () => {
    // The connection drops while the first note is being answered. That note still counts as sent,
    // and the other two wait without an error.
    monitor.isOnline = false;
    return { body: {} };
  });
  await manager.flushOutbox();
  expect(heard.slice(2)).toMatchObject([
    { status: 'offline_during_sync', processedCount: 1 },
    { status: 'sync_complete', successCount: 1, failureCount: 0 },
  ]);
  expect(errors).toEqual([]);

  monitor.isOnline = true;
  // The queue was opened for the earlier shop, so the run reports an error and the number of
  // requests stays at one.
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ tenantId: 'next-door' }), generation: () => 2 });
  await manager.flushOutbox();
  expect(platform.network.requests).toHaveLength(1);
  expect(errors).toMatchObject([{ error: 'Offline store belongs to a previous session' }]);
});
