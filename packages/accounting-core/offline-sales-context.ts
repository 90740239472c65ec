import { isCalendarDay } from '../shared/calendar-day.ts';
import { normaliseCode } from '../shared/currency.ts';
import { isDigits } from '../shared/exact-text.ts';
import { MoneyValue } from '../shared/money.ts';
import { isRecord } from '../shared/record.ts';
import type { TaxLocationRow, TaxRateRow } from './tax-review.ts';

/**
 * What a device copies from the server while it is online, to tax and date a sale without it as the server would.
 * Each stands as JSON in the book's settings, under these keys.
 */
export const offlineSalesKeys = {
  context: (tenantId: string) => `${tenantId}:offline-sales-context-v1`,
  services: (tenantId: string) => `${tenantId}:sales-service-catalogue`,
  product: (tenantId: string, productId: string) => `${tenantId}:sales-product:${productId}`,
};

export interface OfflineSalesContext {
  version: 1;
  tenantId: string;
  /** The reviewed tax rules, as the server gave them. */
  rates: TaxRateRow[];
  location: { history: TaxLocationRow[]; [member: string]: unknown };
  /** The fiscal periods, each to be read by `readFiscalPeriod`. */
  periods: unknown[];
  periodPolicy: { require_configured_period: boolean };
  settings: { functional_currency: string; [member: string]: unknown };
  /** When it was copied, ISO 8601 in UTC. */
  syncedAt: string;
}

export interface ServiceCatalogue {
  rows: ServiceRow[];
}

/** A service as the server lists it, active or not. */
export interface ServiceRow {
  id: string;
  /** The price in major units of its currency. */
  price_exact: string;
  currency: string;
  name?: string | null;
  active?: boolean | number | null;
  revenue_account_id?: string | null;
}

/**
 * How goods are taxed, by the numbers that the shell's lists have for it. What has another rate than the usual one is sold with
 * its VAT evidence: no till knows that rate.
 */
export const TAX_CLASSES = ['zero', 'standard', 'other'] as const;

export type TaxClass = (typeof TAX_CLASSES)[number];

/** What a record tells of it. Earlier releases know two classes, and their whole download stops at a third. */
export interface ProductTaxClass {
  tax_class: 'standard' | 'zero';
  has_other_rate?: boolean;
  unit: string;
}

export const tellTaxClass = (taxClass: unknown): Omit<ProductTaxClass, 'unit'> =>
  taxClass === 'other'
    ? { tax_class: 'standard', has_other_rate: true }
    : { tax_class: taxClass === 'zero' ? 'zero' : 'standard' };

/** The class that a record tells of, if any. */
export const toldTaxClass = (record: Readonly<Record<string, unknown>>): unknown =>
  record.has_other_rate === true ? 'other' : record.tax_class;

export interface FiscalPeriod {
  start: string;
  end: string;
  status: 'open' | 'closed' | 'locked';
}

const TAX_CODE = /^[A-Z0-9_-]{1,32}$/;
const MAX_RATE_PPM = 1_000_000;

/** True for a code that a tax rule can have. */
export const isTaxCode = (value: unknown): value is string => typeof value === 'string' && TAX_CODE.test(value);

/** Records may leave their business out, but not name another. */
export const belongsTo = (tenantId: string, { tenant_id, tenantId: owner }: Record<string, unknown>): boolean =>
  (tenant_id ?? owner ?? tenantId) === tenantId;

export function isTaxRule(value: unknown): value is TaxRateRow {
  if (!isRecord(value)) return false;
  const { tax_code, rate_ppm, valid_from, valid_to, mode, review_required, review_state } = value;
  return (
    isTaxCode(tax_code) &&
    isDigits(String(rate_ppm)) &&
    Number(rate_ppm) <= MAX_RATE_PPM &&
    isCalendarDay(valid_from) &&
    (isAbsent(valid_to) || (isCalendarDay(valid_to) && valid_to >= valid_from)) &&
    isOneOf(mode, 'exclusive', 'inclusive') &&
    (isAbsent(review_required) || typeof review_required === 'boolean') &&
    (isAbsent(review_state) || isOneOf(review_state, 'recorded', 'unreviewed', 'outdated', 'disabled'))
  );
}

export function isTaxLocation(value: unknown): value is TaxLocationRow {
  return (
    isRecord(value) &&
    isCalendarDay(value.effective_from) &&
    isOneOf(value.registration_status, 'registered', 'not_registered', 'unconfigured')
  );
}

/** A fiscal period in either spelling of its members; null when it is none. */
export function readFiscalPeriod(value: unknown): FiscalPeriod | null {
  if (!isRecord(value)) return null;
  const start = value.start_date ?? value.startDate;
  const end = value.end_date ?? value.endDate;
  const { status } = value;
  if (!isCalendarDay(start) || !isCalendarDay(end) || !isOneOf(status, 'open', 'closed', 'locked')) return null;
  return { start, end, status };
}

/** True for a service with an exact price. */
export function isServiceRow(value: unknown): value is ServiceRow {
  if (!isRecord(value) || typeof value.id !== 'string') return false;
  const { price_exact, currency } = value;
  if (typeof price_exact !== 'string' || typeof currency !== 'string') return false;
  try {
    MoneyValue.parse(price_exact, normaliseCode(currency));
    return true;
  } catch {
    return false;
  }
}

export function isProductTaxClass(value: unknown): value is ProductTaxClass {
  return isRecord(value) && isOneOf(value.tax_class, 'standard', 'zero');
}

/** True for an account's currency as the server gives it. */
export const isAccountCurrency = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Z]{3}$/.test(value);

const isAbsent = (value: unknown) => value === undefined || value === null;

const isOneOf = <T extends string>(value: unknown, ...choices: T[]): value is T => choices.some((one) => one === value);
