import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { pricePurchase, type TaxRules } from '../../../packages/database/offline/purchase-pricing.ts';
import type { OfflinePurchase } from '../../../packages/database/offline/purchase-terms.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { taxRuleOn } from '../posting.ts';
import { daysBeforeTaxChanges } from '../sales/sale-references.ts';
import { isUntried, taxRates } from '../tax/tax-rates.ts';

/**
 * The rules by which a device has entered a purchase: those of its day, or earlier ones that it still held. Devices
 * hold none that nobody has reviewed.
 */
export function pushedPurchaseRules(call: LedgerCall, purchase: OfflinePurchase): TaxRules {
  const date = call.doneOn ?? (purchase.purchaseDate || call.today);
  const waiting = taxRates(call).filter(isUntried);
  const rulesOn =
    (day: string): TaxRules =>
    (code) => {
      const waits = waiting.some((rate) => rate.tax_code === code && coversDay(rate, day));
      if (waits)
        refuse(422, 'TAX_RULE_REVIEW_REQUIRED', [
          'Record the review of the {code} tax rule, then try again.',
          { code },
        ]);
      return taxRuleOn(call, code, day);
    };
  const taxBy = (rules: TaxRules) => {
    try {
      return pricePurchase(purchase, rules).taxMinor;
    } catch {
      return undefined;
    }
  };
  const onTheDay = rulesOn(date);
  if (taxBy(onTheDay) !== undefined) return onTheDay;
  const earlier = daysBeforeTaxChanges(call, date).map(rulesOn);
  const held = earlier.find((rules) => taxBy(rules) !== undefined);
  if (held) return held;
  // Until the business sets its first rate, devices buy without tax.
  return taxBy(noRules) === 0 ? noRules : onTheDay;
}

const noRules = () => undefined;
