/*
 * Checks the older way of working on the device: an adapter that decides where a request goes, a
 * store in IndexedDB and a queue of requests kept in that store. The adapter creates documents on
 * the device, sends other changes to the server, and reads from the device when the server can't
 * be reached. When it sends a request that names a queue entry, it also strikes that entry off. A
 * store belongs to the session in which it was opened, so the session and IndexedDB are set up
 * anew before each test.
 */
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { LegacyLocalDatabase, OfflineAdapter, Outbox } from '../../../public/services/older/local-database.ts';
import { connectionLost } from '../../fakes/network.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

/**
 * vi.mock is moved above the imports, so the function its factory returns has to be hoisted too,
 * or it wouldn't exist yet. It echoes the path, which shows what the adapter asked for.
 */
const reads = vi.hoisted(() => vi.fn(async (path: string): Promise<unknown> => ({ path })));
vi.mock(import('../../../public/services/offline/offline-sales-reads.ts'), () => ({ readOfflineSales: reads }));

let platform: FakePlatform;
let generation: number;

beforeEach(() => {
  platform = fakePlatform();
  generation = 1;
  // A new factory means empty databases, so no rows pass from one test to the next.
  vi.stubGlobal('indexedDB', new IDBFactory());
  // The generation is read through a function, so raising the variable in a test changes the
  // session under a store that is already open.
  vi.stubGlobal('ZarlenTenantSession', { generation: () => generation, context: () => ({ tenantId: 'shop/1' }) });
});
afterEach(() => vi.unstubAllGlobals());

describe('the adapter', () => {
  // The words book and durable in the ids tell which of the two functions made the document.
  const create = vi.fn((path: string) => ({ id: `book ${path}` }));
  const createDurableOfflineSale = vi.fn(async (path: string) => ({ id: `durable ${path}` }));
  const refused = {
    status: 503,
    code: 'OFFLINE_IDENTITY_BLOCKED',
    error: expect.stringContaining('What you entered is kept'),
  };
  const adapter = (isOnline: boolean, outbox: Outbox | null = null) =>
    new OfflineAdapter({ isOnline }, null, outbox, platform.network);

  // The plain /sales goes to the durable function, with or without /api and a slash at the end. A
  // query string is enough to send the same path to the book.
  test.each([
    ['/sales', 'durable /sales'],
    ['/api/sales/', 'durable /api/sales/'],
    ['/sales?draft=1', 'book /sales?draft=1'],
    ['/pos/checkout', 'book /pos/checkout'],
    ['/expenses', 'book /expenses'],
  ])('creates a document of %s on the device, also with a connection, or not at all', async (path, id) => {
    vi.stubGlobal('__ZarlenOfflineSales', { createDurableOfflineSale });
    // The durable function alone isn't enough: without the engine even /sales is refused, although
    // there is a connection.
    expect(await adapter(true).handle('POST', path, {})).toEqual(refused);
    vi.stubGlobal('__ZARLEN_V6_OFFLINE__', { create });
    expect(await adapter(true).handle('POST', path, {})).toEqual({ data: { id }, status: 200 });
    expect(platform.network.requests).toHaveLength(0);
  });

  test('sends every other change to the server or refuses it', async () => {
    // The two answers are used up in turn, 202 by the first PUT that reaches the network and 409
    // by the next. The PUT without a connection is refused before that and takes neither.
    platform.network.answer('PUT /api/sales', { status: 202, body: { ok: true } }, { status: 409, body: {} });
    expect(await adapter(false).handle('PUT', '/sales', {})).toEqual(refused);
    const sent = adapter(true).handle('PUT', '/sales', { a: 1 }, { token: 'secret' });
    expect(await sent).toEqual({ data: { ok: true }, status: 202 });
    expect(platform.network.requests).toMatchObject([{ method: 'PUT', path: '/api/sales' }]);
    const { headers } = platform.network.requests[0] ?? {};
    expect(headers?.get('Authorization')).toBe('Bearer secret');
    expect(headers?.get('X-Expected-Tenant')).toBe('shop/1');
    await expect(adapter(true).handle('PUT', '/sales')).rejects.toMatchObject({
      message: 'Request failed',
      status: 409,
    });
    // A change whose connection breaks is passed on as the TypeError itself. Unlike a read, it has
    // no device book to fall back on.
    platform.network.cut();
    await expect(adapter(true).handle('PUT', '/sales')).rejects.toThrow(TypeError);
  });

  test('reads from the device book when no server answers, and not when one refuses', async () => {
    // Status 500 is an answer, so it is passed on as an error. The second request gets no answer
    // at all, and that is what leads to the device book.
    platform.network.answer('GET /api/products', { status: 500, body: {} }, () => Promise.reject(connectionLost()));
    await expect(adapter(true).handle('GET', '/products')).rejects.toMatchObject({ status: 500 });
    expect(await adapter(true).handle('GET', '/products')).toEqual({ data: { path: '/products' }, status: 200 });
    reads.mockRejectedValueOnce(new Error('Not on this device'));
    await expect(adapter(false).handle('GET', '/reports')).rejects.toThrow('Not on this device');
  });
});

describe('the older store', () => {
  test('marks what was written here, and takes what the server sent as it is', async () => {
    const store = new LegacyLocalDatabase();
    // Writing with put counts as a change made here, so _synced is turned from true to false.
    // bulkPut counts as coming from the server: its rows are marked as synced and keep the tenant
    // they name.
    await store.put('accounts', { id: 'b', tenant_id: 'shop/1', _synced: true });
    await store.bulkPut('accounts', [{ id: 'a', tenant_id: 'other' }]);
    // Row b was written first, but the rows come back in the order of their keys.
    expect(await store.getAll('accounts')).toEqual([
      { id: 'a', tenant_id: 'other', _synced: true },
      { id: 'b', tenant_id: 'shop/1', _synced: false, _localChange: true },
    ]);
    // The index is called tenantId, while the field on the row is tenant_id.
    expect(await store.query('accounts', 'tenantId', 'other')).toMatchObject([{ id: 'a' }]);
    await store.delete('accounts', 'a');
    await store.clear('accounts');
    expect(await store.get('accounts', 'b')).toBeUndefined();
    // The tenant is escaped in the name of its database: shop/1 becomes shop%2F1.
    expect((await indexedDB.databases()).map(({ name }) => name)).toEqual(['dodevav_pro:shop%2F1']);
  });

  test('keeps all that the server sent or nothing', async () => {
    const store = new LegacyLocalDatabase();
    // A function can't be cloned into IndexedDB, so the second row fails. The first is sound by
    // itself and has to be undone with it.
    const unsound = { id: 'b', note: () => {} };
    await expect(store.bulkPut('bills', [{ id: 'a' }, unsound])).rejects.toThrow();
    expect(await store.getAll('bills')).toEqual([]);
    await expect(store.getAll('products' as 'bills')).rejects.toMatchObject({ name: 'NotFoundError' });
  });

  test('ends with its session, also for the same business, and says when it can’t be opened', async () => {
    const store = new LegacyLocalDatabase();
    // The store must be open before the generation is raised, so that the refusal comes from the
    // change of session and not from the opening.
    await store.ready;
    generation += 1;
    await expect(store.getAll('bills')).rejects.toThrow('Offline store belongs to a previous session');

    vi.stubGlobal('indexedDB', undefined);
    // A failed opening shows at the first read and not in the constructor. A missing session makes
    // the constructor itself throw, so that global is taken away last.
    await expect(new LegacyLocalDatabase().getAll('bills')).rejects.toThrow('Failed to initialize IndexedDB');
    vi.stubGlobal('ZarlenTenantSession', undefined);
    expect(() => new LegacyLocalDatabase()).toThrow('Sign in to keep books on this device');
  });
});

test('a queued request waits, oldest first, until it was sent or failed three times', async () => {
  const outbox = new Outbox(new LegacyLocalDatabase(), platform);
  const first = await outbox.enqueue('POST', '/notes', { text: 'a' }, { entityType: 'note' });
  // Time moves on between the two entries, so that there is an oldest one.
  await platform.advance(5);
  const second = await outbox.enqueue('POST', '/notes', { text: 'b' });
  expect(first).toMatchObject({ id: expect.stringMatching(/^\d{13}-[\da-z]{1,9}$/), entityType: 'note', retries: 0 });
  const waiting = async () => (await outbox.getPending()).map(({ id }) => id);
  expect(await waiting()).toEqual([first.id, second.id]);

  // How many still wait after each failure of the first entry: it stays for two failures and drops
  // out at the third.
  for (const left of [2, 2, 1]) {
    await outbox.markFailed(first.id, new Error('Busy'));
    expect(await waiting()).toHaveLength(left);
  }
  platform.network.answer('PATCH /api/notes/2', { body: {} });
  const adapter = new OfflineAdapter({ isOnline: true }, null, outbox, platform.network);
  // The outboxId makes a successful send mark the second entry as sent, without a call of
  // markSynced here.
  await adapter.handle('PATCH', '/notes/2', {}, { outboxId: second.id });
  await outbox.markSynced('unknown');
  // Nothing waits any more, but the entry that failed three times is still kept and counted until
  // it is removed by its id.
  expect([await waiting(), outbox.size()]).toEqual([[], 1]);
  await outbox.remove(first.id);
  expect(outbox.size()).toBe(0);
});
