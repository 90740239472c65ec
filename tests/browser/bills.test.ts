import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/** A shop that rents its rooms, and its page for bills. */
async function openBills({ owner, open }: Shop, view?: Parameters<Shop['open']>[0]) {
  const { id: landlord } = await owner.post('/suppliers', { name: 'Landlord' });
  const accounts: Answer[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account) => account.code === code).id;
  const page = await open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/bills';
  });
  await page.getByText('No bills in this view').waitFor();
  return { page, landlord, idOf };
}

test('a bill is written once, posted, paid in parts and taken back, though answers are lost', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const { page, idOf } = await openBills(shop);
  const form = page.getByRole('dialog', { name: 'Create Bill' });
  const line = form.getByRole('group', { name: 'Line 1' });

  const created = await cutFirstAnswer(page, '**/api/bills');
  await page.getByRole('button', { name: 'Create Bill' }).click();
  await form.getByText('Tax preview unavailable: Required financial amount is unavailable').waitFor();
  await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Landlord' });
  await line.getByLabel('Description').fill('Rent');
  await line.getByLabel('Quantity').fill('2');
  await line.getByLabel('Quoted unit price').fill('100');
  await line.getByLabel('Discount (%)').fill('10');
  await line.getByLabel('Tax rate (%)').fill('17');
  await line.getByLabel('Supplier tax amount (optional)').fill('30');
  await line.getByText('Payable 210.60 · Supplier tax differs; check the amount and rate.').waitFor();
  await form.getByRole('button', { name: 'Create', exact: true }).click();
  await form.getByText('Choose the account of this line').first().waitFor();
  await line.getByLabel('Expense / asset account').selectOption(idOf('6000'));
  await form.getByRole('button', { name: 'Create', exact: true }).click();
  await form.getByRole('button', { name: 'Retry same bill' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await page.getByRole('button', { name: 'Create Bill' }).click();
  expect(await line.getByLabel('Description').inputValue()).toBe('Rent');
  await form.getByRole('button', { name: 'Retry same bill' }).click();
  const row = page.locator('[data-record]');
  await row.getByText('Draft').waitFor();
  expect(new Set(created).size).toBe(1);

  await row.getByRole('button', { name: 'Post bill' }).click();
  await page.getByRole('button', { name: 'Post', exact: true }).last().click();
  await row.getByText('Received').waitFor();

  const pay = page.getByRole('dialog', { name: 'Apply Payment' });
  const paid = await cutFirstAnswer(page, '**/api/bills/*/payment');
  await row.getByRole('button', { name: 'Apply Payment' }).click();
  await pay.getByLabel('Amount', { exact: false }).first().fill('500');
  await pay.getByLabel('Named cash / bank account').selectOption(idOf('1000'));
  await pay.getByRole('button', { name: 'Apply Payment' }).click();
  await pay.getByText('Payment exceeds the bill balance').waitFor();
  await pay.getByLabel('Amount', { exact: false }).first().fill('10.60');
  await pay.getByRole('button', { name: 'Apply Payment' }).click();
  await pay.getByRole('button', { name: 'Retry same payment' }).click();
  const receipt = page.getByRole('dialog', { name: 'Payment receipt' });
  await receipt.getByText('PKR 10.60').waitFor();
  await receipt.getByRole('button', { name: 'Close' }).click();
  await row.getByText('Partial').waitFor();
  expect(new Set(paid).size).toBe(1);
  expect(await owner.get('/bills')).toMatchObject([{ total: '210.60', amount_due: '200.00' }]);

  await row.getByRole('button', { name: 'Open bill' }).click();
  const view = page.getByRole('dialog', { name: /View Bill/ });
  await view.getByText('Review its payments before a correction.').waitFor();
  await view.getByRole('button', { name: 'Close' }).click();
  const [payment] = await owner.get('/payments');
  await owner.post(`/payments/${payment.id}/reverse`, {});
  const reversals = await cutFirstAnswer(page, '**/api/bills/*/reverse');
  await row.getByRole('button', { name: 'Open bill' }).click();
  await view.getByRole('button', { name: 'Correct posted (reversal)' }).click();
  await page.getByRole('button', { name: 'Reverse', exact: true }).click();
  await view.getByRole('button', { name: 'Retry same reversal' }).click();
  await row.getByText('Void').waitFor();
  expect(new Set(reversals).size).toBe(1);
});
