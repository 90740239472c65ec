/*
 * Checks sales made on a device whose first download is not complete, and compares the outcome
 * with the server's. `withGoodsAhead` receives the goods or location that the page knows and runs
 * `offlineSale` on a book that still lacks them. The tests feed that book in chosen portions
 * through `applyPage`, or at once with `pull`, then push the sales and pull again. After that the
 * book's own records must decide.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { offlineSale } from '../../packages/database/posting/sale.ts';
import type { SyncChange, SyncPullPage } from '../../packages/sync/wire.ts';
import { awaitsBusiness, withGoodsAhead } from '../../public/local/goods-ahead.ts';
import { openBusiness } from '../sync/appliers/devices.ts';
import { applyPage } from '../sync/appliers/feed.ts';

test('a device sells goods to which its first download has not come, and ends with what the server has', async () => {
  const { owner, device } = await openBusiness();
  const more = { purchase_price: '100', selling_price: '150', opening_qty: '8' };
  const { id: rice } = await owner.post('/products', { name: 'Rice', sku: 'RICE', ...more });
  const { upto } = await owner.get('/sync/goods');
  const changes: SyncChange[] = (await owner.get('/sync/pull?since=0')).changes;
  const seqOf = (type: string) => changes.findLast(({ op_type }) => op_type === type)?.server_seq ?? 0;

  const till = device('till-1');
  /** As the page has it; what it sold is gone from its list once the sale is stored. */
  const sell = (qty: string, left: number) => {
    const product = { id: rice, sku: 'RICE', name: 'Rice', selling_price_minor: 15_000, cost_price_minor: 10_000 };
    const terms = { currency: 'PKR', track_stock: true, tax_class: 'standard' };
    // Quantities are scaled by 10,000, so 8 pieces are 80,000. `onHand` below divides by the same
    // number.
    const goods = [{ product: { ...product, ...terms }, onHand: BigInt(left) * 10_000n, upto }];
    const sale = { id: randomUUID(), items: [{ productId: rice, qty, unitPriceMinor: 15_000 }] };
    return withGoodsAhead(till, goods, null, () => offlineSale(till, sale));
  };
  /** This business sells what nobody has counted; most don't. */
  const countAgain = () => till.db.run("UPDATE products SET negative_stock = 'deny'");
  const onHand = () =>
    till.db.get("SELECT SUM(qty_delta_scaled) / 10000 AS qty FROM stock_movements WHERE sync_state <> 'deleted'")?.qty;

  // The business itself has come, then the item without its stock.
  for (const [last, left] of [
    [seqOf('product:CREATE') - 1, 8],
    [seqOf('product:CREATE'), 6],
  ] as const) {
    const next = changes.filter(({ server_seq }) => server_seq > till.cursor() && server_seq <= last);
    applyPage(till, next, last);
    countAgain();
    // In the first round 2 of the 8 shown are sold, and 7 are refused because 6 remain. In the
    // second the page shows 6, 2 are sold, and 7 are refused against 4.
    sell('2', left);
    expect(() => sell('7', left - 2)).toThrow('Not enough stock');
  }
  expect(await till.push()).toMatchObject([{ status: 'applied' }, { status: 'applied' }]);
  await till.pull();
  // The opening stock of 8 less two sales of 2, each counted once although the device sold before
  // it had the stock.
  expect(onHand()).toBe(4);
  expect((await owner.get(`/products/${rice}`)).stock_qty).toBe('4');
  // A single row, known to the server: the download has merged with the product that was put there
  // ahead and added no second one.
  expect(till.db.all('SELECT server_seq > 0 AS told, sync_state FROM products')).toEqual([
    { told: 1, sync_state: 'synced' },
  ]);
  countAgain();
  // From now on the book counts for itself.
  expect(() => sell('5', 9)).toThrow('Not enough stock');
});

test('a first download comes in portions, and no sale is posted before it has the business whole', async () => {
  const { owner, device } = await openBusiness();
  const { changes }: SyncPullPage = await owner.get('/sync/pull?since=0');
  const till = device('till-1');
  for (const change of changes) {
    // Asked before each change, so the book counts as incomplete right up to the last one.
    expect(awaitsBusiness(till)).toBe(true);
    applyPage(till, [change], change.server_seq);
  }
  expect(awaitsBusiness(till)).toBe(false);
});

test('a new device sells at a location to which its first download has not come', async () => {
  const { owner, device } = await openBusiness();
  const { id: rice } = await owner.post('/products', { name: 'Rice', sku: 'RICE', selling_price: '150' });
  const till = device('till-1');
  await till.pull();
  // Created after the pull, so the device knows the product but not this location. That is why the
  // list of goods is empty below and only the branch is passed.
  const { id: branch } = await owner.post('/locations', { name: 'Branch', code: 'BR' });
  const sale = {
    id: randomUUID(),
    warehouseId: branch,
    items: [{ productId: rice, qty: '1', unitPriceMinor: 15_000 }],
  };
  withGoodsAhead(till, [], branch, () => offlineSale(till, sale));
  expect(await till.push()).toMatchObject([{ status: 'applied' }]);
  await till.pull();
  // One row with the server's name: the location put there ahead of the download leaves no
  // duplicate.
  expect(till.db.all('SELECT id, name FROM warehouses WHERE is_default = 0')).toEqual([{ id: branch, name: 'Branch' }]);
});
