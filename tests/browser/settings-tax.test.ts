/*
 * Drives the tax section of the system settings in a real page and compares what it shows with
 * what the shop's server holds. Each test waits until the shell is unlocked, goes to the settings
 * by script and unfolds the section before it presses anything. One follows tax codes and a rate
 * up to the withdrawal, one a registration that begins in the future, and one a withholding rule
 * from a lost answer to its end. Dates that must be today or ahead are counted from businessDay(),
 * so they move with the day of the run.
 */
import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';

const PIN = '482916';

test('an owner adds a tax code and its rate, and the page knows what holds today', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('systemsettings'));
  // The name has to be exact, since 'Tax code' would otherwise match 'Save Tax Code' as well.
  // Hidden buttons are left out because a click fails as soon as two elements match.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
  await page.locator('summary', { hasText: 'Accounting & Taxes' }).filter({ visible: true }).click();
  await press('Tax rate');
  await page.getByText('Add a tax code first').first().waitFor();

  await press('Tax code');
  // Typed with spaces and in small letters, the code is kept as GST: that is why the next GST is
  // refused as a duplicate, and what the rates name further down.
  await page.getByLabel('Code', { exact: true }).fill(' gst ');
  await press('Save Tax Code');
  await page.getByText('0 of 1 tax code enforced').waitFor();
  await press('Tax code');
  await page.getByLabel('Code', { exact: true }).fill('GST');
  await press('Save Tax Code');
  await page.getByRole('alert').getByText('There is a tax code of this name already.').waitFor();
  // The refusal leaves the form open, so the same field takes another code without a new press on
  // 'Tax code'.
  await page.getByLabel('Code', { exact: true }).fill('VAT');
  await press('Save Tax Code');
  await page.getByText('0 of 2 tax codes enforced').waitFor();

  await press('Tax rate');
  await page.getByRole('spinbutton', { name: 'Rate (%)', exact: true }).fill('8.375');
  await press('Save Rate');
  const rule = page.getByRole('row', { name: /GST/ }).filter({ visible: true });
  await rule.getByText('current').waitFor();
  expect(await rule.textContent()).toContain('8.375%');
  // The card that reviews it shows it without being asked.
  await page.getByText('Record rule review').waitFor();
  // The server counts in parts per million: 8.375 / 100 × 1,000,000 = 83750. No end has been set,
  // so valid_to is null.
  expect(await shop.owner.get('/tax/rates')).toMatchObject([
    { tax_code: 'GST', rate_ppm: '83750', valid_from: businessDay(), valid_to: null },
  ]);

  // The cards end with the lock, and are there again for whoever opens it.
  await page.evaluate((pin) => ZarlenBookLock?.setPin(pin), PIN);
  await page.getByText('Record rule review').waitFor();
  await page.evaluate(() => ZarlenBookLock?.lock());
  await page.getByRole('dialog', { name: 'Enter your PIN' }).getByLabel('PIN', { exact: true }).fill(PIN);
  await page.keyboard.press('Enter');
  await page.getByText('Record rule review').waitFor();
  await page.getByRole('heading', { name: 'Tax location' }).waitFor();

  // The locator looks the row up anew at each use, so it still works after the lock has taken the
  // cards away and they have been drawn again.
  await rule.getByRole('button', { name: 'Withdraw' }).click();
  // The button in the row only opens a dialog; the one in the dialog withdraws.
  await page.getByRole('dialog').getByRole('button', { name: 'Withdraw' }).click();
  // Withdrawing takes the rate and leaves the codes, so there are still two.
  await page.getByText('0 of 2 tax codes enforced').waitFor();
  expect(await shop.owner.get('/tax/rates')).toEqual([]);
});

test('who registers next week sets the taxes up today, and a rate that is set ahead leads to its review', async ({
  shop,
}) => {
  const { owner } = shop;
  // A plain date is parsed as midnight UTC and written out in UTC again, so adding whole days of
  // 86,400,000 ms meets no time zone or clock change: 2026-03-28 and 7 days give 2026-04-04.
  const dayIn = (days: number) => new Date(Date.parse(businessDay()) + days * 86_400_000).toISOString().slice(0, 10);
  const place = { country_code: 'PK', subdivision: 'Lahore, Punjab', reason: 'A small shop' };
  const locate = (registration_status: string, effective_from: string, revision: number) =>
    owner.post('/tax/location', { ...place, registration_status, effective_from, revision });
  await locate('not_registered', '2026-01-01', 0);
  // The two entries count the revision up from 0 to 1, so they are sent one after the other, not
  // together.
  await locate('registered', dayIn(7), 1);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('systemsettings'));
  const press = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
  await page.locator('summary', { hasText: 'Accounting & Taxes' }).filter({ visible: true }).click();
  // The form proposes the first day of the registration, not today.
  expect(await page.getByLabel('Charge these rates from').inputValue()).toBe(dayIn(7));
  await page.getByLabel('I checked these rates').check();
  await press('Set up Sales tax');
  await page.getByText('Your Sales tax is set up and reviewed.').waitFor();

  await press('Tax rate');
  await page.getByRole('spinbutton', { name: 'Rate (%)', exact: true }).fill('17');
  // STD was not typed in by this test. A new shop has no tax code, as the test above shows, so
  // this one comes from the set-up.
  await page.getByRole('dialog').getByLabel('Tax code').selectOption('STD');
  await page.getByLabel('In force from').fill(dayIn(30));
  await press('Save Rate');
  await page.getByText('nothing taxed under STD can be saved until you record the review').waitFor();
  const reviews = page.locator('[data-mount="ruleReviews"]');
  const rule = reviews.getByLabel('Tax rule', { exact: true });
  // Polled, as the list may be filled after the message is there. A string given to toMatch has to
  // occur somewhere in the text, so the option may say more than this.
  await expect
    .poll(() => rule.evaluate((list: HTMLSelectElement) => list.selectedOptions[0]?.text))
    .toMatch('STD · 17%');
  expect(await reviews.getByLabel('Tax date to review').inputValue()).toBe(dayIn(30));
  // The focus must be on the card itself, not on a field within it.
  await expect.poll(() => reviews.evaluate((card) => card === document.activeElement)).toBe(true);
});

test('a withholding rule whose answer is lost is saved once, then reviewed and ended', async ({ shop }) => {
  // The request that is aborted below is logged by the browser as ERR_FAILED, so the error is
  // announced first.
  shop.expectError(/ERR_FAILED/);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('systemsettings'));
  const press = (name: string) => page.getByRole('button', { name, exact: true }).filter({ visible: true }).click();
  await page.locator('summary', { hasText: 'Accounting & Taxes' }).filter({ visible: true }).click();
  await press('Add withholding rule');
  await page.getByLabel('Statutory section').fill('153(1)(a)');
  await page.getByLabel('Withholding percentage').fill('5.5');
  // Three decimals are one too many for the currency. The refusal comes before the route below is
  // set, so it doesn't use up its single turn.
  await page.getByLabel('Payment threshold').fill('75000.555');
  await press('Save withholding rule');
  await page.getByText('Financial amount exceeds its currency precision').waitFor();
  await page.getByLabel('Payment threshold').fill('75000');
  await page.route(
    '**/tax/withholding-rules',
    async (route) => {
      // The request does reach the server and the rule is saved there; only the answer is dropped.
      // As the route holds for one request, the retry goes through untouched.
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await press('Save withholding rule');
  await press('Retry same rule');
  const rules = async () => (await shop.owner.get(`/tax/withholding-reviews?date=${businessDay()}`)).rows;
  const card = page.locator('[data-mount="withholdingReviews"]');
  await card.getByText('threshold 75000.00').waitFor();
  // One row after two requests: the retry has not saved the rule twice. The threshold is in minor
  // units, 75000.00 × 100 = 7500000.
  expect(await rules()).toMatchObject([{ section: '153(1)(a)', snapshot: { threshold_minor: '7500000' } }]);

  await card.getByLabel('Source document / section').fill('Income Tax Ordinance 2001');
  await card.getByLabel('Applicability and review explanation').fill('Goods bought from filers');
  await card.getByLabel('I checked the section').check();
  await card.getByRole('button', { name: 'Record rule review' }).click();
  await card.getByText('Business review recorded').waitFor();
  await press('End selected rule period');
  // The end is exclusive, so with tomorrow as the end the rule still holds today, and rules(),
  // which asks for today, still finds it.
  const next = new Date(Date.parse(businessDay()) + 86_400_000).toISOString().slice(0, 10);
  await page.getByLabel('Exclusive end date', { exact: true }).fill(next);
  await press('End rule period');
  await card.getByText('(exclusive end)').waitFor();
  expect(await rules()).toMatchObject([{ review_state: 'recorded', valid_to: next }]);
});
