/*
 * Follows the book that the page holds locally from sign-in through an entry made offline and a
 * reload to sign-out. The memos are read straight from the local database and compared with the
 * journal on the server, which shows where an entry is at each step.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

const ready = async (page: Page) => {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.waitForFunction(() => globalThis.__ZarlenCanonicalRead?.snapshotStatus().ready);
};

const memos = (page: Page) =>
  page.evaluate(() =>
    globalThis.__ZARLEN_V6_LOCAL__
      ?.raw()
      .all('SELECT memo FROM journal_entries')
      .map(({ memo }) => memo),
  );

test('the book opens at sign-in and after a reload, sends what it holds by itself, and closes at sign-out', async ({
  shop,
}) => {
  shop.expectError(/status of 401|fetching the script/);
  const page = await shop.open({ signedIn: false });
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.fill('#inEmail', shop.owner.email);
  await page.fill('#inPass', shop.owner.password);
  await page.press('#inPass', 'Enter');
  await ready(page);

  await page.context().setOffline(true);
  await page.evaluate(async () => {
    const accounts = globalThis.__ZARLEN_V6_LOCAL__
      ?.raw()
      .all('SELECT id, code FROM accounts WHERE active = 1 LIMIT 2');
    // Any two active accounts will do, as long as debit and credit are both 500 and the entry
    // balances.
    const [to, from] = accounts?.map(({ id }) => id) ?? [];
    const lines = [
      { account_id: to, debit: '500' },
      { account_id: from, credit: '500' },
    ];
    const date = new Date().toISOString().slice(0, 10);
    await ZarlenHttpClient?.post('/journal', { date, memo: 'Opened the till', lines });
  });
  expect(await memos(page)).toEqual(['Opened the till']);
  // Still empty while the book already has the memo: the entry exists in the page alone.
  expect(await shop.owner.get('/journal')).toEqual([]);
  await page.context().setOffline(false);
  // Nothing here asks for the sending; the poll waits until the page has done it unprompted.
  await expect.poll(() => shop.owner.get('/journal')).toMatchObject([{ memo: 'Opened the till' }]);

  await page.reload();
  await ready(page);
  expect(await memos(page)).toEqual(['Opened the till']);

  await page.click('#rmenuBtn');
  await page.click('#signOut');
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  // Either handle still being set would mean that the book stayed open.
  expect(await page.evaluate(() => Boolean(globalThis.__ZARLEN_V6_LOCAL__ ?? globalThis.ZarlenDB?.db))).toBe(false);
});
