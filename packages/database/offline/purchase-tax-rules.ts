import type { PriceMode } from '../../accounting-core/calculators/purchase-line.ts';
import { belongsTo, isTaxCode } from '../../accounting-core/offline-sales-context.ts';
import { isUntaxed, taxLocationOn } from '../../accounting-core/tax-review.ts';
import { isCalendarDay } from '../../shared/calendar-day.ts';
import { isDigits } from '../../shared/exact-text.ts';
import { isRecord } from '../../shared/record.ts';
import { insert } from '../insert.ts';
import { OutboxError } from '../outbox-error.ts';
import { formerTaxAccountsKey } from '../reads/tax-accounts.ts';
import type { Book } from './posting.ts';
import { cachedReferences } from './sale-references.ts';

/** How purchases are taxed under one code on one day, as the book stores it. */
export interface PurchaseTaxRule {
  rate_ppm: number;
  mode: PriceMode;
  tax_type: string;
  /** 0 where the tax of a purchase can't be claimed back. */
  recoverable: 0 | 1;
  /** The purchase is taxed as it says, whatever the rate is. */
  isAsStated?: boolean;
}

/** Finds the rule of a code on a day; none for a code that the business doesn't have. */
export type FindPurchaseTaxRule = (code: string, date: string) => PurchaseTaxRule | undefined;

const TAX_TYPES = ['sales', 'purchase', 'withholding', 'other'];
const REVIEW_STATES = ['recorded', 'unreviewed', 'outdated', 'disabled'];
const MAX_RATE_PPM = 1_000_000;

/** Stands once the rates in the book are those that the business has reviewed. */
const catalogueKey = (tenantId: string) => `${tenantId}:tax-review-catalogue-version`;
const CATALOGUE_VERSION = '1';

/** Replaces the device's copy of the tax codes and their reviewed rates with the lists that the server gave. */
export function cachePurchaseTaxRules(local: Book, codes: unknown, rates: unknown): void {
  const { tenantId } = local.identity;
  if (!Array.isArray(codes) || !Array.isArray(rates)) {
    throw new OutboxError('TAX_RULE_UNAVAILABLE', 'Tax catalogue is unavailable');
  }
  const taxCodes = codes.map((code) => readTaxCode(code, tenantId));
  const ids = new Set(taxCodes.map(({ id }) => id));
  const former = JSON.stringify(codes.flatMap((code) => code.former_payable_accounts ?? []));
  const reviewed = rates.map((rate) => readTaxRate(rate, tenantId, ids)).filter(({ isUsable }) => isUsable);

  const db = local.raw();
  db.transaction(() => {
    db.run('DELETE FROM tax_rates WHERE tenant_id = ?', [tenantId]);
    db.run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [catalogueKey(tenantId), CATALOGUE_VERSION]);
    db.run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [formerTaxAccountsKey(tenantId), former]);
    db.run('DELETE FROM tax_codes WHERE tenant_id = ?', [tenantId]);
    for (const code of taxCodes) insert(db, 'tax_codes', code);
    for (const { row } of reviewed) insert(db, 'tax_rates', row);
  });
}

/** The rule for a purchase made without the server. A code whose rule isn't sure for the day is refused. */
export function cachedPurchaseTaxRule(local: Book, code: string, date: string): PurchaseTaxRule | undefined {
  const key = catalogueKey(local.identity.tenantId);
  const isReviewed = local.raw().get('SELECT 1 FROM settings WHERE key = ? AND value = ?', [key, CATALOGUE_VERSION]);
  if (!isReviewed && hasTaxCode(local, code)) {
    throw new OutboxError('TAX_RULE_UNAVAILABLE', 'Reconnect to refresh tax rule reviews before posting');
  }
  const rule = purchaseTaxRuleOn(local, code, date);
  const location = taxLocationOn(cachedReferences(local).taxContext()?.location?.history, date);
  return rule && isUntaxed(location) ? unclaimed(rule) : rule;
}

/** For whoever isn't registered: what suppliers charge is part of the cost, whatever the code says. */
export const unclaimed = (rule: PurchaseTaxRule): PurchaseTaxRule => ({
  ...rule,
  tax_type: 'purchase',
  recoverable: 0,
});

/** The same in a book whose rules are the business's own: the server's. */
export function purchaseTaxRuleOn(book: Book, code: string, date: string): PurchaseTaxRule | undefined {
  const [rule, ...others] = book.raw().all(
    `SELECT r.rate_ppm, r.mode, c.tax_type, c.recoverable
     FROM tax_codes c JOIN tax_rates r ON r.tax_code_id = c.id AND r.tenant_id = c.tenant_id
     WHERE c.tenant_id = ? AND c.code = ? AND c.active = 1
       AND r.valid_from <= ? AND (r.valid_to IS NULL OR r.valid_to >= ?)`,
    [book.identity.tenantId, code, date, date],
  );
  if (others.length > 0) throw new OutboxError('TAX_RULE_AMBIGUOUS', 'Tax rates overlap for this purchase date');
  if (!rule && hasTaxCode(book, code)) {
    throw new OutboxError('TAX_RULE_UNAVAILABLE', 'No tax rate covers this purchase date');
  }
  return rule as PurchaseTaxRule | undefined;
}

const hasTaxCode = (book: Book, code: string) =>
  book.raw().get('SELECT 1 FROM tax_codes WHERE tenant_id = ? AND code = ?', [book.identity.tenantId, code]) !==
  undefined;

function readTaxCode(value: unknown, tenantId: string) {
  const code = isRecord(value) ? value : {};
  const { id, code: name, tax_type, recoverable } = code;
  if (
    !isId(id) ||
    !isTaxCode(name) ||
    !isOneOf(TAX_TYPES, tax_type) ||
    typeof recoverable !== 'boolean' ||
    !belongsTo(tenantId, code)
  ) {
    throw new OutboxError('TAX_RULE_INVALID', 'Invalid tax catalogue');
  }
  return {
    id,
    tenant_id: tenantId,
    code: name,
    name: isId(code.name) ? code.name : name,
    tax_type,
    recoverable: recoverable ? 1 : 0,
    payable_account_id: isId(code.payable_account_id) ? code.payable_account_id : null,
    receivable_account_id: isId(code.receivable_account_id) ? code.receivable_account_id : null,
    active: code.active === false ? 0 : 1,
  };
}

function readTaxRate(value: unknown, tenantId: string, codeIds: ReadonlySet<string>) {
  const rate = isRecord(value) ? value : {};
  const { review_required = null, review_state = null } = rate;
  if (
    (review_required !== null && typeof review_required !== 'boolean') ||
    (review_state !== null && !isOneOf(REVIEW_STATES, review_state))
  ) {
    throw new OutboxError('TAX_RULE_INVALID', 'Invalid tax review metadata');
  }
  const { id, tax_code_id, rate_ppm, mode, valid_from, valid_to = null } = rate;
  if (
    !isId(id) ||
    !isId(tax_code_id) ||
    !codeIds.has(tax_code_id) ||
    !isDigits(String(rate_ppm)) ||
    Number(rate_ppm) > MAX_RATE_PPM ||
    !isOneOf(['exclusive', 'inclusive'], mode) ||
    !isCalendarDay(valid_from) ||
    (valid_to !== null && !isCalendarDay(valid_to)) ||
    !belongsTo(tenantId, rate)
  ) {
    throw new OutboxError('TAX_RULE_INVALID', 'Invalid tax rate catalogue');
  }
  return {
    isUsable: review_state !== 'disabled' && (!review_required || review_state === 'recorded'),
    row: {
      id,
      tenant_id: tenantId,
      tax_code_id,
      // The column of older releases, which counted in basis points.
      rate_bps: 0,
      rate_ppm: Number(rate_ppm),
      mode,
      valid_from,
      valid_to,
    },
  };
}

const isId = (value: unknown): value is string => typeof value === 'string' && value !== '';

const isOneOf = (choices: readonly string[], value: unknown): value is string =>
  typeof value === 'string' && choices.includes(value);
