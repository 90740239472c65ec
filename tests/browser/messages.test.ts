/*
 * Takes a hired manager on a phone-wide page from the sign-in form to a WhatsApp chat that holds
 * an edited invoice summary. The owner's client makes the customer, product and sale beforehand.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/** What the page opens outside of itself. */
const opened = (page: Page) => page.evaluate(() => document.body.dataset.opened ?? '');

test('a summary of an invoice goes into the chat of its customer, in the words that the person left', async ({
  shop,
}) => {
  const { owner, server } = shop;
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha', phone: '+92 300 1234567' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '5' });
  const items = [{ product_id, qty: '2', unit_price: '150' }];
  const { id } = await owner.post('/sales', { customer_id, items });
  const { email, password } = await server.hire(owner, 'manager');
  const page = await shop.open({ signedIn: false, width: 360 });
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
  await page.locator('#meChip').waitFor();
  // A change of the hash keeps the document, so this replacement of window.open is still there
  // when the button is pressed. It leaves the address in the body's dataset, where opened reads
  // it.
  await page.evaluate((to) => {
    window.open = (url) => {
      document.body.dataset.opened = String(url);
      return null;
    };
    location.hash = to;
  }, `#/sales?id=${id}`);

  const invoice = page.getByRole('dialog', { name: /^Invoice/ });
  await invoice.getByRole('button', { name: 'Share summary' }).click();
  const draft = invoice.getByLabel('Review invoice summary');
  // No payment came with the sale, so 2 × 150 is both the total and the amount due.
  await expect
    .poll(() => draft.inputValue())
    .toMatch(/^Corner shop · Invoice .* · Ayesha · PKR 300\.00 .* due PKR 300\.00$/);
  await draft.fill('Your bill, Ayesha');
  await invoice.getByRole('button', { name: 'WhatsApp' }).click();
  await invoice.getByText('WhatsApp is open. Send the message there.', { exact: true }).waitFor();
  // Of the phone number just the digits remain, and the edited words replace the drafted ones.
  expect(await opened(page)).toBe('https://wa.me/923001234567?text=Your%20bill%2C%20Ayesha');
});
