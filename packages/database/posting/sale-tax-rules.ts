/*
 * Compares the rates and price modes of a sale with the reviewed rules for its date and tax
 * location. The rules must first prove to be complete and of the same tenant; then one inner check
 * runs for the sale as a whole or for each of its lines. It returns nothing: a sale that passes
 * simply doesn't throw.
 */
import { RATED_CODES, taxLocationOn, taxRulesOn, UNRATED_CODES } from '../../accounting-core/tax-review.ts';
import { OutboxError } from '../outbox-error.ts';
import type { SaleReferences } from './sale-references.ts';
import { hasLineRates, linesOf, type SaleToPost, taxCodeOf } from './sale-terms.ts';

/** Refuses a sale whose rates and price modes are not those that the business has reviewed for the day. */
export function checkReviewedTax(sale: SaleToPost, date: string, tenantId: string, references: SaleReferences): void {
  const context = references.taxContext();
  const location = taxLocationOn(context?.location?.history, date);
  // A missing context fails the tenant comparison too.
  if (context?.tenantId !== tenantId || !Array.isArray(context.rates) || !Array.isArray(context.location?.history)) {
    throw reviewRequired('Synchronize reviewed sales tax rules and location');
  }

  const verify = (code: string, { taxRatePpm, priceMode }: Pick<SaleToPost, 'taxRatePpm' | 'priceMode'>) => {
    if (![...RATED_CODES, ...UNRATED_CODES].includes(code)) {
      throw new OutboxError('OFFLINE_TAX_CLASSIFICATION_UNSUPPORTED', 'This classification requires an online sale');
    }
    // Exactly one rule must apply; two are refused just like none, since neither could be
    // preferred.
    const [rule, ...others] = taxRulesOn(context.rates, code, date, location);
    // A registered location or a flagged rule demands the state `recorded`. Elsewhere any state
    // but `disabled` will do.
    const needsReview = location?.registration_status === 'registered' || rule?.review_required;
    if (
      !rule ||
      others.length > 0 ||
      rule.review_state === 'disabled' ||
      (needsReview && rule.review_state !== 'recorded')
    ) {
      throw reviewRequired(`Synchronize a unique reviewed ${code} tax rule for this date`);
    }
    const ratePpm = Number(rule.rate_ppm);
    if (location?.registration_status === 'unconfigured' && ratePpm > 0) {
      throw reviewRequired('Confirm the tax registration before this tax is charged');
    }
    // The comparison is strict, so a missing rate doesn't pass for a rate of 0.
    if (taxRatePpm !== ratePpm || priceMode !== rule.mode || (UNRATED_CODES.includes(code) && ratePpm !== 0)) {
      throw new OutboxError('TAX_RULE_MISMATCH', 'Sale tax rate or price mode differs from its reviewed rule');
    }
  };
  // One line with a rate puts all lines to the check, so a line without its own rate is then
  // refused, even if the sale states one.
  if (hasLineRates(sale)) for (const line of linesOf(sale)) verify(taxCodeOf(sale, line), line);
  else verify(taxCodeOf(sale), sale);
}

const reviewRequired = (message: string) => new OutboxError('OFFLINE_TAX_REVIEW_REQUIRED', message);
