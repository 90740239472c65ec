/*
 * Posts UK documents together with their VAT evidence and checks that what was posted is what the
 * user had in front of them. One test loses the answer to a sale, recovers it and returns part of
 * the goods; the other has a draft change between its review and its posting. Both fill the facts
 * with `fillFacts` and agree to the question with `post`. Rules are loaded only after the tax
 * point is filled in, because they belong to that day.
 */
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { openUKShop } from '../server/uk-shop.ts';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';
import { fillEvidence, openVAT } from './uk-vat-workspace.ts';

/**
 * The prefix serves the evidence fields alone, whose labels differ between a sale and a draft. The
 * other labels are the same in both forms.
 */
async function fillFacts(form: Locator, day: string, prefix: string) {
  await form.getByLabel('Reviewed VAT tax point').fill(day);
  await form.getByLabel('Supply country (two-letter code)').fill('GB');
  await form.getByLabel('Supply territory').selectOption('GB');
  await form.getByLabel('Supply nature').selectOption('goods');
  await form.getByLabel('VAT treatment and tax-point reason').fill('Sold over the counter');
  await fillEvidence(form, prefix);
}

/**
 * Answers the question that stands between the form's button and the posting. The return of goods
 * asks it too.
 */
async function post(page: Page) {
  const question = page.getByRole('dialog', { name: 'Post this document with VAT evidence?' });
  await question.getByRole('button', { name: 'Post document with evidence' }).click();
}

test('a sale whose answer was lost is posted once, and its goods come back', async ({ shop }) => {
  const { owner, day } = await openUKShop(shop.server);
  const { page, open, vat, shot } = await openVAT(shop, owner, { width: 360 });
  await vat.getByRole('button', { name: 'Record UK sale' }).click();
  await vat.getByLabel('Sale customer', { exact: true }).selectOption({ label: 'Ann' });
  await vat.getByLabel('Sale/accounting date').fill(day);
  await fillFacts(vat, day, 'VAT sale');
  await shot('sale-head');
  await vat.getByLabel('Sale line type').selectOption('product');
  await vat.getByLabel('Sale line product', { exact: true }).selectOption({ label: 'Tea' });
  // 3 x 1000 pence is 30.00 net, and 20% on top makes the 36.00 by which the sale is found later.
  await vat.getByLabel('Sale line exact quantity').fill('3');
  await vat.getByLabel('Sale line unit amount (GBP pence)').fill('1000');
  await vat.getByLabel('Sale line VAT treatment').selectOption('standard_20');
  await vat.getByLabel('Sale line base policy').selectOption('normal_supply');
  await vat.getByRole('button', { name: 'Load reviewed sale rules' }).click();
  await vat.getByText('Choose the applicable original output rule for each line.').waitFor();
  const rule = vat.getByLabel('Sale line reviewed rule');
  // The option's text goes on after the code, so it cannot be chosen by label; its value is read
  // and selected instead.
  const standard = await rule.locator('option', { hasText: 'STD ·' }).getAttribute('value');
  await rule.selectOption(standard);
  await shot('sale-line');

  shop.expectError(/ERR_FAILED/);
  const sent = await cutFirstAnswer(page, '**/api/compliance/uk-vat/sales');
  await vat.getByRole('button', { name: 'Record sale with VAT evidence' }).click();
  await post(page);
  await vat.getByText('The VAT change is not confirmed.').waitFor();
  await shot('sale-unconfirmed');
  // The unconfirmed sale has to outlast the closing of the dialog: after opening again, it can
  // still be checked.
  await vat.getByRole('button', { name: 'Close UK VAT' }).click();
  await open();
  await vat.getByRole('button', { name: 'Check original VAT change' }).click();
  await vat.getByText('Original VAT change confirmed as revision 1.').waitFor();
  expect(new Set(sent).size).toBe(1);
  // A list is matched with its length, so a second sale would fail here even at the same total.
  expect(await owner.get('/sales')).toMatchObject([{ total: '36.00' }]);

  await vat.getByRole('button', { name: 'Return original UK goods' }).click();
  const sale = vat.getByLabel('Original UK goods sale');
  // An option in a closed list is not visible to Playwright, so the wait is for its presence only.
  await sale.locator('option', { hasText: 'GBP 36.00' }).waitFor({ state: 'attached' });
  // The first place in the list is passed over; the sale is the option after it.
  await sale.selectOption({ index: 1 });
  await vat.getByRole('button', { name: 'Review original return lines' }).click();
  await vat.getByText('Original quantity 3 · Already returned 0 · standard 20').waitFor();
  await vat.getByLabel('Return credit date').fill(day);
  // Half of the 3 sold comes back: 1.5 x 10.00 is 15.00 net with VAT of 3.00, both shown below as
  // negative.
  await vat.getByLabel('Quantity to return: Tea').fill('1.5');
  await vat.getByLabel('Reason for the original goods return').fill('Torn bags');
  await fillEvidence(vat, 'Return');
  await shot('return');
  await vat.getByRole('button', { name: 'Post original goods return' }).click();
  await post(page);
  await vat.getByRole('button', { name: 'Review posted VAT source' }).click();
  await vat.getByText('Returned quantity 1.5 · standard 20 · net GBP -15.00 · VAT GBP -3.00').waitFor();
  await shot('returned');
});

test('a draft is posted with its evidence, which can be reviewed again', async ({ shop }) => {
  const { owner, day, customer } = await openUKShop(shop.server);
  const accounts = await owner.get('/accounts');
  const { id: income } = accounts.find(({ code }: { code: string }) => code === '4000');
  const line = { description: 'Advice', quantity: '2', unit_price: '50', tax_percent: '20', tax_code: 'STD' };
  // `unit_price` comes after the spread so that it replaces the 50 of `line`. At 50 the draft is 2
  // x 50 + 20% = 120.00, at 60 it is 144.00, and the totals tell the two versions apart on the
  // page.
  const draftOf = (price: string) => ({
    party_id: customer,
    issue_date: day,
    items: [{ ...line, unit_price: price, account_id: income }],
  });
  const draft = await owner.post('/invoices', draftOf('50'));

  const { page, vat, shot } = await openVAT(shop, owner, { theme: 'dark' });
  await vat.getByRole('button', { name: 'Post with VAT evidence' }).click();
  const choice = vat.getByLabel('Draft document', { exact: true });
  await choice.locator('option', { hasText: 'Ann' }).waitFor({ state: 'attached' });
  await choice.selectOption({ index: 1 });
  await vat.getByRole('button', { name: 'Review draft VAT evidence' }).click();

  // Used twice, as the facts have to be given afresh for the changed draft. It ends with the
  // posting, which is refused the first time and goes through the second.
  const fill = async () => {
    await fillFacts(vat, day, 'VAT posting');
    await vat.getByLabel('Line 1 VAT treatment').selectOption('standard_20');
    await vat.getByLabel('Line 1 base policy').selectOption('normal_supply');
    await vat.getByRole('button', { name: 'Load reviewed rules for tax point' }).click();
    const rule = vat.getByLabel('Line 1 reviewed rule');
    // The rules arrive after the button is pressed, so the option is waited for before its value
    // is read.
    await rule.locator('option', { hasText: 'STD ·' }).waitFor({ state: 'attached' });
    await rule.selectOption(await rule.locator('option', { hasText: 'STD ·' }).getAttribute('value'));
    await shot('draft');
    // Narrowed to the submit button, because the button that opened this view has the same words.
    await vat.locator('button[type=submit]', { hasText: 'Post with VAT evidence' }).click();
    await post(page);
  };
  // Somebody else changes the draft meanwhile: what was classified is not what would be posted.
  await vat.getByText('total GBP 120.00').waitFor();
  // Comes after the wait for 120.00, so that the page surely holds the old draft when it changes.
  // Changed earlier, the page might load the new one and there would be no conflict.
  await owner.put(`/invoices/${draft.id}`, draftOf('60'));
  shop.expectError(/status of 409/);
  await fill();
  await vat.getByRole('button', { name: 'Open the latest draft' }).click();
  await vat.getByText('total GBP 144.00').waitFor();
  await fill();
  await vat.getByRole('button', { name: 'Review posted VAT source' }).click();

  await vat.getByText('Base GBP 120.00 · recoverable/output tax GBP 24.00').waitFor();
  expect(await vat.getByLabel('Source evidence state').inputValue()).toBe('reviewed');
  await shot('source');
  // Rules of another day may not hold: they go with the day that they were loaded for.
  const rule = vat.getByLabel('Line 1 reviewed rule');
  // The rule has to be set at this point, or finding it empty at the end would prove nothing.
  expect(await rule.inputValue()).not.toBe('');
  await vat.getByLabel('VAT treatment and tax-point reason').fill('Advice given on the day');
  await vat.getByRole('button', { name: 'Save VAT source' }).click();
  await page.getByRole('button', { name: 'Record VAT evidence' }).click();
  // The posting itself stored the evidence as revision 1, so this first save by hand is the
  // second.
  await vat.getByText('Saved online as revision 2.').waitFor();
  await vat.getByLabel('Reviewed VAT tax point').fill('2026-01-31');
  expect(await rule.inputValue()).toBe('');
});
