/*
 * Checks the two directions between a record and its address: searchDestination turns a kind and
 * an id into a hash with params, and destinationFromHash reads such a hash back. Reading has three
 * outcomes that are kept apart here: a destination, null when the hash names no record, and an
 * error when it names one badly. The cases share no state.
 */
import { expect, test } from 'vitest';
import { SEARCH_KINDS } from '../../public/services/search/header-search-records.ts';
import { destinationFromHash, searchDestination } from '../../public/services/search-destination.ts';

const ID = '0190C6A2-7b1e-7c3d-8e4f-5a6b7c8d9e0f';

test('every kind of record is found again by its own address', () => {
  for (const kind of Object.keys(SEARCH_KINDS)) {
    const destination = searchDestination({ kind, id: ID });
    expect(destinationFromHash(destination.hash)).toEqual(destination);
  }
});

// Plain objects inherit toString, so looking up the kind must not accept inherited names. SI-1
// fails because it is no UUID.
test.each([null, {}, { kind: 'toString', id: ID }, { kind: 'sales', id: 'SI-1' }])('no screen shows %o', (row) => {
  expect(() => searchDestination(row)).toThrow('This record cannot be opened from here.');
});

// Params come out in a fixed order with defaults filled in: sales gains tab=invoices, and a ledger
// address without a tab gains tab=gl ahead of acc, from and to.
test.each([
  [`#/sales?id=${ID}`, `id=${ID}&tab=invoices`],
  [`/ledger?from=2025-01-01&acc=${ID}`, `tab=gl&acc=${ID}&from=2025-01-01`],
  [`#/ledger?to=2025-03-01&from=2025-02-01&acc=${ID}&tab=gl`, `tab=gl&acc=${ID}&from=2025-02-01&to=2025-03-01`],
  [`#/purchases?orderId=${ID}`, `orderId=${ID}`],
])('%s is read as %s', (hash, params) => {
  expect(destinationFromHash(hash)?.params).toBe(params);
});

test.each(['', '#/customers', `#customers?id=${ID}`, '#/workspace/stock', '#/ledger?tab=pl'])(
  '"%s" names no record',
  (hash) => {
    expect(destinationFromHash(hash)).toBeNull();
  },
);

// A repeated key is refused even when both values agree. 2025-02-30 has the right shape but is no
// day of the calendar, so it gets another message than the timestamp.
test.each([
  [`#/services?job=${ID}&booking=${ID}`, 'Selected record type is ambiguous.'],
  [`#/customers?id=${ID}&id=${ID}`, 'Selected record identifier is invalid.'],
  [`#/customers?id=${ID}?`, 'Selected record identifier is invalid.'],
  ['#/customers?id=7', 'Selected record identifier is invalid.'],
  [`#/customers?id=${ID}&tab=gl`, 'Selected record filters are unsupported or ambiguous.'],
  [`#/sales?id=${ID}&tab=so`, 'Selected record filters are unsupported or ambiguous.'],
  [`#/ledger?acc=${ID}&tab=gl&tab=gl`, 'Selected record filters are unsupported or ambiguous.'],
  [`#/ledger?acc=${ID}&from=2025-03-01&to=2025-02-01`, 'Selected ledger date range is reversed.'],
  [`#/ledger?acc=${ID}&from=2025-03-01T10:00:00Z`, 'Selected ledger date is invalid.'],
  [`#/ledger?acc=${ID}&from=2025-03-01&from=2025-03-01`, 'Selected ledger date is invalid.'],
  [`#/ledger?acc=${ID}&from=2025-02-30`, 'Accounting date is invalid'],
])('%s is refused', (hash, message) => {
  expect(() => destinationFromHash(hash)).toThrow(message);
});
