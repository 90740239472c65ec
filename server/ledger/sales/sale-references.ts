import { coversDay, type TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { readAccount } from '../../../packages/database/posting/accounts.ts';
import { saleFromPayload } from '../../../packages/database/posting/sale-from-payload.ts';
import { priceSale } from '../../../packages/database/posting/sale-pricing.ts';
import type { SaleReferences } from '../../../packages/database/posting/sale-references.ts';
import { checkReviewedTax } from '../../../packages/database/posting/sale-tax-rules.ts';
import type { SaleToPost } from '../../../packages/database/posting/sale-terms.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { LedgerCall } from '../feed.ts';
import { findService } from '../services.ts';
import { type HeldTaxes, heldTaxes, presentTaxes } from '../tax/held-taxes.ts';
import { taxLocations } from '../tax/tax-locations.ts';
import { taxRates } from '../tax/tax-rates.ts';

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

/**
 * What a bill for work or for a table is checked against. `UNTAXED` lines need no rule that says so, whatever the other prices
 * hold.
 */
export function billReferences(call: LedgerCall, date: string): SaleReferences {
  const { taxCode: tax_code, taxRatePpm: rate_ppm, priceMode: mode } = UNTAXED;
  const untaxed: TaxRateRow = { tax_code, rate_ppm, mode, valid_from: date, review_state: 'recorded' };
  const rates = [...taxRates(call).filter((rate) => rate.tax_code !== tax_code), untaxed];
  const location = { history: taxLocations(call) };
  return {
    ...saleReferences(call),
    taxContext: () => ({ tenantId: call.tenant.id, rates, location }),
    mayBeFree: true,
  };
}

/**
 * The terms of a sale that a device has made. Where its lines name a tax code alone, they get the rate that the device still
 * held: the one that gives what the customer was asked for.
 */
export function pushedSale(call: LedgerCall, payload: Readonly<Record<string, unknown>>): SaleToPost {
  const saleBy = ({ rates }: HeldTaxes) =>
    saleFromPayload(payload, (code, date = call.today) => {
      const rate = rates.find((one) => one.tax_code === code && coversDay(one, call.doneOn ?? date));
      return rate && Number(rate.rate_ppm);
    });
  const { client_computed: cameTo } = payload;
  const isAsOnDevice = (sale: SaleToPost) => {
    try {
      return !isRecord(cameTo) || priceSale(sale).totalMinor === cameTo.total_minor;
    } catch {
      return false;
    }
  };
  for (const taxes of heldTaxes(call, call.doneOn ?? String(payload.sale_date ?? call.today))) {
    const sale = saleBy(taxes);
    if (isAsOnDevice(sale)) return withAccountsInUse(call, sale);
  }
  return withAccountsInUse(call, saleBy(presentTaxes(call)));
}

/** An income account may have left the chart since. The service then goes to the one that it has now. */
const withAccountsInUse = (call: LedgerCall, sale: SaleToPost): SaleToPost => ({
  ...sale,
  ...(sale.serviceLines && {
    serviceLines: sale.serviceLines.map((line) => ({
      ...line,
      revenueAccountId: accountInUse(call, line.revenueAccountId),
    })),
  }),
});

const accountInUse = ({ book, tenant }: LedgerCall, id: string | null | undefined): string | null =>
  id && readAccount(book, tenant.id, { id })?.isActive !== false ? id : null;

/** What a sale from a device is checked against: the rules that it still held, for the customer had paid and gone by then. */
export function pushedSaleReferences(call: LedgerCall, sale: SaleToPost): SaleReferences {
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
  if (sale.calculationVersion !== 2) return present;
  for (const { rates, locations: history } of heldTaxes(call, date)) {
    const held = { ...present, taxContext: () => ({ tenantId: call.tenant.id, rates, location: { history } }) };
    if (isTaxedBy(held)) return held;
  }
  return present;
}

/** A service may have gone out of use since, and its income account with it. */
const asHeld = (call: LedgerCall, service: ReturnType<typeof findService>) =>
  service && { ...service, active: true, revenue_account_id: accountInUse(call, service.revenue_account_id) };
