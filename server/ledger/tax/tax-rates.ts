import { createHash } from 'node:crypto';
import {
  coversDay,
  SERVICE_TAX_CODE,
  type TaxRateRow,
  taxLocationOn,
} from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { refuse } from '../../http/refusal.ts';
import { liveAccount } from '../accounts/accounts.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { wake } from '../sync/listeners.ts';
import { formerTaxAccounts } from './tax-accounts.ts';
import { isUnregistered, taxLocations } from './tax-locations.ts';

export const TAX_TYPES = ['sales', 'purchase', 'withholding', 'other'] as const;

export interface NewTaxCode {
  readonly code: string;
  readonly name: string;
  readonly tax_type: (typeof TAX_TYPES)[number];
  /** Without it: what suppliers charge can be claimed back. */
  readonly recoverable?: boolean | undefined;
  readonly payable_account_id?: string | null | undefined;
  readonly receivable_account_id?: string | null | undefined;
}

export const taxCodes = ({ book, tenant }: LedgerCall) =>
  book.all('SELECT * FROM tax_codes WHERE tenant_id = ? ORDER BY code', [tenant.id]).map(tellTaxCode);

/** With the accounts on which the tax of earlier months stands: devices have no other way to know them. */
export function listTaxCodes(call: LedgerCall) {
  const former = formerTaxAccounts(call);
  return taxCodes(call).map((code) => ({ ...code, former_payable_accounts: former.get(code.id) ?? [] }));
}

/** Adds a code, or changes the one that has its name. */
export function saveTaxCode(call: LedgerCall, terms: NewTaxCode) {
  const { book, tenant } = call;
  const {
    code,
    name,
    tax_type,
    recoverable = tax_type === 'purchase',
    payable_account_id,
    receivable_account_id,
  } = terms;
  const known = findTaxCode(call, code);
  if (known && known.tax_type !== tax_type && taxRates(call).some(({ tax_code }) => tax_code === code)) {
    refuse(409, 'TAX_CODE_IN_USE', [
      '{code} has rates for {type} tax. Choose another code.',
      { code, type: [String(known.tax_type)] },
    ]);
  }
  checkHead(call, payable_account_id, 'Liability');
  checkHead(call, receivable_account_id, 'Asset');
  const row = {
    name: name.trim() || code,
    tax_type,
    recoverable: recoverable ? 1 : 0,
    payable_account_id: payable_account_id ?? null,
    receivable_account_id: receivable_account_id ?? null,
  };
  if (known) {
    book.run(
      `UPDATE tax_codes SET ${Object.keys(row)
        .map((column) => `${column} = ?`)
        .join(', ')} WHERE id = ?`,
      [...Object.values(row), known.id ?? null],
    );
  } else {
    insert(book, 'tax_codes', { id: uuidv7(), tenant_id: tenant.id, code, ...row });
  }
  wake(tenant.id, 'tax');
  return { before: known && tellTaxCode(known), after: tellTaxCode(findTaxCode(call, code) ?? {}) };
}

/**
 * These come with their first rate. Purchases that name no code are taxed under STD, so without a rate it would stop them
 * all.
 */
const STANDARD_CODES: Readonly<Record<string, NewTaxCode['tax_type']>> = { STD: 'sales', STDP: 'purchase' };

export interface NewTaxRate {
  readonly code: string;
  readonly ppm: number;
  readonly mode: 'exclusive' | 'inclusive';
  readonly from: string;
  /** The last day; open without it. */
  readonly to?: string | null | undefined;
}

/** The rate that holds on these very terms already. One that was asked for without an end may have got that of what is planned. */
export function sameTaxRate(call: LedgerCall, { code, ppm, mode, from, to = null }: NewTaxRate): TaxRate | undefined {
  const ofCode = taxRates(call).filter(({ tax_code }) => tax_code === code);
  const until = to ?? untilPlanned(call, ofCode, from);
  return ofCode.find(
    (rate) =>
      Number(rate.rate_ppm) === ppm && rate.mode === mode && rate.valid_from === from && rate.valid_to === until,
  );
}

/** Sets what a code comes to from a day on. The rate that held until now ends the day before; what is planned stays. */
export function addTaxRate(call: LedgerCall, { code, ppm, mode, from, to: asked = null }: NewTaxRate): string {
  const { book, tenant } = call;
  const standard = STANDARD_CODES[code];
  if (standard && !findTaxCode(call, code)) saveTaxCode(call, { code, name: 'Standard rate', tax_type: standard });
  const taxCode = needTaxCode(call, code);
  if (asked !== null && asked < from) refuse(422, 'TAX_RATE_PERIOD', "A rate can't end before it starts.");
  const ofCode = taxRates(call).filter(({ tax_code }) => tax_code === code);
  checkLocation(call, from, asked ?? untilPlanned(call, [], from));
  if (ppm > 0 && taxCode.tax_type === 'sales') checkRegistration(call, from);

  const sameDay = ofCode.find(({ valid_from }) => valid_from === from);
  if (sameDay && !isUntried(sameDay)) {
    refuse(409, 'TAX_RATE_EXISTS', [
      '{code} has a rate that starts on {date} already. Choose another day.',
      { code, date: from },
    ]);
  }
  const others = ofCode.filter((other) => other !== sameDay);
  const planned = untilPlanned(call, others, from);
  const to = asked ?? planned;
  const open = others.find(
    ({ valid_from, valid_to }) => valid_from < from && (valid_to === null || (!asked && valid_to === planned)),
  );
  const overlapping = others.find(
    (other) => other !== open && other.valid_from <= (to ?? FOREVER) && (other.valid_to ?? FOREVER) >= from,
  );
  if (overlapping) {
    refuse(422, 'TAX_RATE_OVERLAP', [
      'This would overlap the {code} rate that starts on {date}.',
      { code, date: overlapping.valid_from },
    ]);
  }
  if (sameDay) dropTaxRate(call, sameDay);
  if (open) book.run('UPDATE tax_rates SET valid_to = ? WHERE id = ?', [shift(from, { days: -1 }), open.id]);
  const id = uuidv7();
  insert(book, 'tax_rates', {
    id,
    tenant_id: tenant.id,
    tax_code_id: taxCode.id ?? null,
    // The column of older releases, which counted in basis points.
    rate_bps: 0,
    rate_ppm: ppm,
    mode,
    valid_from: from,
    valid_to: to,
  });
  wake(tenant.id, 'tax');
  return id;
}

const FOREVER = '9999-12-31';

/** The last day before the next of these rates, or before the business moves; null where neither is planned. */
function untilPlanned(call: LedgerCall, rates: readonly TaxRate[], from: string): string | null {
  const moves = taxLocations(call).flatMap(({ effective_from: day }) => (day > call.today ? [day] : []));
  const [next] = [...moves, ...rates.map(({ valid_from }) => valid_from)].filter((day) => day > from).sort();
  return next ? shift(next, { days: -1 }) : null;
}

/** Ends every rate that has begun by this day and would go on after it. */
export function endTaxRates({ book, tenant }: LedgerCall, lastDay: string): void {
  book.run(
    'UPDATE tax_rates SET valid_to = ?2 WHERE tenant_id = ?1 AND valid_from <= ?2 AND COALESCE(valid_to, ?3) > ?2',
    [tenant.id, lastDay, FOREVER],
  );
  wake(tenant.id, 'tax');
}

/** It waits for its first review, so no till has sold by it, not even one without a connection. */
export const isUntried = ({ review_required, review_state }: TaxRate): boolean =>
  review_required && review_state === 'unreviewed';

export const dropTaxRate = ({ book }: LedgerCall, { id }: TaxRate): void =>
  void book.run('DELETE FROM tax_rates WHERE id = ?', [id]);

/** A dated rate, with what became of its review. */
export interface TaxRate extends TaxRateRow {
  readonly id: string;
  readonly tax_code_id: string;
  readonly rate_ppm: string;
  readonly valid_to: string | null;
  readonly review_required: boolean;
  readonly review_state: 'recorded' | 'unreviewed' | 'outdated' | 'disabled';
}

/** Every rate of every code, by code and day. */
export const taxRates = (call: LedgerCall): TaxRate[] => reviewedRates(call).map(({ rate }) => rate);

/** The rates with the terms that a review is about, and the latest review of each. */
export function reviewedRates(call: LedgerCall) {
  const { book, tenant } = call;
  const history = taxLocations(call);
  const rows = book.all(
    `SELECT r.*, c.code, c.tax_type, c.recoverable, c.active, c.payable_account_id, c.receivable_account_id
     FROM tax_rates r JOIN tax_codes c ON c.id = r.tax_code_id
     WHERE r.tenant_id = ? ORDER BY c.code, r.valid_from`,
    [tenant.id],
  );
  const reviews = latestReviews(call);
  return rows.map((row) => {
    const location = taxLocationOn(history, String(row.valid_from));
    const snapshot = {
      location: location ? { country_code: location.country_code, subdivision: location.subdivision } : null,
      currency: tenant.currency,
      ...tell(row, 'tax_type mode valid_from'),
      recoverable: row.recoverable === 1,
      valid_to: row.valid_to ?? null,
    };
    const digest = digestOf(row, snapshot);
    const review = reviews.get(row.id);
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
      review_required: location !== undefined && (location.registration_status !== 'not_registered' || isTaxed),
      review_state: row.active !== 1 ? 'disabled' : stateOf(review, digest),
    };
    return { rate, snapshot, digest, review, accounts: tell(row, 'payable_account_id receivable_account_id') };
  });
}

/** By the rule that each is about. */
export const latestReviews = ({ book }: LedgerCall) =>
  // Beside a MAX, SQLite gives the other columns of that very row.
  new Map<unknown, SqlRow>(
    book.all('SELECT *, MAX(revision) FROM server_tax_reviews GROUP BY rate_id').map((row) => [row.rate_id, row]),
  );

export function stateOf(review: SqlRow | undefined, digest: string): TaxRate['review_state'] {
  if (!review) return 'unreviewed';
  return review.digest === digest ? 'recorded' : 'outdated';
}

/** Its last day is no part of it: a rule that ended was right while it held, and late documents still need it. */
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
  const rates = taxRates(call).filter(({ tax_code }) => tax_code === code);
  const isFollowed = ({ rate_ppm }: TaxRate) => follows(BigInt(rate_ppm));
  const present = rates.filter((one) => coversDay(one, date));
  const [now] = present;
  return now && !present.some(isFollowed) && rates.some(isFollowed) ? BigInt(now.rate_ppm) : undefined;
}

/**
 * The rate on a day for a line that was written down on an earlier one, such as that of an offer; nothing where its own still
 * holds. Who wasn't registered then wrote no tax, and owes it from the registration on.
 */
export function rateSince(
  call: LedgerCall,
  { code, ppm }: { readonly code: string; readonly ppm: bigint },
  { written, date }: { readonly written: string; readonly date: string },
): bigint | undefined {
  // Nothing may be charged then, whatever rate was agreed.
  if (isUnregistered(call, date)) return ppm > 0n ? 0n : undefined;
  if (ppm > 0n) return newRateOn(call, code, date, (one) => one === ppm);
  const isOwed = isUnregistered(call, written);
  const rate = isOwed && taxRateOn(call, code, date);
  return rate ? BigInt(rate) : undefined;
}

/** The code of a line of which only the rate is known. One that only services ever had is theirs. */
export function codeOfRate(call: LedgerCall, ppm: bigint): 'STD' | typeof SERVICE_TAX_CODE {
  const codes = taxRates(call).flatMap(({ tax_code, rate_ppm }) => (BigInt(rate_ppm) === ppm ? [tax_code] : []));
  return ppm > 0n && codes.includes(SERVICE_TAX_CODE) && !codes.includes('STD') ? SERVICE_TAX_CODE : 'STD';
}

export const needTaxCode = (call: LedgerCall, code: string): SqlRow =>
  findTaxCode(call, code) ?? refuse(422, 'TAX_CODE_UNKNOWN', ['Add the tax code {code} first.', { code }]);

const findTaxCode = ({ book, tenant }: LedgerCall, code: string) =>
  book.get('SELECT * FROM tax_codes WHERE tenant_id = ? AND code = ?', [tenant.id, code]);

const tellTaxCode = (row: SqlRow) => ({
  ...tell(row, 'id code name tax_type payable_account_id receivable_account_id active'),
  recoverable: row.recoverable === 1,
});

/** Who isn't registered may not charge its customers any tax. */
export function checkRegistration(call: LedgerCall, from: string): void {
  if (!isUnregistered(call, from)) return;
  refuse(
    422,
    'TAX_NOT_REGISTERED',
    'This business is not registered for tax, so it cannot charge any. If it has registered, change that under Tax location first.',
  );
}

/** Rules belong to one location: none holds from before a change until after it. */
export function checkLocation(call: LedgerCall, from: string, to: string | null): void {
  const change = taxLocations(call).find(
    ({ effective_from }) => effective_from > from && effective_from <= (to ?? FOREVER),
  );
  if (!change) return;
  refuse(422, 'TAX_LOCATION_RATE_PERIOD', [
    'The tax location changes on {date}. Start the rate there or later.',
    { date: change.effective_from },
  ]);
}

function checkHead(call: LedgerCall, id: string | null | undefined, type: string): void {
  if (!id) return;
  const { name, type: own } = liveAccount(call, id);
  if (own !== type)
    refuse(422, 'TAX_ACCOUNT_TYPE', [
      '{name} is no {type} account.',
      { name: String(name), type: [type.toLowerCase()] },
    ]);
}
