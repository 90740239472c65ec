/*
 * Follows a new device that sells while its books are still being downloaded. Trade fills the
 * server, slowLine puts a gate before the download, and sellRice sells one bag at the till. The
 * test moves the gate from silent to slow, then to cut and open, and compares the list on the
 * page, the server and the local book at each stage. Stock starts at 5 bags and falls by one with
 * each of two sales, so a sale that is lost or counted twice shows in the numbers.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { SyncPullPage } from '../../packages/sync/wire.ts';
import type { Answer } from '../server/harness.ts';
import { type Shop, test } from './harness.ts';

const PIN = '482916';
const SLOW = { timeout: 30_000 };

/** Rice that was bought, sold, given another price and sold again; 5 bags are left. */
async function trade({ owner, server }: Shop): Promise<Answer> {
  // Takes the day from the server's clock, so that tax rate and opening stock are valid on the day
  // on which it posts.
  const day = server.now().toISOString().slice(0, 10);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: day });
  const more = { selling_price: '100', purchase_price: '80', opening_qty: '8', opening_date: day };
  const rice = await owner.post('/products', { sku: 'RICE', name: 'Rice', ...more });
  const sell = (qty: string) => owner.post('/sales', { items: [{ product_id: rice.id, qty, unit_price: '100' }] });
  await sell('2');
  // The price changes between two sales. Whoever reads an early state of the product would see 100
  // instead of 200. The stock goes from 8 to 6, then to 5.
  await owner.put(`/products/${rice.id}`, { name: 'Rice', selling_price: '200', expected_version: rice.version });
  await sell('1');
  return rice;
}

/** A line on which the download brings nothing, and when it is "slow" the business, but nothing of its goods. */
async function slowLine(page: Page, { owner }: Shop) {
  const { changes }: SyncPullPage = await owner.get('/sync/pull?since=0');
  // The place of the first new product is also the number of changes before it. With 7 changes
  // ahead of it, a page limited to 7 ends just before the goods.
  const last = changes.findIndex(({ op_type }) => op_type === 'product:CREATE');
  let state: 'silent' | 'slow' | 'cut' | 'open' = 'silent';
  await page.context().route('**/api/sync/pull?*', async (route) => {
    const url = new URL(route.request().url());
    // The state is read again every 50 milliseconds, so a request that is already waiting goes on,
    // or is cut, as soon as the test changes it.
    while (state === 'silent' || (state === 'slow' && Number(url.searchParams.get('since')) >= last)) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    if (state === 'cut') return route.abort();
    if (state === 'slow') url.searchParams.set('limit', String(last));
    return route.continue({ url: url.href });
  });
  return (next: typeof state) => {
    state = next;
  };
}

/**
 * The callback runs after the sale is sent off and before it is confirmed, which lets a test
 * change the line at that very moment.
 */
async function sellRice(page: Page, pressed = () => {}) {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  // Waits until the button for rice is no longer disabled. The price follows: 200 with 18% tax is
  // 236.00.
  await page.locator('#posGrid [data-add="RICE"]:not([aria-disabled])').click();
  // The price of today, with its tax.
  await page.getByText('Complete Sale · 236.00').waitFor(SLOW);
  await page.locator('#posTender').fill('500');
  await page.locator('#posComplete').click();
  pressed();
  await page.locator('#posSaleDone').waitFor(SLOW);
  await page.locator('#posSaleDone').getByRole('button', { name: 'New sale' }).click();
}

const inList = (page: Page) => page.evaluate(() => globalThis.D?.items.map(({ p, s }) => [Number(p), s]));

test('a new device sells before its first download has come to the goods, also after a reload and a cut line', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED|\[pull\]|sync/i);
  const rice = await trade(shop);
  // Opens a page other than the app first, so that the gate stands before the app sends its first
  // request for changes.
  const page = await shop.open({ path: '/offline-fallback.html' });
  const line = await slowLine(page, shop);
  await page.goto('/app.html');
  const bills = async () => {
    await page.locator('#dodevaVhell:not(.locked)').waitFor();
    await page.evaluate(() => ZarlenOpeningBooks?.go?.('bills'));
    return page.locator('#p-bills').innerText();
  };
  // Nobody is told that there are none before that is known.
  expect(await bills()).toContain('Your books are still downloading.');
  expect(await bills()).not.toContain('0 bills');
  // The whole sale up to the button is done while the download is silent. Then the business
  // arrives, but the goods are still held back.
  await sellRice(page, () => line('slow'));
  expect(await inList(page)).toEqual([[200, '4']]);
  // Two sales were made on the server and one on the device, which makes 3, and 5 bags less one
  // leave 4.
  const onServer = async () => [
    (await shop.owner.get('/sales')).length,
    (await shop.owner.get(`/products/${rice.id}`)).stock_qty,
  ];
  await expect.poll(onServer, SLOW).toEqual([3, '4']);

  await page.evaluate(async (pin) => {
    await ZarlenBookLock?.setPin(pin);
    // Writes both stores out before the reload, so that the next start has the first sale to build
    // on.
    await Promise.all([ZarlenDB?.db?.rewriteNow(), ZarlenOpeningBooks?.persistNow()]);
  }, PIN);
  await page.reload();
  const pin = page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true });
  await pin.fill(PIN);
  await pin.press('Enter');
  await sellRice(page);
  expect(await inList(page)).toEqual([[200, '3']]);

  // Half a second with a broken line, for requests to fail, before it works again. The download
  // must recover from that by itself.
  line('cut');
  await page.waitForTimeout(500);
  line('open');
  const { server_seq: head } = await shop.owner.get('/sync/status');
  // Waits until the local book has read as far as the server's last change, since the sums below
  // mean little before that.
  await page.waitForFunction((seq) => Number(ZarlenDB?.db?.cursor()) >= seq, Number(head), SLOW);
  await expect.poll(onServer, SLOW).toEqual([4, '3']);
  const inBook = () =>
    page.evaluate(() => {
      // The quantities are stored in ten-thousandths and the price in hundredths, so 20000 is
      // 200.00. Deleted movements are left out: 8 - 2 - 1 - 1 - 1 = 3.
      const sql = `SELECT (SELECT SUM(qty_delta_scaled) / 10000 FROM stock_movements WHERE sync_state <> 'deleted') AS stock,
        (SELECT COUNT(*) FROM sales) AS sales, (SELECT selling_price_minor FROM products) AS price`;
      return ZarlenDB?.db?.get(sql);
    });
  await expect.poll(inBook, SLOW).toEqual({ stock: 3, sales: 4, price: 20_000 });
  await expect.poll(() => inList(page), SLOW).toEqual([[200, '3']]);
  expect(await page.evaluate(() => globalThis.D?.invoices.length)).toBe(4);
  // Now that everything has arrived, the page may say that there are no bills. The s flag lets the
  // pattern run across line breaks.
  expect(await bills()).toMatch(/0 bills.*No purchase bills yet\./s);
});
