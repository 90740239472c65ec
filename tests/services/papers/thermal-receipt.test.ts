// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fmt } from '../../../public/core/fmt.ts';
import type { SavedSale } from '../../../public/services/papers/sale-reading.ts';
import { counterReceiptDocument, counterReceiptSale } from '../../../public/services/papers/shell-counter-receipt.ts';
import {
  formatThermalReceipt,
  printThermalReceipt,
  type ReceiptSettings,
} from '../../../public/services/papers/thermal-receipt.ts';
import { moneyIn } from '../../shared/money/fixture.ts';

// Money has to be stubbed again for each test, because the teardown removes all stubbed globals.
// Emptying the body also takes away a print area that an earlier test left.
beforeEach(() => {
  vi.stubGlobal('Money', moneyIn('PKR'));
  document.body.innerHTML = '';
});
afterEach(() => void vi.unstubAllGlobals());

/**
 * This sale uses the plain field names such as qty and total, where the fixture in
 * sale-print.test.ts uses the _exact ones; SavedSale admits both. It is paid in full, with no
 * discount, tax or change.
 */
const sale: SavedSale = {
  invoice_no: 'INV-7',
  sale_date: '2026-03-10',
  currency: 'PKR',
  items: [{ name: 'Tea <b>strong</b>', qty: '1.5000', unit_price: '100', line_total: '150' }],
  subtotal: '150',
  discount: '0',
  tax_amount: '0',
  total: '150',
  paid: '150',
};
const shop = { business_name: 'Karim & Sons' };

/** The receipt as somebody reads it. */
function textOf(changes: Partial<SavedSale> = {}, settings: ReceiptSettings = shop): string {
  // The receipt comes as HTML text, so it is parsed in a detached element and read back. A name
  // that wasn't escaped would lose its tags here, and the first test would miss them.
  const page = document.createElement('div');
  page.innerHTML = formatThermalReceipt({ ...sale, ...changes }, settings);
  return page.textContent.replace(/\s+/g, ' ');
}

test('a receipt shows what was sold, and only the rows that say something', () => {
  const paid = textOf();
  for (const part of ['Karim & Sons', 'Walk-in customer', 'Tea <b>strong</b>', '1.5', 'PKR 150.00', '*INV-7*']) {
    expect(paid).toContain(part);
  }
  // These rows would hold only zeros for a sale paid in full, so they are left out.
  for (const row of ['Discount:', 'Tax:', 'Change:', 'Balance Due:']) expect(paid).not.toContain(row);

  // Nothing paid of 150 leaves 150.00 due, and here the paid row stays although it is zero.
  const owed = textOf({ paid: '0', payment_method: 'On account', customer_name: 'Ahmed' });
  expect(owed).toContain('Paid (On account):PKR 0.00');
  expect(owed).toContain('Balance Due:PKR 150.00');
  // Without an invoice number the receipt is marked as a draft. The discount is stored as a
  // positive 10 and printed with a minus.
  const draft = textOf({ invoice_no: undefined, discount: '10', tax_amount: '5', change: '50' });
  for (const part of ['*DRAFT*', 'Discount:-PKR 10.00', 'Tax:PKR 5.00', 'Change:PKR 50.00'])
    expect(draft).toContain(part);
});

test('what was given adds up with the change, and the shop has the last word', () => {
  const receipt = textOf(
    { sale_date: '2026-03-10T19:27', payment_method: 'Cash', change: '350' },
    { ...shop, phone: '0300 1234567', document_footer: 'No returns after a week' },
  );
  expect(receipt).toMatch(/^ ?Karim & Sons.*Tel: 0300 1234567.*Date:10 Mar 2026 19:27/);
  // 150 recorded as paid plus 350 change makes the 500.00 that the customer handed over.
  expect(receipt).toMatch(/TOTAL:PKR 150.00.*Paid \(Cash\):PKR 500.00.*Change:PKR 350.00/);
  expect(receipt).toContain('No returns after a week');
  // The shop's own footer takes the place of the thanks.
  expect(receipt).not.toContain('Thank you');
});

test('a receipt that is printed again tells what came back since, and of a sale taken back no debt', () => {
  // The 100 counted as paid includes the 40 credited since. The receipt splits it into 60.00 paid
  // and 40.00 in returns and credits, and 150 − 100 leaves 50.00 due.
  const since = textOf({ paid: '100', credited_exact: '40', payment_method: 'On account' });
  expect(since).toMatch(/PKR 60.00.*Returns and credits:PKR 40.00.*Balance Due:PKR 50.00/);
  // The void sale has 150 unpaid, yet must not ask for it.
  expect(textOf({ paid: '0', status: 'void' })).not.toContain('Balance Due');
});

test('goods name their rate only where there are several', () => {
  const lines = ['18', '5'].map((tax_percent) => ({ name: 'Tea', qty: '1', rate: '75', amount: '75', tax_percent }));
  // The escape before the rate is the Unicode left-to-right isolate, which keeps number and
  // percent sign together in right-to-left text.
  expect(textOf({ items: lines })).toMatch(/Tea · \u206618%.*Tea · \u20665%/);
  expect(textOf({ items: lines.slice(1) })).not.toContain('Tea ·');
});

test('the PDF of the till’s receipt has the sums of the printed one', () => {
  // The tax is in minor units: 1800 is 18.00, which is 18 percent of the 100 for rice. Tea is
  // taxed at zero but still names its rate, because the rates differ.
  const [rice, tea] = [
    { name: 'Rice', qty: '2', rate: '50', amount: '100', tax: 1800n, percent: '18' },
    { name: 'Tea', qty: '1', rate: '50', amount: '50', tax: 0n, percent: '0' },
  ];
  const bill = {
    no: 'INV-7',
    date: '2026-03-10',
    time: '19:27',
    party: null,
    payName: 'Cash',
    currency: 'PKR',
  } as const;
  // The sums agree: 150 − 10 + 18 = 158, or 15,800 in minor units. The tender of 20,000 is 200.00,
  // so there is change as well.
  const figures = {
    sub: '150',
    disc: '10',
    tax: '18',
    total: '158',
    totalMinor: 15_800n,
    cash: true,
    tenderMinor: 20_000n,
  };
  const receipt = { ...bill, ...figures, lines: [rice, tea] };
  const majorOf = (minor: bigint) => moneyIn('PKR').format(minor, 'PKR');
  // The same receipt takes two paths: straight to rows and totals for the PDF, and by way of
  // counterReceiptSale to the printed HTML.
  const { rows, totals } = counterReceiptDocument(receipt, { business: 'Karim & Sons', online: true, majorOf });
  expect(rows.map(([name]) => name)).toEqual(['Rice · \u206618%\u2069', 'Tea · \u20660%\u2069']);
  const printed = textOf(counterReceiptSale(receipt, majorOf));
  // The first total is skipped and the others must be found in the printed text with the same
  // amounts. Both sides are put in lower case, as only the capitals of the labels may differ.
  for (const [label, amount] of totals.slice(1)) {
    expect(printed.toLowerCase()).toContain(`${label}:${fmt.money(amount, 'PKR')}`.toLowerCase());
  }
});

// Each case changes one field of the good sale. 150.005 has three decimals where PKR allows two,
// and 151 is one more than the total.
test.each<[Partial<SavedSale>, string]>([
  [{ subtotal: '150.005' }, 'exceeds its currency precision'],
  [{ tax_amount: '-1' }, 'Receipt totals must not be negative'],
  [{ change: '-1' }, 'Receipt change must not be negative'],
  [{ paid: '151' }, 'Invoice payment exceeds its total'],
  [{ sale_date: 'yesterday' }, 'Accounting date is unavailable'],
])('a sale that doesn’t add up gets no receipt (%o)', (changes, message) => {
  expect(() => textOf(changes)).toThrow(message);
});

test('a receipt is printed alone, and nothing of it stays on the page', () => {
  const print = vi.fn();
  vi.stubGlobal('print', print);
  // With no print area on the page the answer is false, and the print dialog must not open.
  expect(printThermalReceipt(sale, shop)).toBe(false);
  expect(print).not.toHaveBeenCalled();

  document.body.innerHTML = '<main><div id="print-area"></div></main>';
  expect(printThermalReceipt(sale, shop)).toBe(true);
  // The area started inside main, but this selector matches only a direct child of the body. That
  // is where it must be for the rest of the page to be hidden around it.
  const area = document.querySelector('body > #print-area');
  expect([print.mock.calls.length, area?.children.length]).toEqual([1, 1]);
  // Locking the book empties the area, so that the customer's receipt doesn't stay behind in the
  // page.
  window.dispatchEvent(new Event('zarlen:book-lock'));
  expect(area?.children.length).toBe(0);
});
