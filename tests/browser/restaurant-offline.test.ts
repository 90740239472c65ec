/*
 * Takes restaurant orders on devices without a connection and checks what arrives on the server
 * once they are back. `openRestaurant` sets up menu, table and cashier session, `take` writes an
 * order on the device, and `press` moves it on by its title. Meanwhile the owner changes prices
 * and tables through the API, so the uploads meet a server that has moved on. Each device must
 * hold its copies of menu, tables and tax rates before it goes offline.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openByMenu, type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/** In the order of the menu. */
const [BIRYANI, TEA] = [1, 2];

/**
 * The dishes are added one after the other, and `take` picks them by position, so Biryani has to
 * stay ahead of Tea.
 */
async function openRestaurant({ owner }: Shop) {
  await owner.post('/modules/enable', { modules: ['restaurant'] });
  const dish = async (name: string, unit_price: string) => {
    // The product's own price of 1 differs from the menu's on purpose of the sums: a bill of 1800
    // for four shows that the menu price of 450 was used.
    const goods = { name, opening_qty: '100', purchase_price: '50', selling_price: '1' };
    const { id: product_id } = await owner.post('/products', goods);
    return owner.post('/menu', { name, product_id, unit_price });
  };
  const menu = { biryani: await dish('Biryani', '450'), tea: await dish('Tea', '80') };
  await owner.post('/tables', { name: 'Window', seats: 4 });
  await owner.post('/cashier-sessions');
  return menu;
}

const shown = (page: Page) => page.locator('.page.on');
const dialogOf = (page: Page) => page.getByRole('dialog').last();
/**
 * Finds an order by any part of its text, so 'Window' would also match 'Window · 2'. Titles have
 * to be distinct enough for the step at hand.
 */
const orderOf = (page: Page, title: string) => shown(page).locator('li[data-record]', { hasText: title });
const press = (page: Page, title: string, name: string) =>
  orderOf(page, title).getByRole('button', { name, exact: true }).click();

/**
 * Without a table the form keeps its own choice. It returns once the order stands in the list, so
 * `press` can follow directly.
 */
async function take(page: Page, title: string, item: number, quantity: string, table?: string) {
  await shown(page).getByRole('button', { name: 'New order on this device' }).click();
  const form = dialogOf(page);
  await form.getByLabel('Order title').fill(title);
  if (table) await form.getByLabel('Dining table').selectOption({ label: table });
  await form.getByLabel('Menu item').selectOption({ index: item });
  await form.getByLabel('Quantity').fill(quantity);
  await form.getByRole('button', { name: 'Save order on this device' }).click();
  await orderOf(page, title).waitFor();
}

test('half an hour without a connection: every order is cooked, billed and paid once', async ({ shop }) => {
  shop.expectError(/status of 409|ERR_FAILED|sync failed|fetching the script/);
  const { owner } = shop;
  const menu = await openRestaurant(shop);
  const terrace = await owner.post('/tables', { name: 'Terrace', seats: 2 });
  const till = await shop.open();
  await till.locator('[data-go="restaurantorders"]').first().click();
  // Runs inside the page, so the path is handed in as an argument. While the object is undefined
  // the result is undefined too, and the poll simply asks again.
  const isKept = (path: string) => ZarlenOfflineCopies?.recallCopy(path).then(Boolean);
  // These copies are what the order form works from offline. Cutting the connection before they
  // are kept would leave it without dishes, tables or rates.
  for (const path of ['/menu', '/tables', '/tax/rates'])
    await expect.poll(() => till.evaluate(isKept, path)).toBe(true);

  await till.context().setOffline(true);
  await take(till, 'Four guests', BIRYANI, '4', 'Window');
  await press(till, 'Four guests', 'Send to kitchen');
  // Orders are at first kept just for the life of the tab, and the page says so. Setting a PIN
  // makes that note go away.
  const inTab = shown(till).getByText('only until the tab closes');
  await inTab.waitFor();
  await till.evaluate(() => ZarlenBookLock?.setPin('482913'));
  await inTab.waitFor({ state: 'detached' });

  await shown(till).getByRole('link', { name: 'Kitchen', exact: true }).click();
  for (const step of ['Start preparation', 'Mark ready']) await press(till, 'Four guests', step);
  await shown(till).getByRole('link', { name: 'Restaurant orders' }).click();
  for (const step of ['Mark served', 'Take payment']) await press(till, 'Four guests', step);
  const pay = async (tendered: string) => {
    await dialogOf(till).getByLabel('Tendered amount').fill(tendered);
    await dialogOf(till).getByRole('button', { name: 'Save payment on this device' }).click();
  };
  // Four at 450 make 1800, so 1799 is one short and is refused on the device itself, with no
  // server to ask.
  await pay('1799');
  await dialogOf(till).getByText('The tendered amount is less than the total.').waitFor();
  await pay('2000');

  // The next guests at the same table, and one whose table will be gone by then.
  await take(till, 'Next guests', BIRYANI, '1', 'Window');
  await take(till, 'Late tea', TEA, '1', 'Terrace');
  // Both changes happen while the till is offline: the price goes from 450 to 500, and the table
  // of 'Late tea' disappears.
  await owner.post(`/menu/${menu.biryani.id}/price`, { expected_version: 1, unit_price: '500' });
  await owner.post(`/tables/${terrace.id}/archive`, { expected_version: 1, reason: 'Rain' });

  // Set up before the connection returns, because the upload may start at once.
  const payments = await cutFirstAnswer(till, '**/api/orders/*/settle');
  await till.context().setOffline(false);
  // The first payment has gone out and its answer is lost. Only then is the upload pressed, so
  // that it repeats that payment.
  await expect.poll(() => payments.length).toBe(1);
  await shown(till).getByRole('button', { name: 'Upload now' }).click();
  await orderOf(till, 'Four guests').getByText('INV-000001').waitFor();
  await orderOf(till, 'Late tea').getByText('Terrace is archived.').waitFor();
  expect(payments).toEqual([payments[0], payments[0]]);
  // One sale, billed at the price the guests ordered at: 4 × 450 = 1800, not 4 × 500 = 2000.
  expect(await owner.get('/sales')).toMatchObject([{ total: '1800.00' }]);
  // 'Late tea' is missing here because the server refused it; it exists on the device alone until
  // it is dismissed.
  expect(await owner.get('/orders')).toMatchObject([
    { title: 'Next guests', status: 'open', table_name: 'Window' },
    { title: 'Four guests', status: 'settled' },
  ]);

  await press(till, 'Late tea', 'Dismiss');
  await dialogOf(till).getByRole('button', { name: 'Dismiss' }).click();
  await orderOf(till, 'Late tea').waitFor({ state: 'detached' });
});

test('two devices without a connection seat guests at the same table; what they order reaches them once', async ({
  shop,
}) => {
  shop.expectError(/status of 409|ERR_FAILED|sync failed|fetching the script/);
  const { owner } = shop;
  await openRestaurant(shop);
  const garden = await owner.post('/tables', { name: 'Garden', seats: 4 });
  const [first, second] = [await shop.open(), await shop.open({ width: 360 })];
  const isKept = (path: string) => ZarlenOfflineCopies?.recallCopy(path).then(Boolean);
  for (const device of [first, second]) {
    await openByMenu(device, 'restaurantorders');
    for (const path of ['/menu', '/tables', '/tax/rates'])
      await expect.poll(() => device.evaluate(isKept, path)).toBe(true);
    await device.context().setOffline(true);
  }
  // Both devices use the same title and table without knowing of each other.
  await take(first, 'Window', BIRYANI, '2', 'Window');
  await take(second, 'Window', TEA, '3', 'Window');
  await press(second, 'Window', 'Send to kitchen');
  // The first device goes back online alone and takes the table, which makes the second one's
  // upload the one that has to give way.
  await first.context().setOffline(false);
  await orderOf(first, 'Window').getByText('Uploaded').waitFor();

  await second.context().setOffline(false);
  await orderOf(second, 'Window').getByText('Window has an open order.').waitFor();
  await press(second, 'Window', 'Choose table');
  const seats = dialogOf(second).getByLabel('Dining table');
  // The order was refused, not lost: the same table is offered again as a further order, and the
  // title then becomes 'Window · 2'.
  expect(await seats.locator('option:checked').textContent()).toBe('Window · further order');
  await dialogOf(second).getByRole('button', { name: 'Send order' }).click();
  await orderOf(second, 'Window · 2').getByText('Uploaded').waitFor();
  // Only the second device sent its order to the kitchen. One entry with three teas shows that the
  // refused upload left no double behind.
  expect(await owner.get('/kitchen')).toMatchObject([{ title: 'Window · 2', terms: [{ name: 'Tea', quantity: '3' }] }]);

  // They order more, and change tables before the device is back.
  const list = shown(second).locator('[data-record]', { hasText: 'Window · 2' }).last();
  const open = () => list.getByRole('button', { name: 'Open restaurant order' }).click();
  // Opened and closed once while still connected, ahead of opening the same order offline.
  await open();
  await dialogOf(second).getByRole('button', { name: 'Close' }).click();
  await second.context().setOffline(true);
  await open();
  await dialogOf(second).getByRole('button', { name: 'Order more' }).click();
  const more = second.getByRole('dialog').filter({ hasText: 'New order on this device' });
  await more.getByLabel('Menu item').selectOption({ index: TEA });
  await more.getByRole('button', { name: 'Save order on this device' }).click();
  await orderOf(second, 'Window · 3').waitFor();
  const [guests] = await owner.get('/orders?search=Window');
  // The server wants the version the move is based on, so it is read just before.
  const move = { expected_version: guests.version, table_id: garden.id, reason: 'Draught' };
  await owner.post(`/orders/${guests.id}/move`, move);
  await second.context().setOffline(false);
  // Written offline as 'Window · 3', it arrives under the new table's name, since the guests had
  // moved by then.
  await orderOf(second, 'Garden · 3').getByText('Uploaded').waitFor();
  const orders: { title: string; table_name: string }[] = await owner.get('/orders');
  // A single move was posted, yet all three orders end up at the new table.
  expect(orders.map(({ title, table_name }) => `${title} at ${table_name}`).sort()).toEqual([
    'Garden at Garden',
    'Garden · 2 at Garden',
    'Garden · 3 at Garden',
  ]);
});
