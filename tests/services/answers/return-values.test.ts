/*
 * Checks how the answers and requests of goods returns and credit notes are read. Quantities and
 * amounts are handled as exact text, so the expectations compare strings such as '1.50' rather
 * than numbers. The shared records `sale`, `saved` and `note` are good answers; a refusal case
 * spreads one of them and changes the fields that should be turned down. The closing test reads
 * the same records unspoiled, which shows that those refusals come from the change and not from
 * the record itself.
 */
import { expect, test } from 'vitest';
import {
  confirmCreditVoid,
  confirmReturn,
  confirmReturnReversal,
  readCreditNote,
  readReturnDocument,
  readReturnSource,
  returnQuantity,
  returnRequest,
} from '../../../public/services/answers/return-values.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

// Runs while the module loads, so the money setup is in place before a test body starts.
installPageMoney('PKR');

test('a quantity stays as it was written, and is never nothing', () => {
  // A whole number such as 2 is accepted and becomes text, while text keeps its zeros: '00.5'
  // isn't tidied to '0.5'.
  expect(['1.50', '00.5', 2].map(returnQuantity)).toEqual(['1.50', '00.5', '2']);
  // The number 1.5 is refused although the text '1.50' is fine, so a fraction has to arrive as
  // text. '1.23456' fails on its fifth decimal and '1 ' on its trailing space, which isn't
  // trimmed.
  for (const wrong of ['0.0000', '1.23456', '-1', 1.5, 0, '', null, '1 ']) {
    expect(() => returnQuantity(wrong), String(wrong)).toThrow('Enter an exact return quantity');
  }
});

/**
 * Sugar carries two quantities that disagree, 2.5 and 3, so the result shows which one was read.
 * Delivery has a `service_id` and no `product_id`, which keeps it out of the returnable items.
 */
const sale = {
  id: 'sale',
  status: 'posted',
  customer_id: null,
  currency: 'PKR',
  invoice_no: 'INV/7',
  items: [
    { product_id: 'sugar', product_name: 'Sugar', qty_exact: '2.5', qty: 3 },
    { service_id: 'delivery', product_name: 'Delivery' },
  ],
};
/**
 * The empty `partyId` matches the `customer_id` of null in `sale`: a sale without a customer still
 * belongs to this choice.
 */
const chosen = { id: 'sale', type: 'customer', partyId: '' } as const;

test('only the goods of the chosen document can come back', () => {
  expect(readReturnSource(sale, chosen)).toEqual({
    currency: 'PKR',
    reference: 'INV/7',
    items: [{ product_id: 'sugar', name: 'Sugar', qty: '2.5' }],
  });
  const [sugar, delivery] = sale.items;
  // What is still returnable outranks what was sold: with 0.5 beside the exact 2.5, the item is
  // offered with 0.5.
  const again = readReturnSource({ ...sale, items: [{ ...sugar, returnable_qty: '0.5' }] }, chosen);
  expect(again.items).toMatchObject([{ qty: '0.5' }]);
  for (const [change, refusal] of [
    [{ customer_id: 'ayesha' }, 'Choose a posted document belonging to this party'],
    [{ currency: 'USD' }, 'Only goods sold in your own currency can come back here'],
    [{ items: [sugar, sugar] }, 'Source product identity is duplicated'],
    [{ items: [{ ...sugar, returnable_qty: '0' }] }, 'Everything on this document was returned already.'],
    [{ items: [delivery] }, 'Nothing of this bill can come back'],
  ] as const) {
    expect(() => readReturnSource({ ...sale, ...change }, chosen)).toThrow(refusal);
  }
});

test('a customer’s return needs a reason, a supplier’s doesn’t', () => {
  const wanted = { id: 'return', sourceId: 'source', date: '2026-03-10', reason: ' ' };
  const items = [{ product_id: 'sugar', qty: '1.50' }];
  // `change` is spread last, so a case can replace the blank reason or the items.
  const request = (type: 'customer' | 'supplier', change = {}) => returnRequest({ ...wanted, type, items, ...change });
  // Comparing the JSON text also fixes the order of the keys. The supplier's source goes out as
  // `purchase_id`, the customer's below as `sale_id`, and the blank reason is passed on untouched.
  expect(JSON.stringify(request('supplier'))).toBe(
    '{"id":"return","purchase_id":"source","return_date":"2026-03-10","reason":" ","items":[{"product_id":"sugar","qty":"1.50"}]}',
  );
  expect(request('customer', { reason: 'Stale' })).toMatchObject({ sale_id: 'source', reason: 'Stale' });
  expect(() => request('customer')).toThrow('Choose the reason for this return.');
  expect(() => request('supplier', { items: [] })).toThrow('at least one returned item');
  expect(() => request('supplier', { items: [...items, ...items] })).toThrow('Return product identity is duplicated');
});

const item = { product_id: 'sugar', product_name: 'Sugar', qty: '1', unit_price: '100', line_total: '100' };
const saved = {
  id: 'return',
  type: 'customer',
  status: 'posted',
  return_no: 'RET/7',
  return_date: '2026-03-10',
  currency: 'PKR',
  total: '100.00',
  items: [item],
};
const note = {
  id: 'note',
  credit_no: 'CN/7',
  currency: 'PKR',
  status: 'open',
  issued_at: '2026-03-10',
  balance: '60',
};

test.each([
  ['Return identity or status does not match', () => readReturnDocument({ ...saved, type: 'gift' }, 'return')],
  ['Return product identity is duplicated', () => readReturnDocument({ ...saved, items: [item, item] }, 'return')],
  ['Return amount is invalid', () => readReturnDocument({ ...saved, total: '-1' }, 'return')],
  // The krona had decimals until 2003.
  [
    'This currency had other decimals on that date. This return can’t be saved here',
    () => readReturnDocument({ ...saved, currency: 'ISK', return_date: '2003-03-10' }, 'return'),
  ],
  ['The server’s answer was for another return', () => confirmReturn(saved, 'other', 'PKR', '2026-03-10')],
  [
    'It isn’t known whether the return was taken back',
    () => confirmReturnReversal({ id: 'return', status: 'void', replayed: false }, 'return'),
  ],
  [
    'Credit note identity or status does not match',
    () => readCreditNote({ ...note, status: 'redeemed' }, 'note', 'CN/7', 'PKR'),
  ],
  [
    'Voided credit note balance is unconfirmed',
    () => readCreditNote({ ...note, status: 'void' }, 'note', 'CN/7', 'PKR'),
  ],
  [
    'It isn’t known whether the credit note was cancelled',
    () => confirmCreditVoid({ ...note, released: '60' }, 'note', 'CN/7', 'PKR', '2026-03-10'),
  ],
])('%s', (refusal, read) => {
  // `toThrow` with a string looks for that text inside the message, so a case may give just a part
  // of the sentence.
  expect(read).toThrow(refusal);
});

test('what the server confirms is read as it was saved', () => {
  expect(readReturnDocument(saved, 'return')).toMatchObject({ date: '2026-03-10', items: [{ qty: '1' }] });
  expect(confirmReturn(saved, 'return', 'PKR', '2026-03-10').total).toBe('100.00');
  // The replayed reversal is accepted with `already_reversed` set; the refused case above has
  // neither a replay nor that field.
  const reversal = { id: 'return', status: 'void', replayed: true, already_reversed: true };
  expect(confirmReturnReversal(reversal, 'return').already_reversed).toBe(true);
  expect(readCreditNote(note, 'note', 'CN/7', 'PKR').balance).toBe('60');
  // The released '60.00' and the balance '60' differ as text but are the same amount, and the
  // cancellation is confirmed.
  const voided = { ...note, status: 'void', released: '60.00' };
  expect(confirmCreditVoid(voided, 'note', 'CN/7', 'PKR', '2026-03-10').released).toBe('60.00');
});
