/*
 * Checks the cash flow report through the server's routes, on books that each test fills for
 * itself. The first test posts journals and an expense, reads the month through the page's reader,
 * then rewrites the stored context of one entry. After that the report has to refuse the month and
 * the review has to name the entry. The second test drives the sums past the range in which a
 * JavaScript number holds every integer exactly.
 */
import { expect } from 'vitest';
import { readTaxCashFlow } from '../../public/services/tax-cash-contract.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { type Answer, test } from './harness.ts';

installPageMoney('PKR');

test('the cash flow of a month is told once every journal says what its cash was for', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  // By its purpose, whatever it is called.
  const lender = { code: '2610', name: 'Uncle Faisal', type: 'Liability', sub_classification: 'Long-term Loan' };
  // The account has to exist before the list is read, or the search for 2610 would find no id.
  await owner.post('/accounts', lender);
  const accounts: Answer[] = await owner.get('/accounts');
  // The party goes on the credit line alone, which is where the customer's 70 is booked against
  // 1100 further down.
  const move = (debit: string, credit: string, amount: string, party_id?: string) =>
    owner.post('/journal', {
      lines: [
        { account_id: accounts.find(({ code }) => code === debit)?.id, debit: amount, credit: '0' },
        { account_id: accounts.find(({ code }) => code === credit)?.id, debit: '0', credit: amount, party_id },
      ],
    });
  // A barcode that was scanned into the amount.
  await expect(move('1000', '3000', '8964000123456')).rejects.toMatchObject({ code: 'INVALID_AMOUNT' });
  // 300 from 3000 and 200 from the lender make the 500.00 of financing. The expense of 30 is the
  // operating outflow, and 500 - 30 leaves 470.00 at the close.
  await move('1000', '3000', '300');
  await move('1000', lender.code, '200');
  await owner.post('/expenses', { amount: '30', payment_method: 'cash' });
  const read = async (days: string) => owner.get(`/reports/cash-flow?${days}`);
  const march = { from: '2026-03-01', to: '2026-03-31' };
  expect(readTaxCashFlow(await read('month=2026-03'), 'PKR', march)).toMatchObject({
    opening_cash: '0.00',
    operating: { inflow: '0.00', outflow: '30.00', net: '-30.00' },
    financing: { inflow: '500.00', outflow: '0.00', net: '500.00' },
    closing_cash: '470.00',
    reconciled: true,
  });
  // The entries are dated 10 March, so a period from the 11th opens with their 470.00 and moves
  // nothing.
  expect(await read('from=2026-03-11&to=2026-03-31')).toMatchObject({ opening_cash: '470.00', net_change: '0.00' });

  const { id: customer } = await owner.post('/customers', { name: 'Ayesha' });
  const doubtful = await move('1000', '1100', '70', customer);
  expect(await read('month=2026-03')).toMatchObject({ operating: { inflow: '70.00' } });
  // As another server had posted it: what the payment was for, less something else.
  const components = [{ band: 'Operating', weightMinor: -1 }];
  // 7000 is the 70 of the doubtful entry in hundredths. The negative weight is what makes its
  // purposes offset each other.
  const context = JSON.stringify({ cash_flow_sources: { sources: [{ allocationMinor: 7000, components }] } });
  const { tenant_id } = await owner.get('/auth/me');
  const path = await server.bookOf(owner);
  await server.restart(async () => {
    const book = openSqlite(path);
    // REPLACE also works where a row for this entry already stands, on which a plain INSERT would
    // fail.
    book.run('REPLACE INTO journal_aging_context (entry_id, tenant_id, context) VALUES (?, ?, ?)', [
      doubtful.id,
      tenant_id,
      context,
    ]);
    book.close();
  });
  // One doubtful entry is enough to refuse the whole month, though the same request was answered
  // before.
  await expect(read('month=2026-03')).rejects.toMatchObject({ code: 'CASH_FLOW_CLASSIFICATION_REQUIRED' });
  const { items } = await owner.get('/reports/cash-flow/review?month=2026-03');
  expect(items).toEqual([
    {
      date: '2026-03-10',
      entry_id: doubtful.id,
      source_type: 'manual',
      reference: expect.any(String),
      reason: 'The source has offsetting economic purposes that require classification.',
    },
  ]);
});

test('sums that no number holds exactly have a cash flow, too', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const accounts: Answer[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one) => one.code === code)?.id;
  const most = '999999999999.99';
  // One journal of 200 balanced lines: 100 times 999999999999.99 is 99999999999999.00. In
  // hundredths that is about 9.99e15, above the 9.007e15 up to which a number counts without gaps,
  // so adding in plain numbers could go wrong.
  const lines = Array.from({ length: 100 }, () => [
    { account_id: idOf('1000'), debit: most },
    { account_id: idOf('3000'), credit: most },
  ]).flat();
  await owner.post('/journal', { lines });
  const flow = await owner.get('/reports/cash-flow?month=2026-03');
  expect(flow).toMatchObject({ closing_cash: '99999999999999.00', reconciled: true });
});
