/*
 * Checks in a real browser how books and drafts are kept encrypted: the PIN lock, large books
 * sealed in pieces, the vault that saves and loads them, and the key for drafts. The work runs
 * inside the page through its global objects, and plain values come back to be compared. Tabs of
 * one context share their storage but not their memory, which is how the tests tell what is stored
 * from what a tab merely remembers. A lock has to be configured and given a PIN before it seals or
 * opens anything here.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/**
 * Both outcomes come back as text. A rejection is turned into its code inside the page, since an
 * error that leaves evaluate does not bring its own extra fields along.
 */
const unlock = (page: Page, pin: string) =>
  page.evaluate(async (typed) => {
    await ZarlenBookLock?.configure('lock-test');
    return ZarlenBookLock?.unlock(typed).then(
      ({ failures }) => `open after ${failures}`,
      ({ code }) => String(code),
    );
  }, pin);

test('a PIN and its wrong guesses hold in all tabs of a browser, and after a restart', async ({ shop }) => {
  const first = await shop.open({ signedIn: false, shell: false });
  // A page from the same context shares the storage of the first, as a second tab does.
  const second = await first.context().newPage();
  await second.goto('/app.html');
  const sealed = await first.evaluate(async () => {
    const lock = ZarlenBookLock;
    await lock?.configure('lock-test');
    await lock?.setPin('482916');
    const value = await lock?.seal('book', 'tea');
    lock?.lock();
    return value;
  });

  // Five guesses start together from two tabs. Tabs that counted for themselves would reach three
  // and two; the refusal of the right PIN below comes from the count they share.
  const guesses = [first, second, first, second, first].map((tab) => unlock(tab, 'guess!'));
  expect(await Promise.all(guesses)).toEqual(Array(5).fill('LOCK_WRONG_PIN'));
  // The reload clears the memory of this tab, so the wait it still meets must have been read from
  // storage.
  await second.reload();
  expect(await Promise.all([first, second].map((tab) => unlock(tab, '482916')))).toEqual(Array(2).fill('LOCK_BACKOFF'));

  // The wait is over.
  await second.clock.install({ time: Date.now() + 30_000 });
  expect(await unlock(second, '482916')).toBe('open after 0');
  // The value was sealed in the first tab and opens in the second after its reload, so the PIN is
  // enough to get the same key back.
  expect(await second.evaluate((value) => value && ZarlenBookLock?.open('book', value), sealed)).toBe('tea');
  expect(await unlock(first, '482916')).toBe('open after 0');
});

test('a large book is sealed and opens beside the page, in its order and not with a byte changed', async ({ shop }) => {
  const page = await shop.open({ signedIn: false, shell: false });
  const opened = await page.evaluate(async () => {
    const lock = ZarlenBookLock;
    await lock?.configure('lock-test');
    await lock?.setPin('482916');
    // Ten pieces of 2 ** 19 bytes make 5 MiB. Each is filled with its own index, so a piece in the
    // wrong place shows at once.
    const given = Array.from({ length: 10 }, (_, at) => new Uint8Array(2 ** 19).fill(at));
    // The places named here are given again for opening, in the same order, together with the
    // seals.
    const sealed = await lock?.holdKey()?.sealPieces(given, (at) => `piece${at}`);
    const whole = {
      bytes: sealed?.bytes ?? new Blob(),
      pieces: sealed?.seals.map((seal, at) => ({ ...seal, place: `piece${at}` })) ?? [],
    };
    // A hundred bytes are overwritten in a copy of the sealed data. That must make openRuns
    // reject, rather than return the pieces that are still whole.
    const other = new Uint8Array(await whole.bytes.arrayBuffer()).fill(1, 3_000_000, 3_000_100);
    const pieces = await lock?.openRuns([whole]);
    return {
      pieces: pieces?.map((piece) => [piece.length, piece[0], piece.at(-1)]),
      damaged: await lock?.openRuns([{ ...whole, bytes: new Blob([other]) }]).catch(() => 'refused'),
    };
  });
  // Length, first byte and last byte stand for a piece, so the 5 MiB need not leave the page.
  // Piece 3, for example, must give [524288, 3, 3].
  expect(opened).toEqual({
    pieces: Array.from({ length: 10 }, (_, at) => [2 ** 19, at, at]),
    damaged: 'refused',
  });
});

test('a large book that lies in parts comes back whole, also where no worker reads it', async ({ shop }) => {
  const page = await shop.open({ signedIn: false, shell: false });
  const read = await page.evaluate(async () => {
    await ZarlenBookLock?.configure('lock-test');
    await ZarlenBookLock?.setPin('482916');
    const rows = Array.from({ length: 1_700 }, (_, at) => ({ c: `G${at}`, n: `چائے — ${at}`, lines: [{ q: at }] }));
    // So many documents are put together only when somebody reads them.
    const sales = Array.from({ length: 20_100 }, (_, at) => ({ no: `INV-${at}`, party: 'چائے خانہ' }));
    const book = { v: 1, data: { items: rows, banks: [], invoices: sales } };
    // Every call loads the book again and compares it as JSON, so the order of rows and fields
    // counts as well. It compares with book as it is at that moment, including the row that is
    // changed further down.
    const isSame = async () => JSON.stringify((await ZarlenVault?.load('book'))?.payload) === JSON.stringify(book);
    const workers: Worker[] = [];
    const Real = Worker;
    // Workers are counted by a class that stands in for the real one. Real keeps the original,
    // which the later replacements extend too, without adding to the count.
    globalThis.Worker = class extends Real {
      constructor(...given: ConstructorParameters<typeof Real>) {
        super(...given);
        workers.push(this);
      }
    };
    await ZarlenVault?.save('book', book);
    const saving = workers.length;
    const beside = await isSame();
    // As while the PIN is typed, and another tab saves once more.
    await ZarlenVault?.readAhead('book');
    // The row belongs to book, so the next save writes Tea. What was read ahead before is now out
    // of date, and a load that used it would differ.
    Object.assign(rows[1_600] ?? {}, { n: 'Tea' });
    await ZarlenVault?.save('book', book);
    const fetching = workers.length;
    // The count is read after the load: no new worker may have been started, and the book must
    // still be the changed one.
    const ahead = (await isSame()) && workers.length === fetching;
    ZarlenBookLock?.lock();
    // Reading ahead happens while the lock is closed. After the PIN the load must manage without a
    // further worker.
    await ZarlenVault?.readAhead('book');
    const locked = workers.length;
    await ZarlenBookLock?.unlock('482916');
    const afterPin = (await isSame()) && workers.length === locked;
    // This worker starts but answers null whatever it is asked, so the book has to be read in
    // another way.
    globalThis.Worker = class extends Real {
      constructor() {
        super(URL.createObjectURL(new Blob(['postMessage(null)'], { type: 'text/javascript' })));
      }
    };
    const inPage = await isSame();
    // Here a worker can't even be made. Both cases count towards inPage, the second after another
    // attempt to read ahead.
    globalThis.Worker = class extends Real {
      constructor() {
        super('');
        throw new Error('No workers here');
      }
    };
    await ZarlenVault?.readAhead('book');
    // workers is true if saving started some and later steps started more, so the comparisons
    // above did not pass merely because no worker was ever used.
    return {
      beside,
      workers: saving > 0 && workers.length > saving,
      ahead,
      afterPin,
      inPage: inPage && (await isSame()),
    };
  });
  expect(read).toEqual({ beside: true, workers: true, ahead: true, afterPin: true, inPage: true });
});

test('two tabs that keep a person’s first drafts at once agree on one key, which never leaves the browser', async ({
  shop,
}) => {
  const first = await shop.open({ signedIn: false, shell: false });
  const second = await first.context().newPage();
  await second.goto('/app.html');
  const save = (page: Page, id: 'voice-input' | 'instruction-plan') =>
    page.evaluate(async (draft) => {
      await ZarlenTenantSession?.activate({
        userId: 'karim',
        email: 'karim@example.pk',
        tenantId: 'draft-test',
        businessId: 'draft-test',
        businessName: 'Karim General Store',
        role: 'owner',
        currency: 'PKR',
        timezone: 'Asia/Karachi',
        modules: [],
        regulated_stock_requires_connection: false,
      });
      await ZarlenCommandDrafts?.saveCommandState(draft, draft);
    }, id);
  // Both tabs save at the same time for the same person, so both find no key yet and may each try
  // to make one.
  await Promise.all([save(first, 'voice-input'), save(second, 'instruction-plan')]);

  const [kept, exported] = await first.evaluate(async () => {
    const drafts = ['voice-input', 'instruction-plan'] as const;
    // One tab reads both drafts, including the one that the other tab wrote. With two different
    // keys that could not work.
    const values = await Promise.all(drafts.map((id) => ZarlenCommandDrafts?.loadCommandState(id)));
    const database = await new Promise<IDBDatabase>((resolve) => {
      const request = indexedDB.open('korvel-command-drafts-v1');
      request.onsuccess = () => resolve(request.result);
    });
    const keys = await new Promise<CryptoKey[]>((resolve) => {
      const request = database.transaction('keys').objectStore('keys').getAll();
      request.onsuccess = () => resolve(request.result);
    });
    // A key that is not extractable makes exportKey reject. allSettled keeps that as a result
    // instead of ending the test.
    return [values, await Promise.allSettled(keys.map((key) => crypto.subtle.exportKey('raw', key)))] as const;
  });
  expect(kept).toEqual(['voice-input', 'instruction-plan']);
  // One entry means that exactly one key is stored, and rejected that its bytes can't be read out.
  expect(exported.map(({ status }) => status)).toEqual(['rejected']);
});
