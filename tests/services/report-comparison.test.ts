/*
 * Checks how a profit and loss report is set against an earlier one. `comparisonRange` derives the
 * earlier dates from the chosen ones, and `profitLossComparison` accepts two answers only if they
 * fit that range, then lines up their metrics. The fixtures `current` and `previous` are shared,
 * and tests spread them into altered copies instead of changing them.
 */
import { beforeAll, expect, test } from 'vitest';
import {
  comparisonRange,
  type ProfitLossAnswer,
  profitLossComparison,
} from '../../public/services/report-comparison.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

// ISK has no decimals, so the minor amounts below read the same in the expected rows.
beforeAll(() => void installPageMoney('ISK'));

// A previous period has as many days as the chosen one and ends the day before it: the 31 days of
// March 2024 give 30 January to 29 February. A previous year keeps month and day, and 29 February
// falls back to the 28th.
test.each([
  ['2024-03-01', '2024-03-31', 'previous-period', '2024-01-30', '2024-02-29'],
  ['2025-03-15', '2025-03-15', 'previous-period', '2025-03-14', '2025-03-14'],
  ['2024-01-01', '2024-12-31', 'previous-period', '2022-12-31', '2023-12-31'],
  ['2024-02-29', '2025-02-28', 'previous-year', '2023-02-28', '2024-02-28'],
])('%s to %s, %s: %s to %s', (from, to, mode, priorFrom, priorTo) => {
  expect(comparisonRange({ from, to }, mode)).toEqual({ from: priorFrom, to: priorTo });
});

// In the first two rows the earlier range would begin before year 1, which is refused like a
// missing date.
test.each([
  ['0001-01-01', '0001-01-31', 'previous-period', 'Choose both dates for comparison'],
  ['0001-01-01', '0001-01-31', 'previous-year', 'Choose both dates for comparison'],
  ['', '2025-01-31', 'previous-year', 'Choose both dates for comparison'],
  ['2025-02-30', '2025-03-31', 'previous-year', 'Accounting date is invalid'],
  ['2025-02-01', '2025-01-31', 'previous-year', 'From date must not be after To date'],
  ['2025-01-01', '2025-01-31', 'last-week', 'Choose a supported comparison'],
])('%s to %s can not be compared by %s', (from, to, mode, refusal) => {
  expect(() => comparisonRange({ from, to }, mode)).toThrow(refusal);
});

const amounts = {
  gross_sales: '250',
  discounts: '0',
  returns: '2',
  cogs: '29999',
  gross_profit: '-1',
  income_total: '0',
  expense: '5',
};
/**
 * The two expense figures differ; the expected row shows the outer '5', while net income is read
 * from `summary`.
 */
const current: ProfitLossAnswer = {
  source: 'ledger',
  canonical: true,
  currency: 'ISK',
  from: '2025-03-01',
  to: '2025-03-31',
  ...amounts,
  summary: { net: '5', expense: '999' },
};
const previous: ProfitLossAnswer = {
  ...current,
  from: '2025-01-29',
  to: '2025-02-28',
  gross_sales: '200',
  discounts: null,
  returns: '3',
  cogs: '30000',
  gross_profit: '-4',
};

test('every metric is compared exactly; unknown discounts stay unknown', () => {
  const { rows, ...scope } = profitLossComparison(current, previous, 'previous-period');
  expect(scope).toEqual({
    range: { from: '2025-03-01', to: '2025-03-31' },
    priorRange: { from: '2025-01-29', to: '2025-02-28' },
    currency: 'ISK',
  });
  // Percentages divide by the size of the earlier figure, so going from -4 to -1 is 3 of 4, or
  // 75.00%. A tiny fall, 1 in 30000, prints as 0.00% without a minus sign, and an earlier zero
  // gives no percentage.
  expect(rows.map((row) => [row.label, row.current, row.previous, row.variance, row.percent])).toEqual([
    ['Sales revenue', '250', '200', '50', '25.00%'],
    ['Sales discounts', '0', null, null, null],
    ['Sales returns', '2', '3', '-1', '-33.33%'],
    ['Cost of Goods Sold', '29999', '30000', '-1', '0.00%'],
    ['Gross Profit', '-1', '-4', '3', '75.00%'],
    ['Total income', '0', '0', '0', null],
    ['Total expenses', '5', '5', '0', '0.00%'],
    ['Net income', '5', '5', '0', '0.00%'],
  ]);
});

test('answers that do not belong together are refused as a whole', () => {
  const mismatch = 'Comparison source does not match the selected period and currency';
  const compare = (now: ProfitLossAnswer, before: ProfitLossAnswer, mode = 'previous-period') =>
    profitLossComparison(now, before, mode);
  // A single wrong field is enough, even 'true' as text or an end date one day off.
  for (const wrong of [{ currency: 'PKR' }, { canonical: 'true' }, { source: 'cache' }, { to: '2025-02-27' }]) {
    expect(() => compare(current, { ...previous, ...wrong })).toThrow(mismatch);
  }
  expect(() => compare(current, previous, 'none')).toThrow('Choose a supported comparison');
  expect(() => compare(current, { ...previous, returns: null })).toThrow('Required financial amount is unavailable');

  // These ranges do follow each other, 31 days each, so the refusal comes from the currency scale
  // and not from the dates.
  const scaleChange = { ...current, from: '2003-10-01', to: '2003-10-31' };
  const before = { ...previous, from: '2003-08-31', to: '2003-09-30' };
  expect(() => compare(scaleChange, before)).toThrow('Comparison across currency scale changes is unavailable');
});
