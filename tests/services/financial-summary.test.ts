/*
 * Checks the arithmetic behind financial summaries: texts become whole minor units as bigint, are
 * added or divided there, and come back as texts with the decimals of their currency. Amounts are
 * never rounded on the way in; only averages, costs and shares are rounded or cut. The money rules
 * of the page are installed once, before any case, with PKR as its currency.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  amountMinor,
  averageAmount,
  balancesByCurrency,
  chartFraction,
  financialDate,
  percentOf,
  quantityCost,
  sumAmounts,
  summaryCurrency,
} from '../../public/services/financial-summary.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

describe('an amount at the boundary', () => {
  // The currency sets how many decimals are filled up: 12.5 in PKR becomes 1250, and 12 in JPY
  // stays 12. The krona still has two decimals on the last day of September 2003 and none from the
  // next day on.
  test.each([
    ['12.5', 'PKR', undefined, 1250n],
    ['-0', 'PKR', undefined, 0n],
    ['007.50', 'PKR', undefined, 750n],
    ['12', 'JPY', undefined, 12n],
    ['1.234', 'KWD', undefined, 1234n],
    ['1.50', 'ISK', '2003-09-30', 150n],
  ])('%s %s', (text, currency, day, minor) => {
    expect(amountMinor(text, currency, day)).toBe(minor);
  });

  test.each([
    ['12.505', 'PKR', undefined],
    ['12.0', 'JPY', undefined],
    ['1.50', 'ISK', '2003-10-01'],
  ])('%s %s has too many decimals and is never rounded', (text, currency, day) => {
    // The digits count and not their value, so 12.0 is refused in JPY although nothing would be
    // lost.
    expect(() => amountMinor(text, currency, day)).toThrow('Financial amount exceeds its currency precision');
  });

  // The number 12 is refused as well: an amount has to arrive as text, since a float may have lost
  // digits already.
  test.each([' 12', '+12', '.5', '12.', '1e3', '1,000', '', 12, null, undefined])('%j is no amount', (value) => {
    expect(() => amountMinor(value, 'PKR')).toThrow('Required financial amount is unavailable');
  });

  test('needs its currency and, where one is given, a real day', () => {
    for (const currency of ['pkr', '', undefined]) {
      expect(() => amountMinor('1', currency)).toThrow('Accounting currency is unavailable');
    }
    // An empty day counts as given and wrong, even when there is nothing to add.
    expect(() => sumAmounts([], 'PKR', '')).toThrow('A valid accounting date is required');
  });
});

test('sums are exact and stay apart by currency', () => {
  expect([sumAmounts([], 'PKR'), sumAmounts(['1.5', '-0.25'], 'PKR')]).toEqual(['0.00', '1.25']);
  // Adding 0.1 a thousand times as floats would miss 100 by a little.
  expect(sumAmounts(Array(1000).fill('0.10'), 'PKR')).toBe('100.00');
  const rows = [
    { amount: '5', currency: 'JPY' },
    { amount: '0.10', currency: 'PKR' },
    { amount: '0.20', currency: 'PKR' },
  ];
  expect(balancesByCurrency(rows)).toEqual([
    { currency: 'JPY', amount: '5' },
    { currency: 'PKR', amount: '0.30' },
  ]);
  expect(summaryCurrency()).toBe('PKR');
});

test('shares are cut for bars and rounded for percentages', () => {
  // 2/3 is cut after six decimals and not rounded up. Bars stay between 0 and 1, and a whole of
  // zero gives 0 instead of a division by zero.
  expect([chartFraction(2n, 3n), chartFraction(15n, 10n), chartFraction(-3n, 10n), chartFraction(5n, 0n)]).toEqual([
    0.666666, 1, 0, 0,
  ]);
  // 1/8 is 12.5 percent and becomes 13, or -13 below zero. Unlike bars, percentages may pass 100.
  expect([percentOf(1n, 8n), percentOf(-1n, 8n), percentOf(15n, 10n), percentOf(5n, 0n)]).toEqual([
    '13',
    '-13',
    '150',
    '0',
  ]);
});

test('averages and costs are rounded half away from zero', () => {
  // -0.05 over 2 is -2.5 minor units, which becomes -3. No entries are accepted only with a total
  // of zero.
  expect([averageAmount('10.00', 3, 'PKR'), averageAmount('-0.05', 2, 'PKR'), averageAmount('0', 0, 'PKR')]).toEqual([
    '3.33',
    '-0.03',
    '0.00',
  ]);
  expect(() => averageAmount('1.00', 0, 'PKR')).toThrow('Amount has no entries');
  expect(() => averageAmount('1.00', 1.5, 'PKR')).toThrow('Invalid entry count');
  // 0.05 × 0.5 is 2.5 minor units and becomes 3.
  expect(quantityCost('0.05', '0.5', 'PKR')).toBe('0.03');
});

describe('an accounting day', () => {
  test.each([
    [null, undefined],
    ['2024-02-29', '2024-02-29'],
    ['2024-03-01T23:30:00+05:00', '2024-03-01'],
  ])('%s is %s', (value, day) => {
    // A missing date gives undefined and no error.
    expect(financialDate(value)).toBe(day);
  });

  test.each([
    ['2024-3-1', 'unavailable'],
    ['2024-03-01 10:00', 'unavailable'],
    [20240301, 'unavailable'],
    ['2023-02-29', 'invalid'],
    ['2024-04-31T10:00:00Z', 'invalid'],
    ['2024-03-01T25:00', 'invalid'],
  ])('%s is %s', (value, reason) => {
    // Text of the wrong shape is unavailable; text of the right shape that names no real day or
    // hour is invalid.
    expect(() => financialDate(value)).toThrow(`Accounting date is ${reason}`);
  });
});
