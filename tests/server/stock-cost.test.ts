import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Client, test } from './harness.ts';

const DAY = '2026-03-10';

/** Ten bags that had cost 5 each, and ten that came later for 7. */
async function openShop(owner: Client, method: string) {
  await owner.put('/settings/costing-method', { costing_method: method });
  const rice = { name: 'Rice', selling_price: '9', purchase_price: '5', opening_qty: '10', opening_date: DAY };
  const { id: product_id } = await owner.post('/products', rice);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const items = [{ product_id, qty: '10', unit_cost: '7' }];
  await owner.post('/purchases', { id: randomUUID(), supplier_id, purchase_date: DAY, tax_rate_ppm: 0, items });
  return {
    sell: (qty: number) =>
      owner.post('/sales', {
        id: randomUUID(),
        sale_date: DAY,
        tax_rate_ppm: 0,
        amount_received: String(9 * qty),
        items: [{ product_id, qty: String(qty), unit_price: '9' }],
      }),
    throwAway: (qty: number) =>
      owner.post('/stock-adjustments', {
        id: randomUUID(),
        adjustment_date: DAY,
        reason: 'Wet',
        items: [{ product_id, qty_delta: String(-qty) }],
      }),
  };
}

async function balance(owner: Client, wanted: string): Promise<string> {
  const { rows } = await owner.get('/ledger/trial-balance');
  return rows.find(({ code }: { code: string }) => code === wanted)?.net_debit ?? '0.00';
}

test.for([
  ['FIFO', '20.00', '64.00', '85.00'],
  ['LIFO', '28.00', '80.00', '95.00'],
  ['WAC', '24.00', '72.00', '90.00'],
] as const)('%s decides what sold goods had cost', async ([method, ...costs], { server }) => {
  const owner = await server.signUp();
  const { sell, throwAway } = await openShop(owner, method);
  for (const [at, qty] of [4, 8, 3].entries()) {
    await sell(qty);
    expect(await balance(owner, '5000')).toBe(costs[at]);
  }
  const worth = await balance(owner, '1200');
  expect(await owner.get('/reports/inventory')).toMatchObject({
    totals: { cost_value: worth, units_exact: '5' },
    items: [{ units: '5', cost_value: worth, costing_method: method, layer_count: 1 }],
    reconciliation: { difference: '0.00' },
  });
  // With the last bag goes the last of their worth.
  await throwAway(2);
  await sell(3);
  expect(await balance(owner, '1200')).toBe('0.00');
});

test('the price of a purchase that was taken back no longer counts', async ({ server }) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', { name: 'Rice', selling_price: '9', purchase_price: '5' });
  const buy = (unit_cost: string) =>
    owner.post('/purchases', { tax_rate_ppm: 0, items: [{ product_id, qty: '10', unit_cost }] });
  await buy('6');
  const { id } = await buy('600');
  await owner.post(`/purchases/${id}/reverse`, { reason: 'Typed wrong' });
  await owner.post('/stock-adjustments', { reason: 'Found', items: [{ product_id, qty_delta: '1' }] });
  expect(await balance(owner, '1200')).toBe('66.00');
});
