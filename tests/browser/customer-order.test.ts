/*
 * Follows customer orders from two sides. The first test fills in the order form on a phone's
 * width, lets the server's answer get lost and checks that the recovery finds the stored order and
 * sends no other. The second changes an order on the server and watches the stock that an open
 * till shows for it.
 */
import { expect } from 'vitest';
import { goOffline, test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

test('a customer order is taken down with exact totals, and a lost answer never makes a second one', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED/);
  const product = (name: string, selling_price: string) =>
    shop.owner.post('/products', { name, sku: name, selling_price, purchase_price: '1' });
  await product('Rice', '100');
  const tea = await product('Tea', '250.50');
  const ali = await shop.owner.post('/customers', { name: 'Ali & Sons' });
  const page = await openScreen(shop, '<p>Sales</p>', { width: 360 });
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  // Holds the body of each order request, so its length tells how often the page has sent one.
  const sent: (string | null)[] = [];
  await page.route('**/api/customer-pos', async (route) => {
    sent.push(route.request().postData());
    // Just the first answer is lost. A repeat would reach the server, where the list at the end
    // would show a second order.
    if (sent.length > 1) return route.continue();
    // The server has it, and nobody hears of it.
    await route.fetch();
    return route.abort();
  });
  // Used twice: for the new order, and after leaving it to see what was kept.
  const open = () =>
    page.evaluate(async () => {
      const root = document.querySelector<HTMLElement>('#view');
      if (!root) throw new Error('There is no page');
      await kit.definePage((place) => kit.openNewCustomerPOModal(place, () => kit.ui.toast('List read')))(
        root,
        new URLSearchParams(),
      );
    });
  await open();
  const form = page.getByRole('dialog', { name: 'Create Customer Purchase Order' });
  const save = form.getByRole('button', { name: 'Save Customer Purchase Order' });
  const total = form.locator('#cpoTotalVal');
  const line = (number: number) => form.getByRole('group', { name: `Line ${number}` });
  await expect.poll(() => total.textContent()).toContain('100.00');

  await line(1).getByLabel('Ordered Qty').fill('10');
  await line(1).getByLabel('Discount').fill('10');
  // 10 at 100 less 10 percent. A discount of 10 in money would have left 990.
  await expect.poll(() => line(1).textContent()).toContain('900.00');
  await line(1).getByRole('button', { name: 'Remove line' }).click();
  await page.getByText('At least one item line is required').waitFor();
  await form.getByRole('button', { name: '+ Add Item Line' }).click();
  await line(2).getByLabel('Product Item').selectOption(tea.id);
  expect(await line(2).getByLabel('Unit Price').inputValue()).toBe('250.50');
  await line(2).getByLabel('Ordered Qty').fill('0.12345');
  await line(2).getByText('Use an exact quantity with at most four decimal places').waitFor();
  // Five decimal places are refused. The total shows a dash then, and not the sum from before.
  expect([await save.isDisabled(), await total.textContent()]).toEqual([true, '—']);
  await line(2).getByLabel('Ordered Qty').fill('2');
  await expect.poll(() => total.textContent()).toContain('1,401.00');

  await line(1).getByRole('button', { name: 'Remove line' }).click();
  await expect.poll(() => total.textContent()).toContain('501.00');
  await form.getByRole('button', { name: '+ Add Item Line' }).click();
  await expect.poll(() => total.textContent()).toContain('601.00');

  // A commitment is somebody's.
  await save.click();
  expect(sent).toEqual([]);
  await form.getByLabel('Customer *').selectOption(ali.id);
  await save.click();
  const retry = form.getByRole('button', { name: 'Retry same order' });
  await retry.waitFor();
  // The server may have the order already, so it can't be changed before that is settled.
  expect(await line(2).getByLabel('Ordered Qty').isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await form.waitFor({ state: 'detached' });
  await open();
  expect(await line(1).getByLabel('Ordered Qty').inputValue()).toBe('2');
  await retry.click();
  await page.getByText('Customer Purchase Order CPO-000001 saved!').waitFor();
  await page.getByText('List read').waitFor();
  // What became of the first is asked, and nothing is sent anew.
  expect(sent).toHaveLength(1);
  expect(JSON.parse(sent[0] ?? '').items).toMatchObject([
    { product_id: tea.id, ordered_qty: '2', unit_price: '250.50', discount: '0.00' },
    { ordered_qty: '1', unit_price: '100.00' },
  ]);
  // Exactly one order, as the list has to match in length too.
  expect((await shop.owner.get('/customer-pos')).rows).toMatchObject([
    { customer_name: 'Ali & Sons', total: '601.00' },
  ]);
});

test("the owner's till knows what has left with an order, also once its connection is gone", async ({ shop }) => {
  const { owner } = shop;
  const { id: customer_id } = await owner.post('/customers', { name: 'Ali & Sons' });
  const stock = { opening_qty: '20', purchase_price: '60', selling_price: '100' };
  const { id: product_id } = await owner.post('/products', { name: 'Rice', ...stock });
  const items = [{ product_id, ordered_qty: '5', unit_price: '100' }];
  const order = await owner.post('/customer-pos', { customer_id, items });
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/workspace/pos';
  });
  const left = () => page.locator('#posGrid [data-add] .bdg').textContent();
  await expect.poll(left).toBe('20');
  // 20 less the 5 delivered.
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id, qty: '5' }] });
  await expect.poll(left).toBe('15');
  const sold = { customer_id, items: [{ product_id, qty: '5', unit_price: '100' }], amount_received: '0' };
  // The sale takes another 5, because nothing ties it to the delivery yet.
  const sale = await owner.post('/sales', sold);
  await expect.poll(left).toBe('10');
  // Now the sale is the bill for the delivered goods, so the 5 count once and 15 are left.
  await owner.post(`/customer-pos/${order.id}/billed`, { sale_id: sale.id });
  await expect.poll(left).toBe('15');
  await goOffline(page);
  // Read once, as no news can arrive any more: the till has to know the number by itself.
  expect(await left()).toBe('15');
});
