/*
 * Checks the steps open to a restaurant order, the rounding of its lines and the naming of a
 * further round.
 */
import { expect, test } from 'vitest';
import { lineNetMinor, netMinor, nextRound, nextStatuses } from '../../public/shared/restaurant-orders.ts';

test('a served order can only be cancelled, and one that is paid or uploaded not even that', () => {
  expect(nextStatuses({ status: 'open' })).toEqual(['sent', 'cancelled']);
  expect(nextStatuses({ status: 'served', settle: null, state: 'queued' })).toEqual(['cancelled']);
  expect(nextStatuses({ status: 'served', settle: { payment_method: 'cash' } })).toEqual([]);
  expect(nextStatuses({ status: 'served', state: 'done' })).toEqual([]);
  // The word toString guards against a lookup that finds what a plain object inherits.
  for (const status of ['settled', 'cancelled', 'toString']) expect(nextStatuses({ status })).toEqual([]);
});

// Lines round half up to whole minor units: 1.5 × 333 = 499.5 gives 500, and 0.0001 × 4999 =
// 0.4999 gives 0. The last row is past what a number holds exactly.
test.each([
  ['1.5', 333, '500'],
  ['0.3333', 3, '1'],
  ['0.0001', 4999, '0'],
  ['0.0001', '5000', '1'],
  ['12', '1250', '15000'],
  ['3', 0, '0'],
  ['1.1', '9007199254740993', '9907919180215092'],
])('%s at %s costs %s minor units', (quantity, unit, net) => {
  expect(lineNetMinor(quantity, unit)).toBe(net);
});

test('an order costs the sum of its rounded lines', () => {
  expect(netMinor([{ net_minor: '500' }, { net_minor: '1' }])).toBe('501');
  expect(netMinor([])).toBe('0');
});

// A counter goes up only behind the table's own name or title: "Garden · 3" is itself a table, so
// it gets a second suffix. With "T1 · 3" open, T1 goes on to 4, though 2 is free.
test.each([
  ['T1', 'T1', [], 'T1 · 2'],
  ['T1 · 2', 'T1', [], 'T1 · 3'],
  ['T1', 'T1', ['T1 · 3'], 'T1 · 4'],
  ['Garden · 3', 'Garden · 3', [], 'Garden · 3 · 2'],
  ['Four guests', 'T1', ['Four guests · 2'], 'Four guests · 3'],
])('guests of %s at %s, with %j open besides, order again', (title, table, open, next) => {
  expect(nextRound(title, table, open)).toBe(next);
});
