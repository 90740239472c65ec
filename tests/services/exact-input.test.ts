/*
 * Checks that typed amounts and quantities go on as text, without a detour through binary
 * fractions that could alter them. Plain decimals are judged by their form alone, while amounts of
 * money must also fit the decimals of their currency, which is PKR unless a rule names another.
 */
import { beforeAll, expect, test } from 'vitest';
import { decimalString, isPositiveDecimal, moneyString, quantityString } from '../../public/services/exact-input.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

test('typed decimals go on as they were typed', () => {
  // Blank text counts as 0 for a decimal, but a missing quantity means one piece.
  expect([decimalString(' 12.50 '), decimalString('-3'), decimalString(' '), quantityString(null)]).toEqual([
    '12.50',
    '-3',
    '0',
    '1',
  ]);
  for (const text of ['1e3', '1,000', '12.', '.5']) {
    expect(() => decimalString(text)).toThrow(
      expect.objectContaining({ code: 'INVALID_DECIMAL', message: `Invalid exact decimal: ${text}` }),
    );
  }
  expect([' 0.01 ', '0.00', '-1', undefined].map(isPositiveDecimal)).toEqual([true, false, false, false]);
});

// Leading zeros are kept, and a closing point is dropped, although decimalString above refuses it.
test.each([
  ['007.50', {}, '007.50'],
  ['12.', {}, '12'],
  ['0', {}, '0'],
  ['1.234', { currency: 'KWD' }, '1.234'],
])('the amount %s is sent as %s', (typed, rules, sent) => {
  expect(moneyString(typed, rules)).toBe(sent);
});

// The example in the message follows the currency too: 1250.00 for PKR, but 1250 for JPY, which
// has no decimals.
test.each([
  ['12.345', {}, 'INVALID_PRECISION', 'PKR has 2 decimal places'],
  ['1.25', { currency: 'MGA' }, 'INVALID_PRECISION', 'MGA has 1 decimal place'],
  ['12.5', { currency: 'JPY' }, 'INVALID_PRECISION', 'JPY has no decimal places'],
  ['-5', {}, 'INVALID_DECIMAL', 'Enter an amount such as 1250.00'],
  ['', { currency: 'JPY' }, 'INVALID_DECIMAL', 'Enter an amount such as 1250'],
  ['0.00', { positive: true }, 'INVALID_DECIMAL', 'Enter an amount greater than zero'],
])('the amount "%s" is refused', (typed, rules, code, message) => {
  expect(() => moneyString(typed, rules)).toThrow(expect.objectContaining({ code, message }));
});
