import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { balances } from './proved.ts';

const MOVE = '/opening-balances/transfer-to-capital';

test('what balanced the openings goes to the owner once, and comes back with its entry', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const equity = () => owner.get('/opening-balances/equity');
  expect(await equity()).toMatchObject({ balance: '0.00', side: '' });
  await expect(owner.post(MOVE, { id: randomUUID() })).rejects.toMatchObject({ code: 'NOTHING_TO_MOVE' });

  const opening = { opening_qty: '10', purchase_price: '12.35', selling_price: '20' };
  await owner.post('/products', { name: 'Tea', ...opening });
  expect(await equity()).toMatchObject({ balance: '123.50', side: 'credit', capital_account: expect.any(String) });

  const manager = await server.hire(owner, 'manager');
  await expect(manager.post(MOVE, { id: randomUUID() })).rejects.toMatchObject({ status: 403 });
  const id = randomUUID();
  expect(await owner.post(MOVE, { id })).toEqual({ id, replayed: false });
  expect(await owner.post(MOVE, { id })).toEqual({ id, replayed: true });
  expect(await balances(owner, '3900', '3000')).toEqual(['0', '-123.50']);

  await owner.post(`/journal/${id}/reverse`, { id: randomUUID() });
  expect(await equity()).toMatchObject({ balance: '123.50', side: 'credit' });
});
