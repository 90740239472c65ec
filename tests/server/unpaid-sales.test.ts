/*
 * Makes one partly paid sale and two later paid ones, then asks for a single unpaid sale.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openShop } from './ledger/device.ts';

test('an old unpaid sale is found behind newer ones that are paid', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { rice, buyer } = await openShop(owner);
  const sell = (customer_id: string | null, sale_date: string, amount_received: string) =>
    owner.post('/sales', {
      id: randomUUID(),
      currency: 'PKR',
      customer_id,
      sale_date,
      amount_received,
      payment_method: 'cash',
      items: [{ product_id: rice, qty: '1', unit_price: '150' }],
      tax_rate_ppm: 0,
      payment_id: randomUUID(),
    });
  // 50 of 150 is paid, so 100.00 stays due.
  const { id } = await sell(buyer, '2026-03-05', '50');
  await sell(buyer, '2026-03-08', '150');
  await sell(null, '2026-03-09', '150');
  // The filter has to work before the limit: a page cut first would hold just the paid sale of 9
  // March.
  expect(await owner.get('/sales?unpaid=1&limit=1')).toMatchObject([{ id, balance_due: '100.00' }]);
});
