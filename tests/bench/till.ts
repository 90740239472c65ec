/*
 * Drives the globals of the till inside a Playwright page and measures, in milliseconds, what a
 * person would wait for. The work and the clock both run in the browser, so the trip between test
 * and page isn't counted. `openBook` has to come first, because selling and reading throw while no
 * book is open. The selling functions use whichever product the book gives first, and `sync`
 * throws unless the outbox is empty afterwards.
 */
import type { Page } from 'playwright-core';

const PIN = '482913';

/** Signs in and opens the book, sealed as in a shop. Gives the time from the right PIN to the open book. */
export const openBook = (page: Page) =>
  page.evaluate(async (pin) => {
    const lock = ZarlenBookLock;
    let unlocked: number | undefined;
    // This listener must be in place before the restore below, which waits for the PIN that it
    // gives. `??=` keeps the first unlocking, so a later change can't shorten the measured time.
    const stop = lock?.onChange(({ locked }) => {
      if (locked) lock.unlock(pin);
      else unlocked ??= performance.now();
    });
    // It ends when the book is open, which waits for the PIN.
    if (!(await ZarlenUploader?.restoreFromServer())) throw new Error('The session did not come back');
    const opened = performance.now();
    stop?.();
    if (!ZarlenDB?.db) throw new Error(String(__ZARLEN_CANONICAL_BOOT__?.reason));
    if (lock?.status().mode === 'none') await lock.setPin(pin);
    // Without a reported unlocking, `opened` stands on both sides and the result is 0.
    return opened - (unlocked ?? opened);
  }, PIN);

/** Sells without a sync. */
export const sell = (page: Page, count: number) =>
  page.evaluate((sales) => {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (!book || !ZarlenV6OfflineEngine) throw new Error('No book is open');
    const { offlineSale } = ZarlenV6OfflineEngine;
    const productId = String(book.raw().get('SELECT id FROM products')?.id);
    const saleDate = new Date().toISOString().slice(0, 10);
    // One transaction holds all the sales. Their prices rise by 100 each time (100, 200, 300), so
    // no two have the same amount.
    book.raw().transaction(() => {
      for (let at = 1; at <= sales; at += 1) {
        offlineSale(book, { saleDate, items: [{ productId, qty: '1', unitPriceMinor: 100 * at }] });
      }
    });
  }, count);

/** Uploads and downloads all there is. `tap` is the longest time that a tap would have waited meanwhile. */
export const sync = (page: Page) =>
  page.evaluate(async () => {
    const began = performance.now();
    const passed = () => performance.now() - began;
    const uploaded = new Promise<number>((resolve) => {
      addEventListener('sync:applied', () => resolve(passed()), { once: true });
    });
    let [last, tap] = [0, 0];
    // The timer is due every 5 ms but fires late while the page is busy, and that gap is what a
    // tap would have waited. Looks at 100 ms and then at 340 ms make `tap` at least 240.
    const look = () => {
      tap = Math.max(tap, passed() - last);
      last = passed();
    };
    const watch = setInterval(look, 5);
    await triggerSync?.();
    // Counts the stretch since the timer last fired, which may be the longest of all.
    look();
    clearInterval(watch);
    const all = passed();
    const outboxCount = getSyncStatus?.()?.outboxCount;
    if (outboxCount !== 0) throw new Error(`${outboxCount} operations were not uploaded`);
    // `all` is a plain number, so the race never waits: an event that has come wins by standing
    // first, and otherwise the whole time is given.
    return { upload: await Promise.race([uploaded, all]), tap };
  });

/** Posts single sales, and stores the whole book past the application: what any save of an image costs at least. */
export const sellOneByOne = (page: Page, count: number) =>
  page.evaluate(async (sales) => {
    const { __ZARLEN_V6_LOCAL__: book, ZarlenV6OfflineEngine: engine, ZarlenDB: device } = globalThis;
    const key = ZarlenBookLock?.holdKey();
    if (!book || !engine || !device?.db || !key) throw new Error('No book is open');
    const productId = String(book.raw().get('SELECT id FROM products')?.id);
    const saleDate = new Date().toISOString().slice(0, 10);
    const store = await new Promise<IDBDatabase>((resolve, reject) => {
      const opening = indexedDB.open('bench', 1);
      opening.onupgradeneeded = () => opening.result.createObjectStore('images');
      opening.onsuccess = () => resolve(opening.result);
      opening.onerror = () => reject(opening.error);
    });
    const writeImage = async () => {
      const { bytes, ...sealed } = await key.sealBytes('bench', device.exportBytes() as Uint8Array<ArrayBuffer>);
      // Strict durability asks the browser to complete only once the data is on disk, so
      // `oncomplete` is awaited and not just the success of `put`.
      const transaction = store.transaction('images', 'readwrite', { durability: 'strict' });
      transaction.objectStore('images').put({ ...sealed, bytes: new Blob([bytes]) }, 'image');
      await new Promise((resolve, reject) => {
        transaction.oncomplete = resolve;
        transaction.onabort = reject;
      });
    };

    const times = { post: [] as number[], save: [] as number[], image: [] as number[] };
    for (let at = 0; at < sales; at += 1) {
      const began = performance.now();
      engine.offlineSale(book, { saleDate, items: [{ productId, qty: '1', unitPriceMinor: 15_000 }] });
      const posted = performance.now();
      // A failed flush ends the run, so `save` never holds the time of a sale that wasn't stored.
      if (!(await device.db.flush())) throw new Error('The sale was not stored');
      const saved = performance.now();
      await writeImage();
      times.post.push(posted - began);
      times.save.push(saved - posted);
      times.image.push(performance.now() - saved);
    }
    store.close();
    return times;
  }, count);

/** Reads the trial balance with its accounts, as a person looks at it. */
export const readTrialBalance = (page: Page, count: number) =>
  page.evaluate((times) => {
    const { __ZARLEN_V6_LOCAL__: book, ZarlenV6OfflineEngine: engine } = globalThis;
    if (!book || !engine) throw new Error('No book is open');
    return Array.from({ length: times }, () => {
      const began = performance.now();
      engine.localAccountBalances(book.raw());
      if (!engine.localTrialBalance(book.raw()).balanced) throw new Error('The book does not balance');
      return performance.now() - began;
    });
  }, count);
