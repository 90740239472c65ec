import { isTaxRule } from '../../../packages/accounting-core/offline-sales-context.ts';
import type { TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { isDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import {
  type Check,
  isBoolean,
  isCount,
  isDigest,
  isFilledText,
  isList,
  isOneOf,
  isText,
  must,
  optional,
  readRows,
  recordOf,
  refuse,
} from './answer-reading.ts';

/** What the tax cards of the settings read of the server's answers. */

export const REGISTRATIONS = ['unconfigured', 'registered', 'not_registered'] as const;
export const SOURCE_TYPES = ['authority', 'professional', 'internal'] as const;

const LOCATION_INCOMPLETE = 'Tax location response is incomplete.';
const REVIEW_INCOMPLETE = 'Tax review response is incomplete.';
const SET_UP_INCOMPLETE = 'The tax set-up response is incomplete.';

const readCountry = recordOf(
  { code: must(isFilledText, LOCATION_INCOMPLETE), name: must(isFilledText, LOCATION_INCOMPLETE) },
  LOCATION_INCOMPLETE,
);

const readLocation = recordOf(
  {
    country_code: must(isFilledText, LOCATION_INCOMPLETE),
    subdivision: optional(must(isText, LOCATION_INCOMPLETE)),
    registration_status: must(isOneOf(...REGISTRATIONS), LOCATION_INCOMPLETE),
    effective_from: must(isFilledText, LOCATION_INCOMPLETE),
    revision: must(isCount, LOCATION_INCOMPLETE),
  },
  LOCATION_INCOMPLETE,
);

export type TaxCountryRow = ReturnType<typeof readCountry>;
export type TaxLocationRevision = ReturnType<typeof readLocation>;

/** A change of the tax location, as it is sent. */
export interface TaxLocationChange {
  readonly country_code: string;
  readonly subdivision: string;
  readonly registration_status: string;
  readonly effective_from: string;
  readonly reason: string;
  /** The latest one that the person saw; 0 when there was none. */
  readonly revision: number;
}

export const readTaxCountries = (answer: unknown): TaxCountryRow[] =>
  readRows(must(isList, LOCATION_INCOMPLETE)(answer), readCountry);

/** Every change of the tax location, the latest first. */
export const readTaxLocations = (answer: unknown): TaxLocationRevision[] =>
  readRows(must(isList, LOCATION_INCOMPLETE)(isRecord(answer) && answer.history), readLocation, 'history');

const text = must(isText, REVIEW_INCOMPLETE);
const filled = must(isFilledText, REVIEW_INCOMPLETE);

const RULE = {
  rate_ppm: must(isDigits, REVIEW_INCOMPLETE),
  valid_from: filled,
  review_state: text,
  review_required: must(isBoolean, REVIEW_INCOMPLETE),
  snapshot_digest: must(isDigest, REVIEW_INCOMPLETE),
  account_labels: recordOf({ payable: optional(text), receivable: optional(text) }, REVIEW_INCOMPLETE),
  review: optional(
    recordOf(
      {
        id: filled,
        revision: must(isCount, REVIEW_INCOMPLETE),
        reviewed_at: filled,
        source_type: must(isOneOf(...SOURCE_TYPES), REVIEW_INCOMPLETE),
        source_reference: text,
        source_url: optional(text),
        review_note: text,
      },
      REVIEW_INCOMPLETE,
    ),
  ),
};

const TERMS = {
  location: optional(recordOf({ country_code: filled, subdivision: optional(text) }, REVIEW_INCOMPLETE)),
  currency: filled,
  valid_from: filled,
  valid_to: optional(text),
};

const readRule = recordOf(
  {
    rate_id: filled,
    tax_code: filled,
    ...RULE,
    snapshot: recordOf(
      { ...TERMS, tax_type: filled, recoverable: must(isBoolean, REVIEW_INCOMPLETE), mode: filled },
      REVIEW_INCOMPLETE,
    ),
  },
  REVIEW_INCOMPLETE,
);

const readWithholdingRule = recordOf(
  {
    rule_id: filled,
    section: filled,
    valid_to: optional(filled),
    ...RULE,
    snapshot: recordOf(
      {
        ...TERMS,
        section: filled,
        filer_status: filled,
        is_exempt: must(isBoolean, REVIEW_INCOMPLETE),
        threshold_minor: optional(must(isDigits, REVIEW_INCOMPLETE)),
      },
      REVIEW_INCOMPLETE,
    ),
  },
  REVIEW_INCOMPLETE,
);

/** A tax rule with the terms that a review of it is about. */
export type TaxRuleReviewRow = ReturnType<typeof readRule>;
/** The same of a rule by which tax is kept back. Its last day is the one before `valid_to`. */
export type WithholdingReviewRow = ReturnType<typeof readWithholdingRule>;

/** A review, as it is sent. It holds for the very terms and the review that the person saw. */
export interface TaxRuleReviewBody {
  readonly rate_id?: string;
  readonly rule_id?: string;
  readonly tax_date: string;
  readonly snapshot_digest: string;
  readonly expected_review_id: string | null;
  readonly source_type: string;
  readonly source_reference: string;
  readonly source_url: string | null;
  readonly review_note: string;
  readonly confirmed: boolean;
}

/** One page of the rules that cover the day; `next` asks for the page after it. */
export const readTaxRuleReviews = (answer: unknown, day: string) => readReviews(answer, day, readRule);
export const readWithholdingReviews = (answer: unknown, day: string) => readReviews(answer, day, readWithholdingRule);

function readReviews<Row>(answer: unknown, day: string, read: Check<Row>): { rules: Row[]; next: string | null } {
  if (!isRecord(answer) || answer.date !== day) refuse(REVIEW_INCOMPLETE);
  const rules = readRows(must(isList, REVIEW_INCOMPLETE)(answer.rows), read);
  return { rules, next: optional(text)(answer.next_cursor) || null };
}

const setUpText = must(isFilledText, SET_UP_INCOMPLETE);

const readTaxCode = recordOf(
  {
    code: setUpText,
    name: must(isText, SET_UP_INCOMPLETE),
    tax_type: setUpText,
    payable_account_id: optional(setUpText),
    receivable_account_id: optional(setUpText),
  },
  SET_UP_INCOMPLETE,
);

export type TaxCodeRecord = ReturnType<typeof readTaxCode>;

export const readTaxCodes = (answer: unknown): TaxCodeRecord[] =>
  readRows(must(isList, SET_UP_INCOMPLETE)(answer), readTaxCode);

/** Every dated rate of every code. */
export const readTaxRates = (answer: unknown): TaxRateRow[] =>
  readRows(must(isList, SET_UP_INCOMPLETE)(answer), must(isTaxRule, SET_UP_INCOMPLETE));

/** An account of the chart, as far as a tax can be kept in it. */
export const readTaxAccount = recordOf({ id: setUpText, code: setUpText, type: setUpText }, SET_UP_INCOMPLETE);

export const readTaxAccounts = (answer: unknown): ReturnType<typeof readTaxAccount>[] =>
  readRows(must(isList, SET_UP_INCOMPLETE)(answer), readTaxAccount);
