/*
 * Follows purchases and purchase orders through the pages while answers get lost, the connection
 * is gone, a session ends or the tax rate changes. `openPurchases` seeds one supplier, one product
 * and a tax rate, and leaves the page on the tab of purchase orders, where the tests start. Two of
 * them go on through `buyOffline` to the form that works on the device's own data. Except for the
 * test of half-entered orders, what the server holds is read at the end, so that a double posting
 * would be seen.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { businessDay, goOffline, type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/** A shop that buys rice from a mill, and its page for purchases. */
async function openPurchases({ owner, server, open }: Shop, role: 'owner' | 'manager', mode = 'exclusive') {
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01', mode });
  const { id: mill } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const goods = { sku: 'R-5', opening_qty: '10', purchase_price: '60', selling_price: '100' };
  const { id: rice } = await owner.post('/products', { name: 'Rice', ...goods });
  const page = await open({ signedIn: role === 'owner' });
  // The page was opened without a session for this role, so the manager has to sign in through the
  // form.
  if (role === 'manager') {
    const manager = await server.hire(owner, 'manager');
    await page.fill('#inEmail', manager.email);
    await page.fill('#inPass', manager.password);
    await page.press('#inPass', 'Enter');
  }
  // The two roles have different signs of being ready: a manager gets the chip, an owner the
  // unlocked shell.
  await page.locator(role === 'manager' ? '#meChip' : '#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/purchases';
  });
  // The opening stock counts as no purchase, so this list is empty at first.
  await page.getByText('Nothing bought yet').waitFor();
  await page.getByRole('tab', { name: 'Purchase Orders' }).click();
  await page.getByText('No purchase orders found').waitFor();
  return { page, mill, rice };
}

// The order is for 10 units at 65.50. Four arrive at 18% tax: 262.00 + 47.16 = 309.16. Six arrive
// at 10%: 393.00 + 39.30 = 432.30.
test('what is ordered comes in two deliveries, each posted once and taxed as on its day', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const { page, rice } = await openPurchases(shop, 'manager');

  // The returned list goes on filling while the test runs, and is compared once the retry is
  // through. The cut has to be set up before the order is sent.
  const orders = await cutFirstAnswer(page, '**/api/purchase-orders');
  await page.getByRole('button', { name: 'New Purchase Order' }).click();
  const form = page.getByRole('dialog', { name: 'New Purchase Order' });
  await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Ravi Mills' });
  await form.getByLabel('Tax code').selectOption('STD');
  // The rate comes with the code; nobody has typed it.
  expect(await form.getByLabel('Tax rate (%)').inputValue()).toBe('18');
  const add = form.getByLabel('Add product');
  await add.selectOption(rice);
  const line = form.getByRole('group', { name: 'Line 1' });
  // A key comes by other goods on its way. Chosen twice, it is one line.
  await add.press('ArrowDown');
  expect(await line.getByLabel('Order Qty').inputValue()).toBe('1');
  await add.press('Enter');
  expect(await line.getByLabel('Order Qty').inputValue()).toBe('2');
  await line.getByLabel('Order Qty').fill('10');
  await line.getByLabel('Unit Cost').fill('65.5');
  await form.getByRole('button', { name: 'Create Purchase Order' }).click();
  const again = form.getByRole('button', { name: 'Retry same purchase order' });
  await again.waitFor();
  // While the outcome is unknown the entries are locked, so the retry can't differ from the first
  // request.
  expect(await line.getByLabel('Unit Cost').isDisabled()).toBe(true);
  await again.click();
  const row = page.locator('[data-record]');
  await row.getByText('0 / 10 units · 0%').waitFor();
  // Identical requests collapse into one member of the set, so any difference between them would
  // make it larger.
  expect(new Set(orders).size).toBe(1);

  const receipts = await cutFirstAnswer(page, '**/api/purchase-orders/*/receive');
  await row.getByRole('button', { name: 'Receive' }).click();
  const receipt = page.getByRole('dialog', { name: 'Receive Purchase Order / Post Bill' });
  const now = receipt.getByLabel('Receiving Now');
  // Half a unit more than the 10 that are open.
  await now.fill('10.5');
  await receipt.getByText('That is more than is still to deliver').waitFor();
  await now.fill('4');
  await receipt.getByRole('button', { name: 'Confirm Receipt & Post Bill' }).click();
  // The receipt may already be posted, and the page can't tell. It therefore offers the same
  // request again instead of a new one.
  await receipt.getByRole('button', { name: 'Retry same receipt' }).waitFor();
  // Whoever comes back finds the very same receipt.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await row.getByRole('button', { name: 'Retry same receipt' }).click();
  // Restored from the kept receipt. A fresh form suggests all that is still open, as the 6 further
  // down shows.
  expect(await now.inputValue()).toBe('4');
  await receipt.getByRole('button', { name: 'Retry same receipt' }).click();
  await receipt.getByText('Purchase saved: BILL-000001 · PKR 309.16').waitFor();
  await receipt.getByRole('button', { name: 'Done' }).click();
  await row.getByText('Partial (4/10)').waitFor();
  // The lost request and its one repeat. Leaving the receipt and opening it again must not send
  // anything.
  expect(receipts.length).toBeLessThan(3);

  // The rate has changed by the time the rest comes.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '10', valid_from: businessDay() });
  await row.getByText('More', { exact: true }).click();
  await row.getByRole('button', { name: 'View Details' }).click();
  const order = page.getByRole('dialog', { name: 'Purchase Order PO-000001' });
  await order.getByText('Issued Delivery Notes (1)').waitFor();
  await order.getByRole('button', { name: 'View Delivery Note' }).click();
  const note = page.getByRole('dialog', { name: 'Goods received note GRN-000001' });
  await note.getByText('4 units').waitFor();
  await note.getByRole('button', { name: 'Close' }).click();
  const receive = () => order.getByRole('button', { name: 'Receive Goods / Partial Shipment' }).click();
  // Who thinks better of it is still at the order.
  for (const leave of [() => receipt.getByRole('button', { name: 'Cancel' }).click(), () => page.goBack()]) {
    await receive();
    await now.waitFor();
    await leave();
    // The next round opens the receipt anew, so the old one has to be gone first.
    await receipt.waitFor({ state: 'detached' });
  }
  await receive();
  // 10 ordered less the 4 that have come.
  expect(await now.inputValue()).toBe('6');
  // Whoever can't wait for the answer is asked about that until it is there.
  await page.route('**/api/purchase-orders/*/receive', async (route) => {
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Leave and keep recovery' }).waitFor();
    await route.fallback();
  });
  await receipt.getByRole('button', { name: 'Confirm Receipt & Post Bill' }).click();
  // The answer settles the open question by itself: nobody clicks it away, and Done can be pressed
  // right after.
  await receipt.getByText('BILL-000002 · PKR 432.30').waitFor();
  await receipt.getByRole('button', { name: 'Done' }).click();
  await order.waitFor({ state: 'detached' });
  await row.getByText('Fully Received').waitFor();
  expect(await row.getByRole('button', { name: /Receive|Cancel/ }).count()).toBe(0);
  // The opening 10 plus 4 plus 6. Had the retried receipt been posted twice, it would be 24.
  expect((await owner.get(`/products/${rice}`)).stock_qty_exact).toBe('20');

  await page.getByRole('tab', { name: 'Delivery Notes' }).click();
  await page.getByText('GRN-000002').waitFor();
});

// Takes a draft through its whole life: kept when the session ends, let go once the order is
// posted, and let go again when it is discarded on purpose. The last part shows that a receipt is
// kept in the same way under a name of its own.
test('a half-entered order outlives session and page, but neither its posting nor a cancel', async ({ shop }) => {
  const { page, rice } = await openPurchases(shop, 'manager');
  const form = page.getByRole('dialog', { name: 'New Purchase Order' });
  const cost = form.getByRole('group', { name: 'Line 1' }).getByLabel('Unit Cost');
  // Reads what the page has put aside for this form; undefined means that there is no draft.
  const stored = () => page.evaluate(() => globalThis.ZarlenCommandDrafts?.loadCommandState('purchase-order-form'));
  const open = () => page.getByRole('button', { name: 'New Purchase Order' }).click();
  const enter = async () => {
    await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Ravi Mills' });
    await form.getByLabel('Tax code').selectOption('STD');
    await form.getByLabel('Add product').selectOption(rice);
    await cost.fill('65.5');
    // Storing may trail behind typing. The draft has to hold the last value entered before the
    // session is ended, or the reload could find less than was filled in.
    await expect.poll(async () => JSON.stringify(await stored())).toContain('65.5');
  };
  await open();
  await enter();
  // A session that ends takes the dialog away before anybody is asked.
  await page.evaluate(() => ZarlenTenantSession?.release());
  await form.waitFor({ state: 'detached' });
  await page.reload();
  await open();
  expect(await cost.inputValue()).toBe('65.5');
  expect(await form.getByLabel('Supplier', { exact: true }).locator('option:checked').textContent()).toBe('Ravi Mills');
  // Nobody gives it up by a slip.
  await form.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: /^Discard/ }).waitFor({ timeout: 5000 });
  // Escape turns the question down, so the order is still there to be created in the next step.
  await page.keyboard.press('Escape');
  await form.getByRole('button', { name: 'Create Purchase Order' }).click();
  await page.locator('[data-record]').waitFor();
  // Posting has to clear the draft, or the next form would offer the same order once more.
  expect(await stored()).toBeUndefined();

  await open();
  // Without a first line there is no cost field, so the form has started empty.
  expect(await cost.count()).toBe(0);
  await enter();
  await form.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: /^Discard/ }).click();
  // Polled, because the draft may go a moment after the click.
  await expect.poll(stored).toBeUndefined();
  // That is the order posted above; the discarded one has left no record.
  expect(await page.locator('[data-record]').count()).toBe(1);

  // What somebody counts of a delivery is there again as well.
  const receipt = page.getByRole('dialog', { name: 'Receive Purchase Order / Post Bill' });
  // Names are otherwise matched by any part of them, and other buttons may contain this word.
  const receive = () => page.getByRole('button', { name: 'Receive', exact: true }).click();
  await receive();
  await receipt.getByLabel('Receiving Now').fill('0.25');
  const counted = () => page.evaluate(() => globalThis.ZarlenCommandDrafts?.loadCommandState('purchase-receipt-form'));
  // As with the order, the count must be stored before the session goes.
  await expect.poll(async () => JSON.stringify(await counted())).toContain('0.25');
  await page.evaluate(() => ZarlenTenantSession?.release());
  await receipt.waitFor({ state: 'detached' });
  await page.reload();
  await receive();
  expect(await receipt.getByLabel('Receiving Now').inputValue()).toBe('0.25');
  expect(await receipt.getByLabel('Receipt / Bill Date').inputValue()).toBe(businessDay());
});

test('a purchase that is written down without a connection is posted once it is back, and only once', async ({
  shop,
}) => {
  // The pattern matches any message that isn't empty, since a page without a connection can
  // complain in several ways.
  shop.expectError(/./);
  const { page, rice } = await openPurchases(shop, 'owner');
  const form = page.getByRole('dialog', { name: 'New Purchase' });
  // Whoever asks for a new purchase gets one, also the second time.
  for (const isFirst of [true, false]) {
    // If the function weren't published, the optional call would do nothing, and the wait for the
    // form would fail.
    await page.evaluate(() => ZarlenOpeningBooks?.go?.('quickpurchase'));
    await form.waitFor();
    // The second form stays open and is the one filled in below.
    if (!isFirst) continue;
    await form.getByRole('button', { name: 'Cancel' }).click();
    await page.evaluate(() => ZarlenOpeningBooks?.go?.('stock'));
  }
  await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Ravi Mills' });
  await form.getByLabel('Tax code').selectOption('STD');
  await form.getByLabel('Add product').selectOption(rice);
  // The line is cut between filling in and saving, so the choices were made with the server still
  // in reach.
  await goOffline(page);
  await form.getByRole('button', { name: 'Save Purchase' }).click();
  await form.getByText('kept only by this page').waitFor();
  await form.getByRole('button', { name: 'Close' }).click();
  const waits = page.locator('.page.on').getByText('Waiting to upload', { exact: true });
  await waits.waitFor();
  // Nothing is clicked from here on: the page has to notice the connection and upload by itself.
  await page.context().setOffline(false);
  await page.locator('.page.on').getByRole('region', { name: 'Purchases' }).getByText('BILL-000001').waitFor();
  const bought: Answer[] = await shop.owner.get('/purchases');
  // One unit at the product's own cost of 60, plus 18% tax. A second total in the list would mean
  // a second posting.
  expect(bought.map(({ total }) => total)).toEqual(['70.80']);
});

// Two orders meet here. The one for 3 units reaches the server, but its answer is lost and the
// reload takes its form away. The one for 4 is saved without a connection while the first is still
// unsettled. They must end up as two orders, neither merged nor doubled.
test('an order whose answer was lost is cleared up after a reload, and another is written down without a connection before', async ({
  shop,
}) => {
  shop.expectError(/./);
  const { page, rice } = await openPurchases(shop, 'owner');
  const form = page.getByRole('dialog', { name: 'New Purchase Order' });
  const open = () => page.getByRole('button', { name: 'New Purchase Order' }).click();
  const send = async (qty: string) => {
    await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Ravi Mills' });
    await form.getByLabel('Tax code').selectOption('STD');
    await form.getByLabel('Add product').selectOption(rice);
    await form.getByLabel('Order Qty').fill(qty);
    await form.getByRole('button', { name: 'Create Purchase Order' }).click();
  };
  // Sorted, so that the sequence in which the server lists them doesn't matter.
  const ordered = async () =>
    (await shop.owner.get('/purchase-orders')).rows.map(({ total_ordered }: Answer) => total_ordered).sort();
  await cutFirstAnswer(page, '**/api/purchase-orders');
  await open();
  await send('3');
  await form.getByRole('button', { name: 'Retry same purchase order' }).waitFor();
  // The retry button goes with the form. What outlives the reload is the record of the unanswered
  // request, which the page then counts as pending.
  await page.reload();
  const pending = page.getByRole('button', { name: 'Pending (1)' });
  await pending.waitFor();

  await open();
  await form.waitFor();
  await goOffline(page);
  await send('4');
  // The first order is still unsettled, so the page asks whether this is the same one again,
  // although the quantity differs.
  await page.getByRole('button', { name: 'It’s another one, save it' }).click();
  await form.getByText('kept only by this page').waitFor();
  await page.context().setOffline(false);
  // The 3 shows that the server had saved the first order, even though no answer came back.
  await expect.poll(ordered).toEqual(['3', '4']);
  await form.waitFor({ state: 'detached' });

  // The name holds the count, so this also requires that the uploaded order isn't pending any
  // more.
  await pending.click();
  await page.getByRole('button', { name: 'Ask the server' }).click();
  // Asking looks up the earlier result; the order itself isn't sent again, which the unchanged
  // list below confirms.
  await page.getByRole('button', { name: 'See the outcome' }).click();
  await page.getByText('Confirmed existing result; no new posting.').waitFor();
  expect(await ordered()).toEqual(['3', '4']);
});

/** Opens the form of the device's own book, once the line is cut. */
async function buyOffline(page: Page): Promise<void> {
  // The device's own database needs the product before the line is cut, as nothing can be fetched
  // afterwards. Until that database exists the optional chain gives undefined, the comparison is
  // false and the poll goes on.
  const item = () =>
    page.evaluate(() => globalThis.__ZARLEN_V6_LOCAL__?.raw().get('SELECT 1 FROM products') !== undefined);
  await expect.poll(item).toBe(true);
  await goOffline(page);
  // This way leads to a different form under the same title, New Purchase, with fields of its own:
  // Product in place of Add product, for one.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
  await page.locator('[data-daily="kind"][data-value="suppliers"]').click();
  await page.getByRole('button', { name: 'Purchase', exact: true }).click();
}

// Both purchases are alike, 1 × 60 plus 18% = 70.80, so the page can't tell a repeat from a real
// second purchase and has to ask.
test('a purchase without an answer is not bought a second time in the form that works without a connection', async ({
  shop,
}) => {
  shop.expectError(/./);
  const { page, rice } = await openPurchases(shop, 'owner');
  const form = page.getByRole('dialog', { name: 'New Purchase' });
  await cutFirstAnswer(page, '**/api/purchases');
  // Without `exact` the name would also match the button for a new purchase order.
  await page.getByRole('button', { name: 'New Purchase', exact: true }).click();
  await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Ravi Mills' });
  await form.getByLabel('Tax code').selectOption('STD');
  await form.getByLabel('Add product').selectOption(rice);
  await form.getByRole('button', { name: 'Save Purchase' }).click();
  await form.getByRole('button', { name: /^Retry/ }).waitFor();
  await page.reload();
  await page.getByRole('button', { name: 'Pending (1)' }).waitFor();
  // The same goods, quantity, cost and rate follow as in the purchase that got no answer, now in
  // the other form.
  await buyOffline(page);
  await form.getByLabel('Product', { exact: true }).selectOption({ index: 1 });
  await form.getByLabel('Qty').fill('1');
  await form.getByLabel('Unit Cost').fill('60');
  await form.getByLabel('Tax rate (%)').fill('18');
  const another = page.getByRole('button', { name: 'It’s another one, save it' });
  await form.getByRole('button', { name: 'Save' }).click();
  await another.waitFor();
  // Leaves the question without a yes, so nothing is saved and a message gives the reason.
  await page.keyboard.press('Escape');
  await page.getByText('An earlier entry like this may be saved on the server.').first().waitFor();
  // What was entered stays, for whoever has bought the same twice.
  expect(await form.getByLabel('Qty').inputValue()).toBe('1');
  // Saving raises the question anew, because it wasn't answered the first time. This time it is
  // confirmed.
  await form.getByRole('button', { name: 'Save' }).click();
  await another.click();
  // `hidden` also holds for a form that stays in the document, where `detached` would go on
  // waiting.
  await form.waitFor({ state: 'hidden' });
  await page.context().setOffline(false);
  const bought = async () => (await shop.owner.get('/purchases')).map(({ total }: Answer) => total);
  // Two equal totals are right here: one from the request whose answer was lost, one from the
  // purchase confirmed as another. The longer limit leaves time for the upload to start by itself.
  await expect.poll(bought, { timeout: 20_000 }).toEqual(['70.80', '70.80']);
});

// The purchase is written down at 18%, and the rate falls to 10% before it is uploaded, so the
// server refuses it. Corrected, it comes to 3 × 60 = 180.00 plus 18.00 tax = 198.00.
test('what the server refuses of a purchase that was written down offline is corrected in its form', async ({
  shop,
}) => {
  shop.expectError(/./);
  const { page, rice } = await openPurchases(shop, 'owner');
  await page.getByRole('button', { name: 'New Purchase', exact: true }).click();
  const form = page.getByRole('dialog', { name: 'New Purchase' });
  await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Ravi Mills' });
  await form.getByLabel('Tax code').selectOption('STD');
  await form.getByLabel('Add product').selectOption(rice);
  await form.getByLabel('Qty').fill('3');
  await goOffline(page);
  await form.getByRole('button', { name: 'Save Purchase' }).click();
  await form.getByText('kept only by this page').waitFor();
  // The owner's requests don't go through the page, so they arrive while it is offline. The rate
  // must change before the connection returns, or the purchase would be accepted as it was
  // entered.
  await shop.owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '10', valid_from: businessDay() });
  await page.context().setOffline(false);
  // Nothing says any longer that it waits.
  await form.waitFor({ state: 'detached' });
  const correct = page.locator('.page.on').getByRole('button', { name: 'Correct', exact: true });
  // Whoever looks and leaves has lost nothing.
  await correct.click();
  await form.getByRole('button', { name: 'Cancel' }).click();
  // This drops what was done in the form, not the refused purchase: the next click on Correct
  // finds it with its quantity of 3.
  await page.locator('dialog').getByRole('button', { name: 'Discard', exact: true }).click();
  await form.waitFor({ state: 'detached' });
  await correct.click();
  expect(await form.getByLabel('Qty').inputValue()).toBe('3');
  await form.getByLabel('Tax rate (%)').fill('10');
  await form.getByRole('button', { name: 'Save Purchase' }).click();
  // Once the corrected purchase is accepted there is nothing left to correct, and the button goes.
  await correct.waitFor({ state: 'detached' });
  const totals = async () => (await shop.owner.get('/purchases')).map(({ total }: Answer) => total);
  await expect.poll(totals).toEqual(['198.00']);
});

test('goods that an owner buys without a connection are in stock at once, and reach the server once', async ({
  shop,
}) => {
  // The shop's own prices hold their tax, and those of its suppliers don't.
  await shop.owner.post('/tax/rates', { tax_code: 'STDP', rate_percent: '18', valid_from: '2026-01-01' });
  const { page, rice } = await openPurchases(shop, 'owner', 'inclusive');
  await buyOffline(page);
  const form = page.getByRole('dialog', { name: 'New Purchase' });
  const supplier = form.getByLabel('Supplier', { exact: true });
  // The form comes with a supplier already chosen, so none is picked here.
  await expect.poll(() => supplier.locator('option:checked').textContent()).toBe('Ravi Mills');
  await form.getByLabel('Product', { exact: true }).selectOption({ index: 1 });
  await form.getByLabel('Qty').fill('5');
  await form.getByLabel('Unit Cost').fill('60');
  // The server would refuse it, when the goods have long been sold.
  await form.getByLabel('Tax rate (%)').fill('17');
  await form.getByRole('button', { name: 'Save' }).click();
  // The page itself turns the rate down without a connection, which means that the rule for the
  // day is known on the device.
  await page.getByText('The tax rule in force on that day says 18%.').first().waitFor();
  await form.getByLabel('Tax rate (%)').fill('18');
  await form.getByRole('button', { name: 'Save' }).click();
  await form.waitFor({ state: 'hidden' });
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('stock'));
  // The opening 10 and these 5, counted on the device while the server knows nothing of them yet.
  await page.locator('#p-stock').getByText('15', { exact: true }).waitFor();
  await page.context().setOffline(false);
  const bought = async () => (await shop.owner.get('/purchases')).map(({ total }: Answer) => total);
  // 5 × 60 = 300.00 plus 54.00 tax. Had the cost been taken to include its tax, the total would
  // have stayed at 300.00.
  await expect.poll(bought, { timeout: 20_000 }).toEqual(['354.00']);
  // Still 15: the upload must not add the same 5 units a second time.
  expect((await shop.owner.get(`/products/${rice}`)).stock_qty_exact).toBe('15');
});

test('a reviewed instruction buys with its payment, and another receives what was ordered', async ({ shop }) => {
  // What a form changes of an instruction is reviewed anew.
  shop.expectError(/status of 409/);
  const { owner } = shop;
  const { page, mill, rice } = await openPurchases(shop, 'owner');
  // The first source of money will do; its id and method go into the payment below.
  const [cash] = await owner.get('/payment-sources');
  // Registers an instruction for review, puts its terms in the page's store under the id of that
  // review, and opens the address that carries the same id. The store is written before the
  // address changes, so that the terms are there when the page looks for them. `terms` is spread
  // last and would win over the defaults before it.
  const instruct = async (operation: string, path: string, terms: object) => {
    const { id } = await owner.post('/ai-entry/commands/reviews', { operation, method: 'POST', path, body: {} });
    const draft = { command_review_id: id, currency: 'PKR', date: businessDay(), ...terms };
    await page.evaluate(
      async ([given, name]) => {
        const handoff = { operation: name, draft: given, route: '/purchases' };
        await ZarlenCommandDrafts?.saveCommandState(`handoff:${given.command_review_id}`, handoff);
        location.hash = `#/purchases?command=${given.command_review_id}`;
      },
      [draft, operation] as const,
    );
  };
  // 2 × 50 plus 18% makes 118.00, and with 18 paid at once 100.00 stays owed.
  await instruct('purchase.create', '/purchases', {
    party_id: mill,
    lines: [{ product_id: rice, quantity: '2', unit_price: '50' }],
    initial_payment: {
      amount: '18',
      settlement_mode: 'partial',
      cash_account_id: cash.id,
      payment_method: cash.method,
    },
  });
  const form = page.getByRole('dialog', { name: 'New Purchase' });
  // The terms name no tax code. Choosing one in the form changes the instruction, which is what
  // leads to the new review.
  await form.getByLabel('Tax code').selectOption('STD');
  await form.getByRole('button', { name: 'Save Purchase' }).click();
  await page.getByRole('button', { name: 'Save purchase and payment' }).click();
  await form.getByText('BILL-000001 · PKR 118.00').waitFor();
  await form.getByText('Payment saved, still owed PKR 100.00').waitFor();
  expect(await form.locator('[data-total]').textContent()).toBe('PKR 118.00');
  await form.getByRole('button', { name: 'Done' }).click();
  // The pattern wants the number of the bill and the open amount in the same row.
  await page
    .locator('.page.on')
    .getByRole('row', { name: /BILL-000001 .* 100\.00/ })
    .waitFor();
  // The server's own view of it: a single purchase with the payment already taken off.
  expect(await owner.get('/purchases')).toMatchObject([{ paid: '18.00', outstanding: '100.00' }]);

  const items = [{ product_id: rice, qty: '5', unit_price: '50' }];
  const order = await owner.post('/purchase-orders', { supplier_id: mill, tax_code: 'STD', items });
  // The terms ask for 3 of the 5 units ordered, which makes 150.00 plus 27.00 tax = 177.00.
  await instruct('purchase.receive', `/purchase-orders/${order.id}/receive`, {
    order_id: order.id,
    source_reference: order.order_no,
    items: [{ product_id: rice, qty: '3' }],
  });
  const receipt = page.getByRole('dialog', { name: 'Receive Purchase Order / Post Bill' });
  // Taken from the instruction; a receipt opened by hand would suggest all 5.
  expect(await receipt.getByLabel('Receiving Now').inputValue()).toBe('3');
  await receipt.getByRole('button', { name: 'Confirm Receipt & Post Bill' }).click();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await receipt.getByText('BILL-000002 · PKR 177.00').waitFor();
  await receipt.getByRole('button', { name: 'Done' }).click();
  await page.locator('.page.on').getByText('Partial (3/5)').waitFor();
});
