/*
 * Works the staff accounts through the screens as the people concerned would. In the first test
 * the owner's page, `office`, changes an account while a second page, `till`, is signed in with
 * it, and each change is awaited in the owner's list before the till is checked for its effect.
 * The second test has two roles change their own password, each reaching the button by a different
 * way. Both tests use the password declared at the top.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openByMenu, openShop, test } from './harness.ts';

const email = 'sana@shop.example';
const password = 'rainy days in Lahore';

/**
 * Waits until the card is no longer `restoring` before typing. It does not wait for an outcome,
 * because one caller expects to get in and the other expects a refusal.
 */
async function signIn(page: Page): Promise<void> {
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
}

test('an owner takes on a cashier, who sells on another device until the owner shuts the account', async ({ shop }) => {
  shop.expectError(/status of (401|403|409|422)|ERR_FAILED/);
  const office = await shop.open({ width: 360 });
  await office.locator('#dodevaVhell:not(.locked)').waitFor();
  const go = async (name: string) => {
    await office.click('#menuBtn');
    await office.locator('#side .workspace-nav-list').getByText(name).click();
  };
  // A line that dropped once is no reason to fail at every later visit.
  await office.route('**/api/users', (route) => route.abort());
  await go('Users & Roles');
  await office.getByText('Could not load staff accounts').waitFor();
  await office.unroute('**/api/users');
  // Leaving for another screen and coming back makes a second visit, which now gets its answer
  // because the route is no longer blocked.
  await go('Stock & Items');
  await go('Users & Roles');
  const add = office.getByRole('button', { name: 'Add Staff Account' });
  await add.click();
  const dialog = office.getByRole('dialog', { name: 'Create Staff Account' });
  // Types into whatever has the focus, replacing what is there. The test therefore also proves
  // that the dialog puts the focus on the email when it opens, and on the password after a
  // refusal. If the focus were elsewhere, the email check below or the sign-in on the till would
  // fail.
  const type = async (text: string) => {
    await office.keyboard.press('ControlOrMeta+a');
    await office.keyboard.type(text);
  };
  await type(email);
  await office.keyboard.press('Tab');
  await type('short');
  await office.keyboard.press('Enter');
  await dialog.locator('.report-error').getByText('at least 15 characters').waitFor();
  expect(await dialog.getByLabel('Email address').inputValue()).toBe(email);
  await type(password);
  await office.keyboard.press('Enter');
  const row = office.getByRole('row', { name: email });
  await row.getByText('Cashier').waitFor();
  // Once the dialog has closed, the focus has to be back on the button that opened it, for people
  // who work by keyboard.
  await expect.poll(() => add.evaluate((button) => button === document.activeElement)).toBe(true);

  const till = await shop.open({ signedIn: false, width: 360 });
  await signIn(till);
  await till.locator('#meChip').waitFor();
  expect(new URL(till.url()).hash).toBe('#/pos');

  const change = async (edit: () => Promise<unknown>) => {
    await row.getByRole('button', { name: 'Edit' }).click();
    await edit();
    await office.getByRole('button', { name: 'Update User' }).click();
  };
  await change(() => office.getByLabel('Role & Permissions').selectOption('manager'));
  await row.getByText('Manager').waitFor();
  // The reload makes the till show its new role. The chip is only waited for as `attached`, since
  // it need not be visible at this width. The menu is opened before counting links, because
  // `getByRole` passes over hidden ones and a closed menu would give 0 for any role.
  await till.reload();
  await till.locator('#meChip').waitFor();
  await till.locator('.me-chip', { hasText: 'manager' }).waitFor({ state: 'attached' });
  await till.click('#menuBtn');
  expect(await till.getByRole('link', { name: 'Users & Roles' }).count()).toBe(0);

  await change(() => office.getByLabel('Account Status (Active)').uncheck());
  await row.getByText('Disabled').waitFor();
  // Moving by hash keeps the page loaded, so it is the running app that has to notice the closed
  // account and ask for a new sign-in.
  await till.evaluate(() => {
    location.hash = '#/users';
  });
  await till.locator('#inErr').getByText('Please sign in again.').waitFor();
  await signIn(till);
  await till.locator('#inErr').getByText('You no longer belong to a business').waitFor();
});

// `test.each` hands over the case value and not the fixtures, so the shop is opened here and
// closed in `finally`, even when a check throws.
test.each(['cashier', 'accountant'])('a %s changes their own password', async (role) => {
  const { shop, close } = await openShop();
  try {
    shop.expectError(/status of 403/);
    const person = await shop.server.hire(shop.owner, role);
    const page = await shop.open({ as: person, width: 360 });
    if (role === 'accountant') await openByMenu(page, 'sync');
    else {
      await page.locator('#meChip').waitFor();
      await page.click('#app #menuBtn');
    }
    await page.getByRole('button', { name: 'Change Password' }).click();
    const dialog = page.getByRole('dialog', { name: 'Change Password' });
    // Fills the dialog that is already open. It stays open after the refused password, so the
    // second call can use it again.
    const type = async (current: string) => {
      await dialog.getByLabel('Current Password').fill(current);
      await dialog.getByLabel('New Password').fill(password);
      await dialog.getByRole('button', { name: 'Change Password' }).click();
    };
    await type('not this one at all');
    await page.getByText('Your current password was not accepted.').waitFor();
    await type(person.password);
    await page.getByText('Password changed successfully').waitFor();
    await dialog.waitFor({ state: 'hidden' });
    // A sign-in at the server with the new password proves that the change was stored, beyond the
    // message on the screen.
    await shop.server.signIn({ email: person.email, password });
  } finally {
    await close();
  }
});
