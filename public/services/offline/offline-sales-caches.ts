import {
  belongsTo,
  isAccountCurrency,
  isProductTaxClass,
  isServiceRow,
  isTaxLocation,
  isTaxRule,
  type OfflineSalesContext,
  offlineSalesKeys,
  readFiscalPeriod,
} from '../../../packages/accounting-core/offline-sales-context.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError } from '../../shared/api-error.ts';
import { dataUnavailable, keepSetting, offlineSalesBook, readSetting } from './offline-sales-book.ts';

/** The server's answers on how the business is taxed and which days are open. Each is tested before it is believed. */
export interface SalesConfiguration {
  /** The answer of `/tax/rates`. */
  rates: unknown;
  /** The answer of `/tax/location`. */
  location: unknown;
  /** The answer of `/settings`. */
  settings: unknown;
  /** The answer of `/fiscal-periods`. */
  periods: unknown;
  /** The answer of `/fiscal-periods/policy`. */
  periodPolicy: unknown;
}

/**
 * Copies into the book what the server says about taxes, periods, accounts, services and products, so that a sale
 * without the server is taxed and dated as the server would do it. An answer with one bad record is not copied at all.
 * None of these stores the book.
 */

export function cacheOfflineSalesContext(
  { rates, location, settings, periods, periodPolicy }: SalesConfiguration,
  syncedAt: string,
  book: LocalBook = offlineSalesBook(),
): OfflineSalesContext {
  if (book !== offlineSalesBook()) {
    throw new ApiError('Business changed before caching sales settings.', { code: 'API_SESSION_CHANGED' });
  }
  const { tenantId, functionalCurrency } = book.identity;
  const isOwn = (row: unknown) => !isRecord(row) || belongsTo(tenantId, row);

  if (!Array.isArray(rates) || !hasHistory(location) || currencyOf(settings) !== functionalCurrency) {
    throw dataUnavailable('reviewed tax rules, tax location and business currency');
  }
  const { history } = location;
  if (![...rates, ...history].every(isOwn)) throw new Error('Tax configuration belongs to another tenant');
  if (!rates.every(isTaxRule)) throw dataUnavailable('valid dated tax rules and their reviews');
  if (!history.every(isTaxLocation)) throw dataUnavailable('valid dated tax registration');

  const dated: unknown = isRecord(periods) ? periods.periods : periods;
  if (!Array.isArray(dated) || !isPeriodPolicy(periodPolicy)) throw periodsUnavailable();
  if (!dated.every((period) => isOwn(period) && readFiscalPeriod(period))) {
    throw dataUnavailable('valid fiscal periods for this business');
  }

  const context: OfflineSalesContext = {
    version: 1,
    tenantId,
    rates,
    location: { ...location, history },
    periods: dated,
    periodPolicy,
    settings: { ...(isRecord(settings) && settings), functional_currency: functionalCurrency },
    syncedAt,
  };
  keepSetting(book, offlineSalesKeys.context(tenantId), context);
  return context;
}

/** What was copied last. Its periods are tested by those who need them. */
export function offlineSalesContext(book: LocalBook = offlineSalesBook()): OfflineSalesContext {
  const { tenantId, functionalCurrency } = book.identity;
  const text = readSetting(book, offlineSalesKeys.context(tenantId));
  if (text === undefined) throw dataUnavailable('reviewed tax rules, tax location and business settings');
  const context = parseJson(text, 'reviewed tax settings');
  if (isContext(context) && context.tenantId === tenantId && currencyOf(context.settings) === functionalCurrency) {
    return context;
  }
  throw dataUnavailable('reviewed tax settings and business currency');
}

export function cacheOfflineAccountMetadata(accounts: unknown, book: LocalBook = offlineSalesBook()): void {
  const rows = ownRows(accounts, book, {
    whole: 'the current account currencies',
    row: 'the authoritative account currencies',
    foreign: 'Account belongs to another business',
  });
  const { tenantId } = book.identity;
  const db = book.raw();
  db.transaction(() => {
    const held = db.all('SELECT id, currency FROM accounts WHERE tenant_id = ?', [tenantId]);
    const currencies = new Map(held.map(({ id, currency }) => [id, currency]));
    for (const { id, currency } of rows) {
      if (!isAccountCurrency(currency)) throw dataUnavailable('the authoritative account currencies');
      const known = currencies.get(String(id));
      if (known === undefined || known === currency) continue;
      db.run('UPDATE accounts SET currency = ? WHERE id = ? AND tenant_id = ?', [currency, String(id), tenantId]);
    }
  });
}

/** Replaces the whole catalogue. */
export function cacheOfflineServiceMetadata(services: unknown, book: LocalBook = offlineSalesBook()): void {
  const exact = 'exact service prices and currency';
  const rows = ownRows(services, book, {
    whole: 'the current service catalogue',
    row: exact,
    foreign: 'Service belongs to another business',
  });
  if (!rows.every(isServiceRow)) throw dataUnavailable(exact);
  keepSetting(book, offlineSalesKeys.services(book.identity.tenantId), { rows });
}

export function cacheOfflineProductMetadata(products: unknown, book: LocalBook = offlineSalesBook()): void {
  const classified = 'product tax classifications';
  const rows = ownRows(products, book, { whole: 'the current product catalogue', row: classified });
  const { tenantId } = book.identity;
  book.raw().transaction(() => {
    for (const product of rows) {
      if (!product.id || !isProductTaxClass(product)) throw dataUnavailable(classified);
      const { tax_class, unit, has_other_rate } = product;
      const facts = { tax_class, unit: unit || '', ...(has_other_rate && { has_other_rate }) };
      keepSetting(book, offlineSalesKeys.product(tenantId, String(product.id)), facts);
    }
  });
}

export const periodsUnavailable = () => dataUnavailable('fiscal periods and the configured-period policy');

export function parseJson(text: string, what: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw dataUnavailable(what);
  }
}

export const isPeriodPolicy = (value: unknown): value is OfflineSalesContext['periodPolicy'] =>
  isRecord(value) && typeof value.require_configured_period === 'boolean';

interface Refusals {
  /** No list, or not for the open book. */
  whole: string;
  /** A row that is no record. */
  row: string;
  /** A row of another business; without a sentence of its own it is a bad row. */
  foreign?: string;
}

/** The list's records, once it is sure that all belong to the business of the open book. */
function ownRows(list: unknown, book: LocalBook, { whole, row, foreign }: Refusals): Record<string, unknown>[] {
  if (book !== offlineSalesBook() || !Array.isArray(list)) throw dataUnavailable(whole);
  return list.map((record: unknown) => {
    if (!isRecord(record)) throw dataUnavailable(row);
    if (!belongsTo(book.identity.tenantId, record)) throw foreign ? new Error(foreign) : dataUnavailable(row);
    return record;
  });
}

const hasHistory = (value: unknown): value is { history: unknown[]; [member: string]: unknown } =>
  isRecord(value) && Array.isArray(value.history);

const currencyOf = (settings: unknown) =>
  isRecord(settings) ? (settings.functional_currency ?? settings.currency) : undefined;

const isContext = (value: unknown): value is OfflineSalesContext =>
  isRecord(value) && value.version === 1 && Array.isArray(value.rates) && hasHistory(value.location);
