/*
 * Checks how a bill becomes figures and then the body of a sale. The tests vary one valid ticket:
 * `rules` builds its tax rules through `readTaxRules`, `ticketFigures` works out the sums or
 * throws a reason for the user, and `saleOf` turns ticket and figures into what is sent. Two last
 * tests check which products `readProducts` offers and with what stock.
 */
import { beforeAll, expect, test } from 'vitest';
import { installOfflineEngine } from '../../../public/local/offline-engine.ts';
import { readProducts } from '../../../public/modules/pos/products.ts';
import { type OpenTicket, readTaxRules, saleOf, ticketFigures } from '../../../public/modules/pos/ticket.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

// The engine and the money rules are installed first, before any test calculates an amount.
beforeAll(() => {
  installOfflineEngine();
  installPageMoney('PKR');
});

/**
 * `rate_ppm` counts millionths, so 180000 is 18 %.
 */
const rate = {
  tax_code: 'STD',
  rate_ppm: '180000',
  mode: 'exclusive',
  valid_from: '2026-01-01',
  review_state: 'recorded',
};
const zero = { ...rate, tax_code: 'ZERO', rate_ppm: '0' };
/**
 * The defaults are a registered business and calculation version 2. Version 1 stands for a server
 * that can neither share a discount over a mixed bill nor take prices that include tax.
 */
const rules = (rates: object[], status = 'registered', version = 2) =>
  readTaxRules(
    rates,
    { history: [{ effective_from: '2026-01-01', registration_status: status }], sale_calculation_version: version },
    undefined,
  );

const tea = {
  product_id: 'tea',
  name: 'Tea',
  unit: 'pcs',
  stock: '10',
  unit_price: '100.00',
  zero_rated: false,
  qty: '1',
};
const bread = { ...tea, product_id: 'bread', name: 'Bread', zero_rated: true };
const ticket: OpenTicket = {
  cart: [tea],
  date: '2026-03-10',
  dueDate: '',
  customerId: '',
  discount: '0',
  method: 'Cash',
  tender: '0',
  tax: rules([rate, zero]),
  notes: 'POS',
};

// Each case spoils one thing in a ticket that is otherwise valid, so the reason belongs to that
// change. For `tax`, null means that the rules are still being read, and an Error that reading
// them failed.
test.each<[string, Partial<OpenTicket>, string]>([
  ['no day', { date: '' }, 'Choose the sale date'],
  ['more than there is', { cart: [{ ...tea, qty: '11' }] }, 'Quantity exceeds available stock'],
  ['a discount on nothing', { cart: [], discount: '5' }, 'Discount exceeds the sale subtotal'],
  ['an amount that is none', { tender: '1,000' }, 'Amount received must be a number such as 1250.00'],
  ['tax rules on their way', { tax: null }, 'Reading the tax rate…'],
  [
    'tax rules that never came',
    { tax: new Error('') },
    'Tax rules could not be read. Connect and reopen the till; the bill is kept.',
  ],
  ['two rates for one day', { tax: rules([rate, rate]) }, 'The invoice date requires one applicable standard tax rate'],
  [
    'no zero rate',
    { cart: [tea, bread], tax: rules([rate]) },
    '"Bread" is marked zero-rated, and this business has no zero rate yet.',
  ],
  ['a rate of its own', { cart: [{ ...tea, has_other_rate: true }] }, '"Tea" has a tax rate of its own'],
  [
    'an unreviewed zero rate',
    { cart: [tea, bread], tax: rules([rate, { ...zero, review_state: 'missing' }]) },
    'Record the ZERO tax rule review for 2026-03-10',
  ],
  ['a place nobody confirmed', { tax: rules([rate], 'unconfigured') }, 'Confirm tax registration'],
  [
    'an older server and a shared discount',
    { cart: [tea, bread], discount: '1', tax: rules([rate, zero], 'registered', 1) },
    'The server is too old for this tax and discount',
  ],
  [
    'an older server and prices with tax',
    { tax: rules([{ ...rate, mode: 'inclusive' }], 'registered', 1) },
    'The server is too old for this tax and discount',
  ],
])('a bill with %s has no figures, and says why', (_case, changed, reason) => {
  // `toThrow` with a string looks for a part of the message, so the shorter reasons above need not
  // be whole sentences.
  expect(() => ticketFigures({ ...ticket, ...changed })).toThrow(reason);
});

test('a business without registration takes no tax, also on zero-rated goods', () => {
  // Bread is zero-rated and these rules have no zero rate, which a registered business is refused
  // above. Without registration it does not matter: 100 + 100 with no tax is 200.
  const unregistered = { ...ticket, cart: [tea, bread], tax: rules([{ ...rate, rate_ppm: '0' }], 'not_registered') };
  expect(ticketFigures(unregistered)).toMatchObject({ tax: '0.00', total: '200.00' });
  const { body } = saleOf(unregistered, ticketFigures(unregistered), 'id');
  expect(body).toMatchObject({
    tax_code: 'STD',
    tax_rate_ppm: 0,
    items: [{ product_id: 'tea' }, { product_id: 'bread' }],
  });
  // The rate of 0 stands once on the bill, and the lines carry no tax field at all.
  expect(JSON.stringify(body.items)).not.toContain('tax');
});

test('each line of a mixed bill names its own tax, the bill none', () => {
  // Tea is 118 with tax and Bread 100 without, so 218 is due. Of the 500 handed over, the amount
  // received is no more than that total.
  const mixed = { ...ticket, cart: [tea, bread], tender: '500' };
  const { body } = saleOf(mixed, ticketFigures(mixed), 'id');
  expect(body).toMatchObject({ items: [{ tax_rate_ppm: 180_000 }, { tax_code: 'ZERO' }], amount_received: '218.00' });
  expect(body).not.toHaveProperty('tax_code');
  expect(body).not.toHaveProperty('tax_rate_ppm');
});

const delivery = {
  service_id: 'delivery',
  name: 'Home delivery',
  unit: 'service',
  unit_price: '50',
  zero_rated: false,
  non_taxable: false,
  qty: '1',
};

test('work is sold under its own tax where the business has a rule for it', () => {
  const services = { ...rate, tax_code: 'SVC', rate_ppm: '160000' };
  // Tea bears 18 on 100 under STD and delivery 8 on 50 under SVC, together 26. Without the SVC
  // rule the whole 150 is taxed at 18 %, which makes 27.
  const invoice = { ...ticket, cart: [tea, delivery], treatment: 'auto', percent: '18', tax: rules([rate, services]) };
  expect(ticketFigures(invoice)).toMatchObject({ tax: '26.00' });
  const { body } = saleOf(invoice, ticketFigures(invoice), 'id');
  expect(body).toMatchObject({ items: [{ tax_rate_ppm: 180_000 }], service_items: [{ tax_code: 'SVC', qty: '1' }] });
  // Who sells nothing else may have no other tax.
  const work = { ...invoice, cart: [delivery], percent: '', tax: rules([services]) };
  // The only rule left is the one for services, and a bill of work alone needs no standard rate:
  // 50 + 8 = 58.
  expect(ticketFigures(work)).toMatchObject({ tax: '8.00', total: '58.00' });
  // Without such a rule it is taxed as the rest.
  expect(ticketFigures({ ...invoice, tax: rules([rate]) })).toMatchObject({ tax: '27.00' });
});

/**
 * One receipt of 60 fits into the bill of 118, but two make 120 and go over it.
 */
const receipt = { payment_method: 'cash', cash_account_id: 'till', amount: '60' };
const untaxed = { ...delivery, non_taxable: true };
const typed = { treatment: 'auto', percent: '18' };

test.each<[string, Partial<OpenTicket>, string]>([
  ['work that is not taxed', { ...typed, cart: [untaxed] }, 'Choose the classification for non-taxable services'],
  ['another rate than the reviewed one', { ...typed, percent: '17' }, 'The reviewed STD rate differs'],
  ['a made-up non-registration', { ...typed, treatment: 'not_registered', percent: '0' }, 'Confirm non-registration'],
  ['goods whose price was emptied', { cart: [{ ...tea, unit_price: '' }] }, 'Enter the rate for'],
  ['a price of half a paisa', { cart: [{ ...tea, unit_price: '10.005' }] }, 'Rate: PKR has 2 decimal places'],
  ['a receipt of nothing', { receipts: [{ ...receipt, amount: '0' }] }, 'Give each payment its amount'],
  ['receipts over its total', { receipts: [receipt, receipt] }, 'The payments are more than the invoice'],
])('an invoice with %s says what to correct', (_case, changed, reason) => {
  expect(() => ticketFigures({ ...ticket, ...changed })).toThrow(reason);
});

test('products that were taken off the list are not sold', () => {
  // The flag may come as a number or as a boolean: 0 and false take a product off the list, 1 and
  // true leave it on.
  const answer = [0, false, 1, true].map((active) => ({ id: String(active), active, stock_qty: 1, selling_price: 5 }));
  expect(readProducts(answer).map(({ id }) => id)).toEqual(['1', 'true']);
});

test('what lies in the godown is not offered at the counter', () => {
  const stock = { stock_qty_exact: '10', stock_qty: '10' };
  // A sellable quantity goes before the stock, so 10 in stock with 2 sellable offers 2. A sellable
  // quantity of 0 must count as an answer and not fall back to the 10.
  const answer = [stock, { ...stock, sellable_qty: '2' }, { ...stock, sellable_qty_exact: '0', sellable_qty: '0' }];
  expect(readProducts(answer)).toMatchObject([
    { stock: '10', isInStock: true },
    { stock: '2', isInStock: true },
    { stock: '0', isInStock: false },
  ]);
});
