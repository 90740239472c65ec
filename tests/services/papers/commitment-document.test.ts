/*
 * Checks what goes on the paper of a sales order, a customer's purchase order, an order to a
 * supplier and a credit note. A content function takes a saved record and the selection the user
 * made, makes sure that they belong together and that the figures add up, and returns rows, totals
 * and notes. One sound record of each kind is the base, and the refusals change a field or two of
 * it. Figures that don't reconcile throw, so no paper is made from them.
 */
import { expect, test } from 'vitest';
import {
  customerPurchaseOrderContent,
  purchaseOrderContent,
  salesOrderContent,
} from '../../../public/services/papers/commitment-document.ts';
import { creditNoteContent } from '../../../public/services/papers/credit-note-document.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

/**
 * The number fills the last twelve digits, so the ids have the form of a UUID and differ by their
 * number.
 */
const idOf = (number: number) => `00000000-0000-7000-8000-${String(number).padStart(12, '0')}`;
/**
 * Shared by the orders and the credit note, so their id, number and currency all have to match it.
 */
const selection = { id: idOf(1), reference: 'SO/7', currency: 'PKR' };

const line = {
  id: idOf(2),
  product_id: idOf(3),
  product_name: 'Sugar',
  ordered_qty: '2.5000',
  delivered_qty: '1',
  invoiced_qty: 0,
  unit_price: '100',
  line_total: '250',
};
/**
 * The figures agree: 2.5 × 100 is 250, less 50.5 plus 10 is 209.5. The number stands under
 * order_no, so_no and po_no, so that one record can serve for all three kinds of order.
 */
const order = {
  id: idOf(1),
  order_no: 'SO/7',
  so_no: 'SO/7',
  po_no: 'SO/7',
  kind: 'sales_order',
  currency: 'PKR',
  status: 'Confirmed',
  order_date: '2026-03-10T09:00:00Z',
  expected_date: '2026-03-20',
  party_id: null,
  subtotal: '250',
  discount: '50.5',
  tax_amount: '10',
  total: '209.5',
  items: [line],
  notes: 'At the back door',
};
const supplied = {
  id: idOf(2),
  product_id: idOf(3),
  product_name: 'Sugar',
  ordered_qty: '0.5',
  received_qty: '0',
  unit_cost: '0.35',
  discount: '0.08',
};
/**
 * The subtotal, tax and total taken over from the sales order don't fit these items, and that does
 * no harm: the commitment is checked against committed_amount_exact, before tax.
 */
const purchase = {
  ...order,
  party_id: idOf(4),
  supplier_name: 'Mills',
  committed_amount_basis: 'before_receipt_tax',
  discount: '0',
  committed_amount_exact: '0.1',
  items: [supplied],
};
/**
 * The 40 used here is what takes the credit from 100 to its balance of 60.
 */
const use = { id: idOf(6), entry_id: idOf(7), amount: '40', redeemed_at: '2026-03-12' };
const credit = {
  id: idOf(1),
  credit_no: 'SO/7',
  currency: 'PKR',
  status: 'open',
  issued_at: '2026-03-10',
  journal_entry_id: idOf(5),
  original: '100',
  balance: '60',
  redemptions: [use],
  party_id: null,
};
const lines = (count: number) => Array.from({ length: count }, (_, at) => ({ ...line, id: idOf(at + 10) }));

test('an order prints the saved figures, and says that it is no invoice', () => {
  // Saved quantities lose their trailing zeros, amounts get two decimals, and the time is cut from
  // the date. An order without a party is for a walk-in customer.
  expect(salesOrderContent(order, selection)).toMatchObject({
    title: 'Sales order · SO/7',
    party: 'Walk-in customer',
    date: '2026-03-10',
    rows: [['Sugar', '2.5', '1', '100.00', '250.00']],
    totals: [
      ['Subtotal', '250.00'],
      ['Header discount', '50.50'],
      ['Header tax', '10.00'],
      ['Order commitment', '209.50'],
    ],
    notes:
      'This is an order commitment, not an invoice or payment receipt. Delivery and invoicing are separate. ' +
      'Status: Confirmed. Expected date: 2026-03-20. Notes: At the back door',
  });
  // Half a unit at 0.35 is 0.175.
  expect(purchaseOrderContent(purchase, selection)).toMatchObject({
    party: 'Mills',
    rows: [['Sugar', '0.5', '0', '0.35', '0.18', '0.08']],
    totals: [
      ['Header discount', '0.00'],
      ['Ordered commitment', '0.10'],
    ],
  });
  // 500 lines of 250 are 125000, and the tax of 10 makes 125010. This is the most that is taken:
  // 501 lines are refused below.
  const many = { ...order, kind: 'customer_po', items: lines(500), subtotal: '125000', discount: '0', total: '125010' };
  expect(customerPurchaseOrderContent(many, selection).rows).toHaveLength(500);
});

const CHANGED = 'Selected document identity or currency has changed';
const SOURCE = 'Selected sales order source is unavailable';
const TOTALS = 'Sales order totals do not reconcile';

// With both numbers changed the order is simply another one; with so_no alone it contradicts
// itself. An invoiced 1.5 is within the 2.5 ordered but above the 1 delivered. In the last case
// the order adds up, 251 − 50.5 + 10 = 210.5, but its lines come to 250.
test.each([
  [{ order_no: 'SO/8', so_no: 'SO/8' }, CHANGED],
  [{ currency: 'USD' }, CHANGED],
  [{ order_no: ' ' }, 'Public document number is unavailable'],
  [{ status: 'Lost' }, 'Order status is unavailable'],
  [{ kind: 'customer_po' }, SOURCE],
  [{ so_no: 'SO/8' }, SOURCE],
  [{ party_id: idOf(4), customer_name: ' ' }, 'Document party name is unavailable'],
  [{ items: lines(501) }, 'Document lines are unavailable'],
  [{ items: [line, line] }, 'Document line identity is unavailable'],
  [{ items: [{ ...line, product_id: null, service_id: idOf(3) }] }, 'Order product identity is unavailable'],
  [{ items: [{ ...line, invoiced_qty: '1.5' }] }, 'Received quantity exceeds the ordered quantity'],
  [{ items: [{ ...line, unit_price: '0.335' }] }, 'Financial amount exceeds its currency precision'],
  [{ items: [{ ...line, line_total: '-250' }] }, 'Document amount cannot be negative'],
  [{ total: '209.51' }, TOTALS],
  [{ subtotal: '251', total: '210.5' }, TOTALS],
])('a sales order with %j is refused', (change, refusal) => {
  expect(() => salesOrderContent({ ...order, ...change }, selection)).toThrow(refusal);
});

// Unlike a sales order, an order to a supplier must name its party. An item can't be a product and
// a service at once, and a discount of 0.19 is more than the 0.18 the line is worth.
test.each([
  [{ party_id: null }, 'Selected purchase order source is unavailable'],
  [{ items: [{ ...supplied, service_id: idOf(3) }] }, 'Order service identity is unavailable'],
  [{ items: [{ ...supplied, discount: '0.19' }] }, 'Purchase order line discount exceeds its value'],
  [{ committed_amount_exact: '0.11' }, 'Purchase order commitment does not reconcile'],
])('an order to a supplier with %j is refused', (change, refusal) => {
  expect(() => purchaseOrderContent({ ...purchase, ...change }, selection)).toThrow(refusal);
});

test('a credit note shows what became of the credit', () => {
  // Voiding takes the balance to 0 although just 40 of the 100 was used. The use stays on the
  // paper, and the date and reason go into the notes.
  const voided = { ...credit, status: 'void', balance: '0', voided_at: '2026-03-15', void_reason: 'Given twice' };
  const { rows, totals, notes } = creditNoteContent(voided, selection);
  expect(rows).toEqual([
    ['2026-03-10', 'Credit issued', '100.00'],
    ['2026-03-12', 'Recorded credit use', '40.00'],
  ]);
  expect(totals.map(([, amount]) => amount)).toEqual(['100.00', '40.00', '0.00']);
  expect(notes).toMatch(/Status: void\. Voided on 2026-03-15\. Reason: Given twice\.$/);
});

const BALANCE = 'Credit note balance does not reconcile';
const USE = 'Recorded credit use is unavailable';

// The balance must be 100 − 40 = 60, and a credit that is redeemed or void can't have 60 left. The
// same use given twice is refused as a use, before the balance is looked at. A use on 9 March is
// earlier than the credit itself.
test.each([
  [{ journal_entry_id: null }, 'Issued credit source is unavailable'],
  [{ balance: '61' }, BALANCE],
  [{ status: 'redeemed' }, BALANCE],
  [{ status: 'void' }, BALANCE],
  [{ redemptions: [use, use] }, USE],
  [{ redemptions: [null] }, USE],
  [{ redemptions: [{ ...use, redeemed_at: '2026-03-09' }] }, USE],
])('a credit note with %j is refused', (change, refusal) => {
  expect(() => creditNoteContent({ ...credit, ...change }, selection)).toThrow(refusal);
});
