import { isUntaxed, type Rows, type TaxLocationRow, type TaxRateRow, taxLocationOn, taxRulesOn } from './tax-review.ts';

/** How an item is taxed on a day. */
export type ItemTax =
  | { code: ItemTaxCode; ppm: number; mode: 'exclusive' | 'inclusive' }
  /** The code has no rule for the day, or more than one: nothing can be sold under it. */
  | { code: ItemTaxCode; ppm: null; mode: null };

export type ItemTaxCode = 'STD' | 'ZERO';

/** What the business's tax is decided by: the lists as the server gives them. */
export interface TaxRules {
  locations: Rows<TaxLocationRow>;
  rates: Rows<TaxRateRow>;
}

/**
 * The one answer to how an item is taxed, for prices, forms and postings. Whether its rule has been reviewed is another
 * question: see `taxReviewProblem`.
 */
export function itemTax(isZeroRated: boolean, date: string, { locations, rates }: TaxRules): ItemTax {
  const location = taxLocationOn(locations, date);
  // Who isn't registered makes no zero-rated supplies.
  const code = isZeroRated && !isUntaxed(location) ? 'ZERO' : 'STD';
  const [rule, ...others] = taxRulesOn(rates, code, date, location);
  const ppm = Number(rule?.rate_ppm);
  if (!rule || others.length > 0 || !Number.isInteger(ppm) || !['exclusive', 'inclusive'].includes(rule.mode)) {
    return { code, ppm: null, mode: null };
  }
  return { code, ppm, mode: rule.mode };
}
