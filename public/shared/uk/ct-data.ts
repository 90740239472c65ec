import type { ReviewProof } from './accounts-data.ts';

/**
 * The reviewed evidence behind a company's Corporation Tax for one period: what the editor saves in one draft, and what the
 * server computes from. Amounts are texts of GBP pence, days are "2026-03-31", and nothing that is missing counts as nil.
 */
export interface CTDraft extends ReviewProof {
  period_id: string;
  /** The declaration of the company that the draft was made from. */
  foundation_revision: number;
  /** The account of the tax as an expense. This one and the next hold nothing but Corporation Tax. */
  tax_expense_account_id: string;
  ct_payable_account_id: string;
  company: { residence: Residence; regime: Regime; evidence: ReviewedEvidence };
  period_evidence: { trade_commenced_on: string; evidence: ReviewedEvidence };
  /** Dividends that are not taxed and yet count for the rate. */
  exempt_distributions_minor: string;
  profits_evidence: ReviewedEvidence;
  associated_companies: AssociatedCompanies;
  adjustments: readonly TaxAdjustment[];
  losses: { state: ReliefState; evidence: ReviewedEvidence };
  capital_allowances: { state: ReliefState; evidence: ReviewedEvidence };
  loss_register: readonly RegisterRow[];
  allowance_register: readonly RegisterRow[];
  relief_applications: readonly ReliefApplication[];
  /** Absent where the accounts cover the very days of the tax period. */
  accounts_allocation?: AccountsAllocation;
}

export const REVIEW_STATES = ['unreviewed', 'reviewed'] as const;
export type ReviewState = (typeof REVIEW_STATES)[number];

export type ReviewedEvidence = ReviewProof & { review_state: ReviewState };

export const RESIDENCES = ['unknown', 'UK'] as const;
export type Residence = (typeof RESIDENCES)[number];

export const REGIMES = ['unknown', 'ordinary_trading', 'special'] as const;
export type Regime = (typeof REGIMES)[number];

export const RELIEF_STATES = ['unknown', 'nil', 'reviewed_external'] as const;
export type ReliefState = (typeof RELIEF_STATES)[number];

export interface AssociatedCompanies {
  /** How many others there were at any time of the period, each counted once: "0" for none. */
  count: string;
  basis: 'distinct_companies_in_period';
  /** Matters where the period contains 1 April 2023: the limits hold from that day on. */
  unchanged_throughout_period: boolean;
  evidence: ReviewedEvidence;
}

export const ADJUSTMENT_CODES = [
  'accounting_depreciation',
  'disallowable_expense',
  'exempt_income',
  'unsupported',
] as const;
export type AdjustmentCode = (typeof ADJUSTMENT_CODES)[number];

/** Leads from the accounting profit to the taxable one, for a line of a posted journal. */
export interface TaxAdjustment {
  id: string;
  adjustment_code: AdjustmentCode;
  sign: 'add' | 'deduct';
  amount_minor: string;
  statutory_basis: string;
  /** The journal, and its line. */
  transaction_reference: string;
  source_line_id: string;
  /** First and last day of the tax period. */
  period_start: string;
  period_end: string;
  evidence: ReviewedEvidence;
}

/** What the company keeps of its unused reliefs. It is evidence: only an application reduces the tax. */
export interface RegisterRow extends ReviewProof {
  id: string;
  origin_period_id: string;
  opening_minor: string;
  used_minor: string;
  closing_minor: string;
  statutory_basis: string;
  transaction_reference: string;
  status: 'reviewed_unsupported';
}

/** A relief that somebody outside has assessed, and how much of it this period uses. */
export type ReliefApplication = AllowanceApplication | LossApplication;

interface Relief extends ReviewProof {
  id: string;
  origin_period_id: string;
  origin_amount_minor: string;
  /** Used before, and not in a computation that is kept here. */
  external_previous_use_minor: string;
  /** Used in the computations of other periods that are kept here. */
  previously_used_minor: string;
  applied_minor: string;
  remaining_minor: string;
  eligibility_basis: string;
  statutory_basis: string;
  review_state: ReviewState;
}

export interface AllowanceApplication extends Relief {
  kind: 'capital_allowance';
  /** The journal that recorded the asset, and its line. */
  source_entry_id: string;
  source_line_id: string;
  asset_reference: string;
  pool_reference: string;
  method: 'externally_assessed';
  opening_twdv_minor: string;
  closing_twdv_minor: string;
}

export interface LossApplication extends Relief {
  kind: 'loss_brought_forward';
  /** The kept computation that showed the loss. */
  origin_event_id: string;
  trade_reference: string;
  loss_vintage: 'post_2017_04_01';
  qualifying_profit_minor: string;
  restriction_limit_minor: string;
  same_trade_continues: boolean;
  ownership_change: boolean;
  group_relief: boolean;
}

export const ALLOCATION_METHODS = ['time_apportioned_days', 'reviewed_actual_transactions'] as const;
export type AllocationMethod = (typeof ALLOCATION_METHODS)[number];

/** How the profit of an accounts period belongs to the tax periods that it covers. */
export interface AccountsAllocation extends ReviewProof {
  accounts_period_id: string;
  method: AllocationMethod;
  pre_trading_treatment: 'reviewed_nil_no_chargeable_activity';
  statutory_basis: string;
  review_state: ReviewState;
  period_ids: readonly string[];
}

/** What the server tells before a draft is made. */
export interface CTContext {
  company: { legal_name: string };
  registration: { state: string; utr_masked?: string | null };
  periods: readonly CTPeriod[];
  accounts_periods: readonly CTPeriod[];
  accounts: readonly { id: string; code: string; name: string; type: string; active: boolean; isControl: boolean }[];
  /** The ids of those that can hold nothing but Corporation Tax. */
  dedicated_accounts: { expense: readonly string[]; payable: readonly string[] };
  /** The codes of the accounts that hold money in GBP. */
  cash_account_codes: readonly string[];
  foundation_revision: number;
  /** Journals that recorded assets, whose lines a capital allowance names. */
  source_entries: readonly { id: string; label: string; lines: readonly { id: string; label: string }[] }[];
  /** Kept computations that showed a loss. */
  source_events: readonly { id: string; label: string }[];
}

/** A tax period; its first and last day belong to it. */
export interface CTPeriod {
  id: string;
  label: string;
  start: string;
  end: string;
}
