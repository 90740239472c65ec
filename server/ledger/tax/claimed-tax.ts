import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import type { LedgerCall } from '../feed.ts';
import { taxRuleOn } from '../posting.ts';
import { taxLocations } from './tax-locations.ts';

/** What of the tax that a supplier charged is claimed back. The rest is part of what the thing has cost. */
export function claimedTax(call: LedgerCall, code: string, date: string, taxMinor: number): number {
  // Without tax it doesn't matter whether its code has a rate on that day.
  if (taxMinor === 0) return 0;
  // Refuses a code that has none.
  taxRuleOn(call, code, date);
  const isRegistered = taxLocationOn(taxLocations(call), date)?.registration_status !== 'not_registered';
  return isRegistered && !isCost(call, code) ? taxMinor : 0;
}

/** Suppliers charge the standard rate under a code of its own, which says whether it can be claimed back. */
const isCost = ({ book, tenant }: LedgerCall, code: string): boolean =>
  book.get("SELECT 1 FROM tax_codes WHERE tenant_id = ? AND code = ? AND tax_type = 'purchase' AND recoverable = 0", [
    tenant.id,
    code === 'STD' ? 'STDP' : code,
  ]) !== undefined;
