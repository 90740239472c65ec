/*
 * Enters expenses straight into the journal and reads how the ledger summary compares them with
 * the documents: those credited to 1000 or 1010 agree, one credited to 2200 does not.
 */
import { expect } from 'vitest';
import { type Answer, test } from '../harness.ts';

test('an expense that was paid at once needs no document besides; an accrual does', async ({ server }) => {
  const owner = await server.signUp();
  const accounts: Answer[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one) => one.code === code).id;
  const enter = (debit: string, credit: string, amount: string) =>
    owner.post('/journal', {
      entry_date: '2026-03-10',
      lines: [
        { account_id: idOf(debit), debit: amount },
        { account_id: idOf(credit), credit: amount },
      ],
    });
  const compared = async () =>
    (await owner.get('/reports/ledger-summary?from=2026-03-01&to=2026-03-31')).reconciliation;

  await enter('6200', '1000', '3450.75');
  await enter('6000', '1010', '12000');
  expect(await compared()).toMatchObject({ agrees: true, differences: [] });

  // The ledger now has 3450.75 + 12000 + 900 = 16350.75, the documents still 15450.75, and the
  // accrual of 900.00 is the whole difference.
  await enter('6000', '2200', '900');
  expect(await compared()).toMatchObject({
    agrees: false,
    differences: [{ figure: 'Expenses', ledger: '16350.75', documents: '15450.75', difference: '900.00' }],
  });
});
