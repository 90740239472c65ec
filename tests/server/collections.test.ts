import { expect } from 'vitest';
import { test } from './harness.ts';
import { balances } from './proved.ts';

const day = '2026-03-10';

test('who owes what agrees with the books, by the day on which it is due', async ({ server }) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '5' });
  const sell = (customer_id: string, unit_price: string, due_date?: string) =>
    owner.post('/sales', { customer_id, due_date, items: [{ product_id, qty: '1', unit_price }] });
  const add = async (name: string, opening_balance?: string): Promise<string> =>
    (await owner.post('/customers', { name, opening_balance })).id;

  const [ayesha, bilal, chand, dawood] = [
    await add('Ayesha', '12.50'),
    await add('Bilal'),
    await add('Chand', '7'),
    await add('Dawood'),
  ];
  const late = await sell(ayesha, '100', '2026-03-09');
  await sell(ayesha, '20.25', day);
  await sell(ayesha, '30', '2026-03-11');
  await sell(ayesha, '40');
  await owner.post('/payments', {
    party_id: ayesha,
    amount: '60',
    allocations: [{ kind: 'sale', document_id: late.id, amount: '60' }],
  });
  // Paid on account before anything was bought, so nothing is late.
  await owner.post('/payments', { party_id: bilal, amount: '75' });
  await sell(bilal, '50', '2026-03-01');
  await sell(bilal, '35', '2026-03-02');
  await owner.post('/payments', { party_id: dawood, amount: '3', accounting_treatment: 'advance' });

  const report = await owner.get('/reports/collections');
  expect(report).toMatchObject({
    as_of: day,
    total_receivable: '156.75',
    overdue: '50.00',
    due_today: '20.25',
    upcoming: '30.00',
    no_due_date: '40.00',
    unclassified: '16.50',
    party_balances: [
      { id: ayesha, balance: '142.75' },
      { id: bilal, balance: '10.00' },
      { id: chand, balance: '7.00' },
      { id: dawood, balance: '-3.00' },
    ],
    rows: [
      {
        customer_id: ayesha,
        total: '130.25',
        overdue: '40.00',
        oldest_due_date: '2026-03-09',
        newest_due_date: '2026-03-11',
      },
      { customer_id: bilal, total: '10.00', overdue: '10.00', oldest_due_date: '2026-03-02' },
    ],
  });
  expect(await balances(owner, '1100', '2170')).toEqual(['159.75', '-3.00']);
});
