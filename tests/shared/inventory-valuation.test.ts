/*
 * Takes stock through its cost layers: receipts add layers, sales draw from them by FIFO, LIFO or
 * weighted average, and reversals put quantity and cost back. The helpers fix product 7 and sale
 * s1, so that giveBack finds what consume drew. Every test starts with an empty stock, but within
 * a test the checks build on what earlier calls left behind, so their order matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { COST_LAYER_TABLES } from '../../public/shared/inventory-layers.ts';
import { createInventoryValuation, type StockConsumption } from '../../public/shared/inventory-valuation.ts';
import { moneyIn } from './money/fixture.ts';
import { openStatements } from './prepared-statements.ts';

/**
 * Holds the currency but no database, which is passed with each call; one instance can thus serve
 * all tests.
 */
const valuation = createInventoryValuation(moneyIn('PKR'));

let db: ReturnType<typeof openStatements>;
// Product 9 belongs to another tenant and must stay out of the report; product 8 never gets stock.
beforeEach(() => {
  db = openStatements(`${COST_LAYER_TABLES}
    CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT);
    CREATE TABLE products (id INTEGER PRIMARY KEY, tenant_id INTEGER, name TEXT, sku TEXT);
    INSERT INTO products VALUES (7, 1, 'Rice', 'R'), (8, 1, 'Lentils', NULL), (9, 2, 'Next door', NULL);`);
});

/**
 * Receipts share a date unless told otherwise, which leaves the order of entry to decide between
 * them.
 */
const receive = (qty: string | number, unit_cost_minor: number, received_at = '2026-03-01') =>
  valuation.receiveStock(db, { product_id: 7, qty, unit_cost_minor, received_at });
const consume = (qty: string | number, terms: Partial<StockConsumption> = {}) =>
  valuation.consumeStock(db, { product_id: 7, qty, source_type: 'sale', source_id: 's1', ...terms });
/**
 * Without a quantity, everything still out for the sale comes back; 0 gives back nothing.
 */
const giveBack = (qty?: number) => valuation.reverseConsumption(db, { source_type: 'sale', source_id: 's1', qty });
const layers = () => db.prepare('SELECT qty_remaining AS qty, unit_cost_minor AS cost FROM cost_layers').all();
const value = () => valuation.valuationReport(db).total_value_minor;

// The later date is entered first, to show that dates decide. FIFO takes 10 × 500 + 5 × 700 =
// 8,500, and 8,500 / 15 rounds to 567.
test('what is sold costs what the layers cost, in the order of the method', () => {
  receive(10, 700, '2026-03-05');
  receive(10, 500);
  const draws = (method: string) => {
    const { consumptions, ...result } = consume(15, { method });
    // Refills the layers, so that the next method draws on the same stock.
    giveBack();
    return { ...result, draws: consumptions.map((draw) => [draw.qty, draw.unit_cost_minor, draw.received_at]) };
  };
  expect(draws('FIFO')).toEqual({
    method: 'FIFO',
    ifrs_compliant: true,
    total_cost_minor: 8_500,
    total_cost: 85,
    unit_cost_minor: 567,
    draws: [
      [10, 500, '2026-03-01'],
      [5, 700, '2026-03-05'],
    ],
  });
  expect(draws('LIFO')).toMatchObject({ total_cost_minor: 9_500, ifrs_compliant: false });

  // Same date as the layer at 700: LIFO must take the one entered last.
  receive(10, 600, '2026-03-05');
  const newest = (method: string) => consume(1, { method }).consumptions[0]?.unit_cost_minor;
  expect([newest('LIFO'), newest('FIFO')]).toEqual([600, 500]);
});

// (100 × 1,200 + 50 × 1,400) / 150 rounds to 1,267, and the sale costs 30 × 1,267 = 38,010. The
// first layer takes in all the stock; the other stays, empty.
test('the average makes one layer of all', () => {
  receive(100, 1_200);
  receive(50, 1_400);
  expect(valuation.wacUnitCostMinor(db, 1, 7)).toBe(1_267);
  valuation.setMethod(db, 'wac');
  expect(consume(30)).toMatchObject({ method: 'WAC', total_cost_minor: 38_010, unit_cost_minor: 1_267 });
  expect(layers()).toEqual([
    { qty: 120, cost: 1_267 },
    { qty: 0, cost: 1_400 },
  ]);
});

// The missing 0.01 costs 5 at the average of 500 and belongs to no layer. Given back, it becomes
// real stock: 10 in place of 9.99.
test('stock that is not there is refused, or taken at the average and given back like the rest', () => {
  receive(9.99, 500);
  expect(() => consume(10)).toThrow('Insufficient costed stock for product 7: need 10, have 9.99');
  const { consumptions, ...result } = consume(10, { allowShort: true });
  expect(result).toMatchObject({ total_cost_minor: 5_000, unit_cost_minor: 500 });
  expect(consumptions[1]).toEqual({
    layer_id: null,
    qty: 0.01,
    unit_cost_minor: 500,
    total_cost_minor: 5,
    shortfall: true,
  });
  expect(giveBack()).toEqual({ total_cost_minor: 5_000, total_cost: 50, restored: 10 });
  expect([valuation.availableQty(db, 1, 7), value()]).toEqual([10, 5_000]);
});

// The sale drew 5 at 500 and 5 at 700. Returning 4 gives 4 × 700 = 2,800; the rest is 700 + 5 ×
// 500 = 3,200.
test('a return goes back to the layers it came from, the last draw first, and never twice', () => {
  receive(5, 500);
  receive(9, 700);
  consume(10);
  expect(giveBack(0)).toEqual({ total_cost_minor: 0, total_cost: 0, restored: 0 });
  expect(giveBack(4)).toMatchObject({ total_cost_minor: 2_800, restored: 4 });
  expect(giveBack()).toMatchObject({ total_cost_minor: 3_200, restored: 6 });
  expect(giveBack()).toMatchObject({ restored: 0 });
  expect(layers().map(({ qty }) => qty)).toEqual([5, 9]);
});

// Half of 501 rounds up to 251, so the second half must cost the 250 that remain.
test('fractions add up: the parts of a piece cost what the piece cost, there and back', () => {
  receive(1, 501);
  const half = () => consume(0.5).total_cost_minor;
  expect([half(), half(), value()]).toEqual([251, 250, 0]);
  expect([giveBack(0.25), giveBack(0.25), giveBack()].map((part) => part.total_cost_minor)).toEqual([125, 125, 251]);
  expect(value()).toBe(501);
  // Ten tenths must leave exactly zero, which plain floating-point subtraction would miss.
  for (let sold = 0; sold < 10; sold += 1) consume('0.1');
  expect(valuation.availableQty(db, 1, 7)).toBe(0);

  receive(0.5, 1);
  receive(0.5, 1);
  // Each half is worth half a minor unit; rounding both up would make 2 out of 1.
  const averaged = () => consume(0.5, { method: 'WAC' }).total_cost_minor;
  expect(averaged() + averaged()).toBe(1);
});

// Both refusals must come before the first write, including the merging of layers that WAC does.
test('a refusal leaves everything as it was', () => {
  receive(5, 500);
  expect(() => consume(1.00001)).toThrow('Invalid exact quantity: 1.00001');
  const unready = createInventoryValuation(moneyIn());
  expect(() => unready.consumeStock(db, { product_id: 7, qty: 2, method: 'WAC' })).toThrow(
    expect.objectContaining({ code: 'OFFLINE_FUNCTIONAL_CURRENCY_MISSING' }),
  );
  expect(layers()).toEqual([{ qty: 5, cost: 500 }]);
  expect(db.prepare('SELECT * FROM cost_consumptions').all()).toEqual([]);
});

// A fraction of a minor unit is cut off (1234.9 gives 1234), while a cost in major units is
// rounded (12.345 gives 1235). No cost means 0.
test('receipts are costed in whole minor units', () => {
  receive(1, 1234.9);
  valuation.receiveStock(db, { product_id: 7, qty: 1, unit_cost: 12.345 });
  valuation.receiveStock(db, { product_id: 7, qty: 1 });
  expect(layers().map(({ cost }) => cost)).toEqual([1234, 1235, 0]);
  expect(() => receive(0, 1)).toThrow('Receipt quantity must be greater than zero');
  expect(() => receive(1, -1)).toThrow('Unit cost cannot be negative');
  expect(() => consume(-1)).toThrow('Consumption quantity must be greater than zero');
});

// Products without stock are listed too, with zeros.
test('the report values every product of the business by the chosen method', () => {
  receive(3, 250);
  expect(valuation.valuationReport(db)).toEqual({
    method: 'FIFO',
    items: [
      { product_id: 8, name: 'Lentils', sku: null, qty: 0, value_minor: 0, value: 0, unit_cost: 0 },
      { product_id: 7, name: 'Rice', sku: 'R', qty: 3, value_minor: 750, value: 7.5, unit_cost: 2.5 },
    ],
    total_value_minor: 750,
    total_value: 7.5,
  });
  expect(valuation.setMethod(db, 'lifo')).toEqual({ method: 'LIFO', ifrs_compliant: false });
  expect(valuation.getMethod(db)).toBe('LIFO');
  expect(() => valuation.setMethod(db, 'hifo')).toThrow('Unknown valuation method: hifo');
  // Even a database without a settings table answers with the default.
  expect(valuation.getMethod(openStatements(''))).toBe('FIFO');
});
