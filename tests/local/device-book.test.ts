/*
 * Takes a device's book through opening, saving, locking and opening again, in a browser with a
 * fake IndexedDB or on a fake phone. `startPage` puts the lock, encryption, session and device on
 * the global object; calling it again on the same platform acts as a reload, with new units over
 * the old storage. A test signs in, boots the book, sets or enters the PIN, changes and flushes
 * it, releases the session, then looks into the store or reopens. In the browser a book is stored
 * only once it has a PIN, so that step comes before any save that must last.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import initSqlJs from 'sql.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { insert } from '../../packages/database/insert.ts';
import { LocalDatabase } from '../../packages/database/local-database.ts';
import type { BookAdapter } from '../../packages/database/open-book.ts';
import { createBookFactory } from '../../public/local/book-factory.ts';
import { createDeviceBook } from '../../public/local/device-book.ts';
import { createDeviceBookEncryption } from '../../public/local/device-book-encryption.ts';
import { answerOf, indexedStore } from '../../public/platform/indexed-store.ts';
import { createBookLock } from '../../public/services/book/book-lock.ts';
import { createTenantSession } from '../../public/services/tenant-session.ts';
import type { SealedBytes } from '../../public/shared/book-lock.ts';
import { listen } from '../../public/shared/events.ts';
import type { TenantIdentity } from '../../public/shared/tenant-identity.ts';
import { idOf, NEXT_DOOR, openSql, SHOP } from '../database/book.ts';
import { fakePhone } from '../fakes/phone.ts';
import { type FakePlatform, fakePlatform } from '../fakes/platform.ts';

const PIN = '482913';
const karim = person('karim', SHOP);

let platform: FakePlatform;

beforeEach(() => {
  // A new factory has no databases, so no test finds books that an earlier one stored.
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('ZarlenV6LocalDatabase', LocalDatabase);
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  platform = fakePlatform();
  startPage(platform);
});

function person(userId: string, tenantId: string): TenantIdentity {
  const business = { tenantId, businessId: tenantId, businessName: 'Karim General Store', currency: 'PKR' };
  const rights = { role: 'owner', modules: ['core'], regulated_stock_requires_connection: false };
  return { userId, email: `${userId}@example.pk`, timezone: 'Asia/Karachi', ...business, ...rights };
}

/** The page's units that take part, as after a reload. */
function startPage(on: FakePlatform, release = '6.7.6') {
  const lock = createBookLock(on);
  const openBook = createBookFactory(on, { startSqlEngine: () => initSqlJs(), release });
  // As the shell does when a business is let go.
  listen(on.page, 'zarlen:tenant-reset', () => lock.reset());
  vi.stubGlobal('ZarlenBookLock', lock);
  vi.stubGlobal('DeviceBookEncryption', createDeviceBookEncryption(on));
  vi.stubGlobal('ZarlenTenantSession', createTenantSession(on));
  vi.stubGlobal('ZarlenDB', createDeviceBook(on, openBook));
}

/**
 * These look the unit up at each call, because `startPage` replaces it. A reference kept across a
 * reload would still lead to the old page's unit.
 */
const device = () => globalThis.ZarlenDB as NonNullable<typeof ZarlenDB>;
const session = () => globalThis.ZarlenTenantSession as NonNullable<typeof ZarlenTenantSession>;
const lock = () => globalThis.ZarlenBookLock as NonNullable<typeof ZarlenBookLock>;

async function signIn(identity: TenantIdentity) {
  await session().activate(identity);
  vi.stubGlobal('__ZARLEN_AUTH_CONTEXT', identity);
}

async function open(identity: TenantIdentity): Promise<BookAdapter> {
  await signIn(identity);
  return device().boot();
}

/** Karim's book, sealed behind his PIN. */
async function openSealed(): Promise<BookAdapter> {
  const book = await open(karim);
  // The PIN has to come before the rewrite, since without one the browser stores nothing of the
  // book. The rewrite leaves an image beside which later saves can put their changes.
  await lock().setPin(PIN);
  await book.rewriteNow();
  return book;
}

/** A customer that waits for its upload. */
function addCustomer(book: BookAdapter, name: string) {
  const tenant_id = book.getLocalDatabase().identity.tenantId;
  const id = idOf(name, tenant_id);
  book.getLocalDatabase().mutate({
    entityType: 'customer',
    entityId: id,
    operationType: 'CREATE',
    payload: { id, name },
    apply: (db) =>
      insert(db, 'parties', { id, tenant_id, party_type: 'customer', display_name: name, currency: 'PKR' }),
  });
}

/**
 * Sorted by name, so the lists that tests expect are in alphabetical order, whatever the order of
 * adding.
 */
const customers = (book: BookAdapter) => book.all('SELECT display_name AS n FROM parties ORDER BY n').map(({ n }) => n);

const openImages = () => indexedStore(platform.timers, { name: 'dodevav-canonical', stores: { database: {} } });

/** What lies in the browser's store of books, by key. */
const stored = () =>
  openImages().transact('database', 'readonly', async (transaction) => {
    const store = transaction.objectStore('database');
    // Both requests are made in the same transaction and both answer in key order, so a key and
    // its value share an index.
    const [keys, values] = await Promise.all([answerOf(store.getAllKeys()), answerOf<unknown[]>(store.getAll())]);
    // Some keys are arrays. `String` joins their parts with commas, so a key that ends in the
    // number 2 reads as a text ending in ",2".
    return Object.fromEntries(keys.map((key, at) => [String(key), values[at]]));
  });

test('without a PIN nothing of a book is stored, and an ended session still loses no unsent work', async () => {
  const book = await open(karim);
  addCustomer(book, 'Ayesha');
  expect(await book.flush()).toBe(true);
  await session().release();
  // The schema template is written behind the opening, hence the wait. It is the only entry: the
  // customer just added exists in memory alone.
  await vi.waitFor(async () => expect(Object.keys(await stored())).toEqual(['schema-template']));
  expect(device().keepsUnsentWork()).toBe(true);

  // Another person of the same business is refused while Karim's unsent work is held. A person of
  // the business next door has a book of their own and can open it.
  await expect(open(person('bilal', SHOP))).rejects.toMatchObject({ code: 'BOOK_HELD_FOR_ANOTHER' });
  expect(customers(await open(person('karim', NEXT_DOOR)))).toEqual([]);
  const again = await open(karim);
  expect(customers(again)).toEqual(['Ayesha']);
  // Nothing is held back any more, because the work is in the open book again.
  expect(device().keepsUnsentWork()).toBe(false);

  // The PIN lets the same work reach the disk.
  await lock().setPin(PIN);
  await again.rewriteNow();
  // The path is an array because the key contains a dot, at which a path given as text would be
  // split.
  expect(await stored()).toHaveProperty([`riridarez-${SHOP}.sqlite`, 'sealedImage', 'alg']);
});

test('an ended session loses no document that was only kept for review', async () => {
  const book = await open(karim);
  // A bare row in the settings is no operation waiting for upload, so this checks that a release
  // also keeps a book for such a draft. No PIN is set, so the browser's store has no copy of it.
  const keep = (id: string) =>
    book.run("INSERT INTO settings (key, value) VALUES (?, '{}')", [
      `["offline-stock-draft-v1","${SHOP}","karim"]:${id}`,
    ]);
  keep(idOf('refuse'));
  await session().release();
  const again = await open(karim);
  expect(again.all('SELECT value FROM settings')).toEqual([{ value: '{}' }]);
});

test('a sale adds to what a browser has stored only what it changed, and a reload finds all', async () => {
  const book = await openSealed();
  for (const name of ['Ayesha', 'Bilal', 'Chanda']) {
    addCustomer(book, name);
    expect(await book.flush()).toBe(true);
  }
  const keys = Object.keys(await stored()).filter((key) => key.startsWith(`riridarez-${SHOP}.sqlite`));
  // IndexedDB sorts texts before arrays, so the place itself comes first. The other keys are cut
  // down to what follows their last comma. Five keys in all: two belong to the image and one to
  // each of the three saves.
  expect(keys.map((key) => key.replace(/.*,/, ''))).toEqual([`riridarez-${SHOP}.sqlite`, '1', '2', '3', '0']);
  await session().release();
  expect(customers(await reopen())).toEqual(['Ayesha', 'Bilal', 'Chanda']);
});

/** The page is loaded again, and its person signs in and enters the PIN. */
async function reopen(prepare?: () => void) {
  startPage(platform);
  // Runs after the units are replaced and before the PIN is entered, so a test can change how the
  // new page's lock behaves.
  prepare?.();
  await signIn(karim);
  // The lock is new after the reload and has to be told the business before it can take the PIN.
  await lock().configure(SHOP);
  await lock().unlock(PIN);
  return device().boot();
}

test('what a new release changes in a book is stored behind its opening, not with the first sale', async () => {
  // Counts every key that ends in a number, which includes the image's own part. The test
  // therefore compares with an earlier count and not with a fixed one.
  const changes = async () => Object.keys(await stored()).filter((key) => /,\d+$/.test(key)).length;
  const book = await openSealed();
  const isNewest = 'version = (SELECT MAX(version) FROM local_schema_version)';
  // Removes a column and the record of the newest schema version, so that the next opening has a
  // change to make.
  book.exec(`ALTER TABLE parties DROP COLUMN payment_terms_days; DELETE FROM local_schema_version WHERE ${isNewest}`);
  await session().release();
  const before = await changes();
  await reopen();
  // The save runs after `boot` has returned, so the test lets pending work finish before it
  // counts.
  await platform.settle();
  expect(await changes()).toBe(before + 1);

  await session().release();
  await reopen();
  await platform.settle();
  expect(await changes(), 'an opening that changes nothing').toBe(before + 1);
});

test('a book that an earlier release sealed in one piece opens, and goes on from there', async () => {
  const book = await open(karim);
  await lock().setPin(PIN);
  addCustomer(book, 'Ayesha');
  const place = `riridarez-${SHOP}.sqlite`;
  await book.flush();
  const sealedImage = await lock().sealBytes(place, device().exportBytes() as Uint8Array<ArrayBuffer>);
  // Clearing also takes the parts, the changes and the schema template. What remains is one record
  // with the whole image sealed in it.
  await openImages().transact('database', 'readwrite', (transaction) => {
    transaction.objectStore('database').clear();
    transaction.objectStore('database').put({ sealedImage }, place);
  });
  await session().release();

  const again = await reopen();
  expect(customers(again)).toEqual(['Ayesha']);
  addCustomer(again, 'Bilal');
  expect(await again.flush()).toBe(true);
  expect(Object.keys(await stored())).toHaveLength(2);
  await session().release();
  expect(customers(await reopen())).toEqual(['Ayesha', 'Bilal']);
});

test('a book opens in the page where the browser refuses to open it beside', async () => {
  const book = await openSealed();
  addCustomer(book, 'Ayesha');
  expect(await book.flush()).toBe(true);
  await session().release();
  // `lock()` is looked up when this runs, inside `reopen`, so the spy sits on the new page's lock.
  // Only the first call fails; opening has to find another way after that.
  const refuse = () => void vi.spyOn(lock(), 'openRuns').mockRejectedValueOnce(new Error('No worker'));
  expect(customers(await reopen(refuse))).toEqual(['Ayesha']);
});

test('a book whose stored image was cleared away under the open page is not taken for saved', async () => {
  const book = await openSealed();
  addCustomer(book, 'Ayesha');
  await book.flush();
  await openImages().transact('database', 'readwrite', (transaction) => {
    transaction.objectStore('database').clear();
  });
  addCustomer(book, 'Bilal');
  // Ayesha was saved before the store was cleared. A save of Bilal's change alone would leave
  // nothing to apply it to, so this one must store the whole book again.
  expect(await book.flush()).toBe(true);
  await session().release();
  expect(customers(await reopen())).toEqual(['Ayesha', 'Bilal']);
});

test('a save that is still under way when its book is opened again changes nothing of what is stored next', async () => {
  const first = await open(karim);
  await lock().setPin(PIN);
  addCustomer(first, 'Ayesha');
  // Bound to its object before the spy takes its place, because the native method fails when
  // called without it.
  const seal = crypto.subtle.encrypt.bind(crypto.subtle);
  // No flush is called here. The test waits until a save that starts by itself reaches the
  // encryption, which is then held up for 500 milliseconds of real time.
  await new Promise<void>((begun) => {
    vi.spyOn(crypto.subtle, 'encrypt').mockImplementationOnce(async (...image) => {
      begun();
      await new Promise((resolve) => setTimeout(resolve, 500));
      return seal(...image);
    });
  });
  addCustomer(first, 'Bilal');
  first.close();
  const late = first.flush();
  // While `db` is set, `boot` hands back the book that is open. Emptying it makes the next call
  // open the book anew.
  device().db = null;
  const second = await device().boot();
  addCustomer(second, 'Chanda');
  expect(await second.flush()).toBe(true);
  // The first book's save ends after the second book has stored Chanda. It must report that it
  // stored nothing, or it would put an older state over hers.
  expect(await late).toBe(false);
  await session().release();
  expect(customers(await reopen())).toEqual(['Ayesha', 'Bilal', 'Chanda']);
});

test('a phone finds all after many small saves, one that failed and one whose rest was not cleared away', async () => {
  const { bridge, controls } = fakePhone();
  // A copy of the file functions, handed to the platform, so that a spy put on it later is what
  // the page calls.
  const files = { ...bridge.files } as NonNullable<typeof bridge.files>;
  platform = fakePlatform({ phone: { ...bridge, files } });
  const names: string[] = [];
  for (let start = 0; start < 3; start += 1) {
    startPage(platform);
    const book = await open(karim);
    expect(customers(book)).toEqual(names);
    for (let save = 0; save < 6; save += 1) {
      const name = `Customer ${start}${save}`;
      names.push(name);
      addCustomer(book, name);
      // The third save of each run fails. Its customer stays in the book and must reach the disk
      // with a later save, since the next run expects all six names.
      if (save === 2) await controls.fail('storage full');
      expect(await book.flush()).toBe(save !== 2);
      await controls.heal();
    }
    // From the end of the first run on, no file can be deleted. Later openings must pick the right
    // files from among the leftovers.
    vi.spyOn(files, 'delete').mockRejectedValue(new Error('The phone is busy'));
    await session().release();
  }
  expect((await files.list('DATA', '')).length).toBeGreaterThan(4);
});

test('what is written last is stored although the lock has forgotten the key by then', async () => {
  let book = await openSealed();
  addCustomer(book, 'Ayesha');
  await session().release();

  startPage(platform);
  await signIn(karim);
  // Not awaited, because the opening cannot end before the PIN is entered below. Until then `db`
  // stays null.
  const opening = device().boot();
  await platform.settle();
  expect(device().db).toBeNull();
  await lock().unlock(PIN);
  book = await opening;
  expect(customers(book)).toEqual(['Ayesha']);

  // Without the key the flush cannot seal Bilal and returns false. The change stays pending, so
  // the flush after unlocking stores it.
  lock().lock();
  addCustomer(book, 'Bilal');
  expect(await book.flush()).toBe(false);
  await lock().unlock(PIN);
  expect(await book.flush()).toBe(true);
});

test('a second tab says that the books are open and reads nothing of them until the first has closed', async () => {
  const first = await open(karim);
  await lock().setPin(PIN);
  addCustomer(first, 'Ayesha');

  // The second tab has the first one's storage. `startPage` points the globals at the new tab, so
  // `device()` and `lock()` now mean its units, while `first` still belongs to the old tab.
  const tab = platform.otherTab();
  startPage(tab);
  await signIn(karim);
  // The error is turned into a value at once, so that the refusal is not an unhandled rejection
  // while the clock is moved on.
  const refused = device()
    .boot()
    .catch((error) => error);
  await tab.settle();
  await lock().unlock(PIN);
  await tab.advance(2_000);
  expect(await refused).toMatchObject({ code: 'BOOK_OPEN_ELSEWHERE' });
  expect(device()).toMatchObject({ db: null, bootError: expect.stringContaining('open in another tab') });

  // Ayesha is flushed only after the second tab was refused. Finding her shows that the next
  // `boot` reads the store afresh.
  await first.flush();
  first.close();
  expect(customers(await device().boot())).toEqual(['Ayesha']);
});

// The first case is a small change. The second writes 2,000,000 zero bytes as hex, which makes
// 4,000,000 characters, so that the save writes a new image instead. Either way the other tab's
// opening has already begun and waits for the PIN, so whatever it read by then is out of date.
test.for([
  ['in changes', 'DELETE FROM settings'],
  ['in a new image', "INSERT INTO settings (key, value) VALUES ('notes', hex(zeroblob(2000000)))"],
] as const)('what another tab stores %s while the PIN is entered here is in the book that opens', async ([, more]) => {
  const first = await openSealed();
  addCustomer(first, 'Ayesha');
  expect(await first.flush()).toBe(true);

  const tab = platform.otherTab();
  startPage(tab);
  await signIn(karim);
  const opening = device().boot();
  await tab.settle();
  addCustomer(first, 'Bilal');
  first.run(more);
  expect(await first.flush()).toBe(true);
  first.close();
  await lock().unlock(PIN);
  expect(customers(await opening)).toEqual(['Ayesha', 'Bilal']);
});

test('a change that another tab writes over while the PIN is entered here is in the book that opens', async () => {
  const book = await openSealed();
  addCustomer(book, 'Ayesha');
  await book.flush();
  await session().release();
  const [key = [], change] = await openImages().transact('database', 'readwrite', async (transaction) => {
    const store = transaction.objectStore('database');
    // The place itself is a text, so an array key belongs to a part or a change of the book.
    const key = (await answerOf(store.getAllKeys())).find((key) => Array.isArray(key));
    const change: SealedBytes = await answerOf(store.get(key ?? []));
    // With a wrong iv the bytes cannot be decrypted. The waiting opening meets this record first;
    // the right one is put back under the same key before the PIN is entered. The list of keys
    // looks the same throughout, so only reading the value again finds Ayesha.
    store.put({ ...change, iv: 'an earlier try' }, key);
    return [key, change];
  });

  startPage(platform);
  await signIn(karim);
  const opening = device().boot();
  await platform.settle();
  await openImages().transact('database', 'readwrite', (transaction) => {
    transaction.objectStore('database').put(change, key);
  });
  await lock().unlock(PIN);
  expect(customers(await opening)).toEqual(['Ayesha']);
});

test('a saved book that cannot be read is not replaced by an empty one', async () => {
  const book = await open(karim);
  await lock().setPin(PIN);
  addCustomer(book, 'Ayesha');
  await book.flush();
  await session().release();

  startPage(platform);
  await signIn(karim);
  await lock().configure(SHOP);
  await lock().unlock(PIN);
  const connect = indexedDB.open.bind(indexedDB);
  const disk = vi.spyOn(indexedDB, 'open').mockImplementation((name) => {
    // Only the database of the books fails. Others still open, so the error comes from reading the
    // book and from nothing before it.
    if (name === 'dodevav-canonical') throw new Error('Internal error');
    return connect(name);
  });
  await expect(device().boot()).rejects.toThrow('Could not read the saved database: Internal error');
  expect(device().bootError).toContain('Internal error');
  disk.mockRestore();
  // The failure is not remembered: once the disk answers, the same device opens the book with its
  // content.
  expect(customers(await device().boot())).toEqual(['Ayesha']);
});

test('who signs in again waits for the book that is still being opened for the last session', async () => {
  const steps: string[] = [];
  // An opener that takes five seconds on the platform's clock and then fails, noting when it
  // begins and ends.
  const slow = createDeviceBook(platform, async ({ userId }) => {
    steps.push(`${userId} opens`);
    await platform.timers.wait(5_000);
    steps.push(`${userId} is done`);
    throw new Error('no book');
  });
  for (const userId of ['karim', 'bilal']) {
    await signIn(person(userId, SHOP));
    slow.boot().catch(() => {});
    await platform.settle();
  }
  // Ten seconds cover two openings of five, one after the other. Overlapping ones would put "bilal
  // opens" before "karim is done".
  await platform.advance(10_000);
  expect(steps).toEqual(['karim opens', 'karim is done', 'bilal opens', 'bilal is done']);
});

test('callers share one opening, and a business that was let go meanwhile gets no book', async () => {
  await signIn(karim);
  const late = device().boot();
  expect(device().boot()).toBe(late);
  let signingIn: unknown;
  vi.spyOn(LocalDatabase.prototype, 'migrate').mockImplementationOnce(() => {
    signingIn = signIn(person('karim', NEXT_DOOR));
    return { from: 0, to: 0, applied: [] };
  });
  vi.spyOn(LocalDatabase.prototype, 'assertUsable').mockImplementationOnce(() => {});
  await expect(late).rejects.toThrow('Session changed while opening the book');
  expect([device().db, globalThis.__ZARLEN_V6_LOCAL__]).toEqual([null, null]);

  await signingIn;
  const book = await device().boot();
  expect(await device().boot()).toBe(book);
  expect(globalThis.__ZARLEN_V6_LOCAL__?.identity.tenantId).toBe(NEXT_DOOR);
  expect(device().healthCheck()).toEqual({ ok: true, reason: 'operational' });
  // The owner is read from the exported image, so the book itself, and not only the page's state,
  // belongs to the business next door.
  expect(openSql(device().exportBytes()).get('SELECT tenant_id FROM device_book_owner')).toEqual({
    tenant_id: NEXT_DOOR,
  });
  // The book that came too late is closed: its business can be opened again.
  await open(karim);
});

/** Stores an image as releases without a book lock did. */
async function storePlain(key: string, sql: string) {
  const db = openSql();
  db.exec(sql);
  // The bare buffer goes into the store, without the record that surrounds a sealed image.
  const image = db.getDb().export().buffer;
  await openImages().transact('database', 'readwrite', (transaction) => {
    transaction.objectStore('database').put(image, key);
  });
}

// The first image names another business as its owner. The second has no owner table, only rows
// whose business is null or empty, which must not pass as this shop's. Its table name contains a
// quotation mark, so a check that puts names into SQL has to escape them.
test.each([
  [`CREATE TABLE device_book_owner (id, tenant_id); INSERT INTO device_book_owner VALUES (1, '${NEXT_DOOR}')`, 'book'],
  [`CREATE TABLE "a""b" (tenant_id TEXT); INSERT INTO "a""b" VALUES (NULL), ('')`, 'rows'],
])('an image of another business stays closed: %s', async (sql, what) => {
  await storePlain(`riridarez-${SHOP}.sqlite`, sql);
  await expect(open(karim)).rejects.toThrow(`Stored accounting ${what} belong`);
});

test('the single book of an older release opens for the business that owned the device, and for no other', async () => {
  await storePlain(
    'riridarez.sqlite',
    `CREATE TABLE sync_state (tenant_id TEXT PRIMARY KEY, last_pulled_seq INTEGER, last_success_at TEXT, status TEXT);
     INSERT INTO sync_state VALUES ('local', 7, NULL, 'idle'), ('${SHOP}', 9, NULL, 'idle')`,
  );
  // This record says which business owned the device. Next door therefore gets an empty book,
  // while Karim gets the old one, without the row marked 'local'.
  platform.storage.local.write('__zarlen_device_id', JSON.stringify({ tenantId: SHOP }));
  expect((await open(person('karim', NEXT_DOOR))).all('SELECT tenant_id FROM sync_state')).toEqual([]);
  const book = await open(karim);
  expect(book.all('SELECT tenant_id FROM sync_state')).toEqual([{ tenant_id: SHOP }]);
});

test('a new book starts from the schema of its release, which holds nothing of any business', async () => {
  const schemas: unknown[] = [];
  for (const [release, identity] of [
    ['6.7.6', karim],
    ['6.7.6', person('bilal', NEXT_DOOR)],
    ['6.7.7', karim],
  ] as const) {
    startPage(platform, release);
    const book = await open(identity);
    await vi.waitFor(async () => expect(await stored()).toMatchObject({ 'schema-template': { release } }));
    schemas.push(book.get('SELECT applied_at FROM local_schema_version')?.applied_at);
    await session().release();
  }
  // Each time is replaced by the position of its first occurrence. `[0, 0, 2]` means that the
  // second book took over the first one's schema, and that the new release made its own.
  expect(schemas.map((made) => schemas.indexOf(made))).toEqual([0, 0, 2]);
  const { 'schema-template': template } = await stored();
  // Read as latin1, each byte becomes one character, so plain text can be searched for in the
  // binary image.
  const bytes = Buffer.from((template as { bytes: Uint8Array }).bytes).toString('latin1');
  expect(bytes).toContain('sync_outbox');
  expect([SHOP, NEXT_DOOR, 'karim'].filter((id) => bytes.includes(id))).toEqual([]);
});

test.each(['browser', 'browser without a PIN', 'phone'])(
  'a book is kept beside and its place emptied: %s',
  async (where) => {
    if (where === 'phone') {
      platform = fakePlatform({ phone: fakePhone().bridge });
      startPage(platform);
    }
    const book = await open(karim);
    if (where === 'browser') await lock().setPin(PIN);
    addCustomer(book, 'Ayesha');
    // Colon, dot and space are dropped from the given label, which turns '17:40. a_b-c' into
    // '1740a_b-c'. Without a PIN the browser has no stored image to keep, so the answer is null.
    const name = where === 'browser without a PIN' ? null : `riridarez-${SHOP}.quarantine.1740a_b-c`;
    expect(await book.quarantineImage?.('17:40. a_b-c')).toBe(name);
    book.close();
    await book.discardStoredImage?.();
    device().db = null;
    expect(customers(await device().boot())).toEqual([]);
  },
);

test('changes wait beside the stored image while somebody sells, and go into it when the shop is quiet', async () => {
  const book = await openSealed();
  // In a tab that was left open an earlier release takes packed parts for damage, unless it fails before: over the length of this.
  const place = `riridarez-${SHOP}.sqlite`;
  const isLeftAlone = async () => !('bytes' in ((await stored())[place] as { sealedImage: object }).sealedImage);
  expect(await isLeftAlone()).toBe(true);
  // The place gets a `bytes` field on purpose. The last check of `isLeftAlone` can then hold only
  // if the place was written anew when the changes went into the image.
  const { sealedImage } = (await stored())[place] as { sealedImage: object };
  await openImages().transact('database', 'readwrite', (transaction) => {
    transaction.objectStore('database').put({ sealedImage: { ...sealedImage, bytes: new Uint8Array() } }, place);
  });
  const names: string[] = [];
  const keys = async () => Object.keys(await stored()).filter((key) => key.includes(SHOP)).length;
  for (let sale = 1; sale <= 120; sale += 1) {
    // Adding 1000 gives every number four digits, so sorting by name keeps the order of the sales,
    // from 1001 to 1120.
    names.push(`Customer ${sale + 1000}`);
    addCustomer(book, `Customer ${sale + 1000}`);
    expect(await book.flush()).toBe(true);
    // A key press each second shows that somebody is at work, which holds back the merging of
    // changes.
    platform.page.window.dispatchEvent(new Event('keydown'));
    await platform.advance(1_000);
  }
  /** Its id and its one part. */
  const image = 2;
  // 2 keys for the image and 120 for the sales make 122. After 30 seconds without a key press only
  // the 2 are left.
  expect(await keys()).toBe(image + 120);
  await platform.advance(30_000);
  await vi.waitFor(async () => expect(await keys()).toBe(image));
  expect(await isLeftAlone()).toBe(true);
  await session().release();
  expect(customers(await reopen())).toEqual(names);
});
