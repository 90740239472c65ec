/*
 * Drives the customer screens in a browser and checks the outcome through the owner's API and the
 * account balances. The first test takes one customer through adding, reminding, paying,
 * write-off, reversal and refund, with some answers cut off on the way. The second opens prepared
 * drafts for a profile change and a refund, and the third lets two users edit the same customer.
 * Throughout, a repeated save must not count twice, and a change made elsewhere must not be
 * overwritten.
 */
import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';
import { openScreen } from './screen-kit.ts';

const SHOTS = process.env.ZARLEN_SHOTS;

test('a customer is added, found, reminded, pays, and the rest is written off, though answers are lost', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED|status of 422/);
  const { owner } = shop;
  await owner.post('/customers', { name: 'Bilal', phone: '0300 1234567' });
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => location.assign('#/customers'));
  // Without the environment variable this gives a falsy value instead of a promise, and awaiting
  // it does nothing.
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/${name}.png`, fullPage: true });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

  await page.getByText('1 customer · PKR').waitFor();
  await press('Add Customer');
  const form = page.getByRole('dialog', { name: 'Add Customer' });
  // The reminder is matched later as "Hello Ayesha," so the blanks typed around the name must not
  // survive the save.
  await form.getByLabel('Name *').fill(' Ayesha ');
  // This is Bilal's number in its international form, so the form has to compare the numbers
  // themselves and not the way they are written.
  await form.getByLabel('Phone').fill('+92 300 1234567');
  await form.getByLabel('Opening balance (PKR)').fill('1000');
  await form.getByRole('button', { name: 'Add Customer' }).click();
  await form.getByText('matches phone').waitFor();
  await shot('duplicate');
  await form.getByLabel('Phone').fill('+92 321 7654321');
  const added = await cutFirstAnswer(page, '**/api/customers');
  await form.getByRole('button', { name: 'Add Customer' }).click();
  await press('Create profile');
  await form.getByRole('button', { name: 'Retry same save' }).click();
  await page.getByText('2 customers · PKR').waitFor();
  // The first two entries recorded for this address must be identical: the retry repeats the same
  // save and does not start a new one.
  expect(added[1]).toBe(added[0]);
  await shot('list');

  const [{ id: customer_id }] = await owner.get('/customers?q=Ayesha');
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '5', purchase_price: '80' });
  const wrong = await owner.post('/sales', { customer_id, items: [{ product_id, qty: '1', unit_price: '100' }] });
  // The reversed sale has to show as void and leave the debt at the opening 1,000.00, which the
  // reminder then names.
  await owner.post(`/sales/${wrong.id}/reverse`, { reason: 'Wrong customer' });
  await page.getByRole('link', { name: 'Ayesha' }).click();
  await page.getByText('Customer owes you', { exact: true }).waitFor();
  await page.getByRole('row', { name: wrong.invoice_no }).getByText('Void').waitFor();
  await press('Reminder');
  const message = page.getByLabel('Review message');
  await expect.poll(() => message.inputValue()).toMatch(/^Hello Ayesha, .* of PKR 1,000\.00 as of /);

  await press('Receive payment');
  const payment = page.getByRole('dialog', { name: 'Record customer collection' });
  await payment.getByLabel('Treatment').selectOption('party_control');
  await payment.getByLabel('Amount · PKR', { exact: true }).fill('300');
  await payment.getByLabel('Named cash / bank account').selectOption({ index: 1 });
  await payment.getByRole('button', { name: 'Review payment' }).click();
  await press('Record payment');
  await payment.getByRole('button', { name: 'Done' }).click();
  // 1,000.00 owed less the 300.00 just received.
  await page.locator('[data-balance]').getByText('700.00').waitFor();
  // What was being written is still there.
  expect(await message.inputValue()).toMatch(/^Hello Ayesha/);

  await page.getByText('Account adjustments').click();
  await press('Write off a debt');
  const debt = page.getByRole('dialog', { name: 'Write off a debt' });
  await debt.getByLabel('Amount (PKR)').fill('700');
  await debt.getByLabel('Reason').fill('Moved away');
  // The write-off meets a cut answer and is tried again, yet the balances below must show 700.00
  // given up once.
  await cutFirstAnswer(page, '**/api/customers/*/write-off');
  await debt.getByRole('button', { name: 'Write off', exact: true }).click();
  await debt.getByRole('button', { name: 'Try again' }).click();
  await page.locator('[data-balance]').getByText('Settled').waitFor();
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '700.00']);
  await shot('ledger');

  // She is back, and pays too much.
  await press('Reverse');
  const reversal = page.getByRole('dialog', { name: 'Reverse WO-000001' });
  await reversal.getByLabel('Reason').fill('She came back');
  await reversal.getByRole('button', { name: 'Post reversal' }).click();
  await page.locator('[data-balance]').getByText('700.00').waitFor();
  // The reversal is an entry of its own, and neither it nor the write-off it cancelled may offer
  // to be reversed again.
  expect(await page.getByRole('button', { name: 'Reverse', exact: true }).count()).toBe(0);
  // 750 paid against the restored 700 leaves 50 in credit. That is why a refund of 60 is refused
  // below and one of 50 goes through.
  await owner.post('/payments', { party_id: (await owner.get('/customers?q=Ayesha'))[0].id, amount: '750' });
  await press('Refund credit');
  const refund = page.getByRole('dialog', { name: 'Refund credit' });
  await refund.getByLabel('Amount (PKR)').fill('60');
  await refund.getByLabel('Reason').fill('Paid too much');
  await refund.getByRole('button', { name: 'Record refund' }).click();
  await refund.getByText(/Only money in credit can be refunded; on .+ that is 50\.00\./).waitFor();
  await refund.getByLabel('Amount (PKR)').fill('50');
  await refund.getByRole('button', { name: 'Record refund' }).click();
  await page.locator('[data-balance]').getByText('Settled').waitFor();
  // 300 and 750 came in and 50 went out, which leaves 1,000.00. The opening debt is thereby
  // settled exactly.
  expect(await balances(owner, '1100', '1000')).toEqual(['0', '1000.00']);
});

test('an instruction changes a customer as it was reviewed, and refunds what is in credit once', async ({ shop }) => {
  // The terms are reviewed anew: the first ones were empty.
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha', phone: '0300 1234567' });
  await owner.post('/payments', { party_id, amount: '80' });
  // The draft carries this revision as the one it expects. Once the first save has changed the
  // customer, the same draft is out of date.
  const { revision } = await owner.get(`/customers/${party_id}/profile`);
  const page = await openScreen(shop, '<button>Books</button>');
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  // Registers the intended request with the server first and returns the id of that review. The
  // result is spread into the draft, so the form receives the terms and the review they belong to
  // together.
  const reviewOf = async (command_operation: string, request: object) => {
    const { id } = await owner.post('/ai-entry/commands/reviews', { operation: command_operation, ...request });
    return { command_review_id: id, command_operation };
  };
  const change = { kind: 'customers', id: party_id, name: 'Ayesha', changes: { credit_limit: '500' } };
  const put = { method: 'PUT', path: `/customers/${party_id}`, body: {} };
  const draft = { ...change, expected_revision: revision, ...(await reviewOf('party.update', put)) };
  await page.evaluate((given) => kit.openPartyCommandDraft(given), draft);
  const form = page.getByRole('dialog', { name: 'Edit Customer' });
  // The value comes from the draft's changes, not from the stored customer, who has no credit
  // limit of 500 yet.
  expect(await form.getByLabel('Credit limit · PKR').inputValue()).toBe('500');
  await form.getByRole('button', { name: 'Save Changes' }).click();
  await page.getByText('Credit limit: PKR 500.').waitFor();
  await page.getByRole('button', { name: 'Update profile' }).click();
  await form.waitFor({ state: 'detached' });
  // The draft named the credit limit alone, so the phone number must come through the save
  // untouched.
  expect(await owner.get('/customers')).toMatchObject([{ phone: '0300 1234567', credit_limit: '500.00' }]);
  // The same draft is opened a second time with its old revision, and must be refused before a
  // form can overwrite the newer details.
  const again = page.evaluate((given) => kit.openPartyCommandDraft(given), draft);
  await expect(again).rejects.toThrow('These details have changed meanwhile.');

  const post = { method: 'POST', path: `/customers/${party_id}/refund`, body: {} };
  const terms = { party_id, currency: 'PKR', amount: '80', payment_method: 'cash', date: businessDay() };
  const refund = { ...terms, ...(await reviewOf('customer.refund', post)) };
  await page.evaluate((given) => kit.openCustomerRefundCommandDraft(given), refund);
  const dialog = page.getByRole('dialog', { name: 'Refund credit' });
  await dialog.getByLabel('Reason').fill('Paid twice');
  await cutFirstAnswer(page, '**/api/customers/*/refund');
  await dialog.getByRole('button', { name: 'Record refund' }).click();
  await page.getByRole('button', { name: 'Confirm refund' }).click();
  await dialog.getByRole('button', { name: 'Try again' }).click();
  await dialog.waitFor({ state: 'detached' });
  // The 80 paid in is the 80 paid out, so both balances return to 0. A refund booked again by the
  // retry would leave them uneven.
  expect(await balances(owner, '1100', '1000')).toEqual(['0', '0']);
});

test('what is typed into a customer whom somebody else has changed meanwhile is there again beside that change', async ({
  shop,
}) => {
  shop.expectError(/status of 409/);
  const { owner, server } = shop;
  const { id } = await owner.post('/customers', { name: 'Aysha', phone: '0300 1234567' });
  // The page belongs to a hired manager while the owner works through the API, so the two changes
  // come from different users.
  const page = await shop.open({ as: await server.hire(owner, 'manager'), path: '/app.html#/customers' });
  const form = page.getByRole('dialog', { name: 'Edit Customer' });
  const save = async () => {
    await form.getByRole('button', { name: 'Save Changes' }).click();
    await page.getByRole('button', { name: 'Update profile' }).click();
  };
  await page.getByRole('button', { name: 'Edit' }).first().click();
  await form.getByLabel('Address').fill('12 Mall Road');
  // The owner corrects the name while the form is open. The save that follows still rests on the
  // older customer and is answered with a 409, so the form stays open.
  await owner.put(`/customers/${id}`, { name: 'Ayesha' });
  await save();
  await form.getByRole('button', { name: 'Close' }).click();
  await page.getByRole('button', { name: 'Edit' }).first().click();
  // The form was closed and opened again, so the address can come only from what was kept of the
  // failed attempt; the server has not stored it.
  expect(await form.getByLabel('Address').inputValue()).toBe('12 Mall Road');
  await save();
  await form.waitFor({ state: 'detached' });
  // The second save must add the address without putting the old spelling "Aysha" back over the
  // owner's correction.
  expect(await owner.get(`/customers/${id}/profile`)).toMatchObject({ name: 'Ayesha', address: '12 Mall Road' });
});
