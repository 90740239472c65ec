import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { encodeHlc } from '../../packages/shared/hlc.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { type Answer, type Client, test } from './harness.ts';
import { device } from './ledger/device.ts';
import { balances, expectAgreement } from './proved.ts';

/** What a till sends of a thing that nobody had entered, and its sale for cash. */
function soldAtOnce(
  till: ReturnType<typeof device>,
  name: string,
  terms: { qty?: string; day?: string; sku?: string },
) {
  const { qty = '2', day = '2026-03-10', sku = 'ITM-001' } = terms;
  const [id, price] = [uuidv7(), 5000];
  const edited = ['name', 'barcode', 'selling_price_minor', 'cost_price_minor', 'reorder_level'];
  const field_hlc = Object.fromEntries(edited.map((field) => [field, till.stamp()]));
  const item = { sku, name, selling_price_minor: price, cost_price_minor: 0, negative_stock: 'allow', field_hlc };
  const sale = {
    id: uuidv7(),
    customer_id: null,
    sale_date: day,
    currency: 'PKR',
    discount_minor: 0,
    tax_minor: 0,
    items: [{ id: uuidv7(), product_id: id, qty, unit_price_minor: price }],
  };
  return { id, sale: sale.id, done: till.do(['product', { id, ...item }], ['sale', sale]) };
}

/** A sale that a till had made at a moment, and that the server hears of only now. */
function sellLate(
  till: ReturnType<typeof device>,
  id: string,
  { qty, at, day = '2026-03-10' }: { qty: string; at: string; day?: string },
) {
  const items = [{ id: uuidv7(), product_id: id, qty, unit_price_minor: 5000 }];
  const terms = { customer_id: null, currency: 'PKR', discount_minor: 0, tax_minor: 0, items };
  return till.push([{ ...till.operation('sale', { id: uuidv7(), sale_date: day, ...terms }), hlc: at }]);
}

const buy = (owner: Client, product_id: string, qty: string, unit_cost: string) =>
  owner.post('/purchases', { paid: '0', items: [{ product_id, qty, unit_cost }] });

test('one thing that two tills entered without a connection stays one, at the terms of the first', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id } = await owner.post('/products', { name: 'Chai', selling_price: '45', purchase_price: '30' });
  for (const [name, sku] of [
    ['chai ', 'ITM-001'],
    ['CHAI', 'ITM-007'],
  ] as const) {
    await soldAtOnce(device(owner), name, { sku }).done;
  }
  const [chai, ...others] = await owner.get('/products');
  expect(others).toEqual([]);
  expect(chai).toMatchObject({ id, name: 'Chai', selling_price: '45.00', purchase_price: '30.00', stock_qty: '-4' });
});

test('what was sold before it came gets its cost once it is bought, on the day of its sale', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const early = soldAtOnce(till, 'Chai', { day: '2026-02-10' });
  await early.done;
  const earned = () =>
    Promise.all(
      ['from=2026-02-01&to=2026-02-28', 'from=2026-03-01&to=2026-03-31'].map(
        async (month) => (await owner.get(`/ledger/pl?${month}`)).net,
      ),
    );
  const books = () => balances(owner, '1200', '5000');

  await buy(owner, early.id, '1', '30');
  expect(await books()).toEqual(['-30.00', '60.00']);
  await buy(owner, early.id, '9', '40');
  expect(await books()).toEqual(['320.00', '70.00']);
  await expectAgreement(owner);
  expect(await earned()).toEqual(['30.00', '0.00']);

  // The sale is taken back with all that it cost.
  await owner.post(`/sales/${early.sale}/reverse`, { id: randomUUID(), reason: 'Mistake', with_payments: true });
  expect(await books()).toEqual(['390.00', '0']);
  await expectAgreement(owner);

  // A closed month stays as it was.
  const late = soldAtOnce(till, 'Samosa', { day: '2026-02-11', sku: 'ITM-002' });
  await late.done;
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`);
  const month = (await owner.get('/fiscal-periods')).find(
    ({ kind, start_date }: Answer) => kind === 'month' && start_date === '2026-02-01',
  );
  await owner.post(`/fiscal-periods/${month.id}/close`);
  await buy(owner, late.id, '5', '10');
  expect(await earned()).toEqual(['100.00', '-20.00']);
  for (const day of ['2026-02-28', '2026-03-10']) {
    expect(await owner.get(`/reports/stock-history?as_of=${day}`)).toMatchObject({ reconciliation_status: 'agrees' });
  }
  await expectAgreement(owner);
});

test('a cost that is typed only after the sale reaches it by every door, and until then each profit says that it lacks one', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const doors = [
    (id: string) => owner.put(`/products/${id}`, { name: 'Chai', purchase_price: '30' }),
    (id: string) => till.do(['product', { id, cost_price_minor: 3000, field_hlc: { cost_price_minor: till.stamp() } }]),
    (_id: string, sku: string) =>
      owner.post('/products/bulk-import', { products: [{ name: `Chai ${sku}`, sku, purchase_price: '30' }] }),
  ];
  const day = 'from=2026-03-10&to=2026-03-10';
  const uncosted = async () => [
    ...(await Promise.all(
      ['/dashboard', '/reports/summary', '/ledger/pl'].map(
        async (path) => (await owner.get(`${path}?${day}`)).uncosted_goods,
      ),
    )),
    (await owner.get('/products?stock=uncosted')).length,
  ];
  for (const [at, tell] of doors.entries()) {
    const sku = `ITM-00${at + 1}`;
    const chai = soldAtOnce(till, `Chai ${sku}`, { sku });
    await chai.done;
    expect(await uncosted()).toEqual([1, 1, 1, 1]);
    const profits = async () => (await owner.get(`/reports/products?${day}`)).map(({ profit }: Answer) => profit);
    expect(await profits()).toContain(null);
    await tell(chai.id, sku);
    expect(await uncosted()).toEqual([0, 0, 0, 0]);
    expect(await profits()).toEqual(Array(at + 1).fill('40.00'));
    expect(await balances(owner, '1200', '5000')).toEqual([`-${60 * (at + 1)}.00`, `${60 * (at + 1)}.00`]);
    // Typed wrongly, it is typed again.
    if (at > 0) continue;
    await owner.put(`/products/${chai.id}`, { name: 'Chai', purchase_price: '300' });
    await owner.put(`/products/${chai.id}`, { name: 'Chai', purchase_price: '30' });
  }
  await expectAgreement(owner);
});

/** A sale of one thing in so many lines, as a till sends it. */
const soldInLines = (product_id: string, lines: number) => {
  const items = Array.from({ length: lines }, () => ({ id: uuidv7(), product_id, qty: '1', unit_price_minor: 5000 }));
  const terms = { customer_id: null, sale_date: '2026-03-10', currency: 'PKR', discount_minor: 0, tax_minor: 0 };
  return ['sale', { id: uuidv7(), ...terms, items }] as const;
};

test('a price that is typed again is that of all lines of a bill', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id } = await owner.post('/products', { name: 'Chai', negative_stock: 'allow' });
  await device(owner).do(soldInLines(id, 3));
  for (const [purchase_price, cost] of [
    ['30', '90.00'],
    ['20', '60.00'],
  ]) {
    await owner.put(`/products/${id}`, { name: 'Chai', purchase_price });
    expect(await balances(owner, '5000')).toEqual([cost]);
  }
});

test('what thousands of goods had cost is put right by every door, and a repeat gets the same answer', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const accountant = await server.hire(owner, 'accountant');
  const { id } = await owner.post('/products', { name: 'Chai', negative_stock: 'allow' });
  const till = device(owner);
  for (let sold = 0; sold < 3; sold += 1) await till.do(soldInLines(id, 400));
  const cost = async () => (await balances(owner, '5000'))[0];
  await till.do(['product', { id, cost_price_minor: 3000, field_hlc: { cost_price_minor: till.stamp() } }]);
  // The first get their cost at once, and the others while the shop goes on.
  await expect.poll(cost).toBe('36000.00');
  const wrong = await buy(owner, id, '2000', '10');
  await expect.poll(cost).toBe('12000.00');

  const body = { id: randomUUID(), reason: 'Mistake', with_payments: true };
  const key = { 'idempotency-key': randomUUID() };
  const undo = () => accountant.post(`/purchases/${wrong.id}/reverse`, body, key);
  const { approval_id } = await undo();
  const approve = () => owner.post(`/correction-approvals/${approval_id}/approve`);
  const approved = await approve();
  expect(await cost()).toBe('36000.00');
  expect([await approve(), await undo()]).toEqual([approved, approved]);
  await expectAgreement(owner);
});

test.for(['FIFO', 'WAC'])(
  '%s: what thousands of sales wait for comes to them in steps, whatever else is posted meanwhile',
  async (costing_method, { server }) => {
    const owner = await server.signUp({ currency: 'PKR' });
    await owner.put('/settings/costing-method', { costing_method });
    const { id } = await owner.post('/products', { name: 'Chai', negative_stock: 'allow' });
    const till = device(owner);
    for (let sold = 0; sold < 1200; sold += 200) {
      await till.do(...Array.from({ length: 200 }, () => soldInLines(id, 1)));
    }
    const cost = async () => (await balances(owner, '5000'))[0];
    // With every profit, pages say meanwhile that it isn't right yet.
    const told = async () => (await owner.send('GET', '/dashboard')).headers.get('x-costs');
    expect(await told()).toBe('known');
    await buy(owner, id, '300', '10');
    expect(await told()).toBe('waiting');
    await buy(owner, id, '400', '20');
    await till.do(soldInLines(id, 1));
    const wrong = await buy(owner, id, '5000', '500');
    await owner.post(`/purchases/${wrong.id}/reverse`, { reason: 'Mistake' });
    await buy(owner, id, '1000', '30');
    const [main] = await owner.get('/locations');
    const branch = await owner.post('/locations', { name: 'Branch', code: 'B' });
    const moved = {
      reason: 'Room',
      from_warehouse_id: main.id,
      to_warehouse_id: branch.id,
      items: [{ product_id: id, qty: '100' }],
    };
    await owner.post('/stock-transfers', moved);
    // A period that closes waits for all costs of its sales: 300 at 10, 400 at 20 and 501 at 30.
    const [year] = await owner.get('/fiscal-periods');
    await owner.post(`/fiscal-periods/${year.id}/close`);
    expect(await cost()).toBe('26030.00');
    await expect.poll(told).toBe('known');
    await expectAgreement(owner);
  },
);

test('a purchase that is told in words is shown before it is posted, also of what was sold thousands of times before it came', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id } = await owner.post('/products', { name: 'Chai', negative_stock: 'allow' });
  await owner.post('/suppliers', { name: 'Bilal' });
  const till = device(owner);
  for (let sold = 0; sold < 4; sold += 1) await till.do(soldInLines(id, 400));
  const text = 'Bought 2000 Chai at 10 each from Bilal for cash';
  const { command } = await owner.post('/ai-entry/commands', { text });
  const review = await owner.post('/ai-entry/commands/prepare', { command, selections: {} });
  expect(review).toMatchObject({ status: 'ready', total: '20000.00' });
  expect(review.suggested_entry.lines[0]).toMatchObject({ code: '1200', debit: '20000.00' });
});

test('a new purchase price is that of new goods: what was sold at a known one keeps it, unless it was typed wrongly today', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const chai = { name: 'Chai', negative_stock: 'allow' };
  const { id } = await owner.post('/products', { ...chai, purchase_price: '30' });
  const till = device(owner);
  const type = (purchase_price: string) => owner.put(`/products/${id}`, { ...chai, purchase_price });
  const cost = async () => (await balances(owner, '5000'))[0];
  await sellLate(till, id, { qty: '10', at: till.stamp() });
  await type('3');
  expect(await cost()).toBe('30.00');
  await type('30');
  expect(await cost()).toBe('300.00');

  server.pass({ days: 5 });
  for (const price of ['40', '30', '35', '0', '35']) {
    await type(price);
    expect(await cost()).toBe('300.00');
  }
  await sellLate(till, id, { qty: '1', at: till.stamp(), day: '2026-03-15' });
  await type('36');
  expect(await cost()).toBe('336.00');
  // Two of the first ten come, at 60 and 70. The others keep theirs.
  await buy(owner, id, '1', '60');
  await buy(owner, id, '1', '70');
  await type('90');
  expect(await cost()).toBe('406.00');
  await expectAgreement(owner);
});

test('where the only purchase was taken back, nobody knows the cost until it is typed', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const chai = soldAtOnce(device(owner), 'Chai', {});
  await chai.done;
  const { id } = await buy(owner, chai.id, '1', '60');
  await owner.post(`/purchases/${id}/reverse`, { id: randomUUID(), reason: 'Mistake', with_payments: true });
  expect(await owner.get('/products?stock=uncosted')).toHaveLength(1);
  await owner.put(`/products/${chai.id}`, { name: 'Chai', purchase_price: '30' });
  expect(await owner.get('/products?stock=uncosted')).toEqual([]);
  expect(await balances(owner, '1200', '5000')).toEqual(['-60.00', '60.00']);
  await expectAgreement(owner);
});

test('what was sold before it came follows a purchase that is entered again at another cost', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const chai = soldAtOnce(device(owner), 'Chai', {});
  await chai.done;
  const books = () => balances(owner, '1200', '5000');
  const wrong = await buy(owner, chai.id, '10', '400');
  expect(await books()).toEqual(['3200.00', '800.00']);
  await owner.post(`/purchases/${wrong.id}/reverse`, { id: randomUUID(), reason: 'Mistake' });
  await buy(owner, chai.id, '10', '40');
  expect(await books()).toEqual(['320.00', '80.00']);
  await expectAgreement(owner);
});

test('whoever counts for the first time what was sold before has earned nothing by it', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const earlier = till.stamp();
  const chai = soldAtOnce(till, 'Chai', {});
  await chai.done;
  const count = (counted_qty: string) =>
    owner.post('/stock-adjustments', {
      reason: 'Counted',
      items: [{ product_id: chai.id, counted_qty, unit_cost: '30' }],
    });
  const first = await count('10');
  const books = () => balances(owner, '1200', '5000', '3900', '5100');
  expect(await books()).toEqual(['300.00', '60.00', '-360.00', '0']);
  await count('11');
  // Who miscounts counts again.
  await count('0');
  await count('11');
  expect(await books()).toEqual(['330.00', '60.00', '-360.00', '-30.00']);
  expect(first.items).toMatchObject([{ qty_delta: '12' }]);
  await sellLate(till, chai.id, { qty: '3', at: earlier });
  expect(await books()).toEqual(['330.00', '150.00', '-450.00', '-30.00']);
  expect(await owner.get('/products')).toMatchObject([{ stock_qty: '11' }]);
  await expectAgreement(owner);
});

test('what a till sold before any count had left the shelf when somebody counted', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const { id } = await owner.post('/products', { ...CHAI, opening_qty: '40' });
  await buy(owner, id, '60', '40');
  const now = () => {
    server.pass({ minutes: 1 });
    const at = encodeHlc({ physical: server.now().getTime(), logical: 0, node: 'till' });
    server.pass({ minutes: 1 });
    return at;
  };
  const count = (counted_qty: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id: id, counted_qty }] });
  const books = async () => [
    (await owner.get(`/products/${id}`)).stock_qty,
    ...(await balances(owner, '1200', '5000', '5100')),
  ];
  const earlier = now();
  const first = await count('95');
  expect(await books()).toEqual(['95', '3450.00', '0', '150.00']);
  await count('94');
  await sellLate(till, id, { qty: '5', at: earlier });
  expect(await books()).toEqual(['94', '3420.00', '150.00', '30.00']);
  // It had missed three more than it knew.
  await sellLate(till, id, { qty: '3', at: earlier });
  expect((await books())[0]).toBe('94');
  await expectAgreement(owner);
  await sellLate(till, id, { qty: '4', at: now() });
  expect((await books())[0]).toBe('90');
  // The second count has seen the same.
  await owner.post(`/stock-adjustments/${first.id}/reverse`, { reason: 'Wrong shelf', keeps_count: false });
  expect((await books())[0]).toBe('90');
  await expectAgreement(owner);
});

/** Ten of the goods at 40, bought at that moment and not told yet. */
function boughtAt(hlc: string, till: ReturnType<typeof device>, product_id: string) {
  const items = [{ id: uuidv7(), product_id, qty: '10', unit_cost_minor: 4000 }];
  const purchase = { id: uuidv7(), purchase_date: '2026-03-10', currency: 'PKR', tax_minor: 0, items };
  return { ...till.operation('purchase', purchase), hlc };
}

test('what a device tells only now of goods that came before a count is in the stock once', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const { id } = await owner.post('/products', { ...CHAI, opening_qty: '40' });
  server.pass({ minutes: 1 });
  const hlc = encodeHlc({ physical: server.now().getTime(), logical: 0, node: 'till' });
  server.pass({ minutes: 1 });
  const items = [{ product_id: id, counted_qty: '50' }];
  await owner.post('/stock-adjustments', { reason: 'Counted', items });
  const sent = boughtAt(hlc, till, id);
  for (const status of ['applied', 'duplicate']) {
    expect((await till.push([sent])).results).toMatchObject([{ status }]);
    expect((await owner.get(`/products/${id}`)).stock_qty).toBe('50');
  }
  expect(await balances(owner, '1200', '5100')).toEqual(['1600.00', '0']);
  await expectAgreement(owner);
});

test.for<[way: string, count: (owner: Client, id: string) => Promise<Answer>]>([
  ['the form of the product', (owner, id) => owner.put(`/products/${id}`, { ...CHAI, on_hand: '8' })],
  [
    'a count of the stock',
    (owner, product_id) =>
      owner.post('/stock-adjustments', {
        reason: 'Counted',
        items: [{ product_id, counted_qty: '8', unit_cost: '30' }],
      }),
  ],
])(
  'what a device had bought before the very first count is in the stock once, and paid once, by %s',
  async ([, count], { server }) => {
    const owner = await server.signUp({ currency: 'PKR' });
    const till = device(owner);
    const { id, done } = soldAtOnce(till, 'Chai', {});
    await done;
    const hlc = till.stamp();
    server.pass({ minutes: 1 });
    await count(owner, id);
    const sent = boughtAt(hlc, till, id);
    for (const status of ['applied', 'duplicate']) {
      expect((await till.push([sent])).results).toMatchObject([{ status }]);
      expect((await owner.get(`/products/${id}`)).stock_qty).toBe('8');
      expect(await balances(owner, '1200', '5000', '3900', '5100')).toEqual(['320.00', '80.00', '0', '0']);
    }
    await expectAgreement(owner);
    // It never came after all. The goods were there all the same.
    await owner.post(`/purchases/${sent.entity_id}/reverse`, { reason: 'Never came' });
    expect((await owner.get(`/products/${id}`)).stock_qty).toBe('8');
    await expectAgreement(owner);
  },
);

test('what a device dispatched or took back before a count, and tells only now, leaves the shelf as it was counted', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const { id } = await owner.post('/products', { ...CHAI, opening_qty: '40' });
  const lines = (qty: string) => [{ id: uuidv7(), product_id: id, qty }];
  const sale = await owner.post('/sales', { items: [{ product_id: id, qty: '5', unit_price: '50' }] });
  server.pass({ minutes: 1 });
  const hlc = encodeHlc({ physical: server.now().getTime(), logical: 0, node: 'till' });
  server.pass({ minutes: 1 });
  // Two had come back, and three had left.
  const items = [{ product_id: id, counted_qty: '34' }];
  await owner.post('/stock-adjustments', { reason: 'Counted', items });
  const day = '2026-03-10';
  const late = [
    till.operation('return', { id: uuidv7(), sale_id: sale.id, return_date: day, items: lines('2') }),
    till.operation('delivery_challan', { id: uuidv7(), dispatch_date: day, reason: 'Samples', items: lines('3') }),
  ];
  for (const status of ['applied', 'duplicate']) {
    for (const one of late) {
      expect((await till.push([{ ...one, hlc }])).results).toMatchObject([{ status }]);
      expect((await owner.get(`/products/${id}`)).stock_qty).toBe('34');
    }
  }
  expect(await balances(owner, '1200', '5000', '5100')).toEqual(['1020.00', '180.00', '0']);
  await expectAgreement(owner);
});

test('goods that were counted as gone by mistake are worth what they were', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id } = await owner.post('/products', { ...CHAI, purchase_price: '10', opening_qty: '100' });
  await buy(owner, id, '1', '50');
  for (const counted_qty of ['0', '101']) {
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id: id, counted_qty }] });
  }
  expect(await balances(owner, '1200', '5100')).toEqual(['1050.00', '0']);
  await expectAgreement(owner);
});

test('a count that was taken back was none: the next one is the first', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const earlier = till.stamp();
  const { id, done } = soldAtOnce(till, 'Chai', {});
  await done;
  const items = [{ product_id: id, counted_qty: '10', unit_cost: '30' }];
  const wrong = await owner.post('/stock-adjustments', { reason: 'Counted', items });
  await owner.post(`/stock-adjustments/${wrong.id}/reverse`, { reason: 'Wrong shelf', keeps_count: false });
  const stock = async () => (await owner.get(`/products/${id}`)).stock_qty;
  await sellLate(till, id, { qty: '3', at: earlier });
  expect(await stock()).toBe('-5');
  const products = [{ ...CHAI, sku: 'TEA-1', opening_qty: '10' }];
  expect(await owner.post('/products/bulk-import', { products })).toMatchObject({ updated: 1 });
  expect(await stock()).toBe('10');
  await expectAgreement(owner);
});

const CHAI = { name: 'Chai', purchase_price: '30', selling_price: '50' };
const ON_THE_SHELVES = { sku: '', barcode: '', category_name: '', brand: '', unit: 'pcs', min_stock: '0' };

test.for<[way: string, count: (owner: Client, id: string) => Promise<Answer>]>([
  [
    'a price list',
    (owner) => owner.post('/products/bulk-import', { products: [{ ...CHAI, sku: 'ITM-001', opening_qty: '50' }] }),
  ],
  [
    'a price list with codes of its own',
    (owner) => owner.post('/products/bulk-import', { products: [{ ...CHAI, sku: 'TEA-1', opening_qty: '50' }] }),
  ],
  [
    'a list of the shelves',
    (owner) => {
      const row = { ...CHAI, ...ON_THE_SHELVES, sku: 'TEA-1', opening_qty: '50', opening_date: '2026-03-10' };
      return owner.post('/products/bulk-import', { products: [row] });
    },
  ],
  ['the form of the product', (owner, id) => owner.put(`/products/${id}`, { ...CHAI, on_hand: '50' })],
  [
    'an opening of its own',
    async (owner, product_id) => {
      const accounts: Answer[] = await owner.get('/accounts');
      const [stock, equity] = ['1200', '3900'].map((wanted) => accounts.find(({ code }) => code === wanted)?.id);
      const items = [{ product_id, qty: '50', unit_cost: '30' }];
      return owner.post('/opening-balances', {
        lines: [
          { account_id: stock, debit: '1500', items },
          { account_id: equity, credit: '1500' },
        ],
      });
    },
  ],
])('what lies on the shelf is what was counted after the first sales, by %s', async ([, count], { server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  // A second till has sold it, too, and had no connection until now.
  const earlier = till.stamp();
  const { id, done } = soldAtOnce(till, 'Chai', {});
  await done;

  const answer = await count(owner, id);
  expect(answer.errors ?? []).toEqual([]);
  const books = async () => [
    (await owner.get(`/products/${id}`)).stock_qty,
    ...(await balances(owner, '1200', '5000', '3900')),
  ];
  expect(await books()).toEqual(['50', '1500.00', '60.00', '-1560.00']);
  await expectAgreement(owner);

  await sellLate(till, id, { qty: '3', at: earlier });
  expect(await books()).toEqual(['50', '1500.00', '150.00', '-1650.00']);
  await expectAgreement(owner);

  // What is sold after the count leaves the shelf. The same list brings nothing back.
  await owner.post('/sales', { items: [{ product_id: id, qty: '1', unit_price: '50' }] });
  const again = await count(owner, id).catch(({ status }) => ({ status }));
  expect(again).toMatchObject(answer.errors ? { skipped: 1, rejected: 0 } : { status: 409 });
  expect(await books()).toEqual(['49', '1470.00', '180.00', '-1650.00']);
  await expectAgreement(owner);
});

test.for<[name: string, worth: string, count: (owner: Client, product_id: string) => Promise<unknown>]>([
  [
    'an adjustment',
    '100.00',
    (owner, product_id) =>
      owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '10' }] }),
  ],
  ['the form of the product', '190.00', (owner, id) => owner.put(`/products/${id}`, { name: 'Chai', on_hand: '10' })],
])(
  'a cost price holds from the day on which it is typed, also for what is counted first by %s',
  async ([, worth, count], { server }) => {
    const owner = await server.signUp({ currency: 'PKR' });
    const chai = { name: 'Chai', negative_stock: 'allow' };
    const { id } = await owner.post('/products', { ...chai, purchase_price: '10' });
    const items = [{ product_id: id, qty: '20', unit_price: '50' }];
    const sale = await owner.post('/sales', { items });
    server.pass({ days: 3 });
    await owner.put(`/products/${id}`, { ...chai, purchase_price: '19' });
    await count(owner, id);
    expect(await balances(owner, '1200', '5000')).toEqual([worth, '200.00']);
    await owner.post('/sales', { items: [{ ...items[0], qty: '11' }] });
    // The eleventh wasn't there. One of the first twenty is now.
    await owner.post('/returns', { sale_id: sale.id, items: [{ product_id: id, qty: '1' }] });
    expect((await balances(owner, '1200'))[0]).toBe('0');
    await expectAgreement(owner);
  },
);

test('what came back before anybody knew its cost gets it together with its sale', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id, sale, done } = soldAtOnce(device(owner), 'Chai', {});
  await done;
  await owner.post('/returns', { sale_id: sale, items: [{ product_id: id, qty: '1' }] });
  await owner.put(`/products/${id}`, { ...CHAI, on_hand: '10' });
  expect(await balances(owner, '1200', '5000')).toEqual(['300.00', '30.00']);
  await expectAgreement(owner);
});

test('whoever enters what was sold by its name alone has one thing, with its code and what was counted', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id, done } = soldAtOnce(device(owner), 'Chai', {});
  await done;
  expect(await owner.post('/products', { ...CHAI, name: 'chai', sku: 'TEA-1', opening_qty: '50' })).toMatchObject({
    id,
  });
  expect(await owner.get('/products')).toMatchObject([{ id, name: 'chai', barcode: 'TEA-1', stock_qty: '50' }]);
  await expect(owner.post('/products', { ...CHAI, sku: 'TEA-1' })).rejects.toMatchObject({ code: 'SKU_TAKEN' });
  await expectAgreement(owner);
});

test('a list that a device took without a connection, and that comes twice, means what another till has sold by its name', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const chai = soldAtOnce(device(owner), 'Chai', {});
  await chai.done;
  for (const sku of ['TEA-1', 'TEA-1']) {
    const [office, id] = [device(owner), uuidv7()];
    const items = [{ product_id: id, qty: '50', unit_cost_minor: 3000 }];
    const { results } = await office.push([
      office.operation('product', { id, sku, name: 'Chai', selling_price_minor: 5000, cost_price_minor: 3000 }),
      office.operation('opening_stock', { id: uuidv7(), opening_date: '2026-03-10', items }),
    ]);
    expect(results.map(({ status }: Answer) => status)).not.toContain('rejected');
  }
  expect(await owner.get('/products')).toMatchObject([{ id: chai.id, barcode: 'TEA-1', stock_qty: '48' }]);
  await expectAgreement(owner);
});

test('a list that a device took without a connection doesn’t count once more what was bought here of the same thing', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const chai = soldAtOnce(device(owner), 'Chai', {});
  await chai.done;
  await buy(owner, chai.id, '52', '30');
  const [office, id] = [device(owner), uuidv7()];
  const items = [{ product_id: id, qty: '50', unit_cost_minor: 3000 }];
  const { results } = await office.push([
    office.operation('product', {
      id,
      sku: 'ITM-001',
      name: 'Chai',
      selling_price_minor: 5000,
      cost_price_minor: 3000,
    }),
    office.operation('opening_stock', { id: uuidv7(), opening_date: '2026-03-10', items }),
  ]);
  expect(results.at(-1)).toMatchObject({ status: 'rejected', reason: expect.stringContaining('has come in since') });
  expect(await owner.get('/products')).toMatchObject([{ id: chai.id, stock_qty: '50' }]);
  await expectAgreement(owner);
});

test('a list of an earlier day counts what lay there then', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const earlier = till.stamp();
  const { id, done } = soldAtOnce(till, 'Chai', { day: '2026-03-01' });
  await done;
  await owner.post('/sales', { sale_date: '2026-03-05', items: [{ product_id: id, qty: '4', unit_price: '50' }] });
  const row = { ...CHAI, ...ON_THE_SHELVES, opening_qty: '50', opening_date: '2026-03-03' };
  expect(await owner.post('/products/bulk-import', { products: [row] })).toMatchObject({ updated: 1 });
  expect(await owner.get(`/products/${id}`)).toMatchObject({ stock_qty: '46' });
  // Another till tells of its sales only now: of one before the count, and of one after it.
  for (const day of ['2026-03-02', '2026-03-04']) await sellLate(till, id, { qty: '3', at: earlier, day });
  expect(await owner.get(`/products/${id}`)).toMatchObject({ stock_qty: '43' });
  await expectAgreement(owner);
});

test('things of one name that have codes of their own stay apart, whatever a till has sold by that name', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const till = device(owner);
  const bring = async (...rows: object[]) => {
    const { errors } = await owner.post('/products/bulk-import', {
      products: rows.map((row) => ({ ...CHAI, ...row })),
    });
    expect(errors).toEqual([]);
  };
  await bring({ name: 'Rice', sku: 'RICE-1', opening_qty: '20' });
  for (const [name, sku] of [
    ['Chai', 'ITM-001'],
    ['rice', 'ITM-002'],
  ] as const) {
    await soldAtOnce(till, name, { sku }).done;
  }
  await bring({ sku: 'TEA-1', opening_qty: '50' });
  await owner.put(`/products/${(await owner.get('/products?q=Chai'))[0].id}`, { name: 'Chai, strong' });
  await bring(
    { name: 'Rice', sku: 'RICE-2', selling_price: '90' },
    { sku: 'TEA-2', selling_price: '70', opening_qty: '10' },
    { sku: 'TEA-1', opening_qty: '50' },
  );
  const goods = await owner.get('/products');
  expect(goods.map((item: Answer) => [item.name, item.sku, item.selling_price, item.stock_qty]).sort()).toEqual([
    ['Chai', 'ITM-001', '50.00', '50'],
    ['Chai', 'TEA-2', '70.00', '10'],
    ['Rice', 'RICE-1', '50.00', '20'],
    ['Rice', 'RICE-2', '90.00', '0'],
  ]);
  await expectAgreement(owner);
});
