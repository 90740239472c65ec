/*
 * Tests the balance of a sale and the one-line receipt text made for sharing. Amounts are decimal
 * strings, and missing figures or names lead to an error or to wording that admits the gap.
 */
import { expect, test } from 'vitest';
import { buildReceiptShareText, receiptBalanceExact } from '../../../public/services/papers/receipt-share.ts';

const sale = { invoice_no: 'INV-7', currency: 'PKR', total_exact: '100.5', paid_exact: '20.25' };
const shop = { business_name: ' Karim & Sons ' };

// The result keeps the decimals of the longer operand, so 1.50 - 1.5 gives 0.00 while 10 - 10
// gives 0. Paying more than the total is an error, not a negative balance.
test.each([
  ['100.5', '20.25', '80.25'],
  ['10', '10', '0'],
  ['1.50', '1.5', '0.00'],
  ['5', '6', 'Receipt payment exceeds the sale total'],
  ['-5', '0', 'A complete sale is required to share a receipt'],
  ['5', undefined, 'A complete sale is required to share a receipt'],
])('of %s less %s, %s is left', (total_exact, paid_exact, expected) => {
  const balance = () => receiptBalanceExact({ total_exact, paid_exact });
  if (/^\d/.test(expected)) expect(balance()).toBe(expected);
  else expect(balance).toThrow(expected);
});

test('the text to share names the shop, the customer and what is left', () => {
  // In the case with a credit, paid_exact already contains it: 20.25 - 20.00 leaves 0.25 paid in
  // money, and the balance stays at 80.25.
  expect(buildReceiptShareText({ ...sale, customer_name: 'Ahmed {x}' }, shop)).toBe(
    'Karim & Sons · Receipt INV-7 · Ahmed {x} · PKR 100.5 · Paid PKR 20.25 · Balance due PKR 80.25',
  );
  // What was brought back is no money.
  expect(buildReceiptShareText({ ...sale, credited_exact: '20.00' }, shop)).toContain(
    'Paid PKR 0.25 · Balance due PKR 80.25 · Returns and credits PKR 20.00',
  );
  // An id without a name is reported as a gap; a sale with neither is a walk-in.
  expect(buildReceiptShareText({ ...sale, customer_id: 'x' }, shop)).toContain('Customer name unavailable');
  expect(buildReceiptShareText(sale, shop)).toContain('Walk-in customer');
  expect(() => buildReceiptShareText(sale, { business_name: ' ' })).toThrow('Business identity is unavailable');
  expect(() => buildReceiptShareText({ ...sale, invoice_no: '' }, shop)).toThrow('A complete sale is required');
});
