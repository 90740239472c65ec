import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { businessDay, type Shop, test } from './harness.ts';

/** The page of a new customer, on a phone. */
async function openCustomer(
  shop: Shop,
): Promise<{ page: Page; party_id: string; press: (name: string) => Promise<void> }> {
  const { id: party_id } = await shop.owner.post('/customers', { name: 'Ayesha', opening_balance: '1000' });
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
  await page.locator('[data-khata-list] [data-daily="party"]').first().click();
  shop.expectError(/net::ERR_FAILED/);
  return { page, party_id, press: (name) => page.getByRole('button', { name, exact: true }).click() };
}

/** The server takes the next write, and nobody hears of it. */
const loseAnswer = (page: Page, path: RegExp) =>
  page.route(path, (route) => route.fetch().then(() => route.abort()), { times: 1 });

test('a quotation that is written and accepted over a bad line is one quotation', async ({ shop }) => {
  const { page, party_id, press } = await openCustomer(shop);
  await press('New quotation');
  const form = page.getByRole('dialog', { name: 'New quotation' });
  await form.getByLabel('Description').fill('Shelf');
  await press('Save quotation');
  await form.getByText('Line 1: price: enter an amount').waitFor();
  await form.getByLabel('Unit price').fill('1,250.50');
  await loseAnswer(page, /\/api\/quotations$/);
  await press('Save quotation');
  await press('Retry same quotation');

  const list = page.locator('#dailyQuotations');
  await list.getByText('PKR 1,250.50').waitFor();
  await loseAnswer(page, /\/status$/);
  await press('Accepted');
  await list.getByText('Accepted', { exact: true }).waitFor();
  const { rows } = await shop.owner.get(`/quotations?party_id=${party_id}`);
  expect(rows).toMatchObject([{ status: 'accepted', total: '1250.50' }]);

  const saved = page.waitForEvent('download');
  await press('Download PDF');
  expect((await saved).suggestedFilename()).toBe('quotation-QUO-000001.pdf');
});

test('money that a customer was asked for is posted once, and the page says what is left', async ({ shop }) => {
  const { page, party_id, press } = await openCustomer(shop);
  await press('New payment request');
  await page.getByRole('dialog').getByLabel('Amount').fill('400.25');
  await press('Save draft');
  await press('Review and share');
  const message = page.locator('#dailyReminderReview textarea');
  expect(await message.inputValue()).toContain('for Ayesha: PKR 400.25. Reference: PRQ-000001.');
  await press('Close');

  await press('Record receipt');
  const form = page.getByRole('dialog', { name: 'Record money received' });
  await form.getByLabel('Received into account').selectOption({ index: 1 });
  await press('Post receipt');
  await form.getByText('then confirm that money was received').waitFor();
  await form.getByLabel('I confirm this money was received.').check();
  await loseAnswer(page, /\/receive$/);
  await press('Post receipt');
  await press('Retry same receipt');
  await page.locator('#dailyPaymentRequests').getByText('Paid').waitFor();
  await page.locator('[data-party-balances]').getByText('PKR 599.75').waitFor();
  expect((await shop.owner.get(`/customers/${party_id}/payments`)).rows).toMatchObject([{ amount: '400.25' }]);

  await press('Payments');
  const voucher = page.waitForEvent('download');
  await press('Download');
  expect((await voucher).suggestedFilename()).toBe('receipt-RCP-000001.pdf');
});

test('from the order to the return, the page, the paper and the ledger say the same of what is owed', async ({
  shop,
}) => {
  const { owner } = shop;
  const { page, party_id } = await openCustomer(shop);
  const goods = { name: 'Rice', opening_qty: '100', purchase_price: '60' };
  const { id: product_id } = await owner.post('/products', goods);
  const [order, sale_id] = [randomUUID(), randomUUID()];
  const owes = async (amount: string, rest?: string) => {
    await page.locator('[data-party-balances]').getByText(`PKR ${amount}`).waitFor({ timeout: 30_000 });
    expect(await balances(owner, '1100')).toEqual([amount.replace(',', '')]);
    if (rest) expect(await owner.get(`/sales/${sale_id}/print`)).toMatchObject({ balance_due: rest });
  };

  const items = [{ product_id, ordered_qty: '10', unit_price: '100' }];
  await owner.post('/customer-pos', { id: order, customer_id: party_id, items });
  for (const qty of ['6', '4']) await owner.post(`/customer-pos/${order}/deliver`, { items: [{ product_id, qty }] });
  await owes('1,000.00');
  const [line] = (await owner.get(`/customer-pos/${order}`)).items;
  const part = { id: sale_id, payment_method: 'Credit', items: [{ line_id: line.id, qty: '6' }] };
  await owner.post(`/customer-pos/${order}/invoice`, part);
  await owes('1,600.00', '600.00');
  const splits = [
    { amount: '100', payment_method: 'cash', bank_account_id: null },
    { amount: '200', payment_method: 'bank', bank_account_id: null },
  ];
  const paid = { id: randomUUID(), amount: '300', currency: 'PKR', payment_date: businessDay(), splits };
  await owner.post(`/sales/${sale_id}/pay`, paid);
  await owes('1,300.00', '300.00');
  await owner.post('/returns', { sale_id, items: [{ product_id, qty: '1' }] });
  await owes('1,200.00', '200.00');
  await page.locator('[data-party-activity]').getByText('SRN-000001').waitFor({ timeout: 30_000 });
});
