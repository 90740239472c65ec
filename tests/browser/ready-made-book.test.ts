/*
 * Checks that a device ends with the same book whether it starts from the server's ready-made copy
 * or takes the changes one after another. `openOldShop` builds a shop large enough for a copy and
 * adds a sale after it, so the copy alone is never the whole book. The tests then hold, replace or
 * count the requests for the copy while sales are made on the page. `bookOf` waits until server
 * and device are level and only then compares them, so a test has to tell it how many sales the
 * server should have.
 */
import { randomUUID } from 'node:crypto';
import type { Page, Route } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import type { SyncManifest } from '../../packages/sync/manifest.ts';
import { localKeys } from '../../public/shared/storage-keys.ts';
import { openShop as openTrade, purchaseOf } from '../server/ledger/device.ts';
import { openShop, type Shop, test } from './harness.ts';

const PIN = '482916';
/**
 * One slow wait may take a minute and a test has several of them, so the whole test gets four.
 */
const SLOW = { timeout: 60_000 };
const LONG = { timeout: 240_000 };
const COPY = '**/api/sync/copy?*';

/** A shop whose feed has several pages and a ready-made copy, as new devices get it. */
async function openOldShop() {
  // Copies need a setting of their own, so the shop is opened here and not by the harness, and has
  // to be closed when the test ends.
  const { shop, close } = await openShop(undefined, { copies: { after: 500 } });
  onTestFinished(close);
  const trade = await openTrade(shop.owner);
  const day = shop.server.now().toISOString().slice(0, 10);
  await shop.owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: day });
  const { till, rice, sale } = trade;
  await till.do(['sale', sale('2')], ['purchase', purchaseOf(rice, '5')]);
  // Ten batches of 200 make 2,000 customers, well over the 500 set for copies above.
  for (let batch = 0; batch < 10; batch += 1) {
    const customers = Array.from({ length: 200 }, (_, at) => {
      const person = { id: randomUUID(), party_type: 'customer', display_name: `Customer ${batch}-${at}` };
      return ['party', { ...person, opening_balance_minor: 0 }] as const;
    });
    await till.do(...customers);
  }
  await till.do(['sale', sale('1')]);
  // A server looks for what is to be copied as soon as it runs.
  await shop.server.restart();
  // The copy is made in the background, so the answer is asked for again until it is there. Going
  // on sooner would put the next sale into the copy instead of after it.
  const status = async () => (await shop.owner.send('GET', '/sync/copy?data_epoch=0')).status;
  await expect.poll(status, SLOW).toBe(200);
  // The device has to go on from the copy.
  await till.do(['sale', sale('1')]);
  return { shop, ...trade };
}

/** What the device has, once the server has all of these sales and the device all that the server has. */
async function bookOf(page: Page, { owner }: Shop, sales: number) {
  // The order matters: `head` is read only when the sales made on the page have arrived, or the
  // comparison would stop short of them.
  await expect.poll(async () => (await owner.get('/sales')).length, SLOW).toBe(sales);
  const { server_seq: head } = await owner.get('/sync/status');
  // The device must have read up to `head`, be idle and show the sales in its list. While the book
  // isn't loaded, `Number(undefined)` is NaN and each comparison is false, so the wait simply goes
  // on.
  await page.waitForFunction(
    ([seq, listed]) =>
      Number(ZarlenDB?.db?.cursor()) >= seq &&
      ZarlenDB?.pull?.status === 'idle' &&
      Number(globalThis.D?.invoices.length) >= listed,
    [Number(head), sales] as const,
    SLOW,
  );
  // Asked for up to the same `head`, so that both sides are compared at one point of the feed.
  const manifest = await owner.get(`/sync/manifest?data_epoch=0&upto=${head}`);
  return page.evaluate(async (told) => {
    const { verify } = ZarlenDeviceRebuild ?? {};
    const db = ZarlenDB?.db;
    if (!verify || !db) throw new Error('No book is open');
    const ids = Object.entries(verify.CANONICAL_TABLES).map(([kind, table]) => {
      // Journal entries are replaced by state, other rows are marked as deleted. `COALESCE` is
      // needed because in SQL a comparison with NULL isn't true, and rows without a `sync_state`
      // would drop out.
      const isLive = table === 'journal_entries' ? "state <> 'superseded'" : "COALESCE(sync_state, '') <> 'deleted'";
      return [kind, db.all(`SELECT id FROM ${table} WHERE ${isLive}`).map(({ id }) => String(id))];
    });
    const count = (rows: string) => db.get(`SELECT COUNT(*) AS n FROM ${rows}`)?.n;
    // Quantities are stored times 10,000, so 210,000 reads as 21. Sales are counted twice, in the
    // database and in the page's own list, because either could miss one.
    return {
      differences: await verify.compareWithManifest(
        told,
        Object.fromEntries(ids),
        Object.keys(verify.CANONICAL_TABLES),
        'device',
      ),
      audit: ZarlenDatabaseIntegrity?.run(db).issues,
      stock: db.get("SELECT SUM(qty_delta_scaled) / 10000 AS n FROM stock_movements WHERE sync_state <> 'deleted'")?.n,
      waiting: count('sync_outbox'),
      // The device's own entries stay only in a book that has got the server's one by one.
      replaced: count("journal_entries WHERE state = 'superseded'"),
      sales: [count('sales'), globalThis.D?.invoices.length],
      listed: globalThis.D?.items.map(({ c, s }) => `${c}: ${s}`),
    };
  }, manifest as SyncManifest);
}

/**
 * Sells through the page's own way of writing, so the sale has to pass through the device's book
 * and queue.
 */
const sell = (page: Page, sale: Record<string, unknown>) =>
  page.evaluate((body) => globalThis.__ZarlenWriteThrough?.writeThrough('/sales', body), sale);

const SOUND = { differences: [], audit: [], waiting: 0 };

async function unlock(page: Page) {
  const pin = page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true });
  await pin.fill(PIN);
  await pin.press('Enter');
}

/**
 * Writes the database and the page's state at once. A reload right after a change could otherwise
 * come before they are stored.
 */
const store = (page: Page) =>
  page.evaluate(async () => {
    await Promise.all([ZarlenDB?.db?.rewriteNow(), ZarlenOpeningBooks?.persistNow()]);
  });

test('what is sold while a ready-made book comes in is in it once, also after reloads', LONG, async () => {
  const { shop, sale } = await openOldShop();
  shop.expectError(/net::ERR_/);
  // The page shares its origin with the app but isn't the app, so the route is in place before the
  // app can ask for a copy.
  const page = await shop.open({ path: '/offline-fallback.html' });
  let asked = 0;
  let isOpen = false;
  await page.context().route(COPY, async (route) => {
    asked += 1;
    while (!isOpen) await new Promise((resolve) => setTimeout(resolve, 50));
    // The reload below drops the first request while it is held, and continuing it then may fail.
    // That must not fail the test.
    await route.continue().catch(() => {});
  });
  await page.goto('/app.html');
  // The copy is now asked for and held, so the next sale falls into the time when it is coming in.
  await expect.poll(() => asked, SLOW).toBe(1);
  expect(await sell(page, sale('2', { tax_rate_ppm: 0 }))).toMatchObject({ ok: true });
  await page.evaluate((pin) => ZarlenBookLock?.setPin(pin), PIN);
  await store(page);

  await page.reload();
  await unlock(page);
  // The first copy never arrived, so the device has to ask again after the reload, with a sale
  // already in its book.
  await expect.poll(() => asked, SLOW).toBe(2);
  expect(await sell(page, sale('1', { tax_rate_ppm: 0 }))).toMatchObject({ ok: true });
  isOpen = true;
  // The shop had 21 after three sales; the two made here take 2 and 1, which leaves 18 and five
  // sales.
  const book = { ...SOUND, stock: 18, sales: [5, 5], listed: ['RICE: 18'], replaced: 0 };
  expect(await bookOf(page, shop, 5)).toEqual(book);
  await store(page);

  await page.reload();
  await unlock(page);
  expect(await bookOf(page, shop, 5)).toEqual(book);
  // Once the copy is in the book, a further reload must not ask for it again.
  expect(asked).toBe(2);
});

// Four answers that hold no copy. The last has status 200 and 20,000 characters of text, so the
// status alone must not pass for a copy. Each case has to end with the same book as a copy gives.
test.each<[what: string, answer: (route: Route) => Promise<void>]>([
  ['the line breaks', (route) => route.abort()],
  ['the server has none', (route) => route.fulfill({ status: 204 })],
  ['the server is older', (route) => route.fulfill({ status: 404, json: { error: 'Not found', code: 'NOT_FOUND' } })],
  ['something else comes', (route) => route.fulfill({ status: 200, body: 'Welcome to the hotel'.repeat(1000) })],
])('a device takes the changes themselves when %s in place of the ready-made book', LONG, async (_, answer) => {
  const { shop } = await openOldShop();
  shop.expectError(/net::ERR_FAILED|status of 404/);
  const page = await shop.open({ path: '/offline-fallback.html' });
  await page.context().route(COPY, answer);
  await page.goto('/app.html');
  expect(await bookOf(page, shop, 3)).toEqual({
    ...SOUND,
    stock: 21,
    sales: [3, 3],
    listed: ['RICE: 21'],
    replaced: 0,
  });
});

test('a sale that may not go up yet stays in the book and in its queue', LONG, async () => {
  const { shop, sale } = await openOldShop();
  const page = await shop.open({ path: '/offline-fallback.html' });
  // Set before the app loads, so no upload can start before the setting is read.
  await page.evaluate((key) => localStorage.setItem(key, 'off'), localKeys.autoUpload);
  let isOpen = false;
  await page.context().route(COPY, async (route) => {
    while (!isOpen) await new Promise((resolve) => setTimeout(resolve, 50));
    await route.continue();
  });
  await page.goto('/app.html');
  // The sale must be made while the copy is being taken, so the test waits for the device to say
  // so.
  await page.waitForFunction(() => ZarlenDB?.pull?.takesCopy, null, SLOW);
  expect(await sell(page, sale('2', { tax_rate_ppm: 0 }))).toMatchObject({ ok: true });
  isOpen = true;
  // The server still has three sales, but the device already counts its own: 21 − 2 = 19, with one
  // change waiting. A copy that simply replaced the book would lose both.
  const { waiting, stock } = await bookOf(page, shop, 3);
  expect({ waiting, stock }).toEqual({ waiting: 1, stock: 19 });
  // Uploading by hand works although the automatic way is off; the queue empties and the server
  // gets its fourth sale.
  await page.evaluate(() => ZarlenDB?.sync?.triggerManualSync());
  expect(await bookOf(page, shop, 4)).toMatchObject({ ...SOUND, stock: 19, sales: [4, 4] });
});

test('a phone keeps the ready-made book in its own files', LONG, async () => {
  const { shop } = await openOldShop();
  shop.expectError(/status of 401|net::ERR_/);
  const page = await shop.open({ signedIn: false, phone: true });
  // Requests are only watched here, not held or changed, so the phone gets the copy as it would in
  // use.
  let asked = 0;
  const goneOn: (string | undefined)[][] = [];
  page.on('request', (request) => {
    if (/sync\/copy\?/.test(request.url())) asked += 1;
    const { since, last_change } = Object.fromEntries(new URL(request.url()).searchParams);
    // Keeps where the device goes on from, next to the part of `last_change` before the colon. The
    // first pair has to be equal.
    if (last_change) goneOn.push([since, last_change.split(':')[0]]);
  });
  const signIn = async () => {
    await page.locator('#authCard:not(.restoring) #inEmail').fill(shop.owner.email);
    await page.locator('#inPass').fill(shop.owner.password);
    await page.locator('#inPass').press('Enter');
  };
  await signIn();
  const book = { ...SOUND, stock: 21, sales: [3, 3], listed: ['RICE: 21'], replaced: 0 };
  expect(await bookOf(page, shop, 3)).toEqual(book);
  // By the change where the copy ends, a server whose files were put back meanwhile notices that it lacks something.
  expect(goneOn[0]?.[1]).toBe(goneOn[0]?.[0]);
  // The book has to be in the phone's files before the reload, because the last check allows no
  // second copy.
  await store(page);
  await page.reload();
  await signIn();
  expect(await bookOf(page, shop, 3)).toEqual(book);
  expect(asked).toBe(1);
});
