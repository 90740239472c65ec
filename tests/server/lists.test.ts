/*
 * Checks what lists answer to the queries of their screens: paging, ranges of days, search by text
 * and by goods, and the state of orders. Most of it runs on the seven sales of openShop, whose
 * invoice numbers follow the order of entry, so that a short list of digits says which sales came
 * and in what order.
 */
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';

/** Seven sales on four days; the customer's name is written with Arabic letters. */
async function openShop(owner: Client) {
  const { id: customer_id } = await owner.post('/customers', { name: 'علي كريانه' });
  const { id: product_id } = await owner.post('/products', {
    name: 'Rice',
    sku: 'A-1',
    opening_qty: '100',
    purchase_price: '5',
  });
  // The sales get the numbers 1 to 7 in this order: 1 on the 5th, 2 and 3 on the 6th, 4 to 6 on
  // the 7th, 7 on the 8th. Only 2 and 3 name the customer.
  for (const day of ['05', '06', '06', '07', '07', '07', '08']) {
    const terms = day === '06' ? { customer_id } : {};
    await owner.post('/sales', {
      ...terms,
      sale_date: `2026-03-${day}`,
      items: [{ product_id, qty: '1', unit_price: '9' }],
    });
  }
  return product_id as string;
}

test('a list comes as its screens ask for it', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const pageOf = async (query: string) => {
    const { rows, ...page } = await owner.get(`/sales?${query}`);
    // The last digit is enough to know a sale as long as there are fewer than ten.
    return [rows.map((sale: { invoice_no: string }) => Number(sale.invoice_no.slice(-1))), page];
  };

  // Without a page the answer is a bare array, newest first; with one it is an object with rows
  // and total.
  const numbers = (await owner.get('/sales')).map((sale: { sale_date: string }) => sale.sale_date.slice(-2));
  expect(numbers).toEqual(['08', '07', '07', '07', '06', '06', '05']);
  expect(await owner.get('/sales?limit=2&offset=6')).toHaveLength(1);

  const page = { page: 1, pageSize: 3 };
  expect(await pageOf('page=1&pageSize=3')).toEqual([[7, 6, 5], { ...page, total: 7 }]);
  expect(await pageOf('page=3&pageSize=3')).toEqual([[1], { ...page, page: 3, total: 7 }]);
  // An offset of 4 at 2 a page is told as page 3, counted from one.
  expect((await owner.get('/delivery-notes?limit=2&offset=4')).page).toBe(3);
  // Behind the last page there are no rows, but the total still tells how many there are.
  expect(await pageOf('page=9&pageSize=3')).toEqual([[], { ...page, page: 9, total: 7 }]);
  // Both days belong to the range: sales 2 to 6 make five, of which the newest three come first.
  expect(await pageOf('page=1&pageSize=3&from=2026-03-06&to=2026-03-07')).toEqual([[6, 5, 4], { ...page, total: 5 }]);
  // Typed on an Urdu keyboard, whose letters are others.
  expect(await pageOf('page=1&pageSize=3&q=کریانه')).toEqual([[3, 2], { ...page, total: 2 }]);
  expect(await pageOf('page=1&pageSize=3&q=000004')).toEqual([[4], { ...page, total: 1 }]);
  // This is an encoded percent sign. It is searched for as a letter; as a wildcard of SQL it would
  // find all seven.
  expect(await pageOf('page=1&pageSize=3&q=%25')).toEqual([[], { ...page, total: 0 }]);
  // Who has lost the bill still has the goods.
  expect(await pageOf('page=1&pageSize=3&goods=ric')).toEqual([[7, 6, 5], { ...page, total: 7 }]);
  expect(await pageOf('page=1&pageSize=3&goods=Ríc')).toEqual([[7, 6, 5], { ...page, total: 7 }]);
  // The code matches in either case, and unnamed leaves out sales 2 and 3, so five remain.
  expect(await pageOf('page=1&pageSize=3&goods=a-1&unnamed=1')).toEqual([[7, 6, 5], { ...page, total: 5 }]);
  // A part of the name was enough above, but the first letter of the code A-1 finds nothing.
  expect(await pageOf('page=1&pageSize=3&goods=A')).toEqual([[], { ...page, total: 0 }]);
  await expect(owner.get('/sales?status=open')).rejects.toMatchObject({ status: 422 });
});

test('who types or scans a whole code finds its item first', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/products', { name: 'Basmati 77', sku: 'B-77' });
  await owner.post('/products', { name: 'Sugar', sku: '77' });
  const found = await owner.get('/products?q=77');
  // Basmati 77 was entered first and has 77 in both name and code, yet the product whose whole
  // code it is goes ahead.
  expect(found.map(({ name }: { name: string }) => name)).toEqual(['Sugar', 'Basmati 77']);
  expect(await owner.get('/products?q=Basmatí')).toMatchObject([{ name: 'Basmati 77' }]);
});

test('an entry of the journal is found by its whole id, not by a letter of it', async ({ server }) => {
  const owner = await server.signUp();
  await openShop(owner);
  const [entry] = await owner.get('/journal');
  expect(await owner.get(`/journal?q=${entry.id}`)).toEqual([entry]);
  expect(await owner.get(`/journal?q=${entry.id.slice(0, 12)}`)).toEqual([]);
});

test('an order lists how much of it has come, also once a delivery is taken back', async ({ server }) => {
  const owner = await server.signUp();
  const product_id = await openShop(owner);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  const order = await owner.post('/purchase-orders', {
    supplier_id,
    items: [{ product_id, qty: '5', unit_cost: '4' }],
  });
  const receive = (qty_receiving: string) =>
    owner.post(`/purchase-orders/${order.id}/receive`, {
      items: [{ order_line_id: order.items[0].id, qty_receiving }],
    });
  const totals = async () => {
    const counted = ['pending', 'partial', 'fulfilled', 'all'].map((status) =>
      owner.get(`/purchase-orders?status=${status}`),
    );
    return (await Promise.all(counted)).map(({ total }) => total);
  };

  // The order is for 5: nothing has come, then 2, then all 5. Taking back the delivery of 3 leaves
  // 2, so the order is partial again.
  expect(await totals()).toEqual([1, 0, 0, 1]);
  await receive('2');
  expect(await totals()).toEqual([0, 1, 0, 1]);
  const { id: purchase } = await receive('3');
  expect(await totals()).toEqual([0, 0, 1, 1]);
  await owner.post(`/purchases/${purchase}/reverse`, {});
  expect(await totals()).toEqual([0, 1, 0, 1]);
  const { rows } = await owner.get('/delivery-notes');
  // The delivery that was taken back stays in the list as void.
  expect(rows.map(({ dn_no, status }: Answer) => [dn_no, status])).toEqual([
    ['GRN-000002', 'void'],
    ['GRN-000001', 'posted'],
  ]);
});
