/*
 * Sells one product with an Urdu name at the counter in a real page, then cuts the connection and
 * checks that the receipt still downloads as a PDF of one page. The tax rate and the stock go to
 * the server before the till opens, because the sale can't be priced without them. The release
 * status must read ready before the connection goes.
 */
import { buffer } from 'node:stream/consumers';
import { PDFDocument } from 'pdf-lib';
import { expect } from 'vitest';
import { test } from './harness.ts';

test('the counter saves an Urdu receipt as a PDF, also without a connection', async ({ shop }) => {
  const { owner, server } = shop;
  const today = server.now().toISOString().slice(0, 10);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: today });
  const rice = { sku: 'RICE5', name: 'باسمتی چاول 5 kg', selling_price: '1500', purchase_price: '1200' };
  await owner.post('/products', { ...rice, opening_qty: '40', opening_date: today });

  const till = await shop.open({ keepsApplication: true });
  // A global that no script has declared yet throws in the page. The catch below turns that into
  // false, and the poll asks again.
  const isReady = () =>
    till.evaluate(() => Boolean(__ZarlenOfflineSales?.context().rates.length && globalThis.D?.items.length));
  await expect.poll(() => isReady().catch(() => false), { timeout: 30_000 }).toBe(true);
  await till.locator('#dodevaVhell:not(.locked)').waitFor();
  await till.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await till.locator('#posGrid [data-add]').first().waitFor();
  await till.keyboard.type('rice5');
  await till.keyboard.press('Enter');
  // 1,500 and 18 percent of tax make 1,770, so 2,000 covers the bill.
  await till.locator('#posTender').fill('2000');
  await till.keyboard.press('Control+Enter');
  await till.getByText('Sale complete').waitFor();

  await expect.poll(() => till.evaluate(() => ZarlenUiRelease?.status), { timeout: 30_000 }).toBe('ready');
  await till.context().setOffline(true);
  // The wait starts before the click, or a quick download could be missed.
  const download = till.waitForEvent('download');
  await till.getByRole('button', { name: 'Save PDF' }).click();
  const file = await download;
  expect(file.suggestedFilename()).toMatch(/^receipt-.+\.pdf$/);
  const pdf = await PDFDocument.load(await buffer(await file.createReadStream()));
  expect(pdf.getPageCount()).toBe(1);
});
