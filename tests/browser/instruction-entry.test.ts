/*
 * Opens the same kept instructions in two tabs and lets both try to post the first of them. The
 * first tab stops with its payment under review, the second restores the text and records the
 * payment, and the first then has to be turned away. The order matters, as the first review must
 * be open before the second tab posts.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { register } from '../server/register.ts';
import { test } from './harness.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

async function enter(page: Page): Promise<void> {
  await button(page, 'Voice or typed instruction').click();
  await page.locator('#aiMessage').waitFor();
}

async function pay(page: Page): Promise<void> {
  await button(page, 'Review payment').click();
  await button(page, 'Record payment').click();
}

test('an instruction that is taken up in a second tab is posted there alone', async ({ shop }) => {
  const { owner } = shop;
  shop.expectError(/status of 404/);
  await register(owner, { STD: '18', ZERO: '0' });
  const opening = { opening_balance: '9000', opening_balance_date: '2026-01-01' };
  await owner.post('/customers', { name: 'Bilal Ahmed', ...opening });
  await owner.post('/suppliers', { name: 'Akram Traders', ...opening });
  const { email, password } = await shop.server.hire(owner, 'manager');
  const first = await shop.open({ signedIn: false });
  await first.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await first.fill('#inEmail', email);
  await first.fill('#inPass', password);
  await first.press('#inPass', 'Enter');

  await enter(first);
  await first.fill('#aiMessage', 'received 5000 from Bilal and paid 2000 to Akram');
  await first.click('#aiInterpret');
  await button(first, 'Keep instructions for reload').click();
  await first.getByText('Kept on this device for a day').waitFor();
  await button(first, 'Review on-account payment').click();
  await button(first, 'Review payment').waitFor();

  // A page of the same context shares cookies and local storage with the first tab. A context of
  // its own would start without them.
  const second = await first.context().newPage();
  await second.goto('/app.html');
  await enter(second);
  await expect.poll(() => second.locator('#aiMessage').inputValue()).toContain('Akram');
  await second.click('#aiInterpret');
  await button(second, 'Restore saved instructions').click();
  await second.getByText('Instructions restored.').waitFor();
  await button(second, 'Interpret').click();
  await button(second, 'Review on-account payment').click();
  await pay(second);
  await button(second, 'Close').click();
  await button(second, 'Continue instructions (1)').waitFor();

  await pay(first);
  await first.getByText('This review is not open any more.').waitFor();
  await button(first, 'Cancel').click();
  // The first tab still counts two, because it recorded nothing itself; the second tab was down to
  // one.
  await button(first, 'Continue instructions (2)').click();
  await first.getByText('This instruction already has a saved response.').waitFor();
  // An array given to toMatchObject must fit in length as well, so a second receipt, or the 2000
  // to Akram, would fail here.
  expect(await owner.get('/payments')).toMatchObject([{ amount: '5000.00', direction: 'receipt' }]);
});
