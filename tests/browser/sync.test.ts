import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

const opened = (page: Page) => page.locator('#dodevaVhell:not(.locked)').waitFor();
const hasCustomer = (page: Page, name: string) =>
  page.waitForFunction((wanted) => globalThis.D?.customers.some(({ n }) => n === wanted), name);

/** Moves the page's clock in steps between which the server can answer. */
async function pass(page: Page, minutes: number) {
  for (let at = 0; at < minutes; at += 1) {
    // Whoever touches nothing for 15 minutes is signed out.
    await page.mouse.move(at % 50, 1);
    await page.clock.runFor(60_000);
    await page.waitForTimeout(20);
  }
}

test('a change on another device arrives by itself, also after an outage of minutes and of an hour', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_|fetching the script|sync failed/i);
  const first = await shop.open();
  await opened(first);
  // A tab of its own: one whose clock stands still may never end, and so never reload.
  const till = await first.context().newPage();
  await first.close();
  await till.clock.install();
  await till.goto('/app.html');
  await opened(till);
  const addElsewhere = (name: string) => shop.owner.post('/customers', { name });
  await addElsewhere('Ayesha');
  await hasCustomer(till, 'Ayesha');

  for (const minutes of [5, 60]) {
    await till.context().setOffline(true);
    // Lines that stand outlive the loss of the network here, as they do not on a phone.
    await shop.server.restart();
    await pass(till, minutes);
    await addElsewhere(`Missed for ${minutes}`);
    await till.context().setOffline(false);
    await hasCustomer(till, `Missed for ${minutes}`);
    await pass(till, 2);
    await addElsewhere(`Live after ${minutes}`);
    await hasCustomer(till, `Live after ${minutes}`);
  }
});

test('nobody signs out of unsent work without being told how much it is', async ({ shop }) => {
  // Asked after the sign-out.
  shop.expectError(/status of 401 .*\/api\/auth\/me/);
  const page = await shop.open();
  await opened(page);
  await page.waitForFunction(() => globalThis.D?.accounts.some(({ sy }) => sy));
  // On a busy machine they would have gone up before the sign-out is pressed.
  await page.route('**/api/sync/push', () => {});
  await page.evaluate(() => globalThis.D?.customers.push({ c: 'CUST-1', n: 'Ali' }, { c: 'CUST-2', n: 'Asma' }));
  await page.click('#rmenuBtn');
  await page.click('#signOut');
  // A browser without a PIN keeps books only as long as the page.
  await page.getByText('2 records have not reached the server and cannot be kept on this device.').waitFor();
  await page.keyboard.press('Enter');
  await page.locator('.dialog').waitFor({ state: 'detached' });
  await opened(page);

  await page.click('#rmenuBtn');
  await page.click('#signOut');
  const left = page.waitForEvent('load');
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click();
  await left;
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  expect(await page.locator('#dodevaVhell').getAttribute('class')).toContain('locked');
});
