import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { compareFractions, type Fraction, fraction, minus, plus, times } from '../../../packages/shared/fraction.ts';
import type {
  CTCalculation,
  CTFinancialYear,
  RateRegime,
  RationalMinor,
} from '../../../public/shared/uk/ct-working.ts';

/** Some days in a row; the first and the last belong to them. */
export interface DayRange {
  readonly start: string;
  readonly end: string;
}

export interface TaxedProfits {
  /** Twelve months at most. */
  readonly period: DayRange;
  /** Pence, zero or more. */
  readonly taxable: bigint;
  /** Distributions that aren't taxed and yet count for the rate. */
  readonly exemptDistributions: bigint;
  readonly associates: bigint;
}

/**
 * Until March 2023 all profits were taxed at one rate. Since then the rate rises between two limits of the augmented profits,
 * for a year and a company without associates.
 */
const FLAT_YEARS = [2017, 2022] as const;
const BANDED_YEARS = [2023, 2026] as const;
const SMALL_RATE = fraction(19n, 100n);
const MAIN_RATE = fraction(25n, 100n);
const RELIEF = fraction(3n, 200n);
const LOWER_LIMIT = 50_000_00n;
const UPPER_LIMIT = 250_000_00n;

/** All that the tax depends on beside the profits. */
export const RATES: readonly (number | bigint)[] = [
  ...[...FLAT_YEARS, ...BANDED_YEARS],
  ...[SMALL_RATE, MAIN_RATE, RELIEF].flatMap(({ part, whole }) => [part, whole]),
  ...[LOWER_LIMIT, UPPER_LIMIT],
];

const within = (year: number, [first, last]: readonly [number, number]) => first <= year && year <= last;

/** The first financial year of a period whose rates aren't known here, if any. */
export const unknownRates = (period: DayRange): number | undefined =>
  yearsOf(period).find(({ year }) => !within(year, FLAT_YEARS) && !within(year, BANDED_YEARS))?.year;

/** The limits began within this period, so the associates of its later part decide. */
export const bringsLimits = (period: DayRange): boolean =>
  period.start < `${BANDED_YEARS[0]}-04-01` && period.end >= `${BANDED_YEARS[0]}-04-01`;

/** The tax, exactly as a fraction of pence, and as it is charged: rounded down to the penny. */
export function corporationTax({ period, taxable, exemptDistributions, associates }: TaxedProfits): CTCalculation {
  const years = yearsOf(period);
  const days = daysIn(period);
  const bandedDays = years
    .filter(({ year }) => within(year, BANDED_YEARS))
    .reduce((total, year) => total + year.days, 0);
  const augmented = taxable + exemptDistributions;
  // A period shorter than a year has that share of the limits; one of twelve months has the whole, also over a leap day.
  const limitShare = fraction(BigInt(bandedDays), BigInt(Math.max(days, 365)) * (1n + associates));
  const limits = [LOWER_LIMIT, UPPER_LIMIT].map((limit) => times(fraction(limit), limitShare)) as [Fraction, Fraction];

  const taxed = years.map((year) => {
    const share = fraction(BigInt(year.days), BigInt(days));
    const profits = [taxable, augmented].map((profit) => times(fraction(profit), share)) as [Fraction, Fraction];
    if (!within(year.year, BANDED_YEARS)) return taxYear(year, profits);
    const part = fraction(BigInt(year.days), BigInt(bandedDays));
    return taxYear(year, profits, [times(limits[0], part), times(limits[1], part)]);
  });
  const total = (amounts: readonly Fraction[]) => amounts.reduce(plus, fraction(0n));
  const tax = total(taxed.map((year) => year.tax));
  const [lower, upper] = bandedDays === days ? limits.map(tellFraction) : [];
  return {
    currency: 'GBP',
    amount_unit: 'rational_minor',
    taxable_total_profits_minor: String(taxable),
    augmented_profits_minor: String(augmented),
    associated_company_count: String(associates),
    lower_limit_rational_minor: lower ?? null,
    upper_limit_rational_minor: upper ?? null,
    marginal_relief_rational_minor: tellFraction(total(taxed.map((year) => year.relief))),
    tax_rational_minor: tellFraction(tax),
    exact_tax_minor: String(wholePence(tax)),
    financial_years: taxed.map((year) => year.told),
  };
}

export const tellFraction = ({ part, whole }: Fraction): RationalMinor => ({
  numerator: String(part),
  denominator: String(whole),
});

/** The amount without the part of a penny. */
export const wholePence = ({ part, whole }: Fraction): bigint => part / whole;

export const daysIn = ({ start, end }: DayRange): number => (Date.parse(end) - Date.parse(start)) / 86_400_000 + 1;

interface YearPart {
  readonly year: number;
  readonly days: number;
  readonly yearDays: number;
}

function taxYear(
  { year, days, yearDays }: YearPart,
  [taxable, augmented]: [Fraction, Fraction],
  limits?: [Fraction, Fraction],
) {
  const { regime, rate, relief } = rateOf(taxable, augmented, limits);
  const tax = minus(times(taxable, rate), relief);
  const told: CTFinancialYear = {
    financial_year: year,
    days,
    financial_year_days: yearDays,
    rate_regime: regime,
    taxable_profits_rational_minor: tellFraction(taxable),
    augmented_profits_rational_minor: tellFraction(augmented),
    ...(limits && {
      lower_limit_rational_minor: tellFraction(limits[0]),
      upper_limit_rational_minor: tellFraction(limits[1]),
    }),
    marginal_relief_rational_minor: tellFraction(relief),
    tax_rational_minor: tellFraction(tax),
  };
  return { told, tax, relief };
}

function rateOf(
  taxable: Fraction,
  augmented: Fraction,
  limits?: [Fraction, Fraction],
): { regime: RateRegime; rate: Fraction; relief: Fraction } {
  const relief = fraction(0n);
  if (!limits) return { regime: 'flat_19', rate: SMALL_RATE, relief };
  const [lower, upper] = limits;
  if (compareFractions(augmented, lower) <= 0) return { regime: 'small_19', rate: SMALL_RATE, relief };
  if (compareFractions(augmented, upper) >= 0) return { regime: 'main_25', rate: MAIN_RATE, relief };
  const ordinaryPart = times(taxable, { part: augmented.whole, whole: augmented.part });
  return {
    regime: 'main_25_less_marginal_relief',
    rate: MAIN_RATE,
    relief: times(RELIEF, times(minus(upper, augmented), ordinaryPart)),
  };
}

/** The financial years that a period touches, the earliest first. */
function yearsOf({ start, end }: DayRange): YearPart[] {
  const year = Number(start.slice(0, 4)) - (start.slice(5) < '04-01' ? 1 : 0);
  const whole = { start: `${year}-04-01`, end: `${year + 1}-03-31` };
  const part = { year, days: daysIn({ start, end: end < whole.end ? end : whole.end }), yearDays: daysIn(whole) };
  return end <= whole.end ? [part] : [part, ...yearsOf({ start: calendarShift(whole.end, 1), end })];
}
