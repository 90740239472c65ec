import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { encodeHlc } from '../../packages/shared/hlc.ts';
import { ofItemTexts } from '../../packages/shared/item-fields.ts';
import { readSellableItem } from '../../public/shared/stock-lines.ts';
import { openFullShop } from './full-shop.ts';
import { type Answer, test } from './harness.ts';
import { device, openShop } from './ledger/device.ts';
import { balances, expectAgreement } from './proved.ts';

const tea = {
  name: 'Green tea',
  purchase_price: '40.00',
  selling_price: '55.5',
  min_stock: '5',
  tax_class: 'standard',
};

test('an item is made with its stock, edited by version, archived and brought back', async ({ server }) => {
  const owner = await server.signUp();
  const made = await owner.post('/products', { ...tea, sku: 'TEA', opening_qty: '12.5', opening_date: '2026-03-01' });
  expect(made).toMatchObject({
    sku: 'TEA',
    selling_price_exact: '55.50',
    min_stock_exact: '5',
    stock_qty_exact: '12.5',
    sellable_qty: '12.5',
    status: 'active',
    costing_method: 'FIFO',
    unit: 'pcs',
    created_at: '2026-03-10T07:00:00.000Z',
  });
  const { rows } = await owner.get('/ledger/trial-balance');
  expect(rows.map((row: Answer) => [row.code, row.d, row.c])).toEqual([
    ['1200', '500.00', '0.00'],
    ['3900', '0.00', '500.00'],
  ]);
  expect(await owner.get(`/products/${made.id}/history`)).toMatchObject([
    { date: '2026-03-01', type: 'opening_stock', qty_exact: '12.5' },
  ]);

  const path = `/products/${made.id}`;
  const changed = await owner.put(path, { ...tea, name: 'Kahwa', expected_version: made.version });
  expect(changed).toMatchObject({ name: 'Kahwa', sku: 'TEA', version: 2 });
  await expect(owner.put(path, { ...tea, expected_version: made.version })).rejects.toMatchObject({
    status: 409,
    code: 'RECORD_CHANGED',
  });
  expect(await owner.patch(`${path}/status`, { active: false })).toMatchObject({ status: 'archived' });
  const names = async (query: string) => (await owner.get(`/products${query}`)).map(({ name }: Answer) => name);
  expect(await names('')).toEqual([]);
  expect(await names('?all=1&q=tea')).toEqual(['Kahwa']);
  expect(await names('?status=archived')).toEqual(['Kahwa']);
  await owner.patch(`${path}/status`, { active: true });

  const { logs } = await owner.get(`/audit-logs/product/${made.id}`);
  expect(logs.map(({ action }: Answer) => action)).toEqual(['create', 'update', 'update', 'update']);
  expect(logs[1]).toMatchObject({ before_state: { name: 'Green tea' }, after_state: { name: 'Kahwa' } });
  // Who looks for a change in the whole trail knows the item by its name.
  expect((await owner.get('/audit-logs?q=kahwa&action=update')).pagination.total).toBe(3);

  const copy = await owner.post(`${path}/duplicate`);
  expect(copy).toMatchObject({ name: 'Kahwa (copy)', sku: 'ITEM-000001', stock_qty: '0', min_stock: '5' });
  await expect(owner.delete(path)).rejects.toMatchObject({ status: 409, code: 'PRODUCT_IN_USE' });
  await owner.delete(`/products/${copy.id}`);
  await expect(owner.get(`/products/${copy.id}`)).rejects.toMatchObject({ status: 404 });
  expect(await owner.post('/products', { ...tea, sku: 'ITEM-000001' })).toMatchObject({ sku: 'ITEM-000001' });
});

test('an item that can not be right is refused whole', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/products', { ...tea, sku: 'TEA' });
  const cases: [code: string, change: object][] = [
    ['SKU_TAKEN', { sku: 'TEA' }],
    ['COST_REQUIRED', { opening_qty: '3', purchase_price: '0' }],
    ['INVALID_AMOUNT', { selling_price: '1.005' }],
    ['INVALID_AMOUNT', { purchase_price: '-1' }],
    ['CATEGORY_NOT_FOUND', { category_id: '0198c0de-0000-7000-8000-000000000000' }],
    ['INVALID_FIELD', { name: ' ' }],
  ];
  for (const [code, change] of cases) {
    await expect(owner.post('/products', { ...tea, ...change }), code).rejects.toMatchObject({ code });
  }
  expect(await owner.get('/products')).toHaveLength(1);
  expect((await owner.get('/ledger/trial-balance')).rows).toEqual([]);
});

test('the stock of one item is put right once, and its history names the documents', async ({ server }) => {
  const owner = await server.signUp();
  const { id } = await owner.post('/products', { ...tea, opening_qty: '10', opening_date: '2026-03-01' });
  const broken = { id: randomUUID(), delta: '-2.5', note: 'Broken', date: '2026-03-09' };
  const first = await owner.post(`/products/${id}/adjust`, broken);
  expect(first).toEqual({ id: broken.id, adjustmentNo: 'ADJ-000001', replayed: false });
  expect(await owner.post(`/products/${id}/adjust`, broken)).toEqual({ ...first, replayed: true });
  await expect(owner.post(`/products/${id}/adjust`, { ...broken, delta: '-3' })).rejects.toMatchObject({ status: 409 });
  const cashier = await server.hire(owner, 'cashier');
  const another = { ...broken, id: randomUUID() };
  await expect(cashier.post(`/products/${id}/adjust`, another)).rejects.toMatchObject({ status: 403 });

  expect(await owner.get(`/products/${id}/history`)).toMatchObject([
    { type: 'adjustment', qty_exact: '-2.5', source_no: 'ADJ-000001' },
    { type: 'opening_stock', qty_exact: '10', source_no: null },
  ]);
  const { rows } = await owner.get('/ledger/trial-balance');
  expect(rows.map((row: Answer) => [row.code, row.net_debit])).toContainEqual(['5100', '100.00']);
});

test('what was sold before it was counted has its first count as opening stock, and nobody earns by it', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  const id = randomUUID();
  const items = [{ id: randomUUID(), product_id: id, qty: '1', unit_price_minor: 5550 }];
  await till.do(
    ['product', { id, name: tea.name, sku: 'TEA', selling_price_minor: 5550, negative_stock: 'allow' }],
    ['sale', sale('1', { items })],
  );
  expect(await owner.get(`/products/${id}`)).toMatchObject({ stock_qty: '-1', is_uncounted: true });
  const counted = await owner.put(`/products/${id}`, { ...tea, on_hand: '24' });
  expect(counted).toMatchObject({ stock_qty: '24' });
  expect(await owner.get(`/products/${id}`)).toMatchObject({ is_uncounted: false });
  const { rows } = await owner.get('/ledger/trial-balance');
  expect(rows.map((row: Answer) => [row.code, row.net_credit])).toContainEqual(['3900', '3000.00']);
  await expect(owner.put(`/products/${id}`, { ...tea, on_hand: '30' })).rejects.toMatchObject({ status: 409 });
});

test.for(['FIFO', 'LIFO', 'WAC'])(
  'opening stock that was typed wrongly is put right on its own day, and nobody earns or loses by it (%s)',
  async (costing_method, { server }) => {
    const owner = await server.signUp({ registration_status: 'not_registered' });
    await owner.put('/settings/costing-method', { costing_method });
    const typed = { ...tea, purchase_price: '500', opening_qty: '100', opening_date: '2026-03-01' };
    const { id } = await owner.post('/products', typed);
    const items = [{ product_id: id, qty: '2', unit_price: '90' }];
    await owner.post('/sales', { tax_rate_ppm: 0, payment_method: 'cash', items });
    const correct = (body: object) => owner.put(`/products/${id}`, { name: tea.name, ...body });
    const books = () => balances(owner, '1200', '3900', '5000', '5100');

    await correct({ opening_cost: '50' });
    expect(await books()).toEqual(['4900.00', '-5000.00', '100.00', '0']);
    await correct({ opening_qty: '10' });
    expect(await books()).toEqual(['400.00', '-500.00', '100.00', '0']);
    await correct({ opening_qty: '12', opening_cost: '40' });
    expect(await books()).toEqual(['400.00', '-480.00', '80.00', '0']);
    expect(await owner.get(`/products/${id}`)).toMatchObject({
      stock_qty: '10',
      opening: { qty: '12', unit_cost: '40.00', date: '2026-03-01' },
    });
    // On the page for adjustments, where somebody looks for it first. The latest is taken back again.
    const more = { reason: 'Typed wrongly', items: [{ product_id: id, qty_delta: '-5' }] };
    const adjusted = await owner.post('/stock-adjustments', { ...more, is_opening: true });
    expect([adjusted.date, ...(await books())]).toEqual(['2026-03-01', '200.00', '-280.00', '80.00', '0']);
    await owner.post(`/stock-adjustments/${adjusted.id}/reverse`, {});
    expect(await owner.get(`/products/${id}`)).toMatchObject({ opening: { qty: '12' } });
    expect(await owner.get('/reports/stock-history?as_of=2026-03-01')).toMatchObject({
      movement_cost_value: '480.00',
      difference: '0.00',
    });
    await expectAgreement(owner);
  },
);

test('a large stock is looked through page by page, by what lies in one place too', async ({ server }) => {
  const owner = await server.signUp();
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'GD' });
  const { id: drinks } = await owner.post('/categories', { name: 'Drinks' });
  const add = async (name: string, opening_qty: string, selling_price: string, more = {}) =>
    (await owner.post('/products', { ...tea, name, opening_qty, selling_price, ...more })).id;
  const milk = await add('milk', '20', '9.50', { category_id: drinks });
  await add('Juice', '5', '10', { category_id: drinks });
  await add('Soap', '0', '100');
  const [main] = await owner.get('/locations');
  const items = [{ product_id: milk, qty: '4' }];
  await owner.post('/stock-transfers', { from_warehouse_id: main.id, to_warehouse_id: godown, reason: 'Shelf', items });

  const found = async (query: string) => {
    const { rows, total } = await owner.get(`/products?page=1&pageSize=2&${query}`);
    return [total, ...rows.map(({ name }: Answer) => name)];
  };
  const cases: [query: string, ...found: unknown[]][] = [
    ['sort=name', 3, 'Juice', 'milk'],
    ['sort=selling_price', 3, 'milk', 'Juice'],
    ['sort=stock_qty', 3, 'Soap', 'Juice'],
    [`sort=stock_qty&location=${godown}`, 3, 'Juice', 'Soap'],
    [`category=${drinks}`, 2, 'Juice', 'milk'],
    ['stock=low', 1, 'Juice'],
    ['stock=out', 1, 'Soap'],
    [`stock=low&location=${godown}`, 1, 'milk'],
  ];
  for (const [query, ...expected] of cases) expect([query, ...(await found(query))]).toEqual([query, ...expected]);
  const { rows } = await owner.get(`/products?page=1&pageSize=2&stock=low&location=${godown}`);
  expect(rows).toMatchObject([{ stock_qty: '20', sellable_qty: '4' }]);
});

test('the minimum stock is edited on a device and on the server, and both have the later one', async ({ server }) => {
  const owner = await server.signUp();
  const { till, rice } = await openShop(owner);
  const level = (reorder_level: number) => ({ id: rice, reorder_level, field_hlc: { reorder_level: till.stamp() } });
  const [first, late] = [7, 8].map((reorder_level) => till.operation('product', level(reorder_level), 'UPDATE'));
  expect((await till.push([first ?? {}])).results).toMatchObject([{ status: 'applied' }]);
  expect(await owner.get(`/products/${rice}`)).toMatchObject({ min_stock: '7' });

  const before = (await till.pull()).at(-1).server_seq;
  server.pass({ minutes: 1 });
  await owner.put(`/products/${rice}`, { name: 'Rice', selling_price: '150', min_stock: '4' });
  expect((await till.push([late ?? {}])).results).toMatchObject([{ status: 'duplicate' }]);
  // Once for the edit, and once for the device that still shows its own.
  const held = { op_type: 'product:UPDATE', payload: { id: rice, reorder_level: '4', version: 3 } };
  expect(await till.pull(before)).toMatchObject([held, held]);
});

test('an item that was removed comes back with its code when its list is imported again on a device', async ({
  server,
}) => {
  const owner = await server.signUp();
  const till = device(owner);
  const mint = { id: randomUUID(), sku: 'SKU-1002', name: 'Mint', selling_price_minor: 500 };
  await till.do(['product', mint]);
  await owner.delete(`/products/${mint.id}`);
  server.pass({ minutes: 1 });
  const selling_price_minor = encodeHlc({ physical: server.now().getTime(), logical: 0, node: till.id });
  const again = till.operation('product', { ...mint, selling_price_minor: 600, field_hlc: { selling_price_minor } });
  expect((await till.push([again])).results).toMatchObject([{ status: 'applied' }]);
  expect(await owner.get('/products')).toMatchObject([{ id: mint.id, sku: 'SKU-1002', selling_price: '6.00' }]);
});

test('categories hold items together and go only when they are empty', async ({ server }) => {
  const owner = await server.signUp();
  const drinks = await owner.post('/categories', { name: 'Drinks' });
  await owner.post('/products', { ...tea, category_id: drinks.id });
  expect(await owner.get('/categories')).toEqual([{ id: drinks.id, name: 'Drinks', product_count: 1 }]);
  await expect(owner.post('/categories', { name: 'drinks' })).rejects.toMatchObject({ code: 'CATEGORY_EXISTS' });
  await expect(owner.delete(`/categories/${drinks.id}`)).rejects.toMatchObject({ status: 409 });
  expect(await owner.put(`/categories/${drinks.id}`, { name: 'Tea' })).toMatchObject({ name: 'Tea' });
  expect(await owner.get('/reports/lowstock')).toMatchObject([
    { category_name: 'Tea', stock_qty: '0', min_stock: '5' },
  ]);
  // Without a minimum, goods are missed only once they ran out.
  const { id: product_id } = await owner.post('/products', { name: 'Salt' });
  for (const [qty_delta, low] of [
    ['2', ['Green tea']],
    ['-2', ['Green tea', 'Salt']],
  ] as const) {
    await owner.post('/stock-adjustments', { reason: 'Found', items: [{ product_id, qty_delta }] });
    expect((await owner.get('/reports/lowstock')).map(({ name }: Answer) => name)).toEqual(low);
  }
  // Those that never came aren't missed, but those that lay there from the beginning are.
  const sugar = await owner.post('/products', { name: 'Sugar' });
  const items = [{ product_id: sugar.id, qty: '2', unit_cost: '1' }];
  const { id: wrong } = await owner.post('/purchases', { items });
  await owner.post(`/purchases/${wrong}/reverse`, {});
  const oil = await owner.post('/products', { name: 'Oil', purchase_price: '1', opening_qty: '2' });
  await owner.post('/sales', { items: [{ product_id: oil.id, qty: '2', unit_price: '2' }] });
  const missed = (await owner.get('/reports/lowstock')).map(({ name }: Answer) => name);
  expect(missed.sort()).toEqual(['Green tea', 'Oil', 'Salt']);

  const empty = await owner.post('/categories', { name: 'Sweets' });
  await owner.delete(`/categories/${empty.id}`);
  expect(await owner.get('/categories')).toHaveLength(1);
  expect((await device(owner).pull()).map(({ op_type }) => op_type).filter((type) => type.startsWith('cat'))).toEqual([
    'category:CREATE',
    'category:UPDATE',
    'category:CREATE',
    'category:DELETE',
  ]);
});

test('stock is told by place, with what it had cost', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, rice } = await openShop(owner);
  await till.do(['sale', sale('5')]);
  const godown = await owner.post('/locations', { name: 'Godown', code: 'GDN' });
  await expect(owner.post('/locations', { name: 'Other', code: 'GDN' })).rejects.toMatchObject({ status: 409 });
  expect(await owner.get('/locations')).toMatchObject([
    { code: 'MAIN', is_default: true, units: '15', value: '1500.00', value_minor: 150_000 },
    { id: godown.id, is_default: false, units: '0', value: '0.00' },
  ]);
  expect(await owner.get('/warehouses')).toHaveLength(2);
  expect(await owner.get('/stock/by-location')).toMatchObject([{ name: 'Rice', location: 'Main store', qty: '15' }]);
  expect(await owner.get(`/products?location=${godown.id}`)).toMatchObject([
    { id: rice, stock_qty: '15', sellable_qty_exact: '0' },
  ]);
  const stockOf = async (more: string) => owner.get(`/products?fields=stock${more}`);
  expect(await stockOf('')).toEqual([{ id: rice, sku: expect.any(String), sellable_qty_exact: '15' }]);
  expect(await stockOf(`&location=${godown.id}`)).toMatchObject([{ id: rice, sellable_qty_exact: '0' }]);
  const lines: string[] = await owner.get('/products?fields=stock-lines');
  expect(lines.map(readSellableItem)).toEqual(await stockOf(''));
});

test('the costing method is chosen before the first stock comes in', async ({ server }) => {
  const owner = await server.signUp();
  const { id } = await owner.post('/products', tea);
  expect(await owner.put('/settings/costing-method', { costing_method: 'WAC' })).toEqual({
    costing_method: 'WAC',
    can_change: true,
    methods: ['FIFO', 'WAC', 'LIFO'],
  });
  expect(await owner.get(`/products/${id}`)).toMatchObject({ costing_method: 'WAC' });
  expect(await owner.post('/products', { ...tea, opening_qty: '1' })).toMatchObject({ costing_method: 'WAC' });
  await expect(owner.put('/settings/costing-method', { costing_method: 'LIFO' })).rejects.toMatchObject({
    status: 409,
    code: 'COSTING_METHOD_FIXED',
  });
});

test.for(['employee', 'cashier'])(
  '%s: told neither what goods cost nor what the stock is worth',
  async (role, { server }) => {
    const owner = await server.signUp();
    await openFullShop(owner);
    const employee = await server.hire(owner, role);
    const [{ id }] = await owner.get('/products');
    for (const path of ['/products', `/products/${id}`, '/locations', '/warehouses', '/stock/by-location']) {
      expect(JSON.stringify(await owner.get(path)), path).toMatch(/"(purchase_price|value)"/);
      expect(JSON.stringify(await employee.get(path)), path).not.toMatch(/purchase_price|"value/);
    }
  },
);

test('goods are found by what is said of them now, whatever has changed it', async ({ server }) => {
  const owner = await server.signUp();
  const till = device(owner);
  const { id } = await owner.post('/products', { ...tea, sku: 'TEA' });
  const blank = { sku: '', barcode: '', category_name: '', unit: 'pcs', min_stock: '0' };
  const ghee = {
    ...blank,
    name: 'Ghee',
    brand: 'Dalda',
    purchase_price: '500',
    selling_price: '550',
    opening_qty: '1',
  };
  await owner.post('/products/bulk-import', { products: [{ ...ghee, opening_date: '2026-03-01T00:00:00Z' }] });
  const found = async (q: string) => [
    (await owner.get(`/products?all=1&q=${encodeURIComponent(q)}`)).length,
    (await owner.get(`/search?q=${encodeURIComponent(q)}`)).results.length,
  ];
  expect([await found('green tea TEA'), await found('چائے')]).toEqual([
    [1, 1],
    [0, 0],
  ]);
  await owner.put(`/products/${id}`, { name: 'چائے', barcode: '8964000000070' });
  expect([await found('green'), await found('چائے'), await found('400000007')]).toEqual([
    [0, 0],
    [1, 1],
    [1, 1],
  ]);
  server.pass({ minutes: 1 });
  const stamp = encodeHlc({ physical: server.now().getTime(), logical: 0, node: till.id });
  await till.do(['product', { id, name: 'Kehwa', field_hlc: { name: stamp } }]);
  expect([await found('چائے'), await found('kehwa'), await found('dalda')]).toEqual([
    [0, 0],
    [1, 1],
    [1, 0],
  ]);
  const backup = await owner.get('/backup');
  await owner.patch(`/products/${id}/status`, { active: false });
  expect(await found('kehwa')).toEqual([1, 0]);
  await owner.delete(`/products/${id}`);
  expect(await found('kehwa')).toEqual([0, 0]);
  await owner.post('/auth/step-up', { password: owner.password });
  await owner.post('/backup/restore', { backup, confirm: true, reopen_closed_periods: false, reason: '' });
  expect([await found('kehwa'), await found('dalda')]).toEqual([
    [1, 1],
    [1, 0],
  ]);
});

test('each text of an item comes from a device, and goes to the others and into the lists', async ({ server }) => {
  const owner = await server.signUp();
  const [till, id] = [device(owner), randomUUID()];
  const texts = ofItemTexts((field) => `${field} of rice`);
  await till.do(['product', { id, sku: 'RICE', name: 'Rice', selling_price_minor: 100, ...texts }]);
  expect(await owner.get('/products')).toMatchObject([{ id, ...texts }]);
  const told = (await till.pull()).find(({ entity_id }) => entity_id === id);
  expect(told.payload).toMatchObject(texts);
  const changed = ofItemTexts((field) => `new ${field}`);
  expect(await owner.put(`/products/${id}`, { name: 'Rice', ...changed })).toMatchObject(changed);
});
