/*
 * Walks through the life of an invoice in a real browser and checks in the books what each stage
 * left there. The owner's API calls prepare customers, quotations and reviews, the page does the
 * work, and the API is read again to compare. Answers are cut off on purpose, so that the screen
 * has to offer its retry. What the cutting helper records goes into a Set: size 1 means that
 * something was recorded and that a repeat did not differ from the first attempt. Steps within a
 * test build on each other, so their order matters.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';
import { openScreen } from './screen-kit.ts';

/**
 * Names the folder for screenshots. When it is unset or empty no picture is taken, and the tests
 * check the same things without them.
 */
const SHOTS = process.env.ZARLEN_SHOTS;

test('an accepted offer becomes an invoice that is changed, posted, paid in part and taken back, though answers are lost', async ({
  shop,
}) => {
  // A cut answer shows up in the browser as this network error, so it is announced before the
  // first cut.
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const accounts = await owner.get('/accounts');
  // Throws when no account has the code, so a missing account stops the test here and not at a
  // later comparison.
  const idOf = (code: string) => accounts.find((one: { code: string }) => one.code === code).id;
  const lines = [{ description: 'Shelf', quantity: '3', unit_price: '10', discount_percent: '10', tax_percent: '17' }];
  const offer = { id: randomUUID(), party_id, lines };
  await owner.post('/quotations', offer);
  await owner.post(`/quotations/${offer.id}/status`, { status: 'accepted' });

  const page = await shop.open();
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/${name}.png`, fullPage: true });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
  await page.locator('[data-khata-list] [data-daily="party"]').first().click();
  await press('View quotations');
  await press('Make invoice');
  await page.getByText('Draft invoice created. Review and post it from Invoices.').waitFor();
  await shot('converted');
  // Changing only the hash moves to the invoices without reloading the page.
  await page.evaluate(() => {
    location.hash = '#/invoicing';
  });

  // The locator is looked up again at each use, so it follows the row from Draft to Void. It has
  // no filter by number, which works because this test makes a single invoice.
  const row = page.locator('[data-record]');
  await row.getByText('Draft').waitFor();
  await shot('list');
  const edit = page.getByRole('dialog', { name: /Edit Invoice/ });
  const line = edit.getByRole('group', { name: 'Line 1' });
  // The pattern fits whatever is done at the address of one invoice, so the method is named to
  // single out the saving.
  const changes = await cutFirstAnswer(page, '**/api/invoices/*', 'PUT');
  await row.getByRole('button', { name: 'Open invoice' }).click();
  // 3 x 10 is 30, less 10% is 27, and 17% tax on that is 4.59, together 31.59. The tax is reckoned
  // after the discount.
  await edit.getByText('Draft invoice preview: PKR 31.59').waitFor();
  await shot('edit');
  await line.getByLabel('Quantity').fill('6');
  // The server keeps no blank notes.
  await edit.getByLabel('Notes').fill('  ');
  // Doubling the quantity gives 60, less 6 is 54, plus 9.18 tax is 63.18. Waiting for it makes
  // sure that the form has taken in the new quantity before it is saved.
  await edit.getByText('Draft invoice preview: PKR 63.18').waitFor();
  await edit.getByRole('button', { name: 'Save', exact: true }).click();
  await edit.getByRole('button', { name: 'Retry same invoice' }).waitFor();
  await shot('held');
  // The first saving got no answer, so the form can't know whether it was kept. It offers the same
  // request again instead of a fresh one.
  await edit.getByRole('button', { name: 'Retry same invoice' }).click();
  await row.getByText('63.18').waitFor();
  expect(new Set(changes).size).toBe(1);

  const postings = await cutFirstAnswer(page, '**/api/invoices/*/post');
  await row.getByRole('button', { name: 'Post invoice' }).click();
  const post = page.getByRole('dialog', { name: 'Post this invoice to your books?' });
  await shot('post');
  await post.getByRole('button', { name: 'Post', exact: true }).click();
  await post.getByRole('button', { name: 'Retry same posting' }).click();
  await row.getByText('Sent').waitFor();
  expect(new Set(postings).size).toBe(1);
  // The customer's account 1100 rises by the whole 63.18, while 2100 shows the 9.18 of tax as a
  // credit, hence the minus. Had the retry posted a second time, both amounts would be doubled.
  expect(await balances(owner, '1100', '2100')).toEqual(['63.18', '-9.18']);

  const payments = await cutFirstAnswer(page, '**/api/invoices/*/payment');
  await row.getByRole('button', { name: 'Apply Payment' }).click();
  const pay = page.getByRole('dialog', { name: 'Apply Payment' });
  // One hundredth more than the 63.18 that is owed, the smallest amount that must be refused. The
  // dialog stays open, so the amount can be corrected in place.
  await pay.locator('[name="amount"]').fill('63.19');
  await pay.getByLabel('Named cash / bank account').selectOption(idOf('1000'));
  await pay.getByRole('button', { name: 'Apply Payment' }).click();
  await pay.getByText('Payment exceeds the invoice balance').waitFor();
  await pay.locator('[name="amount"]').fill('3.18');
  await shot('pay');
  await pay.getByRole('button', { name: 'Apply Payment' }).click();
  await pay.getByRole('button', { name: 'Retry same payment' }).click();
  await page.getByRole('dialog', { name: 'Payment receipt' }).getByText('PKR 3.18').waitFor();
  await shot('receipt');
  await press('Close');
  await row.getByText('Partial').waitFor();
  expect(new Set(payments).size).toBe(1);
  // 63.18 less 3.18 leaves 60.00 owed, and the 3.18 lies in account 1000. A payment counted twice
  // would leave 56.82.
  expect(await balances(owner, '1100', '1000')).toEqual(['60.00', '3.18']);

  const [payment] = await owner.get('/payments');
  // The payment is taken back through the API, before the invoice itself is reversed on the page.
  // The invoice is opened only afterwards, so its view can show the state without the payment.
  await owner.post(`/payments/${payment.id}/reverse`, {});
  await row.getByRole('button', { name: 'Open invoice' }).click();
  const view = page.getByRole('dialog', { name: /View Invoice/ });
  await shot('view');
  await view.getByRole('button', { name: 'Reverse' }).click();
  // The question that follows has a button of the same name as the one just pressed. The last one
  // in the page is taken, which is that of the question.
  await page.getByRole('button', { name: 'Reverse', exact: true }).last().click();
  await row.getByText('Void').waitFor();
  // Invoice, payment and both reversals cancel out in each account: for 1100 that is 63.18 - 3.18
  // + 3.18 - 63.18.
  expect(await balances(owner, '1100', '1000', '2100')).toEqual(['0', '0', '0']);
});

test('a draft that somebody else changed is saved only on top of what they wrote', async ({ shop }) => {
  shop.expectError(/status of 409/);
  const { owner } = shop;
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const accounts = await owner.get('/accounts');
  const { id: account_id } = accounts.find((one: { code: string }) => one.code === '4900');
  const day = businessDay();
  // Kept as one object because the other user's change below sends it again whole, with nothing
  // but the notes and the revision added.
  const body = {
    party_id,
    issue_date: day,
    due_date: day,
    notes: null,
    items: [{ description: 'Repair', quantity: '1', unit_price: '100', account_id }],
  };
  const { id } = await owner.post('/invoices', body);
  const page = await shop.open({ width: 360, path: `/app.html#/invoicing?id=${id}` });
  const edit = page.getByRole('dialog', { name: /Edit Invoice/ });
  await edit.getByLabel('Notes').fill('Mine');
  // Has to come after the form was opened and filled. The form then still holds revision 1 while
  // the server moves on to 2, which is what makes the next saving stale.
  await owner.put(`/invoices/${id}`, { ...body, notes: 'Theirs', revision: 1 });
  await edit.getByRole('button', { name: 'Save', exact: true }).click();
  await edit.getByText('Another user changed this draft.').first().waitFor();
  await edit.getByRole('button', { name: 'Review saved invoice' }).click();
  await page.getByText('Theirs').waitFor();
  // Takes over the newer revision number but leaves what was typed in the form, so the second
  // saving is accepted and still says 'Mine'.
  await page.getByRole('button', { name: 'Use latest revision' }).click();
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/phone-edit.png`, fullPage: true });
  await edit.getByRole('button', { name: 'Save', exact: true }).click();
  await edit.waitFor({ state: 'detached' });
  // The draft began at 1, the other user's change made it 2 and this saving 3. The refused attempt
  // did not count.
  expect(await owner.get(`/invoices/${id}`)).toMatchObject({ notes: 'Mine', revision: 3 });
});

test('an instruction becomes one draft, under the rate of the day for services, also when its answer was lost', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const accounts = await owner.get('/accounts');
  const { id: account_id } = accounts.find((one: { code: string }) => one.code === '4900');
  const review = { operation: 'invoice.create', method: 'POST', path: '/invoices', body: {} };
  // The review has to exist on the server first, since its id is what ties the draft, and each
  // later opening of it, to one instruction.
  const { id: command_review_id } = (await owner.post('/ai-entry/commands/reviews', review)) as { id: string };
  const page = await openScreen(shop, '<p>Books</p>');
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  // The rates are answered here, so the sum does not hang on what the server has stored. 165,000
  // parts per million are 16.5%, which makes 116.50 out of 100. The route must stand before the
  // form asks for rates.
  await page.route('**/api/tax/rates', (route) =>
    route.fulfill({ json: [{ tax_code: 'SVC', rate_ppm: 165_000, mode: 'exclusive', valid_from: '2026-01-01' }] }),
  );
  const lines = [{ description: 'Repair', quantity: '1', unit_price: '100', account_id }];
  const draft = { command_review_id, currency: 'PKR', party_id, date: businessDay(), notes: 'Gate', lines };
  // Fields given in the call replace those of the draft, so one test value can be spoiled while
  // the rest stays valid.
  const open = (more: object = {}) =>
    page.evaluate((given) => kit.openInvoiceCommandDraft(given), { ...draft, ...more });
  await expect(open({ lines: [] })).rejects.toThrow('This invoice isn’t there any more. Say or write it again.');

  await open();
  const form = page.getByRole('dialog', { name: 'Edit Invoice' });
  await form.getByLabel('Due Date').fill(businessDay());
  // The line came without a tax percentage, and the form says so instead of silently reckoning
  // with none. Choosing the code supplies the rate.
  await form.getByText('Invoice preview unavailable: Enter a percentage').waitFor();
  await form.locator('[data-field="tax_code"]').selectOption('SVC');
  await form.getByText('Draft invoice preview: PKR 116.50').waitFor();
  const sent = await cutFirstAnswer(page, '**/api/invoices');
  await form.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByText('Save this draft for PKR 116.50?').waitFor();
  await page.getByRole('button', { name: 'Save draft' }).click();
  await form.getByRole('button', { name: 'Retry same invoice' }).waitFor();
  await page.keyboard.press('Escape');
  // Leaving while the outcome is unknown keeps the unfinished request. Opening the same
  // instruction again then leads to the saved invoice and not to an empty start.
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await open();
  await form.getByRole('button', { name: 'Review saved invoice' }).click();
  await page.getByText('Invoice draft saved').waitFor();
  expect(new Set(sent).size).toBe(1);
  const [invoice, ...others] = await owner.get('/invoices');
  // The empty rest is the point: the lost answer, the leaving and the second opening together made
  // no second invoice.
  expect([invoice, others]).toMatchObject([{ total: '116.50', status: 'draft', notes: 'Gate' }, []]);
  expect(page.url()).toContain(`#/invoicing?id=${invoice.id}`);
});
