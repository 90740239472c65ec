/*
 * Posts wrong documents straight to the server, corrects them through the app's pages as a
 * shopkeeper would, and reads the server's balances and stock afterwards. A correction takes the
 * wrong document back and puts a right one in its place, and the books must then look as if only
 * the right figures had ever been entered, whatever was counted or sold in between. Sales and
 * purchases share one set of mistakes, which is also corrected offline and uploaded later. In the
 * balances debits are positive and credits negative.
 */
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { balances } from '../server/proved.ts';
import { register } from '../server/register.ts';
import { goOffline, type Shop, test, type View } from './harness.ts';

/** Rice that was bought at 500 in place of 50, and sold at 12 in place of 120. All of it was counted since. */
async function mistype({ owner }: Shop) {
  await register(owner, { STD: '0' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const { id: customer_id } = await owner.post('/customers', { name: 'Haji Karim' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', sku: 'RICE', selling_price: '120' });
  const bill = { supplier_id, supplier_bill_no: 'RM-7', items: [{ product_id, qty: '10', unit_cost: '500' }] };
  // Ten at 500 put 5000.00 on the supplier's account, where ten at 50 would put 500.00.
  const bought = await owner.post('/purchases', bill);
  const items = [{ product_id, qty: '10', unit_price: '12' }];
  const paid = { amount_received: '20', payment_method: 'cash' };
  // Ten at 12 come to 120.00, of which 20 is paid and 100 is owed. At the right price it would be
  // 1200.00, with 1180 owed.
  const sold = await owner.post('/sales', { customer_id, items, notes: 'For the wedding', ...paid });
  // Ten came in and ten went out, so this count of 0 finds no difference. It comes after both
  // mistakes, so a correction has to reach back behind a count.
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '0' }] });
  return { bought, sold };
}

const VIEWS: View[] = [{ width: 360, theme: 'dark', touch: true }, { width: 1280 }];

test.for(VIEWS)(
  'what was sold and bought at a wrong price is entered rightly, once, from its own page: %o',
  async (view, { shop }) => {
    shop.expectError(/ERR_FAILED|Failed to load resource/);
    const { owner } = shop;
    const { bought, sold } = await mistype(shop);
    const page = await shop.open(view);
    await page.locator('#dodevaVhell:not(.locked)').waitFor();
    await page.evaluate((id) => {
      location.hash = `#/sales?id=${id}&tab=invoices`;
    }, sold.id);
    await page.getByRole('button', { name: 'Enter it rightly' }).click();
    await page.getByText(`In place of ${sold.invoice_no}`).waitFor();
    await page.locator('.new-sale [data-line]').waitFor();
    // All that was there went with the wrong sale, and comes back with it.
    await page.locator('.new-sale .prod.chosen:not(.out)').waitFor({ state: 'attached' });
    // The test types neither the notes nor the amount received, so both can only have come over
    // from the wrong sale.
    expect(await page.locator('#saleNotes').inputValue()).toBe('For the wedding');
    expect(await page.locator('#saleReceived').inputValue()).toBe('20.00');
    await page.locator('.rate-in').fill('120');
    // Its answer is lost, and the very same request goes out again.
    await page.route('**/api/sales', async (route) => {
      // The fetch lets the request reach the server and the abort then hides the answer, so the
      // sale is posted while the page has to take it for failed.
      await route.fetch();
      await route.abort();
    });
    await page.locator('#saveSale').click();
    const again = page.getByRole('button', { name: 'Retry same sale' });
    await again.waitFor();
    // The route has to go before the retry, or the second answer would be lost as well.
    await page.unroute('**/api/sales');
    await again.click();
    await page.getByRole('heading', { name: 'Successfully posted' }).waitFor();
    await page.getByRole('button', { name: 'New Invoice' }).click();
    await page.getByText('In place of').waitFor({ state: 'detached' });
    // Ten at 120 make 1200: 20 in cash and 1180 owed. The wrong 120 is gone from the sales, and a
    // retry that was posted a second time would show -2400.00.
    expect(await balances(owner, '1000', '1100', '4000')).toEqual(['20.00', '1180.00', '-1200.00']);

    await page.evaluate((id) => {
      location.hash = `#/purchases?id=${id}`;
    }, bought.id);
    const rightly = page.getByRole('button', { name: 'Enter it rightly' });
    // The pause below has to count from the moment the button is there, so its appearance is
    // waited for first.
    await rightly.waitFor();
    // On a phone it comes to where "New Invoice" was. Tapped at once, it would be a second tap on that.
    await page.waitForTimeout(500);
    await rightly.click();
    const form = page.getByRole('dialog', { name: 'Enter it rightly' });
    await form.getByText(`In place of ${bought.bill_no}`).waitFor();
    expect(await form.getByLabel('Supplier invoice number').inputValue()).toBe('RM-7');
    // The last input of the line is the unit cost, which came over as 500.
    await form.locator('[data-lines] input').last().fill('50');
    await form.getByRole('button', { name: 'Save Purchase' }).click();
    await form.getByText('Purchase saved').waitFor();
    // The supplier is owed 10 × 50 = 500. As all ten were sold, the whole 500 is cost of the sale
    // and nothing stays in stock. The count of 0 still finds nothing missing, so 5100 stays at 0.
    expect(await balances(owner, '1200', '2000', '5000', '5100')).toEqual(['0', '-500.00', '500.00', '0']);
  },
);

test('a walk-in sale with two prices and a discount on one of them is entered rightly: what was paid follows the price', async ({
  shop,
}) => {
  const { owner } = shop;
  const { sold } = await mistype(shop);
  const [{ product_id }] = sold.items;
  // No rice was left after the first sale, so five are counted in to cover the three that this one
  // takes.
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '5' }] });
  const items = [
    { product_id, qty: '2', unit_price: '12', discount: '4' },
    { product_id, qty: '1', unit_price: '10' },
  ];
  // No amount received is given, so the sale is paid in full: 2 × 12 less the discount of 4 is 20,
  // and with the 10 of the second line it comes to 30.
  const { id } = await owner.post('/sales', { items, payment_method: 'cash' });
  const page = await shop.open({ path: `/app.html#/sales/new?replaces=${id}` });
  const total = page.locator('#tTotal', { hasText: '30.00' });
  // The total of 30 shows that the old lines are in the form. A rate typed sooner could land in a
  // form that isn't filled yet.
  await total.waitFor();
  // Who gives it up and opens it again has it as it was sold.
  await page.locator('.rate-in').first().fill('99');
  // The event is sent to the link directly, so it needn't be visible or within reach of a pointer.
  await page.locator('#side [data-go="dashboard"]').dispatchEvent('click');
  await page.getByRole('button', { name: 'Discard', exact: true }).click();
  await page.locator('#p-dashboard.on').waitFor();
  // Going back opens the same address again. Had the rate of 99 been kept, the total would be 2 ×
  // 99 - 4 + 10 = 204, so 30.00 shows that it was discarded.
  await page.goBack();
  await total.waitFor();
  // The first line becomes 2 × 120 - 4 = 236 and the sale 246. With the 20 received before, cash
  // has to reach 266, and with the 120 sold before, sales have to reach 366.
  await page.locator('.rate-in').first().fill('120');
  await page.locator('#saveSale').click();
  await page.getByRole('heading', { name: 'Successfully posted' }).waitFor();
  // Whoever goes on from there isn't brought back to the next invoice.
  await page.evaluate(() => {
    location.hash = '#/purchases';
  });
  await page.getByRole('button', { name: 'New Purchase', exact: true }).waitFor();
  // Beside the 20 and the 120 of the sale before.
  expect(await balances(owner, '1000', '4000')).toEqual(['266.00', '-366.00']);
});

test('without a connection a sale and a purchase are entered rightly from their lists, and are so on the server once that is back', async ({
  shop,
}) => {
  shop.expectError(/ERR_INTERNET_DISCONNECTED|Failed to load resource/);
  const { owner } = shop;
  const { bought, sold } = await mistype(shop);
  // The 25 counted here is what the tile in the shop has to show again after the sale is
  // corrected.
  const items = [{ product_id: sold.items[0].product_id, counted_qty: '25' }];
  await owner.post('/stock-adjustments', { reason: 'Counted', items });
  const page = await shop.open({ width: 360, touch: true });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const known = `SELECT 1 FROM sales WHERE id = '${sold.id}'`;
  // Without a connection the page has only its own book to work from, so the sale must have come
  // down to the device before the network goes.
  await expect.poll(() => page.evaluate((sql) => ZarlenDB?.db?.get(sql) !== undefined, known)).toBe(true);
  // The browser has the forms from an earlier visit.
  await page.evaluate(() => {
    location.hash = '#/purchases';
  });
  await page.getByRole('button', { name: 'New Purchase', exact: true }).waitFor();
  await page.evaluate(() => {
    location.hash = '#/sales/new';
  });
  await page.locator('.new-sale [data-product]').waitFor();
  await page.evaluate(() => {
    location.hash = '#/workspace/invoices';
  });
  const row = page.locator('#invTable tbody tr', { hasText: sold.invoice_no });
  await row.waitFor();
  await goOffline(page);
  // Reversing first asks what is meant, and entering the document rightly is one of the answers.
  await row.getByRole('button', { name: 'Reverse' }).click();
  await page.getByRole('button', { name: 'Enter it rightly' }).click();
  await page.getByText(`In place of ${sold.invoice_no}`).waitFor();
  await page.locator('.rate-in').fill('120');
  await page.locator('#saveSale').click();
  await page.getByRole('heading', { name: 'Saved on this device' }).waitFor();
  await page.getByRole('link', { name: 'View Invoice' }).click();
  // The row is still looked up by the wrong invoice's number, so it's the old sale that has to be
  // marked as reversed and not its replacement.
  await row.getByText('Reversed').waitFor();
  await page.evaluate(() => {
    location.hash = '#/workspace/pos';
  });
  const tile = page.locator('#p-pos .prod', { hasText: 'Rice' });
  // The ten that the reversed sale gives back are the ten that the new one takes, so 25 stays 25.
  // With only half of the correction done it would be 35 or 15.
  await expect.poll(() => tile.innerText()).toContain('25');

  await page.evaluate(() => {
    location.hash = '#/workspace/bills';
  });
  const bill = page.locator('#p-bills tbody tr', { hasText: bought.bill_no });
  await bill.getByRole('button', { name: 'Reverse' }).click();
  await page.getByRole('button', { name: 'Enter it rightly' }).click();
  const form = page.getByRole('dialog', { name: 'Enter it rightly' });
  await form.getByText(`In place of ${bought.bill_no}`).waitFor();
  await form.locator('[data-lines] input').last().fill('50');
  await form.getByRole('button', { name: 'Save Purchase' }).click();
  await form.getByText('Saved on this device').waitFor();
  await form.getByRole('button', { name: 'Done' }).click();
  await bill.getByText('Reversed').waitFor();
  // The 5000.00 of the wrong bill no longer counts, and ten at 50 leave 500.00 to pay.
  await page.locator('#p-bills', { hasText: '500.00 payable' }).waitFor();

  await page.context().setOffline(false);
  // The upload runs by itself once the connection is back, so the balances are asked for until
  // they fit.
  await expect.poll(() => balances(owner, '1000', '1100', '4000')).toEqual(['20.00', '1180.00', '-1200.00']);
  await expect.poll(() => balances(owner, '2000')).toEqual(['-500.00']);
  // Asking for posted documents leaves out the reversed ones, so the first of each list is the one
  // entered offline. Its notes and its supplier's bill number were never typed again and must have
  // survived both the correction and the upload.
  const [sale] = await owner.get('/sales?status=posted');
  const [purchase] = await owner.get('/purchases?status=posted');
  expect([sale.notes, await owner.get(`/purchases/${purchase.id}`)]).toMatchObject([
    'For the wedding',
    { supplier_bill_no: 'RM-7' },
  ]);
});

test('a purchase that never was is taken back on its own page, as a sale is', async ({ shop }) => {
  const { id: supplier_id } = await shop.owner.post('/suppliers', { name: 'Ravi Mills' });
  const { id: product_id } = await shop.owner.post('/products', { name: 'Rice' });
  const items = [{ product_id, qty: '10', unit_cost: '50' }];
  const { id } = await shop.owner.post('/purchases', { supplier_id, items });
  const page = await shop.open({ width: 360, touch: true });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate((id) => {
    location.hash = `#/purchases?id=${id}`;
  }, id);
  await page.getByRole('button', { name: 'Reverse purchase' }).click();
  // A name is otherwise matched as part of a longer one too, so the exact match keeps this click
  // to the button that confirms.
  await page.getByRole('dialog').getByRole('button', { name: 'Reverse', exact: true }).click();
  await page.getByRole('button', { name: 'Done' }).click();
  await page.getByRole('button', { name: 'Reverse purchase' }).waitFor({ state: 'detached' });
  // The purchase isn't deleted: it can still be read under its id, with its status changed.
  expect(await shop.owner.get(`/purchases/${id}`)).toMatchObject({ status: 'void' });
});

test('thirty that broke in place of three are entered rightly from the list of stock adjustments', async ({ shop }) => {
  const { owner } = shop;
  const stock = { purchase_price: '100', opening_qty: '40' };
  const { id: product_id } = await owner.post('/products', { name: 'Ghee', ...stock });
  const items = [{ product_id, qty_delta: '-30' }];
  await owner.post('/stock-adjustments', { reason: 'Fell from the shelf', items });
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '37' }] });
  const page = await shop.open({ width: 360, touch: true, path: '/app.html#/stock-adjustments' });
  const rightly = page.getByRole('button', { name: 'Enter it rightly' });
  // A wrong count is counted again.
  await expect.poll(() => rightly.count()).toBe(1);
  await rightly.click();
  const form = page.getByRole('dialog', { name: 'Enter it rightly' });
  await form.getByText('In place of ADJ-000001').waitFor();
  expect(await form.getByLabel('Reason *').inputValue()).toBe('Fell from the shelf');
  // The change is signed, so -3 takes three out of stock, as the -30 before took thirty.
  await form.getByLabel('Change').fill('-3');
  await form.getByRole('button', { name: 'Save Adjustment' }).click();
  await page.getByRole('button', { name: 'Yes, change the stock' }).click();
  await page.getByText('ADJ-000003').waitFor();
  // Taking back the -30 leaves 40, and -3 makes that 37, just what the later count found. The
  // count therefore has no difference left to book. Had its earlier +27 stayed, the stock would be
  // 64. At 100 each, 37 are worth 3700 and the three broken ones cost 300.
  expect(await owner.get(`/products/${product_id}`)).toMatchObject({ stock_qty: '37' });
  expect(await balances(owner, '1200', '5100')).toEqual(['3700.00', '300.00']);
});

test('ten that went to the godown in place of one are entered rightly from the list of transfers, though some left there since', async ({
  shop,
}) => {
  const { owner } = shop;
  const { id: product_id } = await owner.post('/products', { name: 'Ghee', purchase_price: '100', opening_qty: '12' });
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GDN' });
  // The shop's own location exists without being created here, so it is picked out of the list by
  // its default flag.
  const [{ id: main }] = (await owner.get('/locations')).filter(({ is_default }: Answer) => is_default);
  const way = { from_warehouse_id: main, to_warehouse_id: godown, reason: 'Shop is full' };
  await owner.post('/stock-transfers', { ...way, items: [{ product_id, qty: '10' }] });
  const items = [{ product_id, qty: '1', unit_price: '150' }];
  // Nine of the ten are left in the godown after this sale. Taking back the whole transfer on its
  // own would leave -1 there.
  await owner.post('/sales', { items, warehouse_id: godown, payment_method: 'cash' });
  const page = await shop.open({ width: 360, touch: true, path: '/app.html#/stock-transfers' });
  await page.getByRole('button', { name: 'Enter it rightly' }).click();
  const form = page.getByRole('dialog', { name: 'Enter it rightly' });
  await form.getByText('In place of TRF-000001').waitFor();
  expect(await form.getByLabel('From').inputValue()).toBe(main);
  expect(await form.getByLabel('Reason').inputValue()).toBe('Shop is full');
  await form.getByLabel('Quantity').fill('1');
  await form.getByRole('button', { name: 'Move goods' }).click();
  await page.getByRole('button', { name: 'Yes, move them' }).click();
  await page.getByText('TRF-000003').first().waitFor();
  // Of twelve, one went to the godown and was sold there, so 11 stay in the shop at 100 each. The
  // array has to match in length too, so the godown may have no row at all.
  expect(await owner.get('/stock/by-location')).toMatchObject([{ warehouse_id: main, qty: '11', value: '1100.00' }]);
});
