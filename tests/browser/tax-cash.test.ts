/*
 * Books cash sales on the server and checks how a browser page reports them in two panels, sales
 * tax and cash flow, that share one choice of days. The steps build on each other: the second sale
 * raises the figures of the first, and the offline step relies on the current month having been
 * loaded before. Server answers are replaced only at the end, to show a cash flow that is refused.
 */
import { text } from 'node:stream/consumers';
import { expect } from 'vitest';
import { businessDay, openByMenu, test } from './harness.ts';

test('the tax and the cash of a period stand side by side, follow the days, and leave as files', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', mode: 'exclusive', valid_from: '2020-01-01' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '90', purchase_price: '5' });
  // Net 2 × 100 = 200. The rate is exclusive, so 17% (170,000 ppm) comes on top: 34 tax and 234 in
  // cash.
  const items = [{ product_id, qty: '2', unit_price: '100' }];
  await owner.post('/sales', { payment_method: 'cash', tax_rate_ppm: 170_000, items });
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await openByMenu(page, 'taxcash');

  const today = businessDay();
  const tax = page.locator('.page.on [data-period-report="tax-sum"]');
  const cash = page.locator('.page.on [data-period-report="cf"]');
  // Joins the cells of every row that contains the name, so a name has to fit one row of its
  // panel.
  const row = async (panel: typeof tax, name: string) =>
    (await panel.locator('tr', { hasText: name }).locator('td').allInnerTexts()).join(' ').trim();
  await tax.getByText('Agrees with the tax accounts').waitFor();
  await cash.getByText('Opening plus the activities agrees').waitFor();
  expect(await row(tax, 'Output (sales)')).toMatch(/^17% .*200\.00 .*34\.00 1$/);
  expect(await row(tax, 'Input (purchases, expenses)')).toBe('None in this period');
  expect(await row(cash, 'Operating activities')).toMatch(/234\.00 .* 0\.00 .*234\.00$/);

  // A colleague sells meanwhile, and whoever is about to press a button still is.
  await tax.getByRole('button', { name: 'CSV' }).focus();
  // One more at 100 plus 17 tax: the net grows to 300, the tax to 51, the cash to 351, on two
  // documents.
  await owner.post('/sales', { payment_method: 'cash', tax_rate_ppm: 170_000, items: [{ ...items[0], qty: '1' }] });
  await expect.poll(() => row(cash, 'Operating activities')).toMatch(/351\.00 .* 0\.00 .*351\.00$/);
  await expect.poll(() => row(tax, 'Output (sales)')).toMatch(/^17% .*300\.00 .*51\.00 2$/);
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain('CSV');

  // Listening starts before the click, or the download could begin unnoticed.
  const saved = page.waitForEvent('download');
  await tax.getByRole('button', { name: 'CSV' }).click();
  const file = await saved;
  // The last day stays open as two characters, because months differ in length.
  expect(file.suggestedFilename()).toMatch(
    new RegExp(`^sales-tax-${today.slice(0, 7)}-01-to-${today.slice(0, 7)}-..\\.csv$`),
  );
  const [head, first] = (await text(await file.createReadStream())).split(/\r?\n/);
  expect(head).toContain('Side,Rate,Taxable value,Tax,Documents,Reconciled');
  expect(first).toContain('PKR,Output,17%,300.00,51.00,2,true');

  const from = page.locator('.page.on').getByLabel('From');
  // From now lies after To, and each of the two panels says so.
  await from.fill('2999-01-01');
  await expect.poll(() => page.getByText('Choose valid From and To dates in order.').count()).toBe(2);
  // The preset replaces both dates. 2024 is a leap year, hence the 29th.
  await page.locator('.page.on').getByLabel('Month preset').fill('2024-02');
  await expect.poll(() => tax.innerText()).toContain('1 Feb 2024 – 29 Feb 2024');
  await expect.poll(() => row(cash, 'Closing cash and bank')).toMatch(/0\.00$/);

  // Offline the device shows what it kept of the same days.
  await page.context().setOffline(true);
  await page.locator('.page.on').getByLabel('Month preset').fill(today.slice(0, 7));
  await expect.poll(() => tax.innerText()).toContain('17%');
  await page.context().setOffline(false);

  shop.expectError(/financial-report|status of 422/);
  const doubt = { error: 'Review its source journal.', code: 'CASH_FLOW_CLASSIFICATION_REQUIRED' };
  const journal = { date: today, entry_id: 'J-1', reference: null, source_type: 'manual', reason: 'No purpose' };
  // Only the cash flow is refused. Both routes have to stand before the month changes, as that
  // sends the requests.
  await page.route('**/api/reports/cash-flow?*', (route) => route.fulfill({ status: 422, json: doubt }));
  await page.route('**/cash-flow/review?*', (route) => route.fulfill({ json: { items: [journal] } }));
  await page.locator('.page.on').getByLabel('Month preset').fill('2024-03');
  // The s flag lets the pattern run across line breaks within the cells.
  await expect.poll(() => row(cash, 'No purpose')).toMatch(/J-1.*manual.*No purpose/s);
  expect(await cash.innerText()).toContain(doubt.error);
});
