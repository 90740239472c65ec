/*
 * Compares one planned tax rule with the codes and rates a business has saved, and says how far
 * the business has got with it. The checks run in a fixed order: a clash of tax type, then a
 * single rate on the day, then its value, then its review. The first one that fails decides the
 * state. The lists and the day come from the caller, so nothing is fetched or saved here.
 */
import { type TaxRateRow, taxRulesOn } from '../../../../packages/accounting-core/tax-review.ts';
import type { Phrase } from '../../../core/phrases.ts';
import type { TaxCodeRecord } from '../../answers/tax-settings-contract.ts';
import { percentOf } from '../shell-tax-state.ts';
import type { PlannedTaxRule } from '../tax-country-catalogue.ts';

/** How far a business has got with one of its country's taxes. */
export interface CountryRuleState {
  readonly state: 'conflict' | 'done' | 'review' | 'different' | 'missing';
  /** The same for the person. */
  readonly text: Phrase;
}

export function countryRuleState(
  { code, tax_type, rate_ppm }: PlannedTaxRule,
  codes: readonly TaxCodeRecord[],
  rates: readonly TaxRateRow[],
  date: string,
): CountryRuleState {
  const known = codes.find((row) => row.code === code);
  if (known && known.tax_type !== tax_type) {
    const text = 'Code {code} is already used for {type} tax. Rename that code before setting this up.';
    return { state: 'conflict', text: [text, { code, type: known.tax_type }] };
  }
  const rate = onlyRateOn(rates, code, date);
  if (!rate) return { state: 'missing', text: 'Not set up' };
  // The planned rate is text, so the saved one is turned into text before the strict comparison.
  if (String(rate.rate_ppm) !== rate_ppm) {
    const values = { rate: String(percentOf(rate.rate_ppm)), date: rate.valid_from };
    const planned = nextRate(rates, code, date);
    if (!planned) return { state: 'different', text: ['Your business uses {rate}% from {date}', values] };
    // The later `date` replaces the one spread from `values`, so the sentence names the day the
    // next rate begins.
    const next = { ...values, next: String(percentOf(planned.rate_ppm)), date: planned.valid_from };
    return { state: 'different', text: ['Your business uses {rate}%, and {next}% from {date}', next] };
  }
  return rate.review_state === 'recorded'
    ? { state: 'done', text: 'Set up and reviewed' }
    : { state: 'review', text: 'Rate set; review not recorded' };
}

/** The rate of a code on a day. Of several none is the rate. */
export function onlyRateOn(rates: readonly TaxRateRow[], code: string, date: string): TaxRateRow | undefined {
  // One match leaves `others` empty and is returned. Two matches leave one in `others`, so the
  // answer is undefined and `countryRuleState` reports 'missing', just as with no match.
  const [rate, ...others] = taxRulesOn(rates, code, date);
  return others.length === 0 ? rate : undefined;
}

/** What is saved already to hold after that day. */
const nextRate = (rates: readonly TaxRateRow[], code: string, date: string): TaxRateRow | undefined =>
  rates
    .filter((rate) => rate.tax_code === code && rate.valid_from > date)
    .sort((a, b) => (a.valid_from < b.valid_from ? -1 : 1))[0];
