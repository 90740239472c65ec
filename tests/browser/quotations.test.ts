/*
 * Follows a customer's page on a narrow screen, from quotations and payment requests to orders,
 * invoices, returns and the statement, and checks the results against the server through
 * `shop.owner`. All tests but one start from `openCustomer`, whose opening balance of 1,000 is the
 * base of the later sums. Some tests lose an answer or hold up the upload and then go on pressing,
 * because a repeated press or a retry must leave one record. The last test carries one deal
 * through all its papers and compares the balance in several places after each stage.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/** The page of a new customer, on a phone. */
async function openCustomer(
  shop: Shop,
): Promise<{ page: Page; party_id: string; press: (name: string) => Promise<void> }> {
  // The opening balance runs through the tests: the statement closes at 1,000.00, and a receipt of
  // 400.25 leaves 599.75.
  const { id: party_id } = await shop.owner.post('/customers', { name: 'Ayesha', opening_balance: '1000' });
  const page = await shop.open({ width: 360 });
  // The shell has to be unlocked before the page is told where to go.
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
  // The first row is the right one only because this is the sole customer so far. Tests that need
  // another customer add them after this call.
  await page.locator('[data-khata-list] [data-daily="party"]').first().click();
  // A request that is cut off is reported by the browser as this error, so it is announced before
  // a test cuts one.
  shop.expectError(/net::ERR_FAILED/);
  // `press` looks through the whole page, so the name has to fit exactly one button at that
  // moment. Where a dialog and the page share a name, the tests look inside the dialog instead.
  return { page, party_id, press: (name) => page.getByRole('button', { name, exact: true }).click() };
}

test('a quotation that is written and accepted over a bad line is one quotation', async ({ shop }) => {
  const { page, party_id, press } = await openCustomer(shop);
  await press('New quotation');
  const form = page.getByRole('dialog', { name: 'New quotation' });
  await form.getByLabel('Description').fill('Shelf');
  // The line has no price yet. The save must be refused with the number of the line, and the form
  // must keep its description for the next try.
  await press('Save quotation');
  await form.getByText('Line 1: price: enter an amount').waitFor();
  // The comma for thousands is accepted in the field; the server gives the total back as 1250.50.
  await form.getByLabel('Unit price').fill('1,250.50');
  // Set up right before the save that passes the checks. The pattern ends with `$`, so it leaves
  // alone the addresses that go on after /quotations, such as the one for the status.
  await cutFirstAnswer(page, /\/api\/quotations$/);
  await press('Save quotation');
  // The retry has to send the same quotation again. A new one would give the list below a second
  // row, and `toMatchObject` also compares the length of an array.
  await press('Retry same quotation');

  const list = page.locator('#dailyQuotations');
  await list.getByText('PKR 1,250.50').waitFor();
  // No retry is pressed this time: the status has to show although its first answer is cut.
  await cutFirstAnswer(page, /\/status$/);
  await press('Accepted');
  await list.getByText('Accepted', { exact: true }).waitFor();
  const { rows } = await shop.owner.get(`/quotations?party_id=${party_id}`);
  expect(rows).toMatchObject([{ status: 'accepted', total: '1250.50' }]);

  // The wait starts before the press, or a quick download could be over before anyone listens.
  const saved = page.waitForEvent('download');
  await press('Download PDF');
  expect((await saved).suggestedFilename()).toBe('quotation-QUO-000001.pdf');
});

test('where prices hold their tax, a quotation states it and costs no more', async ({ shop }) => {
  const { owner } = shop;
  // The code comes first because the rate refers to it.
  await owner.post('/tax/codes', { code: 'STD', name: 'Sales tax', tax_type: 'sales' });
  const rule = { tax_code: 'STD', rate_percent: '18', mode: 'inclusive', valid_from: '2026-01-01' };
  await owner.post('/tax/rates', rule);
  const { page, party_id, press } = await openCustomer(shop);
  const kept = () => page.evaluate(() => Object.values(localStorage).join());
  // The tax rule reaches the page some time after it opens. The form is opened only once the
  // setting is kept there, so that it knows that prices include tax.
  await expect.poll(kept).toContain('"taxExcl":false');
  await press('New quotation');
  const form = page.getByRole('dialog', { name: 'New quotation' });
  await form.getByText('Prices include tax').waitFor();
  await form.getByLabel('Description').fill('Shelf');
  await form.getByLabel('Unit price').fill('118');
  await press('Save quotation');
  // The total stays at the 118 that was typed; with the tax put on top it would be 139.24.
  await page.locator('#dailyQuotations').getByText('PKR 118.00').waitFor();
  const { rows } = await owner.get(`/quotations?party_id=${party_id}`);
  // The split is read from the quotation itself: 118 / 1.18 = 100.00, and the other 18.00 is tax.
  expect(await owner.get(`/quotations/${rows[0].id}`)).toMatchObject({ subtotal: '100.00', tax: '18.00' });
});

test('a quotation that was interrupted goes on where it was, for its customer', async ({ shop }) => {
  const { page, press } = await openCustomer(shop);
  // Added only now, because `openCustomer` has to find Ayesha in the first row.
  await shop.owner.post('/customers', { name: 'Zubair' });
  await press('New quotation');
  const form = page.getByRole('dialog', { name: 'New quotation' });
  // A locator is looked up anew at each use. With one line it fits a single field; after a line is
  // added it fits two, hence `last()`.
  const descriptions = form.getByLabel('Description');
  await descriptions.fill('Shelf');
  await press('Add line');
  await descriptions.last().fill('Door');
  await form.getByLabel('Note').fill('With delivery');
  const stored = () => page.evaluate(() => globalThis.ZarlenCommandDrafts?.loadCommandState('quotation-form'));
  // The note is typed last, so a stored draft that has it was written after both lines were filled
  // in. Ending the session earlier could lose what was typed.
  await expect.poll(async () => JSON.stringify(await stored())).toContain('With delivery');
  // A session that ends takes the dialog away.
  await page.evaluate(() => ZarlenTenantSession?.release());
  await form.waitFor({ state: 'detached' });
  // After a reload nothing is left in the page's memory, so the draft can only come from storage.
  await page.reload();

  // Opens the form for the customer of that name and gives the description of each line, so one
  // call shows both how many lines came back and what they say.
  const open = async (name: string) => {
    await page.locator('#dodevaVhell:not(.locked)').waitFor();
    await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
    await page.locator('[data-khata-list] .daily-row', { hasText: name }).getByRole('button', { name: 'View' }).click();
    await press('New quotation');
    await form.waitFor();
    return Promise.all((await descriptions.all()).map((field) => field.inputValue()));
  };
  // The other customer comes first on purpose. His form must start with one empty line, and
  // opening and closing it must not wipe or take over Ayesha's draft.
  expect(await open('Zubair')).toEqual(['']);
  await page.keyboard.press('Escape');
  expect(await open('Ayesha')).toEqual(['Shelf', 'Door']);
  expect(await form.getByLabel('Note').inputValue()).toBe('With delivery');
});

test('a customer whose edit waits to be sent still has quotations and a statement', async ({ shop }) => {
  const { page, press } = await openCustomer(shop);
  // Each upload is refused, so the edit stays on the device and the server keeps the old phone
  // number for the whole test.
  await page.route('**/api/sync/push', (route) => route.abort());
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('customers'));
  const row = page.locator('#custTable tr', { hasText: 'Ayesha' });
  await row.getByRole('button', { name: 'Edit' }).click();
  await page.getByRole('dialog').getByLabel('Phone').fill('0300 1234567');
  await press('Save');
  // The new number can only come from the device's own book here.
  await row.getByText('0300 1234567').waitFor();
  await row.getByRole('button', { name: 'View' }).click();
  await press('New quotation');
  await page.getByRole('dialog', { name: 'New quotation' }).waitFor();
  // A busy phone takes its time to step back from the form, and the statement is asked for meanwhile.
  await page.evaluate(() => {
    // `back` is bound because the browser's own method needs `history` as its `this`. The delay of
    // 500 ms lets the next press come before the step back.
    const back = history.back.bind(history);
    history.back = () => setTimeout(back, 500);
  });
  await page.keyboard.press('Escape');
  await press('Statement');
  const closing = page.locator('[data-statement-closing]').getByText('PKR 1,000.00');
  await closing.waitFor();
  // Twice the delay, so the late step back has happened by now. The statement has to be still
  // there, not taken away by a step that was meant for the form.
  await page.waitForTimeout(1000);
  expect(await closing.isVisible()).toBe(true);
  // A real step back from the statement has to end on the customer's page, where quotations are
  // started.
  await page.goBack();
  await page.getByRole('button', { name: 'New quotation' }).waitFor();
});

test('money that a customer was asked for is posted once, and the page says what is left', async ({ shop }) => {
  const { page, party_id, press } = await openCustomer(shop);
  await press('New payment request');
  await page.getByRole('dialog').getByLabel('Amount').fill('400.25');
  await press('Save draft');
  await press('Review and share');
  const message = page.locator('#dailyReminderReview textarea');
  // The message names the customer, the exact amount and the reference, and it is already filled
  // in when the review opens.
  expect(await message.inputValue()).toContain('for Ayesha: PKR 400.25. Reference: PRQ-000001.');
  await press('Close');

  await press('Record receipt');
  const form = page.getByRole('dialog', { name: 'Record money received' });
  await form.getByLabel('Received into account').selectOption({ index: 1 });
  // The confirmation isn't ticked yet, so this press must post nothing. The single payment at the
  // end proves that, too.
  await press('Post receipt');
  await form.getByText('Choose account and date, then tick that you have received the money').waitFor();
  await form.getByLabel('I confirm this money was received.').check();
  // Cuts the answer to the receipt, not its confirmation in the form. Posting and retrying must
  // together count once: 1,000 − 400.25 = 599.75.
  await cutFirstAnswer(page, /\/receive$/);
  await press('Post receipt');
  await press('Retry same receipt');
  await page.locator('#dailyPaymentRequests').getByText('Paid').waitFor();
  await page.locator('[data-party-balances]').getByText('PKR 599.75').waitFor();
  expect((await shop.owner.get(`/customers/${party_id}/payments`)).rows).toMatchObject([{ amount: '400.25' }]);

  await press('Payments');
  await page.locator('[data-daily="payment-detail"]').click();
  // Listening and pressing start together, so the download can't slip by between them.
  const [voucher] = await Promise.all([page.waitForEvent('download'), press('Download')]);
  expect(voucher.suggestedFilename()).toBe('receipt-RCP-000001.pdf');
});

test('whoever was saved a moment ago is offered something, asked for money and shown a statement at once', async ({
  shop,
}) => {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  // Each round uses a new customer and another button. Two of them open a dialog and the statement
  // opens a view, so each row also says where the name has to appear.
  for (const [name, asked, shownIn] of [
    ['Sana', 'New quotation', '[role="dialog"]'],
    ['Bilal', 'New payment request', '[role="dialog"]'],
    ['Chand', 'Statement', '[data-party-view]'],
  ] as const) {
    // The promise runs its function at once, so `isPressed` is already the real resolver when the
    // next line is reached. The empty function only gives it a first value.
    let isPressed = () => {};
    const pressed = new Promise<void>((resolve) => {
      isPressed = resolve;
    });
    // Holds the first upload until both presses are made, so the server can't have got the
    // customer through it before then. With `times: 1` the later uploads pass freely.
    await page.route('**/api/sync/push', (route) => pressed.then(() => route.continue()), { times: 1 });
    await page.evaluate(() => ZarlenOpeningBooks?.openForm?.('customer'));
    await page.getByLabel('Customer name').fill(name);
    await page.getByLabel('Owes you already').fill('500');
    await page.click('#formSave');
    // The form has to close while the upload is still held; saving must not wait for the server.
    await page.locator('#formSheet').waitFor({ state: 'hidden' });
    await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
    await page.locator('[data-khata-list] .daily-row', { hasText: name }).getByRole('button', { name: 'View' }).click();
    // Nothing shows yet that the first press was heard.
    await press(asked);
    // The second press comes while the first is still waiting for the customer to go up. It must
    // not open a second dialog.
    await press(asked);
    // Only now may the upload go on, and what was pressed can be answered.
    isPressed();
    await page.locator(shownIn).getByText(name).waitFor();
    await page.keyboard.press('Escape');
    // One Escape must be enough. If both presses had opened a dialog, one would still be visible
    // here.
    await expect.poll(() => page.locator('[role="dialog"]:visible').count()).toBe(0);
  }
});

test('from the quotation to the return, the page, the papers and the ledger say the same of what is owed', async ({
  shop,
}) => {
  const { owner } = shop;
  await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '60', selling_price: '100' });
  const { page, party_id, press } = await openCustomer(shop);
  const go = (id: string) => page.evaluate((to) => ZarlenOpeningBooks?.go?.(to), id);
  const dialog = (name: string | RegExp) => page.getByRole('dialog', { name });
  // Compares one amount on the customer's page, on the statement, in account 1100 and in the
  // collections report. `rest` is what the invoice alone still owes, so it is left out until there
  // is one. It moves to the customer's page first and ends there, wherever the caller was.
  const owes = async (amount: string, rest?: string) => {
    await go('party');
    await page.locator('[data-party-balances]').getByText(`PKR ${amount}`).first().waitFor({ timeout: 30_000 });
    await press('Statement');
    await page.locator('[data-statement-closing]').getByText(`PKR ${amount}`).waitFor({ timeout: 30_000 });
    await press('Back to party');
    // The page groups thousands and the server doesn't: '1,300.00' becomes '1300.00'. Only the
    // first comma is replaced, which is enough below a million.
    const exact = amount.replace(',', '');
    expect(await balances(owner, '1100')).toEqual([exact]);
    expect((await owner.get('/reports/collections')).party_balances).toEqual([{ id: party_id, balance: exact }]);
    // The test makes a single sale, so the first of the list is the invoice.
    const [sale] = await owner.get('/sales');
    if (rest) expect(await owner.get(`/sales/${sale.id}/print`)).toMatchObject({ balance_due: rest });
  };

  await press('New quotation');
  const offer = dialog('New quotation');
  await offer.getByLabel('Description').fill('Rice');
  await offer.getByLabel('Quantity').fill('10');
  await offer.getByLabel('Unit price').fill('100');
  await press('Save quotation');
  await press('Mark sent');
  await press('Accepted');
  await page.locator('#dailyQuotations').getByText('Accepted', { exact: true }).waitFor();

  await go('customerorders');
  await press('New Customer PO');
  const order = dialog('Create Customer Purchase Order');
  await order.getByLabel('Customer *').selectOption(party_id);
  await order.getByLabel('Ordered Qty').fill('10');
  await press('Save Customer Purchase Order');
  const record = page.locator('[data-record]').first();
  // Two deliveries of 6 and 4 make up the 10 ordered. The note that opens after each has to be
  // closed before the order can be used again.
  for (const qty of ['6', '4']) {
    await record.getByRole('button', { name: 'Issue Partial Delivery Challan' }).click();
    const delivery = dialog(/^Issue Partial Delivery Challan/);
    await delivery.getByRole('group', { name: 'Line 1' }).getByRole('textbox').fill(qty);
    await press('Confirm Partial Delivery');
    await dialog(/^Delivery Challan/)
      .getByRole('button', { name: 'Close' })
      .click();
  }
  // Ten units at 100 are quoted, ordered and delivered, yet only the opening 1,000 is owed: none
  // of these papers is a bill.
  await owes('1,000.00');

  await go('customerorders');
  await record.getByRole('button', { name: 'Generate Sales Invoice' }).click();
  const bill = dialog(/^Partial Sales Invoice/);
  // Six of the ten delivered are billed, 6 × 100 = 600, on credit so that all of it stays due.
  await bill.getByLabel('Qty to Invoice *').fill('6');
  await bill.getByLabel('Payment Method').selectOption('Credit');
  await bill.getByRole('button', { name: 'Generate Sales Invoice' }).click();
  const invoice = dialog('Invoice INV-000001');
  await invoice.getByText('Due PKR 600.00', { exact: true }).waitFor();
  await press('Collect / Split Payment');
  const payment = dialog('Record customer payment');
  // Each source of the payment is its own numbered line, and all of them have a field called
  // Amount.
  const amount = (line: number) => payment.getByRole('group', { name: `Line ${line}` }).getByLabel('Amount');
  await amount(1).fill('100');
  await press('Add Source');
  // Two sources in one payment, 100 + 200 = 300, leave 300 of the 600 due.
  await amount(2).fill('200');
  await press('Record payment');
  await invoice.getByText('Due PKR 300.00', { exact: true }).waitFor();
  await invoice.getByRole('button', { name: 'Close' }).click();
  // 1,000 from before + 600 billed − 300 paid = 1,300, of which the invoice owes 300.
  await owes('1,300.00', '300.00');

  await go('returns');
  await press('Process Return');
  const goodsBack = dialog('Process Return');
  await goodsBack.getByLabel('Find document').fill('INV-000001');
  // One unit of the six comes back at 100, so the customer's balance and the invoice each fall by
  // 100, to 1,200 and 200.
  await goodsBack.getByLabel('Return quantity').fill('1');
  await goodsBack.getByLabel('Reason').selectOption('Wrong item sent');
  await press('Complete Return');
  await dialog('Goods return').getByRole('button', { name: 'Close' }).click();
  await owes('1,200.00', '200.00');
  await page.locator('[data-party-activity]').getByText('SRN-000001').waitFor({ timeout: 30_000 });
  // Goods that came back aren't money.
  await page.locator('#dailyPartyLatest').getByText('PKR 200.00').waitFor();
});
