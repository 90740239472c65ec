import { createHash } from 'node:crypto';
import {
  coversDay,
  isUntaxed,
  SERVICE_TAX_CODE,
  type TaxRateRow,
  taxLocationOn,
  taxRulesOn,
} from '../../../packages/accounting-core/tax-review.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { TaxCodeRecord } from '../../../public/services/answers/tax-settings-contract.ts';
import { refuse } from '../../http/refusal.ts';
import type { Migration } from '../../store/migrations.ts';
import type { LedgerCall } from '../feed.ts';
import type { OwnDocument } from '../own-documents.ts';
import { tell } from '../record.ts';
import { replacedTaxes, taxesAt } from './held-taxes.ts';
import { formerTaxAccounts } from './tax-accounts.ts';
import { isUnregistered, taxLocations } from './tax-locations.ts';

export const FOREVER = '9999-12-31';

export const taxCodes = ({ book, tenant }: LedgerCall) =>
  book.all('SELECT * FROM tax_codes WHERE tenant_id = ? ORDER BY code', [tenant.id]).map(tellTaxCode);

/** The tax codes, each with the accounts on which the tax of earlier months stands: devices have no other way to know them. */
export function listTaxCodes(call: LedgerCall) {
  const former = formerTaxAccounts(call);
  return taxCodes(call).map((code) => ({ ...code, former_payable_accounts: former.get(code.id) ?? [] }));
}

/** Whether a rate waits for its first review: then no till has sold by it, not even one without a connection. */
export const isUntried = ({ review_required, review_state }: TaxRate): boolean =>
  review_required && review_state === 'unreviewed';

/** A dated rate, with what became of its review. */
export interface TaxRate extends TaxRateRow {
  readonly id: string;
  readonly tax_code_id: string;
  readonly rate_ppm: string;
  readonly valid_to: string | null;
  readonly review_required: boolean;
  readonly review_state: 'recorded' | 'unreviewed' | 'outdated' | 'disabled';
}

export const resumedRatesMigration: Migration = {
  id: '2027-01-01 resumed rates',
  sql: `
    -- What holds again after a rate with a last day is a row of its own, so that one holds on each day. It is reviewed with that rate.
    CREATE TABLE server_resumed_rates (id TEXT PRIMARY KEY, of_id TEXT NOT NULL) WITHOUT ROWID`,
};

/** The rate that holds again by this one; itself where it is none of these. */
export const originOf = ({ book }: Pick<LedgerCall, 'book'>, id: string): string =>
  String(book.get('SELECT of_id FROM server_resumed_rates WHERE id = ?', [id])?.of_id ?? id);

/** Every rate of every code, by code and day. */
export const taxRates = (call: LedgerCall): TaxRate[] => reviewedRates(call).map(({ rate }) => rate);

/** All rates, with those that were replaced: a till without a connection may have sold by them, and papers still state them. */
export const everyTaxRate = (call: LedgerCall): TaxRate[] => [
  ...taxRates(call),
  ...replacedTaxes(call).flatMap(({ rates }) => rates),
];

/** The rates with the terms that a review is about, the rule by which it knows them, and the latest review of each. */
export function reviewedRates(call: LedgerCall) {
  const { book, tenant } = call;
  const history = taxLocations(call);
  const rows = book.all(
    `SELECT r.*, c.code, c.tax_type, c.recoverable, c.active, c.payable_account_id, c.receivable_account_id,
       COALESCE(o.id, r.id) AS rule_id, COALESCE(o.valid_from, r.valid_from) AS ruled_from
     FROM tax_rates r JOIN tax_codes c ON c.id = r.tax_code_id
       LEFT JOIN server_resumed_rates again ON again.id = r.id LEFT JOIN tax_rates o ON o.id = again.of_id
     WHERE r.tenant_id = ? ORDER BY c.code, r.valid_from`,
    [tenant.id],
  );
  const reviews = latestReviews(call);
  return rows.map((row) => {
    const location = taxLocationOn(history, String(row.valid_from));
    const snapshot = {
      location: location ? { country_code: location.country_code, subdivision: location.subdivision } : null,
      currency: tenant.currency,
      ...tell(row, 'tax_type mode'),
      valid_from: row.ruled_from ?? null,
      recoverable: row.recoverable === 1,
      valid_to: row.valid_to ?? null,
    };
    const digest = digestOf(row, snapshot);
    const review = reviews.get(row.rule_id);
    const isTaxed = Number(row.rate_ppm) > 0;
    const rate: TaxRate = {
      id: String(row.id),
      tax_code_id: String(row.tax_code_id),
      tax_code: String(row.code),
      rate_ppm: String(row.rate_ppm),
      mode: row.mode === 'inclusive' ? 'inclusive' : 'exclusive',
      valid_from: String(row.valid_from),
      valid_to: row.valid_to === null ? null : String(row.valid_to),
      // Who isn't registered has nothing to check but what suppliers charge.
      review_required: location !== undefined && (!isUntaxed(location) || isTaxed),
      review_state: row.active !== 1 ? 'disabled' : stateOf(review, digest),
    };
    return {
      rate,
      ruleId: String(row.rule_id),
      snapshot,
      digest,
      review,
      accounts: tell(row, 'payable_account_id receivable_account_id'),
    };
  });
}

/** The latest reviews, by the rule that each is about. */
export const latestReviews = ({ book }: LedgerCall) =>
  // Beside a MAX, SQLite gives the other columns of that very row.
  new Map<unknown, SqlRow>(
    book.all('SELECT *, MAX(revision) FROM server_tax_reviews GROUP BY rate_id').map((row) => [row.rate_id, row]),
  );

export function stateOf(review: SqlRow | undefined, digest: string): TaxRate['review_state'] {
  if (!review) return 'unreviewed';
  return review.digest === digest ? 'recorded' : 'outdated';
}

/** The digest by which a review knows its rate. The last day is no part of it: late documents still need a rule that ended. */
function digestOf(row: SqlRow, { valid_to: _, ...terms }: Readonly<Record<string, unknown>>): string {
  const { rate_ppm, payable_account_id, receivable_account_id } = row;
  const content = JSON.stringify([terms, rate_ppm, payable_account_id, receivable_account_id]);
  return createHash('sha256').update(content).digest('hex');
}

/** What a code comes to on a day; nothing where no rate covers it: such documents declare their own. */
export function taxRateOn(call: LedgerCall, code: string, date: string): number | undefined {
  const rate = taxRuleOn(call, code, date);
  return rate && Number(rate.rate_ppm);
}

export const taxRuleOn = (call: LedgerCall, code: string, date: string): TaxRate | undefined =>
  taxRates(call).find((one) => one.tax_code === code && coversDay(one, date));

/**
 * The rate of a code on a day, for terms that were written down by another of its rates. Nothing where they still hold, and
 * where they never went by this code.
 */
export function newRateOn(
  call: LedgerCall,
  code: string,
  date: string,
  follows: (ppm: bigint) => boolean,
): bigint | undefined {
  const rates = everyTaxRate(call).filter(({ tax_code }) => tax_code === code);
  const isFollowed = ({ rate_ppm }: TaxRate) => follows(BigInt(rate_ppm));
  const present = taxRates(call).filter((one) => one.tax_code === code && coversDay(one, date));
  const [now] = present;
  return now && !present.some(isFollowed) && rates.some(isFollowed) ? BigInt(now.rate_ppm) : undefined;
}

/** The day on which something was agreed, and when it was entered: the taxes may have been put right after that. */
type Written = Pick<OwnDocument, 'date' | 'createdAt'>;

/** The rules by which goods may have been taxed on an order: first the one that was known when it was written down. */
export function agreedRules(call: LedgerCall, { date, createdAt }: Written): TaxRateRow[] {
  // A page that was open while a rate was put right writes down the wrong one once more. Only tax tells that.
  const others = everyTaxRate(call).filter((rate) => Number(rate.rate_ppm) > 0);
  const rules = [taxesAt(call, createdAt).rates, others].flatMap((rates) => taxRulesOn(rates, 'STD', date));
  const told = rules.map(({ tax_code, rate_ppm, mode, valid_from }) => ({ tax_code, rate_ppm, mode, valid_from }));
  return [...new Map(told.reverse().map((rule) => [`${rule.rate_ppm} ${rule.mode}`, rule])).values()].reverse();
}

/**
 * The rate on a day for a line that was written down on an earlier one, such as that of an offer; nothing where its own still
 * holds. Who wasn't registered then wrote no tax, and owes it from the registration on.
 */
export function rateSince(
  call: LedgerCall,
  { code, ppm }: { readonly code: string; readonly ppm: bigint },
  { written, date }: { readonly written: Written; readonly date: string },
): bigint | undefined {
  // Nothing may be charged then, whatever rate was agreed.
  if (isUnregistered(call, date)) return ppm > 0n ? 0n : undefined;
  if (ppm > 0n) return newRateOn(call, code, date, (one) => one === ppm);
  const location = taxLocationOn(taxesAt(call, written.createdAt).locations, written.date);
  const isOwed = isUntaxed(location);
  const rate = isOwed && taxRateOn(call, code, date);
  return rate ? BigInt(rate) : undefined;
}

/** The code of a line of which only the rate is known. One that only services ever had is theirs. */
export function codeOfRate(call: LedgerCall, ppm: bigint): 'STD' | typeof SERVICE_TAX_CODE {
  const codes = everyTaxRate(call).flatMap(({ tax_code, rate_ppm }) => (BigInt(rate_ppm) === ppm ? [tax_code] : []));
  return ppm > 0n && codes.includes(SERVICE_TAX_CODE) && !codes.includes('STD') ? SERVICE_TAX_CODE : 'STD';
}

export const needTaxCode = (call: LedgerCall, code: string): SqlRow =>
  findTaxCode(call, code) ?? refuse(422, 'TAX_CODE_UNKNOWN', ['Add the tax code {code} first.', { code }]);

export const findTaxCode = ({ book, tenant }: LedgerCall, code: string) =>
  book.get('SELECT * FROM tax_codes WHERE tenant_id = ? AND code = ?', [tenant.id, code]);

export const tellTaxCode = (row: SqlRow) =>
  ({
    ...tell(row, 'id code name tax_type payable_account_id receivable_account_id active'),
    recoverable: row.recoverable === 1,
  }) satisfies ReadAs<TaxCodeRecord>;

/** Refuses tax on sales of a business that isn't registered. */
export function checkRegistration(call: LedgerCall, from: string): void {
  if (!isUnregistered(call, from)) return;
  refuse(422, 'TAX_NOT_REGISTERED', NOT_REGISTERED);
}

export const NOT_REGISTERED =
  'No tax registration is recorded for this business, so it cannot charge tax. If it has registered, change that under Tax location first.';

/** Rules belong to one location: none holds from before a change until after it. */
export function checkLocation(call: LedgerCall, from: string, to: string | null): void {
  const change = taxLocations(call).find(
    ({ effective_from }) => effective_from > from && effective_from <= (to ?? FOREVER),
  );
  if (!change) return;
  if (!taxLocationOn(taxLocations(call), from)) {
    refuse(422, 'TAX_LOCATION_RATE_PERIOD', [
      'No tax location is recorded for {date}. Under Tax location, record it from that day, then add the rate.',
      { date: from },
    ]);
  }
  refuse(422, 'TAX_LOCATION_RATE_PERIOD', [
    'The tax location changes on {date}. Start the rate there or later.',
    { date: change.effective_from },
  ]);
}
