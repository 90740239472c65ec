/*
 * Checks UK corporation tax from `corporationTax` against figures worked out by hand. A table of
 * periods and profits runs through one test body, which compares the rounded tax, the exact
 * fraction and the regime of each financial year that the period touches. A separate test covers a
 * tax that is not a whole number of pence, and the last one checks which years `unknownRates`
 * reports. Financial years begin on 1 April and are named by the year in which they begin.
 */
import { expect, test } from 'vitest';
import { corporationTax, unknownRates } from '../../../server/ledger/uk/ct-tax.ts';

/**
 * Lies within one financial year, so the cases that use it expect a single regime.
 */
const YEAR = ['2025-04-01', '2026-03-31'];
const small = 'small_19';
const main = 'main_25';
const marginal = 'main_25_less_marginal_relief';

/** Pounds. The comments work the tax out by hand. */
test.each([
  // 40,000 x 19%
  { name: 'small profits', period: YEAR, profit: 40_000, tax: 7_600_00n, regimes: [small] },
  { name: 'at the lower limit', period: YEAR, profit: 50_000, tax: 9_500_00n, regimes: [small] },
  // 100,000 x 25% - 3/200 x (250,000 - 100,000)
  { name: 'marginal relief', period: YEAR, profit: 100_000, tax: 22_750_00n, regimes: [marginal] },
  { name: 'at the upper limit', period: YEAR, profit: 250_000, tax: 62_500_00n, regimes: [main] },
  { name: 'main rate', period: YEAR, profit: 300_000, tax: 75_000_00n, regimes: [main] },
  { name: 'nothing to tax', period: YEAR, profit: 0, tax: 0n, regimes: [small] },
  // Limits of 25,000 and 125,000: 100,000 x 25% - 3/200 x 25,000
  { name: 'an associated company', period: YEAR, profit: 100_000, associates: 1, tax: 24_625_00n, regimes: [marginal] },
  // 80,000 x 25% - 3/200 x (250,000 - 100,000) x 80,000 / 100,000
  { name: 'exempt dividends', period: YEAR, profit: 80_000, exempt: 20_000, tax: 18_200_00n, regimes: [marginal] },
  // 73 days: limits of 10,000 and 50,000. 20,000 x 25% - 3/200 x 30,000
  { name: 'a short period', period: ['2025-04-01', '2025-06-12'], profit: 20_000, tax: 4_550_00n, regimes: [marginal] },
  // Twelve months have the whole limits, also over a leap day and across two years of the same rates.
  {
    name: 'a leap year',
    period: ['2024-01-01', '2024-12-31'],
    profit: 50_000,
    tax: 9_500_00n,
    regimes: [small, small],
  },
  {
    name: 'two years with relief',
    period: ['2025-01-01', '2025-12-31'],
    profit: 100_000,
    tax: 22_750_00n,
    regimes: [marginal, marginal],
  },
  {
    name: 'before the limits',
    period: ['2021-07-01', '2022-06-30'],
    profit: 500_000,
    tax: 95_000_00n,
    regimes: ['flat_19', 'flat_19'],
  },
  // 90 days: 90,000 x 19%. 275 days: 275,000 x 25%, above 250,000 x 275/365.
  {
    name: 'the end of the flat rate',
    period: ['2023-01-01', '2023-12-31'],
    profit: 365_000,
    tax: 85_850_00n,
    regimes: ['flat_19', main],
  },
  // 31 of 366 days at 19%, and 335 of them at 25% - 3/200 x (250,000 - 100,020), as twelve months have the whole limits
  {
    name: 'the end of the flat rate before a leap day',
    period: ['2023-03-01', '2024-02-29'],
    profit: 100_020,
    tax: 22_437_55n,
    regimes: ['flat_19', marginal],
  },
])('the tax of $name', ({ period: [start = '', end = ''], profit, exempt = 0, associates = 0, tax, regimes }) => {
  // The table has profits in pounds but the tax in pence: 7_600_00n is 7,600 pounds.
  const told = corporationTax({
    period: { start, end },
    taxable: BigInt(profit) * 100n,
    exemptDistributions: BigInt(exempt) * 100n,
    associates: BigInt(associates),
  });
  expect(told.exact_tax_minor).toBe(String(tax));
  // A denominator of 1 means whole pence in lowest terms. A new row whose tax has part of a penny
  // would fail here even if the tax were right.
  expect(told.tax_rational_minor).toEqual({ numerator: String(tax), denominator: '1' });
  // One regime for each financial year, earliest first. The same one comes twice when a period
  // crosses 1 April without a change of rates.
  expect(told.financial_years.map(({ rate_regime }) => rate_regime)).toEqual(regimes);
});

// The limits take 275/365, the share of this period's own days, although financial year 2023 has
// 366. The profit is split likewise: 73,000 x 90/365 = 18,000. The whole-pence figure drops the
// .75 instead of rounding it up.
test('marginal relief after 1 April 2023 has that part of the limits, and stays an exact fraction', () => {
  const told = corporationTax({
    period: { start: '2023-01-01', end: '2023-12-31' },
    taxable: 73_000_00n,
    exemptDistributions: 0n,
    associates: 0n,
  });
  // 18,000 x 19% + 55,000 x 25% - 3/200 x (250,000 x 275/365 - 55,000), in pence
  expect(told).toMatchObject({
    tax_rational_minor: { numerator: '110738500', denominator: '73' },
    marginal_relief_rational_minor: { numerator: '14602500', denominator: '73' },
    // 1,516,965.75 pence
    exact_tax_minor: '1516965',
    lower_limit_rational_minor: null,
    upper_limit_rational_minor: null,
    financial_years: [
      { financial_year: 2022, days: 90, financial_year_days: 365 },
      {
        financial_year: 2023,
        days: 275,
        financial_year_days: 366,
        upper_limit_rational_minor: { numerator: '1375000000', denominator: '73' },
      },
    ],
  });
  // `toMatchObject` passes over extra properties, so the absence of a limit in the flat-rate year
  // needs its own check.
  expect(told.financial_years[0]).not.toHaveProperty('lower_limit_rational_minor');
});

test('years whose rates are not known are named', () => {
  expect(unknownRates({ start: '2026-04-01', end: '2027-03-31' })).toBeUndefined();
  // The period touches 2026 and 2027, and only the second is unknown. Adding rates for 2027
  // changes this answer.
  expect(unknownRates({ start: '2027-01-01', end: '2027-12-31' })).toBe(2027);
  expect(unknownRates({ start: '2016-06-01', end: '2017-05-31' })).toBe(2016);
});
