import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { encodeHlc } from '../../packages/shared/hlc.ts';
import { type Answer, type RefusedCall, test } from './harness.ts';
import { openShop, purchaseOf } from './ledger/device.ts';
import { balances, expectAgreement } from './proved.ts';
import { openWorkshop, WIP } from './workshop.ts';

/** Each is entered by mistake, the shelf is counted, and then the mistake is found. 20 bags at 10 lie there, or what is left of them. */
const MISTAKES = [
  { path: '/sales', entered: { qty: '3', unit_price: '15' }, counted: '20', right: ['20.00', '200.00'] },
  { path: '/purchases', entered: { qty: '8', unit_cost: '10' }, counted: '20', right: ['20.00', '200.00'] },
  // Two were really gone.
  { path: '/purchases', entered: { qty: '8', unit_cost: '10' }, counted: '18', right: ['18.00', '180.00'] },
  // 3 were sold, and typed as 13. The right sale is entered next.
  { path: '/sales', entered: { qty: '13', unit_price: '15' }, anew: '3', counted: '17', right: ['17.00', '170.00'] },
  // Only the price was wrong.
  { path: '/sales', entered: { qty: '3', unit_price: '51' }, anew: '3', counted: '17', right: ['17.00', '170.00'] },
];

test('what was counted stays so when a mistake from before the count is taken back', async ({ server }) => {
  for (const { path, entered, anew, counted, right } of MISTAKES) {
    const owner = await server.signUp();
    const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', rice);
    const party = path === '/sales' ? 'customer' : 'supplier';
    const { id: party_id } = await owner.post(`/${party}s`, { name: 'Mills' });
    const enter = (line: object, keeps_count?: boolean | null) =>
      owner.post(path, { [`${party}_id`]: party_id, keeps_count, items: [{ product_id, ...line }] });
    const wrong = await enter(entered);
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: counted }] });
    const reverse = (more: object) => owner.post(`${path}/${wrong.id}/reverse`, { reason: 'Typed wrongly', ...more });
    await reverse({});
    expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: counted }]);
    // Its answer was lost.
    await reverse({});
    if (anew) {
      const right = { ...entered, qty: anew };
      expect(await countedBefore(enter(right, null))).toMatchObject([{ kept: counted }]);
      await enter(right, true);
    }
    const shelves: Answer[] = await owner.get('/stock/by-location');
    expect(shelves.map(({ qty, value }) => [Number(qty).toFixed(2), value])).toEqual([right]);
    expect(await balances(owner, '1200')).toEqual([right[1]]);
    const lost = String((Number(right[1]) - 200 + 10 * Number(anew ?? 0)) * -1);
    expect(Number((await balances(owner, '5100'))[0])).toBe(Number(lost));
  }
});

/** What the server says as it asks what a count had found, if it does: nothing is changed before somebody has said it. */
const countedBefore = (write: Promise<unknown>): Promise<Answer | undefined> =>
  write.then(
    () => undefined,
    ({ status, code, body }: RefusedCall) => {
      expect([status, code]).toEqual([409, 'COUNTED_SINCE']);
      return body.counted;
    },
  );

type Places = Readonly<Record<'shop' | 'godown' | 'sale' | 'purchase', string>>;

/** All else that moves goods: 3 bags, which nobody has touched. */
const OTHERS: Record<string, { path: string; of?(places: Places): object; line?: object }> = {
  'a transfer': {
    path: '/stock-transfers',
    of: ({ shop, godown }) => ({ from_warehouse_id: shop, to_warehouse_id: godown }),
  },
  'a transfer back': {
    path: '/stock-transfers',
    of: ({ shop, godown }) => ({ from_warehouse_id: godown, to_warehouse_id: shop }),
  },
  'a return from a customer': { path: '/returns', of: ({ sale }) => ({ sale_id: sale }) },
  'a return that came back damaged': {
    path: '/returns',
    of: ({ sale }) => ({ sale_id: sale, is_spoilt: true }),
  },
  'a return to a supplier': { path: '/purchase-returns', of: ({ purchase }) => ({ purchase_id: purchase }) },
  'goods that were found': { path: '/stock-adjustments', line: { qty_delta: '3' } },
  'goods that broke': { path: '/stock-adjustments', line: { qty_delta: '-3' } },
  // A count moves no goods.
  'a count of too many': { path: '/stock-adjustments', line: { counted_qty: '23' } },
  'a count of too few': { path: '/stock-adjustments', line: { counted_qty: '17' } },
  'a dispatch': { path: '/delivery-challans' },
};

test.for(['FIFO', 'LIFO', 'WAC'])('so it is with all that moves goods, by %s', async (costing_method, { server }) => {
  for (const [name, { path, of, line = { qty: '3' } }] of Object.entries(OTHERS)) {
    const owner = await server.signUp();
    await owner.put('/settings/costing-method', { costing_method });
    const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', rice);
    const [{ id: shop }] = await owner.get('/locations');
    const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'G' });
    const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
    const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
    const items = (more: object) => ({ items: [{ product_id, ...more }] });
    const purchase = await owner.post('/purchases', { supplier_id, ...items({ qty: '8', unit_cost: '12' }) });
    const sale = await owner.post('/sales', { customer_id, ...items({ qty: '4', unit_price: '15' }) });
    const way = { from_warehouse_id: shop, to_warehouse_id: godown, reason: 'Room' };
    await owner.post('/stock-transfers', { ...way, ...items({ qty: '4' }) });
    const tell = async () => ({
      name,
      shelves: (await owner.get('/stock/by-location')).map(({ qty, value }: Answer) => `${Number(qty)} ${value}`),
      balances: await balances(owner, '1200', '5000', '5100'),
    });
    const before = await tell();

    const places = { shop, godown, sale: sale.id, purchase: purchase.id };
    const wrong = await owner.post(path, { reason: 'Mistake', ...of?.(places), ...items(line) });
    for (const [warehouse_id, counted_qty] of [
      [shop, '20'],
      [godown, '4'],
    ]) {
      await owner.post('/stock-adjustments', { reason: 'Counted', warehouse_id, ...items({ counted_qty }) });
    }
    const terms = { id: randomUUID(), ...(path !== '/stock-transfers' && { reason: 'Mistake' }) };
    // The answer was lost once.
    for (const _ of [1, 2]) await owner.post(`${path}/${wrong.id}/reverse`, terms);
    expect(await tell()).toEqual(before);
  }
});

test('goods that a till sold by mistake before anybody entered them were there when the book began', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', {
    name: 'Tea',
    selling_price: '50',
    negative_stock: 'allow',
  });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const sale = await owner.post('/sales', { customer_id, items: [{ product_id, qty: '3', unit_price: '50' }] });
  const items = [{ product_id, counted_qty: '3', unit_cost: '10' }];
  await owner.post('/stock-adjustments', { reason: 'Counted', items });
  await owner.post(`/sales/${sale.id}/reverse`, { keeps_count: true });
  expect(await balances(owner, '1200', '3900', '5000', '5100')).toEqual(['30.00', '-30.00', '0', '0']);
});

test('only what nobody had entered was there when the book began, also where others are counted with it', async ({
  server,
}) => {
  const owner = await server.signUp();
  const rice = { name: 'Rice', purchase_price: '10', opening_qty: '20' };
  const { id: product_id } = await owner.post('/products', rice);
  const { id: unentered } = await owner.post('/products', { name: 'Tea', negative_stock: 'allow' });
  const counted = [
    { product_id, counted_qty: '22' },
    { product_id: unentered, counted_qty: '3', unit_cost: '5' },
  ];
  await owner.post('/stock-adjustments', { reason: 'Counted', items: counted });
  const accounts = () => Promise.all(['3900', '5100'].map(async (code) => Number((await balances(owner, code))[0])));
  expect(await accounts()).toEqual([-215, -20]);
  // One had been sold before.
  const items = [{ product_id, qty: '1', unit_price: '15' }];
  await owner.post('/sales', { payment_method: 'Cash', amount_received: '15', keeps_count: true, items });
  expect(await accounts()).toEqual([-215, -30]);
  await owner.put(`/products/${product_id}`, { name: 'Rice', opening_cost: '12' });
  expect(await accounts()).toEqual([-255, -36]);
});

test('an opening stock that a count has put right can be put right as well, by either door', async ({ server }) => {
  for (const [typed, door, counted = '19', lost = '0'] of [
    ['200', 'item'],
    ['2', 'item'],
    ['200', 'adjustment'],
    // Two were really gone.
    ['200', 'adjustment', '17', '20.00'],
  ]) {
    const owner = await server.signUp();
    const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: typed };
    const { id: product_id } = await owner.post('/products', rice);
    await owner.post('/sales', { payment_method: 'cash', items: [{ product_id, qty: '1', unit_price: '15' }] });
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: counted }] });
    const items = [{ product_id, qty_delta: '-180' }];
    const change = { id: randomUUID(), reason: 'Typed wrongly', is_opening: true, items };
    const correct = (more: object) =>
      door === 'item'
        ? owner.put(`/products/${product_id}`, { name: 'Rice', opening_qty: '20', ...more })
        : // It had waited for the connection.
          owner.post('/stock-adjustments', { ...change, ...more }, { 'x-waited-ms': '60000' });
    // Its answer was lost.
    await correct({});
    const worth = `${counted}0.00`;
    expect(await balances(owner, '1200', '3900', '5000', '5100')).toEqual([worth, '-200.00', '10.00', lost]);
  }
});

test('what a page kept without a connection while somebody counted is in the stock once', async ({ server }) => {
  for (const [path, body, counted] of [
    ['/purchases', { qty: '8', unit_cost: '10' }, '28'],
    ['/stock-adjustments', { qty_delta: '-3' }, '17'],
    ['/stock-adjustments', { qty_delta: '3' }, '23'],
    ['/products/:id/adjust', { delta: '-3' }, '17'],
    ['/sales', { qty: '3', unit_price: '15' }, '17'],
  ] as const) {
    const owner = await server.signUp();
    const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', rice);
    const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
    const ofTrade: Record<string, object> = { '/purchases': { supplier_id }, '/sales': { payment_method: 'cash' } };
    const terms = ofTrade[path] ?? { reason: 'Broken' };
    const broken = { note: 'Broken', date: '2026-03-10' };
    server.pass({ hours: 2 });
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: counted }] });
    server.pass({ hours: 1 });
    const send = (waited: string, keeps_count: boolean | null = null) => {
      const isOfItem = path === '/products/:id/adjust';
      const change = isOfItem
        ? { ...body, ...broken, id: randomUUID() }
        : { ...terms, items: [{ product_id, ...body }] };
      return owner.post(path.replace(':id', product_id), { ...change, keeps_count }, { 'x-waited-ms': waited });
    };
    const onHand = async () => Number((await owner.get('/stock/by-location'))[0].qty);
    await send(String(2 * 3_600_000));
    expect(await onHand()).toBe(Number(counted));
    // Entered after the count.
    await send('60000');
    expect(await onHand()).toBe(2 * Number(counted) - 20);
    // A count that waited itself is as old as it is.
    const again = { reason: 'Counted', items: [{ product_id, counted_qty: '50' }] };
    await owner.post('/stock-adjustments', again, { 'x-waited-ms': '50000' });
    await send('40000', false);
    expect(await onHand()).toBe(50 + Number(counted) - 20);
  }
});

test('material and finished goods that were entered by mistake leave the stock as it was counted, too', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { chair, leg, bom_id } = await openWorkshop(owner);
  const days = { planned_start: '2026-03-10', planned_end: '2026-03-10' };
  const order = { order_no: 'MO-1', product_id: chair, bom_id, planned_qty: '5', ...days };
  const { id } = await owner.post('/production-orders', order);
  await owner.post(`/production-orders/${id}/release`, {});
  const count = (product_id: string, counted_qty: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty }] });
  const onHand = async (product: string) =>
    Number((await owner.get('/stock/by-location')).find(({ product_id }: Answer) => product_id === product)?.qty ?? 0);

  await owner.post(`/production-orders/${id}/material-issue`, { product_id: leg, quantity: '8' });
  await count(leg, '100');
  const [entry] = (await owner.get('/journal')).filter(({ source_type }: Answer) => source_type === 'production_issue');
  for (const _ of [1, 2]) await owner.post(`/journal/${entry.id}/reverse`, {});
  expect([await onHand(leg), ...(await balances(owner, WIP, '5100'))]).toEqual([100, '0', '0']);

  await owner.post(`/production-orders/${id}/material-issue`, { product_id: leg, quantity: '4' });
  const made = await owner.post(`/production-orders/${id}/complete`, { quantity: '1' });
  await count(chair, '0');
  const back = { id: randomUUID(), reason: 'Not finished yet' };
  for (const _ of [1, 2]) await owner.post(`/production-completions/${made.id}/reverse`, back);
  expect([await onHand(chair), ...(await balances(owner, WIP, '5100'))]).toEqual([0, '40.00', '0']);
});

test.for(['FIFO', 'LIFO', 'WAC'])(
  'a later count stays when the wrong one before it is taken back, by %s',
  async (costing_method, { server }) => {
    const owner = await server.signUp();
    await owner.put('/settings/costing-method', { costing_method });
    const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', rice);
    const count = (counted_qty: string) =>
      owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty }] });
    const wrong = await count('2');
    await count('19');
    await owner.post('/sales', { payment_method: 'cash', items: [{ product_id, qty: '4', unit_price: '15' }] });
    await owner.post(`/stock-adjustments/${wrong.id}/reverse`, { reason: 'Typed wrongly' });
    expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '15' }]);
    expect(await balances(owner, '1200', '5100', '5000')).toEqual(['150.00', '10.00', '40.00']);
  },
);

/** 20 bags are in the books and 8 came yesterday. They are counted, and then somebody types the bill. */
const LATE: { counted: string; keeps?: boolean; left: number; asked?: boolean; days?: number }[] = [
  { counted: '28', keeps: true, left: 28, asked: true },
  { counted: '28', keeps: false, left: 36, asked: true },
  // Three of them were really gone.
  { counted: '25', keeps: true, left: 25, asked: true },
  // One that turned up can't be the bill, and neither can what was found long ago.
  { counted: '21', keeps: true, left: 29 },
  { counted: '20', keeps: true, left: 28 },
  { counted: '28', keeps: true, left: 36, days: 10 },
  // Other software isn't asked.
  { counted: '28', left: 36 },
];

test('a bill that is typed only after its goods were counted brings them once, where the person says so', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  const doors = ['purchase', 'order'];
  for (const [at, { counted, keeps, left, asked = false, days = 1 }] of LATE.entries()) {
    for (const door of at === 0 ? doors : doors.slice(0, 1)) {
      const name = `Rice ${at} ${door}`;
      const rice = { name, purchase_price: '10', selling_price: '15', opening_qty: '20' };
      const { id: product_id } = await owner.post('/products', rice);
      const goods = { product_id, qty: '8', unit_cost: '10' };
      const order = await owner.post('/purchase-orders', { supplier_id, items: [goods] });
      const [line] = (await owner.get(`/purchase-orders/${order.id}`)).items;
      const [before] = await balances(owner, '5100');
      await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: counted }] });
      server.pass({ hours: 24 * days });
      const id = randomUUID();
      const received = { id, items: [{ order_line_id: line.id, qty_receiving: '8' }] };
      const enter = (keeps_count: boolean | null | undefined) =>
        door === 'order'
          ? owner.post(`/purchase-orders/${order.id}/receive`, { ...received, keeps_count })
          : owner.post('/purchases', { id, supplier_id, items: [goods], keeps_count });
      const told = await countedBefore(enter(keeps === undefined ? undefined : null));
      expect([name, told]).toEqual([name, asked ? [expect.objectContaining({ name, kept: counted })] : undefined]);
      // The answer was lost once.
      if (asked) for (const _ of [1, 2]) await enter(keeps);
      const shelves: Answer[] = await owner.get('/stock/by-location');
      const shelf = shelves.find((one) => one.product_id === product_id);
      expect([name, shelf?.qty, shelf?.value]).toEqual([name, String(left), `${left}0.00`]);
      const [after] = await balances(owner, '5100');
      expect([name, Number(after) - Number(before)]).toEqual([name, 280 - 10 * left]);
      if (!asked) continue;
      // The bill was somebody else's: what was counted lies there all the same.
      await owner.post(`/purchases/${id}/reverse`, { reason: 'Not ours' });
      const now: Answer[] = await owner.get('/stock/by-location');
      const still = now.find((one) => one.product_id === product_id);
      expect([name, still?.qty, still?.value]).toEqual([name, counted, `${counted}0.00`]);
      // And what the count had found may be the next one.
      const next = { supplier_id, items: [goods] };
      await countedBefore(owner.post('/purchases', { ...next, keeps_count: null }));
      await owner.post('/purchases', { ...next, keeps_count: true });
      // Now it is accounted for.
      await owner.post('/purchases', { ...next, keeps_count: null });
    }
  }
});

test('what several counts had found is asked of together, and whoever says so without being asked is believed', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
  const { id: product_id } = await owner.post('/products', rice);
  const buy = (keeps_count: boolean | null) =>
    owner.post('/purchases', { supplier_id, items: [{ product_id, qty: '8', unit_cost: '10' }], keeps_count });
  const count = (counted_qty: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty }] });
  await count('23');
  await count('26');
  expect(await countedBefore(buy(null))).toMatchObject([{ kept: '26', otherwise: '34' }]);
  await buy(true);
  expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '26', value: '260.00' }]);
  // A device that hasn't heard of that bill asks by itself.
  await count('27');
  await buy(true);
  expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '27', value: '270.00' }]);
});

test('a bill from a device that had not heard of the count waits for the answer where refused changes are settled', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, rice } = await openShop(owner);
  const count = (counted_qty: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id: rice, counted_qty }] });
  const onHand = async () => (await owner.get('/stock/by-location'))[0].qty;
  const bought = (more: object = { keeps_count: null }) =>
    till.operation('purchase', { ...purchaseOf(rice, '8'), ...more });
  const before = bought();
  server.pass({ hours: 1 });
  await count('28');
  // It was entered before the count, so nobody needs to be asked.
  expect(await till.push([before])).toMatchObject({ results: [{ status: 'applied' }] });
  expect(await onHand()).toBe('28');
  let there = 28;
  for (const keeps_count of [true, false]) {
    await count(String(there + 8));
    server.pass({ hours: 1 });
    const hlc = encodeHlc({ physical: server.now().getTime(), logical: 0, node: till.id });
    const after = { ...bought(), hlc };
    expect(await till.push([after])).toMatchObject({ results: [{ status: 'rejected' }] });
    const [refused] = (await owner.get('/sync/conflicts')).conflicts;
    const counted = [{ kept: String(there + 8), otherwise: String(there + 16) }];
    expect(refused).toMatchObject({ code: 'COUNTED_SINCE', asked: { asks: 'came', counted } });
    await owner.post(`/sync/conflicts/${refused.id}/resolve`, { resolution: 'retry', keeps_count });
    // The device sends it once more, and learns that it is there.
    expect(await till.push([after])).toMatchObject({ results: [{ status: 'duplicate' }] });
    there += keeps_count ? 8 : 16;
    expect(await onHand()).toBe(String(there));
  }
  // What can't ask, such as a device of an earlier release, must not be kept from its work by a question.
  await count(String(there + 8));
  server.pass({ hours: 1 });
  const hlc = encodeHlc({ physical: server.now().getTime(), logical: 0, node: till.id });
  expect(await till.push([{ ...bought({}), hlc }])).toMatchObject({ results: [{ status: 'applied' }] });
});

test('what came and what left before the same count is in the stock once, whichever is written down first', async ({
  server,
}) => {
  for (const paths of [
    ['/purchases', '/sales'],
    ['/sales', '/purchases'],
  ]) {
    const owner = await server.signUp();
    const rice = { name: 'Rice', purchase_price: '10', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', rice);
    const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
    server.pass({ hours: 24 });
    // Eight came and three left.
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '25' }] });
    const sale_date = server.now().toISOString().slice(0, 10);
    server.pass({ hours: 24 });
    const terms: Record<string, object> = {
      '/purchases': { supplier_id, items: [{ product_id, qty: '8', unit_cost: '10' }] },
      '/sales': { payment_method: 'cash', sale_date, items: [{ product_id, qty: '3', unit_price: '15' }] },
    };
    for (const path of paths) {
      const enter = (keeps_count: boolean | null) => owner.post(path, { ...terms[path], keeps_count });
      expect(await countedBefore(enter(null))).toMatchObject([{ kept: '25' }]);
      await enter(true);
      expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '25' }]);
    }
  }
});

/** Three bags each, entered on the day after they were counted. What people write down at once is asked only if it names an earlier day. */
const WRITTEN_LATER = [
  { name: 'a sale', day: 'sale_date', shop: -3 },
  { name: 'a transfer', day: 'transfer_date', shop: -3, godown: 3 },
  { name: 'a transfer back', day: 'transfer_date', shop: 3, godown: -3 },
  { name: 'a return from a customer', day: 'return_date', shop: 3 },
  { name: 'a return to a supplier', day: 'return_date', shop: -3 },
  { name: 'a dispatch', day: 'dispatch_date', shop: -3 },
];

test.for(WRITTEN_LATER)('the stock was counted before somebody enters $name', async (entry, { server }) => {
  const { name, day, shop: inShop, godown: inGodown = 0 } = entry;
  const { path = '/sales', of } = OTHERS[name] ?? {};
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', { name: 'Rice', selling_price: '15', opening_qty: '0' });
  const [{ id: shop }] = await owner.get('/locations');
  const { id: godown } = await owner.post('/locations', { name: 'Godown', code: 'G' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  const items = (more: object) => ({ items: [{ product_id, ...more }] });
  const purchase = await owner.post('/purchases', { supplier_id, ...items({ qty: '34', unit_cost: '10' }) });
  const sale = await owner.post('/sales', { payment_method: 'cash', ...items({ qty: '4', unit_price: '15' }) });
  const way = { from_warehouse_id: shop, to_warehouse_id: godown, reason: 'Room' };
  await owner.post('/stock-transfers', { ...way, ...items({ qty: '10' }) });
  const yesterday = server.now().toISOString().slice(0, 10);
  const counted = [20 + inShop, 10 + inGodown];
  for (const [at, warehouse_id] of [shop, godown].entries()) {
    const there = items({ counted_qty: String(counted[at]) });
    await owner.post('/stock-adjustments', { reason: 'Counted', warehouse_id, ...there });
  }
  server.pass({ hours: 24 });

  const places = { shop, godown, sale: sale.id, purchase: purchase.id };
  const terms =
    path === '/sales'
      ? { payment_method: 'cash', ...items({ qty: '3', unit_price: '15' }) }
      : { reason: 'Written down later', ...of?.(places), ...items({ qty: '3' }) };
  const enter = (more: object) => owner.post(path, { id: randomUUID(), ...terms, keeps_count: null, ...more });
  const onHand = async () => {
    const shelves: Answer[] = await owner.get('/stock/by-location');
    return [shop, godown].map((place) => Number(shelves.find(({ warehouse_id }) => warehouse_id === place)?.qty ?? 0));
  };
  expect(await countedBefore(enter({ [day]: yesterday }))).toHaveLength(inGodown ? 2 : 1);
  const entered = { id: randomUUID(), [day]: yesterday, keeps_count: true };
  // Its answer was lost once.
  for (const _ of [1, 2]) await enter(entered);
  expect(await onHand()).toEqual(counted);
  await owner.post(`${path}/${entered.id}/reverse`, path === '/stock-transfers' ? {} : { reason: 'Never happened' });
  expect(await onHand()).toEqual(counted);
  // It may be entered in the place of what was taken back.
  expect(await countedBefore(enter({}))).toBeDefined();
});

test.for(['FIFO', 'LIFO', 'WAC'])(
  'what was sold before its opening stock was typed was there when the book began, whoever writes it down later, by %s',
  async (costing_method, { server }) => {
    const owner = await server.signUp();
    await owner.put('/settings/costing-method', { costing_method });
    const sale_date = server.now().toISOString().slice(0, 10);
    const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', rice);
    const line = { product_id, qty: '3', unit_price: '15' };
    const sell = (keeps_count: boolean | null, more: object = { sale_date }) =>
      owner.post('/sales', { payment_method: 'cash', items: [line], keeps_count, ...more });
    // What is sold on that day is sold without a question.
    await sell(null);
    server.pass({ hours: 24 });
    expect(await countedBefore(sell(null))).toMatchObject([{ kept: '17', otherwise: '14' }]);
    const late = await sell(true);
    const books = () => balances(owner, '1200', '3900', '5000', '5100');
    expect(await books()).toEqual(['170.00', '-230.00', '60.00', '0']);
    // Its answer was lost once.
    for (const _ of [1, 2]) await owner.post(`/sales/${late.id}/reverse`, { reason: 'Never happened' });
    expect(await books()).toEqual(['170.00', '-200.00', '30.00', '0']);
    await sell(false);
    // Of a day before that of the opening stock nobody is asked, and more may have been sold than is left.
    await sell(null, { sale_date: calendarShift(sale_date, -1), items: [{ ...line, qty: '30' }] });
    expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '14', value: '140.00' }]);
  },
);

test('goods of an order are in the stock once, whether they were counted before their delivery was written down or taken back', async ({
  server,
}) => {
  const owner = await server.signUp();
  const rice = { name: 'Rice', purchase_price: '10', selling_price: '15', opening_qty: '20' };
  const { id: product_id } = await owner.post('/products', rice);
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const goods = { product_id, ordered_qty: '8', unit_price: '15' };
  const order = await owner.post('/customer-pos', { customer_id, items: [goods] });
  const path = `/customer-pos/${order.id}`;
  const count = (counted_qty: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty }] });
  const sellable = async () => {
    const [{ stock_qty, sellable_qty }] = await owner.get('/products');
    return [stock_qty, sellable_qty];
  };
  const takeBack = (id: string, more: object) =>
    owner.post(`/delivery-challans/${id}/reverse`, { id: randomUUID(), reason: 'Never left', ...more });

  await count('12');
  const dispatch_date = server.now().toISOString().slice(0, 10);
  server.pass({ hours: 24 });
  const late = { id: randomUUID(), dispatch_date, items: [{ product_id, qty: '8' }] };
  const told = [expect.objectContaining({ kept: '12', otherwise: '4' })];
  expect(await countedBefore(owner.post(`${path}/deliver`, { ...late, keeps_count: null }))).toEqual(told);
  // Its answer was lost once.
  for (const _ of [1, 2]) await owner.post(`${path}/deliver`, { ...late, keeps_count: true });
  expect(await sellable()).toEqual(['20', '12']);
  const billed = [{ line_id: order.items[0].id, qty: '8' }];
  const invoice = await owner.post(`${path}/invoice`, { payment_method: 'Credit', items: billed });
  expect(await sellable()).toEqual(['12', '12']);
  await owner.post(`/sales/${invoice.id}/reverse`, { reason: 'Wrong price' });
  await takeBack(late.id, {});
  expect(await sellable()).toEqual(['12', '12']);

  const wrong = await owner.post(`${path}/deliver`, { items: late.items });
  await count('12');
  await takeBack(wrong.id, {});
  expect(await sellable()).toEqual(['12', '12']);
  expect(await balances(owner, '1200', '5000', '5100')).toEqual(['120.00', '0', '80.00']);

  // A sale that was made apart turns out to be the bill for what was delivered: four left, not eight.
  const items = [{ product_id, qty: '4', unit_price: '15' }];
  const apart = await owner.post('/sales', { customer_id, payment_method: 'credit', items });
  await owner.post(`${path}/deliver`, { items: [{ product_id, qty: '4' }] });
  await count('8');
  for (const _ of [1, 2]) await owner.post(`${path}/billed`, { sale_id: apart.id });
  expect(await sellable()).toEqual(['8', '8']);
  expect(await balances(owner, '1200', '5000', '5100')).toEqual(['80.00', '40.00', '80.00']);
});

test('parts that were fitted before a stock count are in it once, though the work is billed later', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['workshop'] });
  const { id: product_id } = await owner.post('/products', {
    name: 'Brake pad',
    purchase_price: '10',
    opening_qty: '20',
  });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const car = { customer_id, kind: 'vehicle', identity: 'LEA-1', description: 'White' };
  const { id: asset_id } = await owner.post('/vehicles', car);
  const parts = [{ product_id, quantity: '4', unit_price: '15' }];
  const { id } = await owner.post('/job-cards', { asset_id, title: 'Brakes', parts, labour: [] });
  for (const [at, status] of ['approved', 'in_progress', 'completed'].entries()) {
    const step = { expected_version: at + 1, status, reason: 'Next', approval_reference: 'By phone' };
    await owner.post(`/job-cards/${id}/status`, step);
  }
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '16' }] });
  server.pass({ hours: 24 });
  const invoice_date = server.now().toISOString().slice(0, 10);
  const terms = { expected_version: 4, invoice_date, tax_code: 'STD', tax_amount: '0', expected_net: '60' };
  const bill = (keeps_count: boolean | null) => owner.post(`/job-cards/${id}/bill`, { ...terms, keeps_count });
  expect(await countedBefore(bill(null))).toMatchObject([{ kept: '16', otherwise: '12' }]);
  for (const _ of [1, 2]) await bill(true);
  expect(await owner.get('/stock/by-location')).toMatchObject([{ qty: '16', value: '160.00' }]);
  expect(await balances(owner, '5000', '5100')).toEqual(['40.00', '0']);
});

test('work that is written down on the morning after a count has taken and made its goods once', async ({ server }) => {
  const owner = await server.signUp();
  const { chair, leg, bom_id } = await openWorkshop(owner);
  const day = '2026-03-10';
  const order = { order_no: 'MO-1', product_id: chair, bom_id, planned_qty: '5', planned_start: day, planned_end: day };
  const { id } = await owner.post('/production-orders', order);
  const path = `/production-orders/${id}`;
  await owner.post(`${path}/release`, {});
  const onHand = async () => {
    const shelves: Answer[] = await owner.get('/stock/by-location');
    return [leg, chair].map((product) => Number(shelves.find(({ product_id }) => product_id === product)?.qty ?? 0));
  };
  const [legs = 0] = await onHand();
  const counted = [legs - 8, 2];
  for (const [at, product_id] of [leg, chair].entries()) {
    const items = [{ product_id, counted_qty: String(counted[at]), unit_cost: '40' }];
    await owner.post('/stock-adjustments', { reason: 'Counted', items });
  }
  server.pass({ hours: 24 });
  const enter = async (step: string, terms: object) => {
    const write = (keeps_count: boolean | null): Promise<Answer> =>
      owner.post(`${path}/${step}`, { ...terms, id: randomUUID(), keeps_count });
    expect(await countedBefore(write(null))).toHaveLength(1);
    return write(true);
  };
  const issued = await enter('material-issue', { product_id: leg, quantity: '8', issue_date: day });
  const made = await enter('complete', { quantity: '2', completed_date: day });
  expect(await onHand()).toEqual(counted);
  const back = { id: randomUUID(), reason: 'Not finished yet' };
  await owner.post(`/production-completions/${made.id}/reverse`, back);
  await owner.post(`/journal/${issued.journal_entry_id}/reverse`, {});
  expect(await onHand()).toEqual(counted);
  expect(await balances(owner, WIP)).toEqual(['0']);
});

test('what broke before the stock was counted is lost once, though somebody types it later', async ({ server }) => {
  const owner = await server.signUp();
  for (const [at, keeps_count] of [true, false].entries()) {
    const rice = { name: `Rice ${at}`, purchase_price: '10', selling_price: '15', opening_qty: '20' };
    const { id: product_id } = await owner.post('/products', rice);
    const path = `/products/${product_id}/adjust`;
    const onHand = async () =>
      (await owner.get('/stock/by-location')).find((one: Answer) => one.product_id === product_id).qty;
    await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '17' }] });
    const broken = { id: randomUUID(), delta: '-3', note: 'Broken', date: '2026-03-10' };
    const told = [expect.objectContaining({ kept: '17', otherwise: '14' })];
    expect(await countedBefore(owner.post(path, { ...broken, keeps_count: null }))).toEqual(told);
    // The page for stock adjustments asks the same.
    const items = [{ product_id, qty_delta: '-3' }];
    const change = { reason: 'Broken', items, keeps_count: null };
    expect(await countedBefore(owner.post('/stock-adjustments', change))).toEqual(told);
    for (const _ of [1, 2]) await owner.post(path, { ...broken, keeps_count });
    expect(await onHand()).toBe(keeps_count ? '17' : '14');
    await owner.post(`/stock-adjustments/${broken.id}/reverse`, { reason: 'Not broken' });
    expect(await onHand()).toBe('17');
  }
});

test('a return by mistake whose goods are gone is taken back after a count, as its refusal says', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '5', purchase_price: '10' });
  const sell = (qty: string) =>
    owner.post('/sales', { payment_method: 'cash', items: [{ product_id, qty, unit_price: '15' }] });
  const { id: sale_id } = await sell('3');
  const back = await owner.post('/returns', { sale_id, items: [{ product_id, qty: '2' }] });
  server.pass({ minutes: 1 });
  await sell('4');
  const takeBack = () => owner.post(`/returns/${back.id}/reverse`, {});
  await expect(takeBack()).rejects.toThrow('Count what is left of it first, then take this back.');
  server.pass({ minutes: 1 });
  await owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, counted_qty: '0' }] });
  server.pass({ minutes: 1 });
  await takeBack();
  expect((await owner.get(`/products/${product_id}`)).stock_qty).toBe('0');
  await expectAgreement(owner);
});
