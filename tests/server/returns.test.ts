/*
 * Follows goods and money back through the books: returns from customers and to suppliers, credit
 * notes, refunds and reversed receipts, checked by the exact figures that stay in the ledger. A
 * typical test starts a business, buys and sells, and then undoes some of it. Later calls use the
 * ids that earlier ones answered, so their order within a test matters. Balances are read by
 * account code, with debits positive and credits negative, so tax that is owed shows as -16.00.
 * The ageing tests read the book directly and get minor units, where 5.00 is 500.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { localPartyAging } from '../../packages/database/reads/ageing-party.ts';
import { openBusiness } from '../sync/appliers/devices.ts';
import { type Answer, type Client, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { balances, expectAgreement } from './proved.ts';
import { register, reviewAll } from './register.ts';

/** The harness's clock. */
const day = '2026-03-10';

/**
 * Products are created one after another, so the ids come back in the order of the names and
 * callers can take them apart by position. The name is the sku as well.
 */
async function newProducts(owner: Client, ...names: string[]): Promise<string[]> {
  const made = [];
  for (const name of names) made.push(await owner.post('/products', { sku: name, name, selling_price: '100' }));
  return made.map(({ id }) => id);
}

/**
 * The code comes first, since the rate refers to it. Its tax is not recoverable, so on a purchase
 * it belongs to the cost of the goods and not to 1300.
 */
async function addTax(owner: Client, code: string, rate_percent: number, more: { mode?: string; type?: string } = {}) {
  const { mode = 'exclusive', type = 'sales' } = more;
  await owner.post('/tax/codes', { code, name: code, tax_type: type, recoverable: false });
  await owner.post('/tax/rates', { tax_code: code, rate_percent, mode, valid_from: day });
}

test('each line gives back what was paid for it, whatever its tax', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const [rice = '', oil = '', salt = ''] = await newProducts(owner, 'Rice', 'Oil', 'Salt');
  const cost = { unit_cost: '10', tax_rate_ppm: 0 };
  await owner.post('/purchases', { items: [rice, oil, salt].map((product_id) => ({ product_id, qty: '9', ...cost })) });
  await register(owner, { STD: '18', ZERO: '0' });
  await addTax(owner, 'SVC', 5, { mode: 'inclusive' });
  await reviewAll(owner);

  const price = { qty: '3', unit_price: '100' };
  const sold = await owner.post('/sales', {
    calculation_version: 2,
    payment_method: 'cash',
    items: [
      { product_id: rice, ...price, tax_code: 'STD' },
      { product_id: oil, ...price, tax_code: 'SVC' },
      { product_id: salt, ...price, tax_code: 'ZERO', discount: '30' },
    ],
  });
  // Rice is 300 plus 18%, so 354. Oil is 300 with its 5% inside. Salt is 300 less 30, so 270.
  // Together they make 924.
  expect(sold.total).toBe('924.00');
  // One piece is a third of its own line: 354 / 3, 300 / 3 and 270 / 3. An even share of the whole
  // sale would give 102.67 for each product instead.
  for (const [product_id, total] of [
    [rice, '118.00'],
    [oil, '100.00'],
    [salt, '90.00'],
  ]) {
    const back = await owner.post('/returns', { sale_id: sold.id, items: [{ product_id, qty: '1' }] });
    expect(back).toMatchObject({ total, given_back: 'cash' });
  }
  // A paid line stands beside the free one, so there is money in this sale that a wrong split
  // could hand out for the salt.
  const free = { product_id: salt, qty: '1', unit_price: '0', tax_code: 'ZERO' };
  const { id: given } = await owner.post('/sales', {
    calculation_version: 2,
    payment_method: 'cash',
    items: [{ product_id: rice, ...price, tax_code: 'STD' }, free],
  });
  const back = await owner.post('/returns', { sale_id: given, items: [{ product_id: salt, qty: '1' }] });
  expect(back, 'nothing goes back for what was free').toMatchObject({ total: '0.00', given_back: null });

  // A supplier's bill with three rates, and tax that belongs to the cost.
  await addTax(owner, 'LOST', 10, { type: 'purchase' });
  const before = await balances(owner, '1300');
  const bought = await owner.post('/purchases', {
    items: [
      { product_id: rice, qty: '1', unit_cost: '100', tax_code: 'STD' },
      { product_id: oil, qty: '1', unit_cost: '100', tax_code: 'ZERO' },
      { product_id: salt, qty: '2', unit_cost: '0.11', tax_code: 'LOST' },
    ],
  });
  // Two of Salt cost 0.22, and 10% makes that 0.24, so one is worth 0.12. The order differs from
  // the bill's, so each product has to find its own line.
  for (const [product_id, total] of [
    [oil, '100.00'],
    [salt, '0.12'],
    [rice, '118.00'],
  ]) {
    const items = [{ product_id, qty: '1' }];
    expect((await owner.post('/purchase-returns', { purchase_id: bought.id, items })).total).toBe(total);
  }
  // The 18.00 of tax on Rice could be claimed and leaves 1300 together with the goods. The tax on
  // Salt was part of its cost and must not be taken out of 1300.
  expect(await balances(owner, '1300')).toEqual(before);
});

test('goods that come back leave the tax on the work that was sold with them', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  await owner.post('/modules/enable', { modules: ['services'] });
  const [product_id = ''] = await newProducts(owner, 'Tyre');
  await owner.post('/purchases', { items: [{ product_id, qty: '4', unit_cost: '60', tax_rate_ppm: 0 }] });
  await register(owner, { STD: '18', SVC: '16' });
  const { id: payable_account_id } = await owner.post('/accounts', { code: '2105', name: 'PRA', type: 'Liability' });
  // Tax on the work is owed on an account of its own, so it can be told apart from the tax on
  // goods in 2100.
  await owner.post('/tax/codes', { code: 'SVC', name: 'Services', tax_type: 'sales', payable_account_id });
  await reviewAll(owner);
  const { id: service_id } = await owner.post('/services', { name: 'Fitting', price: '100' });
  const sale = await owner.post('/sales', {
    calculation_version: 2,
    payment_method: 'cash',
    items: [{ product_id, qty: '1', unit_price: '100', tax_code: 'STD' }],
    service_items: [{ service_id, qty: '1', unit_price: '100', tax_code: 'SVC' }],
  });
  await owner.post('/returns', { sale_id: sale.id, items: [{ product_id, qty: '1' }] });
  // The tyre's 18.00 is gone, while 16% on 100 of fitting is still owed.
  expect(await balances(owner, '2100', '2105')).toEqual(['0', '-16.00']);
});

test('what comes back over several days takes its own discount, tax and cost along, whatever has changed since', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const [rice = '', salt = ''] = await newProducts(owner, 'Rice', 'Salt');
  const bought = { qty: '10', unit_cost: '60' };
  await owner.post('/purchases', {
    tax_rate_ppm: 0,
    items: [rice, salt].map((product_id) => ({ product_id, ...bought })),
  });
  await register(owner, { STD: '18', ZERO: '0' });
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const price = { unit_price: '100' };
  const { id: sale_id, total } = await owner.post('/sales', {
    calculation_version: 2,
    customer_id,
    discount: '33',
    items: [
      { product_id: rice, qty: '3', ...price, tax_code: 'STD' },
      { product_id: salt, qty: '2', ...price, tax_code: 'ZERO' },
    ],
  });
  // The discount of 33 is spread over 300 of Rice and 200 of Salt as 19.80 and 13.20. Rice is then
  // 280.20 plus 50.44 of tax, and Salt is 186.80.
  expect(total).toBe('517.44');
  // Each return happens one day after the one before, and the books have to agree after every one
  // of them, not just at the end.
  const takeBack = async (...items: [product_id: string, qty: string][]) => {
    server.pass({ days: 1 });
    const goods = items.map(([product_id, qty]) => ({ product_id, qty }));
    const back = await owner.post('/returns', { sale_id, reason: 'Expired', items: goods });
    await expectAgreement(owner);
    return back;
  };
  const figures = () => balances(owner, '1100', '1200', '2100', '4100', '5000');

  expect(await takeBack([rice, '1'])).toMatchObject({ total: '110.21', tax: '16.81' });
  // The piece takes 93.40 and 16.81 of tax off the debt: 517.44 - 110.21 = 407.23. Stock was 1200,
  // less 300 for the five sold, plus 60 for the one back. The cost of what stays sold falls from
  // 300 to 240.
  expect(await figures()).toEqual(['407.23', '960.00', '-33.63', '93.40', '240.00']);
  // She has paid nothing yet.
  expect(await owner.get(`/sales/${sale_id}`)).toMatchObject({ paid: '110.21', credited_exact: '110.21' });
  // This rate begins on the very day of the next return, which still has to give back tax at the
  // 18% of the sale.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '25', valid_from: '2026-03-12' });
  // Prices have risen, too.
  await owner.post('/purchases', { items: [{ product_id: rice, qty: '1', unit_cost: '90', tax_code: 'ZERO' }] });
  await takeBack([rice, '1'], [salt, '1.5']);
  const note = await owner.post('/credit-notes', { party_id: customer_id, amount: '50' });
  await owner.post(`/credit-notes/${note.id}/redeem`, { amount: '20', sale_id });
  // Now the whole sale is back. The last four pieces return at their old cost of 60, not at 90, so
  // stock is 960 + 90 + 240 = 1290. In 4100 stand 467 for the goods after discount and 50 for the
  // note.
  await takeBack([rice, '1'], [salt, '0.5']);
  // She has the twenty for nothing now, and thirty on the note.
  expect(await figures()).toEqual(['-20.00', '1290.00', '0', '517.00', '0']);
  await owner.patch(`/credit-notes/${note.id}/void`, { reason: 'Agreed' });
  // Voiding takes back the unspent 30 and no more: 517 - 30 = 487. The 20 already redeemed stays
  // to the customer's credit.
  expect(await balances(owner, '1100', '2150', '4000', '4100')).toEqual(['-20.00', '0', '-467.00', '487.00']);
});

test('tax that belongs to the cost leaves nothing to claim back when a part of the bill returns', async ({
  server,
}) => {
  const owner = await server.signUp();
  const products = await newProducts(owner, 'Nut', 'Bolt', 'Pin');
  await addTax(owner, 'LOST', 10, { type: 'purchase' });
  // Ten percent of these is 0.011, 0.018 and 0.019, so no line's tax is a whole hundredth and each
  // one is rounded.
  const costs = ['0.11', '0.18', '0.19'];
  const bought = await owner.post('/purchases', {
    tax_code: 'LOST',
    items: products.map((product_id, at) => ({ product_id, qty: '1', unit_cost: costs[at] })),
  });
  // The check stands inside the loop because a rounding difference could show after one return and
  // be evened out by the next.
  for (const product_id of products) {
    await owner.post('/purchase-returns', { purchase_id: bought.id, items: [{ product_id, qty: '1' }] });
    expect(await balances(owner, '1300')).toEqual(['0']);
  }
  expect(await balances(owner, '1000', '1200', '5000')).toEqual(['0', '0', '0']);
});

test("a supplier's bill is late from its due date on", async () => {
  const { owner, read } = await openBusiness();
  const [rice] = await newProducts(owner, 'Rice');
  const { id: mill } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const bill = (purchase_date: string, due_date?: string) =>
    owner.post('/purchases', {
      supplier_id: mill,
      tax_rate_ppm: 0,
      purchase_date,
      due_date,
      items: [{ product_id: rice, qty: '1', unit_cost: '5' }],
    });
  await bill('2025-12-20', '2026-03-31');
  await bill('2026-01-05');
  // The first bill is 80 days old but not due for another three weeks, so it counts in the first
  // place. The second has no due date and is 64 days old, which puts it in the third.
  expect(read((book) => localPartyAging(book, mill, false, day, 'PKR'))).toEqual(['500', '0', '500', '0']);
});

test('a credit settles the sale on which it is used', async () => {
  const { owner, read } = await openBusiness();
  const { rice, buyer } = await openShop(owner);
  const items = [{ product_id: rice, qty: '1', unit_price: '118' }];
  const sell = (sale_date: string) => owner.post('/sales', { customer_id: buyer, sale_date, items });
  await sell('2026-01-05');
  const second = await sell('2026-03-02');
  const owed = () => read((book) => localPartyAging(book, buyer, true, day, 'PKR'));
  // The sale of 64 days ago stands in the third place and that of 8 days ago in the first, 118.00
  // each.
  expect(await owed()).toEqual(['11800', '0', '11800', '0']);
  const note = await owner.post('/credit-notes', { party_id: buyer, amount: '150' });
  // The newer sale still owes 118 - 100 = 18. The other 50 of the note is tied to no sale and
  // brings the old one from 118 down to 68.
  await owner.post(`/credit-notes/${note.id}/redeem`, { amount: '100', sale_id: second.id });
  // What is left of it belongs to the oldest sale, until it is taken back.
  expect(await owed()).toEqual(['1800', '0', '6800', '0']);
  await owner.post(`/credit-notes/${note.id}/redeem`, { amount: '18', sale_id: second.id });
  // By now 118 of the note is used and 32 is left. Voiding that remainder makes the old sale owed
  // in full again, while the newer one stays settled, and 4100 keeps 150 - 32 = 118.
  await owner.patch(`/credit-notes/${note.id}/void`, { reason: 'Agreed' });
  expect(await owed()).toEqual(['0', '0', '11800', '0']);
  expect(await balances(owner, '2150', '4100')).toEqual(['0', '118.00']);
});

test('what waits to be given back is given once: nobody else pays it meanwhile', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, rice, till } = await openShop(owner);
  const [first, second] = [sale('4'), sale('1')];
  await till.do(['sale', first], ['sale', second]);
  await owner.post('/payments', { party_id: buyer, amount: '1000' });
  const [cashier, colleague] = [await server.hire(owner, 'cashier'), await server.hire(owner, 'cashier')];
  // Without an id each call makes a new request, even for the same goods. Posting one body twice
  // is the same request again.
  const goods = (sale_id: string, id = randomUUID()) => ({ id, sale_id, items: [{ product_id: rice, qty: '1' }] });
  const refund = { id: randomUUID(), amount: '100', reason: 'Paid twice' };
  const waits = { status: 409, code: 'APPROVAL_WAITING' };
  // Each row holds the request that will wait and a second one for the same thing under another
  // id.
  for (const [path, body, again] of [
    ['/returns', goods(first.id), goods(first.id)],
    [`/customers/${buyer}/refund`, refund, { ...refund, id: randomUUID() }],
  ] as const) {
    const asked = await cashier.post(path, body);
    expect(await cashier.post(path, body), 'the same request again').toEqual(asked);
    // The owner is turned away too. Otherwise the same thing could be given twice, once now and
    // once on approval.
    for (const other of [colleague, owner]) await expect(other.post(path, again)).rejects.toMatchObject(waits);
    const before = await balances(owner, '1000', '1100');
    // The figures were read after the refusals, so it is the approval that moves them. After it
    // the second request has to go through, since a refusal would throw.
    await owner.post(`/correction-approvals/${asked.approval_id}/approve`);
    expect(await balances(owner, '1000', '1100')).not.toEqual(before);
    await owner.post(path, again);
  }
  // Another bill's goods wait for nobody.
  await cashier.post('/returns', goods(first.id));
  await owner.post('/returns', goods(second.id));
  await expectAgreement(owner);
});

test('a walk-in customer gets the money from where the shop takes it, and what is broken is sold to nobody', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { rice } = await openShop(owner);
  const items = [{ product_id: rice, qty: '3', unit_price: '150' }];
  const sold = await owner.post('/sales', { payment_method: 'bank', items });
  const accounts = await owner.get('/payment-sources');
  const idOf = (code: string) => accounts.find((account: Answer) => account.code === code).id;
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ paid_into: idOf('1010') });
  const goods = { sale_id: sold.id, items: [{ product_id: rice, qty: '1' }] };
  // The return names no account, so the money goes back to the bank, where the sale was paid in.
  expect(await owner.post('/returns', goods)).toMatchObject({ given_back: 'bank' });
  // The new id makes this a second return of the same sale, and the account it names goes before
  // the one the sale was paid into.
  const broken = { ...goods, id: randomUUID(), cash_account_id: idOf('1000'), is_spoilt: true, reason: 'Torn' };
  expect(await owner.post('/returns', broken)).toMatchObject({ given_back: 'cash', is_spoilt: true });
  expect(await owner.post('/returns', broken)).toMatchObject({ replayed: true });
  // The bank took 450 and gave back 150, and the other 150 came out of cash. A piece costs 100:
  // the sound one is in stock again, while the broken one moves its cost from 5000 to 5100 and
  // adds nothing to stock. The replayed request has changed nothing.
  expect(await balances(owner, '1000', '1010', '1200', '5000', '5100')).toEqual([
    '-150.00',
    '300.00',
    '1800.00',
    '100.00',
    '100.00',
  ]);
  expect((await owner.get('/stock-adjustments')).map(({ net_qty, reason }: Answer) => [net_qty, reason])).toEqual([
    ['-1', 'Came back damaged: SRN-000002'],
  ]);
  await expectAgreement(owner);
  await owner.post(`/returns/${broken.id}/reverse`, { reason: 'Not ours' });
  // Two pieces count as sold again, at a cost of 200, and cash has its 150 back. The first return
  // still stands.
  expect(await balances(owner, '1000', '1200', '5000', '5100')).toEqual(['0', '1800.00', '200.00', '0']);
  await expectAgreement(owner);
});

test('a receipt that was entered wrongly is entered rightly for the same sale, though goods came back since', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { rice, buyer } = await openShop(owner);
  const items = [{ product_id: rice, qty: '2', unit_price: '150' }];
  const sale = await owner.post('/sales', { customer_id: buyer, items });
  const pay = (payment_method: string) => owner.post(`/sales/${sale.id}/pay`, { amount: '300', payment_method });
  const wrong = await pay('cash');
  // The sale is now worth 150, which is less than the receipt that has to be entered anew.
  await owner.post('/returns', { sale_id: sale.id, items: [{ product_id: rice, qty: '1' }] });
  await owner.post(`/payments/${wrong.id}/reverse`, { reason: 'It came to the bank' });
  // The full 300 has to be accepted again. Then 300 sold, less 150 returned and 300 paid, leaves
  // the buyer 150 in credit.
  await pay('bank');
  expect(await balances(owner, '1000', '1010', '1100')).toEqual(['0', '300.00', '-150.00']);
  await expectAgreement(owner);
});
