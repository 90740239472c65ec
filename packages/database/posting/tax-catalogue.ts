/*
 * Checks the tax codes and rates that the server gave, then swaps them in for the tenant's cached
 * ones. All reading is done before the transaction starts, so a single malformed entry throws and
 * the former catalogue stays as it was. Codes are read before rates, because a rate must name the
 * id of a code in the same list.
 */
import { belongsTo, isTaxCode } from '../../accounting-core/offline-sales-context.ts';
import { isCalendarDay } from '../../shared/calendar-day.ts';
import { isDigits } from '../../shared/exact-text.ts';
import { isRecord } from '../../shared/record.ts';
import { insert } from '../insert.ts';
import { OutboxError } from '../outbox-error.ts';
import { formerTaxAccountsKey } from '../reads/tax-accounts.ts';
import type { Book } from './posting.ts';
import { CATALOGUE_VERSION, catalogueKey } from './purchase-tax-rules.ts';

const TAX_TYPES = ['sales', 'purchase', 'withholding', 'other'];
const REVIEW_STATES = ['recorded', 'unreviewed', 'outdated', 'disabled'];
/**
 * Parts per million, so the limit is 100 percent, which is itself allowed; 7.5 percent is 75000.
 */
const MAX_RATE_PPM = 1_000_000;

/** Replaces the device's copy of the tax codes and their reviewed rates with the lists that the server gave. */
export function cachePurchaseTaxRules(local: Book, codes: unknown, rates: unknown): void {
  const { tenantId } = local.identity;
  if (!Array.isArray(codes) || !Array.isArray(rates)) {
    throw new OutboxError('TAX_RULE_UNAVAILABLE', 'Tax catalogue is unavailable');
  }
  const taxCodes = codes.map((code) => readTaxCode(code, tenantId));
  const ids = new Set(taxCodes.map(({ id }) => id));
  // Safe to read the raw codes here, since `readTaxCode` has already thrown for one that is no
  // record. The accounts of all codes end up in one flat list.
  const former = JSON.stringify(codes.flatMap((code) => code.former_payable_accounts ?? []));
  // A rate that isn't usable is left out without an error, but it must still be well formed, or
  // the whole catalogue is refused.
  const reviewed = rates.map((rate) => readTaxRate(rate, tenantId, ids)).filter(({ isUsable }) => isUsable);

  const db = local.raw();
  db.transaction(() => {
    // Rates go before codes here and come back after them below, so that no rate of this tenant
    // stands without its code in between.
    db.run('DELETE FROM tax_rates WHERE tenant_id = ?', [tenantId]);
    db.run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [catalogueKey(tenantId), CATALOGUE_VERSION]);
    db.run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [formerTaxAccountsKey(tenantId), former]);
    db.run('DELETE FROM tax_codes WHERE tenant_id = ?', [tenantId]);
    for (const code of taxCodes) insert(db, 'tax_codes', code);
    for (const { row } of reviewed) insert(db, 'tax_rates', row);
  });
}

function readTaxCode(value: unknown, tenantId: string) {
  // Anything but a record becomes an empty one, which then fails the test of its id with the same
  // error.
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
  // Optional fields fall back instead of failing: a missing name becomes the code, a missing
  // account null. Only an explicit false makes a code inactive.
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
  // The rate may come as a number or as text of digits, and is stored as a number. A null
  // `valid_to` leaves the end open.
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
  // A disabled rate is never usable. Where a review is required, only `recorded` will do; where it
  // isn't, `unreviewed` and `outdated` pass too, as does a rate without a state.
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
