/*
 * Pins what the client does when the server is away, or when the person signed in without it: what
 * is read from the device, what is saved there and what is refused. The device's side is mocked
 * through globals that the client looks up, so a test changes the situation by stubbing one of
 * them. An empty list of requests shows that work stayed on the device, and the source of a read
 * tells where its data came from. A document is accepted when the device confirms that it is
 * stored.
 */
import { beforeEach, describe, expect, vi } from 'vitest';
import type { OfflineSales } from '../../../public/shared/offline-sales.ts';
import { connectionLost } from '../../fakes/network.ts';
import { test } from './client.ts';

const SALE = '0190a1b2-0000-7000-8000-000000000001';
const lost = () => {
  throw connectionLost();
};

/** The device book as the client meets it. */
let book: { [Name in keyof OfflineSales]: ReturnType<typeof vi.fn> };
let flush: ReturnType<typeof vi.fn>;
let create: ReturnType<typeof vi.fn>;

beforeEach(() => {
  // True means that the device has stored what was written; tests return false to make that
  // unconfirmed.
  flush = vi.fn(async () => true);
  // Echoes the body, so a test can see the id that the client put into it.
  create = vi.fn((_path: string, body: object) => ({ ...body, entry_id: 'e1' }));
  // The mocks give the good case. Tests override single functions, and the whole book is rebuilt
  // before each test so that no override or call count carries over.
  book = {
    ensureV6OfflineAuthority: vi.fn(() => true),
    authorizeLocalSaleReferences: vi.fn(async () => {}),
    localSaleReferenceReader: vi.fn(() => async (path: string) => [{ path }]),
    createDurableOfflineSale: vi.fn(async () => ({ id: SALE })),
    createDurableOfflinePurchase: vi.fn(async () => ({ id: SALE })),
    isOfflineStockRefusal: vi.fn(() => false),
    retainOfflineStockDraft: vi.fn(async () => {}),
    cacheProducts: vi.fn(),
    cacheAccounts: vi.fn(),
    cacheServices: vi.fn(),
    refreshStockPolicy: vi.fn(async () => 0),
  };
  vi.stubGlobal('__ZarlenOfflineSales', book);
  vi.stubGlobal('__ZARLEN_V6_OFFLINE__', { create });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', {});
  vi.stubGlobal('ZarlenDB', { db: { flush } });
});

describe('selling without the server', () => {
  test('the device book answers what sales need, and nothing is sent', async ({ page }) => {
    page.network.cut();
    const products = await page.client.get('/products?q=milk');
    expect(products).toEqual([{ path: '/products?q=milk' }]);
    // The source is asked of the very object that was returned, not of its path.
    expect(page.client.referenceReadSource(products)).toBe('device');

    const sale = await page.client.post('/sales', {});
    // Both objects carry the same id, yet the literal is not recognised. A result counts as an
    // offline sale because the client returned it, not because of its shape, so a copy of it would
    // not do.
    expect([sale, { id: SALE }].map(page.client.isOfflineSaleResult)).toEqual([true, false]);
    expect(page.network.requests).toHaveLength(0);
  });

  test('a catalogue that times out takes the till offline until the server is heard again', async ({ page }) => {
    const monitor = { isOnline: true, failureCount: 0, lastCheckTime: page.clock.now() };
    // The monitor claims to be online, so the switch to offline can come from nothing but the
    // failed read.
    vi.stubGlobal('networkManager', monitor);
    page.network.answer('GET /api/products', lost);
    const products = page.client.get('/products');
    // The client tries again after a pause; one second of fake time lets it run out of attempts
    // and turn to the device.
    await page.advance(1_000);
    expect(page.client.referenceReadSource(await products)).toBe('device');
    expect(page.client.isOfflineSalesSession()).toBe(true);

    await page.advance(30_000);
    // The check is now later than the failed read, which is how the session learns that the server
    // has been heard again.
    monitor.lastCheckTime = page.clock.now();
    expect(page.client.isOfflineSalesSession()).toBe(false);
  });

  test('a read that the second attempt answers leaves the till online', async ({ page }) => {
    page.network.answer('GET /api/products', lost, { body: [] });
    const products = page.client.get('/products');
    // The first attempt is lost and the second, within 250 ms, is answered. One lost attempt must
    // not move the till to the device.
    await page.advance(250);
    await products;
    expect(page.client.isOfflineSalesSession()).toBe(false);
  });

  test('a sale that the server may have is settled first', async ({ page }) => {
    page.network.cut();
    // An earlier sale has no known outcome. Saving another on the device could enter the same sale
    // twice, so the client refuses even though the book would take it.
    vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions: async () => [{ path: '/sales' }] });
    await expect(page.client.post('/sales', {})).rejects.toMatchObject({ code: 'SUBMISSION_PENDING' });
    // If the list of pending submissions can't be read, nobody knows whether one is open. That is
    // refused as well, under a code of its own.
    vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions: async () => Promise.reject(new Error('Full')) });
    await expect(page.client.post('/sales', {})).rejects.toMatchObject({
      code: 'OFFLINE_RECOVERY_STORAGE_UNAVAILABLE',
    });
    expect(book.createDurableOfflineSale).not.toHaveBeenCalled();
  });

  test('staff that works against the server gets nothing from the device', async ({ page }) => {
    page.signIn('cashier');
    page.network.cut();
    // The catch is attached at once because the read fails while the clock is being advanced,
    // before anything awaits it.
    const products = page.client.get('/products').catch((error: unknown) => error);
    await page.advance(1_000);
    expect(await products).toMatchObject({ code: 'DEVICE_OFFLINE', status: 0 });
    await expect(page.client.post('/expenses', {})).rejects.toMatchObject({ code: 'DEVICE_OFFLINE' });
  });
});

describe('documents on the device', () => {
  beforeEach(() => vi.stubGlobal('networkManager', { isOnline: false }));

  test('an expense is created once this device has stored it, and not before', async ({ page }) => {
    const heard = page.hear('zarlen:server-write');
    const expense = { amount: '5.00' };
    // The first save is created but not confirmed as stored, so the client may call it neither
    // saved nor failed.
    flush.mockResolvedValueOnce(false);
    await expect(page.client.post('/expenses', expense)).rejects.toMatchObject({
      code: 'OFFLINE_SAVE_UNCONFIRMED',
      message: expect.stringContaining('It isn’t known whether'),
    });
    expect(await page.client.post('/expenses', expense)).toMatchObject({ entry_id: 'e1' });
    // Both attempts were made with the same object and must carry the same id; a new one would
    // turn the retry into a second expense.
    const [first, second] = create.mock.calls.map(([, body]) => body.id);
    expect(first).toBe(second);
    // The event speaks of writes to the server, and this one stayed on the device.
    expect(heard).toHaveLength(0);
  });

  test('an expense that the server may have is not entered a second time', async ({ page }) => {
    const expense = { id: '0190a1b2-0000-7000-8000-000000000001', amount: '5.00' };
    // The pending submission carries the id of this very expense, so it may already be in the
    // server's books.
    const pending = [{ path: '/expenses', body: expense }];
    vi.stubGlobal('ZarlenSubmissionRecovery', { pendingSubmissions: async () => pending });
    await expect(page.client.post('/expenses', expense)).rejects.toMatchObject({ code: 'SUBMISSION_PENDING' });
    expect(create).not.toHaveBeenCalled();
    // A journal entry goes through: the open expense does not hold up a document of another kind.
    await page.client.post('/journal', {});
  });

  test('purchases and counter sales take the way that keeps their request', async ({ page }) => {
    await page.client.post('/purchases', {});
    await page.client.post('/pos/checkout', {});
    // Each of the two paths has its own function in the book, and the general create must stay out
    // of it.
    expect(book.createDurableOfflinePurchase).toHaveBeenCalledTimes(1);
    expect(book.createDurableOfflineSale).toHaveBeenCalledTimes(1);
    expect(create).not.toHaveBeenCalled();
  });

  test('without a book that takes it, the document keeps its id for the connection', async ({ page }) => {
    vi.stubGlobal('__ZARLEN_V6_OFFLINE__', null);
    const bill: { id?: string } = {};
    await expect(page.client.post('/expenses', bill)).rejects.toMatchObject({
      status: 503,
      code: 'OFFLINE_IDENTITY_BLOCKED',
    });
    // The id is written into the caller's object although the save was refused, so a later attempt
    // with the same object names the same document.
    expect(bill.id).toMatch(/^[0-9a-f-]{36}$/);
    expect(page.network.requests).toHaveLength(0);
  });

  test('stock that needs a connection is kept as a draft', async ({ page }) => {
    create.mockImplementation(() => {
      throw new Error('Registered medicine');
    });
    // Tells the client that the error is about stock. The draft is then kept, and the original
    // error still reaches the caller.
    book.isOfflineStockRefusal.mockReturnValue(true);
    await expect(page.client.post('/expenses', {})).rejects.toThrow('Registered medicine');
    expect(book.retainOfflineStockDraft).toHaveBeenCalledTimes(1);
  });
});

test('a page that works against its book asks the device for the rest too', async ({ page }) => {
  vi.stubGlobal('__ZARLEN_LOCAL__', true);
  const refusal = { error: 'Connect and save again', status: 503, code: 'OFFLINE_IDENTITY_BLOCKED' };
  // The read is answered by handleOfflineRequest and the write by handle. The refusal is returned
  // rather than thrown, and the client has to turn it into a rejection with the same status and
  // code.
  const Adapter = class {
    handleOfflineRequest = async (_method: string, path: string) => ({ data: { path }, status: 200 });
    handle = async () => refusal;
  };
  vi.stubGlobal('OfflineAdapter', Adapter);
  const tables = await page.client.get('/tables');
  expect([tables, page.client.referenceReadSource(tables)]).toEqual([{ path: '/tables' }, 'device']);
  await expect(page.client.put('/tables/1', {})).rejects.toMatchObject({ status: 503, code: refusal.code });

  // With no adapter to ask, the owner's read goes to the local router.
  vi.stubGlobal('OfflineAdapter', undefined);
  page.signIn('owner');
  const dispatch = vi.fn(async () => ({ status: 404, json: { error: 'No local route' } }));
  vi.stubGlobal('ZarlenRouter', { hasRoutes: () => true, dispatch });
  await expect(page.client.get('/tables?floor=2')).rejects.toMatchObject({ status: 404, message: 'No local route' });
  // The router gets the path and the query apart: /tables?floor=2 arrives as /api/tables with
  // floor set to '2', as text.
  expect(dispatch).toHaveBeenCalledWith('GET', '/api/tables', undefined, { floor: '2' });
  expect(page.network.requests).toHaveLength(0);
});

test('who came in without the server reads copies and saves on the device, though the server can be reached', async ({
  page,
}) => {
  // Together these two stubs describe the session: no sign-in with the server, but one on the
  // device.
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => false, captureAuthentication: () => () => {} });
  vi.stubGlobal('ZarlenOpeningBooks', { isOfflineSession: () => true });
  // Copies are kept under the client's path, without /api. Expenses have one and bills have none.
  const copies = new Map([['/expenses', { data: [{ id: 'e1' }], saved_at: 'yesterday' }]]);
  vi.stubGlobal('ZarlenOfflineCopies', {
    copyable: () => true,
    recallCopy: async (path: string) => copies.get(path) ?? null,
  });
  page.network.answer('GET /api/expenses', { status: 401, body: { code: 'AUTH_REQUIRED' } });
  page.network.answer('GET /api/bills', { status: 401, body: { code: 'AUTH_REQUIRED' } });
  expect(await page.client.get('/expenses')).toEqual([{ id: 'e1' }]);
  // With no copy to fall back on, the server's own 401 is passed on rather than an empty list.
  await expect(page.client.get('/bills')).rejects.toMatchObject({ code: 'AUTH_REQUIRED' });
  expect(await page.client.post('/expenses', {})).toMatchObject({ entry_id: 'e1' });
  // Unlike the expense, an invoice is not saved on the device here, and the caller gets the 401.
  page.network.answer('POST /api/invoices', { status: 401, body: { code: 'AUTH_REQUIRED' } });
  await expect(page.client.post('/invoices', {})).rejects.toMatchObject({
    status: 401,
  });
  expect(page.address.hash).toBe('#/sales');
});

describe('what a good answer leaves behind', () => {
  const full = 'could not be saved for offline use';

  test('a catalogue is read even when its offline copy fails; the person hears of it once', async ({ page }) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const heard = page.hear('zarlen:server-warnings');
    page.network.answer('GET /api/products', { body: [{ id: 'p1' }] });
    // The server answers well, but the device can't confirm its copy. Both reads succeed and one
    // warning covers the two.
    flush.mockResolvedValue(false);
    expect(await page.client.get('/products')).toEqual([{ id: 'p1' }]);
    expect(await page.client.get('/products?q=a')).toEqual([{ id: 'p1' }]);
    expect(heard).toMatchObject([{ detail: [{ message: expect.stringContaining(full) }] }]);

    // During a download for offline use the copy is the purpose of the read, so the same failure
    // now rejects.
    vi.stubGlobal('ZarlenOfflineCopies', { downloading: () => true });
    await expect(page.client.get('/products')).rejects.toMatchObject({ code: 'OFFLINE_SAVE_UNCONFIRMED' });
  });

  test('a switched module counts as switched whatever the device makes of it', async ({ page }) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    page.network.answer('POST /api/modules/enable', { body: { enabled: ['pharmacy'] } });
    // The server has already switched the module. A failure on the device afterwards must not make
    // the write look failed.
    book.refreshStockPolicy.mockRejectedValue(new Error('Reconnect'));
    expect(await page.client.post('/modules/enable', {})).toEqual({ enabled: ['pharmacy'] });
    expect(book.refreshStockPolicy).toHaveBeenCalledTimes(1);
  });

  test('a report comes back from its copy, with the day of the copy', async ({ page }) => {
    // Keyed by the full path with its query, so the report of one year can't be served for
    // another.
    const copies = new Map<string, unknown>();
    vi.stubGlobal('ZarlenOfflineCopies', {
      copyable: () => true,
      keepable: () => true,
      rememberCopy: async (path: string, data: unknown) => copies.set(path, { data, saved_at: 'yesterday' }),
      recallCopy: async (path: string) => copies.get(path) ?? null,
      missingCopy: () => new Error('Open this page once'),
    });
    page.network.answer('GET /api/reports/tax', { body: { due: '1' } });
    await page.client.getFromServer('/reports/tax?year=2026');

    const heard = page.hear('zarlen:offline-copy');
    page.network.cut();
    // 2026 was read while connected and has a copy; 2025 was not, and gets the error of
    // missingCopy.
    const [kept, other] = [2026, 2025].map((year) =>
      page.client.getFromServer(`/reports/tax?year=${year}`).catch((error: unknown) => error),
    );
    await page.advance(1_000);
    expect(await kept).toEqual({ due: '1' });
    expect(page.client.referenceReadSource(await kept)).toBe('offline-copy');
    expect(await other).toMatchObject({ message: 'Open this page once' });
    // One event for two reads: it names the copy that was used and when it was saved, so a screen
    // can show its age.
    expect(heard).toMatchObject([{ detail: { path: '/reports/tax?year=2026', saved_at: 'yesterday' } }]);
  });
});
