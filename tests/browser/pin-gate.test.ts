import { expect } from 'vitest';
import { test } from './harness.ts';

test('behind its PIN the book outlives a reload, and opens by keyboard alone', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(async () => {
    await ZarlenBookLock?.setPin('482916');
    D?.customers.push({ c: 'CUST-001', n: 'Bilal' });
    await ZarlenOpeningBooks?.persistNow();
  });
  await page.reload();

  const gate = page.getByRole('dialog', { name: 'Enter your PIN' });
  await gate.getByText('The books for Corner shop are locked on this device.').waitFor();
  const pin = gate.getByLabel('PIN', { exact: true });
  await expect.poll(() => pin.evaluate((field) => field === document.activeElement)).toBe(true);
  await page.keyboard.press('Escape');
  await page.keyboard.type('111111');
  await page.keyboard.press('Enter');
  await gate.getByText('That PIN is not correct').waitFor();
  expect(await page.evaluate(() => D?.customers)).toEqual([]);
  await page.keyboard.type('482916');
  await page.keyboard.press('Enter');
  await gate.waitFor({ state: 'hidden' });
  await page.waitForFunction(() => D?.customers[0]?.n === 'Bilal');
});
