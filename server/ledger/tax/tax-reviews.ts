import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlValue } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { findMaster } from '../masters.ts';
import { tell } from '../record.ts';
import { reviewedRates } from './tax-rates.ts';

/** The rules that cover a day, with the terms that a review is about. */
export function listTaxReviews(call: Call, date: string, { limit, offset }: { limit: number; offset: number }) {
  const covering = reviewedRates(call).filter(({ rate }) => coversDay(rate, date));
  const end = offset + limit;
  return {
    date,
    rows: covering.slice(offset, end).map((reviewed) => tellReviewed(call, reviewed)),
    next_cursor: end < covering.length ? String(end) : null,
  };
}

export interface NewTaxReview {
  readonly rate_id: string;
  /** The digest and the review that the person saw. */
  readonly snapshot_digest: string;
  readonly expected_review_id: string | null | undefined;
  readonly source_type: string;
  readonly source_reference: string;
  readonly source_url: string | null | undefined;
  readonly review_note: string;
}

/** Records what the business checked a rule against. */
export function reviewTaxRate(call: Call, { snapshot_digest, expected_review_id, ...review }: NewTaxReview) {
  const find = () => reviewedRates(call).find(({ rate }) => rate.id === review.rate_id);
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
    ...review,
    source_url: review.source_url ?? null,
    revision: Number(present.review?.revision ?? 0) + 1,
    digest: snapshot_digest,
    reviewed_at: call.now.toISOString(),
  });
  const { tax_code, rate_ppm, valid_from } = present.rate;
  const { source_type, source_reference } = review;
  recordChange(call, {
    entity: 'tax_rate',
    id: review.rate_id,
    action: 'approve',
    reference: tax_code,
    after: { rate_ppm, valid_from, source_type, source_reference },
  });
  return tellReviewed(call, find() ?? present);
}

function tellReviewed(
  call: Call,
  { rate, snapshot, digest, review, accounts }: ReturnType<typeof reviewedRates>[number],
) {
  const nameOf = (id: SqlValue | boolean) => (id ? findMaster(call, 'account', String(id))?.name : undefined) ?? '';
  const { id, ...terms } = rate;
  return {
    rate_id: id,
    ...terms,
    snapshot,
    snapshot_digest: digest,
    account_labels: {
      payable: nameOf(accounts.payable_account_id),
      receivable: nameOf(accounts.receivable_account_id),
    },
    review: review ? tell(review, 'id revision reviewed_at source_type source_reference source_url review_note') : null,
  };
}
