/*
 * Follows the report of the stock on an earlier day through paging, printing, a sale between two
 * pages, a lost connection and a change of date. The route added at the start asks for 100 rows at
 * a time, which makes 101 products need a second page. Whenever the rows could stem from different
 * states of the book, or the date no longer fits, the old report must not remain in use.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('the stock of a day is shown from one state of the book only, and printed as it is shown', async ({ shop }) => {
  const { owner } = shop;
  // One product more than a page of 100 holds. The value is 101 × 1.5 × 2 = 303.00, expected for
  // the stock and for the books, with 0.00 between them.
  for (let at = 0; at < 101; at++) {
    await owner.post('/products', { name: `Item ${at}`, sku: `S-${at}`, opening_qty: '1.5', purchase_price: '2' });
  }
  const page = await shop.open();
  await page.route('**/reports/stock-history?*', (route) =>
    route.continue({ url: `${route.request().url()}&limit=100` }),
  );
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const goTo = (query: string) =>
    page.evaluate((to) => {
      location.hash = to;
    }, `#/reports${query}`);
  await goTo('');
  await page.getByText('Sales, customers and stock for the days you choose').waitFor();
  await page.getByRole('link', { name: 'Stock on an earlier day' }).click();

  const report = page.locator('.page.on [data-stock-history-report]');
  const rows = report.locator('tbody tr');
  const button = (name: string) => page.locator('.page.on').getByRole('button', { name });
  await report.getByText('Stock and books agree.').waitFor();
  expect(await report.locator('.kpi').allInnerTexts()).toEqual([
    expect.stringContaining('303.00'),
    expect.stringContaining('303.00'),
    expect.stringContaining('0.00'),
  ]);
  expect(await rows.count()).toBe(100);
  await button('Load more products').click();
  await expect.poll(() => rows.count()).toBe(101);
  expect(await button('Load more products').count()).toBe(0);

  await page.evaluate(() => {
    window.print = () => {};
  });
  await button('Print displayed report').click();
  await expect.poll(() => page.locator('body').getAttribute('data-print-statement')).toBe('');
  // The replaced print does nothing, so the event that a browser sends after printing is sent by
  // hand.
  await page.evaluate(() => dispatchEvent(new Event('afterprint')));

  // Another sale between two pages: neither of them stays.
  await button('Show This Day').click();
  await expect.poll(() => rows.count()).toBe(100);
  const [product] = await owner.get('/products');
  // The sale changes the book after the first 100 rows were read. The second page is then refused
  // with a 409, and the rows already shown must go as well, since they belong to the earlier
  // state.
  await owner.post('/sales', { items: [{ product_id: product.id, qty: '1', unit_price: '9' }] });
  shop.expectError(/status of 409|Something was entered meanwhile/);
  await button('Load more products').click();
  await page.getByText('Something was entered meanwhile. Load this day again.').waitFor();
  expect(await rows.count()).toBe(0);
  await button('Retry').click();
  await expect.poll(() => rows.count()).toBe(100);

  // What the device kept of this very question proves nothing.
  shop.expectError(/ERR_FAILED|needs a connection/);
  await page.route('**/reports/stock-history?*', (route) => route.abort());
  await button('Show This Day').click();
  await page.getByText('The stock of an earlier day needs a connection.').waitFor();
  // Without a handler given, this removes both routes for the pattern, the one that aborts and the
  // one that set the limit of 100.
  await page.unroute('**/reports/stock-history?*');

  // Choosing a date does not load it: until the button is pressed there is nothing to print.
  await page.locator('.page.on [data-stock-history-date]').fill('2020-01-01');
  await page.getByText('Press Show This Day to see it.').waitFor();
  expect(await button('Print displayed report').isDisabled()).toBe(true);
  await button('Show This Day').click();
  await report.getByText('Nothing had come in by this day.').waitFor();
  await goTo('');
  await page.getByText('Sales, customers and stock for the days you choose').waitFor();
});
