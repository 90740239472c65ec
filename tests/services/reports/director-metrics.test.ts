/*
 * Pins the arithmetic behind the director's figures: reading targets from settings, choosing a
 * light, and computing ratios, cash cover and margin. The functions take plain values and are
 * tested at the edges, where a rounding or a changed comparison would tip the result.
 */
import { expect, test } from 'vitest';
import { directorMetrics } from '../../../public/services/reports/director-metrics.ts';

const { DEFAULTS, targets, light, ratioPct, cashCoverDays, grossMarginPct } = directorMetrics;

test('a setting that can not be read leaves the usual target', () => {
  expect(targets(null)).toEqual(DEFAULTS);
  // Blanks around a number are ignored, while a word or a blank text falls back to the default.
  const typed = { director_target_cash_days: ' 45 ', director_target_overdue_pct: 'few', director_amber_pct: ' ' };
  expect(targets({ ...typed, director_target_budget_pct: -5, director_large_entry: ' 250000.50 ' })).toEqual({
    ...DEFAULTS,
    cashDays: 45,
    budgetPct: -5,
    largeEntry: '250000.50',
  });
  for (const entry of ['250,000', '-5', '']) {
    expect(targets({ director_large_entry: entry }).largeEntry).toBe('100000');
  }
});

// The amber band is a tenth of the target: 27 is 30 less 3, and 16.5 is 15 plus 1.5. Both edges
// still count as amber. A target of 0 has no band, so -0.1 is red at once.
test.each([
  [30, 30, true, 'g'],
  [27, 30, true, 'a'],
  [26.9, 30, true, 'r'],
  [15, 15, false, 'g'],
  [16.5, 15, false, 'a'],
  [16.51, 15, false, 'r'],
  [-0.1, 0, true, 'r'],
  [null, 0, false, 'n'],
  [Number.NaN, 0, false, 'n'],
])('%s against a target of %s (higher is better: %s) is "%s"', (value, target, higherBetter, expected) => {
  expect(light(value, target, higherBetter)).toBe(expected);
});

test('figures are cut, never rounded up, and absent where there is nothing to divide by', () => {
  expect([ratioPct(1, 3), ratioPct('2', 3n), ratioPct(-1, 3), ratioPct(5, 0)]).toEqual([33.33, 66.66, -33.33, null]);
  // Cover is cash times 30 days divided by spending: 1000 × 30 / 3000 = 10. 30 / 31 is cut to 0,
  // and negative cash gives 0 days.
  expect([cashCoverDays(1000, 3000), cashCoverDays(1, 31), cashCoverDays(-5, 10), cashCoverDays(9, 0)]).toEqual([
    10,
    0,
    0,
    null,
  ]);
  expect([grossMarginPct(0, 5), grossMarginPct(100, 150), grossMarginPct(300, 200)]).toEqual([null, -50, 33.33]);
  expect(() => ratioPct(1.5, 3)).toThrow('Not an exact minor amount: 1.5');
});
