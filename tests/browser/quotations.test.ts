import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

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

test('a quotation that is written, accepted and invoiced over a bad line is one quotation and one invoice', async ({
  shop,
}) => {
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
  await press('Accepted');
  await loseAnswer(page, /\/convert$/);
  await press('Make invoice');
  await list.getByText('Invoiced').waitFor();
  expect((await shop.owner.get(`/quotations?party_id=${party_id}`)).rows).toHaveLength(1);
  const { rows } = await shop.owner.get(`/invoices?partyId=${party_id}`);
  expect(rows).toMatchObject([{ status: 'draft', total_exact: '1250.50' }]);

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
});
