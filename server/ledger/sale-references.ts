import type { SaleReferences } from '../../packages/database/offline/sale-references.ts';
import { checkReviewedTax } from '../../packages/database/offline/sale-tax-rules.ts';
import type { OfflineSale } from '../../packages/database/offline/sale-terms.ts';
import type { LedgerCall } from './feed.ts';
import { shift } from './periods.ts';
import { findService } from './services.ts';
import { taxLocations } from './tax-locations.ts';
import { taxRates } from './tax-rates.ts';

/** What a sale is checked against on the server: the business's own rules and services, which devices hold copies of. */
export const saleReferences = (call: LedgerCall): SaleReferences => ({
  taxContext: () => ({
    tenantId: call.tenant.id,
    rates: taxRates(call),
    location: { history: taxLocations(call) },
  }),
  service: (id) => findService(call, id),
});

/**
 * The same for a sale that a device has made. On the day on which the tax changes it may still be taxed as the day before:
 * the customer had paid and gone when the device heard of the change.
 */
export function pushedSaleReferences(call: LedgerCall, sale: OfflineSale): SaleReferences {
  const present = saleReferences(call);
  const date = sale.saleDate || call.today;
  const isTaxedBy = (references: SaleReferences) => {
    try {
      checkReviewedTax(sale, date, call.tenant.id, references);
      return true;
    } catch {
      return false;
    }
  };
  if (sale.calculationVersion !== 2 || isTaxedBy(present)) return present;
  const dayBefore = { ...present, taxContext: () => taxBefore(call, date) };
  return isTaxedBy(dayBefore) ? dayBefore : present;
}

/** The rules and locations as if nothing had changed on that day. */
function taxBefore(call: LedgerCall, date: string): ReturnType<SaleReferences['taxContext']> {
  const dayBefore = shift(date, { days: -1 });
  return {
    tenantId: call.tenant.id,
    rates: taxRates(call)
      .filter(({ valid_from }) => valid_from < date)
      .map((rate) => (rate.valid_to === dayBefore ? { ...rate, valid_to: null } : rate)),
    location: { history: taxLocations(call).filter(({ effective_from }) => effective_from < date) },
  };
}
