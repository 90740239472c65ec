/*
 * Follows a tax rate from the server to the settings page, the page heading and the device's own
 * copy, then changes it from the page and reads the result back from the server. The last part
 * does the same for the location of the till. Each step starts from the rate that the one before
 * left in force.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { test } from './harness.ts';

/**
 * A click on a summary toggles its section, so this is meant for a freshly loaded page: a second
 * call would close both again.
 */
const openSettings = async (page: Page) => {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  const settings = page.locator('#p-settings');
  for (const section of ['Products & Inventory', 'Accounting & Taxes']) {
    await settings.locator('summary', { hasText: section }).click();
  }
  return settings;
};

test('the owner sets the tax rate and where the till sells from', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17.5', valid_from: '2026-01-01' });
  await owner.post('/locations', { name: 'Godown', code: 'GD' });
  const page = await shop.open();
  const settings = await openSettings(page);
  const chosen = settings.locator('#gstChips .on');
  await expect.poll(() => chosen.textContent()).toBe('Custom');
  expect(await settings.locator('#gstCustom').inputValue()).toBe('17.5');
  await expect.poll(() => page.locator('#bizSub').textContent()).toContain('17.5%');

  const review = settings.getByLabel('Tax rule', { exact: true });
  await expect.poll(() => review.textContent()).toContain('STD · 17.5%');

  // What the device needs to tax a sale by itself.
  await page.evaluate(async () => void (await ZarlenDB?.boot()));
  // Gives an empty list until the rule is on the device, so that polling goes on. 17.5% is 175,000
  // ppm.
  const kept = () =>
    page.evaluate(() => {
      const book = globalThis.__ZARLEN_V6_LOCAL__;
      const rule = book && ZarlenV6OfflineEngine?.cachedPurchaseTaxRule(book, 'STD', '2026-05-01');
      if (!rule) return [];
      return [rule.rate_ppm, __ZarlenOfflineSales?.context().rates.length, __ZarlenOfflineSales?.catalogueError];
    });
  await expect.poll(kept).toEqual([175_000, 1, undefined]);

  // A part of what is typed is no rate yet.
  await settings.locator('#gstCustom').fill('1');
  expect(await page.locator('#bizSub').textContent()).toContain('17.5%');
  await settings.locator('#gstCustom').fill('16.5');
  // Leaving the field is what saves the rate; typing alone doesn't.
  await page.keyboard.press('Tab');
  const rates = async () =>
    (await owner.get('/tax/rates'))
      .filter(({ tax_code }: Answer) => tax_code === 'STD')
      .map(({ rate_ppm }: Answer) => rate_ppm);
  await expect.poll(rates).toEqual(['175000', '165000']);
  // What is in force already is no new rule, which would have to be reviewed.
  await settings.locator('#gstCustom').fill('16.5');
  await page.keyboard.press('Tab');
  // Nothing was sold at it yet, so another one takes its place on the same day.
  await settings.getByRole('button', { name: '5%', exact: true }).click();
  await expect.poll(rates).toEqual(['175000', '50000']);
  await expect.poll(() => settings.locator('#gstNote b').textContent()).toBe('5%');

  const place = settings.getByLabel('This till sells from');
  await place.selectOption('Godown');
  // The location is read only after this message, when the choice has been saved.
  await page.getByText('Till location saved').waitFor();
  const till = await page.evaluate(() => ZarlenTill?.location());
  expect(till).toBe((await owner.get('/locations')).find(({ name }: Answer) => name === 'Godown').id);
});
