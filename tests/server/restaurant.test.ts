/*
 * Takes a restaurant through its day over the API: orders are taken, cooked, served and settled
 * into a cashier's till, and at settlement they become sales with stock, tax and ledger entries.
 * Each test opens its own house with an owner, a cashier and a waiter, and most build on the same
 * lunch and the same payment, so their sums recur throughout. An order carries a version that
 * rises with each change, and a request has to name the current one. Requests that should succeed
 * mostly go through done, which also runs the pages' own check; refusals are posted directly.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { readDishTax } from '../../public/components/operations/due-tax.ts';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import { type Answer, type Client, type TestServer, test } from './harness.ts';
import { balances, expectAgreement } from './proved.ts';

/** Tea at 80.50 and biryani, two tables, and the people of the house. */
async function openRestaurant(server: TestServer, { tables = 2, opening_qty = '100' } = {}) {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['restaurant'] });
  const [cashier, waiter] = [await server.hire(owner, 'cashier'), await server.hire(owner, 'employee')];
  const dish = async (name: string, unit_price: string) => {
    // The goods sell at 1 while the menu has its own price, so a sum built on the wrong one of the
    // two would show at once.
    const goods = { name, opening_qty, purchase_price: '50', selling_price: '1' };
    const { id: product_id } = await owner.post('/products', goods);
    return (await done(owner, '/menu', { name, product_id, unit_price })).id as string;
  };
  const menu = { tea: await dish('Tea', '80.5'), biryani: await dish('Biryani', '450') };
  const seats: string[] = [];
  // The tables are made one after another, so that T1, T2 and so on follow the order of the ids
  // returned.
  for (let no = 1; no <= tables; no++) seats.push((await done(owner, '/tables', { name: `T${no}`, seats: 4 })).id);
  return { owner, cashier, waiter, menu, tables: seats };
}

/** Asks as the pages do, which want the answer to prove it. */
async function done(client: Client, path: string, body: object): Promise<Answer> {
  const answer = await client.post(path, body);
  // The answer goes through the same confirmation as in the browser, together with the path and
  // body that were sent. A change to an answer's shape can therefore break these tests as well as
  // the pages.
  confirmResult(answer, { path, body }, () => '');
  return answer;
}

/**
 * Tea stands on two lines on purpose, since equal dishes with different notes must stay apart. The
 * net is 1.5 x 80.50 + 2 x 450 + 80.50 = 120.75 + 900 + 80.50 = 1101.25. Without a table the key
 * is left out altogether.
 */
const lunch = (menu: Record<'tea' | 'biryani', string>, table_id?: string) => ({
  title: 'Lunch',
  ...(table_id && { table_id }),
  lines: [
    { menu_id: menu.tea, quantity: '1.50', preparation_note: 'No sugar' },
    { menu_id: menu.biryani, quantity: '2' },
    { menu_id: menu.tea, quantity: '1' },
  ],
});

async function serve(waiter: Client, id: string) {
  // Expects a fresh order at version 1. The four steps send versions 1 to 4 and leave it at 5, the
  // version that payment names. They have to run in this order, and the two kitchen steps have a
  // path of their own.
  for (const [at, status] of ['sent', 'preparing', 'ready', 'served'].entries()) {
    const road = ['preparing', 'ready'].includes(status) ? 'kitchen' : 'status';
    await done(waiter, `/orders/${id}/${road}`, { expected_version: at + 1, status, reason: 'Next' });
  }
}

/**
 * Fits a lunch that was served without any other change. Net 1101.25 and tax 100 make 1201.25, so
 * 1300 in cash gives 98.75 change. Terms come last and replace any of these fields.
 */
const payment = (session_id: string, terms: object = {}) => ({
  expected_version: 5,
  session_id,
  sale_date: '2026-03-10',
  expected_net: '1101.25',
  payment_method: 'cash',
  tendered: '1300',
  tax_code: 'STD',
  tax_amount: '100',
  ...terms,
});

test('an evening: every order of twelve tables is cooked, billed and paid once', async ({ server }) => {
  const { owner, cashier, waiter, menu, tables } = await openRestaurant(server, { tables: 12 });
  const { id: till } = await cashier.post('/cashier-sessions');
  const orders: string[] = [];
  for (const [at, table] of tables.entries()) {
    orders.push((await done(at % 2 ? waiter : cashier, '/orders', lunch(menu, table))).id);
  }
  // Each table shows its own order, in the order in which the tables were made.
  expect((await waiter.get('/tables?limit=20&offset=0')).map((row: Answer) => row.order_id)).toEqual(orders);
  expect(await waiter.get('/kitchen')).toEqual([]);
  // Each lunch takes two biryani and 2.5 tea. Twelve of them speak for 24 and 30 of the 100 in
  // stock, though nothing has left it yet.
  const left = (await waiter.get('/menu')).map((item: Answer) => [item.name, item.left]);
  expect(left, 'what others have ordered is spoken for').toEqual([
    ['Biryani', '76'],
    ['Tea', '70'],
  ]);
  // The orders move through the kitchen side by side, while the steps within one order still wait
  // for each other.
  await Promise.all(orders.map((id) => serve(waiter, id)));
  expect(await balances(owner, '1000', '4000'), 'nothing is posted before the till').toEqual(['0', '0']);

  for (const id of orders) {
    const answer = await done(cashier, `/orders/${id}/settle`, payment(till));
    expect(answer).toMatchObject({ total_minor: '120125', change_minor: '9875', invoice_no: expect.any(String) });
    // The same request from the same till gets the first answer again, with no second sale. The
    // owner's other till below is a new attempt and is refused.
    expect(await done(cashier, `/orders/${id}/settle`, payment(till)), 'asked again').toEqual(answer);
  }
  const { id: other } = await owner.post('/cashier-sessions');
  const twice = owner.post(`/orders/${orders[0]}/settle`, payment(other));
  await expect(twice, 'from another screen').rejects.toMatchObject({ code: 'ALREADY_BILLED' });
  // Twelve bills of 1201.25 make 14415.00 in cash, and twelve nets of 1101.25 make 13215.00 in
  // sales. The tax of 1200 is in neither sum of sales.
  expect(await balances(owner, '1000', '4000')).toEqual(['14415.00', '-13215.00']);
  // The stock now equals what the menu showed as left before: what was spoken for has become sold
  // and is not taken off twice.
  const stock = (await owner.get('/products')).map(({ name, stock_qty }: Answer) => [name, stock_qty]);
  expect(stock).toEqual([
    ['Biryani', '76'],
    ['Tea', '70'],
  ]);
  await expectAgreement(owner);
  expect(await owner.get('/sales')).toHaveLength(12);
  expect((await waiter.get('/tables')).every((row: Answer) => row.order_id === null)).toBe(true);
  // Settling is a change like the others and raises the version from 5 to 6.
  expect(await owner.get(`/orders/${orders[0]}`)).toMatchObject({
    status: 'settled',
    version: 6,
    net_minor: '110125',
    table: { name: 'T1' },
    terms: [
      { name: 'Tea', quantity: '1.5', unit_minor: '8050', preparation_note: 'No sugar' },
      { name: 'Biryani', quantity: '2', unit_minor: '45000', preparation_note: '' },
      { name: 'Tea', quantity: '1' },
    ],
    settlement: { status: 'posted', total_minor: '120125', payment_method: 'cash', change_minor: '9875' },
  });
});

test('an order is paid as it was reviewed, into an open till, by whom the till is for', async ({ server }) => {
  const { owner, cashier, waiter, menu } = await openRestaurant(server);
  const { id } = await done(waiter, '/orders', lunch(menu));
  expect(await cashier.get('/cashier-sessions/current')).toMatchObject({ id: null });
  const { id: till } = await cashier.post('/cashier-sessions');
  // Opening a till while one is open gives the same one back, so a cashier has one at a time.
  expect(await cashier.post('/cashier-sessions')).toMatchObject({ id: till, session_no: 'TILL-000001' });
  // Uses the first till unless the terms name another, which matters below once that till is
  // closed.
  const settle = (terms?: object, client = cashier) => client.post(`/orders/${id}/settle`, payment(till, terms));
  await expect(settle({ expected_version: 1 })).rejects.toMatchObject({ code: 'ORDER_NOT_SERVED' });
  await serve(waiter, id);
  // What was eaten is paid for, also where the book says that the rest was delivered to others.
  const [tea] = await owner.get('/menu?q=tea');
  const order = { items: [{ product_id: tea.product_id, ordered_qty: '99', unit_price: '60' }] };
  const { id: delivered } = await owner.post('/customer-pos', order);
  // Of the 100 teas, 99 leave with this delivery. One is left, fewer than the 2.5 on the order,
  // and the order must still be payable.
  await owner.post(`/customer-pos/${delivered}/deliver`, { items: [{ product_id: tea.product_id, qty: '99' }] });

  // Each case changes one field of a good payment. The version is one behind, the net one minor
  // unit off, and the cash one unit short of 1201.25. By bank the sum must be exact, so the usual
  // 1300 is refused, and tax may not be negative.
  for (const [terms, code] of [
    [{ expected_version: 4 }, 'RECORD_CHANGED'],
    [{ expected_net: '1101.24' }, 'AMOUNT_CHANGED'],
    [{ tendered: '1201.24' }, 'TENDER_MISMATCH'],
    [{ payment_method: 'bank' }, 'TENDER_MISMATCH'],
    [{ tax_amount: '-1' }, 'INVALID_AMOUNT'],
  ] as const) {
    await expect(settle(terms), code).rejects.toMatchObject({ code });
  }
  await expect(settle({}, waiter)).rejects.toMatchObject({ code: 'FORBIDDEN' });
  // Even the owner can't pay into the cashier's till, and the answer is the same as for a closed
  // one.
  await expect(settle({}, owner), "another one's till").rejects.toMatchObject({ code: 'SESSION_CLOSED' });
  await cashier.post(`/cashier-sessions/${till}/close`);
  await expect(settle()).rejects.toMatchObject({ code: 'SESSION_CLOSED' });
  expect(await owner.get('/sales')).toEqual([]);

  const { id: next } = await cashier.post('/cashier-sessions');
  // The session given here replaces the closed till that payment is called with, and the sum
  // tendered is the exact total.
  const bank = { session_id: next, payment_method: 'bank', tendered: '1201.25' };
  const { sale_id } = await done(cashier, `/orders/${id}/settle`, payment(till, bank));
  expect(await cashier.get(`/sales/${sale_id}/print`), 'names whose receipt it is').toMatchObject({
    customer_name: 'Lunch',
  });
  const taken = { cash_minor: '0', bank_minor: '120125', currency: 'PKR' };
  expect(await cashier.get('/cashier-sessions/current')).toMatchObject(taken);
  const [{ product_id }] = await owner.get('/menu?q=biryani');
  // One biryani gives back 450 and its 40.87 share of the tax of 100, so the till falls from
  // 1201.25 to 710.38.
  const back = await owner.post('/returns', { sale_id, items: [{ product_id, qty: '1' }] });
  const current = await cashier.get('/cashier-sessions/current');
  expect(current, 'a dish was given back with its tax').toMatchObject({ bank_minor: '71038' });
  await owner.post(`/returns/${back.id}/reverse`, {});
  // The return is reversed first, then the sale itself. The till goes to 0, while the order stays
  // settled with a void settlement, and that is what lets it be paid again.
  await owner.post(`/sales/${sale_id}/reverse`, {});
  expect(await cashier.get('/cashier-sessions/current')).toMatchObject({ bank_minor: '0' });
  expect(await owner.get(`/orders/${id}`)).toMatchObject({ status: 'settled', settlement: { status: 'void' } });
  // The order is at version 6 since it was settled, so a request that still names version 5 is
  // refused.
  await expect(settle({ session_id: next })).rejects.toMatchObject({ status: 409 });

  const count = (qty_delta: string) =>
    owner.post('/stock-adjustments', { reason: 'Counted', items: [{ product_id, qty_delta }] });
  // With the sale reversed there are 100 biryani again. Taking 99 off leaves one, and the order
  // needs two, so paying anew has to say what is short and who can put it right.
  await count('-99');
  await expect(settle({ session_id: next, expected_version: 6 }), 'who can help').rejects.toMatchObject({
    message: expect.stringMatching(/Biryani.*left: 1\. The owner or a manager/),
  });
  await count('99');

  // The guests had paid in cash: the order is paid again, once.
  expect(await owner.get('/orders')).toMatchObject([{ id, status: 'settled', billing_status: 'void' }]);
  const anew = payment(next, { expected_version: 6 });
  const paid = await done(cashier, `/orders/${id}/settle`, anew);
  expect(await done(cashier, `/orders/${id}/settle`, anew), 'asked again').toEqual(paid);
  // Once paid anew, the order can't be paid a third time, not even with the next version number.
  await expect(settle({ session_id: next, expected_version: 7 })).rejects.toMatchObject({ status: 409 });
  expect(await cashier.get('/cashier-sessions/current')).toMatchObject({ cash_minor: '120125', bank_minor: '0' });
  // Their other till had shown what to count before that.
  const close = (cash_minor: string) => cashier.post(`/cashier-sessions/${next}/close`, { cash_minor });
  await expect(close('0')).rejects.toMatchObject({ message: 'TILL-000002 comes to 1201.25 now. Review it again.' });
  const closed = await close('120125');
  expect(await close('120125'), 'asked again').toEqual(closed);
  expect(await owner.get(`/orders/${id}`)).toMatchObject({ status: 'settled', settlement: { status: 'posted' } });
});

test('one order a table, each step once, and nothing from the menu of yesterday', async ({ server }) => {
  // There is no stock at all here, and orders are taken all the same.
  const { owner, waiter, menu, tables } = await openRestaurant(server, { opening_qty: '0' });
  const [first = '', second = ''] = tables;
  const { id } = await done(waiter, '/orders', lunch(menu, first));
  await expect(waiter.post('/orders', lunch(menu, first))).rejects.toMatchObject({ code: 'TABLE_OCCUPIED' });
  const other = { business_type: 'retail', modules: ['inventory', 'pos'] };
  await expect(owner.post('/onboarding', other), 'while they eat').rejects.toMatchObject({ code: 'MODULE_NEEDED' });
  // With an id of its own, the order can be sent twice and stays one. It has no table, so it
  // doesn't collide with the guests at the first one.
  const named = { id: randomUUID(), ...lunch(menu) };
  expect(await done(waiter, '/orders', named), 'asked again').toEqual(await done(waiter, '/orders', named));
  const archiving = { expected_version: 1, reason: 'Broken' };
  await expect(owner.post(`/tables/${first}/archive`, archiving)).rejects.toMatchObject({ code: 'TABLE_OCCUPIED' });

  const move = { expected_version: 1, table_id: second, reason: 'Draught' };
  // The title was chosen by hand and stays Lunch after the move. The move raises the version to 2,
  // so sending it again fails.
  expect(await done(waiter, `/orders/${id}/move`, move)).toMatchObject({ title: 'Lunch', table: { name: 'T2' } });
  await expect(waiter.post(`/orders/${id}/move`, move)).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  // The same request was refused while the guests sat there. That refusal left the table at
  // version 1, so it works unchanged now that they have moved.
  await done(owner, `/tables/${first}/archive`, archiving);
  await expect(waiter.post('/orders', lunch(menu, first))).rejects.toMatchObject({ code: 'TABLE_ARCHIVED' });

  const step = (road: string, status: string) =>
    waiter.post(`/orders/${id}/${road}`, { expected_version: 2, status, reason: 'Now' });
  // Food can't be ready before it was sent, and a kitchen step isn't accepted on the status path.
  // Neither refusal raises the version, so sending with version 2 still works afterwards.
  await expect(step('kitchen', 'ready')).rejects.toMatchObject({ code: 'ORDER_STEP' });
  await expect(step('status', 'preparing')).rejects.toMatchObject({ code: 'INVALID_FIELD' });

  const dearer = { expected_version: 1, unit_price: '500' };
  await expect(waiter.post(`/menu/${menu.biryani}/price`, dearer)).rejects.toMatchObject({ code: 'FORBIDDEN' });
  // The price rises after the order was taken. The order keeps 450 for a biryani, and with it the
  // net of 1101.25.
  await done(owner, `/menu/${menu.biryani}/price`, dearer);
  await step('status', 'sent');
  const ordered = { name: 'Tea', quantity: '1.5', preparation_note: 'No sugar' };
  expect(await waiter.get('/kitchen'), 'at the price of before').toMatchObject([
    { id, net_minor: '110125', terms: [ordered, { name: 'Biryani' }, { name: 'Tea' }] },
  ]);
  await waiter.post(`/orders/${id}/status`, { expected_version: 3, status: 'cancelled', reason: 'Now' });
  expect(await waiter.get('/tables')).toMatchObject([{ id: second, order_id: null }, { id: first }]);

  // Taken without a connection, before the price rose: it is paid as the guests were told, and at no other price.
  const toldAt = async (unit_minor: string) =>
    (await waiter.post('/orders', { title: 'Late', lines: [{ menu_id: menu.biryani, quantity: '1', unit_minor }] }))
      .net_minor;
  // A told price counts if the dish did have it lately: 450 was the price until just now. It never
  // cost 1.00, so the second order gets the current 500.
  expect([await toldAt('45000'), await toldAt('100')]).toEqual(['45000', '50000']);
  server.pass({ days: 8 });
  // Eight days later the old price is no longer accepted. The order is taken even so, at the price
  // of now.
  expect(await toldAt('45000')).toBe('50000');

  const third = (await done(owner, '/tables', { name: 'T3', seats: 2 })).id;
  // Titled like its table, unlike the lunch above. Such a title follows the guests to the next
  // table, where one chosen freely stays.
  const seated = { ...lunch({ ...menu, tea: menu.biryani }, second), title: 'T2' };
  const { id: guests } = await done(waiter, '/orders', seated);
  const moved = await done(waiter, `/orders/${guests}/move`, { ...move, table_id: third });
  expect(moved.title, 'called as its table').toBe('T3');

  // Guests may be eating it.
  const [{ product_id: dish }] = await owner.get('/menu');
  await expect(owner.delete(`/products/${dish}`)).rejects.toMatchObject({ code: 'PRODUCT_IN_USE' });
  await done(owner, `/menu/${menu.tea}/archive`, archiving);
  await expect(waiter.post('/orders', lunch(menu))).rejects.toMatchObject({ code: 'MENU_ITEM_ARCHIVED' });
  const eaten = { title: 'Eaten offline', lines: [{ menu_id: menu.tea, quantity: '1', unit_minor: '8050' }] };
  // An archived dish can still be entered with the price it was told at, since it may have been
  // eaten before the device came back. Without such a price it is refused, and after eight days it
  // is refused with one too.
  expect(await done(waiter, '/orders', eaten)).toMatchObject({ net_minor: '8050' });
  server.pass({ days: 8 });
  await expect(waiter.post('/orders', eaten)).rejects.toMatchObject({ code: 'MENU_ITEM_ARCHIVED' });
});

test('the tax of an order is that of the day; what guests have paid already stands as it was charged', async ({
  server,
}) => {
  const { owner, cashier, waiter, menu } = await openRestaurant(server);
  // Exclusive tax comes on top of the menu price, inclusive tax is contained in it. The dates
  // matter because each payment here bears the sale date 2026-03-10.
  const rate = (rate_percent: string, valid_from: string, mode = 'exclusive', tax_code = 'STD') =>
    owner.post('/tax/rates', { tax_code, rate_percent, valid_from, mode });
  await rate('5', '2026-03-01');
  const [tea] = await owner.get('/products?search=Tea');
  await owner.put(`/products/${tea.id}`, { ...tea, tax_class: 'zero' });
  // By now the biryani costs more than the menu says. Its guests have eaten it.
  const [biryani] = await owner.get('/products?search=Biryani');
  const supplier = await owner.post('/suppliers', { name: 'Market' });
  const bought = { items: [{ product_id: biryani.id, qty: '1000', unit_cost: '900' }] };
  // A biryani now costs 900 and sells for 450. Settling below must go through all the same.
  await owner.post('/purchases', { supplier_id: supplier.id, purchase_date: '2026-03-09', ...bought });
  const { id: session_id } = await cashier.post('/cashier-sessions');
  // Each call makes a fresh lunch, serves it and returns the path to settle it, since an order can
  // be paid once.
  const served = async () => {
    const { id } = await done(waiter, '/orders', lunch(menu));
    await serve(waiter, id);
    return `/orders/${id}/settle`;
  };
  const paid = (tax_amount: string, terms = {}) => payment(session_id, { tax_amount, ...terms });

  const path = await served();
  // Tea is at zero tax, so the two biryani alone are taxable: 900.00, which at 5% makes 45.
  expect((await owner.get(path.replace('/settle', ''))).taxable_minor).toBe('90000');
  expect(await waiter.get('/menu'), 'for tills without a connection').toMatchObject([
    { name: 'Biryani', is_taxable: true },
    { name: 'Tea', is_taxable: false },
  ]);
  // No tax at all, 5% of the whole 1101.25, and one minor unit too much: each is refused, so the
  // sum has to match exactly.
  for (const tax of ['0', '55.06', '45.01'])
    await expect(cashier.post(path, paid(tax)), tax).rejects.toMatchObject({ code: 'TAX_MISMATCH' });
  const { sale_id } = await done(cashier, path, paid('45'));
  const back = await owner.post('/returns', { sale_id, items: [{ product_id: tea.id, qty: '1' }] });
  expect(await owner.get(`/returns/${back.id}`), 'no tax was on the tea').toMatchObject({ total: '80.50' });
  await owner.post(`/returns/${back.id}/reverse`, {});
  // The day's tax would be 45 here too. The 100 stands because the guests have already paid it
  // while the till was offline.
  await done(cashier, await served(), paid('100', { paid_offline: true }));
  // Two lunches make 2202.50 in sales, and the taxes are 45 + 100 = 145. The return was reversed
  // and leaves no trace in either.
  expect(await balances(owner, '4000', '2100')).toEqual(['-2202.50', '-145.00']);

  // Prices that include their tax: the guests pay what the menu says.
  await rate('20', '2026-03-10', 'inclusive');
  // At 20% included, the 900 contain 900 x 20 / 120 = 150. The 180 that would come on top is
  // refused.
  await expect(cashier.post(await served(), paid('180'))).rejects.toMatchObject({ code: 'TAX_MISMATCH' });
  for (const tax of ['0', '150']) {
    const answer = await cashier.post(await served(), paid(tax));
    expect(answer, tax).toMatchObject({ net_minor: '110125', total_minor: '110125' });
  }
  // Both lunches are booked alike, though one was sent with a tax of 0: each adds 1101.25 - 150 =
  // 951.25 to sales and 150 to tax. That gives 2202.50 + 1902.50 = 4105.00 and 145 + 300 = 445.00.
  expect(await balances(owner, '4000', '2100')).toEqual(['-4105.00', '-445.00']);
  await expectAgreement(owner);
});

test('a restaurant that knows only the tax on services charges it on its dishes', async ({ server }) => {
  const { owner, cashier, waiter, menu } = await openRestaurant(server);
  await owner.post('/tax/codes', { code: 'SVC', name: 'Services', tax_type: 'sales' });
  await owner.post('/tax/rates', { tax_code: 'SVC', rate_percent: '16', valid_from: '2026-01-01' });
  const { id: session_id } = await cashier.post('/cashier-sessions');
  const { id } = await done(waiter, '/orders', lunch(menu));
  await serve(waiter, id);
  // The page's own reader finds the code and works out the tax, in minor units as bigint. Its 16%
  // of 1101.25 is 176.20, and the server has to accept that very sum under the same code.
  const { code: tax_code, on } = await readDishTax({ get: (path: string) => cashier.get(path) }, '2026-03-10');
  expect([tax_code, on(110_125n)]).toEqual(['SVC', 17_620n]);
  await done(cashier, `/orders/${id}/settle`, payment(session_id, { tax_code, tax_amount: '176.20' }));
  expect(await balances(owner, '4000', '2100')).toEqual(['-1101.25', '-176.20']);
});

test('guests order again at their table, and change it with all that they have ordered', async ({ server }) => {
  const { cashier, waiter, menu, tables } = await openRestaurant(server);
  const [first = '', second = ''] = tables;
  const { id } = await done(waiter, '/orders', { ...lunch(menu, first), title: 'T1' });
  // Naming an order in joins is what lets a second one onto an occupied table. This body has no
  // id, so posting it twice makes two orders, and the second gets the next free number in its
  // title instead of a duplicate.
  const again = { ...lunch(menu, first), title: 'T1 · 2', joins: id };
  const { id: round } = await done(waiter, '/orders', again);
  const { id: third, title } = await done(waiter, '/orders', again);
  expect(title, 'by another waiter at the same moment').toBe('T1 · 3');
  expect(await waiter.get(`/orders/${id}`)).toMatchObject({ also_open: ['T1 · 2', 'T1 · 3'] });
  await expect(waiter.post('/orders', lunch(menu, first)), 'of others').rejects.toMatchObject({
    code: 'TABLE_OCCUPIED',
  });
  await waiter.post(`/orders/${third}/status`, { expected_version: 1, status: 'cancelled', reason: 'Twice' });
  // Moving one round moves the whole table: the first order becomes T2 and rises to version 2 as
  // well, which the steps below count on.
  await done(waiter, `/orders/${round}/move`, { expected_version: 1, table_id: second, reason: 'Draught' });
  expect(await waiter.get(`/orders/${round}`)).toMatchObject({ title: 'T2 · 2', also_open: ['T2'] });

  const late = { id: randomUUID(), ...again };
  // The body still names the first table and the title T1 · 2. The order it joins decides instead,
  // so the new round lands at T2. Number 3 is free again because the third order was cancelled.
  const { id: fourth, ...followed } = await done(waiter, '/orders', late);
  expect(followed, 'they sit elsewhere by now').toMatchObject({ title: 'T2 · 3', table: { name: 'T2' } });
  expect(await done(waiter, '/orders', late), 'asked again').toMatchObject({ id: fourth });
  const { length: open } = (await waiter.get('/orders')).filter((row: Answer) => row.status === 'open');
  // The first order, the second round and this one are open; sending it twice added nothing.
  expect(open).toBe(3);
  await waiter.post(`/orders/${fourth}/status`, { expected_version: 1, status: 'cancelled', reason: 'No more' });

  // The table is free once all is paid or cancelled.
  const { id: till } = await cashier.post('/cashier-sessions');
  const cancel = { expected_version: 2, status: 'cancelled', reason: 'No more' };
  const seated = async () => (await waiter.get('/tables')).map((row: Answer) => row.order_id);
  for (const [at, status] of ['sent', 'preparing', 'ready', 'served'].entries()) {
    const road = ['preparing', 'ready'].includes(status) ? 'kitchen' : 'status';
    // The same road as in serve, but starting from version 2 because of the move, so the order
    // ends at 6 and not at 5.
    await done(waiter, `/orders/${id}/${road}`, { expected_version: at + 2, status, reason: 'Next' });
  }
  // Two orders are open at this table, and it shows the first. Once that one is paid, the table
  // passes to the other round and stays occupied.
  expect(await seated()).toEqual([null, id]);
  await done(cashier, `/orders/${id}/settle`, payment(till, { expected_version: 6 }));
  expect(await seated(), 'one is paid').toEqual([null, round]);
  expect((await cashier.get(`/orders/${id}`)).rounds, 'and says so').toEqual([{ id: round, title: 'T2 · 2' }]);

  // A device without a connection knows only the order that is paid, and its table.
  await done(waiter, `/orders/${round}/move`, { expected_version: 2, table_id: first, reason: 'Sun' });
  // This joins an order that is already paid and names the table it was paid at. The round still
  // open has moved on to T1, and the new order is seated there with it.
  const afterMove = { ...lunch(menu, second), title: 'T2 · 3', joins: id };
  const { id: last, ...found } = await done(waiter, '/orders', afterMove);
  expect(found, 'with those who paid and moved').toMatchObject({ title: 'T1 · 3', table: { name: 'T1' } });
  await done(waiter, `/orders/${last}/status`, { ...cancel, expected_version: 1 });
  // The round was moved twice, once with the table and once after the payment, so it is at version
  // 3. With it cancelled, nothing is open and both tables are free.
  await done(waiter, `/orders/${round}/status`, { ...cancel, expected_version: 3 });
  expect(await seated()).toEqual([null, null]);
});
