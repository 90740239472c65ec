/*
 * Pays suppliers with tax withheld, first from the supplier's page and then from the device's own
 * quick form, which hands over to the same dialog. Suppliers, rules and bills are set up through
 * the server's API, the payment goes through the screens, and the account balances are read back
 * from the server. Credits show as negative there, so tax owed to the tax office stands below
 * zero. The setup has to be finished before the page is opened or relied on, because the amounts
 * expected later follow from it.
 */
import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { addRule } from '../server/withholding-rules.ts';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * A folder for screenshots. When it is unset no pictures are taken, and the checks are the same.
 */
const SHOTS = process.env.ZARLEN_SHOTS;

test('an owner pays a supplier less the tax, corrects the certificate and finds both in the tax report', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const today = businessDay();
  const { id: supplier } = await owner.post('/suppliers', { name: 'Bilal Textiles' });
  await addRule(owner, { valid_from: today });
  // There is one rule for filers and one for non-filers, and none that covers everybody. That is
  // why the form finds no rule until a filer status is chosen.
  await addRule(owner, { valid_from: today, filer_status: 'non_filer', rate_percent: '11' });
  const accounts = await owner.get('/accounts');
  const account_id = accounts.find(({ code }: { code: string }) => code === '6000').id;
  const items = [{ description: 'Cloth', quantity: '1', unit_price: '100000', account_id }];
  const bill = await owner.post('/bills', { party_id: supplier, issue_date: today, items });
  await owner.post(`/bills/${bill.id}/post`, {});

  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  const shot = async (name: string) => {
    if (!SHOTS) return;
    // Gives the screen a moment to settle before the picture; runs without screenshots do not pay
    // for the wait.
    await page.waitForTimeout(300);
    await page.screenshot({ path: `${SHOTS}/${name}.png` });
  };
  await page.evaluate((id) => location.assign(`#/suppliers?id=${id}`), supplier);
  await page.getByRole('button', { name: 'Pay supplier', exact: true }).click();
  const form = page.getByRole('dialog', { name: 'Record supplier payment' });
  await form.getByLabel('Treatment').selectOption('party_control');
  await form.getByLabel('Amount · PKR', { exact: true }).fill('100000');
  await form.getByLabel('Named cash / bank account').selectOption({ index: 1 });
  await form.getByLabel('Which bills it pays').selectOption({ index: 2 });
  await form.getByText('No rule of this section covers this filer status').waitFor();
  await form.getByLabel('filer status').selectOption('filer');
  // 5.5% of 100,000 is 5,500, which leaves 94,500 for the supplier.
  await form
    .getByText('PKR 5,500.00 (5.5%) is withheld for the tax office. The supplier gets PKR 94,500.00.')
    .waitFor();
  await form.getByLabel('NTN or CNIC').fill('1234567-8');
  await form.getByLabel('NTN or CNIC').scrollIntoViewIfNeeded();
  await shot('pay');
  // The first answer to the payment is lost, so the form offers to retry. The retry must not pay
  // twice.
  await cutFirstAnswer(page, '**/api/payments');
  await form.getByRole('button', { name: 'Review payment' }).click();
  await shot('question');
  await page.getByRole('button', { name: 'Record payment', exact: true }).last().click();
  await form.getByRole('button', { name: 'Retry same payment' }).click();
  await form.getByRole('button', { name: 'Done' }).click();
  const certificate = page.getByRole('dialog', { name: 'Withholding certificate' });
  await certificate.getByText('NTN or CNIC 1234567-8').waitFor();
  await shot('certificate');
  // The bill's 100,000 is settled by 94,500 paid and 5,500 withheld, so 2000 is back at 0. A
  // payment recorded twice would have put 2160 at -11000.00.
  expect(await balances(owner, '2000', '2160')).toEqual(['0', '-5500.00']);

  const correct = certificate.getByRole('button', { name: 'Correct certificate' });
  const correction = page.getByRole('dialog', { name: 'Correct WHT-000001' });
  // Whoever thinks better of it is back at the certificate.
  await correct.click();
  await correction.waitFor();
  await page.keyboard.press('Escape');
  await correct.click();
  await correction.getByLabel('filer status').selectOption('non_filer');
  // 11% of 100,000 is 11,000, and 5,500 of that was withheld already.
  await correction.getByText('The tax is PKR 11,000.00 (11%), PKR 5,500.00 more than was withheld.').waitFor();
  await correction.getByLabel('Written reason').fill('Not on the list of filers');
  await shot('correction');
  await correction.getByRole('button', { name: 'Issue corrected certificate' }).click();
  await page.getByRole('button', { name: 'Issue certificate', exact: true }).click();
  await page.getByText('Corrected certificate issued').waitFor();
  // The tax owed doubles to 11,000. The supplier was paid 5,500 more than the higher rate allows,
  // so 2000 now stands at 5,500 on the debit side.
  expect(await balances(owner, '2000', '2160')).toEqual(['5500.00', '-11000.00']);

  await page.evaluate(() => location.assign('#/tax-and-cash'));
  await page.getByText('Tax withheld from suppliers').waitFor();
  await page.getByText('Tax withheld from suppliers').scrollIntoViewIfNeeded();
  await shot('report');
  // The `certificate` locator goes by the dialog's name, so it follows whichever certificate is
  // open: first the new one, then the one it replaced, which still shows its own 5,500.00.
  await page.getByRole('button', { name: 'WHT-000002' }).click();
  await certificate.getByText('This certificate takes the place of WHT-000001.').waitFor();
  await certificate.getByRole('button', { name: 'WHT-000001' }).click();
  await certificate.getByText('Corrected by WHT-000002: this one no longer holds.').waitFor();
  await certificate.getByText('5,500.00').first().waitFor();
  await shot('earlier');
});

test('the device says that it can withhold nothing, and hands the payment to the server', async ({ shop }) => {
  const { owner } = shop;
  const today = businessDay();
  const { id: supplier } = await owner.post('/suppliers', {
    name: 'Ravi Mills',
    opening_balance: '80000',
    opening_balance_date: today,
  });
  const { id: product_id } = await owner.post('/products', { name: 'Cotton' });
  // Paid before the rule exists, so nothing is withheld from it. Of the 90,000, 80,000 covers the
  // opening balance and 10,000 is ahead; the purchase of 90,000 then leaves 80,000 owed.
  await owner.post('/payments', { party_id: supplier, direction: 'disbursement', amount: '90000' });
  await owner.post('/purchases', { supplier_id: supplier, items: [{ product_id, qty: '1', unit_cost: '90000' }] });
  await addRule(owner, { valid_from: today, filer_status: 'any' });
  const page = await shop.open({ width: 360 });
  // The device must know that its location withholds and must have the supplier, or the quick form
  // could not show its notice. Reading a global that is not declared yet throws even with `?.`, so
  // the `catch` below counts that as not ready and the poll goes on.
  const isReady = () =>
    page.evaluate(() => __ZarlenOfflineSales?.context().location.withholds && globalThis.D?.suppliers.length === 1);
  await expect.poll(() => isReady().catch(() => false), { timeout: 30_000 }).toBe(true);
  await page.click('#zarlenFab');
  await page.click('#createSheet [data-sheet="pay"]');
  await page.selectOption('#form-party', { label: 'Ravi Mills' });
  await page.fill('#form-amount', '80000');
  await page.fill('#form-reference', 'CHQ 7');
  await page.getByText('This form pays the whole amount and withholds no tax.').scrollIntoViewIfNeeded();
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/device.png` });
  await page.getByRole('button', { name: 'Pay with tax withheld' }).click();
  const form = page.getByRole('dialog', { name: 'Record supplier payment' });
  await form.getByLabel('Treatment').selectOption('party_control');
  // What was typed is there, and what he has got already.
  await form.getByText('PKR 10,000.00 is paid ahead already. Still owed: PKR 80,000.00.').waitFor();
  expect(await form.getByLabel('Reference (optional)').inputValue()).toBe('CHQ 7');
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/handed-over.png` });
  await form.getByRole('button', { name: 'Review payment' }).click();
  await page.getByRole('button', { name: 'Record payment', exact: true }).click();
  await form.getByRole('button', { name: 'Done' }).click();
  // The device's own book has both halves: 75,600 from the cash, 4,400 for the tax office.
  const balance = () => page.evaluate((id) => globalThis.__ZarlenCanonicalRead?.partyBalance(id), supplier);
  await expect.poll(balance, { timeout: 20_000 }).toBe(0);
  // Cash has paid 90,000 earlier and 75,600 now, together 165,600. The 4,400 on 2160 is 5.5% of
  // the 80,000.
  expect(await balances(owner, '1000', '2000', '2160')).toEqual(['-165600.00', '0', '-4400.00']);
});
