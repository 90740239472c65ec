/*
 * Covers the two layers beneath the money values: the registry, which gives a currency's exponent
 * for a day, and the decimal functions, which read a value digit by digit, scale it by a power of
 * ten and round it. No step may pass through binary fractions, so the tables choose values on a
 * rounding tie or beyond the safe integers. Bad decimals and scales must raise a MoneyRangeError.
 */
import { describe, expect, test } from 'vitest';
import { exponentOf, getCurrency } from '../../../packages/shared/currency.ts';
import { decimalParts, divRound, type RoundingMode, scaleDecimal } from '../../../packages/shared/decimal.ts';
import { randomAmounts } from './fixture.ts';

const malformed = expect.objectContaining({ name: 'MoneyRangeError' });

describe('currency registry', () => {
  test.each([
    [' pkr ', undefined, 2],
    ['JPY', undefined, 0],
    ['KWD', '1990-01-01', 3],
    ['MGA', undefined, 1],
    ['ISK', undefined, 0],
    ['ISK', '2003-09-30T23:00:00Z', 2],
    ['ISK', '2003-10-01', 0],
  ])('%s on %s has %i decimals', (code, day, exponent) => {
    expect(exponentOf(code, day)).toBe(exponent);
  });

  // validTo is exclusive: 2003-10-01 is the first day on which the exponent 2 no longer applies,
  // as the table above shows with 0 decimals for it.
  test('tells when an exponent was in force', () => {
    expect(getCurrency('ISK', '2003-09-30')).toEqual({
      code: 'ISK',
      numeric: 352,
      name: 'Iceland Krona',
      exponent: 2,
      validTo: '2003-10-01',
      note: 'eyrir (1/100) in circulation',
    });
  });

  test.each([['XYZ'], [42], [undefined], ['']])('never guesses the decimals of %s', (code) => {
    expect(() => getCurrency(code)).toThrow(`Unknown currency "${code}"`);
  });
});

describe('decimal text', () => {
  // Leading zeros of the whole part are kept, and an exponent only moves the point: 1.5e-3 is
  // 0.0015. The bigint lies past the safe integers and must keep its last digit.
  test.each([
    ['+007.50', false, '007', '50'],
    ['-.5', true, '0', '5'],
    ['1.5e-3', false, '0', '0015'],
    [1e-7, false, '0', '0000001'],
    ['12.345E1', false, '123', '45'],
    ['1e30', false, `1${'0'.repeat(30)}`, ''],
    [9_007_199_254_740_993n, false, '9007199254740993', ''],
  ])('%s is read digit by digit', (value, negative, whole, fraction) => {
    expect(decimalParts(value)).toEqual({ negative, whole, fraction });
  });

  // Exponents stop at 30 in both directions and the text at a limited length, so a short input
  // cannot unfold into a huge number.
  test('refuses everything else', () => {
    for (const text of ['', '.', '-', 'e5', '1,000', '1 000', 'Rs 10', '0x10', '1e31', '1e-31', '0'.repeat(1025)]) {
      expect(() => decimalParts(text), text).toThrow(malformed);
    }
  });

  test.each([Number.NaN, Number.POSITIVE_INFINITY, 2 ** 53])('refuses the number %d, which is not exact', (value) => {
    expect(() => decimalParts(value)).toThrow(malformed);
  });

  // 1.015 is passed as a number on purpose: multiplied in binary by 100 it falls just short of
  // 101.5 and would round to 101, while its decimal digits give 102.
  test.each<[string | number, bigint, Record<RoundingMode, bigint>]>([
    ['1.005', 100n, { HALF_UP: 101n, HALF_EVEN: 100n, DOWN: 100n }],
    [1.015, 100n, { HALF_UP: 102n, HALF_EVEN: 102n, DOWN: 101n }],
    ['1.0051', 100n, { HALF_UP: 101n, HALF_EVEN: 101n, DOWN: 100n }],
    ['-1.005', 100n, { HALF_UP: -101n, HALF_EVEN: -100n, DOWN: -100n }],
    ['-0.004', 100n, { HALF_UP: 0n, HALF_EVEN: 0n, DOWN: 0n }],
    ['2.5', 1n, { HALF_UP: 3n, HALF_EVEN: 2n, DOWN: 2n }],
    ['12', 100n, { HALF_UP: 1200n, HALF_EVEN: 1200n, DOWN: 1200n }],
  ])('%s times %i is rounded by its mode', (value, scale, expected) => {
    for (const [mode, result] of Object.entries(expected)) {
      expect(scaleDecimal(value, scale, mode as RoundingMode), mode).toBe(result);
    }
  });

  test('refuses a scale that is no power of ten up to 30', () => {
    for (const scale of [50n, 0n, -10n, 10n ** 31n]) expect(() => scaleDecimal('1', scale)).toThrow(malformed);
  });

  test('a rounded quotient is the nearest one, for any size and sign', () => {
    const amounts = randomAmounts(400);
    for (const [index, numerator] of amounts.entries()) {
      // For index 0, at(-1) takes the last amount. The fallback 3n steps in when the neighbour is
      // zero, which cannot divide.
      const denominator = amounts.at(index - 1) || 3n;
      const error = numerator - divRound(numerator, denominator) * denominator;
      const size = denominator < 0n ? -denominator : denominator;
      // A nearest quotient leaves a remainder of at most half the divisor, so twice the error may
      // not exceed its size; equality is a tie.
      expect(2n * (error < 0n ? -error : error), `${numerator} / ${denominator}`).toBeLessThanOrEqual(size);
    }
  });
});
