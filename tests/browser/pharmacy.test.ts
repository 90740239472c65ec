/*
 * Walks one medicine through its life in the browser: reviews, registration, two lots, a recall, a
 * writeoff, a sale and the return of the rest to the supplier. Master data is posted through the
 * owner's API, the pharmacy work is done in the forms, and the stock is read back from the server
 * at the end. It is one long test because the quantities carry over from step to step: what is
 * recalled, written off and sold decides the figures that follow.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { inPunjab } from '../server/register.ts';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * Dialogs can lie on top of each other, and the last one in the page is taken as the one in use.
 */
const dialogOf = (page: Page) => page.getByRole('dialog').last();
const press = (page: Page, name: string) => page.locator('.page.on').getByRole('button', { name, exact: true }).click();
const REASON = 'Seen and checked by the pharmacist';

/** Fills a form by the labels of its fields, reviews and confirms it. */
async function submit(page: Page, fields: Readonly<Record<string, string>>): Promise<void> {
  const dialog = dialogOf(page);
  for (const [label, value] of Object.entries(fields)) {
    // Matches the beginning of a label, so a hint after it does no harm. The text goes into the
    // pattern as it is, so a bracket or a dot in a label would act as a pattern sign.
    const field = dialog.getByLabel(new RegExp(`^\\s*${label}`));
    // A list is chosen from by its visible text, other fields are typed into. The fields are
    // filled in the order in which the caller wrote them.
    const isList = await field.evaluate((element) => element instanceof HTMLSelectElement);
    await (isList ? field.selectOption({ label: value }) : field.fill(value));
  }
  await dialog.getByRole('button', { name: 'Review action' }).click();
  await page.getByRole('button', { name: 'Confirm action' }).click();
}

test('a pharmacist registers a medicine, takes lots in, has a batch recalled and writes one off once', async ({
  shop,
}) => {
  shop.expectError(/status of (401|404|409)|ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['pharmacy'] });
  // The first of January of the current year, so that the location already applies today.
  const effective_from = `${businessDay().slice(0, 4)}-01-01`;
  await owner.post('/tax/location', {
    ...inPunjab,
    registration_status: 'not_registered',
    effective_from,
    revision: 0,
  });
  await owner.post('/suppliers', { name: 'Medico' });
  const { id: product_id } = await owner.post('/products', { name: 'Paracetamol', selling_price: '5' });
  // The 30th of June next year lies ahead on whatever day the test runs, for the reviews as well
  // as for the expiry of the lots.
  const next = `${Number(businessDay().slice(0, 4)) + 1}-06-30`;

  const page = await shop.open();
  await page.locator('[data-go="pharmacylots"]').first().click();
  await press(page, 'Record country review');
  const evidence = { name: 'licence.pdf', mimeType: 'application/pdf', buffer: Buffer.from('A licence') };
  const days = { 'Review valid until': next };
  await dialogOf(page).getByLabel('Take it from the evidence file').setInputFiles(evidence);
  await submit(page, {
    ...days,
    'Authority source reference': 'Gazette 7',
    'Qualified reviewer reference': 'Dr Khan',
    'Review notes': REASON,
  });
  await press(page, 'Record professional review');
  await dialogOf(page).getByLabel('Take it from the evidence file').setInputFiles(evidence);
  await submit(page, {
    ...days,
    'Professional review state': 'Operator review recorded',
    'Actual licence reference': 'L-7',
    Reason: REASON,
  });
  await press(page, 'Register medicine');
  await dialogOf(page).getByLabel('Product search').fill('para');
  await dialogOf(page).getByLabel('Product search').press('Enter');
  // The form is sent below without naming the product again, so the search result has to be in the
  // list first. It is enough that the option is attached; it needn't be visible.
  await dialogOf(page)
    .getByRole('option', { name: /Paracetamol/ })
    .waitFor({ state: 'attached' });
  await submit(page, {
    ...days,
    'Actual registration reference': 'DRAP 1',
    'OTC classification reference': 'OTC list',
    'Additional sale restrictions': 'No additional patient-specific restrictions',
  });
  for (const batch of ['A-1', 'B-2']) {
    await press(page, 'Receive lot');
    await submit(page, {
      Supplier: 'Medico',
      'Manufacturer batch number': batch,
      'Actual expiry date': next,
      'Actual received quantity': '10',
      // The form works out the total.
      'Unit cost': '2.50',
    });
    // The lot has to stand on the page before the next form is opened or its trace is looked for.
    await page.locator('.page.on').getByText(batch).waitFor();
  }

  await page.getByRole('button', { name: /Open lot trace.*A-1/ }).click();
  await dialogOf(page).getByRole('button', { name: 'Review batch safety' }).click();
  await submit(page, { 'Batch safety state': 'Recalled', Reason: REASON });
  await page.locator('.page.on').getByText('Recalled', { exact: true }).waitFor();
  const sale = { payment_method: 'cash', items: [{ product_id, qty: '11', unit_price: '5' }] };
  // Two lots of 10 came in and one is recalled, so 10 can be sold and 11 is one too many.
  await expect(owner.post('/sales', sale)).rejects.toMatchObject({ code: 'MEDICINE_LOT_UNAVAILABLE' });
  // What was recalled lies there until it is written off, and the till doesn't offer it.
  const openTill = () =>
    page.evaluate(() => {
      location.hash = '#/pos';
    });
  await openTill();
  const tile = page.locator('#posGrid [data-add]', { hasText: 'Paracetamol' });
  // The badge has to say exactly 10, not the 20 that lie in the shop.
  await tile.locator('.bdg', { hasText: /^10$/ }).waitFor();
  await page.locator('[data-go="pharmacylots"]').first().click();

  await page.getByRole('button', { name: /Open lot trace.*A-1/ }).click();
  await dialogOf(page).getByRole('button', { name: 'Quote writeoff' }).click();
  // Written with a decimal on purpose: 10.0 at a unit cost of 2.50 has to be quoted as 25.00.
  await dialogOf(page).getByLabel('Actual writeoff quantity').fill('10.0');
  await dialogOf(page).getByRole('button', { name: 'Get actual stock cost' }).click();
  await dialogOf(page).getByText('25.00').waitFor();
  // Set up before the form is confirmed, so that the first writeoff already loses its answer and
  // the form has to offer a retry.
  const sent = await cutFirstAnswer(page, '**/api/pharmacy/writeoffs');
  await submit(page, { Reason: REASON });
  await dialogOf(page).getByRole('button', { name: 'Retry same action' }).click();
  await dialogOf(page).waitFor({ state: 'detached' });
  // The retry has to repeat the first request exactly. In a set, equal requests count as one.
  expect(new Set(sent).size).toBe(1);

  // The owner's till sells without the server, which alone knows the lots. So it leads to the form of a sale, with its bill.
  await openTill();
  await tile.click();
  // One piece costs 5, so a tender of 10 leaves change to show on the form that follows.
  await page.fill('#posTender', '10');
  await page.locator('#posComplete').click();
  await page.locator('.new-sale').getByText('Change').first().waitFor();
  // A second tap at the place of the first one doesn't count within half a second.
  await page.waitForTimeout(600);
  await page.locator('#saveSale').click();
  await page.getByRole('dialog', { name: 'Successfully posted' }).waitFor();
  const { lots } = await owner.get('/batches');
  // The sale took 1 of the 10 from the lot that wasn't recalled, and the writeoff emptied the
  // other.
  expect(lots.map(({ batch_no, quantity }: Record<string, string>) => `${batch_no} ${quantity}`)).toEqual([
    'B-2 9',
    'A-1 0',
  ]);
  // One adjustment, though the writeoff was sent again: the retry didn't book it twice.
  expect(await owner.get('/stock-adjustments')).toHaveLength(1);

  // What is left of a lot goes back on the bill that brought it.
  await page.getByRole('dialog', { name: 'Successfully posted' }).getByRole('button', { name: 'New Invoice' }).click();
  await page.locator('[data-go="pharmacylots"]').first().click();
  await page.getByRole('button', { name: /Open lot trace.*B-2/ }).click();
  await dialogOf(page).getByRole('button', { name: 'Return to supplier' }).click();
  await dialogOf(page).getByRole('button', { name: 'Complete Return' }).click();
  // The 9 that are left go back at their cost of 2.50, which makes 22.50.
  await page.getByRole('dialog', { name: 'Goods return' }).getByText('22.50').first().waitFor();
  expect(await page.getByRole('dialog', { name: 'Actual lot trace' }).count()).toBe(0);
  expect((await owner.get('/expiry')).lots).toEqual([]);
});
