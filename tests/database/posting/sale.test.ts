/*
 * Checks offline sales from the terms given to the rows, journal entries and payload that come
 * out, and that a refused sale leaves no trace. A test opens a till, sets up the stock, tax
 * context or accounts it needs, posts through offlineSale and reads the ledger back; some rebuild
 * the sale from its payload to see that the server would reach the same result. Plain sales and
 * those with calculationVersion 2 follow different rules for discounts and tax, so the version
 * matters to the expected amounts. Expenses and payments appear where they share the choice of
 * bank account.
 */
import { expect, test } from 'vitest';
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { insert } from '../../../packages/database/insert.ts';
import { offlineExpense } from '../../../packages/database/posting/expense.ts';
import { offlinePayment } from '../../../packages/database/posting/payment.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { saleFromPayload } from '../../../packages/database/posting/sale-from-payload.ts';
import { priceSale } from '../../../packages/database/posting/sale-pricing.ts';
import type { SaleToPost } from '../../../packages/database/posting/sale-terms.ts';
import { idOf, SHOP } from '../book.ts';
import { DAY, entriesOf, openTill, payloadOf, remember, rowCounts, stock } from './till.ts';

const id = idOf('sale');
/**
 * The receipt further down uses the first id for itself as well as for its first split, and a
 * receipt whose id differs from that split is refused.
 */
const [first, second] = [idOf('rcpt-1'), idOf('rcpt-2')];
const rice = { productId: idOf('rice'), qty: 2, unitPriceMinor: 250 };
const sewing = { serviceId: idOf('sewing'), qty: '1', unitPriceMinor: 420 };
/**
 * Terms of a sale under version 2, which needs a rate, a price mode and a matching reviewed rule.
 * On the 500 of rice they give a tax of 50.
 */
const reviewed = { calculationVersion: 2, taxRatePpm: 100_000, priceMode: 'exclusive' } as const;

/**
 * Tries a sale and answers 'sold' or the error's code. A refusal has to leave the row counts as
 * they were, which also lets a test try the same id again on the same book.
 */
const codeOf = (sale: SaleToPost, book = openTill()) => {
  const before = rowCounts(book);
  try {
    offlineSale(book, { id, saleDate: DAY, ...sale });
    return 'sold';
  } catch (error) {
    expect(rowCounts(book)).toEqual(before);
    return (error as { code?: string }).code ?? String(error);
  }
};

test('a walk-in cash sale is posted with its tax, its stock and its cost', () => {
  const book = openTill();
  const tea = { productId: idOf('tea'), qty: '0.5', unitPriceMinor: 333 };
  // Rice comes to 500 and half a unit of tea at 333 to 166.5, rounded to 167. From 667 the
  // discount takes 50, 10% of the remaining 617 is 61.7, rounded to 62, and the total is 679.
  const sale = { id, saleDate: DAY, discountMinor: 50, taxRatePpm: 100_000, items: [rice, tea] };
  const operation = offlineSale(book, sale);

  expect(book.db.get('SELECT * FROM sales')).toMatchObject({
    invoice_no: `INV-LOCAL-${id.slice(-6).toUpperCase()}`,
    invoice_no_provisional: 1,
    warehouse_id: idOf('store'),
    subtotal_minor: 667,
    discount_minor: 50,
    tax_minor: 62,
    total_minor: 679,
    cogs_minor: 240,
    sync_state: 'local',
  });
  // The discount of the whole sale is not written onto the lines, but their taxes of 47 and 15 add
  // up to the 62 of the sale.
  expect(book.db.all('SELECT * FROM sale_items ORDER BY line_no')).toMatchObject([
    { line_no: 1, qty_scaled: 20_000, line_total_minor: 500, cogs_minor: 240, discount_minor: 0, tax_minor: 47 },
    { line_no: 2, qty_scaled: 5_000, line_total_minor: 167, cogs_minor: 0, discount_minor: 0, tax_minor: 15 },
  ]);
  // Only rice moves stock, 2 at a cost of 120, hence the 240. The tea adds revenue but neither a
  // movement nor a cost.
  expect(book.db.all('SELECT * FROM stock_movements WHERE source_id = ?', [id])).toMatchObject([
    {
      product_id: idOf('rice'),
      qty_delta_scaled: -20_000,
      unit_cost_minor: 120,
      total_cost_minor: -240,
      provisional: 1,
    },
  ]);
  // Revenue and cost are two entries, each of which balances: 679 against 617 and 62, then 240
  // against 240.
  expect(entriesOf(book, id)).toEqual([
    ['1000: 679', '4000: -617', '2100: -62'],
    ['5000: 240', '1200: -240'],
  ]);
  expect(payloadOf(operation)).toEqual({
    id,
    customer_id: null,
    warehouse_id: idOf('store'),
    sale_date: DAY,
    currency: 'PKR',
    discount_minor: 50,
    tax_rate_ppm: 100_000,
    items: [
      { id: expect.any(String), product_id: idOf('rice'), qty: '2.0000', unit_price_minor: 250 },
      { id: expect.any(String), product_id: idOf('tea'), qty: '0.5000', unit_price_minor: 333 },
    ],
    client_computed: { total_minor: 679, cogs_minor: 240, tax_minor: 62 },
  });
});

test('a plain sale comes to what the server makes of it, which is not told of discounts on its lines', () => {
  const book = openTill();
  // Without calculationVersion 2 the discount of 20 on the line has no effect, so both sides have
  // to arrive at 500. Taking it off here alone would make the till's total differ from the one
  // rebuilt from the payload.
  const operation = offlineSale(book, { id, saleDate: DAY, taxRatePpm: 0, items: [{ ...rice, discountMinor: 20 }] });
  expect(entriesOf(book, id)[0]).toEqual(['1000: 500', '4000: -500']);
  expect(priceSale(saleFromPayload(payloadOf(operation), () => 0)).totalMinor).toBe(500);
});

test('money that came with a sale is posted in it, and sent with it', () => {
  const book = openTill();
  // Puts 1500 under 1010, the bank head of this till, before a bank split names it.
  book.db.run("UPDATE accounts SET parent_id = ? WHERE code = '1500'", [idOf('1010')]);
  const operation = offlineSale(book, {
    ...reviewed,
    id,
    saleDate: DAY,
    customerId: idOf('buyer'),
    items: [{ ...rice, discountMinor: 20 }],
    receipt: {
      id: first,
      amountMinor: 528,
      splits: [
        { id: first, amountMinor: 300, method: 'cash', cashAccountId: idOf('1000') },
        { id: second, amountMinor: 228, method: 'bank', cashAccountId: idOf('1500') },
      ],
    },
  });

  // Version 2 does honour the discount on the line: 500 - 20 = 480, plus 10% makes 528. The whole
  // sum is first owed by the buyer, and the two splits of 300 and 228 then clear it in entries of
  // their own.
  expect(entriesOf(book, id)[0]).toEqual(['1100 of the party: 528', '4000: -480', '2100: -48']);
  expect(entriesOf(book, first)).toEqual([['1000: 300', '1100 of the party: -300']]);
  expect(entriesOf(book, second)).toEqual([['1500: 228', '1100 of the party: -228']]);
  expect(book.db.all('SELECT sale_id, amount_minor FROM payment_allocations ORDER BY rowid')).toEqual([
    { sale_id: id, amount_minor: 300 },
    { sale_id: id, amount_minor: 228 },
  ]);
  // The money travels inside the sale. A second pending operation for the payment would have it
  // sent twice.
  expect(book.pending().map(({ entity_type }) => entity_type)).toEqual(['sale']);
  expect(payloadOf(operation)).toMatchObject({
    settlement_version: 1,
    payment_id: first,
    amount_received_minor: 528,
    payment_splits: [{ id: first, amount_minor: 300, payment_method: 'cash', cash_account_id: idOf('1000') }, {}],
    calculation_version: 2,
    price_mode: 'exclusive',
  });
  // The first row belongs to the cash split. It ties the 300 received to the sale and weighs it by
  // what the sale was made of, 480 of revenue and 48 of tax.
  const evidence = book.db.get('SELECT context FROM journal_cash_flow_evidence ORDER BY rowid');
  expect(JSON.parse(String(evidence?.context))).toMatchObject({
    controlAmounts: { '1100': '300' },
    cashAccountCodes: ['1000'],
    sources: [
      {
        documentId: id,
        allocationMinor: '300',
        components: [
          { account: { code: '4000' }, weightMinor: '480' },
          { account: { code: '2100' }, weightMinor: '48' },
        ],
      },
    ],
  });
});

test('services are sold without a warehouse, into their own revenue head', () => {
  const book = openTill();
  book.db.run('UPDATE warehouses SET is_default = 0');
  // The price contains 5% tax, so 420 splits into 420 / 1.05 = 400 of revenue and 20 of tax.
  const sale = { ...reviewed, saleDate: DAY, taxCode: 'SVC', taxRatePpm: 50_000, priceMode: 'inclusive' } as const;
  const operation = offlineSale(book, { ...sale, id, serviceLines: [sewing] });

  expect(entriesOf(book, id)).toEqual([['1000: 420', '4900: -400', '2100: -20']]);
  expect(book.db.get('SELECT * FROM sale_service_items')).toMatchObject({
    line_no: 1,
    qty_scaled: 10_000,
    description: 'Sewing',
  });
  // The sale gave neither a description nor a revenue account; both are filled in from the service
  // and sent along.
  expect(payloadOf(operation).service_items).toMatchObject([
    { revenue_account_id: idOf('4900'), description: 'Sewing' },
  ]);
  // Goods do need a warehouse. The id is a new one because the first is taken by the service sale
  // and would be refused as a conflict.
  expect(codeOf({ id: idOf('more'), items: [rice] }, book)).toBe('NO_WAREHOUSE');
});

test('every line is taxed by its own rule, and its tax goes to the head of its code', () => {
  const book = openTill();
  // The order of these keys matters: their values are spread into the insert below and have to
  // match its column list, with the payable account last.
  const taxCode = { id: idOf('std'), tenant_id: SHOP, code: 'STD', name: 'GST', tax_type: 'sales' };
  book.db.run(
    'INSERT INTO tax_codes (id, tenant_id, code, name, tax_type, payable_account_id) VALUES (?, ?, ?, ?, ?, ?)',
    [...Object.values(taxCode), idOf('2200')],
  );
  const rule = (code: string, taxRatePpm: number) => ({ taxCode: code, taxRatePpm, priceMode: 'exclusive' as const });
  // 10% of 500 is 50 and goes to 2200, the account set on STD, not to 2100. The second line adds
  // 150 without tax, which makes 700 in all.
  const items = [
    { ...rice, ...rule('STD', 100_000) },
    { ...rice, qty: 1, unitPriceMinor: 150, ...rule('ZERO', 0) },
  ];
  const payload = payloadOf(offlineSale(book, { id, saleDate: DAY, calculationVersion: 2, items }));
  expect(entriesOf(book, id)[0]).toEqual(['1000: 700', '4000: -650', '2200: -50']);
  // With a rule on each line there is no single rate for the sale, so the payload must not name
  // one.
  expect(payload).not.toHaveProperty('tax_rate_ppm');
  expect(payload.items).toMatchObject([
    { tax_code: 'STD', tax_rate_ppm: 100_000 },
    { tax_code: 'ZERO', tax_rate_ppm: 0 },
  ]);
});

test('a tax amount that no rate explains is taken as it was declared', () => {
  const book = openTill();
  // No rate is given that could contradict the 33, so it is added to the 500 and sent as tax_minor
  // for the server to use the same amount.
  const operation = offlineSale(book, { id, saleDate: DAY, taxMinor: 33, items: [rice] });
  expect(entriesOf(book, id)[0]).toEqual(['1000: 533', '4000: -500', '2100: -33']);
  expect(payloadOf(operation)).toMatchObject({ tax_minor: 33, client_computed: { total_minor: 533 } });
});

test('all lines of a product together take no more than there is', () => {
  const book = openTill();
  // Leaves 3 of rice. Two lines of 2 would each fit alone but need 4 together, while 2 + 1 uses up
  // exactly what is there and is sold.
  stock(book, 'rice', -97, { id: idOf('sold') });
  expect(codeOf({ items: [rice, rice] }, book)).toBe('INSUFFICIENT_STOCK');
  expect(() => offlineSale(book, { items: [{ ...rice, qty: 4 }] })).toThrow(
    'Not enough stock of Rice 5 kg: need 4.0000, this device shows 3.0000',
  );
  expect(codeOf({ items: [rice, { ...rice, qty: 1 }] }, book)).toBe('sold');
  // Salt has nothing on hand in a new till, yet its sale is not held back.
  expect(codeOf({ id: idOf('more'), items: [{ ...rice, productId: idOf('salt') }] }, book)).toBe('sold');
});

test('a sale without a reviewed rule waits for one', () => {
  const book = openTill();
  const rate = { tax_code: 'STD', rate_ppm: '100000', mode: 'exclusive', valid_from: '2026-01-01' };
  const recorded = { ...rate, review_state: 'recorded' };
  const registered = { effective_from: '2026-01-01', registration_status: 'registered' };
  const context = { tenantId: SHOP, rates: [recorded], location: { history: [registered] } };
  const sale = { ...reviewed, items: [rice] };
  // Each change spoils one part of a context that is otherwise good: a doubled rate, a missing
  // review, a validity that has ended or starts in 2025, an unsettled registration, another
  // tenant.
  for (const change of [
    { rates: [recorded, recorded] },
    { rates: [rate] },
    { rates: [{ ...recorded, valid_to: '2026-03-01' }] },
    { rates: [{ ...recorded, valid_from: '2025-01-01' }] },
    { location: { history: [{ ...registered, registration_status: 'unconfigured' }] } },
    { tenantId: 'next door' },
  ]) {
    remember(book, offlineSalesKeys.context(SHOP), { ...context, ...change });
    expect(codeOf(sale, book)).toBe('OFFLINE_TAX_REVIEW_REQUIRED');
  }
  // With no context stored at all the sale has to wait as well, not go through untaxed.
  book.db.run('DELETE FROM settings');
  expect(codeOf(sale, book)).toBe('OFFLINE_TAX_REVIEW_REQUIRED');
  // The untouched context lets the same sale pass, which shows that the refusals above came from
  // the changed parts.
  remember(book, offlineSalesKeys.context(SHOP), context);
  expect(codeOf(sale, book)).toBe('sold');
});

/**
 * The total stays at 500 whatever the splits add up to, so receipt(300, 100) is 100 short. The
 * split ids differ by position, with the sale's id used for a third.
 */
const receipt = (...amounts: number[]) => ({
  id: first,
  amountMinor: 500,
  splits: amounts.map((amountMinor, at) => ({
    id: [first, second][at] ?? id,
    amountMinor,
    method: 'cash' as const,
    cashAccountId: idOf('1000'),
  })),
});
const sold = { items: [rice] };
const toBuyer = { ...sold, customerId: idOf('buyer') };

// The rice comes to 500, so 10% is 50 and a declared 49 is refused, as is '50' given as text.
// Splits need a customer, have to add up to the receipt, and may not number three; a discount of 1
// already leaves the receipt of 500 above the total. Under version 2 each line needs a complete
// rule. A discount of the full 500 leaves nothing to post, and a supplier used as customer is
// stopped by a database trigger.
test.each<[string, SaleToPost | Record<string, unknown>]>([
  ['BAD_SALE_VERSION', { ...sold, calculationVersion: 3 }],
  ['OFFLINE_FX_UNSUPPORTED', { ...sold, currency: 'USD' }],
  ['BAD_DATE', { ...sold, saleDate: '10/03/2026' }],
  ['BAD_DATE', { ...sold, dueDate: '2026-02-30' }],
  ['BAD_PAYMENT_SOURCE', { ...sold, paymentMethod: 'card' }],
  ['NO_ITEMS', { items: [] }],
  ['TAX_RULE_MISMATCH', { ...sold, calculationVersion: 2, taxRatePpm: 100_000 }],
  ['TAX_RULE_MISMATCH', { ...sold, ...reviewed, taxRatePpm: 90_000 }],
  ['TAX_RULE_MISMATCH', { calculationVersion: 2, items: [{ ...rice, ...reviewed }, rice] }],
  ['OFFLINE_TAX_CLASSIFICATION_UNSUPPORTED', { ...sold, ...reviewed, taxCode: 'LUX' }],
  ['BAD_SPLITS', { ...sold, receipt: receipt(500) }],
  ['BAD_SPLITS', { ...toBuyer, receipt: receipt(300, 100) }],
  ['BAD_SPLITS', { ...toBuyer, receipt: receipt(300, 100, 100) }],
  ['BAD_SPLITS', { ...toBuyer, receipt: { ...receipt(500), id: second } }],
  ['BAD_SPLITS', { ...toBuyer, discountMinor: 1, receipt: receipt(500) }],
  ['AMBIGUOUS_TAX', { taxMinor: 50, items: [{ ...rice, taxRatePpm: 100_000 }] }],
  ['TAX_MISMATCH', { ...sold, taxRatePpm: 100_000, taxMinor: 49 }],
  ['TAX_MISMATCH', { ...sold, taxRatePpm: 100_000, taxMinor: '50' }],
  ['TAX_MISMATCH', { items: [{ ...rice, taxRatePpm: 100_000, taxMinor: 49 }] }],
  ['BAD_TAX_CODE', { items: [{ ...rice, taxCode: 'std' }] }],
  ['BAD_QTY', { items: [{ ...rice, qty: 0 }] }],
  ['NO_PRODUCT', { items: [{ ...rice, productId: idOf('gold') }] }],
  ['OFFLINE_SERVICE_DATA_UNAVAILABLE', { serviceLines: [{ ...sewing, serviceId: idOf('repair') }] }],
  ['OFFLINE_SERVICE_REVENUE_UNAVAILABLE', { serviceLines: [{ ...sewing, revenueAccountId: idOf('1000') }] }],
  ['BAD_SERVICE_DESCRIPTION', { serviceLines: [{ ...sewing, description: 'x'.repeat(501) }] }],
  ['TOO_FEW_LINES', { ...sold, discountMinor: 500 }],
  ['SQLITE_CONSTRAINT_TRIGGER', { ...sold, customerId: idOf('mill') }],
  ['MISSING_PARTY', { ...sold, customerId: idOf('nobody') }],
])('%s: nothing is written (%#)', (code, sale) => {
  // The cast lets the table hold values that the type forbids, such as version 3 or payment by
  // card, which have to be caught at run time.
  expect(codeOf(sale as SaleToPost)).toBe(code);
});

test('a bank tender needs a bank head in the currency of the sale', () => {
  const book = openTill();
  book.db.run("UPDATE accounts SET currency = 'USD' WHERE code = '1010'");
  expect(codeOf({ ...sold, paymentMethod: 'bank' }, book)).toBe('CURRENCY_MISMATCH');
  // The account is still in USD, but once it is inactive it is no longer found at all, so the
  // answer changes from a mismatch to an unavailable bank.
  book.db.run("UPDATE accounts SET active = 0 WHERE code = '1010'");
  expect(codeOf({ ...toBuyer, paymentMethod: 'bank' }, book)).toBe('OFFLINE_BANK_UNAVAILABLE');
});

test('what is paid by bank goes to the main one, which the server is told, and a repeat stays there', () => {
  const book = openTill();
  const { tenantId } = book.identity;
  const meezan = idOf('meezan');
  const bank = { code: '1011', name: 'Meezan', type: 'Asset', currency: 'PKR', parent_id: idOf('1010'), active: 1 };
  // A second bank account under 1010. It is used because the remembered settings name it as the
  // main one, not because a sale asks for it.
  insert(book.db, 'accounts', { id: meezan, tenant_id: tenantId, ...bank });
  remember(book, offlineSalesKeys.context(tenantId), { settings: { main_bank_account_id: meezan } });
  const sale = { ...sold, id, saleDate: DAY, paymentMethod: 'bank' } as const;
  const payload = payloadOf(offlineSale(book, sale));
  expect(payload).toMatchObject({ payment_method: 'bank', cash_account_id: meezan });
  // Rebuilding the sale from its payload has to lead to the same account, otherwise the server
  // could book the money elsewhere.
  expect(saleFromPayload(payload, () => 0)).toMatchObject({ cashAccountId: meezan });
  expect(entriesOf(book, id)[0]?.[0]).toBe('1011: 500');

  const spent = { id: idOf('spent'), expenseDate: DAY, amountMinor: 70, paymentMethod: 'bank' };
  offlineExpense(book, spent);
  // Expenses choose their bank account by the same setting; the minus marks money going out.
  expect(entriesOf(book, spent.id)[0]).toContain('1011: -70');
  const paid = { id: first, partyId: idOf('buyer'), amountMinor: 90, method: 'bank' as const, paymentDate: DAY };
  const payment = offlinePayment(book, paid);
  expect(payloadOf(payment)).toMatchObject({ cash_account_id: meezan });

  // Another may be the main one by the time the server hears of it.
  remember(book, offlineSalesKeys.context(tenantId), { settings: { main_bank_account_id: idOf('1010') } });
  // A new sale follows the changed setting, while the earlier ones keep the account they were
  // posted to.
  const next = offlineSale(book, { ...sale, id: idOf('next') });
  expect(payloadOf(next)).toMatchObject({ cash_account_id: idOf('1010') });

  remember(book, offlineSalesKeys.context(tenantId), { settings: { main_bank_account_id: '' } });
  // Both repeats are still recognised although the setting has changed since. If the account of
  // the day counted as one of the terms, they would be refused as conflicts.
  expect(offlinePayment(book, paid).op_id).toBe(payment.op_id);
  expect(offlineSale(book, sale).op_id).toBeTruthy();
  // A new id makes this a new expense and not a repeat, so it is booked under the settings of now
  // and goes to 1010.
  offlineExpense(book, { ...spent, id: idOf('spent-2') });
  expect(entriesOf(book, idOf('spent-2'))[0]).toContain('1010: -70');
});
