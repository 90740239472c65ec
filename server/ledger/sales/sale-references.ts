import { coversDay, type TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { readAccount } from '../../../packages/database/offline/frame-accounts.ts';
import { saleFromPayload } from '../../../packages/database/offline/sale-from-payload.ts';
import { priceSale } from '../../../packages/database/offline/sale-pricing.ts';
import type { SaleReferences } from '../../../packages/database/offline/sale-references.ts';
import { checkReviewedTax } from '../../../packages/database/offline/sale-tax-rules.ts';
import type { OfflineSale } from '../../../packages/database/offline/sale-terms.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { findService } from '../services.ts';
import { taxLocations } from '../tax/tax-locations.ts';
import { taxRateOn, taxRates } from '../tax/tax-rates.ts';

/** What a sale is checked against on the server: the business's own rules and services, which devices hold copies of. */
export const saleReferences = (call: LedgerCall): SaleReferences => ({
  taxContext: () => ({
    tenantId: call.tenant.id,
    rates: taxRates(call),
    location: { history: taxLocations(call) },
  }),
  service: (id) => findService(call, id),
});

/** How a bill for work or for a table says that one of its lines isn't taxed. */
export const UNTAXED = { taxCode: 'ZERO', taxRatePpm: 0, priceMode: 'exclusive' } as const;

/** The same for such a bill. What isn't taxed needs no rule that says so, whether or not the other prices hold their tax. */
export function billReferences(call: LedgerCall, date: string): SaleReferences {
  const { taxCode: tax_code, taxRatePpm: rate_ppm, priceMode: mode } = UNTAXED;
  const untaxed: TaxRateRow = { tax_code, rate_ppm, mode, valid_from: date, review_state: 'recorded' };
  const rates = [...taxRates(call).filter((rate) => rate.tax_code !== tax_code), untaxed];
  const location = { history: taxLocations(call) };
  return { ...saleReferences(call), taxContext: () => ({ tenantId: call.tenant.id, rates, location }) };
}

/**
 * The terms of a sale that a device has made. Where its lines name a tax code alone, they get the rate that the device still
 * held: the one that gives what the customer was asked for.
 */
export function pushedSale(call: LedgerCall, payload: Readonly<Record<string, unknown>>): OfflineSale {
  const saleBy = (day: string | undefined) =>
    saleFromPayload(payload, (code, date = call.today) => taxRateOn(call, code, day ?? date));
  const { client_computed: cameTo } = payload;
  const isAsOnDevice = (sale: OfflineSale) => {
    try {
      return !isRecord(cameTo) || priceSale(sale).totalMinor === cameTo.total_minor;
    } catch {
      return false;
    }
  };
  const sale = saleBy(call.doneOn);
  if (isAsOnDevice(sale)) return withHeadsInUse(call, sale);
  const earlier = daysBeforeTaxChanges(call, call.doneOn ?? (sale.saleDate || call.today)).map(saleBy);
  return withHeadsInUse(call, earlier.find(isAsOnDevice) ?? sale);
}

/** An income account may have left the chart since. The service then goes to the one that it has now. */
const withHeadsInUse = (call: LedgerCall, sale: OfflineSale): OfflineSale => ({
  ...sale,
  ...(sale.serviceLines && {
    serviceLines: sale.serviceLines.map((line) => ({
      ...line,
      revenueAccountId: headInUse(call, line.revenueAccountId),
    })),
  }),
});

const headInUse = ({ book, tenant }: LedgerCall, id: string | null | undefined): string | null =>
  id && readAccount(book, tenant.id, { id })?.isActive !== false ? id : null;

/** The same for a sale that a device has made, by rules that it still held: the customer had paid and gone by then. */
export function pushedSaleReferences(call: LedgerCall, sale: OfflineSale): SaleReferences {
  const present: SaleReferences = { ...saleReferences(call), service: (id) => asHeld(call, findService(call, id)) };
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
  const earlier = daysBeforeTaxChanges(call, date).map((day) => ({ ...present, taxContext: () => taxAsOf(call, day) }));
  return earlier.find(isTaxedBy) ?? present;
}

/** A service may have gone out of use since, and its income account with it. */
const asHeld = (call: LedgerCall, service: ReturnType<typeof findService>) =>
  service && { ...service, active: true, revenue_account_id: headInUse(call, service.revenue_account_id) };

/**
 * The last day before each change of the taxes up to a date, the latest first: by the rules of such a day a device goes on
 * that hasn't heard of the change.
 */
export function daysBeforeTaxChanges(call: LedgerCall, date: string): readonly string[] {
  const changes = [
    ...taxRates(call).map(({ valid_from }) => valid_from),
    ...taxLocations(call).map(({ effective_from }) => effective_from),
  ];
  return [...new Set(changes)]
    .filter((day) => day <= date)
    .sort()
    .reverse()
    .map((day) => shift(day, { days: -1 }));
}

/** The rules and the location of a day, as if they went on for good. */
function taxAsOf(call: LedgerCall, day: string): ReturnType<SaleReferences['taxContext']> {
  return {
    tenantId: call.tenant.id,
    rates: taxRates(call)
      .filter((rate) => coversDay(rate, day))
      .map((rate) => ({ ...rate, valid_to: null })),
    location: { history: taxLocations(call).filter(({ effective_from }) => effective_from <= day) },
  };
}
