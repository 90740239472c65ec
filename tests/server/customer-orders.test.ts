import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { balances, expectAgreement, proved } from './proved.ts';

const TAXES = { currency: 'PKR', country_code: 'PK', registration_status: 'registered' };

async function openShop(owner: Client) {
  const { id: customer_id } = await owner.post('/customers', { name: 'Ali & Sons' });
  const add = async (name: string) =>
    (await owner.post('/products', { name, opening_qty: '20', purchase_price: '60', selling_price: '100' })).id;
  return { customer_id, rice: await add('Rice'), tea: await add('Tea') };
}

const stockOf = async (owner: Client, id: string) => (await owner.get(`/products/${id}`)).stock_qty_exact;
const quantities = (order: Answer) =>
  order.items.map((line: Answer) => [line.delivered_qty, line.invoiced_qty, line.uninvoiced_qty]);

test('an order is delivered and invoiced in parts that come to its total, and moves goods and money once', async ({
  server,
}) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice, tea } = await openShop(owner);
  // 300.00 less 10.00 taxed with 17 per cent, and 99.99; 25.00 off the whole.
  const sent = {
    id: randomUUID(),
    customer_id,
    discount: '25',
    items: [
      { product_id: rice, ordered_qty: '3', unit_price: '100', discount: '10', tax_percent: '17' },
      { product_id: tea, ordered_qty: '3', unit_price: '33.33' },
    ],
  };
  const order = await proved(owner, '/customer-pos', sent);
  expect(order).toMatchObject({ order_no: 'CPO-000001', subtotal: '439.29', total: '414.29', status: 'Confirmed' });
  await expect(owner.post('/customer-pos', { ...sent, discount: '0' })).rejects.toMatchObject({ status: 409 });
  const path = `/customer-pos/${order.id}`;
  const [first, second] = order.items.map(({ id }: Answer) => id);
  const deliver = (line_id: string, product_id: string, qty: string) => ({
    ...{ id: randomUUID(), vehicle_no: 'KHI-1234', items: [{ line_id, product_id, qty }] },
  });

  await expect(owner.post(`${path}/deliver`, deliver(first, rice, '3.5'))).rejects.toMatchObject({
    code: 'DELIVERY_EXCEEDS_ORDER',
    message: 'Of Rice no more than 3 is left to deliver.',
  });
  const challan = await proved(owner, `${path}/deliver`, deliver(first, rice, '1.5'));
  expect(challan).toMatchObject({ customer_order_id: order.id, cost: '0.00', total_qty: '1.5', item_count: 1 });
  expect((await owner.get('/delivery-challans?q=khi-1234&page=1')).rows).toMatchObject([{ so_no: order.order_no }]);
  expect(await owner.get(path)).toMatchObject({ status: 'Partially Delivered', total_remaining: '4.5' });
  expect(await stockOf(owner, rice)).toBe('20');

  const bill = (line_id: string, qty: string, more = {}) => ({
    ...{ id: randomUUID(), payment_method: 'Credit', amount_received: '0', items: [{ line_id, qty }], ...more },
  });
  await expect(owner.post(`${path}/invoice`, bill(first, '2'))).rejects.toMatchObject({
    code: 'INVOICE_EXCEEDS_DELIVERY',
  });
  const half = bill(first, '1.5', { payment_method: 'Cash', amount_received: '100' });
  const invoices = [await proved(owner, `${path}/invoice`, half)];
  expect(invoices[0]).toMatchObject({ id: half.id, payment_method: 'cash', item_count: 1, paid: '100.00' });
  expect(await stockOf(owner, rice)).toBe('18.5');
  // Its goods have left with the order.
  const anew = owner.post('/delivery-challans', { sale_id: half.id, items: [{ product_id: rice, qty: '1' }] });
  await expect(anew).rejects.toMatchObject({ code: 'DELIVERY_EXCEEDS_SALE' });
  await proved(owner, `${path}/deliver`, deliver(first, rice, '1.5'));
  await proved(owner, `${path}/deliver`, deliver(second, tea, '3'));
  expect(await owner.get(path)).toMatchObject({ status: 'Fully Delivered', total_remaining: '0' });
  invoices.push(await proved(owner, `${path}/invoice`, bill(first, '1.5')));
  const last = await proved(owner, `${path}/invoice`, bill(second, '3'));
  expect([...invoices, last].reduce((total, { total: one }) => total + Number(one), 0)).toBeCloseTo(414.29, 5);
  expect(await balances(owner, '1100')).toEqual(['314.29']);
  await expectAgreement(owner);

  // What was taken back can be invoiced anew.
  expect(quantities(await owner.get(path))).toEqual([
    ['3', '3', '0'],
    ['3', '3', '0'],
  ]);
  await owner.post(`/sales/${last.id}/reverse`, { reason: 'Wrong day' });
  const open = await owner.get(path);
  expect([quantities(open)[1], open.invoices.length]).toEqual([['3', '0', '3'], 2]);
  expect(await stockOf(owner, tea)).toBe('20');
});

test('goods that were delivered from another location are taken out of its stock', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const [main] = await owner.get('/locations');
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GD' });
  await owner.post('/stock-transfers', {
    ...{ from_warehouse_id: main.id, to_warehouse_id: godown, reason: 'Room' },
    items: [{ product_id: rice, qty: '20' }],
  });
  const line = { product_id: rice, ordered_qty: '40', unit_price: '100' };
  const order = await owner.post('/customer-pos', { customer_id, items: [line] });
  const path = `/customer-pos/${order.id}`;
  const deliver = (warehouse: string, qty: string) =>
    owner.post(`${path}/deliver`, { warehouse, items: [{ product_id: rice, qty }] });
  const invoicedFrom = async (qty: string) => {
    const items = [{ line_id: order.items[0].id, qty }];
    return (await owner.post(`${path}/invoice`, { payment_method: 'Credit', items })).warehouse_id;
  };
  await deliver('godown ', '2');
  expect(await invoicedFrom('2')).toBe(godown);
  await owner.post('/stock-adjustments', { reason: 'Count', items: [{ product_id: rice, qty_delta: '3' }] });
  await deliver(main.name, '3');
  await deliver('Godown', '19');
  expect(await invoicedFrom('3'), 'what left first').toBe(main.id);
  await expect(invoicedFrom('19')).rejects.toThrow('There is not enough of Rice in Godown.');
  expect(await invoicedFrom('18')).toBe(godown);
});

test('where prices hold their tax, an order and its invoices come to just those prices', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const line = { product_id: rice, unit_price: '100', tax_percent: '18', price_mode: 'inclusive' };
  const order = await owner.post('/customer-pos', { customer_id, items: [{ ...line, ordered_qty: '10' }] });
  expect(order).toMatchObject({ total: '1000.00', tax_amount: '0.00', items: [{ tax_amount: '152.54' }] });
  const [{ id: line_id }] = order.items;
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id: rice, qty: '10' }] });
  const bill = async (qty: string) =>
    (
      await owner.post(`/customer-pos/${order.id}/invoice`, {
        ...{ payment_method: 'Credit', items: [{ line_id, qty }] },
      })
    ).total;
  expect([await bill('3'), await bill('7')]).toEqual(['300.00', '700.00']);
  const { output } = await owner.get('/reports/tax?from=2026-03-01&to=2026-03-31');
  expect(output).toMatchObject({ tax: '152.54', taxable: '847.46' });
});

test('what comes back of an order brings what was agreed for its own line', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice, tea } = await openShop(owner);
  const order = await owner.post('/customer-pos', {
    customer_id,
    items: [
      { product_id: rice, ordered_qty: '2', unit_price: '100', discount: '20', tax_percent: '17' },
      { product_id: tea, ordered_qty: '2', unit_price: '100' },
    ],
  });
  const path = `/customer-pos/${order.id}`;
  await owner.post(`${path}/deliver`, {
    items: [rice, tea].map((product_id) => ({ product_id, qty: '2' })),
  });
  const sale = await owner.post(`${path}/invoice`, {
    ...{ payment_method: 'Credit', discount: '38' },
    items: order.items.map(({ id }: Answer) => ({ line_id: id, qty: '2' })),
  });
  // 180.00 with 17 per cent and 200.00, both less a tenth.
  expect(sale.total).toBe('369.54');
  const { output } = await owner.get('/reports/tax?from=2026-03-01&to=2026-03-31');
  expect(output.rates.map(({ taxable, tax }: Answer) => [taxable, tax])).toEqual([
    ['162.00', '27.54'],
    ['180.00', '0.00'],
  ]);
  const back = (product_id: string) =>
    owner.post('/returns', { sale_id: sale.id, reason: 'Wet', items: [{ product_id, qty: '1' }] });
  expect([(await back(tea)).total, (await back(rice)).total]).toEqual(['90.00', '94.77']);
});

test('a discount on a whole order leaves the tax report at the rate that was charged, also for what comes back', async ({
  server,
}) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice, tea } = await openShop(owner);
  const line = { ordered_qty: '2', unit_price: '100' };
  const items = [
    { ...line, product_id: rice, tax_percent: '17' },
    { ...line, product_id: tea },
  ];
  const order = await owner.post('/customer-pos', { customer_id, discount: '40', items });
  const path = `/customer-pos/${order.id}`;
  await owner.post(`${path}/deliver`, { items: [rice, tea].map((product_id) => ({ product_id, qty: '2' })) });
  const sale = await owner.post(`${path}/invoice`, {
    payment_method: 'Credit',
    items: order.items.map(({ id }: Answer) => ({ line_id: id, qty: '2' })),
  });
  expect(sale.total).toBe('394.00');
  const rates = async () => {
    const { output } = await owner.get('/reports/tax?from=2026-03-01&to=2026-03-31');
    return output.rates.map(({ rate, taxable, tax }: Answer) => [rate, taxable, tax]);
  };
  expect(await rates()).toEqual([
    ['17%', '200.00', '34.00'],
    ['0%', '180.00', '0.00'],
  ]);
  await owner.post('/returns', { sale_id: sale.id, reason: 'Wet', items: [{ product_id: rice, qty: '1' }] });
  expect(await rates()).toEqual([
    ['17%', '100.00', '17.00'],
    ['0%', '180.00', '0.00'],
  ]);
});

test('a sales order goes by the word that was last chosen, and not by one that was chosen unseen', async ({
  server,
}) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const line = { product_id: rice, unit_price: '100' };
  const order = await proved(owner, '/sales-orders', {
    id: randomUUID(),
    customer_id,
    items: [
      { ...line, qty: '2' },
      { ...line, qty: '3' },
    ],
  });
  const path = `/sales-orders/${order.id}`;
  const confirmed = await owner.send('PUT', `${path}/status`, {
    status: 'Confirmed',
    expected_revision: order.revision,
  });
  expect(confirmed.status).toBe(200);
  const late = await owner.send('PUT', `${path}/status`, { status: 'Cancelled', expected_revision: order.revision });
  expect([late.status, (await late.json()).code]).toEqual([409, 'RECORD_CHANGED']);
  // The form names products; they fill the lines in turn.
  await proved(owner, `${path}/deliver`, { id: randomUUID(), items: [{ product_id: rice, qty: '4' }] });
  expect(await owner.get(path)).toMatchObject({
    status: 'Confirmed',
    items: [{ qty_delivered: '2' }, { qty_delivered: '2' }],
  });
  await proved(owner, `${path}/deliver`, { id: randomUUID(), items: [{ product_id: rice, qty: '1' }] });
  expect((await owner.get('/sales-orders?status=Delivered')).rows).toMatchObject([{ so_no: 'SO-000001' }]);
});

test('an order may be in another currency, but its invoice stands in the book', async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const items = [{ product_id: rice, ordered_qty: '2', unit_price: '1.25' }];
  const order = await owner.post('/customer-pos', { customer_id, currency: 'USD', items });
  expect(order).toMatchObject({ currency: 'USD', total: '2.50' });
  const [{ id: line_id }] = order.items;
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ line_id, product_id: rice, qty: '2' }] });
  const bill = { payment_method: 'Credit', items: [{ line_id, qty: '2' }] };
  await expect(owner.post(`/customer-pos/${order.id}/invoice`, bill)).rejects.toMatchObject({
    code: 'CURRENCY_MISMATCH',
  });
  const viewer = await server.hire(owner, 'viewer');
  await expect(viewer.post('/customer-pos', { customer_id, items })).rejects.toMatchObject({ status: 403 });
});

test("an order gets no number that a customer's own order has already", async ({ server }) => {
  const owner = await server.signUp(TAXES);
  const { customer_id, rice } = await openShop(owner);
  const items = [{ product_id: rice, ordered_qty: '1', unit_price: '100' }];
  const add = async (po_no = '') => (await owner.post('/customer-pos', { customer_id, items, po_no })).order_no;
  expect([await add('CPO-000001'), await add(), await add()]).toEqual(['CPO-000001', 'CPO-000002', 'CPO-000003']);
});
