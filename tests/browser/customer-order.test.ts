import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

test('a customer order is taken down with exact totals, and a lost answer never makes a second one', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED/);
  const product = (name: string, selling_price: string) =>
    shop.owner.post('/products', { name, sku: name, selling_price, purchase_price: '1' });
  await product('Rice', '100');
  const tea = await product('Tea', '250.50');
  const page = await openScreen(shop, '<p>Sales</p>', { width: 360 });
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  const sent: (string | null)[] = [];
  await page.route('**/api/customer-pos', (route) => {
    const body = route.request().postData();
    sent.push(body);
    if (sent.length === 1) return route.abort();
    return route.fulfill({ json: { id: JSON.parse(body ?? '').id, order_no: 'CPO-7' } });
  });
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
  await expect.poll(() => line(1).textContent()).toContain('900.00');
  await line(1).getByRole('button', { name: 'Remove line' }).click();
  await page.getByText('At least one item line is required').waitFor();
  await form.getByRole('button', { name: '+ Add Item Line' }).click();
  await line(2).getByLabel('Product Item').selectOption(tea.id);
  expect(await line(2).getByLabel('Unit Price').inputValue()).toBe('250.50');
  await line(2).getByLabel('Ordered Qty').fill('0.12345');
  await line(2).getByText('Use an exact quantity with at most four decimal places').waitFor();
  expect([await save.isDisabled(), await total.textContent()]).toEqual([true, '—']);
  await line(2).getByLabel('Ordered Qty').fill('2');
  await expect.poll(() => total.textContent()).toContain('1,401.00');

  await line(1).getByRole('button', { name: 'Remove line' }).click();
  await expect.poll(() => total.textContent()).toContain('501.00');
  await form.getByRole('button', { name: '+ Add Item Line' }).click();
  await expect.poll(() => total.textContent()).toContain('601.00');

  await save.click();
  const retry = form.getByRole('button', { name: 'Retry same order' });
  await retry.waitFor();
  expect(await line(2).getByLabel('Ordered Qty').isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await form.waitFor({ state: 'detached' });
  await open();
  expect(await line(1).getByLabel('Ordered Qty').inputValue()).toBe('2');
  await retry.click();
  await page.getByText('Customer Purchase Order CPO-7 saved!').waitFor();
  await page.getByText('List read').waitFor();
  expect(sent).toEqual([sent[0], sent[0]]);
  expect(JSON.parse(sent[0] ?? '').items).toMatchObject([
    { product_id: tea.id, ordered_qty: '2', unit_price: '250.50', discount: '0.00' },
    { ordered_qty: '1', unit_price: '100.00' },
  ]);
});

test('a delivery takes what is left of an order, and no more', async ({ shop }) => {
  const page = await openScreen(shop, '<p>Sales</p>');
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  const bodies: { items: object[] }[] = [];
  await page.route('**/api/customer-pos/o-1/deliver', (route) => {
    const body = route.request().postDataJSON();
    bodies.push(body);
    return route.fulfill({ json: { id: body.id, challan_no: 'DC-3' } });
  });
  await page.evaluate(async () => {
    const root = document.querySelector<HTMLElement>('#view');
    if (!root) throw new Error('There is no page');
    const item = (id: string, product_name: string, remaining_qty: string) => ({
      ...{ id, product_id: `p-${id}`, product_name, ordered_qty: '10', delivered_qty: '7.5', remaining_qty },
    });
    const items = [
      item('1', 'Basmati rice, extra long grain, sack of 25 kg from the new harvest', '2.5'),
      item('2', 'Tea', '0'),
      item('3', 'Salt', '1'),
    ];
    await kit.definePage(async (place) =>
      kit.openPartialDeliveryModal(place, { id: 'o-1', po_no: 'CPO-7', items }, () => kit.ui.toast('Note opened')),
    )(root, new URLSearchParams());
  });
  const form = page.getByRole('dialog', { name: 'Issue Partial Delivery Challan — PO CPO-7' });
  const quantity = (line: number) => form.getByRole('group', { name: `Line ${line}` }).getByRole('textbox');
  const confirm = form.getByRole('button', { name: 'Confirm Partial Delivery' });
  await quantity(1).fill('3');
  await form.getByText('Quantity exceeds the unfulfilled remainder').waitFor();
  await confirm.click();
  await form.getByText('Use exact delivery quantities within each remaining amount.').waitFor();
  expect(await quantity(1).evaluate((field) => field === document.activeElement)).toBe(true);
  await quantity(1).fill('1.50');
  await quantity(2).fill('0');
  await confirm.click();
  await page.getByText('Delivery Challan DC-3 created successfully!').waitFor();
  await page.getByText('Note opened').waitFor();
  expect(bodies.map(({ items }) => items)).toEqual([[{ line_id: '1', product_id: 'p-1', qty: '1.5' }]]);
});
