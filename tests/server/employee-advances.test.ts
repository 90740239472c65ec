import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { balances, proved } from './proved.ts';

test('an employee is lent money, which is owed until it is taken back as a whole', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const imran = await owner.post('/employees', { employee_no: 'E1', name: 'Imran' });
  const terms = { employee_id: imran.id, installment_minor: '50000', advance_date: '2026-03-10', from_account: 'cash' };
  const lend = (more: object) => ({ id: randomUUID(), amount_minor: '200000', ...terms, ...more });
  const advance = await proved(owner, '/payroll/advances', lend({}));
  expect(await owner.get('/payroll/advances')).toMatchObject([
    { employee_name: 'Imran', currency: 'PKR', principal_minor: '200000', outstanding_minor: '200000', status: 'open' },
  ]);
  expect(await balances(owner, '1150', '1000')).toEqual(['2000.00', '-2000.00']);
  const tooMuch = owner.post('/payroll/advances', lend({ installment_minor: '200001' }));
  await expect(tooMuch).rejects.toMatchObject({ code: 'INSTALLMENT_TOO_LARGE' });

  const path = `/payroll/advances/${advance.id}/reverse`;
  const otherDay = owner.post(path, { id: randomUUID(), expected_reversal_date: '2026-03-09' });
  await expect(otherDay).rejects.toMatchObject({ code: 'REVERSAL_DATE_CHANGED' });
  await proved(owner, path, { id: randomUUID(), reason: 'Paid twice' });
  await expect(owner.post(path, { id: randomUUID() })).rejects.toMatchObject({ code: 'ADVANCE_REVERSED' });
  expect(await balances(owner, '1150', '1000')).toEqual(['0', '0']);
  expect(await owner.get('/payroll/advances')).toMatchObject([{ status: 'void', outstanding_minor: '0' }]);
});
