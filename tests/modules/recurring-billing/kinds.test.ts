// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { KINDS, usualTax } from '../../../public/modules/recurring-billing/kinds.ts';

test('what is billed again and again begins with the tax on services, where the business has one', () => {
  const rate = (tax_code: string, rate_ppm: number) =>
    ({ tax_code, rate_ppm, mode: 'exclusive', valid_from: '2026-01-01' }) as const;
  const goods = [rate('STD', 180_000), rate('STDP', 170_000)];
  // Gives one rate per kind, in the order of KINDS. With SVC the first kind takes 160_000 ppm as
  // '16'; without it that kind falls back to the 18 of STD. The second stays at 17.
  const taxes = (rates: typeof goods) => KINDS.map((kind) => usualTax(kind, rates, '2026-03-01').tax_percent);
  expect(taxes([...goods, rate('SVC', 160_000)])).toEqual(['16', '17']);
  expect(taxes(goods)).toEqual(['18', '17']);
  expect(taxes([])).toEqual(['0', '0']);
});
