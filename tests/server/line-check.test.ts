/*
 * Fills a shop with a purchase and two sales that mix discount, tax, goods and work, and lets the
 * ledger check confirm that all agree. Then it opens the same book past the server, alters one
 * sale line and expects the check to report exactly one sale.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';
import { type Answer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { reviewAll } from './register.ts';

test('the ledger check finds the sale whose total was changed behind its lines, and nothing else', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['services'] });
  const transport = (await owner.get('/accounts')).find((one: Answer) => one.code === '6300');
  const service = await owner.post('/services', { name: 'Freight', pricing_model: 'quote' });
  const { rice, buyer } = await openShop(owner);
  const mill = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const common = { currency: 'PKR', discount: '10', tax_rate_ppm: 180_000 };
  await owner.post('/purchases', {
    ...common,
    id: randomUUID(),
    supplier_id: mill.id,
    purchase_date: '2026-03-10',
    notes: '',
    items: [{ product_id: rice, qty: '3', unit_cost: '100' }],
    service_items: [{ service_id: service.id, qty: '1', unit_cost: '99.99', expense_account_id: transport.id }],
  });
  const since = '2026-03-11';
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', mode: 'inclusive', valid_from: since });
  await reviewAll(owner, since);
  // One sale lies before the day from which the tax is inclusive and one on it. 1.5 times 150.33
  // is 225.495, so each line also has to be rounded.
  for (const sale_date of ['2026-03-10', since]) {
    await owner.post('/sales', {
      ...common,
      id: randomUUID(),
      customer_id: buyer,
      sale_date,
      tax_code: 'STD',
      items: [{ product_id: rice, qty: '1.5', unit_price: '150.33', rate: '150.33', price: '150.33' }],
    });
  }
  const sound = { status: 'consistent', sales_diverged: 0, purchases_diverged: 0 };
  // Without this first result, a divergence found below could have been there all along.
  expect(await owner.post('/ledger/rebuild', {})).toEqual(sound);

  const book = openSqlite(await server.bookOf(owner));
  // A single minor unit has to be enough, while the total of the sale stays as it was.
  book.run('UPDATE sale_items SET line_total_minor = line_total_minor - 1 WHERE id = (SELECT MIN(id) FROM sale_items)');
  expect(await owner.post('/ledger/rebuild', {})).toEqual({ ...sound, status: 'diverged', sales_diverged: 1 });
});
