/*
 * Plays the sales desk in a browser: customer orders, delivery notes, invoices, payments and
 * reversals. openDesk prepares the data through the owner's API and hands back a page on which a
 * manager is signed in; the tests press buttons there and compare the screen with what the owner
 * then reads from the server. cutFirstAnswer lets a write succeed but loses its answer, which is
 * how two of the tests show that recovering or retrying posts nothing twice. Document numbers and
 * amounts follow from what was created earlier in the same test, so the order of the steps counts.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { register, reviewAll } from '../server/register.ts';
import { businessDay, type Shop, test } from './harness.ts';

/** A manager at the sales desk of a shop with so many orders for 10 rice and 4 salt. */
async function openDesk(shop: Shop, orders: number) {
  const { owner, server } = shop;
  const { id: customer_id } = await owner.post('/customers', { name: 'Ali & Sons' });
  // Both goods begin with 50 on the shelf, the figure from which the stock checks on rice count.
  // Salt is ordered at 20 although its selling price is 100, as a line carries its own price.
  const add = async (name: string) =>
    (await owner.post('/products', { name, opening_qty: '50', purchase_price: '60', selling_price: '100' })).id;
  const lines = [
    { product_id: await add('Rice'), ordered_qty: '10', unit_price: '100' },
    { product_id: await add('Salt'), ordered_qty: '4', unit_price: '20' },
  ];
  // Posted one after another, so that the numbers run in order from CPO-000001 upwards.
  for (let at = 0; at < orders; at += 1) await owner.post('/customer-pos', { customer_id, items: lines });
  const manager = await server.hire(owner, 'manager');
  // The page opens signed out because the manager comes in through the login form. The owner's
  // client stays separate and serves for setup and checks.
  const page = await shop.open({ signedIn: false });
  await page.fill('#inEmail', manager.email);
  await page.fill('#inPass', manager.password);
  await page.press('#inPass', 'Enter');
  await page.locator('#meChip').waitFor();
  await page.evaluate(() => {
    location.hash = '#/customer-pos';
  });
  // At least one order has to be listed before a test goes on, so orders must be 1 or more; with 0
  // this wait would run into its timeout.
  await page.locator('[data-record]').first().waitFor();
  return page;
}

/** The server takes the first such write, and its answer never comes. */
async function cutFirstAnswer(page: Page, path: string): Promise<(string | null)[]> {
  // The list stays live: the handler keeps adding to it after it was returned, so its length at a
  // later moment is the number of requests this path has seen by then.
  const sent: (string | null)[] = [];
  // Must be called before the press that sends the write. The route belongs to the page and not to
  // the loaded document, so it goes on counting after a reload.
  await page.route(path, async (route) => {
    sent.push(route.request().postData());
    // The body was noted before this check, so the second and later requests are counted too,
    // although they pass through untouched.
    if (sent.length > 1) return route.continue();
    // The fetch carries the request out on the server and waits for the response; the abort then
    // drops it, so the page sees a failed connection for a write that was posted. With the abort
    // alone nothing would be posted, and there would be nothing to recover.
    await route.fetch();
    return route.abort();
  });
  return sent;
}

test('a manager pages through the orders of customers, and takes the search along to the invoices', async ({
  shop,
}) => {
  const page = await openDesk(shop, 31);
  await page.getByText('31 customer purchase orders').waitFor();
  const next = page.getByRole('button', { name: 'Next' });
  await next.click();
  await page.getByText('Page 2 of 2').waitFor();
  expect(await next.isDisabled()).toBe(true);
  // A click needs exactly one match, and page 2 has just one row: 30 of the 31 orders fill the
  // first page. The row left over is CPO-000001, so the list runs from the newest order to the
  // oldest.
  const manage = page.getByRole('button', { name: 'Manage', exact: true });
  await manage.click();
  const detail = page.getByRole('dialog', { name: 'Customer PO CPO-000001' });
  await detail.getByText('0% (0 / 14 units)').waitFor();
  await detail.getByRole('button', { name: 'Close' }).click();
  // Focus has to return to the button that opened the dialog, or somebody working by keyboard
  // loses their place. It is polled because it may come back a moment after the closing.
  await expect.poll(() => manage.evaluate((button) => button === document.activeElement)).toBe(true);
  await page.getByRole('searchbox', { name: 'Search', exact: true }).fill('ali');
  // The orders all belong to the same customer, so the search still finds two pages of them, but
  // it must lead from page 2 back to page 1.
  await page.getByText('Page 1 of 2').waitFor();
  await page.getByLabel('Filter orders by status').first().selectOption('Closed');
  await page.getByText('No Customer Purchase Orders found').waitFor();

  // The wait is set up before the click and awaited after it; the other way round the request
  // could pass unnoticed. The escaped question mark limits it to calls that carry a query.
  const invoices = page.waitForRequest(/\/api\/sales\?/);
  await page.getByRole('tab', { name: 'Sales Invoices' }).click();
  expect(new URL((await invoices).url()).searchParams.get('q')).toBe('ali');
  await page.getByText('No sales invoices found').waitFor();
});

test('what is recovered under Pending submissions shows on the page behind', async ({ shop }) => {
  // The dropped answer reaches the browser as net::ERR_FAILED, so that error is announced before
  // it occurs.
  shop.expectError(/net::ERR_FAILED/);
  const page = await openDesk(shop, 1);
  await cutFirstAnswer(page, '**/api/customer-pos/*/deliver');
  const row = page.locator('[data-record]').first();
  await row.getByRole('button', { name: 'Issue Partial Delivery Challan' }).click();
  const delivery = page.getByRole('dialog', { name: /^Issue Partial Delivery Challan/ });
  await delivery.getByRole('group', { name: 'Line 1' }).getByRole('textbox').fill('2');
  await delivery.getByRole('button', { name: 'Confirm Partial Delivery' }).click();
  await delivery.getByRole('button', { name: 'Retry same delivery' }).waitFor();
  await delivery.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  // count does not wait but reads the row as it is now. The server has posted the 2 units already,
  // yet the page does not know it, and this makes the change at the end of the test count for
  // something.
  expect(await row.getByText('Partially Delivered').count()).toBe(0);
  await page.getByText('Pending (1)').click();
  await page.getByRole('button', { name: 'Ask the server' }).click();
  await page.getByRole('button', { name: 'See the outcome' }).click();
  await page.getByText('Confirmed existing result; no new posting.').waitFor();
  await page.getByRole('button', { name: 'Close' }).click();
  // The row has to catch up by itself within eight seconds; the test neither reloads the page nor
  // leaves it.
  await row.getByText('Partially Delivered').waitFor({ timeout: 8000 });
});

test('an order is delivered and invoiced in parts, once each, however often the answer is lost', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const page = await openDesk(shop, 1);
  const deliveries = await cutFirstAnswer(page, '**/api/customer-pos/*/deliver');
  const row = page.locator('[data-record]').first();
  await row.getByRole('button', { name: 'Issue Partial Delivery Challan' }).click();
  const delivery = page.getByRole('dialog', { name: 'Issue Partial Delivery Challan — PO CPO-000001' });
  // Locators are looked up afresh at each use, so quantity, confirm and row still work after the
  // reload and on a second dialog of the same name.
  const quantity = (line: number) => delivery.getByRole('group', { name: `Line ${line}` }).getByRole('textbox');
  const confirm = delivery.getByRole('button', { name: 'Confirm Partial Delivery' });
  // 11 is one more than the 10 ordered. The hint appears on typing, the refusal on pressing the
  // button, and the refusal puts the focus into the field that has to be changed.
  await quantity(1).fill('11');
  await delivery.getByText('That is more than is still to deliver').waitFor();
  await confirm.click();
  await delivery.getByText('Deliver no more of each item than is left to deliver.').waitFor();
  expect(await quantity(1).evaluate((field) => field === document.activeElement)).toBe(true);
  // With 0 for salt this is a delivery of rice alone. The 2.50 comes back as 2.5 on the challan
  // and in the order.
  await quantity(1).fill('2.50');
  await quantity(2).fill('0');
  await confirm.click();
  const again = delivery.getByRole('button', { name: 'Retry same delivery' });
  // The retry is waited for but not pressed. Its appearance proves that the answer was lost, and
  // the reload then throws the open dialog away.
  await again.waitFor();
  // The device remembers what the page forgets: nothing else leaves for this order until that is cleared up.
  await page.reload();
  await page.getByText('Pending (1)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/customer-pos';
  });
  await row.getByRole('button', { name: 'Issue Partial Delivery Challan' }).click();
  // This press must send nothing: the device still holds the unanswered delivery for the order and
  // points to it. The count of deliveries below would be 2 if the press had gone out.
  await confirm.click();
  await delivery.getByText('Look under Pending submissions').waitFor();
  await delivery.getByRole('button', { name: 'Cancel' }).click();
  await page.getByText('Pending (1)').click();
  await page.getByRole('button', { name: 'Ask the server' }).click();
  await page.getByRole('button', { name: 'See the outcome' }).click();
  await page.getByText('Confirmed existing result; no new posting.').waitFor();
  await page.getByRole('button', { name: 'Close' }).click();
  await row.getByRole('button', { name: 'Manage' }).click();
  const order = page.getByRole('dialog', { name: 'Customer PO CPO-000001' });
  await order.getByRole('button', { name: 'View Challan' }).click();
  const note = page.getByRole('dialog', { name: 'Delivery Challan DC-000001' });
  await note.getByText('2.5 units').waitFor();
  await note.getByRole('button', { name: 'Close' }).click();
  await order.getByRole('button', { name: 'Close', exact: true }).click();
  // Two different proofs: the page sent one request to the deliver path in spite of reload, second
  // press and recovery, and the server holds one challan.
  expect(deliveries).toHaveLength(1);
  expect((await shop.owner.get('/delivery-challans')).length).toBe(1);

  // A handler of its own with its own count, so the first invoice request is cut just as the first
  // delivery was.
  const bills = await cutFirstAnswer(page, '**/api/customer-pos/*/invoice');
  await row.getByText('Partially Delivered').waitFor();
  await row.getByRole('button', { name: 'Generate Sales Invoice' }).click();
  const bill = page.getByRole('dialog', { name: 'Partial Sales Invoice — CPO CPO-000001' });
  const generate = bill.getByRole('button', { name: 'Generate Sales Invoice' });
  // Of the 2.5 units delivered 2 are billed: 2 × 100 less a discount of 10 gives 190.00.
  await bill.getByLabel('Qty to Invoice *').fill('2');
  await bill.getByLabel('Discount Amount (PKR)').fill('10');
  await expect.poll(() => bill.locator('[data-total]').textContent()).toContain('190.00');
  await bill.getByLabel('Amount Received (PKR)').fill('50');
  await bill.getByLabel('Payment Method').selectOption('Credit');
  // Credit and 50 received contradict each other, so the form has to stop this press itself. Had
  // it gone out, it would have used up the one cut, and bills would end with more than one entry.
  await generate.click();
  await bill.getByText('An unpaid invoice must have zero Amount Received.').waitFor();
  await bill.getByLabel('Payment Method').selectOption('Cash');
  await generate.click();
  const retry = bill.getByRole('button', { name: 'Retry same sale' });
  await retry.waitFor();
  // Whoever comes back finds the very same request.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  // The old dialog has to be gone before the next step, because the reopened one is found by the
  // same name.
  await bill.waitFor({ state: 'detached' });
  await row.getByRole('button', { name: 'Generate Sales Invoice' }).click();
  await retry.click();
  const invoice = page.getByRole('dialog', { name: 'Invoice INV-000001' });
  await invoice.getByText('Due PKR 140.00', { exact: true }).waitFor();
  // Even the retry sent no second request to the invoice path; it arrived at the sale that the
  // first one had posted. 190 less the 50 received leaves the 140.00 due.
  expect(bills).toHaveLength(1);
  const sales: Answer[] = await shop.owner.get('/sales');
  // The whole list is compared, so a doubled sale would fail here just as a wrong amount would.
  expect(sales.map(({ total, paid }) => [total, paid])).toEqual([['190.00', '50.00']]);

  // The returned list is not needed this time. A payment posted twice would show in the paid
  // amount, which has to be 190.00: 50 at the sale, then 100 and 40.
  await cutFirstAnswer(page, '**/api/sales/*/pay');
  await invoice.getByRole('button', { name: 'Collect / Split Payment' }).click();
  const payment = page.getByRole('dialog', { name: 'Record customer payment' });
  const amount = (line: number) => payment.getByRole('group', { name: `Line ${line}` }).getByLabel('Amount');
  const record = payment.getByRole('button', { name: 'Record payment' });
  await amount(1).fill('100');
  await payment.getByRole('button', { name: 'Add Source' }).click();
  // 140.00 is due. 100 and 40.01 go beyond it by 0.01, which must lock the button; 100 and 40 meet
  // it exactly.
  await amount(2).fill('40.01');
  await expect.poll(() => record.isDisabled()).toBe(true);
  await amount(2).fill('40');
  await record.click();
  await payment.getByRole('button', { name: 'Retry same payment' }).click();
  await invoice.getByText('Paid', { exact: true }).waitFor();
  expect((await shop.owner.get('/sales'))[0].paid).toBe('190.00');

  await invoice.getByRole('button', { name: 'Reverse sale' }).click();
  const review = page.getByRole('dialog', { name: 'Reverse this sale?' });
  await review.getByLabel('Written reason').fill('Wrong quantity');
  await review.getByLabel('Also take back the money').check();
  await review.getByRole('button', { name: 'Reverse', exact: true }).click();
  await review.getByText('is taken back').waitFor();
  // The row carries the id of its order in data-record, which gives the path for reading the order
  // from the server.
  const ordered = await shop.owner.get(`/customer-pos/${await row.getAttribute('data-record')}`);
  // The reversal undoes the billing and not the delivery: 2.5 stay delivered, and the 2 that were
  // invoiced are open again beside the 0.5 that had not been billed.
  expect(ordered.items[0]).toMatchObject({ delivered_qty: '2.5', uninvoiced_qty: '2.5' });
});

test('an invoice of an order is posted at the total that was shown, also after a new tax rate', async ({ shop }) => {
  // The first press on the invoice button is meant to be refused with a 409, which the browser
  // reports as an error.
  shop.expectError(/status of 409/);
  const { owner } = shop;
  await register(owner, { STD: '18' });
  const today = businessDay();
  const page = await openDesk(shop, 1);
  const [{ id: customer_id }] = (await owner.get('/customers')) as Answer[];
  const [rice] = (await owner.get('/products?q=rice')) as Answer[];
  const line = { product_id: rice.id, ordered_qty: '10', unit_price: '100', tax_percent: '18' };
  const order = await owner.post('/customer-pos', { customer_id, po_date: '2026-03-10', items: [line] });
  // The order is delivered in full through the API, so the invoice dialog starts with all 10 units
  // and no quantity has to be typed.
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id: rice.id, qty: '10' }] });
  // The page was opened before this order existed, and the reload reads it in. As openDesk made an
  // order too, the row is then found by its id and not as the first one.
  await page.reload();
  const row = page.locator(`[data-record="${order.id}"]`);
  await row.getByRole('button', { name: 'Generate Sales Invoice' }).click();
  const bill = page.getByRole('dialog', { name: /^Partial Sales Invoice/ });
  const total = () => bill.locator('[data-total]').textContent();
  // 10 × 100 is 1,000.00, and 18 percent on top makes 1,180.00.
  await expect.poll(total).toContain('1,180.00');
  // The rate changes while the dialog is open, so the dialog now shows a total at which the server
  // no longer posts.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '20', valid_from: today });
  await reviewAll(owner, today);
  await bill.getByLabel('Payment Method').selectOption('Credit');
  const generate = bill.getByRole('button', { name: 'Generate Sales Invoice' });
  // This press goes out for the 1,180.00 on the screen. It must not post 1,200.00 unseen: the
  // dialog takes over the new total and asks for another look.
  await generate.click();
  await expect
    .poll(() => bill.locator('[data-review-status]').textContent())
    .toContain('comes to 1,200.00 now. Review it again.');
  await expect.poll(total).toContain('1,200.00');
  // A press counts once the new total can have been read.
  await page.waitForTimeout(1_000);
  await generate.click();
  await page.getByRole('dialog', { name: 'Invoice INV-000001' }).waitFor();
  // One sale at the new total, so the refused press has left nothing behind.
  expect(((await owner.get('/sales')) as Answer[]).map((sale) => sale.total)).toEqual(['1200.00']);
});

test('goods leave with a note for a sales order, for an invoice and by themselves', async ({ shop }) => {
  const page = await openDesk(shop, 1);
  const { owner } = shop;
  const [rice] = (await owner.get('/products?q=rice')) as Answer[];
  // These 3 units leave the shelf with the sale itself. The challan made for this invoice later on
  // must not take them a second time.
  await owner.post('/sales', { items: [{ product_id: rice.id, qty: '3', unit_price: '100' }], amount_received: '300' });
  await page.getByRole('tab', { name: 'Sales Orders' }).click();
  await page.getByRole('button', { name: 'New Sales Order' }).click();
  const form = page.getByRole('dialog', { name: 'Create Pending Sales Order' });
  await form.getByLabel('Customer *').selectOption({ label: 'Ali & Sons' });
  await form.getByLabel('Ordered Qty').fill('6');
  await form.getByRole('button', { name: 'Save Sales Order' }).click();
  await page.getByRole('button', { name: 'Manage', exact: true }).click();
  const order = page.getByRole('dialog', { name: 'Sales Order SO-000001' });
  await order.getByLabel('Status').selectOption('Confirmed');
  await page.getByText('Sales order status updated').waitFor();
  // What somebody else has set meanwhile stays.
  shop.expectError(/status of 409/);
  const [{ id: orderId }] = (await owner.get('/sales-orders')).rows;
  // Sets the status behind the page, which still shows Confirmed. Choosing Cancelled then rests on
  // an outdated state, is answered with a 409, and the field goes to Pending, as the server has
  // it.
  await owner.put(`/sales-orders/${orderId}/status`, { status: 'Pending' });
  await order.getByLabel('Status').selectOption('Cancelled');
  await expect.poll(() => order.getByLabel('Status').inputValue()).toBe('Pending');
  await order.getByRole('button', { name: 'Issue Delivery Challan' }).click();
  // The dialog has the same title whether it starts from an order, from an invoice or from
  // nothing, so this one locator serves all three.
  const challan = page.getByRole('dialog', { name: 'Issue Delivery Challan' });
  await challan.getByLabel('Dispatched Qty').fill('4');
  await challan.getByRole('button', { name: 'Generate Delivery Challan' }).click();
  await page.getByRole('dialog', { name: 'Delivery Challan DC-000001' }).getByRole('button', { name: 'Close' }).click();

  await page.getByRole('tab', { name: 'Sales Invoices' }).click();
  await page.getByRole('button', { name: 'Generate Delivery Challan' }).click();
  // Nothing is typed here: the 3 units come from the invoice.
  await challan.getByRole('button', { name: 'Generate Delivery Challan' }).click();
  const forInvoice = page.getByRole('dialog', { name: 'Delivery Challan DC-000002' });
  await forInvoice.getByText('3 units').waitFor();
  await forInvoice.getByRole('button', { name: 'Close' }).click();

  await page.getByRole('tab', { name: 'Delivery Challans' }).click();
  await page.getByRole('button', { name: 'New Delivery Challan' }).click();
  await challan.getByLabel('Reason *').fill('Samples');
  await challan.getByRole('button', { name: 'Generate Delivery Challan' }).click();
  // A reason alone is not enough. The form stays open after the refusal, and the same one is
  // completed below.
  await challan.getByText('Add at least one product to dispatch').waitFor();
  await challan.getByLabel('Add product').selectOption(rice.id);
  await challan.getByLabel('Dispatched Qty').fill('2');
  const stored = () => page.evaluate(() => ZarlenCommandDrafts?.loadCommandState('trade:challans'));
  // The draft is stored some time after the typing, and a reload before that would lose the entry.
  // The quotes make sure that the value 2 is found and not a 2 inside some longer number.
  await expect.poll(async () => JSON.stringify(await stored())).toContain('"2"');
  await page.reload();
  await page.getByRole('tab', { name: 'Delivery Challans' }).click();
  await page.getByRole('button', { name: 'New Delivery Challan' }).click();
  expect(await challan.getByLabel('Dispatched Qty').inputValue()).toBe('2');
  await challan.getByRole('button', { name: 'Generate Delivery Challan' }).click();
  const samples = page.getByRole('dialog', { name: 'Delivery Challan DC-000003' });
  await samples.waitFor();
  await page.getByText('3 delivery challans').waitFor();
  // Only the sale and the samples took something from the shelf.
  const stock = async () => (await owner.get(`/products/${rice.id}`)).stock_qty_exact;
  // 50 at the start less 3 and 2. If the notes for the sales order and the invoice had counted as
  // well, another 4 and 3 would be gone and 38 left.
  expect(await stock()).toBe('45');

  await samples.getByRole('button', { name: 'Close' }).click();
  await page.locator('[data-record]', { hasText: 'DC-000003' }).getByRole('button', { name: 'Reverse' }).click();
  const reversal = page.getByRole('dialog', { name: 'Reason for reversing this delivery challan' });
  await reversal.getByRole('textbox').fill('They were not wanted');
  await reversal.getByRole('button', { name: 'Reverse', exact: true }).click();
  await page.getByText('Delivery challan reversed').waitFor();
  // The reversal puts the 2 samples back, 45 + 2. stock is a function, so this reads the server
  // again.
  expect(await stock()).toBe('47');
});

test('a line finds its goods by name or code, also those that were not read with the form', async ({ shop }) => {
  // more is spread last and so replaces the prices given here, as Saffron does with its 900.
  const add = (name: string, more = {}) =>
    shop.owner.post('/products', { name, selling_price: '100', purchase_price: '1', ...more });
  // Together with Rice and Salt from openDesk the shop has 43 goods when the form is opened.
  for (let at = 0; at < 41; at += 1) await add(`Biscuit ${at}`);
  const page = await openDesk(shop, 1);
  await page.getByRole('button', { name: 'New Customer PO' }).click();
  const form = page.getByRole('dialog', { name: 'Create Customer Purchase Order' });
  const line = form.getByRole('group', { name: 'Line 1' });
  const search = line.getByRole('searchbox');
  const save = form.getByRole('button', { name: 'Save Customer Purchase Order' });
  // Created after the press that opens the form, so the search has to find goods beyond those the
  // form began with.
  const late = await add('Saffron', { barcode: '8964000111', selling_price: '900' });
  await form.getByLabel('Customer *').selectOption({ label: 'Ali & Sons' });

  // As long as nothing fits, nothing is chosen.
  await search.fill('no such thing');
  await save.click();
  // The browser marks the list as invalid because it needs a value and has none, and this stops
  // the save.
  expect(await line.getByRole('combobox').evaluate((list) => list.matches(':invalid'))).toBe(true);
  await search.fill('8964000111');
  // A scanner ends so, and sends nothing by it.
  await search.press('Enter');
  await expect.poll(() => line.getByRole('combobox').inputValue()).toBe(late.id);
  expect(await line.getByLabel('Unit Price').inputValue()).toBe('900.00');
  await save.click();
  await page.getByText('Customer Purchase Order CPO-000002 saved!').waitFor();
  // The lengths must agree, and {} accepts the order from openDesk whatever it holds. So there are
  // two orders, and neither the stopped save nor the Enter of the scanner has made a third. 900.00
  // is one unit at 900, the quantity the form starts with.
  expect((await shop.owner.get('/customer-pos')).rows).toMatchObject([{ total: '900.00' }, {}]);
});

test('a half-entered customer order outlives session and page', async ({ shop }) => {
  const page = await openDesk(shop, 1);
  const form = page.getByRole('dialog', { name: 'Create Customer Purchase Order' });
  const quantity = form.getByRole('group', { name: 'Line 2' }).getByLabel('Ordered Qty');
  const open = () => page.getByRole('button', { name: 'New Customer PO' }).click();
  await open();
  await form.getByLabel('Customer *').selectOption({ label: 'Ali & Sons' });
  await form.getByRole('button', { name: '+ Add Item Line' }).click();
  await quantity.fill('12');
  const stored = () => page.evaluate(() => ZarlenCommandDrafts?.loadCommandState('customer-order-form'));
  await expect.poll(async () => JSON.stringify(await stored())).toContain('"12"');
  // Releasing the session takes the form away and the reload empties the page's memory, so what
  // returns afterwards must come from the stored draft.
  await page.evaluate(() => ZarlenTenantSession?.release());
  await form.waitFor({ state: 'detached' });
  await page.reload();
  await open();
  await page.getByText('You have not finished this entry: Create Customer Purchase Order').waitFor();
  expect(await quantity.inputValue()).toBe('12');
  await form.getByRole('button', { name: 'Save Customer Purchase Order' }).click();
  await page.getByText('Customer Purchase Order CPO-000002 saved!').waitFor();
  // A successful save has to remove the draft, or the finished order would be offered again as an
  // unfinished entry.
  expect(await stored()).toBeUndefined();
  const { rows } = await shop.owner.get('/customer-pos');
  // 12 on the second line and 1 on the first, which was left as the form sets it, make 13.
  expect(rows).toMatchObject([{ customer_name: 'Ali & Sons', total_ordered: '13' }, {}]);
});

test('an order begins with the tax of its goods, and leaves from the godown that is chosen', async ({ shop }) => {
  const { owner } = shop;
  await register(owner, { STD: '18' }, businessDay());
  const goods = { purchase_price: '60', selling_price: '200' };
  // Flour is put into the zero class while oil names no class and gets the registered 18, which
  // gives one line two different rates to begin with.
  const flour = await owner.post('/products', { name: 'Flour', tax_class: 'zero', ...goods });
  const godown = await owner.post('/locations', { name: 'Godown', code: 'G' });
  const oil = await owner.post('/products', { name: 'Oil', ...goods });
  const day = businessDay();
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mill' });
  // Oil is created without an opening quantity, so the 5 units it has come from this purchase and
  // lie in the godown.
  const items = [{ product_id: oil.id, qty: '5', unit_cost: '60' }];
  await owner.post('/purchases', { supplier_id, purchase_date: day, warehouse_id: godown.id, items });

  const page = await openDesk(shop, 1);
  await page.getByRole('button', { name: 'New Customer PO' }).click();
  const form = page.getByRole('dialog', { name: 'Create Customer Purchase Order' });
  const line = form.getByRole('group', { name: 'Line 1' });
  await form.getByLabel('Customer *').selectOption({ label: 'Ali & Sons' });
  await line.getByLabel('Product Item').selectOption(flour.id);
  expect(await line.getByLabel('Tax %').inputValue()).toBe('0');
  // Other goods on the same line must bring their own tax with them and not keep the 0 of flour.
  await line.getByLabel('Product Item').selectOption(oil.id);
  expect(await line.getByLabel('Tax %').inputValue()).toBe('18');
  await form.getByLabel('Dispatch Warehouse').selectOption('Godown');
  await form.getByRole('button', { name: 'Save Customer Purchase Order' }).click();

  const row = page.locator('[data-record]', { hasText: 'CPO-000002' });
  await row.getByRole('button', { name: 'Issue Partial Delivery Challan' }).click();
  const delivery = page.getByRole('dialog', { name: /^Issue Partial Delivery Challan/ });
  // The warehouse chosen in the order is already selected for its delivery, and nobody has to
  // choose it again.
  expect(await delivery.getByLabel('Dispatch Warehouse').inputValue()).toBe('Godown');
  await delivery.getByRole('button', { name: 'Confirm Partial Delivery' }).click();
  await page.getByRole('dialog', { name: 'Delivery Challan DC-000001' }).getByRole('button', { name: 'Close' }).click();
  await row.getByRole('button', { name: 'Generate Sales Invoice' }).click();
  const bill = page.getByRole('dialog', { name: /^Partial Sales Invoice/ });
  await bill.getByLabel('Payment Method').selectOption('Credit');
  await bill.getByRole('button', { name: 'Generate Sales Invoice' }).click();
  // One unit at 200 and 18 percent on it make 236.00, all of it due because a credit sale starts
  // with nothing received.
  await page.getByRole('dialog', { name: 'Invoice INV-000001' }).getByText('Due PKR 236.00', { exact: true }).waitFor();
  // 5 bought less 1 delivered; the invoice takes nothing more from the stock.
  expect((await owner.get(`/products/${oil.id}`)).stock_qty_exact).toBe('4');
});
