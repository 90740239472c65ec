/*
 * Checks that an offline purchase writes its bill, items, stock movements, journal entry and
 * outgoing payload as one whole, or nothing at all. Tests open a till, with a tax catalogue where
 * they need one, post a bill through offlinePurchase and read the tables back. The amounts are
 * traced from the line prices through tax to stock cost and ledger, where tax that can be claimed
 * back stays apart from the cost of the goods and other tax is added to it.
 */
import { expect, test } from 'vitest';
import { offlinePurchase } from '../../../packages/database/posting/purchase.ts';
import type { PurchaseItem, PurchaseToPost } from '../../../packages/database/posting/purchase-terms.ts';
import { cachePurchaseTaxRules } from '../../../packages/database/posting/tax-catalogue.ts';
import { idOf } from '../book.ts';
import { DAY, entriesOf, openTill, payloadOf, rowCounts } from './till.ts';

const id = idOf('bill');
const bill = { id, supplierId: idOf('mill'), purchaseDate: DAY };
/**
 * A line of rice unless the terms name another product; they are spread last and so win over the
 * defaults.
 */
const line = (qty: number | string, unitCostMinor: number, terms: Partial<PurchaseItem> = {}): PurchaseItem => ({
  productId: idOf('rice'),
  qty,
  unitCostMinor,
  ...terms,
});

/** A till that knows the rule of each code: its rate, its mode, and whether the tax can be claimed back. */
function openStore(rules: Record<string, [ratePpm: number, mode?: string, recoverable?: boolean]> = {}) {
  const book = openTill();
  const codes = Object.entries(rules).map(([code, [, , recoverable = true]]) => ({
    id: idOf(code),
    code,
    name: code,
    tax_type: 'purchase',
    recoverable,
  }));
  const rates = Object.entries(rules).map(([code, [rate_ppm, mode = 'exclusive']]) => ({
    id: idOf(`r${code}`),
    tax_code_id: idOf(code),
    rate_ppm,
    mode,
    valid_from: '2026-01-01',
  }));
  // Without rules no catalogue is cached at all, which leaves the till as openTill made it.
  if (codes.length > 0) cachePurchaseTaxRules(book, codes, rates);
  return book;
}

/**
 * Posts a small valid bill with the given changes laid over it. On failure it also compares the
 * row counts with those from before, so each refused case proves that nothing was left behind.
 * Pass a book to keep its state; otherwise a new one is opened.
 */
const codeOf = (purchase: Partial<PurchaseToPost>, book = openStore()) => {
  const before = rowCounts(book);
  try {
    offlinePurchase(book, { ...bill, items: [line(1, 100)], ...purchase });
    return 'bought';
  } catch (error) {
    expect(rowCounts(book)).toEqual(before);
    return (error as { code?: string }).code ?? String(error);
  }
};

test('a bill is posted with its tax, its stock and what the goods cost', () => {
  const book = openStore();
  const items = [line(1, 333), line('1.0000', 667, { productId: idOf('tea') })];
  // The lines add up to 333 + 667 = 1,000, and 17% of that is the declared tax of 170. Since this
  // tax can be claimed back, the goods enter stock at 1,000 while the supplier is owed 1,170.
  const operation = offlinePurchase(book, { ...bill, taxRatePpm: 170_000, taxMinor: 170, items });

  expect(book.db.get('SELECT * FROM purchases')).toMatchObject({
    bill_no: `BILL-LOCAL-${id.slice(-6).toUpperCase()}`,
    bill_no_provisional: 1,
    supplier_id: idOf('mill'),
    warehouse_id: idOf('store'),
    subtotal_minor: 1_000,
    tax_minor: 170,
    total_minor: 1_170,
    sync_state: 'local',
  });
  expect(book.db.all('SELECT line_no, qty_scaled, unit_cost_minor, line_total_minor FROM purchase_items')).toEqual([
    { line_no: 1, qty_scaled: 10_000, unit_cost_minor: 333, line_total_minor: 333 },
    { line_no: 2, qty_scaled: 10_000, unit_cost_minor: 667, line_total_minor: 667 },
  ]);
  expect(book.db.all('SELECT * FROM stock_movements WHERE source_id = ?', [id])).toMatchObject([
    { movement_type: 'purchase_receipt', qty_delta_scaled: 10_000, total_cost_minor: 333, provisional: 1 },
    { product_id: idOf('tea'), unit_cost_minor: 667 },
  ]);
  expect(entriesOf(book, id)).toEqual([['1200: 1000', '1300: 170', '2000 of the party: -1170']]);
  // The ids of the lines are made during posting, so they are taken from the payload itself; the
  // comparison below covers the rest exactly.
  const [first, second] = payloadOf(operation).items;
  expect(payloadOf(operation)).toEqual({
    id,
    supplier_id: idOf('mill'),
    warehouse_id: idOf('store'),
    purchase_date: DAY,
    currency: 'PKR',
    tax_rate_ppm: 170_000,
    items: [
      { id: first.id, product_id: idOf('rice'), qty: '1.0000', unit_cost_minor: 333 },
      { id: second.id, product_id: idOf('tea'), qty: '1.0000', unit_cost_minor: 667 },
    ],
    client_computed: { total_minor: 1_170, tax_minor: 170, acquisition_cost_minor: 1_000 },
  });
});

test('tax that cannot be claimed back is part of the cost, of this sale and of the next', () => {
  const book = openStore({ STD: [50_000, 'exclusive', false] });
  // The bill names no tax code and is still taxed by STD. 3 times 350 is 1,050, and 5% of it is
  // 52.5, rounded to 53, which gives a cost of 1,103. With no supplier named, the money leaves
  // 1000 at once.
  offlinePurchase(book, { id, purchaseDate: DAY, items: [line(3, 350)] });
  expect(entriesOf(book, id)).toEqual([['1200: 1103', '1000: -1103']]);
  // 1,103 over 3 pieces is 367.67, kept as 368. Three times 368 would be 1,104, so the total has
  // to be stored and not worked out from the unit cost.
  expect(
    book.db.get('SELECT unit_cost_minor, total_cost_minor FROM stock_movements WHERE source_id = ?', [id]),
  ).toEqual({ unit_cost_minor: 368, total_cost_minor: 1_103 });
  const cost = 'SELECT cached_unit_cost FROM product_cost_cache WHERE product_id = ?';
  expect(book.db.get(cost, [idOf('rice')])).toEqual({ cached_unit_cost: 368 });
});

test('what came free of charge bears no tax and no cost, wherever it stands on the bill', () => {
  const book = openStore();
  // 10% of 1,005 is 100.5, so the tax has to be rounded. The free line stands first and must still
  // keep a cost of 0.
  offlinePurchase(book, { ...bill, taxRatePpm: 100_000, items: [line(1, 0), line(1, 335), line(2, 335)] });
  expect(book.db.all('SELECT total_cost_minor FROM stock_movements WHERE source_id = ?', [id])).toEqual(
    [0, 335, 670].map((total_cost_minor) => ({ total_cost_minor })),
  );
});

// A price of 1,170 with 17% inside holds 1,000 net and 170 tax. 2.5 times 401 is 1,002.5 and
// rounds up to 1,003. In the mixed bill, GST takes 180 out of 1,180 and LOW adds 5% of 1,000,
// which makes 180 + 50 = 230 on a net of 2,000.
test.each<[string, Partial<PurchaseToPost>, { net: number; tax: number; payload?: object }]>([
  [
    'tax within the price',
    { taxRatePpm: 170_000, priceMode: 'inclusive', items: [line(1, 1_170)] },
    { net: 1_000, tax: 170 },
  ],
  ['half a paisa', { items: [line('2.50000', 401)] }, { net: 1_003, tax: 0 }],
  [
    'the rule of the code',
    { taxCode: 'GST', items: [line(1, 1_180)] },
    { net: 1_000, tax: 180, payload: { tax_rate_ppm: 180_000 } },
  ],
  [
    'a rule for each line, the code of the bill for the rest',
    { taxCode: 'GST', items: [line(1, 1_180), line(1, 1_000, { taxCode: 'LOW' })] },
    {
      net: 2_000,
      tax: 230,
      payload: { items: [{ price_mode: 'inclusive' }, { tax_code: 'LOW', price_mode: 'exclusive' }] },
    },
  ],
])('%s', (_, purchase, { net, tax, payload = {} }) => {
  const book = openStore({ GST: [180_000, 'inclusive'], LOW: [50_000] });
  const operation = offlinePurchase(book, { ...bill, items: [], ...purchase });
  expect(book.db.get('SELECT subtotal_minor, tax_minor FROM purchases')).toEqual({
    subtotal_minor: net,
    tax_minor: tax,
  });
  expect(payloadOf(operation)).toMatchObject(payload);
});

// GST is 18% on top of the price here, so 100 bears 18 and a declared 17 is refused. LUX and ZERO
// are not in the catalogue: they pass when no rate is declared, but LUX with a rate of its own has
// no rule to be checked against. A bill worth 0 yields too few ledger lines, and a customer used
// as supplier is stopped by a database trigger.
test.each<[string, Partial<PurchaseToPost>]>([
  ['OFFLINE_FX_UNSUPPORTED', { currency: 'USD' }],
  ['NO_ITEMS', { items: [] }],
  ['MISSING_PARTY', { supplierId: idOf('nobody') }],
  ['BAD_TAX_CODE', { taxCode: 'gst' }],
  ['BAD_TAX_CODE', { items: [line(1, 100, { taxCode: 'gst' })] }],
  ['AMBIGUOUS_TAX', { taxRatePpm: 0, items: [line(1, 100, { taxCode: 'GST' })] }],
  ['TAX_RATE_MISMATCH', { taxCode: 'GST', taxRatePpm: 170_000 }],
  ['TAX_MODE_UNSUPPORTED', { taxCode: 'GST', priceMode: 'inclusive' }],
  ['TAX_RULE_UNAVAILABLE', { taxCode: 'LUX', taxRatePpm: 250_000 }],
  ['bought', { taxCode: 'LUX' }],
  ['bought', { taxCode: 'ZERO' }],
  ['BAD_QTY', { items: [line(0, 100)] }],
  ['QTY_PRECISION', { items: [line('2.50001', 100)] }],
  ['BAD_AMOUNT', { items: [line(1, -100)] }],
  ['TAX_MISMATCH', { taxCode: 'GST', taxMinor: 17 }],
  ['TAX_MISMATCH', { items: [line(1, 100, { taxCode: 'GST', taxMinor: 17 })] }],
  ['AMOUNT_TOO_LARGE', { items: [line(2, 2 ** 53 - 1)] }],
  ['TOO_FEW_LINES', { items: [line(1, 0)] }],
  ['SQLITE_CONSTRAINT_TRIGGER', { supplierId: idOf('buyer') }],
])('%s: nothing is written unless it was bought (%#)', (code, purchase) => {
  expect(codeOf(purchase, openStore({ GST: [180_000] }))).toBe(code);
});

test('goods without a warehouse are not taken in', () => {
  const book = openStore();
  book.db.run('UPDATE warehouses SET is_default = 0');
  expect(codeOf({}, book)).toBe('NO_WAREHOUSE');
});

test('a bill that comes again is one bill, and another under its id is refused', () => {
  const book = openStore({ STD: [180_000] });
  const purchase = { ...bill, items: [line(2, 250)] };
  const operation = offlinePurchase(book, purchase);
  // A repeat that leaves out the date still counts as the same bill and gets the first operation
  // back.
  expect(offlinePurchase(book, { ...purchase, purchaseDate: undefined })).toMatchObject({ op_id: operation.op_id });
  // Naming STD is refused as a change, although a bill without a code falls under that rule
  // anyway; a stated rate of 0 differs from no rate too.
  for (const change of [{ supplierId: null }, { items: [line(2, 251)] }, { taxCode: 'STD' }, { taxRatePpm: 0 }]) {
    expect(codeOf({ ...purchase, ...change }, book)).toBe('IDEMPOTENCY_CONFLICT');
  }
});
