import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { pricePurchase, type TaxRules } from '../../../packages/database/posting/purchase-pricing.ts';
import { unclaimed } from '../../../packages/database/posting/purchase-tax-rules.ts';
import type { PurchaseToPost } from '../../../packages/database/posting/purchase-terms.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { purchaseRuleOn, refusePurchaseRate } from '../posting.ts';
import { type HeldTaxes, heldTaxes, presentTaxes } from '../tax/held-taxes.ts';
import { isUnregistered } from '../tax/tax-locations.ts';
import { isUntried, taxCodes } from '../tax/tax-rates.ts';

/**
 * The rules by which a device has entered a purchase: those of its day, or earlier ones that it still held. Where several
 * would do, those that give what the device came to. Devices hold none that nobody has reviewed.
 */
export function pushedPurchaseRules(call: LedgerCall, purchase: PurchaseToPost, cameTo?: unknown): TaxRules {
  const date = call.doneOn ?? (purchase.purchaseDate || call.today);
  const codes = new Map(taxCodes(call).map((code) => [code.code, code]));
  const rulesOf =
    ({ rates }: HeldTaxes): TaxRules =>
    (code) => {
      const known = codes.get(code);
      if (!known?.active) return purchaseRuleOn(call, code, date);
      const rate = rates.find((one) => one.tax_code === code && coversDay(one, date)) ?? refusePurchaseRate(code, date);
      if (isUntried(rate))
        refuse(422, 'TAX_RULE_REVIEW_REQUIRED', [
          'Record the review of the {code} tax rule, then try again.',
          { code },
        ]);
      const { rate_ppm, mode } = rate;
      const rule = {
        rate_ppm: Number(rate_ppm),
        mode,
        tax_type: String(known.tax_type),
        recoverable: known.recoverable ? 1 : 0,
      } as const;
      return isUnregistered(call, date) ? unclaimed(rule) : rule;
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
  const held = [...heldTaxes(call, date)].map(rulesOf);
  const rules = held.find(isAsOnDevice) ?? held.find(priceBy);
  if (rules) return rules;
  // Until the business sets its first rate, devices buy without tax.
  return priceBy(noRules)?.taxMinor === 0 ? noRules : rulesOf(presentTaxes(call));
}

const noRules = () => undefined;
