import type { SaleReferences } from '../../packages/database/offline/sale-references.ts';
import type { LedgerCall } from './feed.ts';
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
