/*
 * Two services that keep records in IndexedDB are tested: the offline store, with its queue of
 * changes to send and its pull of server changes, and the offline storage that separates records
 * by person. A module mock hands both the fake platform of the current test, whose network gives
 * scripted answers and records requests. Tests save or queue something, sync or pull, then read
 * back records, queue and requests. signIn replaces the session with a new generation number, also
 * in the middle of a request.
 */
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb';
import { beforeEach, expect, test, vi } from 'vitest';
import * as storage from '../../public/services/offline-storage.ts';
import * as store from '../../public/services/offline-store.ts';
import { connectionLost } from '../fakes/network.ts';
import { type FakePlatform, fakePlatform } from '../fakes/platform.ts';

/**
 * The mock factory is hoisted above the imports, so the object it reads must be hoisted too. It is
 * read at each call, which lets beforeEach put in a new platform for every test.
 */
const page = vi.hoisted((): { platform?: FakePlatform } => ({}));
vi.mock(import('../../public/platform/browser-platform.ts'), () => ({
  browserPlatform: () => page.platform as FakePlatform,
}));

let platform: FakePlatform;
let generation = 0;

function signIn(tenantId: string, userId = 'ayesha') {
  generation += 1;
  const context = { tenantId, userId };
  // The number is copied so that a session object keeps its own generation after a later sign-in
  // raises the counter.
  const now = generation;
  vi.stubGlobal('ZarlenTenantSession', {
    context: () => context,
    generation: () => now,
    key: (base: string) => `${base}:${tenantId}`,
  });
}

beforeEach(() => {
  page.platform = platform = fakePlatform();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
  signIn('shop');
});

test('a record can be kept and changed, a document only by the device book', async () => {
  // Documents are refused for saving and for queueing. A deeper path or a query after the type, as
  // in pos/checkout and sales?draft, does not get round that.
  const refused = { code: 'OFFLINE_IDENTITY_BLOCKED', status: 503 };
  await expect(store.saveToOfflineStore('invoices', { id: '1' })).rejects.toMatchObject(refused);
  for (const type of ['sales', 'recurring', 'pos/checkout', 'sales?draft']) {
    await expect(store.queueForSync(type, 'post', 1, {})).rejects.toMatchObject(refused);
  }
  await expect(store.queueForSync('products', 'upsert', 1, {})).rejects.toThrow('Unknown operation: upsert');

  // Bulk loading does take invoices. The update merges into the stored record, so the total of 5
  // survives beside the new note, and the record then counts as changed here and not synced.
  await store.bulkLoadToOfflineStore('invoices', [{ id: '1', total: 5 }]);
  expect(await store.updateInOfflineStore('invoices', { id: '1', note: 'a' })).toMatchObject({ total: 5, note: 'a' });
  const kept = await store.loadFromOfflineStore('invoices', '1');
  expect([store.isSynced(kept), store.hasLocalChanges(kept)]).toEqual([false, true]);
  await expect(store.updateInOfflineStore('bills', { id: '9' })).rejects.toThrow('Record 9 not found in bills');
});

test('what waits is sent as it was meant, once, and a refusal keeps nothing else from going', async () => {
  await store.saveToOfflineStore('contacts', { id: '1', name: 'Ali' });
  for (const [type, operation, id] of [
    ['contacts', 'patch', '1'],
    ['notes', 'put', 7],
    ['notes', 'delete', '../../tenant'],
    ['notes', 'post', 8],
  ] as const) {
    // The millisecond after each entry gives the four operations different times, which keeps
    // their order definite for the comparison of keys below.
    await store.queueForSync(type, operation, id, { id });
    await platform.advance(1);
  }
  const lost = () => Promise.reject(connectionLost());
  platform.network.answer('PATCH /api/contacts/1', { body: { id: '1', version: 2 } });
  // Successive answers serve successive requests: the first sync gets the conflict, the second
  // gets the success.
  platform.network.answer('PUT /api/notes/7', { status: 409, body: { reason: 'newer' } }, { body: {} });
  // The slashes of the id arrive encoded, so the id stays one path segment and can't lead to
  // another address.
  platform.network.answer('DELETE /api/notes/..%2F..%2Ftenant', lost, new Response('done'));
  platform.network.answer('POST /api/notes/8', { status: 500, body: {} }, { body: {} });
  const first = await store.syncPendingOperations();
  // The patch succeeds, and the other three fail with 409, a lost connection and 500. The 409 is
  // listed under conflicts, which leaves two errors.
  expect(first).toMatchObject({ synced: 1, failed: 3, conflicts: [{ reason: 'newer' }] });
  expect(first.errors).toMatchObject([{ error: 'Failed to fetch' }, { status: 500 }]);
  expect(await store.loadFromOfflineStore('contacts', '1')).toMatchObject({
    _synced: true,
    _serverData: { version: 2 },
  });

  // An answer that can't be read is an answer.
  expect(await store.syncPendingOperations()).toMatchObject({ synced: 3, failed: 0, errors: [] });
  expect(await store.syncPendingOperations()).toEqual({ synced: 0, failed: 0, conflicts: [] });
  const keys = platform.network.requests.map(({ headers }) => headers.get('Idempotency-Key'));
  // The first sync sent keys 0 to 3 and the second sent 4 to 6. A retry carries the key of its
  // first attempt, so seven requests have four different keys and a server can recognise a repeat.
  expect(keys.slice(4)).toEqual(keys.slice(1, 4));
  expect(new Set(keys).size).toBe(4);
});

test('nothing of one business is sent as another', async () => {
  await store.queueForSync('notes', 'post', 1, {});
  await store.queueForSync('notes', 'post', 2, {});
  // The business changes while the first request is still being answered.
  platform.network.answer('POST /api/notes/1', () => {
    signIn('next-door');
    return { body: {} };
  });
  const { synced, errors } = await store.syncPendingOperations();
  // The first answer arrives under another sign-in and is not counted as synced, and the second
  // operation is not sent at all. Both are reported as errors and stay queued for their own
  // business.
  expect([synced, errors?.length, platform.network.requests.length]).toEqual([0, 2, 1]);
  expect(await store.getPendingSyncOperations()).toEqual([]);
  signIn('shop');
  expect(await store.getPendingSyncOperations()).toHaveLength(2);
});

test('the server’s changes come in, but over nothing unsent, and each business has its own place in them', async () => {
  const contact = (id: string, name: string, table = 'contacts') => ({ table, id, data: { id, name } });
  const changes = [
    contact('1', 'server'),
    contact('2', 'server'),
    contact('3', 'server', 'products'),
    contact('4', 'server', 'outbox'),
    { table: 'contacts', id: '5', operation: 'delete' },
  ];
  await store.saveToOfflineStore('contacts', { id: '1', name: 'here' });
  await store.bulkLoadToOfflineStore('contacts', [{ id: '5' }]);
  platform.network.answer('POST /api/sync/pull', { body: { changes, toSequence: 9 } }, { status: 503, body: {} });
  const refused = [{ changeId: '3' }, { changeId: '4' }];
  // The two updates are contact 2 stored and contact 5 deleted. Contact 1 keeps its unsent local
  // name, and the changes for products and the outbox are refused.
  expect(await store.pullServerUpdates()).toMatchObject({ downloaded: 5, updated: 2, errors: refused });
  expect(await store.loadAllFromOfflineStore('contacts')).toMatchObject([{ name: 'here' }, { name: 'server' }]);
  expect(await store.getPendingSyncOperations()).toEqual([]);

  const [failure] = (await store.pullServerUpdates()).errors;
  expect(failure?.error).toMatch(/^Pull failed: /);
  signIn('next-door');
  await store.pullServerUpdates();
  const asked = platform.network.requests.map(({ body }) => body);
  // The first pull starts at 0 and the next at 9, so refused changes do not hold the position
  // back. The other business starts at 0 again.
  expect(asked).toEqual([0, '9', 0].map((fromSequence) => ({ fromSequence, limit: 500 })));
});

test('changes that could not be stored come again', async () => {
  const change = { table: 'contacts', id: '1', data: { id: '1' } };
  platform.network.answer('POST /api/sync/pull', { body: { changes: [change], toSequence: 9 } });
  const { db } = store.getOfflineStore();
  // Storing fails once, after the server has already answered. The position must not move to 9
  // then, or this contact would be skipped for good, so the second pull asks from 0 again.
  vi.spyOn(db, 'bulkPut').mockRejectedValueOnce(new Error('The disk is full'));
  expect(await store.pullServerUpdates()).toMatchObject({ updated: 0, errors: [{ error: 'The disk is full' }] });
  expect(await store.pullServerUpdates()).toMatchObject({ updated: 1, errors: [] });
  expect(platform.network.requests[1]?.body).toMatchObject({ fromSequence: 0 });
});

test('the products are those of the device book, all of them', async () => {
  // Page numbers start at 1, hence the subtraction. The base address only makes the relative path
  // parseable.
  const pages = [[{ id: 'a' }], [{ id: 'b' }], []];
  const read = async (path: string) => pages[Number(new URL(path, 'http://x').searchParams.get('page')) - 1];
  vi.stubGlobal('__ZarlenOfflineSales', { localSaleReferenceReader: () => read });
  expect(await store.loadAllFromOfflineStore('products')).toEqual([{ id: 'a' }, { id: 'b' }]);
});

test('people who share a device don’t see or clear each other’s stored records', async () => {
  expect(() => storage.getOfflineDB()).toThrow('Offline database not initialized');
  // No one has opened the database yet, as the line before shows, and this save still keeps the
  // product that is read back further down.
  expect(await storage.saveProduct({ id: 1 })).toBeUndefined();
  vi.stubGlobal('ZarlenDB', {});
  await storage.saveCustomer({ id: 2, name: 'Ali' });
  signIn('shop', 'bilal');
  // Naming the other person's id does not open their records to the one signed in, and the
  // clearing that follows leaves them in place.
  expect(await storage.getCustomers('ayesha')).toEqual([]);
  await storage.clearOfflineData();
  signIn('shop');
  const none = { transactions: [], products: [], customers: [] };
  expect(await storage.getPendingSyncItems('ayesha')).toEqual({
    ...none,
    products: [{ id: 1 }],
    customers: [{ id: 2, name: 'Ali' }],
  });
  // The synced product leaves the pending list, and the clearing then removes the customer, so
  // nothing is left.
  await storage.markAsSynced('product', 1);
  await storage.clearOfflineData('ayesha');
  expect(await storage.getPendingSyncItems()).toEqual(none);
});
