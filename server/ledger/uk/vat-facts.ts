import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { day, emptyOr, id, list, Misfit, oneOf, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Reader } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { reviewedRates } from '../tax/tax-rates.ts';

/** The treatments that the nine boxes know, each with the rate that its lines must stand at, in parts per million. */
export const VAT_TREATMENTS = {
  standard_20: 200_000,
  reduced_5: 50_000,
  zero_rated: 0,
  exempt: 0,
  outside_scope: 0,
  // The document charges no VAT. The buyer accounts for it at this rate, by a journal.
  reverse_charge: 200_000,
  domestic_reverse_charge: 200_000,
  import_postponed: 200_000,
} as const;

export type VatTreatment = keyof typeof VAT_TREATMENTS;

export const isVatTreatment = (value: unknown): value is VatTreatment =>
  typeof value === 'string' && Object.hasOwn(VAT_TREATMENTS, value);

const matching =
  (pattern: RegExp, what: string): Reader<string> =>
  (value) => {
    if (typeof value !== 'string' || !pattern.test(value)) throw new Misfit(`must be ${what}`);
    return value;
  };

/** Where the paper lies that proves something, and the digest of its file. */
export const vatProof = {
  source_reference: text(500, { min: 1 }),
  evidence_sha256: matching(/^[0-9a-f]{64}$/, 'a SHA-256 digest in small letters'),
};

/** What is said of a supply as a whole: when, where and what it was. */
export const vatSupply = {
  invoice_date: day,
  tax_point: day,
  supply_country: matching(/^[A-Z]{2}$/, 'a country of two capital letters'),
  territory: oneOf('GB', 'NI', 'international'),
  supply_nature: oneOf('goods', 'services', 'mixed'),
  status: oneOf('draft', 'reviewed'),
  reason: text(5000, { min: 1 }),
  ...vatProof,
};

/** How one line of it counts. */
const vatLine = {
  treatment: text(60, { min: 1 }),
  base_policy: oneOf('normal_supply', 'exclude_non_supply', 'include_business_supply'),
  rate_review_id: emptyOr(id),
};

export const vatLines = <Key extends Record<string, Reader<unknown>>>(key: Key) =>
  list(record({ ...key, ...vatLine }), { min: 1, max: 2000 });

/** A reviewed tax rule as it is kept with a line: what it said on the day, whatever becomes of it later. */
export interface KeptRule {
  readonly id: string;
  readonly revision: number;
  readonly tax_code: string;
  readonly rate_ppm: number;
  readonly mode: 'exclusive' | 'inclusive';
  readonly snapshot: {
    readonly tax_type: string;
    readonly payable_account_id: string | null;
    readonly receivable_account_id: string | null;
  };
}

/**
 * The reviewed rule that a line names, as long as it was in force on the tax point. One that was changed or reviewed again
 * since may only stay where it stood before: `kept` tells the review that this line had.
 */
export function ruleOfReview(call: LedgerCall, reviewId: string, taxPoint: string, kept?: unknown): KeptRule {
  const about = call.book.get('SELECT rate_id, revision FROM server_tax_reviews WHERE id = ?', [reviewId]);
  const held = reviewedRates(call).filter(({ ruleId }) => ruleId === about?.rate_id);
  const found = held.find(({ rate }) => coversDay(rate, taxPoint)) ?? held[0];
  const isPresent = found?.rate.review_state === 'recorded' && found.review?.id === reviewId;
  if (!found || !(isPresent || kept === reviewId)) {
    refuse(
      409,
      'UK_VAT_RULE_CHANGED',
      'A chosen tax rule was changed or reviewed again. Load the reviewed rules again.',
    );
  }
  const { rate, accounts, snapshot } = found;
  if (!coversDay(rate, taxPoint)) {
    refuse(
      422,
      'UK_VAT_RULE_NOT_IN_FORCE',
      `The chosen rule ${rate.tax_code} was not in force on the tax point, ${taxPoint}.`,
    );
  }
  const idOf = (value: unknown) => (value ? String(value) : null);
  return {
    id: reviewId,
    revision: Number(about?.revision),
    tax_code: rate.tax_code,
    rate_ppm: Number(rate.rate_ppm),
    mode: rate.mode,
    snapshot: {
      tax_type: String(snapshot.tax_type),
      payable_account_id: idOf(accounts.payable_account_id),
      receivable_account_id: idOf(accounts.receivable_account_id),
    },
  };
}

/** Refuses a reviewed line whose treatment the boxes don't know, or that its rule contradicts. */
export function needFittingRule(treatment: string, rule: KeptRule | undefined, line: number): KeptRule {
  const named = treatment.replaceAll('_', ' ');
  if (!isVatTreatment(treatment)) {
    refuse(422, 'UK_VAT_TREATMENT_UNSUPPORTED', `Line ${line}: the treatment "${named}" is not supported here.`);
  }
  if (!rule) refuse(422, 'UK_VAT_RULE_REQUIRED', `Line ${line}: choose the reviewed tax rule.`);
  if (rule.rate_ppm !== VAT_TREATMENTS[treatment]) {
    refuse(422, 'UK_VAT_RULE_MISMATCH', `Line ${line}: the rate of ${rule.tax_code} is not that of "${named}".`);
  }
  return rule;
}
