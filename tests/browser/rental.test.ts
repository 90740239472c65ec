/*
 * Takes one rental from writing down the asset through agreement, deposit, check-out, return and
 * invoice to closing, with the steps done in the page's dialogs. The server's answer is cut for
 * the agreement, the deposit and the invoice; each is then retried, and the bodies sent are
 * compared. Each step needs the status the one before it left, so their order can't be changed.
 */
import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

test('a generator is hired out with a deposit, and each step of it is saved once though answers are lost', async ({
  shop,
}) => {
  shop.expectError(/status of 409|net::ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['rental', 'services'] });
  const { id: party_id } = await owner.post('/customers', { name: 'Bilal' });
  // The service's own price is 1, so the 4000 paid near the end comes from the charge agreed in
  // the contract.
  await owner.post('/services', { name: 'Generator hire', price: '1', taxable: false });
  // A deposit is owed back to the customer, so it needs a liability account. The deposit form
  // picks this one by its label later on.
  await owner.post('/accounts', { code: '2300', name: 'Rental deposits', type: 'Liability' });
  const page = await shop.open({ timeZone: 'Asia/Karachi' });
  const screen = page.locator('.page.on');
  // Resolved at each use to the last dialog in the document. With the asset form open over the
  // agreement it means the asset form, and once that closes it means the agreement again.
  const dialog = page.getByRole('dialog').last();
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  // An action is saved in two presses, and the request leaves with the second. An answer that
  // should get lost must therefore be cut before this is called.
  const confirm = async () => {
    await press('Review action');
    await page.getByRole('button', { name: 'Confirm action' }).click();
  };
  // The heading joins title and status, so waiting for it also waits until the step before has
  // taken effect.
  const opened = (status: string) => dialog.getByRole('heading', { name: `Wedding ${status}` }).waitFor();

  await page.locator('[data-go="rentalassets"]').first().click();
  await screen.getByRole('button', { name: 'Add rental asset' }).click();
  await dialog.getByLabel('Rental asset identity').fill('GEN-7');
  await dialog.getByLabel('Asset description').fill('10 kVA, with trolley');
  await confirm();
  await screen.getByRole('button', { name: 'Check rental availability' }).click();
  await dialog.getByText('Available for these dates').waitFor();
  await press('New rental agreement');
  await dialog.getByLabel('Agreement title').fill('Wedding');
  // The asset whose dates were just checked is carried over into the agreement.
  expect(await dialog.getByLabel('Rental asset').locator(':checked').textContent()).toBe('GEN-7');
  // The customer wants another one, which nobody has written down: the agreement stays as it is.
  await press('Add rental asset');
  await dialog.getByLabel('Rental asset identity').fill('GEN-8');
  await dialog.getByLabel('Asset description').fill('5 kVA');
  await confirm();
  expect(await dialog.getByLabel('Agreement title').inputValue()).toBe('Wedding');
  // The new asset is chosen without a hand on the list, but a moment after the dialog closes;
  // hence the poll.
  await expect.poll(() => dialog.getByLabel('Rental asset').locator(':checked').textContent()).toBe('GEN-8');
  await dialog.getByLabel('Customer', { exact: true }).selectOption({ label: 'Bilal' });
  await dialog.getByLabel('Rental service').selectOption({ label: 'Generator hire' });
  await press('Check selected availability');
  await dialog.getByText('Available for these dates').waitFor();
  await dialog.getByLabel('Agreed refundable deposit').fill('5000');
  // A bare date is parsed as midnight UTC and written back in UTC, so taking off one day of
  // 86,400,000 milliseconds gives the day before in any time zone: 1 March becomes the last of
  // February.
  const yesterday = new Date(Date.parse(businessDay()) - 86_400_000).toISOString().slice(0, 10);
  await dialog.getByLabel('Agreement starts').fill(yesterday);
  expect(await dialog.getByLabel('Charge starts').inputValue(), 'the whole time').toBe(yesterday);
  await dialog.getByLabel('Agreed charge amount').fill('4000');
  const agreements = await cutFirstAnswer(page, '**/api/contracts');
  await confirm();
  await press('Retry same action');
  await dialog.waitFor({ state: 'detached' });
  // The list holds the bodies that were sent. One distinct body means that the retry repeated the
  // first request to the letter.
  expect(new Set(agreements).size).toBe(1);

  await page.locator('[data-go="rentalcontracts"]').first().click();
  await screen.getByRole('button', { name: 'Open rental agreement' }).click();
  await opened('Reserved');
  await press('Receive rental deposit');
  // The amount comes from the deposit agreed in the contract and need not be typed again.
  expect(await dialog.getByLabel('Deposit amount').inputValue()).toBe('5000.00');
  await dialog.getByLabel('Cash or bank ledger').selectOption({ index: 1 });
  await dialog.getByLabel('Refundable-deposit liability ledger').selectOption({ label: '2300 · Rental deposits' });
  await dialog.getByLabel('Reason').fill('Paid at the counter');
  const deposits = await cutFirstAnswer(page, '**/api/contracts/*/deposits');
  await confirm();
  await press('Retry same action');
  await dialog.getByText('Paid at the counter').waitFor();
  expect(new Set(deposits).size).toBe(1);

  await press('Record rental check-out');
  await dialog.getByLabel('Actual custody date').fill(yesterday);
  await confirm();
  await opened('Checked out');
  await press('Record rental return');
  await confirm();
  await opened('Returned');
  await press('Review rental invoice');
  const bills = await cutFirstAnswer(page, '**/api/contracts/*/bill');
  await confirm();
  await press('Retry same action');
  await dialog.getByRole('link', { name: 'Open sale' }).waitFor();
  expect(new Set(bills).size).toBe(1);
  await press('Close rental agreement');
  await confirm();
  // Closing is refused as long as the rental invoice is open. The payment is then entered outside
  // the page, and the refused dialog is left before the deposit is refunded.
  await dialog.getByText('is not paid yet').waitFor();
  await owner.post('/payments', { party_id, amount: '4000' });
  await press('Cancel');
  await press('Refund rental deposit');
  await dialog.getByLabel('Cash or bank ledger').selectOption({ index: 1 });
  await dialog.getByLabel('Reason').fill('Nothing broken');
  await confirm();
  await dialog.getByText('Nothing broken').waitFor();
  await press('Close rental agreement');
  await confirm();
  await opened('Closed');
  const correct = 'Correct deposit movement';
  // A closed agreement offers no further steps. Two corrections remain, matching the two deposit
  // movements: the one received and the one refunded.
  expect(await dialog.getByRole('button').allInnerTexts()).toEqual(['Close', correct, correct]);
});
