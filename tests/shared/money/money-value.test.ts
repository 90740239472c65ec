/*
 * Tests MoneyValue, a bigint of minor units tied to a currency and its exponent, and
 * allocateBigInt, which splits such a bigint by weights. Values enter through ofMinor, parse or
 * fromJSON; arithmetic between two of them requires the same currency and the same exponent. Bad
 * input is recognised by the error name MoneyRangeError, while mixed currencies are checked by
 * message. Seeded random amounts back up the tables where a rule must hold for any size or sign.
 */
import { describe, expect, test } from 'vitest';
import { allocateBigInt, MoneyValue } from '../../../packages/shared/money.ts';
import { randomAmounts } from './fixture.ts';

const rupees = (amount: string | bigint) => MoneyValue.ofMinor(amount, 'PKR');
const malformed = expect.objectContaining({ name: 'MoneyRangeError' });

// JSON.stringify throws on a bare bigint, so the record has to carry the amount in another form
// and fromJSON has to restore it exactly. The four currencies cover two, zero, three and one
// decimals.
test('an amount of any size survives its decimal text and its record', () => {
  for (const amount of randomAmounts(300)) {
    for (const currency of ['PKR', 'JPY', 'KWD', 'MGA']) {
      const value = MoneyValue.ofMinor(amount, currency);
      expect(MoneyValue.parse(value.toDecimalString(), currency)).toEqual(value);
      expect(MoneyValue.fromJSON(JSON.parse(JSON.stringify(value)))).toEqual(value);
    }
  }
});

test.each([
  [-5n, 'PKR', '-0.05 PKR'],
  [0n, 'PKR', '0.00 PKR'],
  [1_234_567n, 'KWD', '1234.567 KWD'],
  [1250n, 'JPY', '1250 JPY'],
])('%i minor units of %s are written %s', (amount, currency, text) => {
  expect(String(MoneyValue.ofMinor(amount, currency))).toBe(text);
});

test('minor units are whole', () => {
  expect(rupees('007').amount).toBe(7n);
  for (const amount of ['12.5', 12.5, 2 ** 53, '+5', '']) {
    expect(() => MoneyValue.ofMinor(amount, 'PKR')).toThrow(malformed);
  }
});

// The same 10 ISK is 1000 units before the change and 10 after it, so adding the two would mix
// hundredths with whole units. A stored row without a day gets the present exponent 0; when a row
// has a day, the day decides, even against a stored exponent of 0.
test('a redenominated currency keeps two units apart, also in stored rows', () => {
  const before = MoneyValue.parse('10', 'ISK', 'HALF_UP', '2003-09-30');
  const after = MoneyValue.parse('10', 'ISK', 'HALF_UP', '2003-10-01');
  expect([before.amount, after.amount]).toEqual([1000n, 10n]);
  expect(() => before.plus(after)).toThrow('recorded under different exponents (2 and 0)');
  expect(MoneyValue.fromJSON({ ...before.toJSON() })).toEqual(before);
  expect(MoneyValue.fromJSON({ amount: '1000', currency: 'isk' }).exponent).toBe(0);
  expect(MoneyValue.fromJSON({ amount: '1000', currency: 'ISK', asOf: '2003-09-30', exponent: 0 }).exponent).toBe(2);
});

test('currencies never mix', () => {
  const dollars = MoneyValue.ofMinor(100n, 'USD');
  expect(() => rupees('100').plus(dollars)).toThrow('Cannot add PKR and USD.');
  expect(() => rupees('100').minus(dollars)).toThrow('Cannot subtract PKR and USD.');
  expect(() => rupees('100').compare(dollars)).toThrow('Cannot compare PKR and USD.');
  expect(() => MoneyValue.sum([rupees('100'), dollars])).toThrow('Cannot sum PKR and USD.');
  expect(rupees('100').equals(dollars)).toBe(false);
});

// The currency argument matters only for an empty list: 150 - 50 stays 100 PKR although USD is
// passed.
test('sums need a currency only when there is nothing to sum', () => {
  expect(MoneyValue.sum([rupees('150'), rupees('-50')], 'USD')).toEqual(rupees('100'));
  expect(MoneyValue.sum([], 'PKR')).toEqual(rupees('0'));
  expect(() => MoneyValue.sum([])).toThrow('Money.sum of an empty list requires an explicit currency');
});

// 100 × 0.125 = 12.5 separates the modes: HALF_UP gives 13, HALF_EVEN the even 12, DOWN cuts to
// 12. For -0.5 the default gives -1.
test('factors and percentages are rounded once, by their mode', () => {
  expect((['HALF_UP', 'HALF_EVEN', 'DOWN'] as const).map((mode) => rupees('100').times(0.125, mode).amount)).toEqual([
    13n,
    12n,
    12n,
  ]);
  expect(rupees('10000').percent('17').amount).toBe(1700n);
  expect(rupees('333').percent('2.5').amount).toBe(8n);
  expect(rupees('-1').percent('50').amount).toBe(-1n);
  expect(rupees('1').percent('50', 'HALF_EVEN').amount).toBe(0n);
  expect(() => rupees('1').times(Number.POSITIVE_INFINITY)).toThrow(malformed);
});

describe('splitting', () => {
  // Each share is rounded toward zero first, then the spare units go out one by one from the
  // front. For 10 by 0, 1, 1, 1 the shares are 0, 3, 3, 3 and the spare unit lands on the first
  // part despite its zero weight. Weights that sum to zero, as in the last two rows, give an equal
  // split.
  test.each([
    [100n, [1n, 1n, 1n], [34n, 33n, 33n]],
    [-100n, [1n, 1n, 1n], [-34n, -33n, -33n]],
    [100n, [2n, 1n], [67n, 33n]],
    [10n, [0n, 1n, 1n, 1n], [1n, 3n, 3n, 3n]],
    [5n, [0n, 0n], [3n, 2n]],
    [7n, [-1n, 1n], [4n, 3n]],
  ])('%s by %s gives %s', (total, weights, parts) => {
    expect(allocateBigInt(total, weights)).toEqual(parts);
  });

  test('never loses or makes a unit', () => {
    const amounts = randomAmounts(400);
    // Eight amounts make one case: the first is the total and the other seven are signed weights.
    for (let at = 0; at < amounts.length; at += 8) {
      const [total = 0n, ...weights] = amounts.slice(at, at + 8);
      const parts = allocateBigInt(total, weights);
      expect(parts.reduce((sum, part) => sum + part)).toBe(total);
    }
  });

  // Decimal weights may mix text and numbers: 0.5 to 1.5 is 1 to 3, hence 25 and 75. A bigint next
  // to a text is refused.
  test('takes a positive count, and weights of one kind', () => {
    const value = rupees('100');
    expect(value.allocate(3).map(({ amount }) => amount)).toEqual([34n, 33n, 33n]);
    expect(value.allocateBy(['0.5', 1.5]).map(({ amount }) => amount)).toEqual([25n, 75n]);
    expect(() => value.allocate(0)).toThrow(malformed);
    expect(() => value.allocate(1.5)).toThrow(malformed);
    expect(() => value.allocateBy([])).toThrow(malformed);
    expect(() => value.allocateBy([1n, '1'])).toThrow(malformed);
  });
});
