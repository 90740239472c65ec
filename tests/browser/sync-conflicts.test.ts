/*
 * Plays out two disputes between a page that recorded something offline and a server whose stock
 * changed meanwhile. In each, the write waits in the page's local queue, the server refuses it
 * after reconnecting, and the queue's held count rises to 1. A person then settles it on the
 * conflicts page, after which held must fall to 0 and the stock shown must fit the answer given.
 */
import { expect } from 'vitest';
import { openShop, purchaseOf } from '../server/ledger/device.ts';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

test('a refused sale is settled by the person who reads why', async ({ shop }) => {
  shop.expectError(/status of 409|There is not enough|net::ERR_|Failed to fetch/);
  const { owner } = shop;
  const { till, sale } = await openShop(owner);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.waitForFunction(() => ZarlenDB?.db?.get('SELECT 1 FROM sales UNION ALL SELECT 1 FROM products'));
  const held = () => page.evaluate(() => __ZARLEN_V6_LOCAL__?.queueSummary().held);
  // A failed attempt is swallowed here, since the held count decides whether the sync got through.
  const sync = () => page.evaluate(() => ZarlenDB?.sync?.triggerManualSync().catch(() => {}));

  // Both sell all that there is.
  await page.context().setOffline(true);
  const sales = [sale('20', { tax_rate_ppm: 0 }), sale('20', { tax_rate_ppm: 0 })];
  await page.evaluate(
    (body) => __ZarlenWriteThrough?.writeThrough('/sales', body),
    sales[0] as Record<string, unknown>,
  );
  await till.do(['sale', sales[1] as Record<string, unknown>]);
  // Whoever looks while the sale is still on its way reads of the refusal all the same.
  await page.route('**/api/sync/push', (route) => route.abort());
  await page.context().setOffline(false);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await page.getByRole('button', { name: 'Sync Conflicts' }).filter({ visible: true }).click();
  await page.getByText('All Conflicts Resolved').waitFor();
  await page.getByText('Still to be sent from this device: 1.').waitFor();
  await page.unroute('**/api/sync/push');
  await expect
    .poll(async () => {
      // Each round of the poll starts a sync of its own, so an attempt that fails is simply
      // followed by another until the refusal has come back.
      await sync();
      return held();
    })
    .toBe(1);
  await page.getByRole('button', { name: 'Server message:' }).click();
  await page.getByText('Have the goods left all the same?').waitFor();
  // The goods are still sold out, so sending the same sale again is refused again and the conflict
  // has to stay open.
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByText('Failed to resolve conflict').waitFor();

  const accountant = await shop.open({ as: await shop.server.hire(owner, 'accountant'), path: '/app.html#/conflicts' });
  await accountant.getByRole('button', { name: 'Server message:' }).click();
  await accountant.getByText('Only the owner or an administrator can settle this.').waitFor();
  // A count does not wait for anything, so it is taken only after the sentence above has shown
  // that the card is drawn.
  expect(await accountant.getByRole('button', { name: 'Ignore' }).count()).toBe(0);

  // The first answer to the settlement is lost, so the page cannot know whether it counted. The
  // same choice is therefore made twice, and the second time has to end cleanly even if the first
  // was already recorded.
  await cutFirstAnswer(page, '**/resolve');
  const ignore = async () => {
    await page.getByRole('button', { name: 'Ignore' }).click();
    await page.getByRole('button', { name: 'Leave it out' }).click();
  };
  await ignore();
  await page.getByText('may have settled this all the same').waitFor();
  await ignore();
  await page.getByText('All Conflicts Resolved').waitFor();
  await expect.poll(held).toBe(0);
  const shown = () => page.evaluate(() => [globalThis.D?.items.map(({ s }) => s), globalThis.D?.invoices.length]);
  await expect.poll(shown).toEqual([['0'], 1]);
});

test('whoever bought before this device heard of a stock count says whether that had found the goods', async ({
  shop,
}) => {
  shop.expectError(/status of 409|Say when they came|net::ERR_|Failed to fetch/);
  const { owner } = shop;
  const { rice } = await openShop(owner);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.waitForFunction(() => ZarlenDB?.db?.get('SELECT 1 FROM products'));
  await page.context().setOffline(true);
  // Posted while the page is offline, so the purchase below is written without knowledge of the
  // count.
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id: rice, counted_qty: '28' }] });
  // With keeps_count at null the purchase leaves open whether the counted 28 already included
  // these 8, which is what the server asks about.
  const bill = { ...purchaseOf(rice, '8'), purchase_date: businessDay(), keeps_count: null };
  await page.evaluate((body) => __ZarlenWriteThrough?.writeThrough('/purchases', body), bill);
  await page.context().setOffline(false);
  const held = async () => {
    await page.evaluate(() => ZarlenDB?.sync?.triggerManualSync().catch(() => {}));
    return page.evaluate(() => __ZARLEN_V6_LOCAL__?.queueSummary().held);
  };
  await expect.poll(held).toBe(1);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await page.getByRole('button', { name: 'Sync Conflicts' }).filter({ visible: true }).click();
  await page.getByRole('button', { name: 'Server message:' }).click();
  await page.getByText('When did these goods come?').waitFor();
  await page.getByRole('button', { name: 'Before the stock was counted Stock afterwards: Rice: 28' }).click();
  await page.getByText('All Conflicts Resolved').waitFor();
  await expect.poll(held).toBe(0);
  // The goods came before the count, so the 28 already holds them; adding the purchase on top
  // would give 36. The server is checked first, then the page's own copy.
  expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '28' }]);
  await expect.poll(() => page.evaluate(() => globalThis.D?.items.map(({ s }) => s))).toEqual(['28']);
});
