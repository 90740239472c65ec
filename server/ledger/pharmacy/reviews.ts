import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { taxLocations } from '../tax/tax-locations.ts';
import { type Content, contentOf, type RecordKind } from './records.ts';

/** Which country's rules hold for the pharmacy on a day. */
export const countryOn = (call: LedgerCall, day: string): string | undefined =>
  taxLocationOn(taxLocations(call), day)?.country_code;

/** Whether what was reviewed holds on a day. */
export const covers = ({ effective_from, valid_until }: Content, day: string): boolean =>
  String(effective_from) <= day && day <= String(valid_until);

/** The latest review of the country's rules, while it holds. */
export function countryReview(call: LedgerCall, day: string): Content | undefined {
  const review = latestReview(call, 'country_reviews', { country_code: countryOn(call, day) }, day);
  return review && covers(review, day) ? review : undefined;
}

/** The latest word on who dispenses medicines, while it holds: whoever was revoked stays so. */
export function dispenserReview(call: LedgerCall, user_id: string, day: string): Content | undefined {
  const review = latestReview(call, 'dispensers', { country_code: countryOn(call, day), user_id }, day);
  return review && (review.review_state === 'revoked' || covers(review, day)) ? review : undefined;
}

function latestReview(
  { book }: LedgerCall,
  kind: RecordKind,
  named: Readonly<Record<string, string | undefined>>,
  day: string,
): Content | undefined {
  const terms = Object.entries(named);
  const row = book.get(
    `SELECT content FROM server_pharmacy_records WHERE kind = ? AND content ->> 'effective_from' <= ?
     ${terms.map(([name]) => `AND content ->> '${name}' = ?`).join(' ')} ORDER BY rowid DESC LIMIT 1`,
    [kind, day, ...terms.map(([, value]) => value ?? null)],
  );
  return row && contentOf(row.content);
}

export function needCountryReview(call: LedgerCall, day: string): void {
  if (countryReview(call, day)) return;
  refuse(
    409,
    'PHARMACY_REVIEW_REQUIRED',
    'There is no current review of the country’s pharmacy rules. Record it under Pharmacy lots first.',
  );
}

/** Refuses whoever has no current professional review. */
export function needDispenser(call: LedgerCall, day: string): void {
  needCountryReview(call, day);
  const review = call.session && dispenserReview(call, call.session.personId, day);
  if (review?.review_state === 'operator_review_recorded') return;
  refuse(
    409,
    'DISPENSER_REVIEW_REQUIRED',
    'You can’t sell medicines: your professional review is missing, revoked or no longer valid. The owner records it under Pharmacy lots.',
  );
}
