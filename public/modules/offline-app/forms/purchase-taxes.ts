import { isUntaxed, supplierTaxCode, taxLocationOn } from '../../../../packages/accounting-core/tax-review.ts';
import {
  cachedPurchaseTaxRule,
  type PurchaseTaxRule,
} from '../../../../packages/database/posting/purchase-tax-rules.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** How purchases of an item are taxed today, by the rules that the device book has. */
export interface PurchaseTaxes {
  /** The code under which suppliers charge it. */
  codeOf(item: StockItem | undefined): string;
  /** Undefined until the book is open. Fails with a sentence where the rules leave it open. */
  ruleOf(item: StockItem | undefined): PurchaseTaxRule | undefined;
  /** What a person has to settle before the item can be bought; null when nothing. */
  problemOf(item: StockItem | undefined): ReturnType<Shell['taxProblemOf']>;
  /** Whether nothing is claimed back, so that the supplier's tax is part of what the goods cost. */
  isInPrice(item: StockItem | undefined, ratePpm: number): boolean;
}

export function purchaseTaxes(shell: Shell): PurchaseTaxes {
  const { S } = shell;

  function codeOf(item: StockItem | undefined): string {
    const own = item ? shell.taxOf(item).code : 'STD';
    return own === 'STD' ? supplierTaxCode(S.taxReviewedRates, shell.isoToday()) : own;
  }

  function ruleOf(item: StockItem | undefined): PurchaseTaxRule | undefined {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    return book ? cachedPurchaseTaxRule(book, codeOf(item), shell.isoToday()) : undefined;
  }

  return {
    codeOf,
    ruleOf,
    problemOf(item) {
      try {
        ruleOf(item);
        return null;
      } catch {
        return shell.taxProblemOf([codeOf(item)]);
      }
    },
    isInPrice(item, ratePpm) {
      const location = taxLocationOn(S.taxLocationPolicy, shell.isoToday());
      const ruled = ruleOf(item)?.rate_ppm ?? shell.taxOf(item ?? { t: 1 }).ppm;
      return isUntaxed(location) && ruled === 0 && ratePpm > 0;
    },
  };
}
