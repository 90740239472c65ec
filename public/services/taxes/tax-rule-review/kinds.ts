/*
 * Describes the two kinds of rules to the review card and its form: where they are read, how they
 * are named, and what is said about them. Each `read` turns the rows of the server's answer into
 * one common shape with an id, a label and a list of terms, so that the form needn't know which
 * kind it shows. The terms are taken from the snapshot in the row, and both kinds share the
 * wording for the place, the accounts and the last review.
 */
import type { Phrase } from '../../../core/phrases.ts';
import {
  readTaxRuleReviews,
  readWithholdingReviews,
  type TaxRuleReviewRow,
  type WithholdingReviewRow,
} from '../../answers/tax-settings-contract.ts';
import { savedTime } from '../../values/saved-time.ts';
import type { ReviewList } from '../tax-settings-card.ts';

/** A rule of either kind, as the card lists it and its form shows it. */
export interface RuleToReview
  extends Pick<
    TaxRuleReviewRow,
    'rate_ppm' | 'valid_from' | 'review_state' | 'review_required' | 'snapshot_digest' | 'review'
  > {
  /**
   * The row's `rate_id` or `rule_id`. The form sends it back under `idField`, so the two must name
   * the same field.
   */
  readonly id: string;
  /**
   * The tax code or the section, as it stands in the row.
   */
  readonly label: string;
  /** The first day on which it holds no more, where that is told. */
  readonly valid_to?: string | null | undefined;
  /** What a review of it is about. */
  readonly terms: readonly Phrase[];
}

/** What the card says and asks of one kind of rules. */
export interface RuleKind extends ReviewList<{ rules: RuleToReview[]; next: string | null }> {
  /** By which a review names the rule. */
  readonly idField: 'rate_id' | 'rule_id';
  readonly title: string;
  readonly note: string;
  /** No rule covers the day. */
  readonly none: string;
  readonly rule: string;
  /**
   * Labels the text field of the review; `confirmation` labels the box that must be ticked before
   * sending.
   */
  readonly explanation: string;
  readonly confirmation: string;
}

/**
 * The path serves twice: the list is read from it with the day in the query, and the form posts a
 * review to it.
 */
export const TAX_RULES: RuleKind = {
  path: '/tax/rate-reviews',
  idField: 'rate_id',
  title: 'Tax rule sources and review',
  note: 'A recorded review ties your source and explanation to the exact rate, dates, jurisdiction and tax accounts. Registered businesses need this review before using a rule. An unregistered business also needs a review for supplier-charged tax recorded as purchase cost; it cannot collect output tax or claim that input tax. Source references are supplied by your business; independent legal validation remains unverified.',
  none: 'No rule covers this date. Configure an applicable rate in Tax settings first.',
  rule: 'Tax rule',
  explanation: 'Tax treatment and review explanation',
  confirmation: 'I checked the rate, treatment, dates, jurisdiction and account mapping',
  read(answer, day) {
    const { rules, next } = readTaxRuleReviews(answer, day);
    // The row is spread first, so that `id`, `label` and `terms` win over fields of the same name.
    // `next` is passed on unchanged.
    return {
      rules: rules.map((row) => ({ ...row, id: row.rate_id, label: row.tax_code, terms: rateTerms(row) })),
      next,
    };
  },
};

export const WITHHOLDING_RULES: RuleKind = {
  path: '/tax/withholding-reviews',
  idField: 'rule_id',
  title: 'Withholding sources and review',
  note: 'Review the exact section, filer status, threshold, exemption, dates, jurisdiction and withholding accounts before using a rule. Your business supplies the source; recording it is not independent legal validation. No statutory rate is supplied.',
  none: 'No withholding rule covers this date. Add the applicable schedule, then record its source review.',
  rule: 'Withholding rule',
  explanation: 'Applicability and review explanation',
  confirmation: 'I checked the section, filer status, threshold, exemption, dates, jurisdiction and accounts',
  read(answer, day) {
    // The day goes to the reader together with the answer, and below also to the terms, where the
    // threshold is formatted for it.
    const { rules, next } = readWithholdingReviews(answer, day);
    return {
      rules: rules.map((row) => ({ ...row, id: row.rule_id, label: row.section, terms: withholdingTerms(row, day) })),
      next,
    };
  },
};

/**
 * The order here is the order on the screen, where `factsOf` joins the phrases with dots. A pair
 * is a template with its values: a recoverable type "sales" reads "sales / recoverable", any other
 * type stands alone.
 */
function rateTerms(row: TaxRuleReviewRow): Phrase[] {
  const { currency, tax_type, recoverable, mode, valid_from, valid_to } = row.snapshot;
  return [
    ...placeOf(row),
    currency,
    recoverable ? ['{type} / recoverable', { type: tax_type }] : tax_type,
    mode,
    valid_to ? ['{from} to {to}', { from: valid_from, to: valid_to }] : ['{from} to open-ended', { from: valid_from }],
    ...accountsAndReview(row),
  ];
}

/** Who is paid, as far as the tax authority lists them. */
export const FILERS: Readonly<Record<string, string>> = {
  any: 'Any status',
  filer: 'Filer',
  non_filer: 'Non-filer',
  unknown: 'Unknown',
};

/**
 * The validity names its end as exclusive: a rule from 2025-01-01 to 2025-07-01 holds for the last
 * time on 2025-06-30. A filer status that `FILERS` doesn't know is shown as it came.
 */
function withholdingTerms(row: WithholdingReviewRow, day: string): Phrase[] {
  const { currency, section, filer_status, is_exempt, threshold_minor, valid_from, valid_to } = row.snapshot;
  // A null threshold stays null and ends as "threshold none". Where `Money` isn't on the page, the
  // bare minor units are shown: 150000 then reads "150000".
  const threshold = threshold_minor && (globalThis.Money?.format(threshold_minor, currency, day) ?? threshold_minor);
  return [
    ...placeOf(row),
    currency,
    ['section {section}', { section }],
    FILERS[filer_status] ?? filer_status,
    is_exempt ? 'Exempt' : 'Not exempt',
    threshold ? ['threshold {amount}', { amount: threshold }] : 'threshold none',
    valid_to
      ? ['{from} to {to} (exclusive end)', { from: valid_from, to: valid_to }]
      : ['{from} to open-ended', { from: valid_from }],
    ...accountsAndReview(row),
  ];
}

/**
 * Gives one phrase without a location and two with one. Country "DE" with an empty subdivision
 * yields "DE" and "Jurisdiction unspecified", so the gap is visible to whoever reviews.
 */
const placeOf = ({ snapshot: { location } }: TaxRuleReviewRow | WithholdingReviewRow): Phrase[] =>
  location ? [location.country_code, location.subdivision || 'Jurisdiction unspecified'] : ['No country selected'];

function accountsAndReview({ account_labels, review }: TaxRuleReviewRow | WithholdingReviewRow): Phrase[] {
  const { payable, receivable } = account_labels;
  // An account that isn't mapped is named as none instead of being left out, since the person
  // confirms the mapping too.
  const accounts: Phrase[] = [
    payable ? ['liability account {name}', { name: payable }] : 'liability account none',
    receivable ? ['receivable account {name}', { name: receivable }] : 'receivable account none',
  ];
  // Without a review the two account phrases are all; the time can be read only from a review that
  // exists.
  if (!review) return accounts;
  const time = savedTime(review.reviewed_at);
  return [...accounts, ['business review {revision} recorded at {time}', { revision: review.revision, time }]];
}
