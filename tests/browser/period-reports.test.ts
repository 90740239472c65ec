/*
 * Checks the detailed reports page in a browser against a small trade with known totals. The trade
 * is posted through the owner's API, the page's print call is swapped for a recorder, and one test
 * goes through showing, choosing a period, printing, a slow renewal and a failing report. The
 * recorder lives in the page and its list grows with each print, so the steps depend on their
 * order, and the reload near the end drops it.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openByMenu, type Shop, test } from './harness.ts';

/** A shop that sold tea for 240 on credit, which had cost 100, and paid 30 for its shop. */
async function openTrade({ owner }: Shop) {
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: product_id } = await owner.post('/products', {
    name: 'Tea',
    opening_qty: '20',
    purchase_price: '50',
    selling_price: '120',
    min_stock: '30',
  });
  // 2 at 120 make the sale of 240, and the same 2 at a purchase price of 50 make the cost of 100.
  const items = [{ product_id, qty: '2', unit_price: '120' }];
  await owner.post('/sales', { customer_id, payment_method: 'credit', items });
  await owner.post('/expenses', { amount: '30', payment_method: 'cash' });
}

/** What the print dialog would get. */
const prints = (page: Page) =>
  page.evaluate(() => {
    Object.assign(globalThis, { printed: [] });
    // Records the text at the moment of the call. Without a print area it adds an empty string, so
    // the print still counts.
    globalThis.print = () => {
      const area = document.getElementById('print-area');
      (globalThis as unknown as { printed: string[] }).printed.push(area?.textContent ?? '');
    };
  });
const printed = (page: Page) => page.evaluate(() => (globalThis as unknown as { printed: string[] }).printed);

const card = (page: Page, title: string) => page.locator('[data-report-body] .card', { hasText: title });

test('the reports of a period are shown, remembered and printed whole, or say which of them failed', async ({
  shop,
}) => {
  shop.expectError(/financial-report|status of 500|response-validator/);
  await openTrade(shop);
  const page = await shop.open();
  await openByMenu(page, 'detailedreports');
  await card(page, 'Summary').getByText('PKR 240.00').first().waitFor();
  await prints(page);
  expect(await page.locator('[data-report-body]').innerText()).toMatch(/Ayesha\s+1\s+PKR 240.00\s+PKR 240.00/);
  await page.getByRole('button', { name: 'Today' }).click();
  const print = page.getByRole('button', { name: 'Print displayed report' });
  await expect.poll(() => print.isEnabled()).toBe(true);
  await print.click();
  await expect.poll(async () => (await printed(page)).at(-1)).toMatch(/Summary/i);

  // While it is read anew after each sale, what is on the screen can be printed.
  let isSlow = true;
  await page.route('**/api/reports/customers?*', async (route) => {
    while (isSlow) await new Promise((done) => setTimeout(done, 50));
    await route.continue();
  });
  // Listened for before the event goes out, or a quick request could be missed.
  const renewal = page.waitForRequest('**/api/reports/customers?*');
  await page.evaluate(() => dispatchEvent(new CustomEvent('zarlen:remote-change')));
  await renewal;
  await print.click();
  // The held request is still unanswered here, so this print can't have waited for it.
  await expect.poll(async () => (await printed(page)).length).toBe(2);
  isSlow = false;

  await page.getByRole('button', { name: 'Export 30-Day PDF' }).click();
  await expect.poll(async () => (await printed(page)).length).toBe(3);

  // Playwright asks the route that was added last first, so this one wins over the slow one.
  await page.route('**/api/reports/customers?*', (route) => route.fulfill({ status: 500, json: {} }));
  await page.reload();
  await openByMenu(page, 'detailedreports');
  await card(page, 'Customers').getByRole('alert').waitFor();
  expect(await page.getByRole('button', { name: 'Today' }).getAttribute('aria-pressed')).toBe('true');
  // The summary keeps its figures beside the failed card, but an incomplete set can't be printed.
  expect([await card(page, 'Summary').getByText('PKR 240.00').count(), await print.isEnabled()]).toEqual([4, false]);
});
