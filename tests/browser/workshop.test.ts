/*
 * Plays a workshop repair from the customer's asset to the sale: an order for six parts is refused
 * at billing because four are in stock, is cancelled, and is replaced by one for four. Twice the
 * first answer of the server is cut off and the same action is sent again, which must not count
 * double. Small helpers press, confirm and wait in the last dialog on the page, and each stage
 * builds on the one before it.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

test('work whose parts ran out is replaced by another order and billed once, though answers are lost', async ({
  shop,
}) => {
  // Refused requests and cut connections are part of the story, so their messages are announced
  // beforehand.
  shop.expectError(/status of (409|422)|net::ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['workshop', 'services', 'inventory'] });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '10', valid_from: '2026-01-01', mode: 'exclusive' });
  await owner.post('/customers', { name: 'Bilal' });
  await owner.post('/services', { name: 'Fitting', price: '800' });
  const goods = { name: 'Brake pad', opening_qty: '4', purchase_price: '300', selling_price: '500' };
  const { id: pad } = await owner.post('/products', goods);
  const page = await shop.open({ timeZone: 'Asia/Karachi' });
  const screen = page.locator('.page.on');
  // A locator is looked up anew at each use, so this one follows whichever dialog is last at the
  // moment, and so do the two line groups below.
  const dialog = page.getByRole('dialog').last();
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  // Takes a picture if SHOTS names a folder, and otherwise does nothing.
  const shot = async (name: string) =>
    process.env.SHOTS && page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
  const confirm = async () => {
    await press('Review action');
    await page.getByRole('button', { name: 'Confirm action' }).click();
  };
  const opened = async (heading: string) => {
    await dialog.getByRole('heading', { name: heading }).waitFor();
    await shot(heading);
  };
  // Waits for the heading of each stage before pressing on, so that a press can't come too early.
  // Both orders go through here, told apart by their titles.
  const approveAndComplete = async (title: string) => {
    await opened(`${title} estimate`);
    await press('Record customer approval');
    await dialog.getByLabel('Customer approval reference').fill('By phone');
    await confirm();
    await opened(`${title} approved`);
    await press('Complete workshop work');
    await confirm();
    await opened(`${title} completed`);
  };
  const labour = dialog.getByRole('group', { name: 'Labour 1' });
  const pads = dialog.getByRole('group', { name: 'Part 1' });

  await page.locator('[data-go="workshopassets"]').first().click();
  await screen.getByRole('button', { name: 'Add customer asset' }).click();
  await dialog.getByLabel('Customer', { exact: true }).selectOption({ label: 'Bilal' });
  await dialog.getByLabel('Registration or serial number').fill('LEA-1234');
  await dialog.getByLabel('Asset description').fill('Blue Alto');
  await shot('asset-form');
  await confirm();
  await screen.getByRole('button', { name: 'Open customer asset' }).click();
  await dialog.getByText('No work on it yet.').waitFor();
  await shot('asset');
  await press('New workshop work order');
  expect(await dialog.getByLabel('Customer asset').locator(':checked').textContent()).toBe('LEA-1234 · Bilal');
  await dialog.getByLabel('Work order title').fill('Brakes');
  await labour.getByLabel('Item or service').selectOption({ label: 'Fitting' });
  expect(await labour.getByLabel('Unit price').inputValue()).toBe('800.00');
  await labour.getByLabel('Discount amount').fill('100');
  await press('Add part line');
  await pads.getByLabel('Item or service').selectOption({ label: 'Brake pad' });
  await pads.getByLabel('Quantity').fill('6');
  // One fitting at 800 less 100 is 700, and 6 pads × 500 are 3000: together 3700, before tax.
  await dialog.getByText('Order net PKR 3,700.00').waitFor();
  await shot('order-form');
  // The cut has to be in place before the order is sent.
  const orders = await cutFirstAnswer(page, '**/api/job-cards');
  await confirm();
  await press('Retry same action');
  await dialog.waitFor({ state: 'detached' });
  // A set of one means that something was recorded and that the retry repeated it exactly.
  expect(new Set(orders).size).toBe(1);

  await page.locator('[data-go="workshop"]').first().click();
  await screen.getByRole('button', { name: 'Open work order' }).click();
  await approveAndComplete('Brakes');
  await press('Review workshop invoice');
  // 10 % on top of the net 3700.
  expect(await dialog.getByLabel('Tax', { exact: true }).inputValue()).toBe('370.00');
  await shot('bill-form');
  await confirm();
  await dialog.getByText('There is not enough of Brake pad at this location. Needed: 6, left: 4.').waitFor();
  await shot('refused');
  // The exact name matters here: by default a part of a name is enough, and Cancel is also within
  // Cancel work order.
  await press('Cancel');
  await press('Cancel work order');
  await dialog.getByLabel('Reason').fill('Only four pads were left');
  await confirm();
  await opened('Brakes cancelled');
  await press('Replace work order');
  // The replacement starts from the lines of the cancelled order, so the quantity of pads is all
  // that has to change in them.
  expect(await labour.getByLabel('Discount amount').inputValue()).toBe('100.00');
  expect(await pads.getByLabel('Item or service').locator(':checked').textContent()).toBe('Brake pad');
  await pads.getByLabel('Quantity').fill('4');
  await dialog.getByLabel('Work order title').fill('Front brakes');
  await dialog.getByLabel('Correction reason').fill('Four pads in place of six');
  await shot('replacement-form');
  await confirm();
  await screen.getByRole('button', { name: 'Open work order: Front brakes' }).click();
  await approveAndComplete('Front brakes');
  await press('Review workshop invoice');
  const bills = await cutFirstAnswer(page, '**/api/job-cards/*/bill');
  await confirm();
  await press('Retry same action');
  await opened('Front brakes invoiced');
  await dialog.getByRole('link', { name: 'Open sale' }).waitFor();
  expect(new Set(bills).size).toBe(1);
  // The match on a list of one rules out a second sale. 700 + 4 × 500 = 2700, and with 10 % tax
  // 2970.
  expect(await owner.get('/sales')).toMatchObject([{ total: '2970.00' }]);
  // The refused bill took nothing from the stock: there were four pads, and four are sold.
  expect(await owner.get(`/products/${pad}`)).toMatchObject({ stock_qty: '0' });
});
