/*
 * Follows account 3900, which takes the other side of opening balances, until its balance is moved
 * to the owner's capital in 3000. One test moves it, repeats the request and reverses the entry;
 * another takes over customers, accounts and goods as of an earlier day and reads the trial
 * balance of that day. The last covers the day that is proposed for further openings.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, test } from './harness.ts';
import { balances } from './proved.ts';

const MOVE = '/opening-balances/transfer-to-capital';

test('what balanced the openings goes to the owner once, and comes back with its entry', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const equity = () => owner.get('/opening-balances/equity');
  expect(await equity()).toMatchObject({ balance: '0.00', side: '' });
  await expect(owner.post(MOVE, { id: randomUUID() })).rejects.toMatchObject({ code: 'NOTHING_TO_MOVE' });

  // 10 × 12.35 is the 123.50 that stands as a credit on 3900 below.
  const opening = { opening_qty: '10', purchase_price: '12.35', selling_price: '20' };
  await owner.post('/products', { name: 'Tea', ...opening });
  expect(await equity()).toMatchObject({ balance: '123.50', side: 'credit', capital_account: expect.any(String) });

  const manager = await server.hire(owner, 'manager');
  await expect(manager.post(MOVE, { id: randomUUID() })).rejects.toMatchObject({ status: 403 });
  // The id is chosen by the caller and makes the request repeatable: sent again, it moves nothing
  // and reports a replay. It is also the id of the journal entry, which is why the reversal below
  // can use it.
  const id = randomUUID();
  expect(await owner.post(MOVE, { id })).toEqual({ id, replayed: false });
  expect(await owner.post(MOVE, { id })).toEqual({ id, replayed: true });
  expect(await balances(owner, '3900', '3000')).toEqual(['0', '-123.50']);

  await owner.post(`/journal/${id}/reverse`, { id: randomUUID() });
  expect(await equity()).toMatchObject({ balance: '123.50', side: 'credit' });
});

test('who takes books over has a balance sheet of the day from which they are', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const opening_balance_date = '2026-01-01';
  const goods = { sku: 'TEA', name: 'Tea', opening_qty: '10', purchase_price: '5' };
  // Three lists with one opening each: 70.00 owed by Ali, a van at 900.00 and goods for 10 × 5 =
  // 50.00, together 1,020.00.
  const lists = {
    '/import/customers': { rows: [{ name: 'Ali', opening_balance_minor: 70_00, opening_balance_date }] },
    '/import/accounts': {
      rows: [{ code: '1510', name: 'Van', type: 'Asset', opening_balance_minor: 900_00, opening_balance_date }],
    },
    '/products/bulk-import': { products: [{ ...goods, opening_balance_date }] },
  };
  for (const [path, list] of Object.entries(lists)) expect(await owner.post(path, list)).toMatchObject({ rejected: 0 });
  await owner.post(MOVE, { id: randomUUID() });
  // The clock stands at 10 March, but the report is as of 1 January. Capital holds the 1,020.00
  // there only if the transfer is dated with the openings and not with the day it was made.
  const { rows } = await owner.get(`/ledger/trial-balance?as_of=${opening_balance_date}`);
  const held = Object.fromEntries(rows.map(({ code, d, c }: Answer) => [code, Number(d) - Number(c)]));
  expect(held).toMatchObject({ 1100: 70, 1200: 50, 1510: 900, 3000: -1020, 3900: 0 });
});

test('who takes books over names the day once, and another day is another beginning', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const proposed = async () => (await owner.get('/opening-balances/day')).day;
  const opening = { opening_qty: '10', purchase_price: '5', selling_price: '8' };
  // With no opening entered yet, today is proposed.
  expect(await proposed()).toBe('2026-03-10');
  const tea = await owner.post('/products', { name: 'Tea', ...opening, opening_date: '2026-03-01' });
  await owner.post('/customers', { name: 'Ali', opening_balance: '700' });
  // The day typed with the tea is now proposed for the rest, and Ali's opening, which named no
  // day, leaves it standing.
  expect(await proposed()).toBe('2026-03-01');

  // Later, neither the opening itself nor a correction of it says anything about new goods.
  server.pass({ days: 5 });
  expect(await proposed()).toBe('2026-03-15');
  await owner.put(`/products/${tea.id}`, { name: 'Tea', opening_qty: '12', opening_cost: '6', purchase_price: '6' });
  expect(await proposed()).toBe('2026-03-15');
});
