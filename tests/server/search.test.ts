/*
 * Searches a shop's records through the server and checks which are found, in what order and with
 * what words beside them. Each test makes its records first, through a device or the API, then
 * types queries as an owner or a cashier. The answers go through the page's own reader and become
 * short lines of text, so one comparison covers kind, label and second label. Exact lists are
 * compared where order or absence matters.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { readSearchAnswer } from '../../public/services/search/header-search-records.ts';
import { type Client, test } from './harness.ts';
import { openShop } from './ledger/device.ts';

/**
 * Gives each hit as "kind: label (secondary)", in the order of the answer. A hit without a second
 * label reads "(null)". The query has to be encoded, since "%" and "+" occur in the tests and mean
 * something else in a URL.
 */
const find = async (client: Client, query: string) => {
  const answer = await client.get(`/search?q=${encodeURIComponent(query)}`);
  expect(answer.source).toBe('online');
  return readSearchAnswer(answer).map(({ kind, label, secondary }) => `${kind}: ${label} (${secondary})`);
};

test('records are found as people type them', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  // The type customer is the default, and "as const" keeps the pair a tuple of an entity's name
  // and its data.
  const party = (display_name: string, phone: string, party_type = 'customer') =>
    ['party', { id: randomUUID(), party_type, display_name, phone, opening_balance_minor: 0 }] as const;
  // The first phone number is written in Eastern digits. "1000 Cotton" is there as a trap: it
  // would turn up for "100%" if the percent sign worked as a wildcard.
  await till.do(
    party('علي بک ڈپو', '۰۳۰۰-۱۲۳۴۵۶۷'),
    party('100% Cotton', '0321 765 4321', 'supplier'),
    party('1000 Cotton', '', 'supplier'),
    ['sale', sale('1')],
  );
  const ali = ['customers: علي بک ڈپو (۰۳۰۰-۱۲۳۴۵۶۷)'];
  const cotton = ['suppliers: 100% Cotton (0321 765 4321)'];
  // The first query spells its letters with other forms of yeh and kaf than the record does, and
  // the third swaps the leading 0 for the country code. Spaces, dashes, accents and case don't
  // matter either. What is shown is always the spelling of the record, not that of the query.
  for (const [query, found] of [
    ['علی بك', ali],
    ['0300-1234567', ali],
    ['+92 300 123 4567', ali],
    ['03217654321', cotton],
    ['100% cottón', cotton],
    ['100%', cotton],
    ['inv-000001', ['sales: INV-000001 (Ayesha Traders)']],
    ['riCE', ['products: Rice (RICE)']],
    ['x', []],
    ['nobody', []],
  ] as const) {
    expect(await find(owner, query), query).toEqual(found);
  }
});

test('two receipts of one number are told apart', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  // Two numbers are in play: the server gives each sale its own, and the notes hold the one on the
  // receipt. Without a customer, the receipt's number is the second label.
  const receipt = (qty: string) => sale(qty, { customer_id: null, notes: 'Receipt INV-1044' });
  await till.do(['sale', receipt('1')]);
  expect(await find(owner, 'inv-1044')).toEqual(['sales: INV-000001 (INV-1044)']);
  await till.do(['sale', receipt('2')]);
  // Once two sales share the receipt's number, date, time and goods are added to both, with the
  // latest first. Before that, the single hit did without them.
  expect(await find(owner, 'inv-1044')).toEqual([
    'sales: INV-000002 (INV-1044 · 10 Mar, 12:00 · 2 × Rice)',
    'sales: INV-000001 (INV-1044 · 10 Mar, 12:00 · 1 × Rice)',
  ]);
  await till.do(['sale', sale('3', { notes: 'Receipt INV-1045' })]);
  // This number is unique, so the customer and the number are enough.
  expect(await find(owner, 'inv-1045')).toEqual(['sales: INV-000003 (Ayesha Traders · INV-1045)']);
});

test('the opening entries of several items are told apart', async ({ server }) => {
  const owner = await server.signUp();
  for (const name of ['Lawn', 'Silk']) await owner.post('/products', { name, opening_qty: '2', purchase_price: '5' });
  const found = await find(owner, 'opening stock');
  // Both entries have the same label, so the product's name must tell them apart. The later one
  // comes first.
  expect(found).toEqual(['journals: Opening stock (Silk)', 'journals: Opening stock (Lawn)']);
});

test('five of a kind, those that begin with the words first, and only what the role may open', async ({ server }) => {
  const owner = await server.signUp();
  const { till } = await openShop(owner);
  // Nine names hold the word in the middle. With "Rice flour" and the shop's own rice that makes
  // eleven matches, more than the five that are returned, so the two that begin with the word must
  // be ranked before the cut.
  const names = ['Rice flour', ...Array.from({ length: 9 }, (_, at) => `Red rice ${at}`)];
  await till.do(
    ...names.map((name) => ['product', { id: randomUUID(), sku: name, name, selling_price_minor: 1 }] as const),
  );
  const found = await find(owner, 'rice');
  expect(found).toHaveLength(5);
  expect(found.slice(0, 2)).toEqual(['products: Rice flour (Rice flour)', 'products: Rice (RICE)']);

  const cashier = await server.hire(owner, 'cashier');
  expect(await find(owner, 'cash')).toContain('accounts: Cash in Hand (1000)');
  // The cashier gets nothing for an account that the owner does find. The customer found on the
  // next line shows that the search itself works for a cashier.
  expect(await find(cashier, 'cash')).toEqual([]);
  expect(await find(cashier, 'ayesha')).toEqual(['customers: Ayesha Traders (null)']);
});

test('invoices are found by their number and by who owes them', async ({ server }) => {
  const owner = await server.signUp();
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const item = {
    description: 'Repair',
    quantity: '1',
    unit_price: '75',
    account_id: accounts.find(({ code }) => code === '4900')?.id,
  };
  const body = { party_id, issue_date: '2026-03-10', due_date: '2026-03-31', items: [item] };
  const { invoice_number } = await owner.post('/invoices', { id: randomUUID(), ...body });
  const invoice = `invoices: ${invoice_number} (Ayesha)`;
  expect(await find(owner, invoice_number)).toEqual([invoice]);
  // The same word finds the customer and the invoice made out to them, with the customer first.
  expect(await find(owner, 'ayesha')).toEqual(['customers: Ayesha (null)', invoice]);
});

test('a car is found by its registration, before the papers that name it', async ({ server }) => {
  const owner = await server.signUp();
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const car = { customer_id, kind: 'vehicle', identity: 'LEA-1234', description: 'Blue Alto' };
  await owner.post('/modules/enable', { modules: ['workshop'] });
  await owner.post('/vehicles', car);
  // The reference names the car, so the entry of this payment matches the same query and would
  // compete with the car for first place.
  await owner.post('/payments', {
    party_id: customer_id,
    direction: 'receipt',
    amount: '5',
    reference: 'For lea-1234',
  });
  const carFirst = ['customer_assets: LEA-1234 (Ayesha · Blue Alto)', expect.stringMatching('^journals: ')];
  expect(await find(owner, 'lea-12')).toEqual(carFirst);
  const cashier = await server.hire(owner, 'cashier');
  // Neither the car nor the payment's entry is shown to a cashier.
  expect(await find(cashier, 'lea-12')).toEqual([]);
});

test('papers are found by the number on them', async ({ server }) => {
  const owner = await server.signUp();
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '100' });
  const items = [{ product_id, qty: '1', unit_price: '150' }];
  await owner.post('/customer-pos', { customer_id, items: [{ product_id, ordered_qty: '1', unit_price: '150' }] });
  await owner.post('/sales-orders', { customer_id, items });
  await owner.post('/delivery-challans', { reason: 'A sample', items: [{ product_id, qty: '1' }] });
  const goods = [{ product_id, qty: '1', unit_cost: '90' }];
  // The supplier's number RM-77 is what gets typed, but the purchase is labelled with the shop's
  // own number.
  await owner.post('/purchases', { supplier_id, supplier_bill_no: 'RM-77', items: goods });
  for (const [query, found] of [
    ['cpo-000001', 'customer_orders: CPO-000001 (Ayesha)'],
    ['SO-000001', 'sales_orders: SO-000001 (Ayesha)'],
    ['dc-000001', 'delivery_challans: DC-000001 (null)'],
    ['rm-77', 'purchases: BILL-000001 (Mills)'],
  ] as const) {
    // Only the first hit is compared, as other records may match the same number.
    expect((await find(owner, query))[0], query).toBe(found);
  }
});
