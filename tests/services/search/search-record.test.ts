/*
 * Checks how searchRecordFields turns a fetched record, and the search row that led to it, into
 * pairs of label and value. The row is the reference: a bill must still have its id and public
 * reference, a party its type. Optional values that are absent drop out, whereas a missing
 * required one throws.
 */
import { expect, test } from 'vitest';
import { searchRecordFields } from '../../../public/services/search/search-record.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

const id = '0190c6a2-7b1e-7c3d-8e4f-5a6b7c8d9e0f';
const bill = { id, bill_number: 'B-7', status: 'posted', bill_date: '2026-03-02', currency: 'PKR', total: '120.50' };

test('a record is shown as it is read, with what it has', () => {
  const row = { id, kind: 'bills', label: 'B-7' } as const;
  // Amounts stay the strings they were, so 20.5 is not padded to 20.50, and the empty po_reference
  // gives no line.
  expect(searchRecordFields({ ...bill, notes: 'Rice', amount_due_exact: '20.5', po_reference: '' }, row)).toEqual([
    ['Public reference', 'B-7'],
    ['Status', 'posted'],
    ['Date', '2 Mar 2026'],
    ['Currency', 'PKR'],
    ['Saved total', '120.50'],
    ['Due', '20.5'],
    ['Notes', 'Rice'],
  ]);
  const party = { id, partyType: 'supplier', displayName: 'Karim', phone: '0300', email: null };
  // The label K differs from Karim without an error: a supplier's name is not held against the row
  // as a bill number is.
  expect(searchRecordFields(party, { id, kind: 'suppliers', label: 'K' })).toEqual([
    ['Name', 'Karim'],
    ['Phone', '0300'],
  ]);
});

test.each([
  ['bills', [], 'Selected record is unavailable'],
  ['bills', { ...bill, billId: 'other' }, 'Selected record identity has changed'],
  ['bills', { ...bill, bill_number: 'B-8' }, 'Selected public reference has changed'],
  ['bills', { ...bill, bill_date: null }, 'Selected document date is unavailable'],
  ['bills', { ...bill, total: undefined }, 'Exact saved document total is unavailable'],
  ['bills', { ...bill, total: '-1' }, 'Selected document amount is invalid'],
  ['bills', { ...bill, status: ' ' }, 'Current status is unavailable'],
  ['fixed_assets', { id }, 'Selected document family is unavailable'],
  ['customers', { id, partyType: 'supplier' }, 'Selected party type has changed'],
  ['customers', { id, partyType: 'customer' }, 'Current party name is unavailable'],
] as const)('%s %o: %s', (kind, record, message) => {
  expect(() => searchRecordFields(record, { id, kind, label: 'B-7' })).toThrow(message);
});
