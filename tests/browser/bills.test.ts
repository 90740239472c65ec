/*
 * Drives the bills page in a real browser while the owner writes to the same shop straight through
 * the API, and compares the two. Several tests lose the first answer to a request on purpose, then
 * retry or review, and check that the server did the work once. The usual path is set-up through
 * openBills, a form or dialog, a retry, and then a look at the list row or the stored bill. Order
 * matters: an answer is cut before the button that sends the request is pressed, and the page must
 * be unlocked before its address changes.
 */
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { businessDay, goOffline, type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';
import { openScreen } from './screen-kit.ts';

/** A shop that rents its rooms, and its page for bills. */
async function openBills({ owner, open }: Shop, view?: Parameters<Shop['open']>[0]) {
  // The supplier is written before the page opens, so that the bill form can offer Landlord from
  // the start.
  const { id: landlord } = await owner.post('/suppliers', { name: 'Landlord' });
  const accounts: Answer[] = await owner.get('/accounts');
  // A code that is not among the accounts throws here, because find gives undefined, so a wrong
  // code stops the test instead of sending an empty account.
  const idOf = (code: string) => accounts.find((account) => account.code === code).id;
  const page = await open(view);
  // The address may change once the lock is off; the wait keeps the jump to the bills from running
  // ahead of the start of the app.
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/bills';
  });
  // The empty list has been drawn by now. A bill that a test writes through the API afterwards is
  // therefore looked up by a search, a filter or an address.
  await page.getByText('No bills in this view').waitFor();
  return { page, landlord, idOf };
}

test('a bill is written once, posted, paid in parts and taken back, though answers are lost', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const { page, idOf } = await openBills(shop);
  const form = page.getByRole('dialog', { name: 'Create Bill' });
  const line = form.getByRole('group', { name: 'Line 1' });

  // The cut is in place before the form sends anything. What it gathers in created is compared
  // after the retry.
  const created = await cutFirstAnswer(page, '**/api/bills');
  await page.getByRole('button', { name: 'Create Bill' }).click();
  await form.getByRole('button', { name: 'Create', exact: true }).waitFor();
  // count() does not wait, so this holds only because the Create button has been waited for first.
  expect(await form.getByText('Tax preview unavailable').count()).toBe(0);
  // Goods have a way of their own, and a bill brings no cash.
  const offered = (code: string) => line.locator(`option[value="${idOf(code)}"]`).count();
  // The single match for 1500 shows that the list is filled, so the two zeros mean left out and
  // not merely not loaded yet.
  expect(await Promise.all(['1200', '1000', '1500'].map(offered))).toEqual([0, 0, 1]);
  await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Landlord' });
  await line.getByLabel('Description').fill('Rent');
  await line.getByLabel('Quantity').fill('2');
  await line.getByLabel('Quoted unit price').fill('100');
  await line.getByLabel('Discount (%)').fill('10');
  await line.getByLabel('Tax rate (%)').fill('17');
  // Two at 100 make 200, less 10% is 180, and 17% of that is 30.60. The supplier says 30, so the
  // form warns, yet it keeps its own tax: 180 + 30.60 = 210.60, not 210.00.
  await line.getByLabel('Supplier tax amount (optional)').fill('30');
  await line.getByText('Payable 210.60 · Supplier tax differs; check the amount and rate.').waitFor();
  await form.getByRole('button', { name: 'Create', exact: true }).click();
  // The first Create has no account and must be stopped by the form. The account is chosen after
  // that, and the question about the tax follows only on the second try.
  await form.getByText('Choose the account of this line').first().waitFor();
  await line.getByLabel('Expense / asset account').selectOption(idOf('6000'));
  await form.getByRole('button', { name: 'Create', exact: true }).click();
  const question = page.getByRole('dialog', { name: 'Supplier tax differs' });
  await question.getByText('The tax rate gives PKR 30.60, and the bill is saved with that: PKR 210.60').waitFor();
  await question.getByRole('button', { name: 'Save with calculated tax' }).click();
  // The answer is lost, so the page can't know whether the bill was saved. It offers to send the
  // same bill again rather than a new one.
  await form.getByRole('button', { name: 'Retry same bill' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await page.getByRole('button', { name: 'Create Bill' }).click();
  // The form was left and opened again by the ordinary button. Finding Rent in it proves that the
  // unfinished bill was kept, and the retry below goes out from this reopened form.
  expect(await line.getByLabel('Description').inputValue()).toBe('Rent');
  await form.getByRole('button', { name: 'Retry same bill' }).click();
  // A Playwright locator refuses to act when it matches several elements, so a second bill in the
  // list would also fail the steps on this row.
  const row = page.locator('[data-record]');
  await row.getByText('Draft').waitFor();
  // A set drops duplicates: size 1 means that the first try and the retry gave the same value. The
  // postings, payments and reversals below are checked the same way.
  expect(new Set(created).size).toBe(1);

  const posting = page.getByRole('dialog', { name: 'Post this bill to GL?' });
  const posts = await cutFirstAnswer(page, '**/api/bills/*/post');
  await row.getByRole('button', { name: 'Post bill' }).click();
  await posting.getByRole('button', { name: 'Post', exact: true }).click();
  await posting.getByRole('button', { name: 'Retry same posting' }).click();
  await row.getByText('Received').waitFor();
  expect(new Set(posts).size).toBe(1);

  const pay = page.getByRole('dialog', { name: 'Apply Payment' });
  const paid = await cutFirstAnswer(page, '**/api/bills/*/payment');
  await row.getByRole('button', { name: 'Apply Payment' }).click();
  // 500 is more than the 210.60 that is owed, so it is refused with a message and the dialog stays
  // open for a smaller amount.
  await pay.getByLabel('Amount', { exact: false }).first().fill('500');
  await pay.getByLabel('Named cash / bank account').selectOption(idOf('1000'));
  await pay.getByRole('button', { name: 'Apply Payment' }).click();
  await pay.getByText('Payment exceeds the bill balance').waitFor();
  await pay.getByLabel('Amount', { exact: false }).first().fill('10.60');
  await pay.getByRole('button', { name: 'Apply Payment' }).click();
  await pay.getByRole('button', { name: 'Retry same payment' }).click();
  const receipt = page.getByRole('dialog', { name: 'Payment receipt' });
  await receipt.getByText('PKR 10.60').waitFor();
  await receipt.getByRole('button', { name: 'Close' }).click();
  await row.getByText('Partial').waitFor();
  expect(new Set(paid).size).toBe(1);
  // 210.60 less 10.60 leaves 200.00. A payment booked twice would leave 189.40, and a bill saved
  // twice would make the list longer than this array, which fails the match too.
  expect(await owner.get('/bills')).toMatchObject([{ total: '210.60', amount_due: '200.00' }]);

  await row.getByRole('button', { name: 'Open bill' }).click();
  const view = page.getByRole('dialog', { name: /View Bill/ });
  await view.getByText('take the payment back or off this document first.').waitFor();
  await view.getByRole('button', { name: 'Close' }).click();
  const [payment] = await owner.get('/payments');
  // The bill can't be reversed while a payment stands on it, as its view has just said. The
  // payment is taken back through the API first, and the bill is then opened anew.
  await owner.post(`/payments/${payment.id}/reverse`, {});
  const reversals = await cutFirstAnswer(page, '**/api/bills/*/reverse');
  await row.getByRole('button', { name: 'Open bill' }).click();
  await view.getByRole('button', { name: 'Reverse' }).click();
  // The view and the question that confirms can both hold a Reverse button. The last one in the
  // document is pressed.
  await page.getByRole('button', { name: 'Reverse', exact: true }).last().click();
  await view.getByRole('button', { name: 'Retry same reversal' }).click();
  await row.getByText('Void').waitFor();
  expect(new Set(reversals).size).toBe(1);
});

test('two people at one draft: what was typed stays, and nobody’s change is overwritten unseen', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  const { page, landlord: party_id, idOf } = await openBills(shop);
  const items = [{ description: 'Rent', quantity: '1', unit_price: '100', account_id: idOf('6000') }];
  const terms = { party_id, issue_date: businessDay(), due_date: businessDay(), items };
  // The revision that comes with the new bill is what the owner sends below, while the form still
  // holds this first state.
  const { id, revision } = await owner.post('/bills', { ...terms, po_reference: 'PO 7' });
  // The search is typed in small letters and must still find PO 7.
  await page.getByRole('searchbox', { name: 'Search bills' }).fill('po 7');
  await page.locator('[data-record]').waitFor();
  await page.evaluate((bill) => {
    location.hash = `#/bills?id=${bill}`;
  }, id);
  const form = page.getByRole('dialog', { name: 'Edit Bill SBILL-000001' });
  const price = form.getByLabel('Quoted unit price');
  await price.fill('120');
  // The owner saves PO 8 after the form was opened and the price typed. The form now builds on an
  // old revision, and its Save must end in a conflict instead of putting PO 7 back.
  await owner.put(`/bills/${id}`, { ...terms, po_reference: 'PO 8', revision });
  await form.getByRole('button', { name: 'Save' }).click();
  await form.getByText('Another user changed this draft.').waitFor();
  await form.getByRole('button', { name: 'Review saved bill' }).click();
  await page.getByText('PO 8').waitFor();
  // Taking over the latest revision must not cost the typed price: 120 is what the next Save
  // sends, and the stored bill shows it further down.
  await page.getByRole('button', { name: 'Use latest revision' }).click();

  const sent = await cutFirstAnswer(page, `**/api/bills/${id}`, 'PUT');
  await form.getByRole('button', { name: 'Save' }).click();
  await form.getByRole('button', { name: 'Retry same bill' }).waitFor();
  // While the outcome is open the price can't be edited, so the retry can't carry another amount
  // than the first try.
  expect(await price.isDisabled()).toBe(true);
  await form.getByRole('button', { name: 'Review saved bill' }).click();
  await page.getByText('Bill updated').waitFor();
  // 120 was typed and 120.00 appears, so the field now shows the saved bill and not the old input.
  // The poll allows for the time that filling the form takes.
  await expect.poll(() => price.inputValue()).toBe('120.00');
  // The creation, the owner's change and this save make revision 3. Reviewing the saved bill was
  // enough to settle the lost answer, without another write.
  expect([new Set(sent).size, (await owner.get(`/bills/${id}`)).revision]).toEqual([1, 3]);

  // This one never reaches the server.
  const isOpen = { cut: true };
  // Only the PUT is aborted; reading goes through, so the review can find that the server still
  // has the old bill. The handler looks at cut on every request, so setting it to false later
  // opens the way.
  await page.route(`**/api/bills/${id}`, (route) =>
    isOpen.cut && route.request().method() === 'PUT' ? route.abort() : route.continue(),
  );
  await price.fill('130');
  await form.getByRole('button', { name: 'Save' }).click();
  await form.getByRole('button', { name: 'Retry same bill' }).waitFor();
  await form.getByRole('button', { name: 'Review saved bill' }).click();
  await page.getByText('Your change is not saved.').waitFor();
  isOpen.cut = false;
  // Once the review has shown that nothing was saved, the form can be saved again in the plain
  // way, and 130 is still in it.
  await form.getByRole('button', { name: 'Save' }).click();
  await page.locator('[data-record]').getByText('130.00').waitFor();
});

test('a bill that is written down without a connection becomes a draft once it is back', async ({ shop }) => {
  // Without a connection many requests fail in their own ways, so any message is expected here.
  shop.expectError(/./);
  const { page, idOf } = await openBills(shop, { width: 360 });
  // Nobody has opened the form before.
  await expect.poll(() => page.evaluate(() => globalThis.ZarlenOfflineCopies?.recallCopy('/tax/rates'))).toBeTruthy();
  // The connection goes after the copy of the tax rates is there. Cut earlier, the form would have
  // to open without them.
  await goOffline(page);
  await page.getByRole('button', { name: 'Create Bill' }).click();
  const form = page.getByRole('dialog', { name: 'Create Bill' });
  await form.getByLabel('Supplier', { exact: true }).selectOption({ label: 'Landlord' });
  await form.getByLabel('Description').fill('Rent');
  await form.getByLabel('Quoted unit price').fill('100');
  await form.getByLabel('Expense / asset account').selectOption(idOf('6000'));
  await form.getByRole('button', { name: 'Create', exact: true }).click();
  await form.getByText('kept only by this page').waitFor();
  await form.getByRole('button', { name: 'Close' }).click();
  await page.getByText('Waiting to upload', { exact: true }).waitFor();
  // Nothing is pressed after this: the waiting bill must go up by itself and come back with a
  // number from the server.
  await page.context().setOffline(false);
  await page.locator('[data-record]').getByText('SBILL-000001').waitFor();
  // One at 100 without tax is 100.00. The array has one entry, so an upload that ran twice would
  // fail here.
  expect(await shop.owner.get('/bills')).toMatchObject([{ total: '100.00', status: 'draft' }]);
});

test('an instruction becomes one draft under its review, which is found again while its outcome is open', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  const { id: party_id } = await owner.post('/suppliers', { name: 'Landlord' });
  const accounts: Answer[] = await owner.get('/accounts');
  const account_id = accounts.find(({ code }) => code === '6000').id;
  const review = { operation: 'bill.create', method: 'POST', path: '/bills', body: {} };
  // The review is made on the server first, because the draft below has to name its id.
  const { id: command_review_id } = (await owner.post('/ai-entry/commands/reviews', review)) as { id: string };
  const page = await openScreen(shop, '<p>Books</p>');
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  const lines = [{ description: 'Rent', quantity: '1', unit_price: '100', tax_percent: '0', account_id }];
  const draft = { command_review_id, currency: 'PKR', party_id, date: businessDay(), reference: 'PO 9', lines };
  // Values in more replace those of the draft, so one call can spoil a single field and leave the
  // rest as it is.
  const open = (more: object = {}) => page.evaluate((given) => kit.openBillCommandDraft(given), { ...draft, ...more });
  await expect(open({ currency: 'USD' })).rejects.toThrow('The reviewed supplier bill is unavailable.');

  await open();
  const form = page.getByRole('dialog', { name: 'Create Bill' });
  // The draft has a date but no due date, so that is filled in by hand before the bill can be
  // created.
  await form.getByLabel('Due Date').fill(businessDay());
  const sent = await cutFirstAnswer(page, '**/api/bills');
  await form.getByRole('button', { name: 'Create', exact: true }).click();
  await page.getByText('Save this supplier bill for PKR 100.00?').waitFor();
  await page.getByRole('button', { name: 'Save draft' }).click();
  await form.getByRole('button', { name: 'Retry same bill' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  // The same draft with the same review id is opened a second time. It must lead back to the
  // unfinished bill with its retry, and not to a fresh form.
  await open();
  await form.getByRole('button', { name: 'Retry same bill' }).click();
  await page.getByText('Bill created', { exact: true }).waitFor();
  expect(new Set(sent).size).toBe(1);
  const bills: Answer[] = await owner.get('/bills');
  expect(bills).toMatchObject([{ po_reference: 'PO 9', status: 'draft' }]);
  // After the retry the page stands at the bill that was made, by the id the server gave it.
  expect(page.url()).toContain(`#/bills?id=${bills[0].id}`);
});

test('whoever posts a bill for goods that were entered as a purchase is told so', async ({ shop }) => {
  const { owner } = shop;
  const { page, landlord: party_id, idOf } = await openBills(shop, { width: 360 });
  const { id: product_id } = await owner.post('/products', { name: 'Rice' });
  // The purchase and the bill below have the same supplier and the same amount, 1 × 100, which is
  // what the notice after posting speaks of.
  await owner.post('/purchases', { supplier_id: party_id, items: [{ product_id, qty: '1', unit_cost: '100' }] });
  const items = [{ description: 'Rice', quantity: '1', unit_price: '100', account_id: idOf('6000') }];
  const { id } = await owner.post('/bills', { party_id, issue_date: businessDay(), due_date: businessDay(), items });
  await page.getByLabel('Bill status').selectOption('draft');
  await page.getByRole('button', { name: 'Post bill' }).click();
  await page.getByRole('button', { name: 'Post', exact: true }).last().click();
  await page.getByText('There is a purchase of the same amount.').waitFor();
  await page.getByRole('button', { name: 'I will check' }).click();
  // The notice informs and does not undo anything: the bill is received all the same.
  expect(await owner.get(`/bills/${id}`)).toMatchObject({ status: 'received' });
});
