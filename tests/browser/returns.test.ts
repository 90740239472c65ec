/*
 * Checks goods returns and credit notes through the page where they are entered, and compares the
 * outcome with the server's own records. Most tests start from the same small shop: 20 packets of
 * tea, 3 of them sold, so 17 in stock. Answers are cut off, sessions released and requests held
 * back on purpose, to see that nothing is posted twice and that nothing entered is lost. Such a
 * disturbance is set up before the click it is meant for.
 */
import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/** A shop that has sold three packets of tea to a customer. */
async function openShop({ owner }: Shop) {
  const place = { country_code: 'PK', subdivision: '', effective_from: '2026-01-01', reason: 'Small', revision: 0 };
  await owner.post('/tax/location', { ...place, registration_status: 'not_registered' });
  const terms = { selling_price: '120', purchase_price: '50', opening_qty: '20' };
  const { id: tea } = await owner.post('/products', { name: 'Tea', sku: 'TEA', ...terms });
  const items = ['1', '2'].map((qty) => ({ product_id: tea, qty, unit_price: '120' }));
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const sale = await owner.post('/sales', { items, customer_id });
  return { tea, sale };
}

/**
 * Without credentials the owner signs in; the default can read shop because it is the parameter
 * before it.
 */
async function openReturns(shop: Shop, { email, password } = shop.owner): Promise<Page> {
  const page = await shop.open({ signedIn: false });
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
  // The hash is changed once the card is hidden, so that the move to the returns page happens with
  // the sign-in completed. Changing the hash does not load the page again.
  await page.locator('#authCard').waitFor({ state: 'hidden' });
  await page.evaluate(() => {
    location.hash = '#/returns';
  });
  await page.getByRole('heading', { name: 'Returns & Credit Notes' }).waitFor();
  return page;
}

/** Takes one of what the document brought back. */
async function enterReturn(page: Page, number: string) {
  // Ends with the click and does not wait for an outcome, because callers expect different ones: a
  // lost answer in one test, a request for approval in another. The form it hands back is a
  // locator, not a fixed element, so it also finds the same dialog when that is closed and opened
  // again.
  await page.getByRole('button', { name: 'Process Return' }).click();
  const form = page.getByRole('dialog', { name: 'Process Return' });
  await form.getByLabel('Find document').fill(number);
  // The field is filled as soon as it appears, which gives the search for the document time to
  // finish.
  await form.getByLabel('Return quantity').fill('1');
  await form.getByLabel('Reason').selectOption('Expired');
  // Goods that cannot be sold again do not go back into stock, so a return entered here leaves the
  // tea at 17.
  await form.getByLabel('Can it be sold again?').selectOption('no');
  await form.getByRole('button', { name: 'Complete Return' }).click();
  return form;
}

/**
 * The quantity is compared as the text the server gives, hence '17' and not the number.
 */
const stock = async ({ owner }: Shop, product: string) => (await owner.get(`/products/${product}`)).stock_qty_exact;

test('a return whose answer was lost is sent again as it was, and can be reversed once', async ({ shop }) => {
  shop.expectError(/status of 401|ERR_FAILED/);
  const { tea, sale } = await openShop(shop);
  const page = await openReturns(shop);
  // Set up before the form is sent. The return may then be booked although the page never hears of
  // it.
  await cutFirstAnswer(page, '**/api/returns');
  const form = await enterReturn(page, sale.invoice_no);
  const retry = form.getByRole('button', { name: 'Retry same return' });
  await retry.waitFor();
  // Leaving a form whose outcome is unknown brings up a question first; the choice made here keeps
  // what is needed to send it again.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await form.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: 'Process Return' }).click();
  // The reopened form holds the details already sent, and the reason is locked: a retry has to be
  // the same return, not an edited one.
  expect(await form.getByLabel('Return quantity').inputValue()).toBe('1');
  expect(await form.getByLabel('Reason').isDisabled()).toBe(true);
  await retry.click();
  const view = page.getByRole('dialog', { name: 'Goods return' });
  await view.getByText('SRN-000001').waitFor();
  await view.getByRole('button', { name: 'Close' }).click();
  // One return in total shows that the retry did not book a second one.
  expect([(await shop.owner.get('/returns')).total, await stock(shop, tea)]).toEqual([1, '17']);

  const reverse = page.getByRole('button', { name: 'Reverse' });
  await reverse.click();
  const reason = page.getByRole('dialog', { name: 'Reason for reversing this return' });
  await reason.getByLabel('Written reason').fill('Wrong sale');
  await cutFirstAnswer(page, '**/api/returns/*/reverse');
  await reason.getByRole('button', { name: 'Reverse', exact: true }).click();
  await reason.getByRole('button', { name: 'Retry same correction' }).click();
  await page.getByText('Return reversed').waitFor();
  // Once the return is reversed the button is gone from the page, so it cannot be reversed again.
  await reverse.waitFor({ state: 'detached' });
  // The packet never went back into stock, so reversing the return has nothing to take out: 17
  // before and after.
  expect(await stock(shop, tea)).toBe('17');
});

test('a half-entered return outlives session and page, of a customer as to a supplier', async ({ shop }) => {
  shop.expectError(/status of 401/);
  const { owner } = shop;
  const { tea, sale } = await openShop(shop);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Tea Traders' });
  const items = [{ product_id: tea, qty: '9', unit_price: '50' }];
  // Nine packets come in, which lifts the stock from 17 to 26 before the first return.
  const bill = await owner.post('/purchases', { supplier_id, payment_method: 'Credit', items });
  const page = await openReturns(shop);
  const open = () => page.getByRole('button', { name: 'Process Return' }).click();
  const form = page.getByRole('dialog', { name: 'Process Return' });
  // Reads the draft from the page's own store. It gives undefined when there is none, which is
  // what the end of each round expects.
  const stored = () => page.evaluate(() => ZarlenCommandDrafts?.loadCommandState('trade:goods-return'));
  // The rounds share one stock, so their order counts: 26 and 2 back from the customer make 28,
  // then 2 sent to the supplier leave 26.
  for (const [kind, number, left] of [
    ['Customer return', sale.invoice_no, '28'],
    ['Supplier return', bill.bill_no, '26'],
  ] as const) {
    await open();
    await form.getByLabel(kind).check();
    await form.getByLabel('Find document').fill(number);
    await form.getByLabel('Return quantity').fill('2');
    await form.getByLabel('Reason').selectOption('Wrong item sent');
    // The reason is the last thing entered. Waiting until it is in the draft keeps the session
    // from being released before the entry is stored.
    await expect.poll(async () => JSON.stringify(await stored())).toContain('Wrong item sent');
    await page.evaluate(() => ZarlenTenantSession?.release());
    await form.waitFor({ state: 'detached' });
    // Loading the page again drops whatever it held in memory, so what comes back afterwards must
    // have been kept elsewhere.
    await page.reload();
    await open();
    await page.getByText('You have not finished this entry: Process Return').waitFor();
    expect(await form.getByLabel('Return quantity').inputValue()).toBe('2');
    await form.getByRole('button', { name: 'Complete Return' }).click();
    const view = page.getByRole('dialog', { name: 'Goods return' });
    await view.getByRole('button', { name: 'Close' }).click();
    // A completed return leaves no draft behind; otherwise the next round would open with the
    // entry of this one.
    expect([await stored(), await stock(shop, tea)]).toEqual([undefined, left]);
  }
});

test('a bill is found before the names of the suppliers have come, and then no customer stands among them', async ({
  shop,
}) => {
  shop.expectError(/status of 401/);
  const { owner } = shop;
  const { tea: product_id } = await openShop(shop);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Tea Traders' });
  const { bill_no } = await owner.post('/purchases', {
    supplier_id,
    items: [{ product_id, qty: '9', unit_price: '50' }],
  });
  const page = await openReturns(shop);
  const asked: Route[] = [];
  // The routes are collected and not answered, so requests for suppliers hang until the test lets
  // them go. This begins before the form is opened, since that may be what asks for them.
  await page.route(/\/api\/suppliers/, (route) => void asked.push(route));
  await page.getByRole('button', { name: 'Process Return' }).click();
  const form = page.getByRole('dialog', { name: 'Process Return' });
  await form.getByLabel('Supplier return').check();
  await form.getByLabel('Find document').fill(bill_no);
  // The bill's goods must appear while the suppliers' names are still held back.
  await form.getByLabel('Return quantity').waitFor();
  for (const route of asked) await route.continue();
  const options = form.getByLabel('Party').locator('option');
  // The names arrive some time after the requests are let go, hence the polling. Ayesha, a
  // customer of this shop, must not be in the list.
  await expect.poll(() => options.allInnerTexts()).toEqual(['Walk-in / none', 'Tea Traders']);
  // The supplier of the bill is chosen, although the name came later than the bill.
  expect(await form.getByLabel('Party').inputValue()).toBe(supplier_id);
});

test('goods are found without their bill, also those of an archived customer, and the next search finds those of another', async ({
  shop,
}) => {
  shop.expectError(/status of 401/);
  const { owner } = shop;
  await openShop(shop);
  const soap = { name: 'Soap', barcode: '8901234567890', purchase_price: '30', opening_qty: '5' };
  const { id: product_id } = await owner.post('/products', soap);
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const items = [{ product_id, qty: '1', unit_price: '50' }];
  await owner.post('/sales', { items, customer_id });
  // The receipt matches the one soap sold at 50, and is posted before the customer is deleted.
  await owner.post('/payments', { party_id: customer_id, direction: 'receipt', method: 'cash', amount: '50' });
  await owner.delete(`/customers/${customer_id}`);
  const page = await openReturns(shop);
  await page.getByRole('button', { name: 'Process Return' }).click();
  const form = page.getByRole('dialog', { name: 'Process Return' });
  const party = form.getByLabel('Party').locator('option:checked');
  // The first search goes by barcode, the second by name in small letters. The second must also
  // replace Bilal by Ayesha, not keep the party of the search before.
  for (const [search, customer, goods] of [
    ['8901234567890', 'Bilal', 'Soap'],
    ['tea', 'Ayesha', 'Tea'],
  ] as const) {
    await form.getByLabel('Find document').fill(search);
    // The party is read once without waiting, so the goods have to be there first.
    await form.locator('[data-goods]').getByText(goods).waitFor();
    expect(await party.textContent()).toBe(customer);
  }
});

test("a cashier's return is before the owner at once, and the cashier hears where they stand what became of it", async ({
  shop,
}) => {
  shop.expectError(/status of 401|ERR_FAILED/);
  const { tea, sale } = await openShop(shop);
  // The owner's page is open before anything is asked, and is neither reloaded nor refreshed
  // below. What shows up there has arrived by itself, and the same goes for the cashier's page.
  const owner = await openReturns(shop);
  const cashier = await openReturns(shop, await shop.server.hire(shop.owner, 'cashier'));
  // The form is closed again each time, so that the next request can start from the button on the
  // page.
  const ask = async () => {
    const form = await enterReturn(cashier, sale.invoice_no);
    await form.getByText('Sent for approval.').waitFor();
    await form.getByRole('button', { name: 'Close' }).click();
  };
  const waiting = owner.locator('[data-approvals] [data-record]');
  const own = cashier.locator('[data-own-requests]');
  await ask();
  await waiting.getByText('Tea × 1').waitFor();
  // It was the wrong one.
  await own.getByRole('button', { name: 'Take back' }).click();
  await cashier.getByRole('dialog').getByRole('button', { name: 'Take it back' }).click();
  // Waiting for the list to empty matters: the request taken back could otherwise be mistaken for
  // the next one.
  await owner.locator('[data-approvals]').waitFor({ state: 'hidden' });

  await ask();
  await waiting.waitFor();
  expect(await waiting.textContent()).toContain(`Customer return · ${sale.invoice_no}`);
  expect(await waiting.textContent()).toContain('PKR 120.00 · Ayesha');
  expect(await waiting.textContent()).toContain('Can it be sold again? No, it goes out as a loss');
  // A request alone moves no stock.
  expect(await stock(shop, tea)).toBe('17');
  // The approval's answer is lost, yet the number of the return must appear without another press
  // by the owner.
  await cutFirstAnswer(owner, '**/approve');
  await waiting.getByRole('button', { name: 'Approve' }).click();
  await owner.getByRole('dialog').getByRole('button', { name: 'Approve' }).click();
  await owner.getByText('SRN-000001').waitFor();
  await cashier.getByText(`Your request was approved and posted: ${sale.invoice_no}`).waitFor();

  await ask();
  await waiting.getByRole('button', { name: 'Reject' }).click();
  await owner.getByLabel('Reason (the requester sees it)').fill('Only one came back');
  await owner.getByRole('dialog').getByRole('button', { name: 'Reject' }).click();
  await owner.locator('[data-approvals]').waitFor({ state: 'hidden' });
  await own.getByText('Only one came back').waitFor();
  // Three requests were made: one taken back, one approved, one rejected. That leaves a single
  // return.
  expect([(await shop.owner.get('/returns')).total, await stock(shop, tea)]).toEqual([1, '17']);
});

test('a void whose answer was lost is not sent a second time', async ({ shop }) => {
  shop.expectError(/status of 401|ERR_FAILED/);
  const { id: party_id } = await shop.owner.post('/customers', { name: 'Ayesha' });
  const { id } = await shop.owner.post('/credit-notes', { party_id, amount: '150' });
  const page = await openReturns(shop);
  let sent = 0;
  // Counts from before the first click. The event is raised when the page sends a request, so one
  // whose answer is cut off counts as well.
  page.on('request', (request) => {
    if (request.method() === 'PATCH') sent += 1;
  });
  await page.getByRole('button', { name: 'Void' }).click();
  const dialog = page.getByRole('dialog', { name: 'Void this credit note?' });
  await dialog.getByLabel('Written reason').fill('Agreed with her');
  await cutFirstAnswer(page, '**/api/credit-notes/*/void', 'PATCH');
  await dialog.getByRole('button', { name: 'Reverse', exact: true }).click();
  await dialog.getByRole('button', { name: 'Retry same correction' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await dialog.waitFor({ state: 'detached' });
  // Here the person does not retry but starts anew. The page finds the note already voided and
  // says so, without sending another PATCH.
  await page.getByRole('button', { name: 'Void' }).click();
  await page.getByText('Credit note is already voided. Nothing more was changed.').waitFor();
  await page.getByText('No open credit').waitFor();
  expect(sent).toBe(1);
  // What was kept for recovery on leaving is cleared once the outcome is known.
  expect(await page.evaluate(() => ZarlenSubmissionRecovery?.pendingSubmissions())).toEqual([]);
  // The whole 150 is released, as none of it had been used.
  expect(await shop.owner.get(`/credit-notes/${id}`)).toMatchObject({ status: 'void', released: '150.00' });
});

test('a customer gets a credit without a return, and it pays what they owe', async ({ shop }) => {
  const { owner } = shop;
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: product_id } = await owner.post('/products', { name: 'Fan', opening_qty: '1', purchase_price: '300' });
  const sale = await owner.post('/sales', {
    customer_id,
    payment_method: 'Credit',
    items: [{ product_id, qty: '1', unit_price: '500' }],
  });
  const page = await openReturns(shop);
  await page.getByRole('button', { name: 'New credit note' }).click();
  const form = page.getByRole('dialog', { name: 'New credit note' });
  await form.getByLabel('Customer *').selectOption({ label: 'Ayesha' });
  await form.getByLabel('Amount (PKR)').fill('120.50');
  await form.getByLabel('Reason').fill('It still rattles');
  await form.getByRole('button', { name: 'Save credit note' }).click();
  await page.getByText('Credit note CN-000001 saved').waitFor();

  await page.getByRole('button', { name: 'Use credit' }).click();
  const use = page.getByRole('dialog', { name: 'Use credit CN-000001' });
  await use.getByLabel('Sale or invoice').selectOption(sale.id);
  // 121 is less than the 500 due but more than the 120.50 of the credit, so the lower of the two
  // limits refuses it.
  await use.getByLabel('Amount (PKR)').fill('121');
  await use.getByRole('button', { name: 'Use credit' }).click();
  await use.getByText('Enter no more than is left of the credit, and than is due.').waitFor();
  await use.getByLabel('Amount (PKR)').fill('120.50');
  await use.getByRole('button', { name: 'Use credit' }).click();
  await page.getByText('Credit CN-000001 used').waitFor();
  // 500 less 120.50 leaves 379.50 to pay.
  expect(await owner.get(`/sales/${sale.id}`)).toMatchObject({ paid: '120.50', balance: '379.50' });
});
