/*
 * Drives the expense page in a browser and checks in the ledger what each entry has done. The
 * owner's calls prepare data straight on the server, the page is then used by its buttons and
 * fields, and the balances are read back from the server. Two of the tests lose the first answer
 * to a write, so that a retry or a later question must end in a single posting. Steps within a
 * test build on each other: a draft, an open dialog or an amount left by one step is what the next
 * one checks.
 */
import { expect } from 'vitest';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import type { Answer } from '../server/harness.ts';
import { balances } from '../server/proved.ts';
import { businessDay, goOffline, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

const SHOTS = process.env.ZARLEN_SHOTS;

test('an expense is entered with the tax of its day, and taken back for the right one, each once though answers are lost', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  const day = businessDay();
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', valid_from: day });
  await owner.post('/tax/codes', { code: 'LOW', name: 'Low', tax_type: 'purchase', recoverable: true });
  // Both rates begin on the business day itself, so any earlier date in the form has no rate to
  // apply.
  await owner.post('/tax/rates', { tax_code: 'LOW', rate_percent: '5', valid_from: day });
  await owner.post('/suppliers', { name: 'Lahore Estates' });
  const transport = { amount: '100', category: 'transport', account_code: '6900', description: 'Van' };
  // This 100 is in the books before the page opens. It gives the figures a first value to wait
  // for, and a base for the sums and the share checked later.
  await owner.post('/expenses', { ...transport, expense_date: day, payment_method: 'cash' });

  const page = await shop.open({ path: '/app.html#/expenses' });
  // Without a folder for the shots this gives undefined, and awaiting that does nothing, so the
  // calls can stay among the steps.
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/expenses-${name}.png`, fullPage: true });
  const figures = page.locator('[data-figures]');
  await figures.getByText('100.00').first().waitFor();
  // Must be in place before the form is sent, since it is the first answer that gets lost. The
  // list it returns is compared after the retry.
  const writes = await cutFirstAnswer(page, '**/api/expenses');
  await page.getByRole('button', { name: 'Add Expense' }).click();
  const form = page.getByRole('dialog', { name: 'Add Expense' });
  const field = (name: string) => form.locator(`[name="${name}"]`);
  await form.getByRole('button', { name: 'Add Expense' }).click();
  await field('amount').locator('..').getByRole('alert').getByText('Fill this in.').waitFor();
  await field('amount').fill('1250.50');
  await field('category').selectOption('rent');
  // Choosing a category and emptying it again must leave the field as unanswered as before, so the
  // next attempt to save asks for it.
  await field('category').selectOption('');
  await form.getByRole('button', { name: 'Add Expense' }).click();
  await field('category').locator('..').getByRole('alert').getByText('Choose one.').waitFor();
  await field('category').selectOption('rent');
  expect(await field('account_id').locator('option:checked').textContent()).toContain('Rent');
  // The description is still empty here and the form was already sent once, yet no field may ask
  // to be filled in: a chosen account is enough.
  expect(await form.getByText('Fill this in.').count(), 'the account says what it was for').toBe(0);
  await field('description').fill('March');
  expect(await field('tax_amount').inputValue(), 'most receipts bear no tax').toBe('0.00');
  await field('tax_code').selectOption('LOW');
  await field('expense_date').focus();
  // The date is typed as month, day, year, the order of the browser's own date field: 2026-03-14
  // becomes 03142026. While it is typed the field passes through incomplete dates, which must not
  // drop the chosen tax code.
  await page.keyboard.type(`${day.slice(5, 7)}${day.slice(8)}${day.slice(0, 4)}`);
  // 5% of 1250.50 is 62.525, which is rounded up to 62.53.
  expect(await field('tax_amount').inputValue(), 'a day that is typed keeps the chosen rate').toBe('62.53');
  // A day before the rate is valid brings the tax to zero. Going back to the business day and
  // choosing the other code must work it out anew: 17% of 1250.50 is 212.585, so 212.59.
  await field('expense_date').fill('2020-01-01');
  expect(await field('tax_amount').inputValue()).toBe('0.00');
  await field('expense_date').fill(day);
  await field('tax_code').selectOption('STD');
  expect(await field('tax_amount').inputValue()).toBe('212.59');
  await field('payment_method').selectOption('ap');
  await form.locator('[data-settlement]').getByText('Accounts Payable').waitFor();

  // A session that ends takes the dialog away.
  const stored = () => page.evaluate(() => globalThis.ZarlenCommandDrafts?.loadCommandState('expense-form'));
  // The draft is stored some time after the last choice. Waiting until it holds the payment method
  // keeps the release below from coming before it is written.
  await expect.poll(async () => JSON.stringify(await stored())).toContain('"ap"');
  await page.evaluate(() => ZarlenTenantSession?.release());
  await form.waitFor({ state: 'detached' });
  await page.reload();
  await page.getByRole('button', { name: 'Add Expense' }).click();
  // The description and the tax come from the stored draft, as the reload has emptied the page
  // itself.
  expect(await field('description').inputValue()).toBe('March');
  expect(await field('tax_amount').inputValue()).toBe('212.59');

  // An expense on account needs somebody to whom it is owed, so this attempt stops at the form and
  // sends nothing to the ledger.
  await form.getByRole('button', { name: 'Add Expense' }).click();
  await form.getByText('Choose to whom you owe it.').waitFor();
  await field('party_id').selectOption({ label: 'Lahore Estates' });
  await shot('form');
  await form.getByRole('button', { name: 'Add Expense' }).click();
  // The answer to the first sending was lost, so the form offers the same expense again instead of
  // a new one.
  await form.getByRole('button', { name: 'Retry same expense' }).click();
  const row = page.locator('[data-record]').filter({ hasText: 'March' });
  await row.getByText('1,250.50').waitFor();
  // One distinct entry among the recorded writes means that the retry repeated what was sent
  // first.
  expect(new Set(writes).size).toBe(1);
  // 1250.50 and 212.59 tax are owed once, with a minus for a credit. A second posting would show
  // -2926.18.
  expect(await balances(owner, '2000')).toEqual(['-1463.09']);
  // The figures add up amounts without tax: 100.00 + 1250.50 = 1350.50. Rent is 1250.50 of that,
  // 92.6%, shown as 93%.
  await figures.getByText('1,350.50').waitFor();
  await page.getByText('93%').waitFor();
  await shot('list');

  const reversals = await cutFirstAnswer(page, '**/api/expenses/*/reverse');
  await row.getByRole('button', { name: 'Reverse' }).click();
  const correction = page.getByRole('dialog', { name: 'Reverse this expense' });
  await shot('reverse');
  await correction.getByRole('button', { name: 'Reverse', exact: true }).click();
  await correction.getByRole('button', { name: 'Retry same reversal' }).click();
  // Once the reversal is confirmed, the form for a new expense opens by itself, for the right one
  // to be entered. It is cancelled here, so that the balance below shows the reversal alone.
  await form.waitFor();
  await form.getByRole('button', { name: 'Cancel' }).click();
  await row.getByText('void').waitFor();
  expect(new Set(reversals).size).toBe(1);
  // The full 1463.09, tax included, is taken off what is owed. The cash expense of 100 never
  // touched this account and stays in the figures.
  expect(await balances(owner, '2000')).toEqual(['0']);
  await figures.getByText('100.00').first().waitFor();
  await page.setViewportSize({ width: 360, height: 740 });
  await shot('phone');
});

test('who has a second bank says which one pays an expense', async ({ shop }) => {
  const { owner } = shop;
  // Both opening balances are left at zero so that the final balances show nothing but the
  // expense.
  const opened = { opening_balance: '0', opening_balance_date: businessDay() };
  await owner.post('/bank-accounts', { name: 'Meezan', institution: '', code: '1015', currency: 'PKR', ...opened });
  const page = await shop.open({ path: '/app.html#/expenses' });
  await page.getByRole('button', { name: 'Add Expense' }).click();
  // The form still reads the accounts, and begins with the amount.
  await page.keyboard.type('20');
  const form = page.getByRole('dialog', { name: 'Add Expense' });
  const field = (name: string) => form.locator(`[name="${name}"]`);
  // Picks the account by its place in the list, as the test doesn't depend on which one it is.
  await field('account_id').selectOption({ index: 1 });
  await field('description').fill('Cheque books');
  // With a single till there is nothing to choose, so the field is hidden for cash. It matters
  // once the bank pays, because there are two of them.
  expect(await field('cash_account_id').isVisible(), 'one till').toBe(false);
  await field('payment_method').selectOption('bank');
  // The main one pays, unless another is chosen.
  await form.locator('[data-settlement]').getByText('Meezan').waitFor();
  await field('cash_account_id').selectOption({ label: 'Bank Account' });
  await form.locator('[data-settlement]').getByText('Bank Account').waitFor();
  await form.getByRole('button', { name: 'Add Expense' }).click();
  await page.locator('[data-record]').filter({ hasText: 'Cheque books' }).waitFor();
  // The typed 20 leaves the chosen bank and the second one stays at zero. It also shows that the
  // keys went into the amount, without a click on that field.
  expect(await balances(owner, '1010', '1015')).toEqual(['-20.00', '0']);
});

test('while an expense has no answer, an owner enters the next one without a connection', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const page = await shop.open({ path: '/app.html#/expenses' });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await cutFirstAnswer(page, '**/api/expenses');
  const form = page.getByRole('dialog', { name: 'Add Expense' });
  const enter = async (description: string, amount: string) => {
    // Takes the first match because more than one button may bear this name, and Playwright
    // refuses to click when a locator finds several.
    await page.getByRole('button', { name: 'Add Expense' }).first().click();
    await form.locator('[name="description"]').fill(description);
    await form.locator('[name="amount"]').fill(amount);
    await form.locator('[name="category"]').selectOption('other');
    await form.getByRole('button', { name: 'Add Expense' }).click();
  };
  await enter('Tea', '50');
  await form.getByRole('button', { name: 'Retry same expense' }).waitFor();
  // Leaving the dialog must not forget the unanswered expense: it is kept for recovery while the
  // next one is entered.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await goOffline(page);
  await enter('Milk', '70');
  // With Tea still unanswered, the form asks whether Milk is the same expense again. Saying that
  // it is another one lets it be saved without a connection.
  await page.getByRole('button', { name: 'It’s another one, save it' }).click();
  await form.waitFor({ state: 'detached' });
  await page.context().setOffline(false);
  // 50 for Tea, whose answer alone was lost, and 70 for Milk, uploaded once the connection is
  // back.
  await expect.poll(() => balances(shop.owner, '1000')).toEqual(['-120.00']);
  // Milk has gone up, so the one left is Tea. Asking the server finds it already posted, and the
  // balance must stay at -120.00.
  await page.getByRole('button', { name: 'Pending (1)' }).click();
  await page.getByRole('button', { name: 'Ask the server' }).click();
  await page.getByRole('button', { name: 'See the outcome' }).click();
  await page.getByText('Confirmed existing result; no new posting.').waitFor();
  expect(await balances(shop.owner, '1000')).toEqual(['-120.00']);
});

test('what takes the place of an expense of a finished month counts in the month in which that is taken back', async ({
  shop,
}) => {
  const { owner } = shop;
  // No month has more than 31 days, so 40 days back is sure to lie in an earlier month than today.
  const [today, day] = [businessDay(), calendarShift(businessDay(), -40)];
  const rent = { amount: '100', category: 'rent', account_code: '6000', payment_method: 'cash', expense_date: day };
  await owner.post('/expenses', rent);
  const periods = () => owner.get('/fiscal-periods') as Promise<Answer[]>;
  // The dates are written as year, month, day, so comparing them as text gives their order in
  // time. Both ends of the period belong to it.
  const covers = ({ start_date, end_date }: Answer) => start_date <= day && day <= end_date;
  const year = (await periods()).find((one) => one.kind === 'year' && covers(one));
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  // Takes the month of the expense and the ones before it. With today 2026-03-15 the expense is
  // dated 2026-02-03, so February is closed and March, which starts later, stays open.
  const finished = (await periods()).filter(({ kind, start_date }) => kind === 'month' && start_date <= day);
  // Closes one after the other from the oldest on, each awaited before the next.
  for (const { id } of finished.sort((one, other) => (one.start_date < other.start_date ? -1 : 1)))
    await owner.post(`/fiscal-periods/${id}/close`, {});

  const page = await shop.open({ path: '/app.html#/expenses' });
  await page.locator('[data-record]').getByRole('button', { name: 'Reverse' }).click();
  const correction = page.getByRole('dialog', { name: 'Reverse this expense' });
  await correction.getByText('Date what you enter in its place the same day').waitFor();
  await correction.getByRole('button', { name: 'Reverse', exact: true }).click();
  const next = page.getByRole('dialog', { name: 'Add Expense' }).locator('[name="expense_date"]');
  // The form proposes today instead of the day of the old expense, whose month is closed by now.
  expect(await next.inputValue()).toBe(today);
});
