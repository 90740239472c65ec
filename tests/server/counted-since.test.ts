import { expect } from 'vitest';
import { type Answer, test } from './harness.ts';
import { balances } from './proved.ts';

/** Each is entered by mistake, the shelf is counted, and then the mistake is found. 20 bags at 10 lie there, or what is left of them. */
const MISTAKES = [
  { path: '/sales', entered: { qty: '3', unit_price: '15' }, counted: '20', right: ['20.00', '200.00'] },
  { path: '/purchases', entered: { qty: '8', unit_cost: '10' }, counted: '20', right: ['20.00', '200.00'] },
  // Two were really gone.
  { path: '/purchases', entered: { qty: '8', unit_cost: '10' }, counted: '18', right: ['18.00', '180.00'] },
  // 3 were sold, and typed as 13. The right sale is entered next.
  { path: '/sales', entered: { qty: '13', unit_price: '15' }, anew: '3', counted: '17', right: ['17.00', '170.00'] },
  // Only the price was wrong: no count had to put anything right.
  { path: '/sales', entered: { qty: '3', unit_price: '51' }, anew: '3', counted: '17', right: ['17.00', '170.00'] },
];

test('what was counted stays so when a mistake from before the count is taken back', async ({ server }) => {
  for (const { path, entered, anew, counted, right } of MISTAKES) {
    const owner = await server.signUp();
    const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', rice);
    const party = path === '/sales' ? 'customer' : 'supplier';
    const { id: party_id } = await owner.post(`/${party}s`, { name: 'Mills' });
    const enter = (line: object) => owner.post(path, { [`${party}_id`]: party_id, items: [{ product_id, ...line }] });
    const wrong = await enter(entered);
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: counted }] });
    const { is_counted_since } = await owner.get(`${path}/${wrong.id}`);
    expect(is_counted_since).toBe(entered.unit_price !== '51');
    await owner.post(`${path}/${wrong.id}/reverse`, { reason: 'Typed wrongly', keeps_count: is_counted_since });
    if (anew) await enter({ ...entered, qty: anew });
    const shelves: Answer[] = await owner.get('/stock/by-location');
    expect(shelves.map(({ qty, value }) => [Number(qty).toFixed(2), value])).toEqual([right]);
    expect(await balances(owner, '1200')).toEqual([right[1]]);
    const lost = String((Number(right[1]) - 200 + 10 * Number(anew ?? 0)) * -1);
    expect(Number((await balances(owner, '5100'))[0])).toBe(Number(lost));
  }
});

test('goods that a till sold by mistake before anybody entered them were there when the book began', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', {
    name: 'Tea',
    selling_price: '50',
    negative_stock: 'allow',
  });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const sale = await owner.post('/sales', { customer_id, items: [{ product_id, qty: '3', unit_price: '50' }] });
  const items = [{ product_id, counted_qty: '3', unit_cost: '10' }];
  await owner.post('/stock-adjustments', { reason: 'Counted', items });
  await owner.post(`/sales/${sale.id}/reverse`, { keeps_count: true });
  expect(await balances(owner, '1200', '3900', '5000', '5100')).toEqual(['30.00', '-30.00', '0', '0']);
});
