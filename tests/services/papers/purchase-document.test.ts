/*
 * Tests the contents of two papers, the purchase document and the payment voucher. Both are built
 * from saved records and a selection, and are refused when the two no longer agree. Quantities and
 * amounts are texts and are printed exactly as saved. The wording of a voucher follows its
 * direction, method and status, so a payment that is not posted is never shown as received, paid
 * or applied.
 */
import { expect, test } from 'vitest';
import { paymentHistoryContent } from '../../../public/services/papers/payment-history-document.ts';
import { purchaseDocumentContent } from '../../../public/services/papers/purchase-document.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

/**
 * The result of map is an array of unknown length to the type checker; the cast makes it a tuple
 * of four strings.
 */
const [id, lineId, productId, partyId] = [1, 2, 3, 4].map((last) => `00000000-0000-7000-8000-00000000000${last}`) as [
  string,
  string,
  string,
  string,
];

/**
 * A service takes the place of the product here, with product_id null. 2.50 x 100 = 250, saved as
 * '250.0' in the line and '250.00' in the total, and the paper must keep both spellings.
 */
const line = {
  id: lineId,
  product_id: null,
  service_id: productId,
  product_name: 'Milling',
  qty_exact: '2.50',
  rate: '100',
  amount: '250.0',
};
const purchase = {
  id,
  bill_no: 'B/7',
  status: 'posted',
  purchase_date: '2026-03-10',
  currency: 'PKR',
  supplier_name: null,
  items: [line],
  total_exact: '250.00',
  tax_amount: '0',
};

test('a purchase prints the texts that were saved', () => {
  expect(purchaseDocumentContent(purchase, id)).toMatchObject({
    title: 'Purchase B/7',
    party: 'No supplier linked',
    rows: [['Milling', '2.50', '100', '250.0']],
    totals: [
      ['Saved purchase total', '250.00'],
      ['Saved tax', '0'],
    ],
  });
});

// A supplier id with a blank name is refused, whereas a purchase with neither prints 'No supplier
// linked'. The quantity 2 fails for being a number, while '-1' is text but below zero.
test.each([
  [{ id: lineId }, 'Selected purchase identity/status is unavailable.'],
  [{ purchase_date: null }, 'Purchase date is unavailable.'],
  [{ supplier_id: partyId, supplier_name: ' ' }, 'Supplier identity is unavailable.'],
  [{ items: [] }, 'Purchase lines are unavailable.'],
  [{ items: [{ ...line, qty_exact: 2 }] }, 'Exact purchase quantity is unavailable.'],
  [{ total_exact: '-1' }, 'Purchase amount is invalid.'],
  [{ currency: null }, 'Accounting currency is unavailable'],
])('a purchase with %j is refused', (change, refusal) => {
  expect(() => purchaseDocumentContent({ ...purchase, ...change }, id)).toThrow(refusal);
});

/**
 * The blank reference counts as none and is printed as 'none recorded'; a reference that is not
 * text is refused further down.
 */
const payment = {
  id,
  payment_number: 'P/7',
  currency: 'PKR',
  method: 'cash',
  status: 'posted',
  payment_date: '2026-03-10',
  amount: '40.5',
  cash_account_id: productId,
  cash_account_name: 'Till',
  reference: ' ',
};
const party = { id: partyId, partyType: 'customer', displayName: 'Ayesha' };
/**
 * This is what was picked in the list: a receipt from a customer, not a settlement. The saved row
 * and the party have to match it.
 */
const selection = { id, reference: 'P/7', currency: 'PKR', partyId, supplier: false, settlement: false };
/**
 * The three arguments change the saved row, the selection and the party separately, so that a test
 * can make them disagree.
 */
const voucher = (change: object, chosen: object = {}, who: object = {}) =>
  paymentHistoryContent({ rows: [{ ...payment, ...change }] }, { ...selection, ...chosen }, { ...party, ...who });

test('a voucher says whether money has moved', () => {
  const { title, rows, totals, notes } = voucher({});
  expect([title, rows, totals]).toEqual([
    'Receipt voucher · P/7',
    [['Received from Ayesha', 'cash', '40.5']],
    [['Received', '40.5']],
  ]);
  // The dot does not match a line break, so the pattern also fixes that source and reference stand
  // on lines of their own.
  expect(notes).toMatch(/^This voucher .*\nSource: Till\nExternal reference: none recorded$/);

  // While approval is pending, a missing cash account is tolerated and the notes say so. A posted
  // payment without its account id is refused.
  const waiting = voucher({ status: 'pending_approval', cash_account_id: null, cash_account_name: null });
  expect(waiting.totals).toEqual([['Recorded amount', '40.5']]);
  expect(waiting.notes).toMatch(
    /^Status: pending_approval\. This is not a posted payment\.\nSource: unavailable; review/,
  );

  // The method and the settlement flag have to change together; the method alone is refused below
  // as a changed source. Status outranks the method: once void, the settlement shows a recorded
  // amount and no longer an applied one.
  const applied = voucher({ method: 'document settlement' }, { settlement: true });
  expect([applied.title, ...applied.totals]).toEqual(['Document settlement · P/7', ['Applied amount', '40.5']]);
  const takenBack = voucher({ method: 'document settlement', status: 'void' }, { settlement: true });
  expect(takenBack.totals).toEqual([['Recorded amount', '40.5']]);
  expect(takenBack.notes).toMatch(/^Status: void\. This is not a posted payment\./);
  const paid = voucher({}, { supplier: true }, { partyType: 'supplier' });
  expect([paid.title, ...paid.totals]).toEqual(['Payment voucher · P/7', ['Paid', '40.5']]);
});

test.each([
  [{ id: lineId }, 'Selected payment is unavailable in current history'],
  [{ method: 'document settlement' }, 'Selected payment reference, currency or source has changed'],
  [{ status: 'draft' }, 'Payment status is unavailable'],
  [{ amount: '0.00' }, 'Payment amount must be positive'],
  [{ cash_account_id: null }, 'Payment source identity is unavailable'],
  [{ reference: 7 }, 'Payment external reference is unavailable'],
])('a payment with %j is refused', (change, refusal) => {
  expect(() => voucher(change)).toThrow(refusal);
});

test('a payment of somebody else, or one that stands there twice, is refused', () => {
  expect(() => voucher({}, { supplier: true })).toThrow('Payment party identity has changed');
  // Two rows with the selected id are refused even though they are identical, so no row is picked
  // at random.
  expect(() => paymentHistoryContent({ rows: [payment, payment] }, selection, party)).toThrow('is unavailable');
});
