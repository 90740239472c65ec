/*
 * Follows restaurant orders across the devices of the office, a waiter, the kitchen and a cashier.
 * The owner's calls to the server set up goods and tax rates, the pages then hand the order on,
 * and what one device does is awaited on another. The steps build on one another, so their order
 * matters. Four dishes at 450 run through the amounts, and at the end the server is asked what was
 * really booked.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/** Somebody of the staff, on a device of their own. */
async function worker({ owner, server, open }: Shop, role: string, width?: 360): Promise<Page> {
  const { email, password } = await server.hire(owner, role);
  // A width left out is undefined, and spreading undefined adds no key, so the option is then
  // absent altogether.
  const page = await open({ signedIn: false, ...(width && { width }) });
  // The sign-in card may still carry the restoring class at first; the fields are filled once it
  // has lost it.
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
  return page;
}

/**
 * Dialogs can lie over one another, as when a step is confirmed above an open order. The last in
 * the document counts as the one in front, and the locator is resolved afresh at each use, so it
 * follows dialogs that open and close.
 */
const dialogOf = (page: Page) => page.getByRole('dialog').last();
const press = (page: Page, name: string) => dialogOf(page).getByRole('button', { name, exact: true }).click();

/** Reviews the form that is open, and confirms it. */
async function confirm(page: Page): Promise<void> {
  await press(page, 'Review action');
  await page.getByRole('button', { name: 'Confirm action' }).click();
}

test('a waiter takes an order, the kitchen cooks it and the cashier is paid once, though an answer is lost', async ({
  shop,
}) => {
  shop.expectError(/status of (401|409)|ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['restaurant'] });
  const goods = { name: 'Biryani', opening_qty: '40', purchase_price: '200', selling_price: '450' };
  await owner.post('/products', goods);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '5', valid_from: '2026-01-01', mode: 'exclusive' });

  await owner.post('/tax/codes', { code: 'CARD', name: 'Paid by card', tax_type: 'sales' });
  // A second rate beside STD makes it visible whether the total follows the code the cashier
  // enters.
  await owner.post('/tax/rates', { tax_code: 'CARD', rate_percent: '3', valid_from: '2026-01-01', mode: 'exclusive' });

  const office = await shop.open();
  await office.locator('[data-go="restaurantmenu"]').first().click();
  await office.getByRole('button', { name: 'Add restaurant menu item' }).click();
  await dialogOf(office).getByLabel('Menu name').fill('Chicken biryani');
  await dialogOf(office).getByLabel('Stocked product').selectOption({ label: 'Biryani' });
  await dialogOf(office).getByLabel('Menu unit price').fill('450');
  await confirm(office);
  await office.getByText('Chicken biryani').first().waitFor();
  await office.locator('.page.on').getByRole('link', { name: 'Restaurant tables' }).click();
  await office.getByRole('button', { name: 'Add restaurant table' }).click();
  await dialogOf(office).getByLabel('Table name').fill('Window');
  await confirm(office);
  await office.getByText('Available', { exact: true }).waitFor();

  const waiter = await worker(shop, 'employee', 360);
  await waiter.getByRole('button', { name: 'New restaurant order' }).click();
  await dialogOf(waiter).getByLabel('Order title').fill('Four guests');
  await dialogOf(waiter).getByLabel('Dining table').selectOption({ label: 'Window' });
  // Options are counted from 0, so this picks the second entry of the list.
  await dialogOf(waiter).getByLabel('Menu item').selectOption({ index: 1 });
  await dialogOf(waiter).getByLabel('Quantity').fill('4');
  await dialogOf(waiter).getByLabel('Preparation note').fill('Not too hot');
  await confirm(waiter);
  await waiter.getByRole('button', { name: 'Open restaurant order' }).click();
  await dialogOf(waiter).getByText('Not too hot').waitFor();
  // The first press is made in the open order, the second in the dialog that asks about the step,
  // which is then the last one.
  for (const _ of ['the order', 'the step']) await press(waiter, 'Send to kitchen');

  const kitchen = await worker(shop, 'employee');
  await kitchen.getByRole('link', { name: 'Kitchen' }).first().click();
  // The cook reads the dishes in the list, and never opens an order.
  await kitchen.getByText('4 × Chicken biryani').waitFor();
  // In the list the button's name also carries the order's title; in the dialog it is the step
  // alone, which press matches exactly.
  for (const step of ['Start preparation', 'Mark ready']) {
    await kitchen.getByRole('button', { name: `${step}: Four guests` }).click();
    await press(kitchen, step);
  }
  await kitchen.getByText('Ready to serve').waitFor();

  // The order has stayed open on the waiter's device since it was sent, and has to go before the
  // list behind it can be used.
  await press(waiter, 'Close');
  await waiter.getByRole('button', { name: 'Refresh' }).click();
  await waiter.getByText('Ready to serve').waitFor();
  await waiter.getByRole('button', { name: 'Mark served' }).click();
  await press(waiter, 'Mark served');
  await waiter.getByText('Served', { exact: true }).waitFor();
  // Taking the money is not offered to the waiter, even though the order is served.
  expect(await waiter.getByRole('button', { name: 'Take payment' }).count()).toBe(0);

  const cashier = await worker(shop, 'cashier');
  await cashier.locator('.till').waitFor();
  await cashier.getByRole('link', { name: 'Restaurant orders' }).first().click();
  await cashier.getByRole('button', { name: 'Take payment' }).click();
  await cashier.getByText('Open a cashier session in POS before checkout.').waitFor();
  await press(cashier, 'Open cashier session');
  const tendered = dialogOf(cashier).getByLabel('Tendered amount');
  // 4 × 450 is 1800, and 5 percent on top makes 1890.00.
  expect(await tendered.inputValue(), 'with the tax of the day').toBe('1890.00');
  // Under CARD 3 percent of 1800 adds 54. STD comes last because the order is settled under the
  // code left in the field, and the sale is later expected at 1890.00.
  for (const [code, total] of [
    ['CARD', '1854.00'],
    ['STD', '1890.00'],
  ] as const) {
    await dialogOf(cashier).getByLabel('Tax code').fill(code);
    expect(await tendered.inputValue(), `taxed under ${code}`).toBe(total);
  }
  await tendered.fill('2000');
  // The cut has to be in place before the payment is confirmed, or the first answer would get
  // through. Of the 2000 tendered, 110 comes back as change.
  const sent = await cutFirstAnswer(cashier, '**/api/orders/*/settle');
  await confirm(cashier);
  await press(cashier, 'Retry same action');
  await dialogOf(cashier).getByText('INV-000001').waitFor();
  await dialogOf(cashier).getByText('PKR 110.00').waitFor();
  // A second request, if there was one, must equal the first; the comparison also holds when the
  // retry needed none.
  expect(sent[1] ?? sent[0]).toBe(sent[0]);
  expect(await owner.get('/sales')).toMatchObject([{ total: '1890.00' }]);
  // Payment has also freed the table: no order is attached to it any more.
  expect(await owner.get('/tables')).toMatchObject([{ name: 'Window', order_id: null }]);

  // Nobody cooks on for guests who have gone.
  const [{ id: menu_id }] = await owner.get('/menu');
  const late = await owner.post('/orders', { title: 'Two guests', lines: [{ menu_id, quantity: '1' }] });
  // The version must be the one the order has at that moment: 1 when new, 2 once it has been sent.
  const step = (expected_version: number, status: string) =>
    owner.post(`/orders/${late.id}/status`, { expected_version, status, reason: 'Gone' });
  await step(1, 'sent');
  // The kitchen has to see the order before it is cancelled, since the alert concerns a dish
  // already on its list.
  await kitchen.getByRole('button', { name: 'Refresh' }).click();
  await kitchen.getByText('Two guests').waitFor();
  await step(2, 'cancelled');
  await kitchen.getByRole('button', { name: 'Refresh' }).click();
  await kitchen.getByRole('alert').getByText('Two guests was cancelled. Stop cooking it.').waitFor();
});
