/*
 * Follows one customer's balance through the list, the customer's own page and the server, online
 * and offline, and expects the same figure in each place. The API lays down the history first,
 * then a payment is taken on the page without a connection and must reach the server once.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';

const go = (page: Page, id: string) => page.evaluate((to) => ZarlenOpeningBooks?.go?.(to), id);

/** What the list says of everybody there, by their names. */
const listed = (page: Page) =>
  page.locator('[data-khata-list] .daily-row').evaluateAll((rows) =>
    Object.fromEntries(
      rows.map((row) => {
        const textOf = (selector: string) => row.querySelector(selector)?.textContent ?? '';
        // Thousands separators are dropped for comparing. Two people of the same name would fall
        // into one entry, so the names in the test differ.
        return [textOf('b bdi'), textOf('[data-party-balance]').replaceAll(',', '')];
      }),
    ),
  );

test('a customer owes the same to the paisa on every page and on the server, with and without a connection', async ({
  shop,
}) => {
  const { owner } = shop;
  const add = async (kind: string, name: string, opening_balance: string): Promise<string> =>
    (await owner.post(`/${kind}`, { name, opening_balance })).id;
  const [ayesha] = [await add('customers', 'Ayesha', '1250.55'), await add('customers', 'Bilal', '0')];
  const karim = await add('suppliers', 'Karim Mills', '90000');
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '5' });
  // 3 x 33.35 is 100.05, the amount that is looked up again in the customer's activity.
  const items = [{ product_id, qty: '3', unit_price: '33.35' }];
  await owner.post('/sales', { customer_id: ayesha, due_date: '2020-03-09', items });
  await owner.post('/payments', { party_id: ayesha, amount: '75.25' });
  // The carriage names its supplier, and was paid at once.
  const accounts: { code: string; id: string }[] = await owner.get('/accounts');
  const account_id = (code: string) => accounts.find((account) => account.code === code)?.id;
  // The supplier is named on the cost line, but the cash left at once, so the 90,000 owed to him
  // must stay as it is.
  const paid = [
    { account_id: account_id('6100'), party_id: karim, debit: '400' },
    { account_id: account_id('1000'), credit: '400' },
  ];
  await owner.post('/journal', { date: businessDay(), lines: paid });

  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // 1250.55 + 100.05 - 75.25 is 1275.35.
  const customers = { Ayesha: '1275.35', Bilal: '0.00' };
  await go(page, 'parties');
  await page.locator('#dailyKhataSummary').getByText('1,275.35').waitFor();
  await expect.poll(() => listed(page)).toEqual(customers);
  await page.getByRole('button', { name: 'Suppliers', exact: true }).click();
  await expect.poll(() => listed(page)).toEqual({ 'Karim Mills': '90000.00' });

  await page.context().setOffline(true);
  await page.locator('#dailyKhataSummary').getByText('Connect and sign in').waitFor();
  // Read once and without polling: losing the connection must not empty or change the list even
  // for a moment.
  expect(await listed(page)).toEqual({ 'Karim Mills': '90000.00' });
  await page.getByRole('button', { name: 'Customers', exact: true }).click();
  await expect.poll(() => listed(page)).toEqual(customers);
  await page.locator('[data-khata-list] [data-daily="party"]').first().click();
  const balance = page.locator('[data-party-balances]');
  await balance.getByText('PKR 1,275.35').waitFor();

  // "What did I take for 100.05?"
  await page.locator('[data-party-activity] .daily-row', { hasText: '100.05' }).getByRole('button').click();
  await page.getByRole('dialog').getByRole('row', { name: 'Rice 3 100.05' }).waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  // Many tap everything twice, and type before they look.
  await page.getByRole('button', { name: 'Receive money' }).dblclick({ delay: 30 });
  // Typed without choosing a field, so the form must have put the focus on the amount and kept it
  // there after the second tap.
  await page.keyboard.type('275.35');
  await page.locator('#formSheet').getByRole('button', { name: 'Save' }).click();
  await page.locator('#p-payments').getByText('275.35').first().waitFor();
  await page.goBack();
  await balance.getByText('PKR 1,000.00').waitFor();
  await page.context().setOffline(false);
  // 1275.35 less 275.35. The upload runs in the background, hence the long wait.
  await expect.poll(async () => (await owner.get('/customers'))[0].balance, { timeout: 30_000 }).toBe('1000.00');
  await page.locator('#dailyPartyLatest').getByText('275.35').waitFor();
  // Once the server's copy has arrived, the payment must not count a second time beside the
  // device's own, which would show 724.65.
  expect(await balance.textContent()).toContain('PKR 1,000.00');
});
