/*
 * Buys goods and services on a test server, directly or through orders, and follows the effects
 * into stock, tax, supplier debt and cash. Most steps post a document and then compare its answer,
 * or the ledger balances, with figures worked out by hand. Numbers such as BILL-000001 run in
 * order within a test, so adding a purchase in the middle shifts the ones expected after it. Many
 * writes are sent twice on purpose, because a repeat must give back the first result and book
 * nothing more.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { purchaseConfirmation } from '../../public/services/purchase-values.ts';
import { type Answer, type Client, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { balances, expectAgreement, proved } from './proved.ts';

/** A shop that also buys from a mill. */
async function openBuyingShop(owner: Client) {
  // The shop starts with stock worth 2000.00, which is part of the stock balances expected below.
  const shop = await openShop(owner);
  const mill = await owner.post('/suppliers', { name: 'Ravi Mills' });
  // Each call makes a new id, so two calls are two purchases; to test a repeat, keep the object
  // and post it again. By default it is 3 at 100 plus 10% tax, 330 in all. Fields passed in
  // replace the defaults whole, items included.
  const body = (more: object = {}) => ({
    id: randomUUID(),
    currency: 'PKR',
    supplier_id: mill.id,
    purchase_date: '2026-03-10',
    tax_rate_ppm: 100_000,
    items: [{ product_id: shop.rice, qty: '3', unit_cost: '100' }],
    service_items: [],
    discount: '0',
    notes: '',
    ...more,
  });
  return { ...shop, mill: mill.id, body };
}

test('a purchase brings goods and services with one discount, one tax and what was paid at once', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['services'] });
  const accounts = await owner.get('/accounts');
  const transport = accounts.find((one: Answer) => one.code === '6300');
  const [cash] = await owner.get('/payment-sources');
  const { rice, body, mill } = await openBuyingShop(owner);
  const service = await owner.post('/services', { name: 'Freight', pricing_model: 'quote' });
  // The discount of 40 is shared by value over 300 of rice and 100 of freight: 30 and 10, which
  // leaves 270 and 90.
  const purchase = body({
    service_items: [{ service_id: service.id, qty: '1', unit_cost: '100', expense_account_id: transport.id }],
    discount: '40',
    due_date: '2026-04-09',
    supplier_bill_no: 'RM-7',
    initial_payment: { id: randomUUID(), amount: '96', cash_account_id: cash.id, payment_method: 'cash' },
  });
  const saved = await proved(owner, '/purchases', purchase);
  expect(purchaseConfirmation(saved, purchase.id, 'PKR', '2026-03-10')).toBe('BILL-000001');
  // 400 less 40 is 360, with a tenth of it as tax.
  expect(saved).toMatchObject({
    total: '396.00',
    paid: '96.00',
    outstanding: '300.00',
    due_date: '2026-04-09',
    initial_payment: { status: 'posted', amount: '96.00', cash_account_id: cash.id },
    items: [
      { product_id: rice, qty_exact: '3', amount: '270.00' },
      { service_id: service.id, amount: '90.00' },
    ],
  });
  // The helper has already sent this body twice; a further repeat must also name the same purchase
  // and say that it is one.
  expect(await owner.post('/purchases', purchase)).toMatchObject({ id: purchase.id, replayed: true });
  // The number is stored without the spaces around it, and changing it touches neither the total
  // nor the due date.
  expect(
    await owner.put(`/purchases/${purchase.id}/supplier-bill`, { supplier_bill_no: ' RM-8 ' }),
    'the number of the paper may come later',
  ).toMatchObject({ supplier_bill_no: 'RM-8', due_date: '2026-04-09', total: '396.00' });
  // Stock is the opening 2000 plus 270, freight goes to its expense account, tax is 36, and the
  // supplier is owed 396 less the 96 paid.
  expect(await balances(owner, '1200', '6300', '1300', '2000')).toEqual(['2270.00', '90.00', '36.00', '-300.00']);

  // With its payments included, the reversal also voids the 96 and puts it back into cash, so the
  // accounts return to where they began. The payment stays listed as void.
  await proved(owner, `/purchases/${purchase.id}/reverse`, { id: randomUUID(), with_payments: true });
  expect(await balances(owner, '1200', '6300', '1300', '2000', '1000')).toEqual(['2000.00', '0', '0', '0', '0']);
  expect((await owner.get(`/suppliers/${mill}/payments`)).rows).toMatchObject([{ status: 'void', amount: '96.00' }]);
  await expect(
    owner.put(`/purchases/${purchase.id}/supplier-bill`, { supplier_bill_no: 'RM-9' }),
  ).rejects.toMatchObject({ code: 'DOCUMENT_VOID' });
});

test('goods whose price nobody has typed are offered at what they cost the last time', async ({ server }) => {
  const owner = await server.signUp();
  const { body } = await openBuyingShop(owner);
  const { id: soap } = await owner.post('/products', { name: 'Soap', selling_price: '90' });
  const buy = (unit_cost: string) =>
    owner.post('/purchases', body({ items: [{ product_id: soap, qty: '3', unit_cost }] }));
  // The wrong price is bought second, so it is the last one until its purchase is reversed; then
  // the offer falls back to 60.
  await buy('60');
  const wrong = await buy('6');
  const told = async () => (await owner.get('/products?q=Soap&status=active'))[0];
  expect(await told()).toMatchObject({ purchase_price_exact: '0.00', last_price: '6.00' });
  await owner.post(`/purchases/${wrong.id}/reverse`, {});
  expect(await told()).toMatchObject({ last_price: '60.00' });
  // A typed purchase price ends the offer: the field is then absent, not empty.
  await owner.put(`/products/${soap}`, { ...(await told()), purchase_price: '65' });
  expect(await told()).not.toHaveProperty('last_price');
});

test('a purchase whose answer was lost is known again, though its tax rate was put right since', async ({ server }) => {
  const owner = await server.signUp();
  const { body } = await openBuyingShop(owner);
  const rate = { tax_code: 'STDP', valid_from: '2026-01-01' };
  await owner.post('/tax/rates', { ...rate, rate_percent: '18' });
  // 300 with 18% is 354. Worked out again at the later 10% it would be 330, so the total in the
  // last check shows that the stored purchase is given back.
  const purchase = body({ tax_code: 'STDP', tax_rate_ppm: 180_000, initial_payment: { amount: '50' } });
  await owner.post('/purchases', purchase);
  await owner.post('/tax/rates', { ...rate, rate_percent: '10' });
  expect(await owner.post('/purchases', purchase)).toMatchObject({ replayed: true, total: '354.00', paid: '50.00' });
});

test('what is paid with a purchase is paid once, also when nobody gave the payment an id', async ({ server }) => {
  const owner = await server.signUp();
  const { body } = await openBuyingShop(owner);
  // The helper posts this body twice. A payment booked on both would leave cash at -100.00.
  await proved(owner, '/purchases', body({ initial_payment: { amount: '50' } }));
  expect(await balances(owner, '1000')).toEqual(['-50.00']);
});

test('an order is billed at the prices that were meant, no more comes than was ordered, and its goods stay', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01', mode: 'inclusive' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', purchase_price: '118', min_stock: '5' });
  // As the reorder desk sends it: the price is that of the item, tax and all.
  const order = await owner.post('/purchase-orders', {
    supplier_id,
    items: [{ product_id, qty: '10', unit_price: '118' }],
  });
  // An open order is enough to keep an item from being deleted, even before any of it has come.
  await expect(owner.delete(`/products/${product_id}`)).rejects.toMatchObject({ code: 'PRODUCT_IN_USE' });
  const line = (qty_receiving: string) => ({ order_line_id: order.items[0].id, qty_receiving });
  const receive = (...items: object[]) => owner.post(`/purchase-orders/${order.id}/receive`, { items });
  // Both lines point to the same order line. Each 6 fits within 10 alone, so the check must add
  // them up to 12. The refused receipt must take in nothing, or the 6 and 4 that follow would not
  // fit.
  await expect(receive(line('6'), line('6'))).rejects.toMatchObject({ code: 'RECEIPT_EXCEEDS_ORDER' });
  // 10 at 118 with the tax inside is 1180, of which 180 is tax. Adding 18% on top would bill the
  // tax twice.
  expect(await receive(line('6'), line('4'))).toMatchObject({ total: '1180.00', tax_amount: '180.00' });
});

test('whoever enters the paper of goods that a colleague received on an order is told, and the other way round', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { body, mill, rice } = await openBuyingShop(owner);
  // An answer without warnings counts as an empty list, so tests can compare with [] whether or
  // not the field is there.
  const numbersOf = ({ warnings = [] }: Answer) =>
    warnings.flatMap(({ matches }: Answer) => matches.map((one: Answer) => one.number));
  const items = [{ product_id: rice, qty: '3', unit_cost: '100' }];
  // Each call places its own order and receives on it, so the receipts are separate deliveries and
  // not parts of one.
  const receive = async (qty_receiving = '3') => {
    const order = await owner.post('/purchase-orders', { supplier_id: mill, items });
    const lines = [{ order_line_id: order.items[0].id, qty_receiving }];
    return numbersOf(await owner.post(`/purchase-orders/${order.id}/receive`, { items: lines }));
  };
  const enter = async (more: object = {}) => numbersOf(await owner.post('/purchases', body(more)));
  expect(await receive()).toEqual([]);
  expect(await receive(), 'two deliveries').toEqual([]);
  // The date differs by a day from the default and there is a paper number, yet both receipts are
  // named, since either could be the same goods. The warning does not stop the entry: it becomes
  // BILL-000003.
  expect(await enter({ purchase_date: '2026-03-09', supplier_bill_no: 'RM-7' })).toEqual([
    'BILL-000001',
    'BILL-000002',
  ]);
  expect(await enter({ items: [{ ...items[0], qty: '4' }] }), 'other goods').toEqual([]);
  // Only the entered paper is named. The two earlier receipts hold the same goods but are left
  // out, as deliveries are not held against each other.
  expect(await receive()).toEqual(['BILL-000003']);
  expect(await receive('2')).toEqual([]);
});

test('whoever enters a bill of a supplier twice is told', async ({ server }) => {
  const owner = await server.signUp();
  const { body, mill, rice } = await openBuyingShop(owner);
  const numbersOf = ({ warnings = [] }: Answer) =>
    warnings.flatMap(({ matches }: Answer) => matches.map((one: Answer) => one.number));
  const buy = async (more: object) => numbersOf(await owner.post('/purchases', body(more)));
  expect(await buy({ supplier_bill_no: 'RM-7' })).toEqual([]);
  // The same goods at the same total raise no warning here, because the two papers carry different
  // numbers.
  expect(await buy({ supplier_bill_no: 'RM-8' })).toEqual([]);
  // Numbers are compared without regard to case or outer spaces. Only the first purchase matches,
  // though the second has the same goods and total.
  expect(await buy({ supplier_bill_no: ' rm-7' })).toEqual(['BILL-000001']);
  const { id: account_id } = (await owner.get('/accounts')).find((one: Answer) => one.code === '6000');
  const terms = { party_id: mill, issue_date: '2026-03-09', due_date: '2026-03-20', currency: 'PKR' };
  // Makes a bill in the other list and posts it. The warnings are read from the answer to the
  // posting, not from that to the draft.
  const enter = async (unit_price: string, more: object = {}) => {
    const line = { description: 'Rice', quantity: '1', unit_price, account_id };
    const bill = await owner.post('/bills', { ...terms, items: [line], ...more });
    return numbersOf(await owner.post(`/bills/${bill.id}/post`, {}));
  };
  expect(await enter('500')).toEqual([]);
  const items = [{ product_id: rice, qty: '1', unit_cost: '500' }];
  // With the tax set to 0 the purchase comes to 500, like the bill just posted. Neither has a
  // paper number, so the match rests on other things than that, and a day between the dates does
  // not prevent it.
  expect(await buy({ items, tax_rate_ppm: 0 })).toEqual(['SBILL-000001']);
  // Nor may the number come in by the other list.
  expect(await enter('30', { po_reference: 'RM-8' })).toEqual(['BILL-000002']);
  expect(await buy({ supplier_bill_no: 'rm-8' })).toEqual(['BILL-000002', 'SBILL-000002']);
  const ordered = { supplier_id: mill, items: [{ product_id: rice, qty: '2', unit_cost: '5' }] };
  const { order_no: po_reference } = await owner.post('/purchase-orders', ordered);
  // The reference is now the number of the shop's own order. Several bills may belong to one
  // order, so sharing it, even with equal amounts, must not warn.
  for (const _ of [1, 2]) expect(await enter('40', { po_reference }), 'two bills for one order').toEqual([]);
});

test('goods go back at what they had cost, and no more than came', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, body, till } = await openBuyingShop(owner);
  const purchase = await owner.post('/purchases', body());
  // A new id for each call keeps the second return from being taken as a repeat of the first.
  const goods = (qty: string) => ({
    id: randomUUID(),
    purchase_id: purchase.id,
    return_date: '2026-03-10',
    reason: 'Damp',
    items: [{ product_id: rice, qty }],
  });
  const back = await proved(owner, '/purchase-returns', goods('2'));
  expect(back).toMatchObject({ return_no: 'PRN-000001', type: 'supplier', total: '220.00' });
  // Of the 3 bought, 2 have gone back, so 1.5 is more than the 1 that remains.
  await expect(owner.post('/purchase-returns', goods('1.5'))).rejects.toMatchObject({ code: 'RETURN_EXCEEDS_SOURCE' });
  // While a return stands on it, the purchase cannot be reversed.
  await expect(owner.post(`/purchases/${purchase.id}/reverse`, {})).rejects.toMatchObject({ code: 'DOCUMENT_IN_USE' });
  expect(await owner.get(`/purchases/${purchase.id}`)).toMatchObject({ outstanding: '110.00' });
  // Stock is 2000 + 300 - 200, tax is 30 - 20, and 330 - 220 is still owed.
  expect(await balances(owner, '1200', '1300', '2000')).toEqual(['2100.00', '10.00', '-110.00']);

  await proved(owner, `/purchase-returns/${back.id}/reverse`, { id: randomUUID(), reason: 'They sent it again' });
  expect(await balances(owner, '1200', '2000')).toEqual(['2300.00', '-330.00']);
  expect(await owner.get(`/purchases/${purchase.id}`)).toMatchObject({ outstanding: '330.00' });
  const changes = (await till.pull()).filter(({ entity_type }) => entity_type === 'return');
  // The till gets the return twice, as posted and then as void, in that order. The quantity stays
  // in the void one.
  expect(changes.map(({ payload }) => [payload.direction, payload.status, payload.items[0].qty])).toEqual([
    ['purchase_return', 'posted', '2'],
    ['purchase_return', 'void', '2'],
  ]);
});

// By the time of the sale there are 10 at 100 and 8 at 130, worth 2040. Selling 12 costs 1000 +
// 260 under FIFO and 1040 + 400 under LIFO; WAC takes 12/18 of 2040, which is 1360. What is left
// is 2040 less that cost.
test.for([
  ['FIFO', '1260.00', '780.00'],
  ['LIFO', '1440.00', '600.00'],
  ['WAC', '1360.00', '680.00'],
] as const)(
  '%s: stock, tax and debts are right from the order to its payment',
  async ([method, cost, left], { server }) => {
    const owner = await server.signUp();
    await owner.put('/settings/costing-method', { costing_method: method });
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01' });
    const { id: product_id } = await owner.post('/products', { name: 'Rice', selling_price: '200' });
    const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
    const steps: string[][] = [];
    // Checks at each stage that the lists of customers, suppliers and stock agree with the ledger,
    // then keeps the balances. They are compared together at the end, so the order of the calls is
    // the order of the expected rows.
    const look = async () => {
      await expectAgreement(owner);
      steps.push(await balances(owner, '1200', '1300', '2000', '5000'));
    };
    const order = await owner.post('/purchase-orders', {
      supplier_id,
      order_date: '2026-03-01',
      tax_code: 'STD',
      items: [{ product_id, qty: '10', unit_price: '100' }],
    });
    const receive = (qty_receiving: string, purchase_date: string) =>
      proved(owner, `/purchase-orders/${order.id}/receive`, {
        id: randomUUID(),
        currency: 'PKR',
        purchase_date,
        items: [{ order_line_id: order.items[0].id, qty_receiving }],
      });
    const first = await receive('4', '2026-03-09');
    await look();
    // The new rate starts between the two receipts. Tax follows the date of the receipt and not
    // that of the order: 400 at 18% is 72, and 600 at 17% adds 102.
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', valid_from: '2026-03-10' });
    await receive('6', '2026-03-10');
    await look();
    // What is bought next is dearer.
    const terms = { supplier_id, purchase_date: '2026-03-10', tax_code: 'STD', price_mode: 'exclusive' };
    const dearer = await owner.post('/purchases', { ...terms, items: [{ product_id, qty: '10', unit_cost: '130' }] });
    await look();
    // The goods go back at the 130 they were bought for, under WAC too: stock falls by 260 and tax
    // by 44.20, for all three methods.
    await proved(owner, '/purchase-returns', {
      id: randomUUID(),
      purchase_id: dearer.id,
      return_date: '2026-03-10',
      reason: 'Damp',
      items: [{ product_id, qty: '2' }],
    });
    await look();
    await owner.post('/sales', { sale_date: '2026-03-10', items: [{ product_id, qty: '12', unit_price: '200' }] });
    await look();
    // Pays the first receipt in full, 472.00, so only the debt changes in the last row.
    await owner.post(`/purchases/${first.id}/pay`, { id: randomUUID(), amount: first.total });
    await look();
    expect(steps).toEqual([
      ['400.00', '72.00', '-472.00', '0'],
      ['1000.00', '174.00', '-1174.00', '0'],
      ['2300.00', '395.00', '-2695.00', '0'],
      ['2040.00', '350.80', '-2390.80', '0'],
      [left, '350.80', '-2390.80', cost],
      [left, '350.80', '-1918.80', cost],
    ]);
  },
);

test('work that is priced for each job is ordered, and a receipt under a known id takes in nothing else', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['services'] });
  const accounts: Answer[] = await owner.get('/accounts');
  const expense_account_id = accounts.find(({ type }) => type === 'Expense')?.id;
  const { id: service_id } = await owner.post('/services', { name: 'Freight', pricing_model: 'quote' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  // Its list has no price for it.
  const line = { service_id, expense_account_id, qty: '3', unit_price: '50', unit_cost: '' };
  const order = await owner.post('/purchase-orders', { supplier_id, items: [line] });
  const id = randomUUID();
  // The id is fixed outside, so each call claims to be the same receipt. The same content is
  // answered as a repeat; another quantity under that id is a conflict, and the order still counts
  // 1 received.
  const receive = (qty_receiving: string) =>
    owner.post(`/purchase-orders/${order.id}/receive`, {
      id,
      items: [{ order_line_id: order.items[0].id, qty_receiving }],
    });
  expect(await receive('1')).toMatchObject({ totalMinor: '5000', replayed: false });
  expect(await receive('1')).toMatchObject({ totalMinor: '5000', replayed: true });
  await expect(receive('2')).rejects.toMatchObject({ status: 409 });
  expect((await owner.get(`/purchase-orders/${order.id}`)).total_received).toBe('1');
});

test('what is ordered without a tax code is taxed as suppliers charge, at the price of the last bill', async ({
  server,
}) => {
  const owner = await server.signUp();
  const rate = { rate_percent: '18', valid_from: '2026-01-01' };
  await owner.post('/tax/rates', { ...rate, tax_code: 'STD', mode: 'inclusive' });
  await owner.post('/tax/rates', { ...rate, tax_code: 'STDP', mode: 'exclusive' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  // The high minimum keeps the item on the reorder list after 10 and then 4 have come in, so there
  // is still a row to read in the second round.
  const { id: product_id } = await owner.post('/products', { name: 'Rice', purchase_price: '90', min_stock: '50' });
  const ordered = async () => {
    const [{ purchase_price }] = await owner.get('/reorder');
    const order = await owner.post('/purchase-orders', {
      supplier_id,
      items: [{ product_id, qty: '10', unit_price: purchase_price }],
    });
    const items = [{ order_line_id: order.items[0].id, qty_receiving: '10' }];
    const { total } = await owner.post(`/purchase-orders/${order.id}/receive`, { items });
    return { purchase_price, total };
  };
  // No tax code is sent, and the exclusive rate is the one used: 10 at 90 is 900, plus 162. The
  // inclusive one would have left the total at 900.
  expect(await ordered()).toEqual({ purchase_price: '90.00', total: '1062.00' });
  // The last price held its tax, and a part of the bill was taken off.
  const items = [{ product_id, qty: '4', unit_cost: '118' }];
  const held = { supplier_id, items, discount: '47.20', tax_code: 'STD', price_mode: 'inclusive' };
  expect(await owner.post('/purchases', held)).toMatchObject({ total: '424.80' });
  // 118 less its tax is 100. The discount is left out: 424.80 without tax is 360, or 90 each,
  // which would look just like the old price.
  expect(await ordered()).toEqual({ purchase_price: '100.00', total: '1180.00' });
});
