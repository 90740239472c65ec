/*
 * Drives the recurring journal and recurring invoice pages in a browser and checks the outcome
 * through the owner's API calls. One test takes a rent schedule from saving through a run, a pause
 * and its deletion; one delays the toggle requests; one writes down a subscription and generates
 * its draft. Where an answer is cut, the retry button is pressed next, and the counts on the
 * server then show whether a request sent twice took effect once. Steps within a test build on
 * each other, since later counts include what earlier steps posted.
 */
import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * Left unset, this makes each `picture` call end at the `&&`, so awaiting it does nothing; set, it
 * is the folder the screenshots go to.
 */
const pictures = process.env.PICTURES;

test('rent is entered once, posted on its day, paused and stopped', async ({ shop }) => {
  const { owner } = shop;
  shop.expectError(/ERR_FAILED/);
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const page = await shop.open({ path: '/app.html#/recurring' });
  const picture = (name: string) => pictures && page.screenshot({ path: `${pictures}/${name}.png`, fullPage: true });
  // `exact` keeps 'Delete' from also matching 'Delete Schedule'. Playwright refuses to click when
  // a locator matches more than one element.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const listed = () => owner.get('/recurring').then(({ rows }) => rows);

  await page.getByText('No recurring invoice schedules').waitFor();
  await press('New Recurring Schedule');
  await page.locator('[name="title"]').fill('Office rent');
  await page.locator('[name="amount"]').fill('25000');
  // The select is set by option value, which has to be read from the page first. `hasText` matches
  // any option containing the word, so `first()` settles it if there are several.
  const rent = await page
    .locator('[name="debit_account_id"] option', { hasText: 'Rent' })
    .first()
    .getAttribute('value');
  await page.locator('[name="debit_account_id"]').selectOption(rent);
  await picture('recurring-form');
  // The answer gets lost: the same schedule is sent again, and is one.
  await cutFirstAnswer(page, '**/api/recurring');
  await press('Save Recurring Schedule');
  await press('Retry same schedule');
  const row = page.locator('[data-record]');
  await expect.poll(() => row.innerText()).toContain('Office rent');

  await picture('recurring');
  // By now the schedule has run once, dated today, so the count stands at 1 before 'Run Now' is
  // touched. Matching against a list of one also fixes the length: a second schedule made by the
  // retry would fail here.
  expect(await listed()).toMatchObject([{ amount: '25000.00', run_count: 1, last_run_date: businessDay() }]);

  // This only opens a dialog. The posting waits for the button of the same name inside it, which
  // is why `confirm` searches within the dialog.
  await press('Run Now');
  // A second press by mistake would post the next month's rent.
  expect((await listed())[0].run_count).toBe(1);
  const confirm = () => page.getByRole('dialog').getByRole('button', { name: 'Run Now' }).click();
  // It is posted, and the list shows the next one. Who tries again as they are told still means the first.
  await cutFirstAnswer(page, '**/api/recurring/run-now/*');
  await confirm();
  await page.getByText('Try again in a moment').waitFor();
  await press('Run Now');
  await confirm();
  await page.getByText('Recurring journal entry posted').waitFor();
  // One run from saving and one from the two confirmed presses make 2; a count of 3 would mean the
  // retry had posted a further month.
  expect((await listed())[0].run_count).toBe(2);
  await press('Pause');
  await row.getByText('Paused').waitFor();
  expect(await page.locator('[data-commitment]').innerText()).toBe('Nothing comes again yet');
  await press('Activate');
  await row.getByText('Active', { exact: true }).waitFor();
  await press('Delete Schedule');
  await press('Delete');
  await page.getByText('No recurring invoice schedules').waitFor();
  // Deleting the schedule leaves its postings alone: one journal entry for each of the two runs
  // remains.
  expect(await owner.get('/journal?source_type=recurring_journal')).toHaveLength(2);
});

test('on a slow line, two schedules that are paused one after the other are both paused', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const [debit_account_id, credit_account_id] = ['6100', '1000'].map(
    (code) => accounts.find((account) => account.code === code)?.id,
  );
  // A date this far ahead keeps the schedules from falling due while the test runs, so nothing but
  // the toggles changes them.
  const terms = {
    frequency: 'Monthly',
    amount: '100',
    next_run_date: '2099-01-01',
    debit_account_id,
    credit_account_id,
  };
  for (const title of ['Rent', 'Cleaning']) await owner.post('/recurring', { title, ...terms });
  const page = await shop.open({ path: '/app.html#/recurring' });
  // Holds each toggle back for half a second, so that the second click comes while the first
  // request is still on its way.
  await page.route('**/api/recurring/*/toggle', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    await route.continue();
  });
  const pause = page.getByRole('button', { name: 'Pause', exact: true });
  // The locator is resolved anew at each click. Taking the last row before the first hits two
  // different rows, whether or not the earlier button has already turned into 'Activate'.
  await pause.last().click();
  await pause.first().click();
  await expect.poll(() => page.getByRole('button', { name: 'Activate', exact: true }).count()).toBe(2);
});

test('a subscription is written down, and its draft made once though the answer is lost', async ({ shop }) => {
  const { owner } = shop;
  shop.expectError(/ERR_FAILED/);
  await owner.post('/customers', { name: 'Ayesha' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '20', mode: 'inclusive', valid_from: '2020-01-01' });
  const page = await shop.open({ path: '/app.html#/recurring-billing', width: 360 });
  const picture = (name: string) => pictures && page.screenshot({ path: `${pictures}/${name}.png` });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();

  await page.getByText('No schedules on this page.').waitFor();
  await picture('billing-empty');
  await press('New schedule');
  await page.locator('[name="template"]').fill('CARE-{count}');
  await page.locator('[name="party_id"]').selectOption({ label: 'Ayesha' });
  const line = page.getByRole('group', { name: 'Schedule line 1' });
  await line.getByLabel('Description').fill('Monthly care');
  await line.getByLabel('Account').selectOption({ index: 1 });
  await line.getByLabel('Unit price').fill('1500');
  // Nobody typed this rate: the line took it from the tax rate posted above.
  expect(await line.getByLabel('Tax %').inputValue()).toBe('20');
  // An inclusive rate is taken out of the price, not added to it: 1500 × 20 / 120 = 250.00, and
  // the total stays 1,500.00.
  await page.getByText('Each comes to PKR 1,500.00, with PKR 250.00 tax in it').waitFor();
  await picture('billing-form');
  await cutFirstAnswer(page, '**/api/recurring-invoices');
  await press('Review schedule');
  await picture('billing-question');
  await press('Save schedule');
  await press('Retry same schedule');
  await page.getByRole('button', { name: 'Open schedule CARE-{count}' }).waitFor();
  // A dispatched event skips Playwright's checks that the element is visible and can be hit, which
  // a normal click on the side menu would have to pass at this width.
  await page.locator('#side [data-go="dashboard"]').first().dispatchEvent('click');
  await page.getByRole('button', { name: 'recurring invoice or bill to be made' }).first().click();
  await press('Open schedule CARE-{count}');
  await page.getByText('Monthly care').waitFor();
  await picture('billing-schedule');
  await cutFirstAnswer(page, '**/api/recurring-invoices/*/generate');
  // A slow phone hears both taps at once.
  await page.getByRole('button', { name: 'Generate draft' }).dblclick();
  await page
    .getByRole('dialog', { name: 'Generate this draft?' })
    .getByRole('button', { name: 'Generate draft' })
    .click();
  await page.getByRole('button', { name: 'Retry same action' }).click();
  await page.getByText('Draft generated. Review it before posting.').waitFor();
  await picture('billing-draft');
  // The double tap, the lost answer and the retry together count as one generation. Its number
  // fills the `{count}` of the template, so the draft opened next is CARE-1.
  expect(await owner.get('/recurring-invoices/reviews')).toMatchObject([{ generation_count: 1 }]);
  await page.getByRole('link', { name: 'Open generated draft' }).click();
  await page.getByText('Edit Invoice CARE-1').waitFor();
  await picture('billing-invoice');
});
