/*
 * Compares the six dashboard cards with postings whose totals are known, and follows cards to the
 * reports behind them. The same expected set, `all`, is used online, after entries that cancel
 * out, and offline, so whatever is posted in between has to be balanced again. The failing report
 * comes last because it changes the figures for good.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/**
 * All six are read in one call, so they belong to the same moment. A card that is missing gives
 * `undefined` and fails the comparison.
 */
const cards = (page: Page) =>
  page.evaluate(() =>
    Object.fromEntries(
      ['kpiToday', 'kpiMtd', 'kpiExp', 'kpiGp', 'kpiDeb', 'kpiCred'].map((id) => [
        id,
        document.getElementById(id)?.textContent,
      ]),
    ),
  );

test('the dashboard says at once how the shop stands, as the server has it, and each figure leads to what it is made of', async ({
  shop,
}) => {
  const { owner } = shop;
  const { id: product_id } = await owner.post('/products', {
    name: 'Rice',
    opening_qty: '9',
    purchase_price: '5',
    min_stock: '20',
  });
  const { id: ayesha } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '1250.50' });
  await owner.post('/suppliers', { name: 'Karim Mills', opening_balance: '90000' });
  const items = [{ product_id, qty: '1', unit_price: '420' }];
  await owner.post('/sales', { customer_id: ayesha, items });
  await owner.post('/sales', { amount_received: '420', items });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  // A code that no account has gives `undefined`, and the journal line would then name no account.
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id;
  await owner.post('/journal', {
    lines: [
      { account_id: idOf('6000'), debit: '100', credit: '0' },
      { account_id: idOf('1000'), debit: '0', credit: '100' },
    ],
  });

  // Other income of 50 has to stay out of the cards: sales remain 840.00 and gross profit 830.00.
  await owner.post('/journal', {
    lines: [
      { account_id: idOf('1000'), debit: '50', credit: '0' },
      { account_id: idOf('4900'), debit: '0', credit: '50' },
    ],
  });

  const page = await shop.open();
  // Two sales of 420 make 840.00. Their cost, 2 at 5, is 10: taken from sales it leaves 830.00,
  // and with the 100 from the journal it makes expenses of 110.00. Customers owe 1,250.50 + 420 =
  // 1,670.50.
  const all = {
    kpiToday: '840.00',
    kpiMtd: '840.00',
    kpiExp: '110.00',
    kpiGp: '830.00',
    kpiDeb: '1,670.50',
    kpiCred: '90,000.00',
  };
  await expect.poll(() => cards(page)).toEqual(all);
  await page.locator('#dashSource.is-ledger').waitFor();
  // Paper has what nobody has scrolled to.
  expect(await page.locator('#dashCashTrend').textContent()).toBe('');
  // Printing has to fill the trend although the page was never scrolled down to it.
  await page.pdf();
  expect(await page.locator('#dashCashTrend').textContent()).toContain('Money in');
  await page.click('.kpi:has(#kpiExp)');
  const accountsSpentOn = page.locator('.expense-breakdown [data-account]');
  await accountsSpentOn.first().waitFor();
  // What is posted meanwhile is among them.
  const rent = (debit: string, credit: string) =>
    owner.post('/journal', {
      lines: [
        { account_id: idOf('6000'), debit, credit },
        { account_id: idOf('1000'), debit: credit, credit: debit },
      ],
    });
  // With a limit of 1 in place of 50 a handful of entries is enough to need the button for more.
  await page.route('**/reports/expense-breakdown?*', (route) =>
    route.continue({ url: route.request().url().replace('limit=50', 'limit=1') }),
  );
  // Posted while the breakdown is open: 100 + 7 is the 107.00 of the heading.
  await rent('7', '0');
  await accountsSpentOn.filter({ hasText: 'Rent' }).click();
  await page.locator('.expense-breakdown h3', { hasText: 'account total 107.00' }).waitFor();
  await rent('3', '0');
  await page.locator('.expense-breakdown [data-part="more"]').click();
  await page.locator('.expense-breakdown h3', { hasText: 'account total 110.00' }).waitFor();
  // The entries of 100, 7 and 3 each stand there once, though the last was posted between two
  // loads.
  expect(await page.locator('.expense-breakdown tbody tr').count()).toBe(3);
  await page.keyboard.press('Escape');
  // A credit of 10 takes back the 7 and the 3, so that `all` holds again for the steps below.
  await rent('0', '10');
  await expect.poll(() => cards(page)).toEqual(all);

  // From the figure to its report, and back to where one was.
  for (const [id, text] of [
    ['kpiGp', '830.00'],
    ['kpiDeb', '1,670.50'],
  ]) {
    // Opened with the keyboard, which a card has to answer as it does a click.
    await page.locator(`.kpi:has(#${id})`).press('Enter');
    await page.locator('.page.on:not(#p-dashboard)').getByText(String(text)).first().waitFor();
    await page.goBack();
    await page.locator('#p-dashboard.on').waitFor();
  }

  // Without a connection the device's own book says the same.
  await page.context().setOffline(true);
  await page.locator('#dashSource', { hasText: 'working offline' }).waitFor();
  expect(await cards(page)).toEqual(all);
  await page.context().setOffline(false);
  await page.locator('#dashSource.is-ledger').waitFor();

  // What the ledger can't say isn't taken for nothing.
  shop.expectError(/status of 500/);
  // Only the summary fails. The rest of the server goes on working, so the next sale can still
  // reach the device.
  await page.route('**/api/reports/ledger-summary*', (route) =>
    route.fulfill({ status: 500, json: { error: 'Down' } }),
  );
  await owner.post('/sales', { amount_received: '420', items });
  await page
    .locator('#dashSource', { hasText: 'The ledger report failed on the server — showing this device' })
    .waitFor();
  // The device knows of the new sale, 840 + 420 = 1,260.00, while expenses show a dash and neither
  // a zero nor the earlier 110.00.
  await expect.poll(() => cards(page)).toMatchObject({ kpiToday: '1,260.00', kpiMtd: '1,260.00', kpiExp: '—' });
});
