import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from '../browser/harness.ts';

const PIN = '482913';
const LIMIT_MS = 60_000;
/** No tap waits longer, except for the one moment in which a large book is stored whole. */
const TAP_MS = 250;

/** Signs in and opens the book behind its PIN, so that it is sealed and stored as in a shop. */
const openBook = (page: Page) =>
  page.evaluate(async (pin) => {
    if (!(await ZarlenUploader?.restoreFromServer())) throw new Error('The session did not come back');
    const lock = await ZarlenBookLock?.configure(ZarlenTenantSession?.context()?.tenantId ?? '');
    await (lock?.mode === 'pin' ? ZarlenBookLock?.unlock(pin) : ZarlenBookLock?.setPin(pin));
    if (!(await __zarlenBootCanonicalDatabase?.())) throw new Error(String(__ZARLEN_CANONICAL_BOOT__?.reason));
  }, PIN);

/** Sells without syncing, and gives the length of the queue. */
const sell = (page: Page, count: number) =>
  page.evaluate((sales) => {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (!book || !ZarlenV6OfflineEngine) throw new Error('No book is open');
    const { offlineSale } = ZarlenV6OfflineEngine;
    const productId = String(book.raw().get('SELECT id FROM products')?.id);
    const saleDate = new Date().toISOString().slice(0, 10);
    book.raw().transaction(() => {
      for (let at = 1; at <= sales; at += 1) {
        offlineSale(book, { saleDate, items: [{ productId, qty: '1', unitPriceMinor: 100 * at }] });
      }
    });
    return book.pendingCount();
  }, count);

/** Syncs, and measures meanwhile how long a tap would have waited: the second longest time, as the limit says. */
const sync = (page: Page) =>
  page.evaluate(async () => {
    const waits: number[] = [];
    const downloads = new Promise<number>((resolve) => {
      addEventListener('sync:applied', () => resolve(Math.round(performance.now() - began)), { once: true });
    });
    const began = performance.now();
    let last = began;
    const stop = setInterval(() => {
      const now = performance.now();
      waits.push(now - last);
      last = now;
    }, 5);
    await triggerSync?.();
    clearInterval(stop);
    const [longest = 0, tap = 0] = waits.sort((a, b) => b - a).map(Math.round);
    const ms = Math.round(performance.now() - began);
    return { ms, uploadMs: await Promise.race([downloads, ms]), tap, longest, status: getSyncStatus?.() };
  });

test('10,000 sales go up, and 50,000 changes arrive on an empty device', async ({ shop }) => {
  const opening = { opening_qty: '1000000', opening_date: new Date().toISOString().slice(0, 10) };
  await shop.owner.post('/products', { name: 'Rice', selling_price: '1500', purchase_price: '1200', ...opening });
  const till = await shop.open({ shell: false });
  await openBook(till);
  await sync(till);
  expect(await sell(till, 10_000)).toBe(10_000);
  const { uploadMs, ...rest } = await sync(till);
  const up = { ...rest, ms: uploadMs };
  await sell(till, 6_700);
  await sync(till);

  const office = await shop.open({ shell: false });
  const began = performance.now();
  await openBook(office);
  const down = { ...(await sync(office)), ms: Math.round(performance.now() - began) };
  console.table({ up, down }, ['ms', 'tap', 'longest']);
  expect(up.status).toMatchObject({ outboxCount: 0, operationsPushed: 10_000 });
  expect(down.status?.cursor).toBeGreaterThan(50_000);
  for (const { ms, tap } of [up, down]) expect([ms < LIMIT_MS, tap < TAP_MS]).toEqual([true, true]);
}, 900_000);
