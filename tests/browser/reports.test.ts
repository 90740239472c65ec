/*
 * Opens reports with and without a connection, follows a debtor's figure to the ledger and prints
 * the trial balance. The records are entered through the API first, with amounts chosen so that
 * each total can be worked out by hand.
 */
import { expect } from 'vitest';
import { businessDayShown, test } from './harness.ts';

test('a report is made from the device, leads to the ledger behind each figure, and leaves under the letterhead', async ({
  shop,
}) => {
  const { owner } = shop;
  // A workshop: it keeps stock, and has the reports of it.
  await owner.put('/settings', { address: '12 Mall Road, Lahore', business_type: 'service' });
  await owner.post('/modules/enable', { modules: ['inventory'] });
  // The opening 1,250.55 and the sale of 3 × 33.35 = 100.05 make the 1,350.60 that ageing, ledger
  // and print must agree on.
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '1250.55' });
  // After the sale 100 − 3 = 97 are left, worth 97 × 5 = 485.00, and 120 − 97 = 23 short of the
  // minimum.
  const { id: product_id } = await owner.post('/products', {
    name: 'Rice',
    opening_qty: '100',
    purchase_price: '5',
    min_stock: '120',
  });
  await owner.post('/sales', { customer_id, items: [{ product_id, qty: '3', unit_price: '33.35' }] });

  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const open = async (name: string) => {
    await page.evaluate(() => ZarlenOpeningBooks?.go?.('reports'));
    await page.locator('#repHub').getByRole('button', { name }).click();
  };
  const lastRow = () => page.locator('#repTable tbody tr').last().innerText();
  await open('Stock Valuation');
  await expect.poll(lastRow).toMatch(/Total\s+97\s+485\.00/);

  // By its own level, which only the server knows.
  await open('Reorder / Low Stock');
  await expect.poll(lastRow).toMatch(/Total\s+97\s+23/);

  await page.context().setOffline(true);
  // Waits until the page itself has noticed, so that the next reports are made without the server.
  await expect.poll(() => page.locator('#netLbl').textContent()).toBe('Offline');
  await open('Stock Valuation');
  await expect.poll(() => page.locator('#repBody').innerText()).toContain('About: what each item cost last');
  await open('Reorder / Low Stock');
  // Without the server the item's own level of 120 is not at hand, and one level of 12 applies to
  // all.
  await expect.poll(() => page.locator('#repSub').innerText()).toContain('12 for every item');
  await open('Debtors Ageing');
  await expect.poll(lastRow).toMatch(/1,350\.60$/);
  await page.locator('#repTable').getByRole('button', { name: 'Ayesha' }).click();
  await expect.poll(() => page.locator('#ledClose').textContent()).toBe('1,350.60');
  await page.context().setOffline(false);

  await open('Trial Balance');
  await page.evaluate(() => {
    // Keeps the real function under its own name, or the replacement below would call itself.
    const { open } = window;
    // Nobody is there to close the dialog of the printer.
    window.open = (...place) => Object.assign(open.apply(window, place) ?? window, { print: () => {} });
  });
  // Starts listening before the click and is awaited after it; a tab that opened sooner would be
  // missed.
  const tab = page.context().waitForEvent('page');
  await page.locator('#repPrint').click();
  const paper = await tab;
  await expect.poll(() => paper.locator('body').innerText()).toContain('12 Mall Road, Lahore');
  const text = await paper.locator('body').innerText();
  for (const said of ['PKR', `As at ${businessDayShown()}`, `Made on ${businessDayShown()}`, '1,350.60']) {
    expect(text).toContain(said);
  }
});
