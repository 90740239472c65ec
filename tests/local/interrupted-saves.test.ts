/*
 * Runs the same small trading day on a browser store and a phone store, stops or fails one storage
 * write, then reopens what is left and compares it with the states the book went through. A run
 * without a fault first counts the writes, and later runs place each kind of fault at positions up
 * to that count. The counter from writing() is wrapped around the device's storage calls, so the
 * stores themselves need no knowledge of it. What trade() reports as saved is the lower bound for
 * what reopening has to find.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import initSqlJs, { type Database } from 'sql.js';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { BookFile, PART } from '../../public/local/book-file.ts';
import { createDeviceBookEncryption } from '../../public/local/device-book-encryption.ts';
import type { ImageStore } from '../../public/local/image-store.ts';
import { browserImageStore, IMAGES } from '../../public/local/image-store-browser.ts';
import { phoneImageStore } from '../../public/local/image-store-phone.ts';
import { openTracked, type TrackedDatabase } from '../../public/local/tracked-database.ts';
import { answerOf, indexedStore } from '../../public/platform/indexed-store.ts';
import { createBookLock } from '../../public/services/book/book-lock.ts';
import { toBase64 } from '../../public/shared/base64.ts';
import type { BookLock, SealedBytes } from '../../public/shared/book-lock.ts';
import { fakePhone } from '../fakes/phone.ts';
import { memoryDisk } from '../fakes/phone-disk.ts';
import { fakePlatform } from '../fakes/platform.ts';

/**
 * What lies on a device is the whole book as somebody was told that it is saved, or as it was a little later, whatever
 * interrupts the device at whichever write.
 */

const SQL = await initSqlJs();
const SHOP = 'shop';
const platform = fakePlatform();
let lock: BookLock;

// The browser devices share this lock, which exists only from here on. The device makers may
// therefore be called inside a test, but not while the test tables are being built.
beforeAll(async () => {
  lock = createBookLock(platform);
  await lock.configure(SHOP);
  await lock.setPin('482913');
});
beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

type Fault =
  /** The page, or the power, is gone before the write; a file may be there by half. */
  | 'cut before'
  /** The write has landed, and nobody hears of it. */
  | 'cut after'
  /** There is no room for this write and the next few. */
  | 'full';

/** Counts what is written, and lets it meet a fault. */
function writing(at = Infinity, fault: Fault = 'full') {
  let count = 0;
  let cut = () => {};
  // Tells the test that a cut has happened. The interrupted code can't tell it, as its own promise
  // stays open.
  const isCut = new Promise<'cut'>((resolve) => {
    cut = () => resolve('cut');
  });
  // A promise that never settles keeps the code behind the write from running on, as if the page
  // were gone. A rejection would let it handle an error that a dead page never sees.
  const forEver = () => new Promise<never>(() => {});
  return {
    isCut,
    count: () => count,
    // Each write takes its number when it is called, starting at 0, so writes that overlap still
    // get different numbers. The half argument says what an interrupted write leaves behind, by
    // default nothing.
    async pass<Result>(write: () => Promise<Result>, half = async () => {}): Promise<Result> {
      const number = count++;
      // With at = 5 and 'full', writes 0 to 4 pass, 5 to 8 throw, and from 9 on there is room
      // again. With a cut, nothing from 5 on returns.
      if (number < at || (fault === 'full' && number > at + 3)) return write();
      if (fault === 'full') throw new DOMException('No room', 'QuotaExceededError');
      // Only the write that meets the cut may leave something behind. Later ones reach the lines
      // below without touching the storage.
      if (number === at) await (fault === 'cut before' ? half() : write());
      cut();
      return forEver();
    },
  };
}

type Writes = ReturnType<typeof writing>;

interface Device {
  /** Takes away what lies there under such a name. */
  lose(end: RegExp): Promise<void>;
  open(writes?: Writes): ImageStore;
  /** Stores an image as earlier releases did. */
  storeOld(image: Uint8Array<ArrayBuffer>): Promise<void>;
}

/** Earlier releases stored their pieces as they were. */
function* unpacked(image: Uint8Array<ArrayBuffer>) {
  // The last piece is shorter if the length is no multiple of PART, and an empty image yields no
  // piece.
  for (let at = 0; at < image.length; at += PART) yield image.subarray(at, at + PART);
}

const devices: Record<string, () => Device> = {
  browser() {
    // A new factory for each device gives each run an empty database, so nothing is left over from
    // the run before.
    vi.stubGlobal('indexedDB', new IDBFactory());
    const images = indexedStore(platform.timers, { name: 'dodevav-canonical', stores: { [IMAGES]: {} } });
    return {
      open(writes = writing()) {
        // Only transactions that may write are counted. An IndexedDB transaction lands whole or
        // not at all, so no half is passed here, and 'cut before' leaves the old content.
        const watched: typeof images = {
          transact: (stores, mode, work) =>
            mode === 'readwrite'
              ? writes.pass(() => images.transact(stores, mode, work))
              : images.transact(stores, mode, work),
        };
        return browserImageStore(watched, lock, SHOP, ['book'], PART);
      },
      // Goes to the store directly and not through a counter, so damage done on purpose isn't
      // taken for a write of the day.
      lose: (end) =>
        images.transact(IMAGES, 'readwrite', async (transaction) => {
          const store = transaction.objectStore(IMAGES);
          // String() joins the parts of an array key with commas, which is why the patterns of the
          // tests allow a comma before the number.
          for (const key of await answerOf(store.getAllKeys())) if (end.test(String(key))) store.delete(key);
        }),
      async storeOld(image) {
        const place = 'book.sqlite';
        const sealed: SealedBytes[] = [];
        for (const piece of unpacked(image)) {
          const [first] = sealed;
          // The first piece is sealed under the plain place, and each later one under a name with
          // the first iv and its own index, so the third gets "/2". The pieces have to be sealed
          // one after another, because the first iv must be known.
          sealed.push(await lock.sealBytes(first ? `${place}.${first.iv}/${sealed.length}` : place, piece));
        }
        const [{ alg, iv }, ...rest] = sealed as [SealedBytes, ...SealedBytes[]];
        // The pieces lie in one Blob without marks between them. The sizes of the later ones tell
        // where to cut, and what remains is the first.
        const more = rest.map(({ iv, bytes }) => ({ iv, size: bytes.length }));
        const sealedImage = { alg, iv, bytes: new Blob(sealed.map(({ bytes }) => bytes)), more };
        await images.transact(IMAGES, 'readwrite', (transaction) => {
          transaction.objectStore(IMAGES).put({ sealedImage }, place);
        });
      },
    };
  },
  phone() {
    const { bridge } = fakePhone({ disk: memoryDisk() });
    const files = bridge.files as NonNullable<typeof bridge.files>;
    const on = (phone: typeof bridge) => createDeviceBookEncryption({ ...platform, phone });
    return {
      open(writes = writing()) {
        // Writing, renaming and deleting are counted one by one, since a phone has no transaction
        // around them. Only a write can leave a half file; a rename or a deletion that is cut
        // before it happens changes nothing.
        const watched: typeof files = {
          ...files,
          write: (folder, path, data) =>
            writes.pass(
              () => files.write(folder, path, data),
              () => files.write(folder, path, data.slice(0, data.length / 2)),
            ),
          rename: (...args) => writes.pass(() => files.rename(...args)),
          delete: (...args) => writes.pass(() => files.delete(...args)),
        };
        // The encryption gets the watched files as well, so whatever it writes through them is
        // counted and can meet a fault too.
        return phoneImageStore(watched, on({ ...bridge, files: watched }), ['book']);
      },
      async lose(end) {
        for (const path of await files.list('DATA', '')) if (end.test(path)) await files.delete('DATA', path);
      },
      async storeOld(image) {
        const encryption = on(bridge);
        const key = await encryption.deriveEncryptionKey('book');
        await files.write('DATA', 'book.db.enc', await encryption.encryptData(toBase64(image), key));
      },
    };
  },
};

/** A little shop whose sales change all parts of its book. */
const START = `CREATE TABLE sale (id INTEGER PRIMARY KEY); CREATE TABLE page (id INTEGER PRIMARY KEY, sale, t);
  WITH RECURSIVE row (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM row WHERE n < 200)
  INSERT INTO page SELECT n, 0, randomblob(3500) FROM row`;

/**
 * One transaction for each sale, so a stored book holds a sale whole or not at all. Sale 1 marks
 * pages 37 and 137, sale 2 marks 74 and 174; the changes are thus spread over the file, and the
 * added blob makes it grow.
 */
function sell(database: Database, number: number): void {
  database.run(`BEGIN; INSERT INTO sale VALUES (${number});
    UPDATE page SET sale = ${number} WHERE id % 100 = ${(number * 37) % 100};
    INSERT INTO page (sale, t) VALUES (${number}, randomblob(30000)); COMMIT`);
}

/**
 * Leaves out the blobs, because randomblob gives other bytes when the same sales are replayed. The
 * count of sales differs after each sale, so no two states of a replay are equal.
 */
const stateOf = (database: Database) =>
  database.exec('SELECT COUNT(*), MAX(id), (SELECT group_concat(sale) FROM page) FROM sale')[0]?.values.join() ?? '';

/** A day: sales alone, sales beside each step of the renewal, a quiet renewal, and one more. */
async function trade(store: ImageStore, book: TrackedDatabase, said: (sales: number) => void): Promise<void> {
  let sales = 0;
  // A renewal that fails gives a word instead of an error, so the shop goes on trading after a
  // full disk.
  const renew = () => store.renew(book).catch(() => 'failed');
  /** What comes between finds a sale in the book that is not saved yet. */
  async function selling<Result>(between?: () => Promise<Result>): Promise<Result | undefined> {
    // The number is kept for this sale, as another one may raise the shared counter before the
    // save ends. A failed save is passed over without a word: said() hears only of saves that
    // succeeded.
    const number = ++sales;
    sell(book.database, number);
    const result = await between?.();
    await store.save(book).then(
      () => said(number),
      () => {},
    );
    return result;
  }
  for (let sale = 0; sale < 2; sale += 1) await selling();
  // Steps go in threes: a renewal between a sale and its save, a renewal at the same time as a
  // sale, and a renewal alone. A failed renewal is tried again in the next step, up to 15 steps in
  // all.
  for (let step = 0, renewal: string | undefined = ''; renewal !== 'done' && step < 15; step += 1) {
    if (step % 3 === 0) renewal = await selling(renew);
    else [renewal] = await Promise.all([renew(), step % 3 === 1 ? selling() : null]);
  }
  while ((await renew()) === 'under way');
  await selling();
}

/** The state of the book after each sale. */
const states = (() => {
  // Replaying the sales is slow and the many runs start from the same image, so the list is kept.
  const known = new Map<string, string[]>();
  return (image: Uint8Array) => {
    const key = String(image.length);
    const all = known.get(key) ?? [];
    if (all.length === 0) {
      const database = new SQL.Database(image);
      // Index 0 is the book before any sale, so the index of a state is its number of sales.
      all.push(stateOf(database));
      // Twenty is enough: a day has 2 sales, then at most 10 in its 15 steps, then 1 more, which
      // makes 13.
      for (let sale = 1; sale <= 20; sale += 1) {
        sell(database, sale);
        all.push(stateOf(database));
      }
      database.close();
      known.set(key, all);
    }
    return all;
  };
})();

/**
 * Made once, because START fills the pages with random bytes and each run has to begin with the
 * same book.
 */
const shop = (() => {
  const database = new SQL.Database();
  database.run(START);
  return database.export() as Uint8Array<ArrayBuffer>;
})();

async function reopen(device: Device, writes?: Writes) {
  const store = device.open(writes);
  const file = await store.load();
  return { store, file, book: openTracked(SQL, file ?? undefined) };
}

test.each([
  ['browser', 'a new book'],
  ['browser', 'a book of an earlier release'],
  ['browser', 'a book in parts of an earlier release'],
  ['phone', 'a new book'],
  ['phone', 'a book of an earlier release'],
  ['phone', 'a book in parts of an earlier release'],
])('on a %s %s is whole and has all that was said to be saved, wherever it is interrupted', async (where, which) => {
  const makeDevice = devices[where] as () => Device;

  async function day(at?: number, fault?: Fault) {
    const device = makeDevice();
    const first = openTracked(SQL, BookFile.of(shop));
    // The starting book is stored without a fault and without being counted, so write 0 is the
    // first one after reopening.
    if (which === 'a book of an earlier release') await device.storeOld(shop);
    else await device.open().save(which === 'a new book' ? first : { ...first, image: () => unpacked(shop) });
    const writes = writing(at, fault);
    const { store, book } = await reopen(device, writes);
    let saved = 0;
    const said = (sales: number) => {
      saved = sales;
    };
    // After a cut trade() stays open for good, and only isCut ends the race. A full disk lets the
    // day run to its end, since its errors are caught on the way.
    const end = await Promise.race([trade(store, book, said).then(() => 'ended'), writes.isCut]);
    const saidBefore = saved;
    const { book: found } = await reopen(device);
    expect(found.database.exec('PRAGMA integrity_check')[0]?.values).toEqual([['ok']]);
    // A state that no replay knows gives -1, which fails even if nothing was said to be saved.
    // More sales than were reported are fine: a write can land without anybody hearing of it.
    const sales = states(shop).indexOf(stateOf(found.database));
    expect(sales, `${fault} at write ${at}: ${saidBefore} were saved`).toBeGreaterThanOrEqual(saidBefore);
    return { end, sales, count: writes.count(), device };
  }

  // The run without a fault finds out how many writes there are to interrupt. The two lower limits
  // keep the loop below from passing on a day in which hardly anything happened.
  const { count, sales } = await day();
  expect(sales).toBeGreaterThan(4);
  expect(count).toBeGreaterThan(10);
  for (const fault of ['cut before', 'cut after', 'full'] as const) {
    // A phone's files are written as text, which takes far longer.
    const every = where === 'phone' && fault !== 'cut before' ? 5 : 1;
    for (let at = 0; at < count; at += every) await day(at, fault);
  }
});

test.each(
  ['browser', 'phone'].flatMap((where) =>
    [/part,?0$/, /part,?1$/, /part,?\d$/, /[.,]2$/].map((lost): [string, RegExp] => [where, lost]),
  ),
)('on a %s a book that lacks %s is damaged, never a smaller one', async (where, lost) => {
  const device = (devices[where] as () => Device)();
  const store = device.open();
  const book = openTracked(SQL, BookFile.of(shop));
  // Each save comes before the sale of its round, so four saves store the book with three sales,
  // and the fourth sale is only in memory.
  for (let sale = 1; sale < 5; sale += 1) {
    await store.save(book);
    sell(book.database, sale);
  }
  await device.lose(lost);
  // If the book opens in spite of the loss, the result is its state and not an error code, and the
  // last check fails. That also happens if a pattern finds nothing to delete.
  const opening = reopen(device).then(({ book }) => stateOf(book.database));
  const why = await opening.catch((error) => error.code);
  // The engine's own word for it gets the same code when a book is opened.
  expect(['BOOK_DAMAGED', 'SQLITE_CORRUPT']).toContain(why);
});

test.each(['browser', 'phone'])(
  'on a %s the book of an earlier release is stored in parts before anything is sold',
  async (where) => {
    const device = (devices[where] as () => Device)();
    await device.storeOld(shop);
    const { store, book } = await reopen(device);
    // The renewal is done in portions, so it is asked for again until it answers something other
    // than 'under way'.
    let renewal = await store.renew(book);
    while (renewal === 'under way') renewal = await store.renew(book);
    expect([renewal, store.burden()]).toEqual(['done', 0]);
    expect(stateOf((await reopen(device)).book.database)).toBe(stateOf(book.database));
  },
);
