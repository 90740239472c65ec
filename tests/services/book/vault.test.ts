/*
 * Drives the vault over its places, the indexed store, the phone's files and local storage, and
 * checks which of them hold a book after saves, refusals, clearing and locking. Every test starts
 * with a new store, disk, phone and platform; those that need a browser without files assign
 * `platform` and `vault` anew. A further vault on the same platform plays the page after a reload
 * or another tab: it knows nothing but what the places hold. Local storage is written with a
 * delay, so the clock is often moved before it is looked at. Large books are also checked by
 * counting the parts that were written.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createBookLock } from '../../../public/services/book/book-lock.ts';
import { createVault } from '../../../public/services/book/vault.ts';
import type { Vault } from '../../../public/shared/vault.ts';
import { fakePhone } from '../../fakes/phone.ts';
import { memoryDisk, type PhoneDisk } from '../../fakes/phone-disk.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const KEY = 'dodevav_book_v1:shop';
const FILE = `DATA/vault/${KEY}.json`;

let disk: PhoneDisk;
let phone: ReturnType<typeof fakePhone>;
let platform: FakePlatform;
let vault: Vault;

beforeEach(() => {
  // Databases live in their factory, so a new one is an empty store. Tests use the same step to
  // play a browser whose store was cleared.
  vi.stubGlobal('indexedDB', new IDBFactory());
  disk = memoryDisk();
  phone = fakePhone({ disk });
  platform = fakePlatform({ phone: phone.bridge });
  vault = createVault(platform);
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Reads local storage past the vault, which shows what was really written and not what the vault
 * remembers.
 */
const painted = () => platform.storage.local.readJson(KEY);
/**
 * Only opening fails, so this is used with a vault that hasn't opened the store yet.
 */
const breakIndexedStore = () =>
  vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new Error('Internal error');
  });

async function setPin() {
  const lock = createBookLock(platform);
  vi.stubGlobal('ZarlenBookLock', lock);
  // The business is named before the PIN is set, because the key belongs to that business.
  await lock.configure('shop');
  await lock.setPin('482916');
  return lock;
}

test('each place keeps a copy, and any one of them brings the book back', async () => {
  expect(vault.backends()).toEqual(['indexeddb', 'filesystem', 'localstorage']);
  expect(await vault.load(KEY)).toEqual({ found: false, payload: null, from: null, saved_at: null });

  const saved_at = platform.clock.iso();
  expect(await vault.save(KEY, ['tea'])).toEqual({
    ok: true,
    wrote: ['indexeddb', 'filesystem', 'localstorage'],
    failed: [],
    saved_at,
    sealed: false,
  });
  const found = { found: true, payload: ['tea'], saved_at, stale: [], plain: true, sessionOnly: false };
  expect(await vault.load(KEY)).toEqual({ ...found, from: 'indexeddb', missing: [] });

  // The vault is made anew as well, so that it opens the empty store and keeps no connection to
  // the old one.
  vi.stubGlobal('indexedDB', new IDBFactory());
  const cleared = createVault(platform);
  expect(await cleared.load(KEY)).toEqual({ ...found, from: 'filesystem', missing: ['indexeddb'] });
  // A file that breaks off in the middle counts as missing, so the search goes on to local
  // storage.
  await disk.set(FILE, '{"v":1,');
  expect(await cleared.load(KEY)).toMatchObject({ from: 'localstorage', missing: ['indexeddb', 'filesystem'] });
});

test('local storage is written at most every 15 seconds, and when the page is left', async () => {
  await vault.save(KEY, 1);
  await platform.advance(5_000);
  // At 5,000 ms the write is only planned, yet local storage is listed as written. It still holds
  // 1 at 14,999 ms and gets 2 at 15,000.
  expect((await vault.save(KEY, 2)).wrote).toContain('localstorage');
  await vault.save('other', 2);
  await platform.advance(9_999);
  expect(painted()).toMatchObject({ payload: 1 });
  await platform.advance(1);
  expect(painted()).toMatchObject({ payload: 2 });
  expect(platform.storage.local.readJson('other')).toMatchObject({ payload: 2 });

  await vault.save(KEY, 3);
  // Once the page is hidden its timers may never run again, so the waiting write is made at once.
  platform.turn('hidden');
  expect(painted()).toMatchObject({ payload: 3 });
});

describe('a place that refuses a save', () => {
  test('loses its outdated copy when another place took it', async () => {
    await vault.save(KEY, 1);
    // After 15 seconds local storage may be written at once, so its refusal is part of this save's
    // answer.
    await platform.advance(15_000);
    // Writes alone are refused; removing is still possible, and this is how the outdated copy
    // goes.
    platform.storage.local.refuses = 'writes';
    const error = 'The quota has been exceeded.';
    expect(await vault.save(KEY, 2)).toMatchObject({
      ok: true,
      wrote: ['indexeddb', 'filesystem'],
      failed: [{ name: 'localstorage', ok: false, error }],
    });
    platform.storage.local.refuses = 'nothing';
    expect(painted()).toBeUndefined();
  });

  test('loses it also when the refusal comes late', async () => {
    await vault.save(KEY, 1);
    // This save falls within the 15 seconds, so its write is put off and refused only after the
    // save was answered.
    await vault.save(KEY, 2);
    platform.storage.local.refuses = 'writes';
    await platform.advance(15_000);
    platform.storage.local.refuses = 'nothing';
    expect(painted()).toBeUndefined();
  });

  // An outdated copy may go only once a newer one is held elsewhere. Here all three places refuse,
  // and removing the old copies would lose the book.
  test('keeps the last good copy when nobody took it', async () => {
    await vault.save(KEY, 1);
    breakIndexedStore();
    await phone.controls.fail('storage full');
    platform.storage.local.refuses = 'writes';
    const restarted = createVault(platform);
    expect(await restarted.save(KEY, 2)).toMatchObject({ ok: false, wrote: [], failed: { length: 3 } });
    platform.storage.local.refuses = 'nothing';
    expect(painted()).toMatchObject({ payload: 1 });
    // The indexed store still can't be opened, so the old book comes from the phone's files, which
    // refuse to be written but can be read.
    expect(await restarted.load(KEY)).toMatchObject({ payload: 1, from: 'filesystem' });
  });
});

test('where local storage is the only place, nothing is called saved before it is written', async () => {
  breakIndexedStore();
  // A platform without a phone has no files, so with the broken store only local storage is left.
  platform = fakePlatform();
  vault = createVault(platform);
  await vault.save(KEY, 1);
  // The second save follows at once, yet isn't put off by the 15 seconds: no other place has the
  // book, so `ok` has to wait for this write.
  expect(await vault.save(KEY, 2)).toMatchObject({ ok: true, wrote: ['localstorage'] });
  expect(painted()).toMatchObject({ payload: 2 });
  platform.storage.local.refuses = 'writes';
  expect(await vault.save(KEY, 3)).toMatchObject({ ok: false });
});

test('a place that gives no answer may hold the book, and is asked again', async () => {
  await vault.save(KEY, 1);
  // With the file and the local copy gone, the indexed store alone has the book.
  await disk.delete(FILE);
  platform.storage.local.remove(KEY);
  const restarted = createVault(platform);
  const broken = breakIndexedStore();
  // Silence isn't absence. The place is listed as unanswered, so the caller can tell a book that
  // wasn't reached from one that doesn't exist.
  expect(await restarted.load(KEY)).toMatchObject({ found: false, unanswered: ['indexeddb'] });
  broken.mockRestore();
  expect(await restarted.load(KEY)).toMatchObject({ payload: 1 });
});

test('a removed book stays removed', async () => {
  await vault.save(KEY, 1);
  // This save is still running when the removal starts. Neither its end nor a write to local
  // storage that was put off may bring the book back, hence the 15 seconds below.
  const saving = vault.save(KEY, 2);
  expect(await vault.remove(KEY)).toBe(true);
  await saving;
  await platform.advance(15_000);
  expect(painted()).toBeUndefined();
  expect(await vault.load(KEY)).toMatchObject({ found: false });
});

test('the last save wins, also after the device’s clock was set back', async () => {
  await vault.save(KEY, 'old');
  // This platform has no phone and a local storage of its own, but shares the indexed store. So
  // the other vault's file and local copy become stale.
  const earlier = fakePlatform({ now: '2020-01-01T00:00:00.000Z' });
  const later = createVault(earlier);
  // Loading shows this vault the date of the newest copy, and its saves are dated after that. With
  // the clock's own year 2020 the new book would lose against the old one.
  await later.load(KEY);
  await Promise.all([later.save(KEY, 'new'), later.save(KEY, 'newest')]);
  expect(await later.load(KEY)).toMatchObject({ payload: 'newest', from: 'indexeddb' });
  expect(await vault.load(KEY)).toMatchObject({
    payload: 'newest',
    saved_at: '2026-03-02T09:00:00.002Z',
    stale: ['filesystem', 'localstorage'],
  });
});

describe('with a book lock', () => {
  test('a browser without a PIN keeps the book in the memory of the page', async () => {
    platform = fakePlatform();
    const lock = createBookLock(platform);
    vi.stubGlobal('ZarlenBookLock', lock);
    await lock.configure('shop');
    vault = createVault(platform);
    const book = { sales: [1] };
    expect(await vault.save(KEY, book)).toMatchObject({
      ok: true,
      wrote: ['session'],
      sealed: false,
      sessionOnly: true,
    });
    // The book is changed after the save, and the copy in memory must not change with it.
    book.sales.length = 0;
    expect(await vault.load(KEY)).toMatchObject({ payload: { sales: [1] }, from: 'session', plain: true });
    // The memory belongs to one vault, so a second one, like a reloaded page, finds nothing.
    expect(await createVault(platform).load(KEY)).toMatchObject({ found: false });

    await lock.setPin('482916');
    // From the PIN on, the same vault writes to the disk, and sealed.
    expect(await vault.save(KEY, book)).toMatchObject({ wrote: ['indexeddb', 'localstorage'], sealed: true });
    expect(await vault.load(KEY)).toMatchObject({ payload: book, from: 'indexeddb' });
  });

  test('nothing readable is left on the device, and a locked book is never an empty one', async () => {
    // This first save is made without a lock, so it leaves readable copies that the sealed ones
    // have to replace.
    await vault.save(KEY, 'secret');
    const lock = await setPin();
    await vault.save(KEY, 'secret');
    // The sealed copy reaches local storage only after the delay; until then the readable one
    // could still be there.
    await platform.advance(15_000);
    expect(`${await disk.get(FILE)}${platform.storage.local.read(KEY)}`).not.toContain('secret');

    // A plain copy of an earlier time lies about.
    platform.storage.local.write(KEY, JSON.stringify({ v: 1, saved_at: '2020-01-01T00:00:00.000Z', payload: 'old' }));
    lock.lock();
    await expect(vault.save(KEY, 'empty')).rejects.toMatchObject({ code: 'BOOK_LOCKED' });
    // Besides `found: false` the answer says `locked`, so that nobody takes the book for missing
    // and starts an empty one.
    expect(await vault.load(KEY)).toMatchObject({ found: false, locked: true, payload: null, from: 'indexeddb' });
    await lock.unlock('482916');
    // Opened again, the sealed copy wins by its date, and the plain one of 2020 is named as stale.
    expect(await vault.load(KEY)).toMatchObject({ payload: 'secret', stale: ['localstorage'] });
  });

  test('a book is sealed with the key of its own business, however long its save takes', async () => {
    const lock = await setPin();
    const saving = vault.save(KEY, 'ours');
    // The business changes while the save is still running. The save has to go on with the key of
    // the business it began under.
    await lock.configure('other shop');
    await saving;
    await lock.setPin('482916');
    // The PIN is the same for both businesses, and still the book doesn't open: the key depends on
    // the business, not on the PIN alone.
    await expect(vault.load(KEY)).rejects.toMatchObject({ code: 'BOOK_UNREADABLE' });
    await lock.configure('shop');
    await lock.unlock('482916');
    expect(await vault.load(KEY)).toMatchObject({ payload: 'ours' });
  });
});

describe('a large book costs one writing for each change:', () => {
  const writings = () => {
    const puts = vi.spyOn(IDBObjectStore.prototype, 'put');
    // The parts of a large book have arrays as keys, so comparing with the plain key counts only
    // the record of the book itself.
    return () => puts.mock.calls.filter(([, key]) => key === KEY).length;
  };
  // The spies sit on the prototype of the store, so a new factory doesn't remove them.
  afterEach(() => vi.restoreAllMocks());

  test('the same again is written only where a copy has gone', async () => {
    await setPin();
    const count = writings();
    for (const _ of [1, 2, 3]) expect(await vault.save(KEY, ['tea'])).toMatchObject({ ok: true, failed: [] });
    expect(count()).toBe(1);
    await disk.delete(FILE);
    await vault.save(KEY, ['tea']);
    // The lost file makes the unchanged book be written again, in the indexed store too, which
    // gives the count of 2.
    expect([count(), await disk.get(FILE)]).toEqual([2, expect.stringContaining('sealed')]);
    // Another tab may have had the book meanwhile.
    await createVault(platform).save(KEY, ['rice']);
    // Loading lets this vault notice the other one's book. The save that follows equals its own
    // last one, and would otherwise pass for already written.
    await vault.load(KEY);
    await vault.save(KEY, ['tea']);
    expect(await createVault(platform).load(KEY)).toMatchObject({ payload: ['tea'] });
  });

  test('of saves that wait for one another the last is written, and stands for all', async () => {
    await setPin();
    const count = writings();
    // All three start before the first is finished, so they can be answered by one write of the
    // last.
    const answers = await Promise.all(
      [['tea'], ['tea', 'rice'], ['tea', 'rice', 'oil']].map((one) => vault.save(KEY, one)),
    );
    expect([count(), answers.every(({ ok }) => ok)]).toEqual([1, true]);
    expect(await vault.load(KEY)).toMatchObject({ payload: { length: 3 } });
  });

  test('one that comes too late to be sealed, or is removed, takes none with it', async () => {
    const lock = await setPin();
    // This save was asked for before the lock closed, so it is still sealed and kept; the one
    // after it is refused.
    const sale = vault.save(KEY, ['sale']);
    lock.lock();
    await expect(vault.save(KEY, ['later'])).rejects.toMatchObject({ code: 'BOOK_LOCKED' });
    expect(await sale).toMatchObject({ ok: true });
    await lock.unlock('482916');
    expect(await vault.load(KEY)).toMatchObject({ payload: ['sale'] });

    // The order of the calls counts: the removal takes the first save with it, but not the one
    // that was asked for after it.
    const all = [vault.save(KEY, 1), vault.remove(KEY), vault.save(KEY, 2)];
    await Promise.all(all);
    expect(await vault.load(KEY)).toMatchObject({ payload: 2 });
  });

  test('a place that refuses the last gets the one before it', async () => {
    platform = fakePlatform();
    vault = createVault(platform);
    await setPin();
    const puts = vi.spyOn(IDBObjectStore.prototype, 'put');
    // Without files and with local storage refusing, the indexed store alone can take the book.
    platform.storage.local.refuses = 'writes';
    // Only the first put fails. That both saves still end well shows that the vault tries the
    // store again.
    puts.mockImplementationOnce(() => {
      throw new DOMException('Full', 'QuotaExceededError');
    });
    const [first] = await Promise.all([vault.save(KEY, ['sale']), vault.save(KEY, ['sale', 'more'])]);
    expect(first).toMatchObject({ ok: true });
    expect(await vault.load(KEY)).toMatchObject({ payload: ['sale', 'more'] });
  });

  test('local storage isn’t tried above a megabyte, unless it is the only place', async () => {
    await setPin();
    // A small book goes first, so that local storage has a copy that the large one makes outdated.
    await vault.save(KEY, 'small');
    await platform.advance(15_000);
    const large = 'x'.repeat(1_000_001);
    // `failed` is empty because local storage was passed over, not because it took the book. Its
    // old copy still has to go.
    expect(await vault.save(KEY, large)).toMatchObject({ wrote: ['indexeddb', 'filesystem'], failed: [] });
    expect(painted()).toBeUndefined();
    breakIndexedStore();
    platform = fakePlatform();
    vault = createVault(platform);
    expect(await vault.save(KEY, large)).toMatchObject({ wrote: ['localstorage'] });
    // An error becomes text here, so a failure shows its message in the comparison.
    expect(await vault.load(KEY).catch(String)).toMatchObject({ payload: large });
  });

  test('one that an earlier release sealed as text still opens', async () => {
    const lock = await setPin();
    await vault.save(KEY, 'new');
    const sealed = await lock.seal(KEY, 'old');
    const open = indexedDB.open('dodevav_vault', 1);
    await new Promise((resolve) => {
      open.onsuccess = () => {
        // The record is put into the store past the vault, with its sealed content as text. Its
        // date of 2030 makes it newer than the book just saved, so it has to be the one that
        // opens.
        const put = open.result.transaction('kv', 'readwrite').objectStore('kv');
        put.put({ v: 2, saved_at: '2030-01-01T00:00:00.000Z', sealed }, KEY).onsuccess = resolve;
      };
    });
    expect(await vault.load(KEY)).toMatchObject({ payload: 'old', from: 'indexeddb' });
  });
});

describe('a large book lies in parts:', () => {
  interface Row {
    no: string;
    st?: string;
  }
  const bookOf = (count: number) => {
    const invoices: Row[] = Array.from({ length: count }, (_, at) => ({ no: `INV-${at}` }));
    return { v: 1, tenantId: 'shop', data: { invoices, bills: [{ no: 'BILL-1' }] } };
  };
  /** How many rows went to the indexed store since the last call. */
  const writtenParts = () => {
    const puts = vi.spyOn(IDBObjectStore.prototype, 'put');
    // `splice(0)` empties the list of calls, so each count starts where the one before ended.
    // Array keys belong to parts, the plain key to the record that names them.
    return () => puts.mock.calls.splice(0).filter(([, key]) => Array.isArray(key)).length;
  };
  // Gives two counts, the parts in the indexed store and those among the phone's files, which have
  // to agree wherever both took the book.
  const partsOnDisk = async () => {
    const places = await new Promise<IDBValidKey[]>((resolve) => {
      const open = indexedDB.open('dodevav_vault', 1);
      open.onsuccess = () => {
        const all = open.result.transaction('kv').objectStore('kv').getAllKeys();
        all.onsuccess = () => resolve(all.result);
      };
    });
    const files = await phone.bridge.files?.list('DATA', 'vault');
    return [places.filter(Array.isArray).length, files?.filter((name) => name.includes('.part.')).length ?? 0];
  };
  afterEach(() => vi.restoreAllMocks());

  test.each([true, false])(
    'a change costs its own part, and any place has the whole book; sealed: %s',
    async (sealed) => {
      if (sealed) await setPin();
      const written = writtenParts();
      const saved = bookOf(3_000);
      expect(await vault.save(KEY, saved)).toMatchObject({ wrote: ['indexeddb', 'filesystem'], failed: [], sealed });
      // The 3,000 invoices make six parts in either place. The single bill gets no part of its
      // own.
      expect([written(), await partsOnDisk()]).toEqual([6, [6, 6]]);

      // The page goes on with what it has read.
      vault = createVault(platform);
      // The new vault has to take over the parts as it read them. If it didn't know them, the
      // first small change would write the whole book again.
      const { payload: book } = (await vault.load(KEY)) as { payload: typeof saved };
      expect(book).toEqual(saved);
      const { invoices } = book.data;
      // Sales come one by one, at the front; downloads at the end.
      for (const no of ['A', 'B', 'C']) {
        invoices.unshift({ no });
        invoices.push({ no: `${no}2` });
        await vault.save(KEY, book);
        // One row at the front and one at the end cost two parts. The rows between have all moved
        // by one, and still their parts aren't written again.
        expect(written()).toBe(2);
      }
      Object.assign(invoices[1_700] ?? {}, { st: 'void' });
      invoices.splice(700, 1);
      await vault.save(KEY, book);
      // A change and a removal in the middle break the parts around them into smaller ones: six
      // are written, and either place then has 14.
      expect([written(), await partsOnDisk()]).toEqual([6, [14, 14]]);
      await vault.save(KEY, book);
      expect(written()).toBe(0);
      // What changes again lies in a smaller part by now.
      Object.assign(invoices[1_701] ?? {}, { st: 'void' });
      // After the removal at 700 this row lies two behind the one voided above, so it is in a part
      // that is small already. Just that part is replaced, and the number stays 14.
      await vault.save(KEY, book);
      expect([written(), await partsOnDisk()]).toEqual([1, [14, 14]]);

      expect(await createVault(platform).load(KEY)).toMatchObject({ payload: book, from: 'indexeddb' });
      vi.stubGlobal('indexedDB', new IDBFactory());
      const cleared = createVault(platform);
      // Local storage is listed as missing too: a book in parts lies in the other places alone.
      expect(await cleared.load(KEY)).toMatchObject({
        payload: book,
        from: 'filesystem',
        missing: ['indexeddb', 'localstorage'],
      });
    },
  );

  test('a save of named rows has these and new ones; the others stay as they were saved, until all are compared', async () => {
    await setPin();
    const book = bookOf(3_000);
    await vault.save(KEY, book);
    const { invoices } = book.data;
    const saved = structuredClone(book);
    // The two rows are far apart, so they lie in different parts, and saving one can't carry the
    // other along by chance.
    const [sold, other] = [invoices[700], invoices[2_100]];
    Object.assign(sold ?? {}, { st: 'sold' });
    Object.assign(other ?? {}, { st: 'void' });
    invoices.unshift({ no: 'new' });
    // Only the sold row is named. The new one at the front is saved as well, while the voided one
    // stays as it was.
    await vault.save(KEY, book, new Set([sold]));
    // The change goes in before the new row is put in front, because after that index 700 would be
    // another invoice.
    Object.assign(saved.data.invoices[700] ?? {}, { st: 'sold' });
    saved.data.invoices.unshift({ no: 'new' });
    expect(await createVault(platform).load(KEY)).toMatchObject({ payload: saved });
    // Without named rows everything is compared, and the voided row is found at last.
    await vault.save(KEY, book);
    expect(await createVault(platform).load(KEY)).toMatchObject({ payload: book });
  });

  test('the look for a change that nobody named comes to its end, however many sales are saved meanwhile', async () => {
    const book = bookOf(3_000);
    const { invoices } = book.data;
    let now = 0;
    // Time passes only when a marked row is read: 10 ms for the first of every 500, which uses up
    // the turn after about one part.
    vi.spyOn(platform.clock, 'elapsed').mockImplementation(() => now);
    // To look at it takes a part's whole turn.
    for (const row of invoices.filter((_, at) => at % 500 === 0)) {
      const { no } = row;
      const read = () => {
        now += 10;
        return no;
      };
      Object.defineProperty(row, 'no', { enumerable: true, get: read });
    }
    await vault.save(KEY, book);
    let sold = 0;
    const rest = async () => {
      sold += 1;
      invoices.unshift({ no: `S-${sold}` });
      // The empty set says that no old row has changed, so these saves don't look for it
      // themselves.
      await vault.save(KEY, book, new Set());
      // Ends the look after 100 sales, so a look that starts over with each sale fails the test
      // instead of running forever.
      return sold < 100;
    };
    // Fewer than 20 sales in between show that the look goes on from where it was, though each
    // sale moves all rows by one.
    expect([await vault.isAsSaved(KEY, rest), sold < 20]).toEqual([true, true]);
    // No save was told of this change, so the look has to find it, even in the last row.
    Object.assign(invoices.at(-1) ?? {}, { st: 'void' });
    expect(await vault.isAsSaved(KEY, rest)).toBe(false);
  });

  test('what was prepared is saved as it is by then, and once', async () => {
    const book = bookOf(3_000);
    const { invoices } = book.data;
    // The callback is asked whether to go on, and here it never stops the preparation. The three
    // changes that follow come too late for it, so the save has to notice them.
    await vault.prepare(KEY, book, () => true);
    Object.assign(invoices[700] ?? {}, { st: 'void' });
    invoices.splice(2_100, 1);
    invoices.unshift({ no: 'new' });
    await vault.save(KEY, book);
    expect(await createVault(platform).load(KEY)).toMatchObject({ payload: book });
    const written = writtenParts();
    // Counted from here, neither preparing nor saving an unchanged book writes a part.
    await vault.prepare(KEY, book, () => true);
    await vault.save(KEY, book);
    expect(written()).toBe(0);
  });

  test('a place that was cleared under the open page gets all of it again', async () => {
    await setPin();
    const book = bookOf(2_000);
    await vault.save(KEY, book);
    await new Promise((resolve) => {
      const open = indexedDB.open('dodevav_vault', 1);
      open.onsuccess = () => {
        // The store is emptied through a connection of its own, so the vault isn't told.
        open.result.transaction('kv', 'readwrite').objectStore('kv').clear().onsuccess = resolve;
      };
    });
    book.data.invoices.push({ no: 'new' });
    // One row is new, but writing its part alone would leave a record that names parts which are
    // gone. The vault has to notice this and write them all.
    expect(await vault.save(KEY, book)).toMatchObject({ wrote: ['indexeddb', 'filesystem'] });
    expect(await createVault(platform).load(KEY)).toMatchObject({ payload: book, from: 'indexeddb' });
  });

  test('a place that is cleared while a large book is being saved never holds a part of it', async () => {
    await setPin();
    const book = bookOf(6_000);
    // The real method is kept, as the replacement below still has to store what it is given.
    const put = IDBObjectStore.prototype.put;
    let count = 0;
    // A plain function and not an arrow, since it needs the store as `this`, both for the real put
    // and for clearing it.
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...given) {
      const asking = put.apply(this, given);
      count += 1;
      // The last parts, and the record that names them all, are still to come.
      if (count === 8) this.clear();
      return asking;
    });
    expect(await vault.save(KEY, book)).toMatchObject({ wrote: ['indexeddb', 'filesystem'] });
    // The seven parts before the clearing, and the one it came with, were lost midway. A load that
    // finds the whole book shows that they were written again.
    expect(await createVault(platform).load(KEY)).toMatchObject({ payload: book, from: 'indexeddb' });
  });

  test('it moves whole from the memory of the page to the disk, and leaves nothing when it is small again', async () => {
    platform = fakePlatform();
    const lock = createBookLock(platform);
    vi.stubGlobal('ZarlenBookLock', lock);
    await lock.configure('shop');
    vault = createVault(platform);
    const book = bookOf(2_000);
    await vault.save(KEY, book);
    // The copy in memory has to equal the book as it was at the save, without the change made
    // afterwards.
    const taken = structuredClone(book);
    Object.assign(book.data.invoices[3] ?? {}, { st: 'void' });
    expect(await vault.load(KEY)).toMatchObject({ payload: taken, from: 'session' });

    await lock.setPin('482916');
    // One row has changed since the last save, but the disk has nothing yet, so all parts have to
    // go there.
    await vault.save(KEY, book);
    expect(await createVault(platform).load(KEY)).toMatchObject({ payload: book, from: 'indexeddb' });
    // Ten invoices need no parts, and those of the large book have to be removed with the change.
    book.data.invoices.length = 10;
    await vault.save(KEY, book);
    expect([await partsOnDisk(), await createVault(platform).load(KEY)]).toMatchObject([[0, 0], { payload: book }]);
  });

  test('a part that is missing is no smaller book', async () => {
    await vault.save(KEY, bookOf(2_000));
    const [file = ''] =
      (await phone.bridge.files?.list('DATA', 'vault'))?.filter((name) => name.includes('.part.')) ?? [];
    // One part of the file copy is deleted and the indexed store emptied, so no place has the book
    // whole.
    await disk.delete(`DATA/vault/${file}`);
    vi.stubGlobal('indexedDB', new IDBFactory());
    // The book is refused as not read. Returning the parts that are left would look like a book
    // with fewer invoices, and the next save would make that permanent.
    await expect(createVault(platform).load(KEY)).rejects.toMatchObject({ code: 'BOOK_NOT_READ' });
  });

  test('where only local storage is left, it gets the book in one piece', async () => {
    breakIndexedStore();
    platform = fakePlatform();
    vault = createVault(platform);
    const book = bookOf(1_200);
    expect(await vault.save(KEY, book)).toMatchObject({ wrote: ['localstorage'] });
    // The payload can be read straight from the one record, without putting parts together.
    expect(painted()).toMatchObject({ payload: book });
  });
});

describe('the person is told whether the browser may evict the books', () => {
  const busy = async (): Promise<boolean> => {
    throw new Error('busy');
  };
  // In the second row `persist` would throw, so the result shows that it isn't asked where storage
  // is already granted. A browser that says no and one that fails are told apart by the reason.
  test.each([
    ['This browser may delete your books when it runs out of space. Save a backup now and then.', {}, false, false],
    ['Already granted.', { persisted: async () => true, persist: busy }, true, true],
    ['This device keeps your books.', { persist: async () => true }, true, true],
    ['This browser may delete your books', { persist: async () => false }, true, false],
    ['Could not ask for durable storage: busy', { persist: busy }, true, false],
  ])('%s', async (reason, browser, supported, persisted) => {
    const answer = await createVault(fakePlatform(), browser).requestPersistence();
    expect(answer).toEqual({ supported, persisted, reason: expect.stringContaining(reason) });
  });

  test('on a phone or tablet, how it keeps them: a computer has no home screen', async () => {
    // Only the query for a coarse pointer matches, which stands for touch. The refusal is the same
    // as on a computer, but the advice differs.
    vi.stubGlobal('matchMedia', (query: string) => ({ matches: query === '(pointer: coarse)' }));
    const { reason } = await createVault(fakePlatform(), { persist: async () => false }).requestPersistence();
    expect(reason).toContain('Add Zarlen to your home screen');
  });
});

test('the space in use is told in per cent', async () => {
  const estimate = (browser: Parameters<typeof createVault>[1]) => createVault(platform, browser).estimate();
  const unknown = { supported: false, usage: 0, quota: 0, percent: 0 };
  // 1 of 800 is 0.125 per cent, given with one decimal as 0.1.
  expect(await estimate({ estimate: async () => ({ usage: 1, quota: 800 }) })).toMatchObject({ percent: 0.1 });
  // An answer without numbers still counts as supported, with zeros and no division by the missing
  // quota. A failing estimate counts as not supported.
  expect(await estimate({ estimate: async () => ({}) })).toEqual({ ...unknown, supported: true });
  expect(await estimate({ estimate: () => Promise.reject(new Error()) })).toEqual(unknown);
  expect(await estimate({})).toEqual(unknown);
});
