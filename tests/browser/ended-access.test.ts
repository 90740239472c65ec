/*
 * Ends an accountant's access in several ways and then tries to open the book that their laptop
 * keeps for work offline. A dismissal by the owner has to close that book, while a lost session or
 * a foreign 401 has to leave it open to the PIN. One helper prepares the laptop and hands out the
 * ways to dismiss and to shut, and the other presses the button whose outcome the tests read.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { type Shop, test } from './harness.ts';

/** An accountant's laptop with the whole book and a PIN, and then shut. */
async function openLaptop(shop: Shop) {
  for (const pattern of [/status of (401|403|409)/, /[Ss]ession/, /ERR_/, /fetching the script/]) {
    shop.expectError(pattern);
  }
  const accountant = await shop.server.hire(shop.owner, 'accountant');
  await shop.owner.post('/customers', { name: 'Ayesha' });
  const page = await shop.open({ as: accountant, keepsApplication: true });
  await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__ && globalThis.D?.customers.length);
  await page.evaluate(() => ZarlenBookLock?.setPin('482916'));
  // The book has to be stored before the page is shut, since the next page can open only what was
  // kept.
  await page.waitForFunction(() => ZarlenOpeningBooks?.persistNow?.());
  const members: Answer[] = await shop.owner.get('/users');
  const { id } = members.find(({ username }) => username === accountant.email);
  const dismiss = () => shop.owner.put(`/users/${id}`, { role: 'accountant', active: false });
  const shut = async () => {
    // The new page is made in the same browser context, so cookies and stored data outlive the
    // closed one.
    const next = await page.context().newPage();
    await page.close();
    return next;
  };
  return { accountant, dismiss, page, shut };
}

async function workOffline(page: Page) {
  await page.locator('#authCard:not(.restoring)').waitFor();
  await page.locator('#goOffline').click();
  return page.locator('#inErr');
}

test.for([true, false])(
  'whoever was dismissed opens the book of their laptop no more, with or without a connection (it was shut: %s)',
  async (isShut, { shop }) => {
    const { dismiss, page, shut } = await openLaptop(shop);
    const address = page.url();
    const next = isShut ? await shut() : page;
    await dismiss();
    // A shut laptop can hear of the dismissal when the app loads again, an open one when it asks
    // for its live sessions.
    if (isShut) await next.goto(address);
    else await next.evaluate(() => ZarlenUploader?.liveSessions().catch(() => {}));
    const refusal = 'Sign in to this business before opening its offline book.';
    await (await workOffline(next)).getByText(refusal).waitFor();
    await next.context().setOffline(true);
    // The first refusal is wiped out, or the second wait would be met by the old text.
    await next.locator('#inErr').evaluate((line) => line.replaceChildren());
    await (await workOffline(next)).getByText(refusal).waitFor();
    expect(await next.evaluate(() => ZarlenTenantSession?.context())).toBeNull();
  },
);

test.for<[what: string, happens: (page: Page) => Promise<unknown>]>([
  ['a session that the server doesn’t know any more', (page) => page.context().clearCookies()],
  [
    'a Wi-Fi that asks for a sign-in',
    (page) =>
      page
        .context()
        .route('**/api/**', (route) =>
          route.fulfill({ status: 401, contentType: 'text/html', body: '<html>Sign in to our Wi-Fi</html>' }),
        ),
  ],
])('%s locks nobody out who still works there', async ([, happens], { shop }) => {
  const { page, shut } = await openLaptop(shop);
  const address = page.url();
  const next = await shut();
  // This comes before the app loads, so the app starts with its cookies gone or with the foreign
  // 401 in place.
  await happens(next);
  await next.goto(address);
  await workOffline(next);
  await next.locator('#pinIn').fill('482916');
  await next.keyboard.press('Enter');
  await next.locator('#dodevaVhell:not(.locked)').waitFor();
  expect(await next.evaluate(() => globalThis.D?.customers.length)).toBe(1);
});
