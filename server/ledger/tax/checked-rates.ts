import { coversDay, taxLocationOn, taxReviewProblem } from '../../../packages/accounting-core/tax-review.ts';
import { NO_TAX_RULE } from '../../../public/shared/unchecked-rate.ts';
import { NO_TAX_RULES, OTHER_TAX_RATE } from '../../http/errors.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { taxLocations } from './tax-locations.ts';
import { taxRates } from './tax-rates.ts';

/**
 * Once a code has a rate, nothing is sold under it before somebody has checked that, nor at another rate than it, where one is
 * stated. Who has named no country may do so on days without one.
 */
export function needCheckedRate(call: LedgerCall, code: string, date: string, statedPpm?: number): void {
  const [locations, all] = [taxLocations(call), taxRates(call)];
  const rates = taxLocationOn(locations, date) ? all : all.filter((rate) => coversDay(rate, date));
  if (!rates.some(({ tax_code }) => tax_code === code)) return;
  const problem = taxReviewProblem(locations, rates, date, [code], { [code]: statedPpm })?.code;
  if (problem === 'TAX_RULE_RATE_CHANGED') refuse(422, problem, OTHER_TAX_RATE);
  if (problem) refuse(422, problem, problem === 'TAX_RULE_REVIEW_REQUIRED' ? [NO_TAX_RULE, { code }] : NO_TAX_RULES);
}
