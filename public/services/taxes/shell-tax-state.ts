import { isTaxLocation, isTaxRule, type TaxClass } from '../../../packages/accounting-core/offline-sales-context.ts';
import { coversDay, type TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { COUNTRIES } from '../../../packages/shared/countries.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { ReviewedTaxRate, TaxLocation } from '../../shared/shell-records.ts';
import type { TaxCountryEntry } from './tax-country-catalogue.ts';

/** What the shell's settings keep of the server's tax rules, and what can be told from it without the server. */

/** Why something that isn't taxed can't be bought or sold yet. */
export const NO_ZERO_RATE =
  '"{name}" is marked zero-rated, and this business has no zero rate yet. Under Settings → Accounting & Taxes, add the tax code ZERO and its rate of 0%. If the item is taxable, set its Tax to Standard rate (Stock → Edit).';

/** An item with a rate of its own needs the sale that is there for the United Kingdom. */
export const hasOwnRates = (currency: string | undefined): boolean => currency === COUNTRIES.GB.currency;

/** How an item can be taxed. */
export const taxChoices = (currency: string, chosen?: unknown): readonly (readonly [TaxClass, string])[] => [
  ['standard', 'Standard rate'],
  ['zero', 'Zero-rated'],
  ...(hasOwnRates(currency) || chosen === 'other' ? [['other', 'Another rate'] as const] : []),
];

/** Percentages to choose from while nobody knows the country. */
const GSTS = [0, 5, 12, 16, 17, 18];

const PPM_OF_ONE_PERCENT = 10_000;

export const percentOf = (ppm: string | number): number => Number(ppm) / PPM_OF_ONE_PERCENT;

/** Fails unless every rule is there and readable: half a list would tax a sale wrongly. */
export function keptTaxRates(rates: unknown): ReviewedTaxRate[] {
  if (!Array.isArray(rates)) throw incomplete();
  return rates.map((row: unknown) => {
    const { tax_code, rate_ppm, mode, review_required, review_state, valid_from, valid_to } = isRecord(row) ? row : {};
    const rate = {
      tax_code,
      rate_ppm: String(rate_ppm),
      mode,
      review_required: review_required === true,
      review_state: review_state ?? null,
      valid_from: dayOf(valid_from),
      valid_to: dayOf(valid_to),
    };
    if (!isTaxRule(rate)) throw incomplete();
    return rate;
  });
}

export function keptTaxLocations(location: unknown): TaxLocation[] {
  const history = isRecord(location) ? location.history : undefined;
  if (!Array.isArray(history)) throw incomplete();
  return history.map((row: unknown) => {
    const { effective_from, registration_status, country_code } = isRecord(row) ? row : {};
    const kept = {
      effective_from: dayOf(effective_from),
      registration_status,
      country_code: String(country_code ?? ''),
    };
    if (!isTaxLocation(kept)) throw incomplete();
    return kept;
  });
}

/** The standard rule that the server applies on that day; of several the latest. */
export function stdRuleInForce<Rule extends TaxRateRow>(rates: readonly Rule[], today: string): Rule | undefined {
  return rates
    .filter((rate) => rate.tax_code === 'STD' && coversDay(rate, today) && isUsable(rate))
    .reduce<Rule | undefined>(
      (latest, rate) => (latest && latest.valid_from >= rate.valid_from ? latest : rate),
      undefined,
    );
}

/** Its percentage; null when there is none. */
export function stdRateInForce(rates: readonly TaxRateRow[], today: string): number | null {
  const rule = stdRuleInForce(rates, today);
  return rule ? percentOf(rule.rate_ppm) : null;
}

/** The standard rule of that day that the business still has to review. */
export const stdRuleToReview = <Rule extends TaxRateRow>(rates: readonly Rule[], today: string): Rule | undefined =>
  rates.find((rate) => rate.tax_code === 'STD' && coversDay(rate, today) && needsReview(rate));

export const isStdReviewMissing = (rates: readonly TaxRateRow[], today: string): boolean =>
  stdRuleToReview(rates, today) !== undefined;

/** The business can sell zero-rated today. A change that is planned already ends its rule on a later day. */
export const hasZeroTaxCode = (rates: readonly TaxRateRow[], today: string): boolean =>
  rates.some(
    (rate) => rate.tax_code === 'ZERO' && Number(rate.rate_ppm) === 0 && coversDay(rate, today) && isUsable(rate),
  );

/** The sales tax percentages that are usual in a country. */
export function usualRates(country: TaxCountryEntry | undefined): number[] {
  if (!country) return GSTS;
  const rules = country.rules.filter(({ tax_type }) => tax_type === 'sales');
  const percents = [...rules, ...(country.regions ?? [])].map(({ rate_percent }) => rate_percent);
  const known = percents.filter((percent) => percent !== null && percent !== 'region').map(Number);
  return [...new Set([0, ...known])].sort((one, other) => one - other);
}

const incomplete = () => new Error('The taxes aren’t set up yet. The owner does it under Settings');

/** Days may come with a time behind them. */
const dayOf = (value: unknown) => (typeof value === 'string' ? value.slice(0, 10) : null);

const needsReview = ({ review_required, review_state }: TaxRateRow) =>
  review_required === true && review_state !== 'recorded';

const isUsable = (rate: TaxRateRow) => rate.review_state !== 'disabled' && !needsReview(rate);
