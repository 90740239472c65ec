/*
 * Checks the monthly tax report against sums that can be worked out by hand. Each test signs up a
 * business of its own, so no books are shared between them. It posts codes and rates first, then
 * the sales, purchases, bills or returns that use them, and reads the report last, because the
 * report shows what has been posted by then. The raw answer is compared directly or goes through
 * the reader functions of the pages, which take the currency and the period. Where a test expects
 * reconciled to be true, the documents and the tax accounts must come to the same tax.
 */
import { expect } from 'vitest';
import { cachePurchaseTaxRules } from '../../packages/database/posting/tax-catalogue.ts';
import { TAX_ACCOUNTS } from '../../packages/database/reads/tax-accounts.ts';
import { readTaxAttention } from '../../public/services/reports/business-checks.ts';
import { readTaxCashTax } from '../../public/services/tax-cash-contract.ts';
import { openBook, SHOP } from '../database/book.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { type Answer, test } from './harness.ts';
import { register, reviewAll } from './register.ts';

// Runs once while the module loads, before the tests start, with the same currency code that the
// tests later hand to the page readers.
installPageMoney('PKR');

test('the tax of a month comes by its rates, and agrees with the tax accounts', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR', country_code: 'PK', registration_status: 'registered' });
  for (const tax_code of ['STD', 'STDP']) {
    await owner.post('/tax/rates', { tax_code, rate_percent: '17', mode: 'exclusive', valid_from: '2026-01-01' });
  }
  // ZEROP has to be created as a purchase code before it can get a rate, since a rate under an
  // unknown code is refused. STD and STDP take theirs without this step.
  await owner.post('/tax/codes', { code: 'ZEROP', tax_type: 'purchase' });
  await owner.post('/tax/rates', { tax_code: 'ZEROP', rate_percent: '0', valid_from: '2026-01-01' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '90', purchase_price: '5' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Karim Mills' });
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const accounts: Answer[] = await owner.get('/accounts');
  // Gives undefined when no account has the code, so a mistyped code would only show up where the
  // id is used, in the journal entry below.
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id;

  await reviewAll(owner);
  // Rates travel in parts per million, so 170_000 is 17%. A rate of 0 is falsy and picks the code
  // FREE instead of STD. The price makes rounding matter: one piece bears 17.0017, booked as
  // 17.00, and three bear 51.0051, booked as 51.01.
  const sell = (tax_rate_ppm: number, qty = '1') => {
    const line = { product_id, qty, unit_price: '100.01', tax_rate_ppm, tax_code: tax_rate_ppm ? 'STD' : 'FREE' };
    return owner.post('/sales', { customer_id: party_id, items: [line] });
  };
  const sale = await sell(170_000, '3');
  await sell(0);
  // A sale reversed within the same month leaves neither an amount nor a count behind: the two
  // documents expected at 17% are the first sale and its return.
  const mistake = await sell(170_000);
  await owner.post(`/sales/${mistake.id}/reverse`, { reason: 'Wrong price' });
  await owner.post('/returns', { sale_id: sale.id, items: [{ product_id, qty: '1' }] });
  await owner.post('/purchases', {
    supplier_id,
    items: [
      { product_id, qty: '1', unit_cost: '50', tax_code: 'STDP', tax_rate_ppm: 170_000 },
      { product_id, qty: '2', unit_cost: '15', tax_code: 'ZEROP', tax_rate_ppm: 0 },
    ],
  });
  // What is paid to the state is no tax of the month.
  await owner.post('/journal', {
    lines: [
      { account_id: idOf('2100'), debit: '9', credit: '0' },
      { account_id: idOf('1000'), debit: '0', credit: '9' },
    ],
  });

  // Both days belong to the period. The journal entry debits 2100 with 9 without any sale, so the
  // report has to show it as paid_and_adjusted and keep the output tax at 34.01.
  const scope = { from: '2026-03-01', to: '2026-03-31' };
  // Sales at 17% are 300.03 less 100.01 that came back, so 200.02, with a tax of 51.01 − 17.00 =
  // 34.01. Purchases bear 8.50 on 50.00, and two pieces at 15 make the 30.00 at 0%. The net is
  // 34.01 − 8.50 = 25.51.
  const report = await owner.get('/reports/tax?month=2026-03');
  expect(readTaxCashTax(report, 'PKR', scope)).toMatchObject({
    output: {
      rates: [
        { rate: '17%', rate_bps: '1700', taxable: '200.02', tax: '34.01', documents: 2 },
        { rate: '0%', taxable: '100.01', tax: '0.00', documents: 1 },
      ],
    },
    input: {
      rates: [
        { rate: '17%', taxable: '50.00', tax: '8.50', documents: 1 },
        { rate: '0%', taxable: '30.00', tax: '0.00', documents: 1 },
      ],
    },
    net_tax: '25.51',
    reconciled: true,
    tax_country: 'PK',
    ledger: { output_tax: '34.01', input_tax: '8.50', paid_and_adjusted: '9.00' },
  });
  expect((await owner.get('/reports/summary?from=2026-03-01&to=2026-03-31')).tax).toBe('25.51');
  expect(readTaxAttention(report, 'PKR', '2026-03')).toEqual({ ...scope, needsReview: false });

  // What is taken back once the month is closed counts in the next one: what was reported stays as it was.
  const late = await sell(170_000);
  // Read while the late sale still stands, so this copy includes its 100.01 and 17.00. The
  // comparison below means something only because the copy is taken before the month is closed and
  // the sale reversed.
  const march = await owner.get('/reports/tax?month=2026-03');
  server.pass({ days: 30 });
  const again = await server.signIn(owner);
  const [year] = await again.get('/fiscal-periods');
  // Splits the fiscal year into months. The periods are then read again, because the one for
  // March, found by its first day, is what gets closed.
  await again.post(`/fiscal-periods/${year.id}/months`, {});
  const closing = (await again.get('/fiscal-periods')).find((one: Answer) => one.startDate === scope.from);
  await again.post(`/fiscal-periods/${closing.id}/close`, {});
  await again.post(`/sales/${late.id}/reverse`, { reason: 'Wrong price' });
  // The whole March report must be equal, not just its totals. The reversal appears in April as
  // −100.01 and −17.00, though April has no sale of its own.
  expect(await again.get('/reports/tax?month=2026-03')).toEqual(march);
  expect(await again.get('/reports/tax?month=2026-04')).toMatchObject({
    output: { taxable: '-100.01', tax: '-17.00' },
    reconciled: true,
  });
});

test('the tax of a month stays in its reports after the tax got another account', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id: payable_account_id } = await owner.post('/accounts', { code: '2105', name: 'PRA', type: 'Liability' });
  const code = { code: 'SVC', name: 'Services', tax_type: 'sales' };
  await owner.post('/tax/codes', { ...code, payable_account_id });
  await owner.post('/tax/rates', { tax_code: 'SVC', rate_percent: '16', valid_from: '2026-01-01' });
  await owner.post('/modules/enable', { modules: ['services'] });
  const { id: service_id } = await owner.post('/services', { name: 'Repair', sale_price: '100' });
  const service_items = [{ service_id, qty: '1', unit_price: '100', tax_code: 'SVC', tax_rate_ppm: 160_000 }];
  await owner.post('/sales', { items: [], service_items });
  // Sends the same code without payable_account_id, so SVC no longer points to 2105, where the
  // 16.00 was already booked. A report that looked just at the accounts now in use would find the
  // document but not its ledger entry, and would not reconcile.
  await owner.post('/tax/codes', code);
  const month = {
    reconciled: true,
    output: { tax: '16.00' },
    ledger: { output_tax: '16.00', paid_and_adjusted: '0.00' },
  };
  expect(await owner.get('/reports/tax?month=2026-03')).toMatchObject(month);
  expect(await owner.get('/reports/summary?from=2026-03-01&to=2026-03-31')).toMatchObject({ tax: '16.00' });

  // The same must hold in the book of a device: filled from the server's codes and rates after the
  // change, its query for output accounts still has to find 2105.
  const device = openBook();
  cachePurchaseTaxRules(device, await owner.get('/tax/codes'), await owner.get('/tax/rates'));
  expect(device.db.all(TAX_ACCOUNTS.output, [SHOP])).toContainEqual({ id: payable_account_id });
});

test('the tax on services stands apart from that on goods, which another authority gets', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { id: payable_account_id } = await owner.post('/accounts', { code: '2105', name: 'PRA', type: 'Liability' });
  await owner.post('/tax/codes', { code: 'SVC', name: 'Services', tax_type: 'sales', payable_account_id });
  await owner.post('/tax/rates', { tax_code: 'SVC', rate_percent: '16', valid_from: '2026-01-01' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01' });
  await owner.post('/modules/enable', { modules: ['services', 'inventory'] });
  const { id: service_id } = await owner.post('/services', { name: 'Repair', sale_price: '100' });
  const { id: product_id } = await owner.post('/products', {
    name: 'Brake pad',
    opening_qty: '1',
    purchase_price: '10',
  });
  const sold = { qty: '1', unit_price: '100' };
  await owner.post('/sales', {
    items: [{ ...sold, product_id, tax_code: 'STD', tax_rate_ppm: 180_000 }],
    service_items: [{ ...sold, service_id, tax_code: 'SVC', tax_rate_ppm: 160_000 }],
  });
  const report = await owner.get('/reports/tax?month=2026-03');
  // The report splits the output tax by the account it was booked to. STD names no account here
  // and falls to 2100 with 18% of 100, while SVC names 2105 and puts its 16% there.
  const { output_accounts } = readTaxCashTax(report, 'PKR', { from: '2026-03-01', to: '2026-03-31' });
  expect(output_accounts).toEqual([
    { name: '2100 · Tax Payable', tax: '18.00' },
    { name: '2105 · PRA', tax: '16.00' },
  ]);
});

test('a bill with tax of both kinds tells only what can be claimed back, under its own rate', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/tax/codes', { code: 'OWN', tax_type: 'purchase', recoverable: false });
  for (const tax_code of ['OWN', 'STDP'])
    await owner.post('/tax/rates', { tax_code, rate_percent: '17', valid_from: '2026-01-01' });
  const { id: party_id } = await owner.post('/suppliers', { name: 'Landlord' });
  const { id: account_id } = (await owner.get('/accounts')).find(({ code }: Answer) => code === '6000');
  const line = { description: 'Rent', quantity: '1', unit_price: '100', tax_percent: '17', account_id };
  // Both lines bear 17% on 100, one without a code and one under OWN, which is not recoverable.
  // The percentage alone can't tell them apart; the code has to.
  const items = [line, { ...line, tax_code: 'OWN' }];
  const bill = await owner.post('/bills', { party_id, issue_date: '2026-03-10', due_date: '2026-03-10', items });
  await owner.post(`/bills/${bill.id}/post`, {});
  // So does a purchase, with or without a discount.
  const { id: rice } = await owner.post('/products', { name: 'Rice' });
  const { id: soap } = await owner.post('/products', { name: 'Soap' });
  const goods = { qty: '1', unit_cost: '100', tax_rate_ppm: 170_000 };
  const bought = [
    { ...goods, product_id: rice, tax_code: 'STDP' },
    { ...goods, product_id: soap, tax_code: 'OWN' },
  ];
  // Keeps the id of the last purchase in the loop, the one with the discount of 20, and that is
  // the one the goods go back from.
  let purchase_id: string | undefined;
  for (const discount of ['0', '20'])
    purchase_id = (await owner.post('/purchases', { supplier_id: party_id, items: bought, discount })).id;
  const report = () => owner.get('/reports/tax?month=2026-03');
  // The bill and the first purchase each count 100.00 of what can be claimed. The discount of 20
  // is spread over two lines of 100, so the second purchase counts 90.00. That makes 290.00, and
  // 17% of it is 49.30; the halves under OWN are left out.
  expect(await report()).toMatchObject({
    input: { rates: [{ rate: '17%', taxable: '290.00', tax: '49.30', documents: 3 }], taxable: '290.00' },
    ledger: { input_tax: '49.30' },
    reconciled: true,
  });
  // Both go back to the supplier together.
  const back = [rice, soap].map((product_id) => ({ product_id, qty: '1' }));
  // The rice goes back at its discounted 90.00, so 290.00 falls to 200.00 and the tax by 15.30 to
  // 34.00. The soap under OWN changes nothing here, as it was never counted.
  await owner.post('/purchase-returns', { purchase_id, items: back });
  expect((await report()).input).toMatchObject({ rates: [{ rate: '17%', taxable: '200.00', tax: '34.00' }] });
});

test('lines under different rates stay under their own, also when they go back', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  for (const [code, rate_percent] of [
    ['HIGH', '17'],
    ['LOW', '5'],
  ]) {
    await owner.post('/tax/codes', { code, tax_type: 'purchase', recoverable: true });
    await owner.post('/tax/rates', { tax_code: code, rate_percent, mode: 'exclusive', valid_from: '2026-01-01' });
  }
  const { id: rice } = await owner.post('/products', { name: 'Rice' });
  const { id: oil } = await owner.post('/products', { name: 'Oil' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Karim Mills' });
  const bought = await owner.post('/purchases', {
    supplier_id,
    items: [
      { product_id: rice, qty: '4', unit_cost: '100', tax_code: 'HIGH', tax_rate_ppm: 170_000 },
      { product_id: oil, qty: '4', unit_cost: '50', tax_code: 'LOW', tax_rate_ppm: 50_000 },
    ],
  });
  const sold = await owner.post('/sales', {
    items: [
      { product_id: rice, qty: '2', unit_price: '200', tax_rate_ppm: 170_000 },
      { product_id: oil, qty: '2', unit_price: '100', tax_rate_ppm: 50_000 },
    ],
  });
  // One piece of each article, used for the customer's return and for the one to the supplier.
  // Sales fall from 400 to 200 at 17% and from 200 to 100 at 5%; purchases from 400 to 300 and
  // from 200 to 150.
  const items = [rice, oil].map((product_id) => ({ product_id, qty: '1' }));
  await owner.post('/returns', { sale_id: sold.id, items });
  await owner.post('/purchase-returns', { purchase_id: bought.id, items });
  expect(await owner.get('/reports/tax?month=2026-03')).toMatchObject({
    output: {
      rates: [
        { rate: '17%', taxable: '200.00', tax: '34.00', documents: 2 },
        { rate: '5%', taxable: '100.00', tax: '5.00', documents: 2 },
      ],
    },
    input: {
      rates: [
        { rate: '17%', taxable: '300.00', tax: '51.00', documents: 2 },
        { rate: '5%', taxable: '150.00', tax: '7.50', documents: 2 },
      ],
    },
    reconciled: true,
  });

  // One article stands twice on a bill, at two rates.
  await owner.post('/stock-adjustments', { reason: 'Found', items: [{ product_id: rice, qty_delta: '5' }] });
  const twice = await owner.post('/sales', {
    items: [
      { product_id: rice, qty: '2', unit_price: '100', tax_rate_ppm: 170_000 },
      { product_id: rice, qty: '1', unit_price: '100', tax_rate_ppm: 50_000 },
    ],
  });
  // The return names the article but not the line, so it is shared by quantity: two thirds of 100
  // at 17% and one third at 5%. With the earlier sales this gives 200 + 200 − 66.67 = 333.33 and
  // 100 + 100 − 33.33 = 166.67.
  await owner.post('/returns', { sale_id: twice.id, items: [{ product_id: rice, qty: '1' }] });
  expect((await owner.get('/reports/tax?month=2026-03')).output.rates).toMatchObject([
    { rate: '17%', taxable: '333.33' },
    { rate: '5%', taxable: '166.67' },
  ]);
});

test('a return tells zero-rated, exempt and other untaxed sales apart, and nothing of the time before the registration', async ({
  server,
}) => {
  const account = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { id: product_id } = await account.post('/products', { name: 'Rice', opening_qty: '99', purchase_price: '10' });
  const before = await account.post('/sales', { items: [{ product_id, qty: '10', unit_price: '100' }] });
  server.pass({ days: 5 });
  const owner = await server.signIn(account);
  await register(owner, { STD: '18', ZERO: '0', EXEMPT: '0', OUTSIDE_SCOPE: '0' }, '2026-03-15');
  // These goods were sold before the registration began, so their return must not lower the output
  // of the month, although it happens after that day.
  await owner.post('/returns', { sale_id: before.id, items: [{ product_id, qty: '3' }] });
  const line = (unit_price: string, tax_code: string) => ({ product_id, qty: '1', unit_price, tax_code });
  await owner.post('/sales', { items: [line('10', 'STD'), line('100', 'ZERO'), line('200', 'EXEMPT')] });
  const apart = await owner.post('/sales', { items: [line('400', 'OUTSIDE_SCOPE')] });
  await owner.post('/sales', { items: [line('50', 'EXEMPT')] });
  const report = await owner.get('/reports/tax?month=2026-03');
  // Zero-rated sales count as taxable and exempt or out-of-scope ones don't: 10 + 100 = 110.00.
  // The tax is 18% of the 10 alone. The exempt row below still adds up two sales, 200 + 50.
  expect(report).toMatchObject({ output: { taxable: '110.00', tax: '1.80' }, reconciled: true });
  const { output } = readTaxCashTax(report, 'PKR', { from: '2026-03-01', to: '2026-03-31' });
  expect(output.rates.map(({ rate, classification, taxable }) => [rate, classification, taxable])).toEqual([
    ['18%', undefined, '10.00'],
    ['0%', 'exempt', '250.00'],
    ['0%', 'outside_scope', '400.00'],
    ['0%', 'zero', '100.00'],
  ]);
  // The row for outside_scope is the third one, as in the list above. It stays in the report at
  // 0.00 after everything under it came back, so the position of the other rows doesn't shift.
  await owner.post('/returns', { sale_id: apart.id, items: [{ product_id, qty: '1' }] });
  expect((await owner.get('/reports/tax?month=2026-03')).output.rates[2]).toMatchObject({ taxable: '0.00' });

  // What comes back of a mixed bill is untaxed for its own reason, not for that of the other goods.
  const { id: milk } = await owner.post('/products', { name: 'Milk', opening_qty: '9', purchase_price: '10' });
  const mixed = [line('30', 'ZERO'), { ...line('70', 'EXEMPT'), product_id: milk }];
  const { id: sale_id } = await owner.post('/sales', { items: mixed });
  await owner.post('/returns', { sale_id, items: [{ product_id: milk, qty: '1' }] });
  // The milk was exempt, so exempt goes up by 70 and down again to 250.00, while zero keeps the 30
  // and reaches 130.00. Taxable is therefore 10 + 130 = 140.00.
  expect((await owner.get('/reports/tax?month=2026-03')).output).toMatchObject({
    rates: [{}, { taxable: '250.00' }, {}, { taxable: '130.00' }],
    taxable: '140.00',
  });
});

test('a return tells zero-rated and exempt purchases apart, whatever paper they came with', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  await register(owner, { STD: '18', ZERO: '0', EXEMPT: '0' }, '2026-03-01');
  const { id: party_id } = await owner.post('/suppliers', { name: 'Karim Mills' });
  const products = [];
  for (const name of ['Rice', 'Milk', 'Tea']) products.push((await owner.post('/products', { name })).id);
  const codes = ['ZERO', 'EXEMPT', 'STD'];
  // Products and codes are paired by position: rice is ZERO, milk EXEMPT and tea STD. Reordering
  // either list would move the expected sums to other rows.
  const items = products.map((product_id, at) => {
    const tax_rate_ppm = codes[at] === 'STD' ? 180_000 : 0;
    return { product_id, qty: '2', unit_cost: '100', tax_code: codes[at], tax_rate_ppm };
  });
  const { id: purchase_id } = await owner.post('/purchases', { supplier_id: party_id, items });
  await owner.post('/purchase-returns', { purchase_id, items: [{ product_id: products[1], qty: '1' }] });
  const account = (await owner.get('/accounts')).find(({ code }: Answer) => code === '6000');
  const line = { description: 'Books', quantity: '1', unit_price: '50', account_id: account.id, taxPercent: '0' };
  const bill = await owner.post('/bills', {
    party_id,
    issue_date: '2026-03-10',
    due_date: '2026-03-10',
    items: [{ ...line, tax_code: 'EXEMPT' }],
  });
  await owner.post(`/bills/${bill.id}/post`, {});
  // Wages or a fee without tax are no purchase.
  for (const tax_code of ['ZERO', 'EXEMPT', 'STD', undefined]) {
    await owner.post('/expenses', { amount: '7', tax_code, payment_method: 'cash' });
  }
  // Exempt is 200 of milk less 100 returned, plus the bill of 50 and an expense of 7, so 157.00.
  // Zero is 200 + 7. The expenses under STD or without a code bear no tax and are left out, which
  // keeps 18% at 200.00.
  const { input } = await owner.get('/reports/tax?month=2026-03');
  expect(input.rates.map(({ rate, classification, taxable }: Answer) => [rate, classification, taxable])).toEqual([
    ['18%', undefined, '200.00'],
    ['0%', 'exempt', '157.00'],
    ['0%', 'zero', '207.00'],
  ]);
});

test('a bill whose tax is shared among its lines stands under the rate that was charged', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  for (const [rate_percent, valid_from] of [
    ['18', '2026-01-01'],
    ['17.5', '2026-04-01'],
  ]) {
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from });
  }
  const { id: product_id } = await owner.post('/products', { name: 'Rice' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Karim Mills' });
  const items = ['194.38', '21.85', '112.86'].map((unit_cost) => ({ product_id, qty: '1', unit_cost }));
  // The rate is given for the whole purchase. 18% of 329.09 is 59.24, but the lines rounded one by
  // one make 34.99 + 3.93 + 20.31 = 59.23, so one of them bears a cent that isn't its own. A rate
  // worked back from that line would not be 18%.
  await owner.post('/purchases', { supplier_id, items, tax_rate_ppm: 180_000 });
  // On 0.47 both 18% and the planned 17.5% round to 0.08, so the amount can't tell which rate was
  // charged. The row must still say 18%.
  await owner.post('/sales', { items: [{ product_id, qty: '1', unit_price: '0.47' }] });
  expect(await owner.get('/reports/tax?month=2026-03')).toMatchObject({
    output: { rates: [{ rate: '18%', taxable: '0.47' }] },
    input: { rates: [{ rate: '18%', taxable: '329.09' }] },
  });
});
