import type { PriceMode } from '../../accounting-core/calculators/purchase-line.ts';
import { isUntaxed, taxLocationOn } from '../../accounting-core/tax-review.ts';
import { OutboxError } from '../outbox-error.ts';
import type { Book } from './posting.ts';
import { cachedReferences } from './sale-references.ts';

/** How purchases are taxed under one code on one day, as the book stores it. */
export interface PurchaseTaxRule {
  rate_ppm: number;
  mode: PriceMode;
  tax_type: string;
  /** 0 where the tax of a purchase can't be claimed back. */
  recoverable: 0 | 1;
  /** The purchase is taxed as it says, whatever the rate is. */
  isAsStated?: boolean;
}

/** Finds the rule of a code on a day; none for a code that the business doesn't have. */
export type FindPurchaseTaxRule = (code: string, date: string) => PurchaseTaxRule | undefined;

/** The setting that says that the rates in the book are those that the business has reviewed. `tax-catalogue.ts` writes it. */
export const catalogueKey = (tenantId: string) => `${tenantId}:tax-review-catalogue-version`;
export const CATALOGUE_VERSION = '1';

/** The rule for a purchase made without the server. A code whose rule isn't sure for the day is refused. */
export function cachedPurchaseTaxRule(local: Book, code: string, date: string): PurchaseTaxRule | undefined {
  const key = catalogueKey(local.identity.tenantId);
  const isReviewed = local.raw().get('SELECT 1 FROM settings WHERE key = ? AND value = ?', [key, CATALOGUE_VERSION]);
  if (!isReviewed && hasTaxCode(local, code)) {
    throw new OutboxError('TAX_RULE_UNAVAILABLE', 'Reconnect to refresh tax rule reviews before posting');
  }
  const rule = purchaseTaxRuleOn(local, code, date);
  const location = taxLocationOn(cachedReferences(local).taxContext()?.location?.history, date);
  return rule && isUntaxed(location) ? unclaimed(rule) : rule;
}

/** The rule for a business that isn't registered: it can't claim the suppliers' tax back, whatever the code says. */
export const unclaimed = (rule: PurchaseTaxRule): PurchaseTaxRule => ({
  ...rule,
  tax_type: 'purchase',
  recoverable: 0,
});

/** The rule in a book whose rates are sure to be the business's own, as on the server. */
export function purchaseTaxRuleOn(book: Book, code: string, date: string): PurchaseTaxRule | undefined {
  const [rule, ...others] = book.raw().all(
    `SELECT r.rate_ppm, r.mode, c.tax_type, c.recoverable
     FROM tax_codes c JOIN tax_rates r ON r.tax_code_id = c.id AND r.tenant_id = c.tenant_id
     WHERE c.tenant_id = ? AND c.code = ? AND c.active = 1
       AND r.valid_from <= ? AND (r.valid_to IS NULL OR r.valid_to >= ?)`,
    [book.identity.tenantId, code, date, date],
  );
  if (others.length > 0) throw new OutboxError('TAX_RULE_AMBIGUOUS', 'Tax rates overlap for this purchase date');
  if (!rule && hasTaxCode(book, code)) {
    throw new OutboxError('TAX_RULE_UNAVAILABLE', 'No tax rate covers this purchase date');
  }
  return rule as PurchaseTaxRule | undefined;
}

const hasTaxCode = (book: Book, code: string) =>
  book.raw().get('SELECT 1 FROM tax_codes WHERE tenant_id = ? AND code = ?', [book.identity.tenantId, code]) !==
  undefined;
