/*
 * Loads a large prepared shop onto a device and compares what the device holds with what the
 * server answers. The first test matches balances and stock, then walks the lists to their last
 * row. The second restores a backup under a device that is already filled and counts the requests
 * it needs to fetch the books again. Both wait for the local data to be complete before reading
 * it, since an earlier read would compare half-filled books.
 */
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { usualShop } from '../server/usual-shop.ts';
import { openShop } from './harness.ts';

/** Lists that stand on their page whole, with what their last row says. */
const WHOLE = [
  ['invoices', '#invTable', 'INV-000001'],
  ['bills', '#billTable', 'BILL-000001'],
  ['payments', '#payTable', 'RCP-000001'],
  ['customers', '#custTable', '03000000799'],
  ['stock', '#stkTable', 'گھی 995'],
  ['journal', '#jvTable', 'Opening stock'],
  ['ledger', '#ledTable', '30,272,840.00'],
] as const;

/** Lists that come in pages, with how many rows they have. */
const PAGED = [
  ['purchases', 100],
  ['expenses', 200],
  ['inventoryregister', 2000],
] as const;

/**
 * Changes the screen from inside the page, without the menu. If the global is missing this does
 * nothing, and the wait that follows is what fails.
 */
const go = (page: Page, to: string) => page.evaluate((name) => ZarlenOpeningBooks?.go?.(name), to);

test('a new device has all of a usual shop, and each of its lists comes to its end', { timeout: 240_000 }, async () => {
  const { shop, close } = await openShop(await usualShop());
  onTestFinished(close);
  const page = await shop.open();
  const { server_seq: head } = await shop.owner.get('/sync/status');
  // The server's sequence is read first, and the device must reach it and have its pull idle.
  // While the cursor is still undefined, `Number` gives NaN, the comparison is false and the wait
  // goes on.
  await page.waitForFunction((seq) => Number(ZarlenDB?.db?.cursor()) >= seq && ZarlenDB?.pull?.status === 'idle', head);

  const customers: Answer[] = await shop.owner.get('/customers?limit=5000');
  const goods: Answer[] = await shop.owner.get('/products?limit=5000');
  const { rows: accounts } = await shop.owner.get('/ledger/trial-balance');
  // The device keeps party and account balances in minor units and the server answers in whole
  // ones, hence the division: 12345 becomes 123.45. Stock quantities need none.
  const held = await page.evaluate(() => {
    const book = globalThis.__ZarlenCanonicalRead;
    return {
      customers: D?.customers.map(({ uid = '' }) => [uid, Number(book?.partyBalance(uid)) / 100]),
      goods: D?.items.map(({ uid, s }) => [uid, Number(s)]),
      accounts: book?.accountBalances().map(({ code, balanceMinor }) => [code, Number(balanceMinor) / 100]),
    };
  });
  // Makes two lists comparable whatever their order. Rows with a zero figure are dropped on both
  // sides, so it does not matter if one side leaves them out. A pair such as `['1000', 25]`
  // becomes the text `1000,25`.
  const sorted = (rows: unknown[][] = []) =>
    rows
      .filter(([, figure]) => figure !== 0)
      .map(String)
      .sort();
  expect(sorted(held.customers)).toEqual(sorted(customers.map(({ id, balance }) => [id, Number(balance)])));
  // The till shows what lies there, not what is elsewhere.
  expect(sorted(held.goods)).toEqual(sorted(goods.map(({ id, sellable_qty }) => [id, Number(sellable_qty)])));
  // The server gives debit and credit apart while the device has one signed figure, so a net
  // credit of 500 becomes -500.
  const balances = accounts.map((one: Answer) => [one.code, Number(one.net_debit) - Number(one.net_credit)]);
  expect(sorted(held.accounts)).toEqual(sorted(balances));

  for (const [name, table, last] of WHOLE) {
    await go(page, name);
    const row = page.locator(`${table} tbody tr`).last();
    await expect
      .poll(
        async () => {
          // Scrolling is repeated on every poll, so rows that are added on the way down are
          // reached as well. The huge offset is clamped to the end, and the locator finds the last
          // row afresh each time.
          await page.evaluate(() => document.getElementById('main')?.scrollTo(0, 1e9));
          return row.innerText();
        },
        { message: name },
      )
      .toContain(last);
  }
  // Nobody wrote anything about it: the row says what it was.
  await go(page, 'journal');
  await page.locator('#main input[type=search]:visible').fill('Expense');
  await page.getByText('200 of 6958 found').waitFor();

  for (const [name, wanted] of PAGED) {
    await go(page, name);
    const rows = page.locator('#main tbody tr').locator('visible=true');
    await rows.first().waitFor();
    const next = page.getByRole('button', { name: 'Next', exact: true });
    let count = await rows.count();
    // After `Next` the first row must read differently before anything is counted; otherwise the
    // old page could be counted twice. This relies on neighbouring pages not starting with the
    // same text.
    while (await next.isEnabled()) {
      const first = await rows.first().innerText();
      await next.click();
      await expect.poll(() => rows.first().innerText()).not.toBe(first);
      count += await rows.count();
    }
    expect([name, count]).toEqual([name, wanted]);
  }
});

test('books that are fetched anew come in a few answers, however many sales are in them', {
  timeout: 240_000,
}, async () => {
  const { shop, close } = await openShop(await usualShop(), { copies: {} });
  onTestFinished(close);
  shop.expectError(/DATA_EPOCH_CHANGED|status of 409|were restored|previous session/);
  const page = await shop.open();
  await page.waitForFunction(() => globalThis.__ZarlenCanonicalRead?.snapshotStatus().ready);
  const held = () =>
    page.evaluate(() => [D?.customers, D?.invoices, D?.bills, D?.payments].map((list) => list?.length));
  // Customers and invoices have known counts, and the other two lists only have to be there: a
  // list not yet loaded gives undefined, which keeps the poll going.
  await expect.poll(held).toEqual([800, 3000, expect.any(Number), expect.any(Number)]);
  const before = await held();
  // The shop is restored from its own backup, so the contents stay the same and yet the device is
  // told to take the new books. That is why the counts from before can be compared at the end.
  await shop.owner.post('/backup/restore', { backup: await shop.owner.get('/backup'), confirm: true });
  const asked: string[] = [];
  // Listening starts just before the button is pressed, so the pulls counted are those of the new
  // fetch. Fewer than 8 have to bring everything, the 3000 invoices included.
  page.on('request', (request) => void asked.push(new URL(request.url()).pathname));
  await page.getByRole('alertdialog', { name: 'This device needs the new books' }).getByRole('button').first().click();
  await page.waitForFunction(() => !ZarlenUploader?.isEpochBlocked());
  expect(asked.filter((path) => path === '/api/sync/pull').length).toBeLessThan(8);
  const goods: Answer[] = await shop.owner.get('/products?limit=5000');
  // Stock is compared as text here, so 5 and 5.000 would count as different.
  const stock = await page.evaluate(() => D?.items.map(({ uid, s }) => `${uid} ${s}`).sort());
  expect(stock).toEqual(goods.map(({ id, sellable_qty }) => `${id} ${sellable_qty}`).sort());
  expect(await held()).toEqual(before);
});
