import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test, type View } from './harness.ts';
import { openScreen } from './screen-kit.ts';

async function openSettings(shop: Shop, view?: View): Promise<Page> {
  const page = await shop.open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  return page;
}

const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent?.trim());

test.for([360, 1280] as const)(
  'by keyboard to a setting and through the ledger check, at %i px',
  async (width, { shop }) => {
    const page = await openSettings(shop, { width });
    const press = async (...keys: string[]) => {
      for (const key of keys) await page.keyboard.press(key);
    };
    await page.getByLabel('Find a setting').focus();
    await page.keyboard.type('rebuild');
    await press('Tab');
    expect(await focused(page)).toBe('Advanced → Rebuild ledger');
    await press('Enter');
    await expect.poll(() => focused(page)).toBe('Rebuild ledger');
    await press('Tab', 'Enter');
    await page.getByRole('dialog', { name: 'Rebuild the ledger?' }).waitFor();
    await press('Escape');
    await expect.poll(() => focused(page)).toBe('Rebuild ledger…');
    await press('Enter', 'Tab', 'Enter');
    await page.getByText('Every sale and purchase agrees with its own lines. Nothing was changed.').waitFor();

    // The links are those of the menu, so a page opens as from there.
    await page.getByRole('navigation', { name: 'Settings and Administration' }).getByText('Sync & Backup').click();
    await expect.poll(() => page.evaluate(() => document.querySelector('.page.on')?.id)).toBe('p-sync');
  },
);

test('a right that the owner takes from the cashier leaves the till of who is signed in', async ({ shop }) => {
  const { email, password } = await shop.server.hire(shop.owner, 'cashier');
  const till = await shop.open({ signedIn: false });
  await till.context().request.post('/api/auth/login', { data: { email, password } });
  await till.reload();
  const counter = till.getByRole('link', { name: 'POS' });
  await counter.waitFor();

  const office = await openScreen(shop, '<div id="features"></div>');
  await office.evaluate(() => {
    const host = document.getElementById('features');
    return host && kit.mountBusinessCapabilities(host);
  });
  await office.getByLabel('Configure').selectOption('cashier');
  await office.getByLabel('Find a feature or action').fill('point of sale');
  await office.getByRole('group', { name: 'Point of sale' }).getByLabel('create').uncheck();
  await office.getByLabel('Find a feature or action').fill('');
  await office.getByRole('button', { name: 'Save selections' }).click();
  await office.getByText('Selections saved.').waitFor();

  const comeBack = async () => {
    await till.evaluate(() => window.dispatchEvent(new Event('focus')));
    return counter.count();
  };
  await expect.poll(comeBack, { timeout: 10_000 }).toBe(0);
});
