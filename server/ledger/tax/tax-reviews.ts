import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow, SqlValue } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { accountByCode } from '../accounts/journal.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { tell } from '../record.ts';
import { wake } from '../sync/listeners.ts';
import { reviewedRates } from './tax-rates.ts';

/** What the business checked its tax rules against: the dated rates, and what it keeps back at the source. */

export interface ReviewedRule {
  readonly id: string;
  /** The name by which the trail of changes knows the rule. */
  readonly name: string;
  /** What the screens read of it. */
  readonly told: Readonly<Record<'rate_ppm' | 'valid_from', SqlValue | boolean>>;
  /** The terms that a review is about, and their mark: a change of them asks for another review. */
  readonly snapshot: object;
  readonly digest: string;
  /** The latest one. */
  readonly review: SqlRow | undefined;
  readonly accounts: Readonly<Record<'payable_account_id' | 'receivable_account_id', SqlValue | boolean | undefined>>;
  covers(day: string): boolean;
}

export const rateRules = (call: LedgerCall): ReviewedRule[] =>
  reviewedRates(call).map(({ rate: { id: _, ...rate }, ruleId: id, ...reviewed }) => ({
    ...reviewed,
    accounts: { ...usualAccounts(call, rate, reviewed.snapshot), ...present(reviewed.accounts) },
    id,
    name: rate.tax_code,
    told: { rate_id: id, ...rate },
    covers: (day) => coversDay(rate, day),
  }));

/** Where a tax is posted whose code names no account of its own. */
function usualAccounts(
  call: LedgerCall,
  { rate_ppm }: { readonly rate_ppm: string },
  { tax_type, recoverable }: { readonly tax_type?: unknown; readonly recoverable: boolean },
) {
  const isTaxed = Number(rate_ppm) > 0;
  return {
    payable_account_id: isTaxed && tax_type === 'sales' ? accountByCode(call, AccountCode.TaxPayable) : null,
    receivable_account_id:
      isTaxed && tax_type === 'purchase' && recoverable ? accountByCode(call, AccountCode.TaxReceivable) : null,
  };
}

const present = (accounts: ReviewedRule['accounts']) =>
  Object.fromEntries(Object.entries(accounts).filter(([, id]) => id));

/** The rules that cover a day, with the terms that a review is about. */
export function listReviews(
  call: Call,
  rules: readonly ReviewedRule[],
  { date, limit = 25, cursor: offset = 0 }: { date: string; limit?: number | undefined; cursor?: number | undefined },
) {
  const covering = rules.filter((rule) => rule.covers(date));
  const end = offset + limit;
  return {
    date,
    rows: covering.slice(offset, end).map((rule) => tellReviewed(call, rule)),
    next_cursor: end < covering.length ? String(end) : null,
  };
}

export interface NewReview {
  /** The digest and the review that the person saw. */
  readonly snapshot_digest: string;
  readonly expected_review_id: string | null | undefined;
  readonly source_type: string;
  readonly source_reference: string;
  readonly source_url: string | null | undefined;
  readonly review_note: string;
}

/** Records what the business checked a rule against. */
export function recordReview(
  call: Call,
  readRules: (call: LedgerCall) => readonly ReviewedRule[],
  id: string,
  { snapshot_digest, expected_review_id, ...review }: NewReview,
) {
  const find = () => readRules(call).find((rule) => rule.id === id);
  const present = find() ?? refuse(404, 'TAX_RATE_NOT_FOUND', 'There is no such tax rule.');
  if (present.digest !== snapshot_digest || (present.review?.id ?? null) !== (expected_review_id ?? null)) {
    refuse(
      409,
      'TAX_REVIEW_STALE',
      'The rule or its review changed meanwhile. Load the current rules and review again.',
    );
  }
  insert(call.book, 'server_tax_reviews', {
    id: uuidv7(),
    rate_id: id,
    ...review,
    source_url: review.source_url ?? null,
    revision: Number(present.review?.revision ?? 0) + 1,
    digest: snapshot_digest,
    reviewed_at: call.now.toISOString(),
  });
  wake(call.tenant.id, 'tax');
  const { rate_ppm, valid_from } = present.told;
  const { source_type, source_reference } = review;
  recordChange(call, {
    entity: 'tax_rate',
    id,
    action: 'approve',
    reference: present.name,
    after: { rate_ppm, valid_from, source_type, source_reference },
  });
  return tellReviewed(call, find() ?? present);
}

function tellReviewed(call: Call, { told, snapshot, digest, review, accounts }: ReviewedRule) {
  const nameOf = (id: unknown) => (id ? findMaster(call, 'account', String(id))?.name : undefined) ?? '';
  return {
    ...told,
    snapshot,
    snapshot_digest: digest,
    account_labels: {
      payable: nameOf(accounts.payable_account_id),
      receivable: nameOf(accounts.receivable_account_id),
    },
    review: review ? tell(review, 'id revision reviewed_at source_type source_reference source_url review_note') : null,
  };
}
