/*
 * Changes settings through the page and checks that they reach the server, show at once and
 * survive a reload, or are put back when the server refuses. openSettings() brings the owner to
 * the page, and pressed() ties a click to the message that must follow it. Requests are
 * intercepted where a refusal or a silent server is needed. The last test signs in a manager
 * through the form instead, to see what stays closed to somebody who is not the owner.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test, type View } from './harness.ts';

async function openSettings({ open }: Shop, view: View = {}): Promise<Page> {
  const page = await open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/settings';
  });
  // Once the heading is there, callers may fill in fields straight away.
  await page.getByRole('heading', { name: 'Business Profile' }).waitFor();
  return page;
}

const pressed = async (page: Page, button: string, said: string) => {
  // The message must not be on the page beforehand, or the wait ends at once and proves nothing
  // about this click.
  await page.getByRole('button', { name: button }).click();
  await page.getByText(said).waitFor();
};

test('what the owner changes is kept and shows; what can’t be kept says why', async ({ shop }) => {
  shop.expectError(/status of (422|500)/);
  const { owner } = shop;
  // The stock is worth 10 × 12.35 = 123.50, the amount that the end of this test looks for with
  // the new currency symbol.
  await owner.post('/products', { name: 'Tea', opening_qty: '10', purchase_price: '12.35', selling_price: '20' });
  const page = await openSettings(shop, { width: 360 });

  await page.getByRole('textbox', { name: 'Business name' }).fill('Bahar Traders');
  await page.getByLabel('IBAN').fill('PK37SCBL0000001123456702');
  await pressed(page, 'Save Profile', 'The IBAN is not right');
  // A refused save keeps what was typed, so only the IBAN has to be put right.
  expect(await page.getByRole('textbox', { name: 'Business name' }).inputValue()).toBe('Bahar Traders');
  await page.getByLabel('IBAN').fill('');
  // Somebody else has the page open, too.
  await owner.put('/settings', { phone: '0300 1234567' });
  await pressed(page, 'Save Profile', 'Business profile saved');
  await page.getByText('Saved successfully.').waitFor();
  expect(await page.locator('#zarlenRoot #bizName').textContent()).toBe('Bahar Traders');

  await page.getByLabel('Owner name').fill('Amna Riaz');
  // The message of the save before may still be showing, so the server is polled instead of
  // waiting for the text.
  await page.getByRole('button', { name: 'Save Profile' }).click();
  // The phone was changed after this page had loaded. A save that wrote back the old value of each
  // field would lose it here.
  await expect.poll(() => owner.get('/settings')).toMatchObject({ owner_name: 'Amna Riaz', phone: '0300 1234567' });

  const preview = page.locator('[data-sample]');
  expect(await preview.allTextContents()).toEqual(['PKR 1,234.56', '-PKR 50.00']);
  await page.getByLabel('Currency Symbol').fill('');
  await page.getByLabel('Currency Display Format').selectOption('suffix');
  // With an empty symbol the preview falls back to PKR. The suffix goes behind the amount while
  // the minus stays in front: -PKR 50.00 becomes -50.00 PKR.
  expect(await preview.allTextContents()).toEqual(['1,234.56 PKR', '-50.00 PKR']);
  await page.getByLabel('Currency Symbol').fill('Rs');
  await pressed(
    page,
    'Save Currency & Regional Preferences',
    'Currency & regional preferences saved — applied across all reports & views',
  );
  expect(await owner.get('/settings')).toMatchObject({ currency_symbol: 'Rs', currency_format: 'suffix' });

  // It holds after a reload, too, before the server has told the settings.
  await page.route('**/api/settings', () => {});
  // The handler above neither answers nor passes the request on, so it stays pending, after the
  // reload too. What shows then must come from what the browser has kept.
  await page.evaluate(() => {
    location.hash = '#/business-controls';
  });
  await page.reload();
  await page.getByText('123.50 Rs').waitFor();
});

test('a switch holds once the server has it, and goes back when it is refused', async ({ shop }) => {
  shop.expectError(/status of 500/);
  const page = await openSettings(shop);
  const dark = page.getByLabel('Dark mode');
  const shownTheme = () => page.evaluate(() => document.documentElement.dataset.theme);
  // Only the saving fails; reading the settings still goes to the server.
  await page.route('**/api/settings', (route) =>
    route.request().method() === 'PUT' ? route.fulfill({ status: 500, json: {} }) : route.continue(),
  );
  await dark.click();
  await page.getByText('Save failed. Previous value restored.').waitFor();
  // Both have to go back, the switch and the theme that it had changed.
  expect([await dark.isChecked(), await shownTheme()]).toEqual([false, 'light']);
  // Without this the second click would be refused like the first.
  await page.unroute('**/api/settings');
  await dark.click();
  await expect.poll(shownTheme).toBe('dark');
  await page.reload();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  expect(await shownTheme()).toBe('dark');

  await page.getByLabel('Enable Eco-Mode').click();
  await page.getByText('Eco-Mode is on: the regular sync').waitFor();
  // Another device of the business follows at its next contact.
  const other = await shop.open();
  await expect.poll(() => other.evaluate(() => localStorage.getItem('eco_mode'))).toBe('true');
  // D has to be filled before the push below: the optional chaining would skip a missing D without
  // an error, and the sync would have nothing to send.
  await page.waitForFunction(() => globalThis.D?.accounts.some(({ sy }) => sy));
  await page.evaluate(() => {
    globalThis.D?.customers.push({ c: 'CUST-1', n: 'Ali' });
  });
  await pressed(page, 'Sync Everything Now', 'Sync complete! Database up to date.');
  expect(await shop.owner.get('/customers')).toMatchObject([{ name: 'Ali' }]);
  await page.locator('summary', { hasText: 'Data & Integrations' }).click();
  await pressed(page, 'Register Device', 'Device registered successfully');
  await page.getByText('Registered Devices:').waitFor();
});

test('everybody changes their own password; the settings of the business are the owner’s', async ({ shop }) => {
  shop.expectError(/status of (401|403|422)/);
  const manager = await shop.server.hire(shop.owner, 'manager');
  const page = await shop.open({ signedIn: false });
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.fill('#inEmail', manager.email);
  await page.fill('#inPass', manager.password);
  await page.press('#inPass', 'Enter');
  await page.locator('#meChip').waitFor();
  await page.evaluate(() => {
    location.hash = '#/settings';
  });
  await page.getByText('You can read these settings.').waitFor();
  // What a manager may not do is either missing, like these two buttons, or shown but disabled,
  // like the profile and the theme below.
  for (const name of ['Restore JSON', 'Rate']) expect(await page.getByRole('button', { name }).count()).toBe(0);
  expect(await page.getByRole('button', { name: 'Save Profile' }).isDisabled()).toBe(true);
  expect(await page.getByLabel('Dark mode').isDisabled()).toBe(true);

  await page.getByLabel('Current Password').fill(manager.password);
  // The current password is filled in once, outside: it must survive the refusal of 'short' (5
  // characters) to serve for the second try (24 characters), and is emptied only by the success.
  const changed = async (password: string, message: string) => {
    await page.locator('[name="new_password"]').fill(password);
    // Their menu has such a button, too.
    await page.locator('#changePasswordForm [type="submit"]').click();
    await page.getByText(message).waitFor();
  };
  await changed('short', 'at least 15 characters.');
  await changed('a tea stall by the canal', 'Password changed successfully');
  expect(await page.getByLabel('Current Password').inputValue()).toBe('');
});
