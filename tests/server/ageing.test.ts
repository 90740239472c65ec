/*
 * Proves that a report for a past day keeps its figures when an advance is applied later. Two
 * credit sales of 100 and an advance of 100 leave 100 owed; which sale counts as open decides the
 * band it falls in.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { test } from './harness.ts';

test('a past day is aged by what was known then, not by what was settled later', async ({ server }) => {
  const owner = await server.signUp();
  const { id: customer_id } = await owner.post('/customers', { name: 'Ali' });
  const { id: product_id } = await owner.post('/products', {
    purchase_price: '60',
    name: 'Rice',
    opening_qty: '10',
    opening_date: '2026-01-01',
  });
  const sell = (sale_date: string) =>
    owner.post('/sales', {
      customer_id,
      sale_date,
      payment_method: 'credit',
      items: [{ product_id, qty: '1', unit_price: '100' }],
    });
  await sell('2026-01-20');
  const { id: sale_id } = await sell('2026-03-09');
  const paid = { party_id: customer_id, amount: '100', accounting_treatment: 'advance' };
  const { id: advance } = await owner.post('/payments', paid);

  const bands = async (day: string) => {
    const { rows } = await owner.get(`/reports/customer-aging?as_of_date=${day}`);
    return rows.map((row: Record<string, string>) => [row.current, row.days_30_60, row.total]);
  };
  // While the advance is applied to nothing, it covers the oldest sale: January's is gone, and the
  // one of 9 March stands in current.
  const before = await bands('2026-03-10');
  expect(before).toEqual([['100.00', '0.00', '100.00']]);
  // The advance is applied five days on. By 15 March the sale of 20 January is open again and 54
  // days old.
  server.pass({ days: 5 });
  await owner.post(`/payments/${advance}/apply-advance`, {
    id: randomUUID(),
    kind: 'sale',
    document_id: sale_id,
    amount: '100',
  });
  expect(await bands('2026-03-10')).toEqual(before);
  expect(await bands('2026-03-15')).toEqual([['0.00', '100.00', '100.00']]);
});
