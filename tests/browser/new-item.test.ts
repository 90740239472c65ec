/*
 * Runs the till in a browser against a test server, to see that goods nobody has entered yet can
 * be sold by name and price and that devices which entered or imported the same goods end up
 * agreeing. openTill brings a page to the ready till, enter puts a new item on the bill and sell
 * takes the cash; goods and sales then ask the server, as the owner, what has arrived. Uploads run
 * in the background, so results are polled. The tests cut the connection, lose an answer or hold a
 * sync back, which makes the order of routes and presses matter.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { type Shop, test } from './harness.ts';

/**
 * Twenty seconds for whatever depends on a sync; expect.poll would otherwise give up after one.
 */
const UPLOAD = { timeout: 20_000 };

async function openTill(shop: Shop, view: Parameters<Shop['open']>[0] = {}): Promise<Page> {
  const day = shop.server.now().toISOString().slice(0, 10);
  // At 0 % a bill is the plain sum of its prices, so the totals below contain no tax.
  await shop.owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '0', valid_from: day });
  const page = await shop.open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  // The shop may be empty or have goods already, so either the entry form or a tile means ready.
  // first() is needed because a locator that matches several elements fails in strict mode.
  await page.locator('#posNew:not(.hide), #posGrid [data-add]').first().waitFor();
  return page;
}

async function enter(till: Page, name: string, price: string) {
  await till.getByLabel('Item name').fill(name);
  await till.locator('#posNew').getByLabel('Selling price').fill(price);
  await till.getByRole('button', { name: 'Add to bill' }).click();
}

/**
 * The same button is pressed before the cash is chosen and again to finish. A caller that
 * announces the PIN question when none comes waits for 'Not now' until the timeout.
 */
async function sell(till: Page, { isAskedForPin = false } = {}) {
  await till.locator('#posComplete').click();
  await till.locator('#posQuickCash button').first().click();
  await till.locator('#posComplete').click();
  if (isAskedForPin) await till.getByText('Not now').click();
  await till.getByText('Sale complete').waitFor();
}

const goods = async ({ owner }: Shop) =>
  (await owner.get('/products')).map(({ name, stock_qty, selling_price }: Answer) => [name, stock_qty, selling_price]);
const sales = async ({ owner }: Shop) => (await owner.get('/sales')).map((sale: Answer) => sale.total_exact);

test('what nobody has entered is sold by its name and price, once, also offline and after a lost answer', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED|sync failed/i);
  const till = await openTill(shop, { width: 360 });
  // The server takes it, and nobody hears of it.
  let lost = 0;
  await till.route('**/api/sync/push', async (route) => {
    // route.fetch lets the server handle the first push, and abort keeps its answer from the page.
    // Later pushes pass, so a count above 1 shows that the till sent again.
    lost += 1;
    if (lost > 1) return route.continue();
    await route.fetch();
    return route.abort();
  });
  await enter(till, 'Chai', '50');
  await sell(till);
  await expect.poll(() => sales(shop), UPLOAD).toEqual(['50.00']);
  expect(lost).toBeGreaterThan(1);

  await till.context().setOffline(true);
  await till.locator('#posQ').fill('samosa');
  // The search text arrives in the name field by itself. Without this wait it could still
  // overwrite the name that enter() types next.
  await expect.poll(() => till.getByLabel('Item name').inputValue()).toBe('samosa');
  await enter(till, 'Samosa', '12.50');
  await till.locator('#posGrid').getByRole('button', { name: 'Add Chai' }).click();
  // Two at 12.50 and one Chai at 50.00 make the 75.00 awaited below.
  await till.getByLabel('Quantity of Samosa', { exact: true }).fill('2');
  await till.getByText('Complete Sale · 75.00').waitFor();
  await sell(till, { isAskedForPin: true });
  // Its tile is there for the next customer. Where letters are wide, the end of the last sale lies over it.
  await till.getByRole('button', { name: 'New sale' }).click();
  await till.locator('#posGrid').getByRole('button', { name: 'Add Samosa' }).click();
  await sell(till);
  await till.context().setOffline(false);
  await expect.poll(async () => (await sales(shop)).sort(), UPLOAD).toEqual(['12.50', '50.00', '75.00']);
  // Nothing was ever stocked, so sales take the count below zero: Chai 1 + 1, Samosa 2 + 1. A push
  // counted twice would show here as well.
  expect((await goods(shop)).sort()).toEqual([
    ['Chai', '-2', '50.00'],
    ['Samosa', '-3', '12.50'],
  ]);
  // Another device may sell it on, too.
  const office = await openTill(shop);
  await office.locator('#posGrid').getByRole('button', { name: 'Add Chai' }).click();
  await sell(office);
});

test('what another device has entered a moment ago isn’t entered a second time', async ({ shop }) => {
  const till = await openTill(shop);
  await till.getByLabel('Item name').fill('Samosa');
  await till.locator('#posNew').getByLabel('Selling price').fill('15');
  let press = () => {};
  // The promise runs its function at once, so press already resolves it when the route is
  // installed. Pulls then wait until after the click, and the till can't have heard of the other
  // Samosa by pulling before it.
  const pressed = new Promise<void>((resolve) => (press = resolve));
  await till.route('**/api/sync/pull*', (route) => pressed.then(() => route.continue()));
  await shop.owner.post('/products', { name: 'Samosa', selling_price: '12', opening_qty: '5', purchase_price: '8' });
  await till.getByRole('button', { name: 'Add to bill' }).click();
  press();
  await till.locator('#posGrid').getByRole('button', { name: 'Add Samosa' }).click();
  // One piece at the other device's 12; the 15 typed here would show as 15.00.
  await till.getByText('Complete Sale · 12.00').waitFor();
  expect(await till.evaluate(() => globalThis.D?.items.length)).toBe(1);
});

test('what two devices have entered without knowing of each other becomes one item, also on the bills that wait', async ({
  shop,
}) => {
  shop.expectError(/ERR_INTERNET_DISCONNECTED|sync failed/i);
  const till = await openTill(shop);
  await till.context().setOffline(true);
  await shop.owner.post('/products', { name: 'Samosa', selling_price: '12', opening_qty: '5', purchase_price: '8' });
  await enter(till, 'Samosa', '15');
  await sell(till, { isAskedForPin: true });
  await till.locator('[data-receipt=new]').click();
  const tile = till.locator('#posGrid').getByRole('button', { name: 'Add Samosa' });
  await tile.click();
  await till.locator('#posHoldBtn').click();
  await tile.click();
  await tile.click();
  await till.getByText('Complete Sale · 30.00').waitFor();

  await till.context().setOffline(false);
  // The open bill is repriced once the two items are one: 2 × 15 becomes 2 × 12. The finished sale
  // keeps its 15.00.
  await till.getByText('Complete Sale · 24.00').waitFor(UPLOAD);
  expect(await tile.count()).toBe(1);
  await sell(till);
  await till.locator('[data-receipt=new]').click();
  // With an empty bill this button brings the waiting one back, now at 12.00 too.
  await till.locator('#posHoldBtn').click();
  await till.getByText('Complete Sale · 12.00').waitFor();
  await sell(till);
  await expect.poll(async () => (await sales(shop)).sort(), UPLOAD).toEqual(['12.00', '15.00', '24.00']);
  // Of the 5 in stock, 1 was sold offline, 2 on the open bill and 1 on the held one.
  expect(await goods(shop)).toEqual([['Samosa', '1', '12.00']]);
  const shelf = () => till.evaluate(() => globalThis.D?.items.map(({ n, s }) => [n, Number(s)]));
  await expect.poll(shelf, UPLOAD).toEqual([['Samosa', 1]]);
});

test('a list that comes after the first sales shows what was counted, on every device', async ({ shop }) => {
  const till = await openTill(shop, { width: 360 });
  await enter(till, 'Chai', '50');
  await sell(till);
  await expect.poll(() => sales(shop), UPLOAD).toEqual(['50.00']);
  const office = await openTill(shop);
  const shelf = (page: Page) => page.evaluate(() => globalThis.D?.items.map(({ n, s }) => [n, Number(s)]));
  await expect.poll(() => shelf(office), UPLOAD).toEqual([['Chai', -1]]);

  await till.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  // The wait for the file chooser has to start before the click, or its event could be missed.
  const [picker] = await Promise.all([till.waitForEvent('filechooser'), till.locator('[data-imp="items"]').click()]);
  const file = 'Code,Item Name,Qty,Cost,Rate\nTEA-1,Chai,50,30,50';
  await picker.setFiles({ name: 'goods.csv', mimeType: 'text/csv', buffer: Buffer.from(file) });
  await till.getByRole('button', { name: 'Import 1 row' }).click();
  await till.locator('#toast', { hasText: '0 added, 1 changed' }).waitFor();
  // The counted 50 replaces the -1; adding it up would give 49.
  for (const page of [till, office]) await expect.poll(() => shelf(page), UPLOAD).toEqual([['Chai', 50]]);
  expect(await goods(shop)).toEqual([['Chai', '50', '50.00']]);
});
