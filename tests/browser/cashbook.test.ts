import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

const SHOTS = process.env.ZARLEN_SHOTS;

test('an account is opened, cash goes in, and money moves on with its fee, each once though answers are lost', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const page = await shop.open({ path: '/app.html#/cashbook' });
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/cash-${name}.png`, fullPage: true });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await page.getByText('Ledger accounts you can link:').waitFor();
  await shot('empty');
  await page.getByRole('button', { name: 'Link this account' }).first().click();
  await page.getByText('Ledger accounts not listed here yet:').waitFor();

  const openings = await cutFirstAnswer(page, '**/api/bank-accounts');
  await press('Add account');
  const add = page.getByRole('dialog', { name: 'Add cash or bank account' });
  await add.getByLabel('Account name').fill('Meezan');
  await add.getByLabel('Ledger code').fill('1015');
  await add.getByLabel('Opening balance').fill('1250.505');
  await add.getByRole('button', { name: 'Create account' }).click();
  await add.getByText('Financial amount exceeds its currency precision').waitFor();
  await add.getByLabel('Opening balance').fill('1250.5');
  await add.getByRole('button', { name: 'Create account' }).click();
  await add.getByText('Save not confirmed.').waitFor();
  await shot('held');
  await add.getByRole('button', { name: 'Retry same account' }).click();
  await page.locator('[data-funds]').getByText('1,250.50').waitFor();
  expect(new Set(openings).size).toBe(1);

  const movements = await cutFirstAnswer(page, '**/api/cashbook/transaction');
  await press('Record movement');
  const move = page.getByRole('dialog', { name: 'Record bank movement' });
  await move.getByLabel('Amount').fill('100');
  await move.getByRole('button', { name: 'Record movement' }).click();
  await move.getByText('the cash ledger is the other side already').waitFor();
  await move.locator('[name="bank_account_id"]').selectOption({ label: 'Meezan · PKR' });
  await move.getByRole('button', { name: 'Record movement' }).click();
  await move.getByRole('button', { name: 'Retry same movement' }).click();
  await page.locator('.money-account').getByText('1,350.50').waitFor();
  expect(new Set(movements).size).toBe(1);

  const transfers = await cutFirstAnswer(page, '**/api/cashbook/move');
  await press('Transfer');
  const transfer = page.getByRole('dialog', { name: 'Transfer between accounts' });
  await transfer.locator('[name="from"]').selectOption({ label: 'Meezan · PKR' });
  await transfer.locator('[name="to"]').selectOption({ index: 0 });
  await transfer.getByLabel('Amount').fill('350');
  await transfer.getByLabel('Transfer fee').fill('10');
  await shot('transfer');
  await transfer.getByRole('button', { name: 'Record transfer' }).click();
  await transfer.getByRole('button', { name: 'Retry same movement' }).click();
  await page.locator('.money-account').getByText('990.50').waitFor();
  expect(new Set(transfers).size).toBe(1);
  expect(await balances(owner, '1000', '1015', '6350')).toEqual(['250.00', '990.50', '10.00']);

  await page.locator('.money-account').filter({ hasText: 'Meezan' }).getByText('Meezan').click();
  const register = page.getByRole('region', { name: 'Account register' });
  await register.getByText('Current book balance').waitFor();
  await shot('register');
  await press('Set primary');
  await press('Edit account');
  await page.getByRole('dialog', { name: 'Edit account' }).getByLabel('Account name').fill('Meezan Gulberg');
  await press('Save details');
  await page.locator('.money-account').getByText('Meezan Gulberg').waitFor();

  await page.route('**/api/bank-accounts/*/register', (route) =>
    route.request().url().includes('none') ? route.continue() : route.abort(),
  );
  await page.setViewportSize({ width: 360, height: 740 });
  await shot('phone');
});
