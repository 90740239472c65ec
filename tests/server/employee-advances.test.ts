/*
 * Follows advances to an employee through the server's API: lending, reversing, repaying, and
 * reversing a repayment. After the steps, the list of advances and the balances of the accounts
 * are compared, as both have to tell the same. Amounts named `_minor` are in hundredths, so
 * '200000' shows up as 2000.00 in the balances, while journal lines are in whole units.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { balances, proved } from './proved.ts';

test('an employee is lent money, which is owed until it is taken back as a whole', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const imran = await owner.post('/employees', { employee_no: 'E1', name: 'Imran' });
  const terms = { employee_id: imran.id, installment_minor: '50000', advance_date: '2026-03-10', from_account: 'cash' };
  // Each call makes a new id, and `more` comes last so that a test can replace any of the terms.
  const lend = (more: object) => ({ id: randomUUID(), amount_minor: '200000', ...terms, ...more });
  const advance = await proved(owner, '/payroll/advances', lend({}));
  expect(await owner.get('/payroll/advances')).toMatchObject([
    { employee_name: 'Imran', currency: 'PKR', principal_minor: '200000', outstanding_minor: '200000', status: 'open' },
  ]);
  expect(await balances(owner, '1150', '1000')).toEqual(['2000.00', '-2000.00']);
  // One hundredth more than the whole advance of 200000, so the limit is tested at its edge.
  const tooMuch = owner.post('/payroll/advances', lend({ installment_minor: '200001' }));
  await expect(tooMuch).rejects.toMatchObject({ code: 'INSTALLMENT_TOO_LARGE' });

  const path = `/payroll/advances/${advance.id}/reverse`;
  // The caller can say on which day it expects the reversal to fall. If that is another day,
  // nothing is reversed, and the next request still finds the advance open.
  const otherDay = owner.post(path, { id: randomUUID(), expected_reversal_date: '2026-03-09' });
  await expect(otherDay).rejects.toMatchObject({ code: 'REVERSAL_DATE_CHANGED' });
  await proved(owner, path, { id: randomUUID(), reason: 'Paid twice' });
  await expect(owner.post(path, { id: randomUUID() })).rejects.toMatchObject({ code: 'ADVANCE_REVERSED' });
  expect(await balances(owner, '1150', '1000')).toEqual(['0', '0']);
  expect(await owner.get('/payroll/advances')).toMatchObject([{ status: 'void', outstanding_minor: '0' }]);
});

test('what an employee brings back in cash is no longer kept back from the wages', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['payroll', 'advanced-accounting'] });
  const { id: employee_id } = await owner.post('/employees', { employee_no: 'E1', name: 'Imran' });
  const lent = { amount_minor: '6000000', installment_minor: '500000', from_account: 'cash' };
  const { id } = await owner.post('/payroll/advances', { id: randomUUID(), employee_id, ...lent });
  const accounts = await owner.get('/accounts');
  const account = (code: string) => accounts.find((one: { code: string }) => one.code === code).id;
  const lines = [
    { account_id: account('1000'), debit: '45000', credit: '0' },
    { account_id: account('1150'), debit: '0', credit: '45000' },
  ];
  // 45000 here is the same sum as the 4500000 repaid below. By hand it is refused while the
  // advance is open, and so is a recurring entry on the same two accounts.
  const byHand = owner.post('/journal', { lines });
  await expect(byHand).rejects.toMatchObject({ code: 'ADVANCE_OPEN' });
  const terms = { title: 'Loan of Imran', frequency: 'Monthly', next_run_date: '2026-03-10', amount: '5000' };
  const [debit_account_id, credit_account_id] = [account('1000'), account('1150')];
  const monthly = owner.post('/recurring', { ...terms, currency: 'PKR', debit_account_id, credit_account_id });
  await expect(monthly).rejects.toMatchObject({ code: 'ADVANCE_OPEN' });

  const path = `/payroll/advances/${id}/repay`;
  const back = { id: randomUUID(), amount_minor: '4500000', to_account: 'cash' };
  await proved(owner, path, back);
  const left = async () => (await owner.get('/payroll/advances'))[0];
  expect(await left()).toMatchObject({ outstanding_minor: '1500000', status: 'open' });
  // 1500000 is left of 6000000 after the first 4500000, so the same sum can't be paid back again.
  await expect(owner.post(path, { ...back, id: randomUUID() })).rejects.toMatchObject({ code: 'ADVANCE_OVERPAID' });
  await owner.post(path, { id: randomUUID(), amount_minor: '1500000', to_account: 'bank' });
  expect(await left()).toMatchObject({ outstanding_minor: '0', status: 'recovered' });
  // Cash gave 60,000.00 and got 45,000.00 back, the other 15,000.00 went to the bank.
  expect(await balances(owner, '1150', '1000', '1010')).toEqual(['0', '-15000.00', '15000.00']);
  // The journal entry of a repayment is found under the id that the request gave. Reversing it
  // makes its 4500000 owed again and opens a recovered advance, while the 1500000 paid to the bank
  // still counts.
  await owner.post(`/journal/${back.id}/reverse`, {});
  expect(await left()).toMatchObject({ outstanding_minor: '4500000', status: 'open' });
});
