/*
 * Splits one typed sentence into several instructions and posts them one after another, with a
 * refusal, a lost answer and a reload in between. Two tests get their shop and their buttons from
 * one helper, type the sentence, and swap the answer to the payment request through a route. What
 * counts in the end is the list of payments that the server gives. A third test loses the
 * connection before the words are understood.
 */
import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import { register } from '../server/register.ts';
import { type Shop, test } from './harness.ts';

/**
 * Makes three instructions: the 5000 from Bilal, the 2000 to Akram and the 300 for tea.
 */
const WORDS = 'received 5000 from Bilal and paid 2000 to Akram, paid 300 for tea';

/** Somebody who owes, somebody who is owed, and what is pressed for them. */
async function begin(shop: Shop) {
  const { owner } = shop;
  shop.expectError(/status of 422|net::ERR_FAILED/);
  await register(owner, { STD: '18', ZERO: '0' });
  const opening = { opening_balance: '9000', opening_balance_date: '2026-01-01' };
  await owner.post('/customers', { name: 'Bilal Ahmed', ...opening });
  await owner.post('/suppliers', { name: 'Akram Traders', ...opening });
  const page = await shop.open({ width: 360 });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  return {
    page,
    button,
    // The number is part of the exact name, so the click also checks how many instructions are
    // left.
    goOn: (left: number) => button(`Continue instructions (${left})`).click(),
    async pay(amount?: string) {
      await button('Review on-account payment').click();
      const field = page.getByLabel('Amount · PKR', { exact: true });
      if (amount) await field.fill(amount);
      await button('Review payment').click();
      await button('Record payment').click();
    },
    async payments() {
      const all: { amount: string }[] = await owner.get('/payments');
      // Sorted as text, so the order in which the server lists them doesn't matter.
      return all.map(({ amount }) => amount).sort();
    },
  };
}

test('each of several instructions is posted once, as it was edited, and after a refusal', async ({ shop }) => {
  const { page, button, goOn, pay, payments } = await begin(shop);
  await say(page, WORDS);
  await pay('4500');
  await button('Close').click();

  await page.route('**/api/payments', refuse);
  await goOn(2);
  await pay();
  await page.getByText('The cash box is closed.').waitFor();
  await page.keyboard.press('Escape');
  await page.unroute('**/api/payments', refuse);
  // Still two, since a refused instruction isn't done.
  await goOn(2);
  await pay();
  // Recording returns right after the click, so the payments are polled. The first is 4500, as
  // edited, and not 5000.
  await expect.poll(payments).toEqual(['2000.00', '4500.00']);
});

test('what was recorded of several instructions is known after a reload, also without its answer', async ({ shop }) => {
  const { page, button, goOn, pay, payments } = await begin(shop);
  await say(page, WORDS);
  await button('Keep instructions for reload').click();
  await page.getByText('Kept on this device for a day').waitFor();
  await pay();
  await button('Close').click();

  await page.route('**/api/payments', loseAnswer);
  await goOn(2);
  // Listens before the payment is sent, and the reload waits for it. A reload that came sooner
  // could cut the request off before the server had it.
  const lost = page.waitForEvent('requestfailed');
  await pay();
  await lost;

  await page.reload();
  // The words that were recorded aren't offered again.
  await page.locator('#zarlenMic').click();
  await expect.poll(() => page.locator('#qvText').inputValue()).toBe('paid 2000 to Akram\n---\npaid 300 for tea');
  await page.locator('#qvGo').click();
  await button('Restore saved instructions').click();
  await page.getByText('Instructions restored.').waitFor();
  expect(await page.locator('[data-instruction] option').allTextContents()).toEqual([
    'Instruction 1 · Saved',
    'Instruction 2 · Saved',
    'Instruction 3 · Restored; review again',
  ]);
  // The values count from zero, so this is Instruction 2, whose answer got lost.
  await page.locator('[data-instruction]').selectOption('1');
  await button('Interpret').click();
  await page.getByText('This instruction already has a saved response.').waitFor();

  await page.locator('[data-instruction]').selectOption('2');
  await button('Interpret').click();
  await button('Review expense and tax').waitFor();
  expect(await payments()).toEqual(['2000.00', '5000.00']);
});

test('without a connection an instruction is kept, and understood once there is one', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  const interpret = page.getByRole('button', { name: 'Interpret', exact: true });
  await say(page, 'received 5000 from Bilal');
  await page.getByLabel('Original accounting instruction').fill('paid 300 for tea');
  await page.context().setOffline(true);
  await interpret.click();
  await page.getByText('Connect first.').waitFor();
  await page.context().setOffline(false);
  // The browser and the page keep separate notions of being connected. Without a networkManager
  // the second condition holds as well.
  await page.waitForFunction(() => navigator.onLine && globalThis.networkManager?.isOnline !== false);
  await interpret.click();
  await page.getByRole('button', { name: 'Review expense and tax' }).waitFor();
});

const refuse = (route: Route) =>
  route.fulfill({ status: 422, json: { error: 'The cash box is closed.', code: 'CLOSED' } });

/** The server has it, and the page never hears so. */
async function loseAnswer(route: Route): Promise<void> {
  await route.fetch();
  await route.abort();
}

async function say(page: Page, words: string): Promise<void> {
  await page.locator('#zarlenMic').click();
  await page.locator('#qvText').fill(words);
  await page.locator('#qvGo').click();
}
