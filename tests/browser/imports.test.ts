/*
 * Imports lists through the page's file picker and then compares what the page says with what the
 * server's books hold. A customer list goes in twice while the answer to the second request is
 * dropped on the way, so repeated sending has to leave 1100 customers and one set of balances.
 * After that an accountant brings in a journal of one row from another screen.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('a long list whose answer is lost in the middle comes in once, and once more adds nothing', async ({ shop }) => {
  // The connection that the test cuts off.
  shop.expectError(/ERR_FAILED/);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  let parts = 0;
  await page.route('**/api/import/customers', async (route) => {
    parts += 1;
    // The server gets the request before the answer is dropped. Aborting without this fetch would
    // lose the rows too, and a repeat could then do no harm.
    const response = await route.fetch();
    if (parts === 2) await route.abort();
    else await route.fulfill({ response });
  });
  // Row 1000 has the name of row 0 again, so 1100 rows carry 1000 different names, and all are
  // expected as customers of their own. Doubled quotes stand for one quote inside a quoted field.
  const names = Array.from({ length: 1100 }, (_, at) => `"Ali ""${at % 1000}"" Traders","1,25,000"`);
  const file = `\uFEFFName,Opening_Balance\r\n${names.join('\r\n')}\r\n`;

  async function importFile(outcome: string) {
    // Listening starts before the click, or the picker could open unnoticed.
    const [picker] = await Promise.all([
      page.waitForEvent('filechooser'),
      page.locator('[data-imp="customers"]').click(),
    ]);
    await picker.setFiles({ name: 'customers.csv', mimeType: 'text/csv', buffer: Buffer.from(file) });
    await page.getByRole('button', { name: 'Import 1100 rows' }).click();
    await page.locator('.import-line').waitFor();
    // The page stays free meanwhile, and says what became of it wherever the person is.
    await page.locator('.botnav [data-go="dashboard"]').click();
    await page.locator('#p-dashboard.on').waitFor();
    await page.locator('#toast', { hasText: outcome }).waitFor();
    await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  }

  await importFile('1100 added, 0 changed, 0 left as they were, 0 refused');
  // Three parts, of which one was asked for again. A busy server takes them in smaller steps.
  expect(parts).toBeGreaterThanOrEqual(4);
  await importFile('0 added, 0 changed, 1100 left as they were, 0 refused');
  expect(await shop.owner.get('/customers')).toHaveLength(1100);
  expect(await page.evaluate(() => globalThis.D?.customers.length)).toBe(1100);
  const { rows } = await shop.owner.get('/ledger/trial-balance');
  // 1100 rows of 1,25,000, which is 125000, make 137500000. Rows taken twice would show up here.
  expect(rows.find(({ code }: { code: string }) => code === '1100')).toMatchObject({ net_debit: '137500000.00' });
});

test('an accountant, who has no settings of the business, brings its lists along on Sync & Backup', async ({
  shop,
}) => {
  const page = await shop.open({ as: await shop.server.hire(shop.owner, 'accountant') });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  const journal = page.locator('#p-sync [data-imp="journal"]');
  const [picker] = await Promise.all([page.waitForEvent('filechooser'), journal.click()]);
  const file = 'date,debit_account,credit_account,amount\n2026-12-01,6000,1000,5';
  await picker.setFiles({ name: 'journal.csv', mimeType: 'text/csv', buffer: Buffer.from(file) });
  await page.getByRole('button', { name: 'Import 1 row' }).click();
  await page.locator('#toast', { hasText: '1 added' }).waitFor();
  // What the role may not write isn't offered.
  await page.locator('[data-imp="employees"]').waitFor({ state: 'hidden' });
});
