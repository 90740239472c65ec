import { supplierTaxCode } from '../../../packages/accounting-core/tax-review.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { purchaseRuleOn } from '../posting.ts';
import { isUnregistered } from './tax-locations.ts';
import { taxRateOn, taxRates } from './tax-rates.ts';
import { classOf } from './tax-snapshot.ts';

/** The code under which a purchase is taxed that names none. */
export const usualPurchaseCode = (call: LedgerCall, date: string): string => supplierTaxCode(taxRates(call), date);

/** Tax under a code for what is exempt or zero-rated would be claimed, or owed, where a return doesn't expect it. */
export function needTaxed(call: LedgerCall, code: string, date: string): void {
  // Who isn't registered has these at zero, and still pays what suppliers charge.
  if (code === 'STD' || code === 'STDP' || Number(purchaseRuleOn(call, code, date)?.rate_ppm ?? 1) > 0) return;
  const why = 'Nothing is taxed under {tax_code}. Choose the code of this tax, or enter 0 as its rate.';
  refuse(422, 'TAX_CODE_UNTAXED', [why, { tax_code: code }]);
}

/** Whether somebody who names a code says that a thing is zero-rated or exempt. Under the standard ones it may just have no tax. */
export const isUntaxedCode = (call: LedgerCall, code: string, date: string): boolean =>
  code !== 'STD' && code !== 'STDP' && (classOf(code) !== 'taxable' || taxRateOn(call, code, date) === 0);

/** What of the tax that a supplier charged is claimed back. The rest is part of what the thing has cost. */
export function claimedTax(call: LedgerCall, code: string, date: string, taxMinor: number): number {
  // Without tax it doesn't matter whether its code has a rate on that day.
  if (taxMinor === 0) return 0;
  // Refuses a code that has none.
  purchaseRuleOn(call, code, date);
  return isUnregistered(call, date) || isCost(call, code) ? 0 : taxMinor;
}

/** Suppliers charge the standard rate under a code of its own, which says whether it can be claimed back. */
const isCost = ({ book, tenant }: LedgerCall, code: string): boolean =>
  book.get("SELECT 1 FROM tax_codes WHERE tenant_id = ? AND code = ? AND tax_type = 'purchase' AND recoverable = 0", [
    tenant.id,
    code === 'STD' ? 'STDP' : code,
  ]) !== undefined;
