import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { linesOf, type OfflineSale, taxCodeOf } from '../../../packages/database/offline/sale-terms.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { taxLocations } from './tax-locations.ts';

/** How a sale was taxed, as its papers say it. Rules change, papers don't. */
export interface TaxSnapshot {
  readonly version: 1;
  readonly lines: readonly { readonly code: string; readonly classification: string }[];
}

const UNTAXED: Readonly<Record<string, string>> = { ZERO: 'zero', EXEMPT: 'exempt', OUTSIDE_SCOPE: 'outside_scope' };

export function keepTaxSnapshot(call: LedgerCall, id: string, sale: OfflineSale): void {
  const location = taxLocationOn(taxLocations(call), call.doneOn ?? (sale.saleDate || call.today));
  const taxable = location?.registration_status === 'not_registered' ? 'not_registered' : 'taxable';
  const codes = new Set(linesOf(sale).map((line) => taxCodeOf(sale, line)));
  const lines = [...codes].map((code) => ({ code, classification: UNTAXED[code] ?? taxable }));
  keepDetails(call, id, { tax_snapshot: { version: 1, lines } satisfies TaxSnapshot });
}

export const taxSnapshotOf = (call: LedgerCall, id: string): TaxSnapshot | null =>
  readDetails<{ tax_snapshot: TaxSnapshot }>(call, id).tax_snapshot ?? null;
