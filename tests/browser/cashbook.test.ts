/*
 * Follows money through the cashbook in the browser and compares what the screen says with the
 * balances of the ledger. Saves are sent while their first answer is cut off, the same save is
 * then repeated from the dialog, and the bodies caught on the way have to be identical. The first
 * test builds one set of accounts step by step, so its figures rest on one another. The second
 * starts from prepared instructions instead of empty forms, and the third looks at money with a
 * later date.
 */
import { expect } from 'vitest';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { balances } from '../server/proved.ts';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';
import { openScreen } from './screen-kit.ts';

/**
 * A folder for pictures of the screens. Without it no picture is taken, and the tests check the
 * same things.
 */
const SHOTS = process.env.ZARLEN_SHOTS;

test('an account is opened, cash goes in, and money moves on with its fee, each once though answers are lost', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED|status of 403|financial-report/);
  const { owner } = shop;
  const page = await shop.open({ path: '/app.html#/cashbook' });
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/cash-${name}.png`, fullPage: true });
  // The name has to match whole, and Playwright refuses to click when two buttons match.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await page.getByText('Ledger accounts you can link:').waitFor();
  await shot('empty');
  await page.getByRole('button', { name: 'Link this account' }).first().click();
  await page.getByText('Ledger accounts not listed here yet:').waitFor();
  // What lay there before the first entry is asked for at once.
  const cash = await cutFirstAnswer(page, '**/api/opening-balances/money');
  const opening = page.getByRole('dialog', { name: 'What do you have today?' });
  await opening.getByLabel('Cash in Hand').fill('500');
  await opening.getByRole('button', { name: 'Save' }).click();
  await shot('opening');
  await opening.getByRole('button', { name: 'Save again' }).click();
  await page.locator('.sums').getByText('500.00').waitFor();
  // One distinct body means that the repeat sent exactly what the first try sent. An empty list
  // would give 0, so this also shows that a request was caught.
  expect(new Set(cash).size).toBe(1);

  const openings = await cutFirstAnswer(page, '**/api/bank-accounts');
  await press('Add account');
  const add = page.getByRole('dialog', { name: 'Add cash or bank account' });
  await add.getByLabel('Account name').fill('Meezan');
  // The number is filled in by the page a moment after the dialog opens. The balances below are
  // read under 1020, so the test waits for it.
  await expect.poll(() => add.getByLabel('Number in your books').inputValue()).toBe('1020');
  // Three decimals are more than the currency has. The refusal leaves the dialog open with what
  // was typed, and the corrected 1250.5 goes out from there.
  await add.getByLabel('Opening balance').fill('1250.505');
  await add.getByRole('button', { name: 'Create account' }).click();
  await add.getByText('Financial amount exceeds its currency precision').waitFor();
  await add.getByLabel('Opening balance').fill('1250.5');
  await add.getByRole('button', { name: 'Create account' }).click();
  // A cut answer leaves open whether the account exists, so the dialog has to stay and offer the
  // same account again instead of a fresh one.
  await add.getByText('It isn’t known whether this was saved.').waitFor();
  await shot('held');
  await add.getByRole('button', { name: 'Retry same account' }).click();
  // 500.00 in hand and 1250.50 in the new account.
  await page.locator('.sums').getByText('1,750.50').waitFor();
  expect(new Set(openings).size).toBe(1);

  const movements = await cutFirstAnswer(page, '**/api/cashbook/transaction');
  await press('Record movement');
  const move = page.getByRole('dialog', { name: 'Record bank movement' });
  await move.getByLabel('Amount').fill('100');
  const account = move.locator('[name="bank_account_id"]');
  expect(await account.locator(':checked').innerText()).toBe('Meezan · PKR');
  // The other side of a bank movement is the drawer, so the drawer can't be chosen as the account
  // itself. Nothing is posted until Meezan is chosen again.
  await account.selectOption({ label: 'Cash in Hand · PKR' });
  await move.getByRole('button', { name: 'Record movement' }).click();
  await move.getByText('the cash comes from the drawer, or goes there').waitFor();
  await account.selectOption({ label: 'Meezan · PKR' });
  await move.getByRole('button', { name: 'Record movement' }).click();
  await move.getByRole('button', { name: 'Retry same movement' }).click();
  // 1250.50 and the 100 from the drawer, which leaves 400 in hand.
  await page.locator('.money-account').getByText('1,350.50').waitFor();
  expect(new Set(movements).size).toBe(1);

  const transfers = await cutFirstAnswer(page, '**/api/cashbook/move');
  await press('Transfer');
  const transfer = page.getByRole('dialog', { name: 'Transfer between accounts' });
  await transfer.locator('[name="from"]').selectOption({ label: 'Meezan · PKR' });
  await transfer.locator('[name="to"]').selectOption({ index: 0 });
  await transfer.getByLabel('Amount').fill('350');
  await transfer.getByLabel('Transfer fee').fill('10');
  await shot('transfer');
  await transfer.getByRole('button', { name: 'Record transfer' }).click();
  await transfer.getByRole('button', { name: 'Retry same movement' }).click();
  // 1350.50 less the 350 that is moved and the fee of 10. The fee is taken from the sending
  // account, on top of the amount.
  await page.locator('.money-account').getByText('990.50').waitFor();
  expect(new Set(transfers).size).toBe(1);
  // Cash has 400 and 350, the bank 990.50, and the fee stands in an expense account of its own.
  expect(await balances(owner, '1000', '1020', '6350')).toEqual(['750.00', '990.50', '10.00']);

  await page.locator('.money-account').filter({ hasText: 'Meezan' }).getByText('Meezan').click();
  const register = page.getByRole('region', { name: 'Account register' });
  await register.getByText('Current book balance').waitFor();
  await shot('register');
  // A wrong transfer is taken back from there, with its fee.
  await register.getByRole('row').filter({ hasText: '350.00' }).getByRole('link').click();
  await press('Reverse only');
  await press('Post reversal');
  await page.getByText('Reversal posted').waitFor();
  // Back to where things stood before the transfer: both sides of it are undone, and the fee is 0
  // again.
  expect(await balances(owner, '1000', '1020', '6350')).toEqual(['400.00', '1350.50', '0']);
  await page.evaluate(() => location.assign('#/cashbook'));
  await press('Set primary');
  await press('Edit account');
  await page.getByRole('dialog', { name: 'Edit account' }).getByLabel('Account name').fill('Meezan Gulberg');
  await press('Save details');
  await page.locator('.money-account').getByText('Meezan Gulberg').waitFor();

  const refused = { status: 403, json: { error: 'Not allowed', code: 'FORBIDDEN' } };
  // When one account can't be read, the page must say that it has no total. A sum of the others
  // would look like the whole.
  await page.route('**/api/bank-accounts/*/register?*', (route) => route.fulfill(refused));
  await press('Set primary');
  await page.locator('.sums').getByText('No total').waitFor();
  await page.setViewportSize({ width: 360, height: 740 });
  await shot('phone');
});

test('an instruction about a transfer or an expense is posted once, after the person has seen the journal', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED|status of 409/);
  const { owner } = shop;
  const [till, bank] = await owner.get('/payment-sources');
  // Linking gives the ledger account a second id. A transfer names its accounts by the id of the
  // link, while the expense below names the bank by its ledger id.
  const link = ({ id, name }: { id: string; name: string }) => owner.post('/bank-accounts', { account_id: id, name });
  const [from, to] = [await link(till), await link(bank)];
  const rent = (await owner.get('/accounts')).find(({ code }: { code: string }) => code === '6000');
  // The server has to know the instruction first; the draft carries the id of this record along.
  const review = async (operation: string, path: string) =>
    (await owner.post('/ai-entry/commands/reviews', { operation, method: 'POST', path, body: {} })).id as string;
  const page = await openScreen(shop, '<p>Books</p>');
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const terms = { currency: 'PKR', date: businessDay() };

  const transfer = {
    ...terms,
    command_review_id: await review('bank.transfer', '/cashbook/move'),
    amount: '700',
    command_operation: 'bank.transfer',
    from: from.id,
    to: to.id,
  };
  const move = (more: object = {}) =>
    page.evaluate((given) => kit.openBankMovementCommandDraft(given), { ...transfer, ...more });
  // The ledger id stands here in place of the link's, so no such money account is found and the
  // draft is refused before a form opens.
  await expect(move({ to: till.id })).rejects.toThrow('That account isn’t there any more.');
  await move();
  const moves = await cutFirstAnswer(page, '**/api/cashbook/move');
  await press('Record transfer');
  // The first press shows what will be posted, and the books are touched by the second. The answer
  // to that one is cut, hence the retry.
  await page.getByText(/^PKR 700.00 on .* fee of 0.00\./).waitFor();
  await press('Save');
  await press('Retry same movement');
  await page.getByText('Transfer recorded').waitFor();
  expect(new Set(moves).size).toBe(1);

  const expense = {
    ...terms,
    command_review_id: await review('expense.create', '/expenses'),
    amount: '50',
    memo: 'Rent',
    account_id: rent.id,
    account_code: '6000',
    payment_method: 'bank',
    cash_account_id: bank.id,
  };
  await page.evaluate((given) => kit.openExpenseCommandDraft(given), expense);
  const expenses = await cutFirstAnswer(page, '**/api/expenses');
  await press('Add Expense');
  await page.getByText(/PKR 50.00 and PKR 0.00 tax/).waitFor();
  await press('Save expense');
  await press('Retry same expense');
  await page.getByText('Expense saved').waitFor();
  expect(new Set(expenses).size).toBe(1);
  // The till had nothing and gives 700, the bank gets 700 and pays the rent of 50 out of it.
  expect(await balances(owner, '1000', '1010', '6000')).toEqual(['-700.00', '650.00', '50.00']);
});

test('a cheque that is dated ahead is in no drawer yet', async ({ shop }) => {
  const { owner } = shop;
  const [{ id: account_id }] = await owner.get('/payment-sources');
  await owner.post('/bank-accounts', { account_id, name: 'Till', institution: '' });
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  // The date and the amount are all that differs between the two receipts; both go into the same
  // till.
  const receive = (amount: string, payment_date: string) =>
    owner.post('/payments', { direction: 'receipt', payment_method: 'cash', party_id, amount, payment_date });
  await receive('50', businessDay());
  await receive('600', calendarShift(businessDay(), 6));
  const page = await shop.open({ path: '/app.html#/cashbook' });
  const till = page.locator('.money-account');
  await till.getByText('Dated later: PKR 600.00').waitFor();
  expect(await till.locator('b.num').textContent()).toContain('50.00');
  // The currency in front tells 50.00 from the 650.00 that a sum including the later receipt would
  // show.
  expect(await page.locator('.sums:visible').textContent()).toContain('PKR 50.00');
  await page.getByRole('row', { name: /Current book balance.*50\.00/ }).waitFor();
  SHOTS && (await page.screenshot({ path: `${SHOTS}/cash-later.png`, fullPage: true }));
});
