/*
 * Rings up one small bill through the modules of the till page, posts it to a test server and
 * holds both sides to the same figures. The tests start from openTill, which sets up a new shop,
 * so no sale of one test counts against the stock or the credit of another. They change the ticket
 * and pass it to sell, which works out the total from the ticket alone, posts it and gives back
 * the print view that the expectations read. A ticket carries the tax rules that were read when it
 * was opened, and so it can become outdated on purpose.
 */
import { beforeAll, expect } from 'vitest';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { installOfflineEngine } from '../../public/local/offline-engine.ts';
import { productNamed, readProducts } from '../../public/modules/pos/products.ts';
import {
  type OpenTicket,
  readTaxRules,
  receiptsTotal,
  saleOf,
  ticketFigures,
} from '../../public/modules/pos/ticket.ts';
import { readService, serviceLine } from '../../public/modules/sales/new-sale/services.ts';
import { stampCreateBody } from '../../public/services/document-identity.ts';
import { validateCartReceipt } from '../../public/services/pos-cart-values.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { type Client, type TestServer, test } from './harness.ts';
import { register, reviewAll } from './register.ts';

beforeAll(() => {
  installOfflineEngine();
  installPageMoney('PKR');
});

/**
 * A fixed day keeps the tax rules and the due dates apart from the clock: 2026-04-09, used for
 * credit below, is 30 days later.
 */
const TODAY = '2026-03-10';

/** A registered shop, and its cashier with a bill on the till: two packets of tea, taxed, and a zero-rated bread. */
async function openTill(server: TestServer) {
  const owner = await server.signUp();
  await register(owner, { STD: '17.5', ZERO: '0' });
  // Ten of each are enough for the longest run: the first test sells eight packets of tea and four
  // breads.
  const goods = { opening_qty: '10', purchase_price: '50' };
  await owner.post('/products', {
    name: 'Tea',
    sku: 'TEA',
    barcode: '8961006010010',
    selling_price: '99.99',
    ...goods,
  });
  // Tea names no tax class and is taxed at 17.5 %, while bread asks for the zero class. With both
  // on one bill, a discount has to be split before tax is worked out.
  await owner.post('/products', { name: 'Bread', sku: 'BREAD', tax_class: 'zero', selling_price: '80', ...goods });
  const customer = await owner.post('/customers', { name: 'Haji Karim' });
  // The limit lies between one bill and two: 303.73 on credit fits, and a second one would make
  // 607.46.
  await owner.put(`/customers/${customer.id}`, { name: customer.name, credit_limit: '600' });
  const cashier = await server.hire(owner, 'cashier');

  // Finds the product as a cashier would, by a scanned barcode or a typed name in lower case, and
  // takes price and zero rating from that answer instead of repeating them here.
  const line = async (text: string, qty: string) => {
    const product = productNamed(text, readProducts(await cashier.get(`/products?q=${text}&pageSize=24`)));
    if (!product) throw new Error(`${text} is not on sale`);
    const { id, name, unit, stock, price, isZeroRated } = product;
    return { product_id: id, name, unit, stock, unit_price: price, zero_rated: isZeroRated, qty };
  };
  const ticket: OpenTicket = {
    cart: [await line('8961006010010', '2'), await line('bread', '1')],
    date: TODAY,
    dueDate: '',
    customerId: '',
    discount: '10',
    method: 'Cash',
    tender: '500',
    tax: readTaxRules(await cashier.get('/tax/rates'), await cashier.get('/tax/location'), undefined),
    notes: 'POS',
  };
  return { owner, customer, cashier, ticket };
}

/** Sells it as the page does, and gives the saved sale. */
async function sell(cashier: Client, ticket: OpenTicket) {
  const preview = ticketFigures(ticket);
  // The id is new on every call, so selling the same ticket twice asks for two sales. The credit
  // test needs this to reach the limit.
  const { path, body } = saleOf(ticket, preview, uuidv7());
  const answer = await cashier.post(path, stampCreateBody(path, body));
  // Holds the server's answer to the total that was worked out before posting, so a difference
  // fails in here, before a test looks at its own figures.
  validateCartReceipt(answer, body.id, preview.currency, TODAY, preview.total);
  return cashier.get(`/sales/${body.id}/print`);
}

test('the server posts what the till shows, however the goods are taxed and paid', async ({ server }) => {
  const { customer, cashier, ticket } = await openTill(server);
  const [tea, bread] = ticket.cart;
  if (!tea || !bread) throw new Error('The bill is empty');
  const onCredit = {
    ...ticket,
    method: 'Credit',
    tender: '0',
    customerId: customer.id,
    dueDate: '2026-04-09',
  } as const;

  // 199.98 and 80.00, less 10.00 shared by amount: 17.5 % of 192.84.
  expect(await sell(cashier, ticket)).toMatchObject({
    tax_amount_exact: '33.75',
    total_exact: '303.73',
    due_date: null,
  });
  // Without a discount, 17.5 % of 199.98 is 34.9965, rounded to 35.00, and the bill comes to
  // 234.98.
  expect(await sell(cashier, { ...ticket, cart: [tea], discount: '' })).toMatchObject({ total_exact: '234.98' });
  expect(await sell(cashier, { ...ticket, cart: [bread], discount: '' })).toMatchObject({ tax_amount_exact: '0.00' });
  const owed = { paid_exact: '0.00', balance_due: '303.73', due_date: '2026-04-09', customer_id: customer.id };
  expect(await sell(cashier, onCredit)).toMatchObject(owed);
  // Less is paid than the bill asks, so the rest is owed: 303.73 less 100.50 leaves 203.23. With
  // the 303.73 from the credit sale the customer owes 506.96, still within 600.
  const part = { ...ticket, method: 'Bank', tender: '100.5', customerId: customer.id } as const;
  expect(await sell(cashier, part)).toMatchObject({ paid_exact: '100.50', balance_due: '203.23' });
});

test('work and two receipts of one customer are posted as the invoice form shows them', async ({ server }) => {
  const { owner, customer, ticket } = await openTill(server);
  await owner.post('/modules/enable', { modules: ['services'] });
  const service = readService(await owner.post('/services', { name: 'Home delivery', price: '50' }));
  const sources: { id: string; method: string }[] = await owner.get('/payment-sources');
  // Each receipt needs the account its money goes to, looked up by payment method. The two amounts
  // of 60 become the tender of 120 through receiptsTotal.
  const receipts = ['cash', 'bank'].map((payment_method) => {
    const { id: cash_account_id = '' } = sources.find(({ method }) => method === payment_method) ?? {};
    return { payment_method, cash_account_id, amount: '60' };
  });
  const invoice = {
    ...ticket,
    cart: [...ticket.cart, serviceLine(service)],
    treatment: 'auto',
    percent: '17.5',
    tender: receiptsTotal(receipts, 'PKR', TODAY),
    customerId: customer.id,
    receipts,
  };
  // No amount is written down here: the test asks that page and server agree, whatever the total
  // is.
  const { total } = ticketFigures(invoice);
  expect(await sell(owner, invoice)).toMatchObject({ total_exact: total, paid_exact: '120.00' });
  const { rows } = await owner.get(`/customers/${customer.id}/payments`);
  // Sorting turns each pair into text, so bank comes before cash in whatever order the server
  // lists them.
  expect(rows.map(({ amount, method }: Record<string, string>) => [method, amount]).sort()).toEqual([
    ['bank', '60.00'],
    ['cash', '60.00'],
  ]);
});

test('a bill that was told before prices held their tax is never posted at another total', async ({ server }) => {
  const { owner, customer, ticket } = await openTill(server);
  const date = '2026-03-11';
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17.5', mode: 'inclusive', valid_from: date });
  await reviewAll(owner, date);
  const onCredit = { ...ticket, date, method: 'Credit', tender: '0', customerId: customer.id } as const;
  // All three still carry the rules from before the change, which add tax on top. They cover
  // credit, a bill of tea alone, and cash.
  for (const told of [onCredit, { ...onCredit, cart: ticket.cart.slice(0, 1) }, { ...ticket, date }]) {
    await expect(sell(owner, told)).rejects.toMatchObject({ code: 'TAX_RULE_MISMATCH' });
  }
  expect(await owner.get('/sales')).toEqual([]);
  const tax = readTaxRules(await owner.get('/tax/rates'), await owner.get('/tax/location'), undefined);
  // The same bill passes once it carries the new rules. Tax is now inside the prices, so 279.98
  // less 10.00 is the whole total.
  expect(await sell(owner, { ...onCredit, tax })).toMatchObject({ total_exact: '269.98' });
});

test('a cashier gives no more discount than the business allows', async ({ server }) => {
  const { cashier, ticket } = await openTill(server);
  await expect(sell(cashier, { ...ticket, discount: '100' })).rejects.toMatchObject({ code: 'DISCOUNT_LIMIT' });
});

test('a cashier gives no more credit than the customer has', async ({ server }) => {
  const { owner, customer, cashier, ticket } = await openTill(server);
  const onCredit = {
    ...ticket,
    method: 'Credit',
    tender: '0',
    customerId: customer.id,
    dueDate: '2026-04-09',
  } as const;
  await sell(cashier, onCredit);
  const refused = { status: 409, code: 'CREDIT_LIMIT' };
  await expect(sell(cashier, onCredit)).rejects.toMatchObject(refused);
  // Who pays owes nothing more, and a manager may go beyond the limit.
  await sell(cashier, { ...ticket, customerId: customer.id });
  await sell(await server.hire(owner, 'manager'), onCredit);

  // No credit limit was set for this customer, and already the first credit sale is refused.
  const { id: customerId } = await owner.post('/customers', { name: 'A stranger' });
  await expect(sell(cashier, { ...onCredit, customerId })).rejects.toMatchObject(refused);

  // An invoice is credit as well.
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const account_id = accounts.find(({ code }) => code === '4000')?.id;
  const items = [{ description: 'Repair', quantity: '1', unit_price: '5', account_id }];
  // The cashier may write the invoice; the refusal comes when it is posted, even for an amount of
  // 5. The refused invoice stays open, and the owner can post the same one.
  const { id } = await cashier.post('/invoices', { party_id: customerId, issue_date: '2026-03-10', items });
  await expect(cashier.post(`/invoices/${id}/post`)).rejects.toMatchObject(refused);
  await owner.post(`/invoices/${id}/post`);
});
