import { expect } from 'vitest';
import { openShop } from '../server/ledger/device.ts';
import { test } from './harness.ts';

/** What pages report when the books of their server were replaced. */
const REPLACED = /DATA_EPOCH_CHANGED|status of 409|restored? or reset|verified rebuild|previous session/;

test('the owner restores a backup, and starts fresh', async ({ shop }) => {
  shop.expectError(REPLACED);
  const { till, sale } = await openShop(shop.owner);
  const backup = await shop.owner.get('/backup');
  await till.do(['sale', sale('1')]);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.waitForFunction(() => globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'booted');
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  const choose = (content: object) =>
    page.setInputFiles('#impFile', {
      name: 'backup.json',
      mimeType: 'application/json',
      buffer: Buffer.from(JSON.stringify(content)),
    });
  const review = page.locator('#backupReview');

  await choose({ ...backup, tenant_id: 'another' });
  await review.getByText('Backup belongs to another business').waitFor();
  await choose({ ...backup, row_count: 1 });
  await review.getByText('changed or damaged').waitFor();
  await choose(backup);
  await review.getByText('posted journal entries of now will be gone').waitFor();
  await review.scrollIntoViewIfNeeded();
  const restore = review.getByRole('button', { name: 'Restore verified backup' });
  await review.getByLabel('Type the business name to confirm').fill('corner shop');
  await restore.click();
  await page.locator('#toast').getByText('Type this business name exactly to confirm').waitFor();
  await review.getByLabel('Type the business name to confirm').fill('Corner shop');
  await restore.click();

  const recovery = page.getByRole('alertdialog', { name: 'Device recovery required' });
  await recovery.waitFor();
  expect(await shop.owner.get('/sales')).toEqual([]);
  await recovery.getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery.waitFor({ state: 'hidden' });

  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.click('#startFresh');
  await page.getByText('Tap again to clear everything').click();
  await recovery.waitFor();
  expect(await shop.owner.get('/products')).toEqual([]);
  await recovery.getByRole('button', { name: 'Rebuild this device from the server' }).click();
  await recovery.waitFor({ state: 'hidden' });
  expect(await page.evaluate(() => [globalThis.D?.items.length, globalThis.D?.customers.length])).toEqual([0, 0]);
});
