/*
 * Reads the stock of a past day and checks that later sales leave it alone. One product is sold,
 * the clock moves a day, and 120 more products push the report onto a second page. The helpers
 * share one `owner` client, and `read` passes its answers through `readStockHistory`, so days are
 * compared in the form that reader gives them.
 */
import { expect } from 'vitest';
import { readStockHistory } from '../../public/modules/reports/stock-history-answer.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { test } from './harness.ts';

installPageMoney('PKR');

test('the stock of any day is what the ledger and the valuation said then, page by page of one book', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id: rice } = await owner.post('/products', { name: 'Rice', opening_qty: '90', purchase_price: '5' });
  const read = async (as_of: string, next: Record<string, string> = {}) => {
    const answer = await owner.get(`/reports/stock-history?${new URLSearchParams({ as_of, limit: '100', ...next })}`);
    return readStockHistory(answer, { as_of, currency: 'PKR' });
  };
  const sell = (qty: string) => owner.post('/sales', { items: [{ product_id: rice, qty, unit_price: '9' }] });
  await sell('2.5');
  const monday = await read('2026-03-10');
  // 90 less 2.5 leaves 87.5, and 87.5 at 5 each is 437.50.
  expect(monday).toMatchObject({
    reconciliation_status: 'agrees',
    ledger_cost_value: '437.50',
    difference: '0.00',
    items: [{ id: rice, name: 'Rice', active: true, quantity_exact: '87.5', movement_cost_value: '437.50' }],
  });
  expect((await owner.get('/reports/inventory')).totals).toMatchObject({ units: '87.5', cost_value: '437.50' });
  expect(await read('2026-03-09')).toMatchObject({ items: [], ledger_cost_value: '0.00' });

  // What is sold the day after leaves the day before as it was.
  server.pass({ days: 1 });
  const again = await server.signIn(owner);
  await again.post('/sales', { items: [{ product_id: rice, qty: '1', unit_price: '9' }] });
  // `read` and `sell` call through `owner`, so it takes over the functions of the new session.
  owner.get = again.get;
  owner.post = again.post;
  expect(await read('2026-03-10')).toEqual(monday);

  for (let at = 100; at < 220; at++) {
    await owner.post('/products', { name: `Item ${at}`, opening_qty: '1', purchase_price: '2' });
  }
  const first = await read('2026-03-11');
  // 86.5 of rice at 5 is 432.50, and 120 items at 2 add 240.00.
  expect(first).toMatchObject({ ledger_cost_value: '672.50', reconciliation_status: 'agrees' });
  // The second page must name the revision of the first. The sale further down changes the book,
  // and the same request is then refused instead of joining pages of two different states.
  const next = { cursor: String(first.next_cursor), expected_revision: first.snapshot_revision };
  const second = await read('2026-03-11', next);
  expect(second).toMatchObject({ snapshot_revision: first.snapshot_revision, next_cursor: null });
  expect(new Set([...first.items, ...second.items].map(({ id }) => id)).size).toBe(121);
  await sell('1');
  await expect(read('2026-03-11', next)).rejects.toThrow('Something was entered meanwhile. Load this day again.');
});
