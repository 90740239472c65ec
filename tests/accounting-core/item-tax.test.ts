/*
 * Checks the tax code, rate and mode that itemTax picks for an item on a given day. Each case
 * varies the zero-rated flag, the day or the location rows against one shared list of rates. The
 * last test adds a clashing row to a copy, so that list stays unchanged.
 */
import { expect, test } from 'vitest';
import { itemTax } from '../../packages/accounting-core/item-tax.ts';

const rate = (tax_code: string, rate_ppm: string, valid_from: string, valid_to: string | null = null) => ({
  tax_code,
  rate_ppm,
  mode: 'inclusive' as const,
  valid_from,
  valid_to,
});
const location = (effective_from: string, registration_status: string) => ({ effective_from, registration_status });
/**
 * The two STD periods meet without overlapping: valid_to is itself still a valid day, so
 * 2026-03-01 gives 170000 ppm (17%) and the next day 180000.
 */
const rates = [
  rate('STD', '170000', '2025-01-01', '2026-03-01'),
  rate('STD', '180000', '2026-03-02'),
  rate('ZERO', '0', '2025-01-01'),
];
const locations = [location('2025-01-01', 'registered')];

test.each([
  ['the last day of a rate', false, '2026-03-01', locations, 'STD', 170_000],
  ['the first day of the next', false, '2026-03-02', locations, 'STD', 180_000],
  ['a zero-rated item', true, '2026-03-02', locations, 'ZERO', 0],
  [
    'the same where the business isn’t registered',
    true,
    '2026-03-02',
    [location('', 'not_registered')],
    'STD',
    180_000,
  ],
  ['a rule from before the business moved', true, '2026-03-02', [location('2026-01-01', 'registered')], 'ZERO', null],
  ['a day without a rate', false, '2024-12-31', locations, 'STD', null],
])('%s', (_, isZeroRated, day, where, code, ppm) => {
  // Without a usable rate, rate and mode are both null, yet the code is still named.
  const mode = ppm === null ? null : 'inclusive';
  expect(itemTax(isZeroRated, day, { locations: where, rates })).toEqual({ code, ppm, mode });
});

test('two rates for one day are none', () => {
  // Both open STD rows cover 2026-03-02. Even though their rates agree, neither is picked.
  const doubled = [...rates, rate('STD', '180000', '2026-03-02')];
  expect(itemTax(false, '2026-03-02', { locations, rates: doubled }).ppm).toBeNull();
});
