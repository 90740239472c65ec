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

test('books that lock without a connection open by their PIN, and what was entered then uploads by itself', async ({
  shop,
}) => {
  shop.expectError(/fetching the script|net::ERR_|sync failed|background sync|device is offline|Could not reach/i);
  await shop.owner.post('/customers', { name: 'Nasreen Bibi' });
  const page = await shop.open({ keepsApplication: true });
  await page.waitForFunction(() => D?.customers.length === 1);
  await page.evaluate(() => ZarlenBookLock?.setPin('482916'));
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  await page.context().setOffline(true);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  // What the page held of the book goes with it.
  await Promise.all([page.waitForEvent('load'), page.getByRole('button', { name: 'Lock the books now' }).click()]);

  const gate = page.getByRole('dialog', { name: 'Enter your PIN' });
  await gate.getByRole('button', { name: 'Sign out' }).click();
  const question = page.getByRole('dialog', { name: 'Sign out without a connection?' });
  await question.getByRole('button', { name: 'Cancel' }).click();
  await gate.getByLabel('PIN', { exact: true }).fill('482916');
  await page.keyboard.press('Enter');
  await gate.waitFor({ state: 'hidden' });

  await page.getByRole('button', { name: 'Create new' }).first().click();
  await page.getByRole('button', { name: 'Add customer' }).click();
  await page.getByLabel('Customer name').fill('Bilal Tandoor');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.context().setOffline(false);
  await expect.poll(() => shop.owner.get('/customers')).toHaveLength(2);
});
