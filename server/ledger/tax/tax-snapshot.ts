import {
  isUntaxed,
  type Rows,
  type TaxLocationRow,
  taxLocationOn,
} from '../../../packages/accounting-core/tax-review.ts';
import { linesOf, type SaleToPost, taxCodeOf } from '../../../packages/database/posting/sale-terms.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';

/** How a sale was taxed, as its papers say it. Rules change, papers don't. */
export interface TaxSnapshot {
  readonly version: 1;
  readonly lines: readonly { readonly code: string; readonly classification: string }[];
}

const UNTAXED: Readonly<Record<string, string>> = { ZERO: 'zero', EXEMPT: 'exempt', OUTSIDE_SCOPE: 'outside_scope' };

/** What is sold under a code; who isn't registered charges nothing under any. */
export const classOf = (code: string): string => UNTAXED[code] ?? 'taxable';

/** `locations` are those by which it was sold: a till without a connection may not have heard of a change. */
export function keepTaxSnapshot(call: LedgerCall, id: string, sale: SaleToPost, locations: Rows<TaxLocationRow>): void {
  const location = taxLocationOn(locations, call.doneOn ?? (sale.saleDate || call.today));
  // Nobody may read on a paper that the business isn't registered while it isn't sure.
  const untaxed = location && isUntaxed(location) ? location.registration_status : undefined;
  const lines = linesOf(sale).map((line) => {
    const code = taxCodeOf(sale, line);
    return { code, classification: UNTAXED[code] ?? untaxed ?? 'taxable' };
  });
  keepDetails(call, id, { tax_snapshot: { version: 1, lines } satisfies TaxSnapshot });
}

export const taxSnapshotOf = (call: LedgerCall, id: string): TaxSnapshot | null =>
  readDetails<{ tax_snapshot: TaxSnapshot }>(call, id).tax_snapshot ?? null;
