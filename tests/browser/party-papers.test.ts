/*
 * Follows one customer's papers on a phone-sized page: the statement with its PDF and reminder,
 * the use of an advance or a credit on a sale, and the release of it again. A shared helper books
 * the same debts and advance for the first three tests, so their amounts can be worked out from
 * it. What the page shows is compared with the server's own figures. The last test books its own
 * sale to follow a written-off debt through a return.
 */
import { buffer } from 'node:stream/consumers';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

/** The page of the only customer, who owes 1,250.55 and 100.05, and paid 75 ahead. */
async function openCustomer(shop: Shop): Promise<{ page: Page; id: string }> {
  const { owner } = shop;
  const { id } = await owner.post('/customers', { name: 'Ayesha', opening_balance: '1250.55' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '5' });
  // 3 × 33.35 = 100.05. With the opening 1,250.55 and less the 75 paid ahead, the statement has to
  // close at 1,275.60.
  await owner.post('/sales', { customer_id: id, items: [{ product_id, qty: '3', unit_price: '33.35' }] });
  // Booked as an advance, the payment does not reduce the sale, which stays open at its full
  // 100.05 until the advance is applied.
  await owner.post('/payments', { party_id: id, amount: '75', accounting_treatment: 'advance' });
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
  await page.locator('[data-khata-list] [data-daily="party"]').first().click();
  return { page, id };
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

/** The latest entries of the page name some of them, too. */
const pressListed = (page: Page, number: string) =>
  page.locator('#dailyPartyDocuments').getByRole('button', { name: number, exact: true }).click();

test('a statement closes with what the server says is owed, and leaves as a PDF without a connection too', async ({
  shop,
}) => {
  const { page, id } = await openCustomer(shop);
  const closing = page.locator('[data-statement-closing]');
  const download = async () => {
    // Waiting for the download begins before the click, so a file that arrives at once is not
    // missed.
    const [file] = await Promise.all([page.waitForEvent('download'), press(page, 'Download PDF')]);
    // The middle part may consist of letters of any script and hyphens, followed by a date.
    expect(file.suggestedFilename()).toMatch(/^statement-\p{L}[\p{L}-]*-\d{4}-\d\d-\d\d\.pdf$/u);
    return (await buffer(await file.createReadStream())).subarray(0, 5).toString();
  };
  await press(page, 'Statement');
  await closing.getByText('PKR 1,275.60').waitFor();
  // The statement is left once by the browser's Back and once by the page's own button. Either way
  // it must fill itself again when it is reopened.
  await page.goBack();
  await press(page, 'Statement');
  await press(page, 'Back to party');
  await press(page, 'Statement');
  await closing.getByText('PKR 1,275.60').waitFor();
  expect((await shop.owner.get(`/customers/${id}/history`)).closing_balance).toBe('1275.60');
  expect(await download()).toBe('%PDF-');

  await page.context().setOffline(true);
  // The page has to know that it is offline before the next download, or that one could still use
  // the connection.
  await page.waitForFunction(() => !navigator.onLine);
  expect(await download()).toBe('%PDF-');
  expect(await closing.textContent()).toContain('PKR 1,275.60');
  await press(page, 'Share');
  const message = page.locator('[data-reminder-text]');
  expect(await message.inputValue()).toContain('You owe us PKR 1,275.60. Request the detailed statement');
});

test('an advance settles a sale once, though nobody heard that it had', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const { page, id } = await openCustomer(shop);
  const sent: unknown[] = [];
  page.on('request', (request) => {
    if (request.url().endsWith('/apply-advance')) sent.push(request.postDataJSON());
  });
  // The request is passed on to the server, and only its answer is dropped, so the advance is
  // applied there while the page sees a failure. The route works once and lets the retry through.
  await page.route(/apply-advance$/, (route) => route.fetch().then(() => route.abort()), { times: 1 });
  await press(page, 'Payments');
  await pressListed(page, 'RCP-000001');
  await press(page, 'Review advance');
  await press(page, 'Apply advance');
  const form = page.getByRole('dialog', { name: 'Apply existing advance' });
  expect(await form.getByLabel('Amount to apply').inputValue()).toBe('75.00');
  // One hundredth more than the 75.00 available. The form has to stop it before a request leaves,
  // since the comparison of all sent bodies below would otherwise find a different first one.
  await form.getByLabel('Amount to apply').fill('75.01');
  await form.getByRole('button', { name: 'Apply advance' }).click();
  await form.getByText('Amount exceeds the available advance').waitFor();
  await form.getByLabel('Amount to apply').fill('70');
  await form.getByRole('button', { name: 'Apply advance' }).click();
  await form.getByRole('button', { name: 'Retry same settlement' }).waitFor();
  await form.getByRole('button', { name: 'Cancel' }).click();
  await press(page, 'Leave and keep recovery');

  await page.getByRole('alert').getByText('The previous response was not confirmed').waitFor();
  // While the outcome of the settlement is unknown, it must not be offered for correction.
  expect(await page.getByRole('button', { name: 'Take it off a bill' }).count()).toBe(0);
  // This button on the page leads back into the form, where the button of the same name sends the
  // settlement again.
  await press(page, 'Retry same settlement');
  await form.getByRole('button', { name: 'Retry same settlement' }).click();
  await page.getByText('Advance applied; no new cash movement').waitFor();
  expect(sent.every((one) => JSON.stringify(one) === JSON.stringify(sent[0]))).toBe(true);

  await pressListed(page, 'RCP-000001');
  await press(page, 'Review advance');
  await page.locator('#dailyPartyDocuments').getByText('PKR 5.00').waitFor();
  // The 70 was applied once: 100.05 − 70 = 30.05 remains on the sale and 5.00 on the advance. A
  // second application would not have fitted.
  expect((await shop.owner.get('/sales'))[0].balance).toBe('30.05');
  await press(page, 'Take it off a bill');
  const correction = page.getByRole('dialog', { name: 'Take it off a bill' });
  await correction.getByLabel('Reason for correction').fill('The wrong sale');
  await correction.getByRole('button', { name: 'Release allocation' }).click();
  await page.locator('#dailyPartyDocuments').getByText('PKR 75.00').waitFor();

  // So is a credit.
  const [sale] = await shop.owner.get('/sales');
  const credit = await shop.owner.post('/credit-notes', { party_id: id, amount: '40' });
  // The released sale is back at 100.05, and the credit takes it to 60.05. Releasing the credit as
  // well must restore 100.05.
  await shop.owner.post(`/credit-notes/${credit.id}/redeem`, { amount: '40', sale_id: sale.id });
  await press(page, 'Back to payments');
  await pressListed(page, 'CN-000001');
  await press(page, 'Review advance');
  await press(page, 'Take it off a bill');
  await correction.getByLabel('Reason for correction').fill('The wrong sale');
  await correction.getByRole('button', { name: 'Release allocation' }).click();
  await expect.poll(async () => (await shop.owner.get(`/sales/${sale.id}`)).balance).toBe('100.05');
});

test('Back leads from a statement to the page on which it was asked for', async ({ shop }) => {
  const { page } = await openCustomer(shop);
  // The statement is opened from the collections page this time, so Back must not lead to the
  // party page from which the other tests open it.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('collections'));
  await press(page, 'Statement');
  await page.locator('[data-statement-closing]').getByText('PKR 1,275.60').waitFor();
  await page.goBack();
  await page.locator('#p-collections.on').waitFor();
});

test('a statement on a phone says why a debt that was given up stands there again', async ({ shop }) => {
  const { owner } = shop;
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '5' });
  const items = [{ product_id, qty: '10', unit_price: '10' }];
  const { id: sale_id } = await owner.post('/sales', { customer_id, items });
  await owner.post(`/sales/${sale_id}/pay`, { amount: '60', payment_method: 'cash' });
  await owner.post(`/customers/${customer_id}/write-off`, { amount: '40', reason: 'Moved away' });
  // The sale of 100 was closed by 60 paid and 40 written off. The return takes back the whole 100,
  // so the 40 appears on the statement again and needs its explanation.
  await owner.post('/returns', { sale_id, items: [{ product_id, qty: '10' }] });
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
  await page.locator('[data-khata-list] [data-daily="party"]').first().click();
  await press(page, 'Statement');
  const again = page.locator('#statementTable tr', { hasText: 'Had been written off' });
  // The cells of the row are read as one text, so the number of the return, the reason and the
  // amount must stand in this order.
  expect(await again.innerText()).toMatch(/SRN-000001\s+Had been written off\s+40\.00/);
});
