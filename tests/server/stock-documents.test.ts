import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { purchaseConfirmation, readGoodsReceivedNote } from '../../public/services/purchase-values.ts';
import { type Answer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { balances, expectAgreement, proved } from './proved.ts';

const day = '2026-03-10';

test('an order is received in parts, each with its own bill', async ({ server }) => {
  const owner = await server.signUp();
  const { rice } = await openShop(owner);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const line = { line_type: 'product', product_id: rice, service_id: '', name: 'Rice', qty: '5', unit_price: '90' };
  const order = await proved(owner, '/purchase-orders', {
    id: randomUUID(),
    currency: 'PKR',
    supplier_id,
    order_date: day,
    tax_code: 'STD',
    price_mode: 'exclusive',
    notes: '',
    items: [{ ...line, tax_percent: '10' }],
  });
  expect(order).toMatchObject({ order_no: 'PO-000001', status: 'pending', committed_amount_exact: '450.00' });
  const receive = (qty_receiving: string) => ({
    id: randomUUID(),
    purchase_date: day,
    currency: 'PKR',
    notes: '',
    items: [{ product_id: rice, service_id: null, order_line_id: order.items[0].id, qty_receiving }],
  });
  const path = `/purchase-orders/${order.id}/receive`;
  const first = receive('2');
  const bill = await proved(owner, path, first);
  expect(purchaseConfirmation(bill, first.id, 'PKR', day)).toBe('BILL-000001');
  expect(bill).toMatchObject({ total: '198.00', totalMinor: '19800' });
  await expect(owner.post(path, receive('3.5'))).rejects.toMatchObject({ code: 'RECEIPT_EXCEEDS_ORDER' });
  expect((await owner.get('/purchase-orders?q=ravi&status=partial')).rows).toMatchObject([{ total_received: '2' }]);

  const [note] = (await owner.get('/delivery-notes?q=')).rows;
  expect(readGoodsReceivedNote(await owner.get(`/delivery-notes/${note.id}`))).toMatchObject({
    purchase_id: first.id,
    lines: [{ quantity: '2', cost: '90.00' }],
  });
  await owner.post(`/purchases/${first.id}/reverse`, {});
  expect(await owner.get(`/purchase-orders/${order.id}`)).toMatchObject({ status: 'pending' });
  expect(await owner.post(`/purchase-orders/${order.id}/cancel`, { reason: 'Too expensive' })).toMatchObject({
    id: order.id,
    status: 'cancelled',
  });
});

test('goods that come after a tax change are taxed as on that day, also those ordered without a rate', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { rice } = await openShop(owner);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01' });
  const line = { product_id: rice, qty: '10', unit_price: '100' };
  const order = await owner.post('/purchase-orders', {
    supplier_id,
    order_date: '2026-03-01',
    items: [{ ...line, tax_percent: '18' }, line],
  });
  const receive = (purchase_date: string) =>
    owner.post(`/purchase-orders/${order.id}/receive`, {
      purchase_date,
      items: order.items.map(({ id }: Answer) => ({
        order_line_id: id,
        qty_receiving: purchase_date > day ? '2' : '4',
      })),
    });
  expect(await receive('2026-03-09')).toMatchObject({ total: '944.00' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', valid_from: day });
  expect(await receive(day)).toMatchObject({ total: '936.00' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', mode: 'inclusive', valid_from: '2026-03-11' });
  expect(await receive('2026-03-11')).toMatchObject({ total: '468.00' });
});

test('a return gives back what was paid, part by part, to the last minor unit', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, buyer, till } = await openShop(owner);
  const sell = (more: object) =>
    owner.post('/sales', {
      customer_id: buyer,
      sale_date: day,
      items: [{ product_id: rice, qty: '3', unit_price: '150' }],
      discount: '50',
      tax_rate_ppm: 170_000,
      payment_method: 'other',
      amount_received: '0',
      ...more,
    });
  const sale = await sell({});
  expect(sale.total).toBe('468.00');
  const goods = (qty: string, sale_id = sale.id) => ({
    id: randomUUID(),
    sale_id,
    return_date: day,
    reason: 'Wet',
    items: [{ product_id: rice, qty }],
  });
  const parts = [];
  for (const qty of ['1', '1', '1']) parts.push(await proved(owner, '/returns', goods(qty)));
  expect(parts.map(({ total }) => total)).toEqual(['156.00', '156.00', '156.00']);
  expect(await owner.get(`/sales/${sale.id}`)).toMatchObject({ balance: '0.00' });
  expect(await balances(owner, '1100', '1200', '2100', '4000', '4100', '5000')).toEqual([
    '0',
    '2000.00',
    '0',
    '-400.00',
    '400.00',
    '0',
  ]);
  await expect(owner.post('/returns', goods('0.0001'))).rejects.toMatchObject({ code: 'RETURN_EXCEEDS_SOURCE' });
  expect((await owner.get('/returns?type=customer&q=wet')).rows).toHaveLength(3);

  // Over the counter the money goes back from where it came; a device may say so too.
  const cash = await sell({ customer_id: null, payment_method: 'bank', amount_received: '468' });
  await till.do(['return', goods('3', cash.id)]);
  expect(await balances(owner, '1010', '1200')).toEqual(['0', '2000.00']);
  expect((await till.pull()).filter(({ entity_type }) => entity_type === 'return')).toHaveLength(4);

  const pair = await sell({ items: [{ product_id: rice, qty: '2', unit_price: '150' }], discount: '0.03' });
  expect(pair.total).toBe('350.96');
  for (const qty of ['1', '1']) {
    expect(await owner.post('/returns', goods(qty, pair.id))).toMatchObject({ total: '175.48' });
  }
});

test('goods leave with a note, at their cost where no invoice took them', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, buyer, sale, till } = await openShop(owner);
  const challan = { id: randomUUID(), reason: 'Samples', dispatch_date: day, items: [{ product_id: rice, qty: '2' }] };
  const sent = await proved(owner, '/delivery-challans', challan);
  expect(sent).toMatchObject({ challan_no: 'DC-000001', cost: '200.00', status: 'posted' });
  const sold = sale('2');
  await till.do(['sale', sold], ['delivery_challan', { ...challan, id: randomUUID(), customer_id: buyer }]);
  const delivery = { id: randomUUID(), sale_id: sold.id, dispatch_date: day, items: [{ product_id: rice, qty: '1' }] };
  expect(await owner.post('/delivery-challans', delivery)).toMatchObject({ cost: '0.00', customer_id: buyer });
  expect(await balances(owner, '1200', '5000')).toEqual(['1400.00', '600.00']);
  expect(await owner.get(`/delivery-challans/${sent.id}`)).toMatchObject({ items: [{ qty_dispatched: '2' }] });

  // Whoever may not adjust stock takes nothing out of it alone.
  const cashier = await server.hire(owner, 'cashier');
  const asked = await cashier.post('/delivery-challans', { ...challan, id: randomUUID() });
  expect(asked).toMatchObject({ pending_approval: true });
  await cashier.post('/delivery-challans', { ...delivery, id: randomUUID() });
  expect(await balances(owner, '1200')).toEqual(['1400.00']);
  await owner.post(`/correction-approvals/${asked.approval_id}/approve`);
  expect(await balances(owner, '1200')).toEqual(['1200.00']);

  // What was sold once leaves once.
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ items: [{ undelivered_qty: '0' }] });
  const again = owner.post('/delivery-challans', { ...delivery, id: randomUUID() });
  await expect(again).rejects.toMatchObject({ code: 'DELIVERY_EXCEEDS_SALE' });
});

test('a count never brings back what was sold while somebody counted', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, sale, till } = await openShop(owner);
  const [{ stock_qty: expected_qty }] = await owner.get('/products?q=Rice');
  const count = (terms: object) =>
    owner.post('/stock-adjustments', {
      id: randomUUID(),
      reason: 'Stock take',
      items: [{ product_id: rice, counted_qty: '19', ...terms }],
    });
  await till.do(['sale', sale('2')]);
  await expect(count({ expected_qty })).rejects.toMatchObject({ status: 409, code: 'STOCK_MOVED' });
  const now = String(Number(expected_qty) - 2);
  expect(await count({ counted_qty: '17', expected_qty: now })).toMatchObject({ net_qty: String(17 - Number(now)) });
});

test('a new book begins with its balances and its stock', async ({ server }) => {
  const owner = await server.signUp();
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  const product = await owner.post('/products', { name: 'Oil', purchase_price: '5', selling_price: '7' });
  const stock = {
    id: randomUUID(),
    entry_date: day,
    lines: [
      {
        account_id: idOf('1200'),
        debit: '12.50',
        credit: '0',
        items: [{ product_id: product.id, qty: '2.5', unit_cost: '5' }],
      },
      { account_id: idOf('3900'), debit: '0', credit: '12.50' },
    ],
  };
  await proved(owner, '/opening-balances', stock);
  await expect(owner.post('/opening-balances', { ...stock, id: randomUUID() })).rejects.toMatchObject({
    code: 'OPENING_STOCK_EXISTS',
  });
  await proved(owner, '/opening-balances', {
    id: randomUUID(),
    entry_date: day,
    memo: 'Imported',
    lines: [
      { account_code: '1000', debit: '100' },
      { account_code: '3900', credit: '100' },
    ],
  });
  const bare = {
    lines: [
      { account_code: '1200', debit: '1' },
      { account_code: '3900', credit: '1' },
    ],
  };
  await expect(owner.post('/opening-balances', bare)).rejects.toMatchObject({ code: 'STOCK_VALUE' });
  const less = [
    { account_code: '1200', credit: '1' },
    { account_code: '1000', debit: '1' },
  ];
  await expect(owner.post('/opening-balances', { lines: less })).rejects.toMatchObject({ code: 'STOCK_VALUE' });
  expect(await balances(owner, '1000', '1200', '3900')).toEqual(['100.00', '12.50', '-112.50']);
});

test('goods that turn up are worth what the last that left had cost, and a wrong count that is put right makes no profit', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', { name: 'Rice' });
  for (const [qty, unit_cost] of [
    ['100', '10'],
    ['1', '50'],
  ]) {
    await owner.post('/purchases', { items: [{ product_id, qty, unit_cost }] });
  }
  const count = (counted_qty: string) =>
    owner.post('/stock-adjustments', { reason: 'Count', items: [{ product_id, counted_qty }] });
  await count('51');
  await count('101');
  expect(await balances(owner, '1200', '5100')).toEqual(['1050.00', '0']);
  await count('0');
  await owner.post(`/products/${product_id}/adjust`, {
    id: randomUUID(),
    delta: '2',
    note: 'Found',
    date: '2026-03-10',
  });
  expect(await balances(owner, '1200'), 'what the last that left had cost, where none is there').toEqual(['20.79']);
});

test('a closed month keeps the cost that its sales were charged wrongly; the first open one puts it right', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice' });
  const buy = (purchase_date: string, unit_cost: string) =>
    owner.post('/purchases', { purchase_date, tax_rate_ppm: 0, items: [{ product_id, qty: '10', unit_cost }] });
  const sell = (sale_date: string, qty: string) =>
    owner.post('/sales', { sale_date, items: [{ product_id, qty, unit_price: '100' }] });
  const wrong = await buy('2026-02-10', '500');
  await sell('2026-02-11', '4');
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`);
  const months: Answer[] = await owner.get('/fiscal-periods');
  const february = months.find(({ kind, start_date }) => kind === 'month' && start_date === '2026-02-01');
  await owner.post(`/fiscal-periods/${february?.id}/close`);
  const broken = await owner.post('/stock-adjustments', { reason: 'Wet', items: [{ product_id, qty_delta: '-1' }] });
  await buy('2026-03-10', '50');
  await owner.post(`/purchases/${wrong.id}/reverse`, { reason: 'Typed wrongly' });

  const earned = async (month: string) => (await owner.get(`/ledger/pl?from=2026-${month}-01&to=2026-${month}-28`)).net;
  expect([await earned('02'), await earned('03')]).toEqual(['-1600.00', '1750.00']);
  for (const day of ['2026-02-28', '2026-03-10']) {
    expect(await owner.get(`/reports/stock-history?as_of=${day}`)).toMatchObject({ reconciliation_status: 'agrees' });
  }
  expect(await balances(owner, '1200', '5000', '5100')).toEqual(['250.00', '200.00', '50.00']);
  expect(await owner.get(`/stock-adjustments/${broken.id}`)).toMatchObject({
    value: '-50.00',
    items: [{ unit_cost: '50.00' }],
  });
  await expectAgreement(owner);
});
