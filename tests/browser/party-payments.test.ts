/*
 * Enters payments from customers and to suppliers on a device that keeps its own copy of the books
 * and uploads later. The helpers book a fixed set of debts, wait until the device has them, and
 * fill in the payment form. The tests then disturb the way to the server: books half loaded,
 * answers lost, no connection, storage that fails, or another device paying first. In the end the
 * device's balance and the server's list of payments have to agree, with no payment missing or
 * doubled.
 */
import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { failNextSave, toast } from './device-posting.ts';
import { goOffline, openByMenu, type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * For polls that wait until a payment saved on the device has reached the server, which happens
 * after the form has already reported success.
 */
const UPLOAD = { timeout: 20_000 };

/** Bilal bought for 1,000 and later for 800, and paid nothing; Ravi Mills is owed 3,000. */
async function openKhata({ owner, server }: Shop) {
  // Counts back from the server's clock, not the machine's, in steps of 86,400,000 ms a day. The
  // stock is dated five days back, so it is there before the sales of three and two days ago.
  const day = (ago: number) => new Date(server.now().getTime() - ago * 86_400_000).toISOString().slice(0, 10);
  const product = { sku: 'RICE5', name: 'Rice 5 kg', selling_price: '100', purchase_price: '60' };
  const { id: product_id } = await owner.post('/products', { ...product, opening_qty: '100', opening_date: day(5) });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal Traders' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  // With no tax and nothing received, the whole price stays open: 10 × 100 = 1,000 and 8 × 100 =
  // 800, each as a document of its own.
  const sell = (qty: string, ago: number) =>
    owner.post('/sales', {
      id: randomUUID(),
      customer_id,
      sale_date: day(ago),
      tax_rate_ppm: 0,
      amount_received: '0',
      items: [{ product_id, qty, unit_price: '100' }],
    });
  await sell('10', 3);
  await sell('8', 2);
  // 50 × 60 = 3,000, owed to the supplier in full.
  await owner.post('/purchases', {
    id: randomUUID(),
    supplier_id,
    purchase_date: day(2),
    tax_rate_ppm: 0,
    items: [{ product_id, qty: '50', unit_cost: '60' }],
  });
  return { customer_id, supplier_id };
}

/** A device that has the whole book. */
async function openDevice(shop: Shop, view: Parameters<Shop['open']>[0] = { width: 360 }): Promise<Page> {
  shop.expectError(/device is offline|fetching the script|net::ERR_/);
  const page = await shop.open(view);
  const isReady = () =>
    page.evaluate(() => {
      const rules = __ZarlenOfflineSales?.readyLocal && __ZarlenOfflineSales.context();
      return Boolean(rules && globalThis.D?.customers.length && globalThis.D.suppliers.length);
    });
  // Evaluating in a page that is just loading can fail. Such a failure counts as not ready yet, so
  // the poll goes on instead of ending the test.
  await expect.poll(() => isReady().catch(() => false), { timeout: 30_000 }).toBe(true);
  return page;
}

/** Reads that the account is short, and pays all the same. */
async function saveAnyway(page: Page): Promise<void> {
  await page.click('#formSave');
  // The second press confirms the warning only if it comes after a pause. The supplier test below
  // shows that a double click alone does not save.
  await page.waitForTimeout(1_000);
  await page.click('#formSave');
}

async function openForm(page: Page, kind: 'rcpt' | 'pay', party: string): Promise<void> {
  await page.click('#zarlenFab');
  await page.click(`#createSheet [data-sheet="${kind}"]`);
  await page.selectOption('#form-party', { label: party });
}

/**
 * Gives minor units, positive when the party owes the shop and negative when the shop owes the
 * party: 180_000 is 1,800.00. It is undefined as long as the page has no reader for it.
 */
const balance = (page: Page, id: string) =>
  page.evaluate((id) => globalThis.__ZarlenCanonicalRead?.partyBalance(id), id);
const paymentsOnServer = async ({ owner }: Shop) =>
  (await owner.get('/payments')).map(({ amount, party_name }: Record<string, string>) => `${party_name}: ${amount}`);

test('a new device takes a customer’s money while its books are still on their way', async ({ shop }) => {
  await openKhata(shop);
  const { changes } = await shop.owner.get('/sync/pull?since=0');
  // The position of the first sale in the feed becomes the limit of a pull, so the device receives
  // the customers that come before it, but no sale.
  const sales = changes.findIndex(({ op_type }: Record<string, string>) => op_type === 'sale:CREATE');
  // Another page of the app is opened first, because the route has to be in place before app.html
  // makes its first pull.
  const page = await shop.open({ path: '/offline-fallback.html' });
  await page.route('**/api/sync/pull?*', (route) => {
    const url = new URL(route.request().url());
    url.searchParams.set('limit', String(sales));
    // Once the changes before the first sale have been handed out, the request is neither
    // continued nor aborted. It stays open, and to the device the rest of the books is still on
    // its way.
    return Number(url.searchParams.get('since')) < sales ? route.continue({ url: url.href }) : undefined;
  });
  await page.goto('/app.html');
  await page.waitForFunction(() => globalThis.D?.customers.length && globalThis.__ZarlenCanonicalRead?.available());
  await openForm(page, 'rcpt', 'Bilal Traders');
  await page.fill('#form-amount', '500');
  await page.getByText('what is left to pay is known once they are here').waitFor();
  // The debt is not known yet, and this must not keep the money from being recorded.
  await page.click('#formSave');
  await toast(page, '500.00 received from Bilal Traders');
  await expect.poll(() => paymentsOnServer(shop), UPLOAD).toEqual(['Bilal Traders: 500.00']);
});

test('a customer pays part of a debt, and an answer that is lost makes no second payment', async ({ shop }) => {
  const { customer_id } = await openKhata(shop);
  const page = await openDevice(shop);
  await expect.poll(() => balance(page, customer_id)).toBe(180_000);

  // The server takes the payment, and nobody hears of it.
  await page.evaluate(() => {
    const { fetch } = globalThis;
    globalThis.fetch = async (...request) => {
      // The real request is completed first, so the server has the payment by the time the page is
      // told that the fetch failed.
      const answer = await fetch(...request);
      // Answers from other addresses pass through, and the replacement stays until the first push.
      // It then removes itself, so the next push gets its answer.
      if (!answer.url.endsWith('/api/sync/push')) return answer;
      globalThis.fetch = fetch;
      document.body.dataset.lost = 'yes';
      throw new TypeError('Failed to fetch');
    };
  });
  await openForm(page, 'rcpt', 'Bilal Traders');
  await page.fill('#form-amount', '1,200');
  await page.getByText('Customer balance after receipt: PKR 600.00').waitFor();
  await page.focus('#formSave');
  await page.keyboard.press('Enter');
  await toast(page, 'RCT-906 · 1,200.00 received from Bilal Traders');
  // The device counts the payment at once, before any upload is confirmed: 180,000 − 120,000 =
  // 60,000.
  expect(await balance(page, customer_id)).toBe(60_000);
  await page.locator('body[data-lost]').waitFor();
  // One entry in the list shows that the push sent after the lost answer was recognised as the
  // same payment.
  await expect.poll(() => paymentsOnServer(shop), UPLOAD).toEqual(['Bilal Traders: 1200.00']);

  await goOffline(page);
  await openForm(page, 'rcpt', 'Bilal Traders');
  const documents = page.locator('#form-document option');
  // One option stands for no particular document, so a single sale is left. The 1,200 covered the
  // older sale of 1,000 and 200 of the later 800, which leaves 600.00.
  expect(await documents.count()).toBe(2);
  expect(await documents.last().textContent()).toContain('PKR 600.00');
  // More than is due on the one that was chosen.
  await documents.last().evaluate((option: HTMLOptionElement) => {
    option.selected = true;
  });
  await page.fill('#form-amount', '700');
  await page.click('#formSave');
  await toast(page, 'Only 600.00 is still due on INV-');
  await page.fill('#form-amount', '250.50');
  // A slip of the finger: next year's date.
  const today = await page.inputValue('#form-date');
  // Keeps month and day and raises the year by one. The form has to ask about such a date, and the
  // payment is saved only after today's date is back.
  await page.fill('#form-date', `${Number(today.slice(0, 4)) + 1}${today.slice(4)}`);
  await page.click('#formSave');
  await page.getByRole('button', { name: 'Change the date' }).click();
  await page.fill('#form-date', today);
  await page.click('#formSave');
  await toast(page, 'RCT-907');
  // 60,000 − 25,050 = 34,950, reckoned without a connection; the refused attempts must have left
  // no trace in it.
  expect(await balance(page, customer_id)).toBe(34_950);
  await page.context().setOffline(false);
  await expect
    .poll(async () => (await paymentsOnServer(shop)).sort(), UPLOAD)
    .toEqual(['Bilal Traders: 1200.00', 'Bilal Traders: 250.50']);
  // The same figure as before the upload: what comes back from the server must replace the
  // device's own entry and not be added to it.
  expect(await balance(page, customer_id)).toBe(34_950);
  expect(await page.evaluate(() => globalThis.D?.payments.length)).toBe(2);
});

test('a form that is open while another device is paid says where the customer stands now', async ({ shop }) => {
  const { customer_id } = await openKhata(shop);
  const page = await openDevice(shop);
  await openForm(page, 'rcpt', 'Bilal Traders');
  await page.fill('#form-amount', '1000');
  await page.getByText('Customer balance after receipt: PKR 800.00').waitFor();
  const documents = page.locator('#form-document');
  // The first option has the empty value for no document, so the second is taken, which is the
  // older sale of 1,000.
  const [, oldest = ''] = await documents
    .locator('option')
    .evaluateAll((all: HTMLOptionElement[]) => all.map(({ value }) => value));
  await documents.selectOption(oldest);

  // This payment is made past the page. It leaves 1,800 − 1,200 = 600 due, so the 1,000 still in
  // the form would now give a credit of 400. The open form has to say so without being reloaded.
  await shop.owner.post('/payments', { party_id: customer_id, amount: '1200' });
  await page.getByText('Customer credit after receipt: PKR 400.00').waitFor();
  // The chosen sale of 1,000 is covered by the other device's 1,200, so saving against it must be
  // refused and must send nothing.
  await page.click('#formSave');
  await toast(page, 'Nothing is due on this document any more.');
  expect(await paymentsOnServer(shop)).toEqual(['Bilal Traders: 1200.00']);
  // With no document chosen, the remaining 600 can be paid on the account as a whole.
  await documents.selectOption('');
  await page.fill('#form-amount', '600');
  await page.click('#formSave');
  await toast(page, '600.00 received from Bilal Traders');
  await expect.poll(() => paymentsOnServer(shop), UPLOAD).toHaveLength(2);
});

test('who taps twice on a phone reaches neither what lies behind a form nor what the first tap opened', async ({
  shop,
}) => {
  await openKhata(shop);
  const page = await openDevice(shop, { width: 360 });
  await openForm(page, 'rcpt', 'Bilal Traders');
  await page.fill('#form-amount', '600');
  // The form still slides in.
  await page.waitForTimeout(800);
  // The place is measured while the form is open, because the later clicks go to the same spot
  // after the button has disappeared.
  const save = await page.locator('#formSave').boundingBox();
  if (!save) throw new Error('The form cannot be saved');
  await page.mouse.click(save.x + save.width / 2, save.y + save.height / 2);
  await toast(page, '600.00 received from Bilal Traders');
  // The second click of a double click.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await page.waitForTimeout(300);
  const khata = page.locator('#p-parties.on');
  expect(await khata.count()).toBe(0);
  // Whoever taps there now has seen that the form is gone.
  await page.waitForTimeout(500);
  await page.mouse.click(save.x + save.width / 2, save.y + save.height / 2);
  await khata.waitFor();
  // The sheet has its Cancel there.
  await page.dblclick('#zarlenFab');
  await page.waitForTimeout(300);
  expect(await page.locator('#createSheet.on').count()).toBe(1);
});

test('a supplier is paid, and a payment whose storing failed stands in the way until it is settled', async ({
  shop,
}) => {
  const { supplier_id } = await openKhata(shop);
  const page = await openDevice(shop, { width: 1280 });
  // What the server says is owed there must not be told again once the payment is saved.
  await openByMenu(page, 'payables');
  // Attached is enough here: the text must have been loaded, whether or not it can be seen.
  await page.getByText('As of ').waitFor({ state: 'attached' });
  await openForm(page, 'pay', 'Ravi Mills');
  await page.fill('#form-amount', '500');
  // The account follows the mode, and the other way round.
  await page.selectOption('#form-mode', { label: 'Bank transfer' });
  expect(await page.inputValue('#form-source')).toBe('1010');
  // The first click brings up the warning, and the second comes too soon to have been a reply to
  // it. The payment must still be unsaved a second later, and a further click then saves it.
  await page.dblclick('#formSave');
  await toast(page, /Bank has only .*0\.00.*Press Save again/);
  await page.waitForTimeout(1_000);
  expect(await page.getByRole('heading', { name: /paid to Ravi Mills$/ }).count(), 'after a double tap').toBe(0);
  await page.click('#formSave');
  await page.getByRole('heading', { name: /500\.00 paid to Ravi Mills$/ }).waitFor();
  await page.getByText('You owe supplier PKR 2,500.00').waitFor();
  // −300,000 + 50,000 = −250,000, so 2,500.00 is still owed to the supplier.
  expect(await balance(page, supplier_id)).toBe(-250_000);
  await expect.poll(() => paymentsOnServer(shop), UPLOAD).toEqual(['Ravi Mills: 500.00']);
  await page.locator('#formBody').getByRole('button', { name: 'Close' }).click();

  // The next sync stores the book, and the payment with it: nobody would have to settle it.
  let goOn = () => {};
  // The function given to a promise runs at once, so goOn is already the real resolver when the
  // route is set. Until it is called, the sync requests wait.
  const isSettled = new Promise<void>((resolve) => (goOn = resolve));
  await page.route('**/api/sync/**', (route) => isSettled.then(() => route.continue()));
  await failNextSave(page);
  await openForm(page, 'pay', 'Ravi Mills');
  await page.fill('#form-amount', '70');
  await saveAnyway(page);
  await toast(page, 'Local posting is awaiting durable storage.');
  const pending = page.locator('[data-pending-payment]');
  await pending.getByText('Ravi Mills · PKR 70.00').waitFor();

  // The payment of 70 is posted on the device but not stored. A further payment must be refused
  // until that one is settled, so this 80 must appear in no balance or list below.
  await page.fill('#form-amount', '80');
  await saveAnyway(page);
  await toast(page, 'An earlier local entry needs reconciliation.');
  // Dropping is refused because the entry is already posted. What remains is to store the same
  // payment again.
  await pending.getByRole('button', { name: 'Drop it, if it was never saved' }).click();
  await pending.getByText('posted history cannot be discarded').waitFor();
  await pending.getByRole('button', { name: 'Save this payment now' }).click();
  await toast(page, 'The earlier payment is saved · waiting to upload: keep this page open');
  // Sync may go on only now, when the payment has been stored by the button and not by a sync in
  // passing.
  goOn();
  // −250,000 + 7,000 = −243,000: the 70 counts once, although its storing was attempted twice.
  expect(await balance(page, supplier_id)).toBe(-243_000);
  await expect
    .poll(async () => (await paymentsOnServer(shop)).sort(), UPLOAD)
    .toEqual(['Ravi Mills: 500.00', 'Ravi Mills: 70.00']);
  expect(await page.evaluate(() => globalThis.D?.payments.length)).toBe(2);
});

test('an expense that is owed to a supplier is offered where they are paid', async ({ shop }) => {
  const { supplier_id: party_id } = await openKhata(shop);
  const { owner } = shop;
  await owner.post('/expenses', { party_id, amount: '250', account_code: '6000', payment_method: 'ap' });
  const page = await openDevice(shop);
  await openForm(page, 'pay', 'Ravi Mills');
  // The purchase of 3,000 is offered in the same list, so the expense is picked out by its number.
  const expense = page.locator('#form-document option', { hasText: 'EXP-' });
  await expect.poll(() => expense.textContent()).toContain('PKR 250.00');
  await page.selectOption('#form-document', (await expense.getAttribute('value')) ?? '');
  await page.fill('#form-amount', '250');
  await saveAnyway(page);
  await expect.poll(() => paymentsOnServer(shop), UPLOAD).toEqual(['Ravi Mills: 250.00']);
  const { documents } = await owner.get(`/parties/${party_id}/open-documents`);
  // The payment has to settle the chosen expense and leave the older purchase open at its full
  // 3,000.00.
  expect(documents).toMatchObject([{ kind: 'purchase', outstanding: '3000.00' }]);
});

test('an owner who missed the answer to a payment and enters it again without a connection is asked whether it is another', async ({
  shop,
}) => {
  const { supplier_id } = await openKhata(shop);
  const page = await openDevice(shop);
  await page.evaluate((id) => location.assign(`#/suppliers?id=${id}`), supplier_id);
  await page.getByRole('button', { name: 'Pay supplier', exact: true }).click();
  const review = page.getByRole('dialog', { name: 'Record supplier payment' });
  await review.getByLabel('Treatment').selectOption('party_control');
  await review.getByLabel('Amount · PKR', { exact: true }).fill('500');
  await review.getByLabel('Named cash / bank account').selectOption({ index: 1 });
  // The payment of 500 reaches the books, but its answer is cut off, so the owner sees only an
  // offer to retry.
  await cutFirstAnswer(page, '**/api/payments');
  await review.getByRole('button', { name: 'Review payment' }).click();
  await page.getByRole('button', { name: 'Record payment', exact: true }).last().click();
  await review.getByRole('button', { name: 'Retry same payment' }).waitFor();

  await page.reload();
  // After the reload the device has the payment from the server: 3,000.00 − 500.00 = 2,500.00
  // owed. Failures while the page is still loading count as no balance yet.
  await expect.poll(() => balance(page, supplier_id).catch(() => undefined)).toBe(-250_000);
  await goOffline(page);
  await openForm(page, 'pay', 'Ravi Mills');
  await page.fill('#form-amount', '500');
  // The same supplier and the same amount again, now offline. The first save warns that the
  // account is short, and the second must lead to the question whether this is another payment.
  await saveAnyway(page);
  await page.getByRole('button', { name: 'It’s another one, save it' }).waitFor();
  // Escape stands for not confirming, so nothing may be saved and the balance must remain at
  // −250,000.
  await page.keyboard.press('Escape');
  await page.getByText('An earlier entry like this may be saved on the server.').first().waitFor();
  expect(await balance(page, supplier_id)).toBe(-250_000);
});
