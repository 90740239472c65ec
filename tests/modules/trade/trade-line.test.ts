// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { followDay, type TradeLine } from '../../../public/modules/trade/trade-line.ts';

test('a bill that comes late has the tax of its own day, and a rate that somebody typed', () => {
  const rate = { tax_code: 'STD', mode: 'exclusive' } as const;
  const rates = [
    { ...rate, rate_ppm: 170_000, valid_from: '2026-01-01', valid_to: '2026-03-14' },
    { ...rate, rate_ppm: 180_000, valid_from: '2026-03-15' },
  ];
  // On 2026-03-20 the rate is 18, so the first line counts as following the day; 16 matches no
  // rate and counts as typed.
  const lines = ['18', '16'].map((tax_percent) => ({ tax_code: 'STD', tax_percent }) as TradeLine);
  const field = Object.assign(document.createElement('input'), { type: 'date', value: '2026-03-20' });
  followDay(field, rates, () => lines);
  // As its keys change it.
  const type = (...days: string[]) => {
    // While a year is typed, the field passes through days such as 0002-03-10 that no rate covers.
    // The first line must come through them still following, and end at 17.
    for (const value of days) {
      field.value = value;
      field.dispatchEvent(new Event('input'));
    }
    return lines.map(({ tax_percent }) => tax_percent);
  };
  expect(type('2026-03-01', '2026-03-10', '0002-03-10', '0020-03-10', '0202-03-10', '2026-03-10')).toEqual([
    '17',
    '16',
  ]);
  expect(type('', '2026-03-20')).toEqual(['18', '16']);
});
