/*
 * Checks that typed decimals become whole units without rounding.
 */
import { expect, test } from 'vitest';
import { decimalUnits, isDecimal, percentUnits } from '../../packages/shared/exact-text.ts';

// The third value exceeds what a number holds exactly, hence bigint. Too many decimals are
// refused, not cut off.
test.each([
  ['12.5', 2, 1250n],
  ['007', 0, 7n],
  ['90071992547409.931', 3, 90071992547409931n],
  ['12.345', 2, undefined],
  ['12.', 2, undefined],
  ['.5', 2, undefined],
  [' 5', 2, undefined],
  ['-5', 2, undefined],
  ['1e3', 2, undefined],
  [5, 2, undefined],
])('"%s" counted with %i decimals is %s', (text, decimals, units) => {
  expect(decimalUnits(text, decimals)).toBe(units);
});

test('a percentage ends at 100', () => {
  // With four decimals, 100.0001 is a single unit too much.
  expect(['17', '100', '100.0001'].map((text) => percentUnits(text, 4))).toEqual([170_000n, 1_000_000n, undefined]);
});

test('text of several lines is no number', () => {
  expect(isDecimal('5\n')).toBe(false);
});
