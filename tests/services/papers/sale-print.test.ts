// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { fillPrintArea, type PrintOptions } from '../../../public/services/papers/sale-print.ts';
import type { SavedSale } from '../../../public/services/papers/sale-reading.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

// Runs once while the module loads, so PKR money formatting is in place before any test calls
// fillPrintArea.
installPageMoney('PKR');

const settings = { business_name: 'Corner shop', ntn: '1234567', document_footer: 'No returns after a week' };
/**
 * The name carries markup so that the first test can see it arrive as literal text. The quantity
 * has trailing zeros that must go in print: 1.5000 becomes 1.5.
 */
const line = { product_name: '<b>Tea</b>', qty_exact: '1.5000', rate_exact: '100.00', amount_exact: '150.00' };
const sale: SavedSale = {
  invoice_no: 'INV-7',
  sale_date: '2026-03-10',
  currency: 'PKR',
  items: [line],
  subtotal_exact: '150.00',
  discount_exact: '0.00',
  tax_amount_exact: '0.00',
  total_exact: '150.00',
  paid_exact: '100.00',
};

/**
 * Runs of whitespace become one space, but neighbouring elements with nothing between them stay
 * joined, which is why the patterns below read "150.00Paid:". A missing or empty area gives empty
 * text.
 */
const printed = () => document.getElementById('print-area')?.textContent?.replace(/\s+/g, ' ').trim() ?? '';

// A fresh, empty area for each test. The refusal cases at the end depend on it, since they expect
// to find no text at all.
beforeEach(() => {
  document.body.innerHTML = '<main><div id="print-area"></div></main>';
});

test('a receipt names the shop, the goods and what is still due', () => {
  fillPrintArea(sale, settings);
  expect(printed()).toMatch(/^Corner shopNTN: 1234567 Receipt No. INV-7 10 Mar 2026 Customer: Walk-in customer/);
  // 1.5 × 100.00 gives 150.00, and with 100.00 paid, 50.00 is still due.
  expect(printed()).toMatch(
    /<b>Tea<\/b>1\.5100\.00150\.00.*TOTAL: PKR 150\.00Paid: 100\.00Balance due: 50\.00 No returns/,
  );
  // A discount of 0.00 gets no row.
  expect(printed()).not.toContain('Discount');
  expect(document.body.dataset).toHaveProperty('printSale');
});

test('what was given adds up with the change', () => {
  // The sale records 150.00 as paid and 50.00 as change, so the paper shows 200.00 handed over.
  // The balance still comes from the recorded payment: 150.00 − 150.00 = 0.00.
  fillPrintArea({ ...sale, paid_exact: '150.00', change: '50.00' }, settings);
  expect(printed()).toContain('TOTAL: PKR 150.00Paid: 200.00Change: 50.00Balance due: 0.00');
});

test('an invoice numbers its lines, and a draft says that it is one', () => {
  // The customer has an id but no name, which must print as unavailable and not as a walk-in
  // customer.
  const draft = { ...sale, invoice_no: 'DRAFT', due_date: '2026-04-09', discount_exact: '5.00', customer_id: 'x' };
  fillPrintArea(draft, settings, { layout: 'a4' });
  expect(printed()).toMatch(/Invoice Draft preview .* Due: 9 Apr 2026 .*Customer: Name unavailable .*#Item.*1<b>Tea/);
  expect(printed()).toMatch(/Draft tax classification — review before posting.*Discount: -5\.00/);
});

test('a sale that was taken back says so on its papers', () => {
  fillPrintArea({ ...sale, status: 'void' }, settings);
  expect(printed()).toContain('Void receipt No. INV-7');
});

// Each case spoils one thing in a sale that would otherwise print. The cast on 'a5' gets a wrong
// layout past the type check, and the numeric quantity 1 is refused because exact quantities come
// as text.
test.each<[string, Partial<SavedSale>, PrintOptions?]>([
  ['Choose A4, 80 mm or 58 mm paper', {}, { layout: 'a5' as 'a4' }],
  ['Receipt lines are unavailable', { items: [] }],
  ['Receipt date or public number is unavailable', { invoice_no: '' }],
  ['Receipt quantity is unavailable', { items: [{ ...line, qty_exact: 1 }] }],
  ['Enter a quantity above zero', { items: [{ ...line, qty_exact: '0' }] }],
  ['Receipt amount is invalid', { items: [{ ...line, rate_exact: '-1' }] }],
  ['Receipt line name is unavailable', { items: [{ ...line, product_name: ' ' }] }],
  ['Required financial amount is unavailable', { total_exact: undefined }],
  ['Receipt payment exceeds the sale total', { paid_exact: '151.00' }],
])('"%s" leaves the print area as it was', (reason, changed, options) => {
  expect(() => fillPrintArea({ ...sale, ...changed }, settings, options)).toThrow(reason);
  // Still empty after the throw: the sale has to be checked in full before the first write to the
  // area.
  expect(printed()).toBe('');
});
