/*
 * Checks the amounts shown for an order before it is saved, and the check of the answer that
 * confirms it. A line is worked out first, then the order adds up its lines and applies a discount
 * and a tax of its own. Both need the offline engine, which is installed once for the whole file,
 * and both take the currency and the day of the order.
 */
import { beforeAll, expect, test } from 'vitest';
import { installOfflineEngine } from '../../public/local/offline-engine.ts';
import {
  type OrderLine,
  orderConfirmation,
  orderPreview,
  orderPreviewLine,
} from '../../public/services/order-preview.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

const DAY = '2026-03-02';
const line = { qty: '3', unit_price: '10.00', discount: '1.00', tax_percent: '10' };

beforeAll(() => {
  installPageMoney('PKR');
  // This has to come before the engine is installed, since the engine then stays for the rest of
  // the file.
  expect(() => orderPreviewLine(line, 'PKR', DAY)).toThrow('Exact order authority is unavailable');
  installOfflineEngine();
});

test('a line commits to its price less the discount of each unit, plus tax', () => {
  // In minor units: 3 × 10.00 is 3000, 3 × (10.00 − 1.00) is 2700, 10 percent of that is 270, and
  // together they make 2970.
  const amounts = { gross: 3000n, net: 2700n, tax: 270n, total: 2970n, display: '29.70' };
  expect(orderPreviewLine(line, 'PKR', DAY)).toEqual(amounts);
  expect(orderPreviewLine({ qty: 1, unit_price: '9' }, 'PKR', DAY).display).toBe('9.00');
});

test('an order has tax on its lines or on the whole', () => {
  const untaxed = { qty: '2.5', unit_price: '4.00' };
  // 29.70 for the taxed line and 2.5 × 4.00 = 10.00 for the other make 39.70, less 7 is 32.70.
  expect(orderPreview([line, untaxed], '7', '0', 'PKR', DAY)).toEqual({ subtotal: '39.70', total: '32.70' });
  expect(orderPreview([untaxed], '0', '1.5', 'PKR', DAY)).toEqual({ subtotal: '10.00', total: '11.50' });
  // ISK has no decimals today, but for this day in 2003 it is worked out with two. The day
  // therefore matters to the amounts.
  expect(orderPreview([untaxed], '0.25', '0', 'ISK', '2003-09-30')).toEqual({ subtotal: '10.00', total: '9.75' });
});

// The line carries tax of 10 percent, so a tax on the whole order is refused beside it. The
// discount of 27.01 is measured against the net 27.00, not against the 29.70 with tax.
test.each<[Partial<OrderLine>, string, string, string]>([
  [{ discount: '10.01' }, '0', '0', 'Per-unit discount exceeds the order price'],
  [{ discount: '-1' }, '0', '0', 'Per-unit discount exceeds the order price'],
  [{ qty: '0' }, '0', '0', 'Enter a quantity above zero'],
  [{ unit_price: '1.005' }, '0', '0', 'Financial amount exceeds its currency precision'],
  [{ tax_percent: 17.5 }, '0', '0', 'Tax requires exact percentage text'],
  [{ tax_percent: '17.125' }, '0', '0', 'Order tax permits at most two decimal places'],
  [{ tax_percent: '100.01' }, '0', '0', 'Order tax exceeds 100 percent'],
  [{}, '27.01', '0', 'Header discount exceeds the order net subtotal'],
  [{}, '0', '-1', 'Tax amount cannot be negative'],
  [{}, '0', '5.00', 'Use either line tax rates or a header tax amount'],
  [{}, '', '0', 'Required financial amount is unavailable'],
])('%j less %s plus %s: %s', (change, discount, tax, message) => {
  expect(() => orderPreview([{ ...line, ...change }], discount, tax, 'PKR', DAY)).toThrow(message);
});

test('an order needs its day', () => {
  expect(() => orderPreview([line], '0', '0', 'PKR', '')).toThrow('Choose the order date');
});

test('only the answer to this very order confirms it', () => {
  expect(orderConfirmation({ id: 'order', order_no: 'PO-7' }, 'order')).toBe('PO-7');
  const incomplete = 'Order confirmation is incomplete; keep the form and retry';
  // Another order's id, a blank number and a missing number all count as incomplete, because none
  // of them proves that this order was saved.
  for (const answer of [{ id: 'other', order_no: 'PO-7' }, { id: 'order', order_no: ' ' }, { id: 'order' }]) {
    expect(() => orderConfirmation(answer, 'order')).toThrow(incomplete);
  }
  expect(() => orderConfirmation([], 'order')).toThrow('Order confirmation is unavailable; keep the form and retry');
});
