/*
 * Checks how the list of goods is filtered and sorted: rows are read first, and the choice is then
 * applied to what was read.
 */
import { beforeAll, expect, test } from 'vitest';
import { chosenGoods, type GoodsChoice, readGoods } from '../../../public/modules/inventory/goods.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

beforeAll(() => void installPageMoney('PKR'));

const row = (id: string, selling_price: string, stock_qty: string, more = {}) => ({
  id,
  name: id,
  selling_price,
  stock_qty,
  min_stock: '2.5',
  created_at: `2026-03-0${id.length}`,
  active: true,
  ...more,
});

/**
 * Tea has exactly its minimum of 2.5 and counts as low, while the negative stock of ghee counts as
 * out.
 */
const goods = [
  row('Tea', '10.00', '2.5', { category_id: 7, brand: 'Tapal' }),
  row('ghee', '9.50', '-3'),
  row('Sugar', '100', '0', { sku: 'S-1' }),
  row('Atta', '1', '12', { stock_qty_exact: '3.0000', active: 0 }),
];

// Names are sorted without regard to capitals, and prices as numbers: as text, '9.50' would come
// after '100'. By date the newest comes first.
test.each<[GoodsChoice, string[]]>([
  [{}, ['ghee', 'Sugar', 'Tea']],
  [{ status: 'archived' }, ['Atta']],
  [{ status: 'all', sort: 'stock_qty' }, ['ghee', 'Sugar', 'Tea', 'Atta']],
  [{ sort: 'selling_price' }, ['ghee', 'Tea', 'Sugar']],
  [{ sort: 'created_at' }, ['Sugar', 'ghee', 'Tea']],
  [{ stock: 'low' }, ['Tea']],
  [{ stock: 'out' }, ['ghee', 'Sugar']],
  [{ category: '7' }, ['Tea']],
  [{ q: 'tapal' }, ['Tea']],
  [{ q: 's-1' }, ['Sugar']],
])('of all goods, %j finds %j', (choice, found) => {
  expect(chosenGoods(readGoods(goods), choice, 'PKR').map(({ name }) => name)).toEqual(found);
});

test('a stock that can’t be exact shows no list at all', () => {
  // The stock is a number here instead of a text, and this one row stops the whole reading.
  expect(() => readGoods([...goods, { ...row('Salt', '1', '1'), stock_qty: 1.5 }])).toThrow(
    'Exact stock movement quantity is unavailable',
  );
});
