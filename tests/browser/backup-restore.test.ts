/*
 * Replaces the books on the server while a device still holds the old ones, and checks that the
 * device stops and asks to be rebuilt. `openSync` prepares both tests: it takes a backup, posts
 * one sale after it, and opens the screen where backups are chosen. An empty list of sales
 * therefore proves that the restore took place. The server is asked through `shop.owner`, apart
 * from the page, so its answer doesn't depend on what the page believes or on its connection.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openShop } from '../server/ledger/device.ts';
import { type Shop, test } from './harness.ts';

/** What pages report when the books of their server were replaced. */
const REPLACED = /DATA_EPOCH_CHANGED|status of 409|restored? or reset|server were restored|previous session/;

test('the owner restores a backup, and starts fresh', async ({ shop }) => {
  const { page, review, backup } = await openSync(shop);

  // Two spoiled copies come before the sound one: the first names another business, the second a
  // row count that doesn't fit its content. Each must be refused with its own message.
  await choose(page, { ...backup, tenant_id: 'another' });
  await review.getByText('Backup belongs to another business or has no business identity').waitFor();
  await choose(page, { ...backup, row_count: 1 });
  await review.getByText('changed or damaged').waitFor();
  await choose(page, backup);
  await review.getByText('posted journal entries of now will be gone').waitFor();
  await review.scrollIntoViewIfNeeded();
  const restore = review.getByRole('button', { name: 'Restore verified backup' });
  // Differs from the real name only in its first letter, which shows that capitals count.
  await review.getByLabel('Type the business name to confirm').fill('corner shop');
  await restore.click();
  await page.locator('#toast').getByText('Type this business name exactly to confirm').waitFor();
  await review.getByLabel('Type the business name to confirm').fill('Corner shop');
  await restore.click();

  const recovery = page.getByRole('alertdialog', { name: 'This device needs the new books' });
  await recovery.waitFor();
  expect(await shop.owner.get('/sales')).toEqual([]);
  await recovery.getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery.waitFor({ state: 'hidden' });

  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  // Who taps everything twice clears nothing, and the password is asked for in any case.
  await page.dblclick('#startFresh');
  await page.getByText('Tap again to clear everything').waitFor();
  // The second tap of the double click didn't confirm. After this pause the question still stands,
  // and a separate tap is taken as the answer.
  await page.waitForTimeout(1_000);
  await page.getByText('Tap again to clear everything').click();
  await page.getByRole('dialog', { name: 'Confirm it is you' }).getByLabel('Password').fill(shop.owner.password);
  // The password is typed but not yet sent, so the products must still be there. They go only
  // after Enter.
  expect(await shop.owner.get('/products')).not.toEqual([]);
  await page.keyboard.press('Enter');
  await recovery.waitFor();
  expect(await shop.owner.get('/products')).toEqual([]);
  await recovery.getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery.waitFor({ state: 'hidden' });
  expect(await page.evaluate(() => [globalThis.D?.items.length, globalThis.D?.customers.length])).toEqual([0, 0]);
});

test('a restore whose answer is lost stops the old books of the device', async ({ shop }) => {
  // What syncs in the background notices that the line broke.
  shop.expectError(/device is offline/);
  const { page, review, backup } = await openSync(shop);
  await choose(page, backup);
  await review.getByLabel('Type the business name to confirm').fill('Corner shop');
  // The order matters. `fetch` first lets the server carry out the restore, then the line is cut
  // and the request aborted, so the page never learns the result. Aborting at once would leave the
  // old books on the server.
  await page.route('**/api/backup/restore', async (route) => {
    await route.fetch();
    await page.context().setOffline(true);
    await route.abort('internetdisconnected');
  });
  await review.getByRole('button', { name: 'Restore verified backup' }).click();
  await page.getByRole('alertdialog', { name: 'This device needs the new books' }).waitFor();
  await page.locator('#toast').getByText('It isn’t known whether the backup was brought back.').waitFor();
  expect(await shop.owner.get('/sales')).toEqual([]);
});

/** Where backups are, on a small screen of the owner, with a backup that is a sale older than the books. */
async function openSync(shop: Shop) {
  shop.expectError(REPLACED);
  const { till, sale } = await openShop(shop.owner);
  const backup = await shop.owner.get('/backup');
  // Posted after the backup was taken, so restoring removes exactly this sale.
  await till.do(['sale', sale('1')]);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // The books on the device must have started before the tests replace those of the server.
  await page.waitForFunction(() => globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'booted');
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  return { page, review: page.locator('#backupReview'), backup };
}

const choose = (page: Page, content: object) =>
  page.setInputFiles('#impFile', {
    name: 'backup.json',
    mimeType: 'application/json',
    buffer: Buffer.from(JSON.stringify(content)),
  });
