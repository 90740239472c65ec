/*
 * Checks how the money that was there before the books began is entered through one path. The
 * first test sends, repeats, corrects and overdoes such openings and follows the balances of the
 * till and of the account on the other side. The second closes the month in which the opening
 * would lie and expects it on a later day, in full.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { type Client, test } from './harness.ts';
import { balances } from './proved.ts';

const PATH = '/opening-balances/money';

async function moneyOf(owner: Client) {
  const { day, accounts } = await owner.get(PATH);
  // The first account has to be the till and the second the bank; the code of the till is checked
  // below.
  const [till, bank] = accounts;
  return { day, till, bank };
}

test('what lay in the drawer and the bank is posted once, also after sales and from two devices', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const [source] = await owner.get('/payment-sources');
  const income = (await owner.get('/accounts')).find(({ code }: { code: string }) => code === '4900');
  const lines = [
    { account_id: source.id, debit: '300', credit: '0' },
    { account_id: income.id, debit: '0', credit: '300' },
  ];
  // 300 lie in the till before an opening is stated, so each balance below is the opening plus
  // these 300.
  await owner.post('/journal', { lines });

  const { day, till, bank } = await moneyOf(owner);
  expect([till.code, till.balance, till.opening]).toEqual(['1000', '300.00', null]);
  expect(day).toBe((await owner.get('/journal'))[0].entry_date);
  // seen is the opening that the sender had before its eyes. A fresh id makes a new request, the
  // same id a repeated one.
  const state = (opening: string, seen: string, id = randomUUID()) =>
    owner.post(PATH, { id, accounts: [{ account_id: till.account_id, opening, seen }] });
  const id = randomUUID();
  await state('12000', '0', id);
  // The answer was lost; then somebody presses the button on another device.
  expect(await state('12000', '0', id)).toEqual({ id, replayed: true });
  await state('12000', '0');
  // The second device also saw 0, but it states the same amount, so nothing is added: 300 + 12000.
  expect(await balances(owner, '1000', '3900')).toEqual(['12300.00', '-12000.00']);
  // Another amount from somebody who still sees 0 would overwrite an opening unknown to them, so
  // it is refused.
  await expect(state('11000', '0')).rejects.toMatchObject({ code: 'OPENING_POSTED' });
  // Typed wrongly: it is put right on the day of the first.
  await state('1200.5', '12000');
  // The correction replaces the first amount instead of adding to it: 300 + 1200.50.
  expect(await balances(owner, '1000', '3900')).toEqual(['1500.50', '-1200.50']);
  expect((await moneyOf(owner)).till).toMatchObject({ balance: '1500.50', opening: '1200.50' });
  await expect(state('-5', '1200.50')).rejects.toMatchObject({ code: 'INVALID_AMOUNT' });
  // What is counted in the evening is no answer to what lay there on the first day.
  await owner.post('/expenses', { amount: '1400', account_code: '6000', payment_method: 'cash' });
  // After the expense, an opening of 550 would put the till at 300 + 550 - 1400 = -550.
  await expect(state('550', '1200.50')).rejects.toMatchObject({ code: 'INVALID_AMOUNT' });
  expect((await moneyOf(owner)).till.balance).toBe('100.50');
  // What is counted stands in the list of tills from then on, and a bank may have lent.
  expect(await owner.get('/bank-accounts')).toMatchObject([{ account_code: '1000', is_main: true }]);
  await owner.post(PATH, { id: randomUUID(), accounts: [{ account_id: bank.account_id, opening: '-70', seen: '0' }] });
  expect(await balances(owner, '1010')).toEqual(['-70.00']);
});

test('what lay in the drawer before a month that is closed by now comes in today', async ({ server }) => {
  const owner = await server.signUp();
  const [till] = await owner.get('/payment-sources');
  const income = (await owner.get('/accounts')).find(({ code }: { code: string }) => code === '4900');
  const lines = [
    { account_id: till.id, debit: '300', credit: '0' },
    { account_id: income.id, debit: '0', credit: '300' },
  ];
  // No month has more than 31 days, so 32 days back is surely in an earlier one than today.
  await owner.post('/journal', { entry_date: calendarShift(server.now().toISOString().slice(0, 10), -32), lines });
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`);
  const { day } = await owner.get(PATH);
  const periods: Record<string, string>[] = await owner.get('/fiscal-periods');
  // Days written as year, month and day sort as text, so plain comparison finds the month around
  // the opening day.
  const month = periods.find(
    ({ kind, start_date = '', end_date = '' }) => kind === 'month' && start_date <= day && day <= end_date,
  );
  await owner.post(`/fiscal-periods/${month?.id}/close`);
  const { day: now, accounts } = await owner.get(PATH);
  // Closing the month moves the day on which an opening would be posted.
  expect(now > day).toBe(true);
  await owner.post(PATH, {
    id: randomUUID(),
    accounts: [{ account_id: accounts[0].account_id, opening: '50', seen: '0' }],
  });
  expect(await balances(owner, '1000')).toEqual(['350.00']);
});
