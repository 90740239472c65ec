/*
 * Checks the reading of typed amounts into whole minor units, kept as strings, and of percentages
 * into hundredths of a percent. Input that cannot be taken exactly gives undefined and is not
 * rounded.
 */
import { expect, test } from 'vitest';
import { percentToBps, typedToMinor } from '../../../public/modules/payroll/typed-amounts.ts';

test('an amount is taken exactly as typed, or not at all', () => {
  const typed = (cases: Record<string, string | undefined>, decimals: number) => {
    for (const [text, minor] of Object.entries(cases))
      expect([text, typedToMinor(text, decimals)]).toEqual([text, minor]);
  };
  // Commas may group by thousands or in the Indian way, as in 1,25,000. A third decimal passes if
  // it is zero: 4.470 is 447, while 4.475 is refused below.
  typed(
    {
      '12.': '1200',
      '.5': '50',
      '4.470': '447',
      '1,000': '100000',
      '1,25,000': '12500000',
      ' 7 ': '700',
      '-0.00': '0',
      '-3': '-300',
    },
    2,
  );
  const refused = ['', '-', '.', '-.', '4.475', '1,23', '1e5', '12,34.5', '1,0000'];
  typed(Object.fromEntries(refused.map((text) => [text, undefined])), 2);
  typed({ '1,250': '1250', '12.5': undefined }, 0);
  expect([typedToMinor(12, 2), typedToMinor(12.5, 2), typedToMinor('1', 7), typedToMinor(null, 2)]).toEqual([
    '1200',
    ...Array(3),
  ]);
});

test('a rate lies between nothing and all', () => {
  const rates = ['12.5', '100', '7.250', '-0', '100.01', '12.345', '-1'].map(percentToBps);
  expect(rates).toEqual([1250, 10_000, 725, 0, undefined, undefined, undefined]);
});
