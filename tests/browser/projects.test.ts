/*
 * Drives two flows through the pages in a browser: a project whose logged time becomes an invoice,
 * and a recurring expense that turns into a posted one. Both tests seed the shop through the
 * owner's requests, act through the helpers of `handsOn`, and compare what the screen shows with
 * what the server then holds. Chosen writes go through `saveTwice`, which loses the first answer
 * and retries. `expectRepeats` looks at everything gathered in the `writes` list that the helpers
 * share, so it belongs after the last such write.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { businessDay, type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/** What a person does on these pages, with pictures of it if `SHOTS` names a folder. */
function handsOn(page: Page) {
  const screen = page.locator('.page.on');
  // Locators are looked up anew at each use, so this follows whichever dialog is last in the
  // document at that moment.
  const dialog = page.getByRole('dialog').last();
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  const confirm = async () => {
    await press('Review action');
    // Sought in the whole page, because the confirmation need not lie in the dialog that `dialog`
    // matches just then.
    await page.getByRole('button', { name: 'Confirm action' }).click();
  };
  const writes: (string | null)[][] = [];
  return {
    screen,
    dialog,
    press,
    confirm,
    shot: async (name: string) =>
      process.env.SHOTS && page.screenshot({ path: `${process.env.SHOTS}/${name}.png`, fullPage: true }),
    /** The answer of this write is lost once. */
    async saveTwice(path: string) {
      // The cut must be in place before anything is confirmed, or the first answer would get
      // through and no retry would be offered.
      writes.push(await cutFirstAnswer(page, path));
      await confirm();
      await press('Retry same action');
    },
    /** Of each of them, nothing but the very same request went out again. */
    expectRepeats: () => expect(writes.map((sent) => new Set(sent).size)).toEqual(writes.map(() => 1)),
  };
}

async function openStudio(shop: Shop) {
  shop.expectError(/status of 409|net::ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['projects', 'services'] });
  await owner.post('/customers', { name: 'Bilal' });
  await owner.post('/services', { name: 'Design', price: '1', taxable: true });
  // Exclusive tax comes on top of the price, which the totals below rest on: 1,800 becomes 1,980.
  await owner.post('/tax/rates', {
    tax_code: 'STD',
    rate_percent: '10',
    valid_from: '2026-01-01',
    mode: 'exclusive',
  });
}

test('time is logged, decided on and billed once, though answers are lost', async ({ shop }) => {
  await openStudio(shop);
  const { owner } = shop;
  const page = await shop.open({ timeZone: 'Asia/Karachi' });
  const { screen, dialog, press, confirm, saveTwice, expectRepeats, shot } = handsOn(page);

  await page.locator('[data-go="projects"]').first().click();
  await screen.getByRole('button', { name: 'New project' }).click();
  await dialog.getByLabel('Project title').fill('Shop front');
  await dialog.getByLabel('Customer', { exact: true }).selectOption({ label: 'Bilal' });
  await dialog.getByLabel('Billing service').selectOption({ label: 'Design' });
  await dialog.getByLabel('Hourly rate or fixed fee').fill('1200');
  await shot('project-form');
  await saveTwice('**/api/projects');
  await screen.getByRole('button', { name: 'Open project' }).click();
  await press('Add project task');
  // Only with the form open does going back show that one leaves the form and not the project.
  await dialog.getByLabel('Task title').waitFor();
  // Who thinks better of it is still at the project.
  await page.goBack();
  await press('Add project task');
  await dialog.getByLabel('Task title').fill('Drawings');
  await dialog.getByLabel('Assigned staff or login').selectOption({ label: owner.email });
  await confirm();
  for (const [minutes, notes] of [
    ['90', 'Plan'],
    ['30', 'Lunch'],
    ['20', 'Call'],
  ] as const) {
    await press('Log project time');
    await dialog.getByLabel('Minutes worked').fill(minutes);
    await dialog.getByLabel('Work notes').fill(notes);
    await confirm();
    // The row proves that the entry is saved before the next round presses its button.
    await dialog.getByRole('row', { name: notes }).waitFor();
  }
  // Leaves the decision unconfirmed, so the caller has to follow up with `confirm`. The notes must
  // pick out a single row.
  const decide = async (notes: string, button: string) => {
    await dialog.getByRole('row', { name: notes }).getByRole('button', { name: button }).click();
    await dialog.getByLabel('Review reason').fill('Seen');
  };
  await decide('Plan', 'Approve time');
  await confirm();
  await decide('Lunch', 'Reject time');
  await confirm();
  await decide('Call', 'Approve time');
  await confirm();
  await dialog.getByRole('row', { name: 'Call' }).getByText('Approved').waitFor();
  await shot('project');

  await press('Review project invoice');
  // The approved 90 and 20 minutes at 1,200 an hour give 1,800 + 400 = 2,200, and 10% tax makes
  // 2,420. The rejected 30 minutes would have added 600 before tax.
  await dialog.getByText('Total PKR 2,420.00').waitFor();
  await dialog.getByRole('checkbox', { name: 'Call' }).uncheck();
  // Without the call 1,800 remain, plus 180 tax.
  await dialog.getByText('Total PKR 1,980.00').waitFor();
  await shot('project-bill');
  await saveTwice('**/api/projects/*/bill');
  await dialog.getByRole('row', { name: 'Plan' }).getByText('Billed').waitFor();
  expectRepeats();
  // Arrays must match in length too, so a second sale made by the retry would fail here.
  expect(await owner.get('/sales')).toMatchObject([{ total: '1980.00' }]);
  await press('Close project');
  await dialog.getByLabel('Reason').fill('Handed over');
  await press('Review action');
  // That one is the call: approved, but left out of the invoice.
  await page.getByText('Approved time entries that can’t be invoiced afterwards: 1').waitFor();
  await page.getByRole('button', { name: 'Confirm action' }).click();
  await dialog.getByRole('heading', { name: 'Shop front Closed' }).waitFor();
  expect(await dialog.getByRole('button').allInnerTexts()).toEqual(['Close']);
});

// The schedule and the expense it leads to are two separate writes, and each loses its answer
// once.
test('rent is saved as a schedule, and what is due of it is posted once', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  await shop.owner.post('/tax/rates', {
    tax_code: 'STDP',
    rate_percent: '20',
    mode: 'exclusive',
    valid_from: '2020-01-01',
  });
  const page = await shop.open({ timeZone: 'Asia/Karachi', path: '/app.html#/recurring-expenses', width: 360 });
  const { screen, dialog, press, saveTwice, expectRepeats, shot } = handsOn(page);
  await screen.getByRole('button', { name: 'New recurring expense' }).click();
  await dialog.getByLabel('Title').fill('Rent');
  await dialog.getByLabel('Expense account').selectOption({ index: 1 });
  await dialog.getByLabel('Amount without tax').fill('45000');
  expect(await dialog.getByLabel('Tax amount').inputValue(), 'most landlords charge none').toBe('0.00');
  await dialog.getByLabel('Tax code').selectOption('STDP');
  // Choosing the code works out the amount: 20% of 45,000.
  expect(await dialog.getByLabel('Tax amount').inputValue()).toBe('9000.00');
  await dialog.getByLabel('Settlement').selectOption({ label: 'Accounts Payable' });
  expect(await dialog.getByLabel('Paid from').isVisible()).toBe(false);
  // Back to cash, after the check that an expense still to be paid asks for no source of money.
  await dialog.getByLabel('Settlement').selectOption({ label: 'Cash' });
  await dialog.getByLabel('Description').fill('Shop 4');
  await shot('schedule-form');
  await saveTwice('**/api/expense-schedules');
  await dialog.waitFor({ state: 'detached' });
  // Saving the schedule posts nothing by itself; the expense comes with the run below.
  expect(await shop.owner.get('/expenses')).toEqual([]);

  await screen.getByText('Due now').waitFor();
  await shot('schedules');
  const open = () => screen.getByRole('button', { name: 'Open expense schedule' }).click();
  await open();
  await press('Review due expense');
  await shot('schedule-run');
  await saveTwice('**/api/expense-schedules/*/run');
  await dialog.waitFor({ state: 'detached' });
  await screen.getByText('1 posted').waitFor();
  expectRepeats();
  await open();
  await dialog.getByText('EXP-000001').waitFor();
  await shot('schedule');
  // The joined captions fix the order of the buttons as well, and show that no second run is
  // offered for what is already posted.
  expect((await dialog.getByRole('button').allInnerTexts()).join()).toBe('Close,Pause,Cancel schedule');
  // A single expense in spite of the retry: 45,000 + 9,000 tax.
  expect(await shop.owner.get('/expenses')).toMatchObject([{ expense_date: businessDay(), total: '54000.00' }]);
});
