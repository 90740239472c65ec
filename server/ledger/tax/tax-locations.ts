import { isUntaxed, taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import type { LedgerCall } from '../feed.ts';

export const REGISTRATIONS = ['unconfigured', 'registered', 'not_registered'] as const;

/** Where the business is taxed from a day on. */
export interface TaxLocation {
  readonly country_code: string;
  readonly subdivision: string;
  readonly registration_status: (typeof REGISTRATIONS)[number];
  readonly effective_from: string;
}

/** Every location with its revision, the latest first. */
export const taxLocations = ({ book }: Pick<LedgerCall, 'book'>): (TaxLocation & { readonly revision: number })[] =>
  book.all('SELECT * FROM server_tax_locations ORDER BY revision DESC').map((row) => ({
    revision: Number(row.revision),
    country_code: String(row.country_code),
    subdivision: String(row.subdivision),
    registration_status: row.registration_status as TaxLocation['registration_status'],
    effective_from: String(row.effective_from),
  }));

/** Whether the business charges no tax on a day, whatever its suppliers charge. */
export const isUnregistered = (call: Pick<LedgerCall, 'book'>, date: string): boolean =>
  isUntaxed(taxLocationOn(taxLocations(call), date));
