import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { pricePurchase, type TaxRules } from '../../../packages/database/offline/purchase-pricing.ts';
import type { OfflinePurchase } from '../../../packages/database/offline/purchase-terms.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { taxRuleOn } from '../posting.ts';
import { daysBeforeTaxChanges } from '../sales/sale-references.ts';
import { isUntried, taxRates } from '../tax/tax-rates.ts';

/**
 * The rules by which a device has entered a purchase: those of its day, or earlier ones that it still held. Where several
 * would do, those that give what the device came to. Devices hold none that nobody has reviewed.
 */
export function pushedPurchaseRules(call: LedgerCall, purchase: OfflinePurchase, cameTo?: unknown): TaxRules {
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
      return taxRuleOn(call, code, day, date);
    };
  const priceBy = (rules: TaxRules) => {
    try {
      return pricePurchase(purchase, rules);
    } catch {
      return undefined;
    }
  };
  const isAsOnDevice = (rules: TaxRules) => {
    const priced = priceBy(rules);
    return isRecord(cameTo) && priced?.totalMinor === cameTo.total_minor && priced?.taxMinor === cameTo.tax_minor;
  };
  const onTheDay = rulesOn(date);
  const held = [onTheDay, ...daysBeforeTaxChanges(call, date).map(rulesOn)];
  const rules = held.find(isAsOnDevice) ?? held.find(priceBy);
  if (rules) return rules;
  // Until the business sets its first rate, devices buy without tax.
  return priceBy(noRules)?.taxMinor === 0 ? noRules : onTheDay;
}

const noRules = () => undefined;
