/*
 * Tests the invoice form in a browser and compares what it shows with what the server's books
 * hold. openForm stocks a shop through the API and opens the form; tap, total and save work it,
 * and loseAnswer, silenceOnce and giveUpAfterReload bring about the doubtful case in which a sale
 * is saved but the page doesn't know. Most tests end by reading the sales back, since a bill must
 * become exactly one sale through retries, reloads and lost connections. Drafts are stored
 * asynchronously, so a test has to see one stored before it reloads.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { register, reviewAll } from '../server/register.ts';
import { businessDay, goOffline, openByMenu, type Shop, test, type View } from './harness.ts';
import { answerAfter } from './late-storage.ts';

/** The invoice form of a registered shop that sells rice at 18 %, zero-rated bread, and brings both home. */
async function openForm(shop: Shop, view?: View, show = showForm): Promise<Page> {
  const { owner, expectError } = shop;
  // Console errors that the tests provoke themselves, such as the stubbed 404 and the aborted
  // requests, are announced here for all of them.
  expectError(/status of (401|404|409|422)|ERR_FAILED|ERR_CONNECTION/);
  await register(owner, { STD: '18', ZERO: '0' });
  // Services are a module of their own, switched on before the first service is posted.
  await owner.post('/modules/enable', { modules: ['services'] });
  // The stock of 20 matters later: it makes a quantity of 200 too many, and leaves 18 after a sale
  // of two.
  const goods = { opening_qty: '20', purchase_price: '50' };
  await owner.post('/products', { name: 'Rice', sku: 'RICE', selling_price: '100', ...goods });
  await owner.post('/products', { name: 'Bread', sku: 'BREAD', tax_class: 'zero', selling_price: '80', ...goods });
  await owner.post('/services', { name: 'Home delivery', price: '50' });
  await owner.post('/customers', { name: 'Haji Karim', phone: '0300 1234567' });
  // The page is handed to show, so a test can reach the form in its own way, with late storage or
  // as another user, and still get the same shop.
  return show(await shop.open(view));
}

async function showForm(page: Page): Promise<Page> {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/sales/new';
  });
  // Goods and services are waited for separately, because a tap on either is only possible once
  // its tiles are there.
  await page.locator('.new-sale [data-service]').first().waitFor();
  await page.locator('.new-sale [data-product]').first().waitFor();
  return page;
}

/** On a device whose storage answers only after the form has opened. */
async function showBeforeStorage(page: Page): Promise<Page> {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // The delay has to be in place before showForm navigates, or the form could read its storage too
  // early for the test.
  await answerAfter(page, '.new-sale [data-product]');
  return showForm(page);
}

const tap = (page: Page, name: string) => page.locator('.new-sale .prod', { hasText: name }).click();
const total = (page: Page) => page.locator('#tTotal');
const save = (page: Page) => page.locator('#saveSale');

/** The server saves the sale, and its answer is lost. */
async function loseAnswer(page: Page): Promise<void> {
  // route.fetch carries the request to the server and waits for its answer, so the sale is in the
  // books before abort makes the page see a failure.
  await page.route('**/api/sales', async (route) => {
    await route.fetch();
    await route.abort();
  });
  await save(page).click();
  // Only when the form offers the retry has it noticed the failure. The route is removed after
  // that, so that the retry can get through.
  await page.getByRole('button', { name: 'Retry same sale' }).waitFor();
  await page.unroute('**/api/sales');
}

test('goods and services, a discount and a part payment become one invoice, as it was shown', async ({ shop }) => {
  const page = await openForm(shop);
  // Goods that couldn't be read are there again as soon as they can.
  await page.route('**/api/products?*', (route) => route.fulfill({ status: 404, json: { error: 'Not there' } }));
  await page.locator('#refreshSaleReferences').click();
  await page.getByText('Products unavailable').waitFor();
  await page.unroute('**/api/products?*');
  await page.locator('#refreshSaleReferences').click();
  await tap(page, 'Rice');
  await tap(page, 'Rice');
  await tap(page, 'Bread');
  // What is looked for among the goods may be a service.
  await page.fill('#prodSearch', 'delivery');
  await page.press('#prodSearch', 'Enter');
  await page.locator('.new-sale .cart-row', { hasText: 'Home delivery' }).waitFor();
  await page.locator('.new-sale .rate-in').first().fill('95.50');
  // The lines come to 321.00 and the discount brings them to 300.00. Rice bears 12.50 of it and
  // delivery 3.27, so the tax is 18 % of 178.50 and of 46.73, which is 32.13 + 8.41 = 40.54 on
  // top.
  await page.fill('#saleDiscount', '21');
  // 191.00, 80.00 and 50.00, less 21.00 shared by amount; 18 % on rice and delivery.
  await expect.poll(() => total(page).innerText()).toBe('PKR 340.54');

  // Nobody knows who owes the rest.
  await page.fill('#saleReceived', '100');
  // Refused at first, as 240.54 would stay open without a debtor. The same form goes through once
  // the customer is chosen.
  await save(page).click();
  await page.locator('#saleTotalsProblem').getByText('select the customer for the unpaid balance').waitFor();
  await page.selectOption('#saleCustomer', { label: 'Haji Karim · 0300 1234567' });
  await page.fill('#saleNotes', 'Second floor');
  await save(page).click();
  const done = page.getByRole('dialog', { name: 'Successfully posted' });
  await done.getByText('Balance due: PKR 240.54').waitFor();
  const [sale] = await shop.owner.get('/sales');
  expect(sale).toMatchObject({ total: '340.54', paid: '100.00', customer_name: 'Haji Karim', notes: 'Second floor' });

  await page.evaluate(() => {
    // The print dialog is replaced by a mark on the body. The test waits for the mark before it
    // reads the print area, so it reads what was there when printing began.
    globalThis.print = () => document.body.setAttribute('data-printed', '');
  });
  await done.getByRole('button', { name: 'Print Invoice' }).click();
  await page.locator('[data-printed]').waitFor();
  expect(await page.locator('#print-area').textContent()).toContain(sale.invoice_no);

  // The next one is nobody's yet.
  await done.getByRole('button', { name: 'New Invoice' }).click();
  await page.locator('#cartRows').getByText('No items yet.').waitFor();
  expect(await page.locator('#saleCustomer').inputValue()).toBe('');
  expect(await page.locator('#saleNotes').inputValue()).toBe('');
});

test('an open invoice survives a reload, and one whose answer was lost is offered again and saved once', async ({
  shop,
}) => {
  const page = await openForm(shop, { width: 360 }, showBeforeStorage);
  await tap(page, 'Rice');
  await tap(page, 'Home delivery');
  await page.selectOption('#saleCustomer', { label: 'Haji Karim · 0300 1234567' });
  await page.fill('#saleDiscount', '5');
  const isKept = () => page.evaluate(() => ZarlenCommandDrafts?.loadCommandState('sale-form-draft'));
  // The reload may come only when the draft is stored. The empty object asks nothing of the second
  // line except that it exists, since toMatchObject also compares the length of an array.
  await expect.poll(isKept).toMatchObject({ fields: { saleDiscount: '5' }, cart: [{ name: 'Rice' }, {}] });
  await page.reload();
  await showBeforeStorage(page);
  // Rice 100 and delivery 50, less 5, make 145.00; with 18 % that is 171.10.
  await expect.poll(() => total(page).innerText()).toBe('PKR 171.10');
  const buyer = page.locator('#saleCustomer option:checked');
  await expect.poll(() => buyer.textContent()).toBe('Haji Karim · 0300 1234567');

  // The whole amount goes on the customer's account, hence paid 0.00 and a balance of 171.10 at
  // the end.
  await page.getByRole('button', { name: 'On A/c' }).click();
  await loseAnswer(page);
  // While the outcome is open the fields are locked, so that a retry sends the very sale that may
  // be saved already.
  expect(await page.locator('#saleDiscount').isDisabled()).toBe(true);
  // Set before the reload, because the reopened form would otherwise learn from the server that
  // the sale exists and there would be no retry to test.
  await silenceOnce(page);
  await page.reload();
  await showForm(page);
  const again = page.getByRole('button', { name: 'Retry same sale' });
  await again.waitFor();
  // It may be in the books.
  await page.getByRole('button', { name: 'Edit only if this ticket was never posted' }).click();
  await page.getByText('This sale may be saved already').waitFor();
  await again.click();
  await page.getByRole('dialog', { name: 'Successfully posted' }).getByText('Balance due: PKR 171.10').waitFor();
  expect(await shop.owner.get('/sales')).toMatchObject([{ total: '171.10', paid: '0.00' }]);
  // Once the sale is known to be posted its draft has to go, or the finished invoice would be
  // offered again.
  await expect.poll(isKept).toBeUndefined();
});

/** The form that is opened next can't ask what became of its sale. */
const silenceOnce = (page: Page) => page.route('**/api/submission-status', (route) => route.abort(), { times: 1 });

/** After a reload the person gives up the request that the invoice went out with. */
async function giveUpAfterReload(page: Page): Promise<void> {
  await silenceOnce(page);
  await page.reload();
  await showForm(page);
  await page.getByRole('button', { name: 'Retry same sale' }).waitFor();
  await page.getByRole('button', { name: /^Pending/ }).click();
  const pending = page.getByRole('dialog', { name: 'Pending submissions' });
  await pending.getByRole('button', { name: 'Discard after checking records' }).click();
  // The match must be exact: 'Discard' alone would also find the button 'Discard after checking
  // records' in the dialog behind.
  await page.getByRole('button', { name: 'Discard', exact: true }).click();
  // Giving up the request doesn't undo the sale; the dialog says that it is in the books.
  await pending.getByText('This is in the books already.').waitFor();
  await pending.getByRole('button', { name: 'Close' }).click();
}

test('who gives up the request of a saved and paid invoice after a reload, and saves the invoice again, has sold once', async ({
  shop,
}) => {
  const page = await openForm(shop);
  await tap(page, 'Rice');
  await page.selectOption('#saleCustomer', { label: 'Haji Karim · 0300 1234567' });
  await page.fill('#saleReceived', '100');
  await loseAnswer(page);
  await giveUpAfterReload(page);
  await page.getByRole('button', { name: 'Save Invoice' }).click();
  // Rice with tax is 118.00, less the 100 received. The second save reports success, yet the books
  // below still hold one sale and one payment, so it was matched to the first.
  await page.getByRole('dialog', { name: 'Successfully posted' }).getByText('Balance due: PKR 18.00').waitFor();
  expect(await shop.owner.get('/sales')).toMatchObject([{ total: '118.00', paid: '100.00' }]);
  expect(await shop.owner.get('/payments')).toHaveLength(1);
});

/** The form with a bill that the server has saved, unknown to the person. */
async function openGivenUp(shop: Shop): Promise<Page> {
  const page = await openForm(shop);
  await tap(page, 'Rice');
  // The first tender button pays the full total, so this bill needs no customer.
  await page.locator('[data-tender]').first().click();
  await loseAnswer(page);
  await giveUpAfterReload(page);
  return page;
}

test('an invoice that was saved, given up and changed is not sold a second time, however often it is saved', async ({
  shop,
}) => {
  const page = await openGivenUp(shop);
  // Bread changes the bill from 118.00 to 198.00, so it is no longer the one that was saved and
  // can't pass for a mere repeat. It is tendered anew for the new total.
  await tap(page, 'Bread');
  await page.locator('[data-tender]').first().click();
  const [{ invoice_no: number, id }] = await shop.owner.get('/sales');
  const told = page.getByRole('dialog', { name: 'This sale is already saved' });
  // 'Cancel' keeps the bill, so the next save has to ask the same again. 'Start the next sale'
  // empties it, which is why it comes last.
  for (const answer of ['Cancel', 'Start the next sale']) {
    await page.getByRole('button', { name: 'Save Invoice' }).click();
    await told.getByText(`The first try was saved as ${number}, for PKR 118.00.`).waitFor();
    await told.getByRole('button', { name: answer }).click();
  }
  await page.locator('#cartRows').getByText('No items yet.').waitFor();
  expect(await shop.owner.get('/sales')).toMatchObject([{ id, total: '118.00' }]);

  // The next bill must not be tied to the old one: the same bread now sells as a second sale.
  await tap(page, 'Bread');
  await page.locator('[data-tender]').first().click();
  await save(page).click();
  await page.getByRole('dialog', { name: 'Successfully posted' }).waitFor();
  expect(await shop.owner.get('/sales')).toHaveLength(2);
});

test('an invoice that was saved, given up and taken back is not called saved again: only the next press sells it', async ({
  shop,
}) => {
  const page = await openGivenUp(shop);
  const [{ invoice_no: number, id }] = await shop.owner.get('/sales');
  // The sale is voided behind the form's back, so its first save meets a number that no longer
  // counts as sold. It only reports this, and the later press posts a new sale.
  await shop.owner.post(`/sales/${id}/reverse`, { reason: 'Not sure about it', with_payments: true });
  await page.getByRole('button', { name: 'Save Invoice' }).click();
  await page.locator('#saleTotalsProblem').getByText(`${number} was saved from this bill before`).waitFor();
  // A double tap answers nothing.
  await page.waitForTimeout(1_000);
  await save(page).click();
  await page.getByRole('dialog', { name: 'Successfully posted' }).waitFor();
  const sales = await shop.owner.get('/sales');
  // Sorted, because the order of the list isn't what is tested: one sale is void and one stands.
  expect(sales.map(({ status }: { status: string }) => status).sort()).toEqual(['posted', 'void']);
});

test('without a connection an invoice is saved on this device, and reaches the server once', async ({ shop }) => {
  const page = await openForm(shop);
  const mayStandIn = () =>
    page.evaluate(async () => {
      await __ZarlenOfflineSales?.authorizeLocalSaleReferences();
      return ZarlenHttpClient?.isOfflineSalesSession();
    });
  // Calls that throw while the page is still getting ready count as not yet. Only a clear false,
  // meaning online, lets the test go on to cut the connection.
  await expect.poll(() => mayStandIn().catch(() => undefined)).toBe(false);
  await tap(page, 'Rice');
  // What the till may sell.
  const stock = () => page.evaluate(() => Number(globalThis.D?.items.find(({ n }) => n === 'Rice')?.s));
  const before = await stock();
  await page.context().setOffline(true);
  await expect.poll(mayStandIn).toBe(true);
  await page.locator('[data-tender]').first().click();
  await save(page).click();
  const done = page.getByRole('dialog', { name: 'Saved on this device, not uploaded yet' });
  await done.getByText('Change to return: PKR 0.00').waitFor();
  // The device lowers its own stock at once, before anything is uploaded.
  await expect.poll(stock).toBe(before - 1);
  await page.context().setOffline(false);
  // Nobody presses anything here: the sale goes up once the connection is back. The one-element
  // array also rules out a second copy.
  await expect.poll(() => shop.owner.get('/sales')).toMatchObject([{ total: '118.00', paid: '118.00' }]);
});

test('a reviewed instruction opens as an invoice of its own, and goes only after a last question', async ({ shop }) => {
  const page = await openForm(shop);
  await tap(page, 'Bread');
  const { owner } = shop;
  const [[customer], [rice]] = await Promise.all([owner.get('/customers'), owner.get('/products?q=Rice')]);
  const proposal = { operation: 'sale.create', method: 'POST', path: '/sales', body: {} };
  // The review is created on the server first, because its id links the draft, the storage key and
  // the address of the form.
  const { id } = await owner.post('/ai-entry/commands/reviews', proposal);
  const draft = {
    command_review_id: id,
    party_id: customer.id,
    currency: 'PKR',
    payment_method: 'cash',
    paid: '200',
    stated_total: '236',
    memo: 'Two bags',
    lines: [{ product_id: rice.id, quantity: '200', unit_price: '100' }],
  };
  // The function runs in the page and can't see the test's variables, so the draft is passed in.
  // It is stored before the hash changes, so that the form finds it under the id in the address.
  await page.evaluate(async (given) => {
    const handoff = { operation: 'sale.create', draft: given, route: '/sales/new' };
    await ZarlenCommandDrafts?.saveCommandState(`handoff:${given.command_review_id}`, handoff);
    location.hash = `#/sales/new?command=${given.command_review_id}`;
  }, draft);
  await page.getByText('You said PKR 236.').waitFor();
  // A slip of the tongue is put right here.
  await page.locator('#saleTotalsProblem').getByText('Quantity exceeds available stock').waitFor();
  // Two at 100 with 18 % make 236.00, the total that was stated. The draft's 200 pieces exceed the
  // 20 in stock.
  await page.locator('.new-sale .stepper input').fill('2');
  await expect.poll(() => total(page).innerText()).toBe('PKR 236.00');
  await save(page).click();
  const question = page.getByRole('dialog', { name: 'Confirm sale and receipts' });
  await question.getByText('with Cash PKR 200, On account PKR 36.00?').waitFor();
  await question.getByRole('button', { name: 'Confirm sale' }).click();
  await page.getByRole('dialog', { name: 'Successfully posted' }).getByText('Balance due: PKR 36.00').waitFor();
  expect(await owner.get('/sales')).toMatchObject([{ total: '236.00', paid: '200.00', notes: 'Two bags' }]);

  // The invoice that was open before is still there.
  await page.getByRole('button', { name: 'New Invoice' }).click();
  // The bread from the start, zero-rated at 80.00: the handed-over invoice neither replaced nor
  // emptied the ordinary draft.
  await expect.poll(() => total(page).innerText()).toBe('PKR 80.00');
});

test('an open invoice follows a tax rate that was changed elsewhere, and what is scanned after it begins the next one', async ({
  shop,
}) => {
  const page = await openForm(shop);
  await tap(page, 'Rice');
  await page.locator('[data-tender]').first().click();
  await expect.poll(() => total(page).innerText()).toBe('PKR 118.00');
  const today = businessDay();
  await shop.owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '20', valid_from: today });
  await reviewAll(shop.owner, today);
  await save(page).click();
  await page.locator('#saleTotalsProblem').getByText('The tax rules have changed.').waitFor();
  // The refused save has already put the new rate on the form, 100 + 20 %, while nothing is posted
  // yet. The person sees the new total before agreeing to it.
  expect(await total(page).innerText()).toBe('PKR 120.00');
  expect(await shop.owner.get('/sales')).toEqual([]);
  // The 118.00 tendered before falls short of 120.00, so the amount is taken again. The pause
  // keeps the next press from counting as a double tap.
  await page.locator('[data-tender]').first().click();
  await page.waitForTimeout(1_000);
  await save(page).click();
  const done = page.getByRole('dialog', { name: 'Successfully posted' });
  await done.waitFor();
  expect(await shop.owner.get('/sales')).toMatchObject([{ total: '120.00', paid: '120.00' }]);

  // A scanner types like a keyboard: the item's code and then Enter, with no field chosen first.
  // 80.00 shows that the bread stands alone on a new bill.
  await page.keyboard.type('BREAD');
  await page.keyboard.press('Enter');
  await done.waitFor({ state: 'hidden' });
  await expect.poll(() => total(page).innerText()).toBe('PKR 80.00');
});

test('who comes back to the form has the prices of goods and services that were changed elsewhere meanwhile', async ({
  shop,
}) => {
  const page = await openForm(shop);
  const tile = (name: string) => page.locator('.new-sale .prod', { hasText: name });
  const changes = [
    ['products', 'Rice', { selling_price: '111' }, '111.00'],
    ['services', 'Home delivery', { price: '77' }, '77.00'],
  ] as const;
  // The first return reads what the line told after the form had opened, and the next ones only what is new.
  for (const [path, name, price, shown] of [...changes.slice(0, 1), ...changes]) {
    await openByMenu(page, 'parties');
    // The other page must be showing before the price changes, so that the change falls in the
    // time when the form is left.
    await page.locator('#p-parties.on').waitFor();
    // The record is read afresh each round because the put sends it whole; the new price is spread
    // last and so overrides the old one.
    const record = (await shop.owner.get(`/${path}`)).find((one: { name: string }) => one.name === name);
    await shop.owner.put(`/${path}/${record.id}`, { ...record, ...price });
    await openByMenu(page, 'salesnew');
    await tile(name).getByText(shown).waitFor();
  }
});

test('the date and the tax of an invoice stay for the next one, and say so, until the form is left', async ({
  shop,
}) => {
  const page = await openForm(shop);
  await tap(page, 'Rice');
  await page.locator('.new-sale__tax summary').click();
  await page.selectOption('#saleTreatment', 'zero');
  // Whoever knows the day clicks on it and types: an open calendar would swallow the digits.
  const earlier = calendarShift(businessDay(), -3);
  // The day is taken apart to be typed as month, day, year, the order in which this date field
  // takes its digits. The click near the left edge starts at the first part.
  const [year, ...monthAndDay] = earlier.split('-');
  await page.locator('#saleDate').click({ position: { x: 16, y: 20 } });
  await page.keyboard.type([...monthAndDay, year].join(''));
  expect(await page.inputValue('#saleDate')).toBe(earlier);
  await page.locator('[data-tender]').first().click();
  await save(page).click();
  await page.getByRole('button', { name: 'New Invoice' }).click();
  await page
    .locator('.till__done')
    .getByText(/^Invoice date: .* Zero-rated$/)
    .waitFor();
  await page.evaluate(() => location.assign('#/customers'));
  await page.locator('.new-sale').waitFor({ state: 'hidden' });
  await showForm(page);
  // Leaving the form drops both settings: the date is today's again, and rice costs 118.00 instead
  // of the zero-rated 100.00.
  expect(await page.inputValue('#saleDate')).toBe(businessDay());
  await tap(page, 'Rice');
  await expect.poll(() => total(page).innerText()).toBe('PKR 118.00');
});

test('what is written down after the stock was counted is asked about only where it may take the place of something', async ({
  shop,
}) => {
  const page = await openForm(shop, { width: 360 });
  const [rice] = await shop.owner.get('/products?search=Rice');
  // Two of the 20 leave with this sale, the count then finds 18, and only afterwards is the sale
  // reversed. The order matters, because the count was made with the two already gone.
  const wrong = await shop.owner.post('/sales', { items: [{ product_id: rice.id, qty: '2', unit_price: '10' }] });
  const items = [{ product_id: rice.id, counted_qty: '18' }];
  await shop.owner.post('/stock-adjustments', { reason: 'Counted', items });
  await shop.owner.post(`/sales/${wrong.id}/reverse`, { reason: 'Wrong price', with_payments: true });
  // Sells two rice for 236.00; the 1000 received covers it, so no customer is needed. It doesn't
  // wait for an outcome, since a question or a finished sale may follow.
  const sell = async (day: string) => {
    await tap(page, 'Rice');
    await tap(page, 'Rice');
    await page.fill('#saleDate', day);
    await page.fill('#saleReceived', '1000');
    await save(page).click();
  };
  const done = page.getByRole('button', { name: 'New Invoice' });
  const onHand = async () =>
    (await shop.owner.get('/stock/by-location')).find((one: { name: string }) => one.name === 'Rice').qty;
  await sell(businessDay());
  await page.getByText(`In place of ${wrong.invoice_no}`).waitFor();
  await page.getByLabel('Yes, in its place').check();
  await save(page).click();
  await done.click();
  // The corrected invoice stands for goods that were already missing at the count, so the stock
  // stays at 18 instead of falling to 16.
  expect(await onHand()).toBe('18');
  expect(await page.getByText('In place of').count()).toBe(0);
  // Who counts the day after sees what had left.
  await sell(calendarShift(businessDay(), -1));
  await done.click();
  expect(await onHand()).toBe('18');

  const known = `SELECT 1 FROM stock_movements WHERE movement_type = 'count'`;
  // Offline the device can judge only by its own data, so the count must have reached its database
  // first. If the database isn't open yet, the result is undefined and the poll goes on.
  await expect.poll(() => page.evaluate((sql) => ZarlenDB?.db?.get(sql) !== undefined, known)).toBe(true);
  await goOffline(page);
  await sell(calendarShift(businessDay(), -1));
  await done.click();
  await page.context().setOffline(false);
  // The reversed sale, its replacement and the two backdated ones make four.
  await expect.poll(async () => (await shop.owner.get('/sales')).length, { timeout: 20_000 }).toBe(4);
  expect(await onHand()).toBe('18');
});

test('a manager finds the open invoice again after a reload', async ({ shop }) => {
  const manager = await shop.server.hire(shop.owner, 'manager');
  // This way in waits for products alone, unlike showForm, which also insists on services.
  const show = async (page: Page) => {
    await page.locator('#view > *').first().waitFor();
    await page.evaluate(() => location.assign('#/sales/new'));
    await page.locator('.new-sale [data-product]').first().waitFor();
    return page;
  };
  const page = await openForm(shop, { as: manager }, show);
  await tap(page, 'Rice');
  await page.fill('#saleNotes', 'Second floor');
  const isKept = () => page.evaluate(() => ZarlenCommandDrafts?.loadCommandState('sale-form-draft'));
  await expect.poll(isKept).toMatchObject({ fields: { saleNotes: 'Second floor' } });
  await page.reload();
  await show(page);
  await expect.poll(() => total(page).innerText()).toBe('PKR 118.00');
  expect(await page.inputValue('#saleNotes')).toBe('Second floor');
});

test('an item that is added while it is sold goes on the bill, though nobody has counted it yet', async ({ shop }) => {
  const page = await openForm(shop);
  await page.locator('#newSaleProduct').click();
  const form = page.getByRole('dialog', { name: 'Add Product' });
  await form.locator('[name="name"]').fill('Lamp');
  await form.locator('[name="selling_price"]').fill('250');
  await form.locator('[name="purchase_price"]').fill('0');
  await form.getByRole('button', { name: 'Add Product' }).click();
  await page.locator('.new-sale .cart-row', { hasText: 'Lamp' }).waitFor();
  // 250 with 18 % is 295.00. The lamp was given no opening quantity, and that must not stop the
  // sale.
  await expect.poll(() => total(page).innerText()).toBe('PKR 295.00');
  await page.fill('#saleReceived', '295');
  await save(page).click();
  await page.getByRole('dialog', { name: 'Successfully posted' }).waitFor();
  expect(await shop.owner.get('/sales')).toHaveLength(1);
});
