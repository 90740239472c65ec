/**
 * The reviewed evidence behind a company's statutory accounts: what the editors save in one draft, and what the server
 * computes from. Amounts are texts of GBP pence, days are "2026-03-31", and nothing that is missing counts as nil.
 */
export interface AccountsDraft {
  period_id: string;
  /** Null only for the first accounts of a company. */
  comparative_period_id: string | null;
  /** The declaration of the company that the draft was made from. */
  foundation_revision: number;
  framework: string;
  early_adoption: boolean;
  /** Whether each condition of the catalogue applies; null where nobody has assessed it. */
  facts: Readonly<Record<string, boolean | null>>;
  mappings: readonly CaptionMapping[];
  /** One for each topic of the catalogue, in its order. */
  disclosures: readonly Disclosure[];
  recognition_reviews: readonly RecognitionReview[];
  schedules: AccountsSchedules;
  foreign_currency_reviews: readonly CurrencyReview[];
  presentation?: Presentation;
  public_copy?: PublicCopy;
  reviewer: string;
  source_reference: string;
  evidence_sha256: string;
}

/** Who reviewed something, and on what evidence. The evidence itself stays on the device. */
export interface ReviewProof {
  reviewer: string;
  source_reference: string;
  /** 64 hexadecimal digits, in small letters. */
  evidence_sha256: string;
}

/** An account without a mapping has none in the draft. */
export interface CaptionMapping extends ReviewProof {
  account_id: string;
  caption: string;
}

export const DISCLOSURE_STATES = ['unknown', 'not_applicable', 'nil', 'populated'] as const;

/** What a company says on one topic of its accounts, with its proof unless the state is "unknown". */
export interface Disclosure extends Partial<ReviewProof> {
  topic: string;
  state: (typeof DISCLOSURE_STATES)[number];
  /** Null unless the state is "populated"; then its form goes by the topic. */
  data: DisclosureData | null;
  reason: string | null;
}

export type DisclosureData =
  | { average_employees: string }
  | { nature: string; business_purpose: string }
  | {
      total_minor: string;
      pension_minor: string;
      group_minor: string;
      participating_interests_minor: string;
      security: string;
    }
  | { advances: readonly DirectorAdvance[]; guarantees: readonly DirectorGuarantee[] }
  | { narrative: string; amounts: readonly { caption: string; amount_minor: string }[] };

export interface DirectorAdvance {
  director_reference: string;
  amount_minor: string;
  interest_rate: string;
  conditions: string;
  repaid_minor: string;
  written_off_minor: string;
  waived_minor: string;
}

export interface DirectorGuarantee {
  director_reference: string;
  terms: string;
  maximum_liability_minor: string;
  paid_minor: string;
  liability_incurred_minor: string;
}

/** How one gap in recognition or measurement was assessed. One that nobody has assessed isn't in the draft. */
export type RecognitionReview = ReviewProof & { topic: string; reason: string } & (
    | { status: 'reviewed_no_adjustment' }
    | ({ status: 'adjusted' } & RecognitionEvidence)
  );

/** The posted journals that adjusted the books, each of their lines that moved an account, and what they measured. */
export interface RecognitionEvidence {
  measurement_kind: string;
  journal_ids: readonly string[];
  effects: readonly JournalEffect[];
  /** Present exactly when the measurement is "deferred_tax". */
  deferred_tax?: DeferredTaxFacts;
}

export interface JournalEffect {
  journal_id: string;
  line_id: string;
  account_id: string;
  caption: string;
  debit_minus_credit_minor: string;
}

export const RATE_BASES = ['main', 'small_profits', 'marginal_average'] as const;

export interface DeferredTaxFacts {
  /** Either these or the typed value below. */
  capital_allowances?: CapitalAllowanceFacts;
  tax_written_down_value_minor?: string;
  losses_carried_forward_minor: string;
  losses_recovery_probable: boolean;
  asset_recovery_probable: boolean;
  other_differences: readonly TimingDifference[];
  rate_basis: (typeof RATE_BASES)[number];
  /** Parts in a million: "250000" is 25%. */
  rate_ppm: string;
  rate_source_reference: string;
  /** Absent rather than empty. */
  revaluations?: readonly Revaluation[];
}

export interface TimingDifference {
  description: string;
  direction: 'taxable' | 'deductible';
  amount_minor: string;
}

/** The deferred tax on a revalued asset belongs to other comprehensive income. */
export interface Revaluation {
  description: string;
  revalued_amount_minor: string;
  tax_base_minor: string;
}

export const POOLS = ['main', 'special'] as const;
export const ADDITION_CLAIMS = ['aia', 'full_expensing', 'fya_50', 'pool'] as const;
export const DISPOSAL_CLAIMS = ['pool', 'aia', 'full_expensing', 'fya_50'] as const;

export interface CapitalAllowanceFacts {
  period: DayRange;
  opening: { main_minor: string; special_minor: string };
  /** Writes off pools of GBP 1,000 or less. */
  claim_small_pools: boolean;
  additions: readonly AllowanceAddition[];
  disposals: readonly AllowanceDisposal[];
}

/** Some days in a row; both ends belong to them. */
export interface DayRange {
  start: string;
  end: string;
}

export interface AllowanceAddition {
  reference: string;
  date: string;
  cost_minor: string;
  pool: (typeof POOLS)[number];
  new_unused: boolean;
  car: boolean;
  claim: (typeof ADDITION_CLAIMS)[number];
}

export interface AllowanceDisposal {
  reference: string;
  date: string;
  proceeds_minor: string;
  original_cost_minor: string;
  pool: (typeof POOLS)[number];
  original_claim: (typeof DISPOSAL_CLAIMS)[number];
}

export interface AccountsSchedules {
  fixed_assets: readonly FixedAssetRow[];
  reserves: readonly ReserveRow[];
  dividends: readonly DividendRow[];
  balances: readonly BalanceRow[];
}

export const FIXED_ASSET_MOVEMENTS = [
  'additions',
  'disposals_cost',
  'other_cost_movements',
  'depreciation_charge',
  'disposals_depreciation',
  'other_depreciation_movements',
] as const;
export const PLAIN_MOVEMENTS = ['movement'] as const;

/** A line of a posted journal of the period, and the movement of its schedule that it is part of. */
export interface SourceLine {
  journal_id: string;
  line_id: string;
  component: (typeof FIXED_ASSET_MOVEMENTS)[number] | (typeof PLAIN_MOVEMENTS)[number];
  debit_minus_credit_minor: string;
}

export const DEPRECIATION_METHODS = ['straight_line', 'reducing_balance', 'other_reviewed'] as const;

/** A class of fixed assets with its movements over the year. Only the two "other" ones may be negative. */
export interface FixedAssetRow extends ReviewProof {
  asset_class: string;
  cost_account_ids: readonly string[];
  depreciation_account_ids: readonly string[];
  opening_cost_minor: string;
  additions_minor: string;
  disposals_cost_minor: string;
  other_cost_movements_minor: string;
  closing_cost_minor: string;
  opening_depreciation_minor: string;
  depreciation_charge_minor: string;
  disposals_depreciation_minor: string;
  other_depreciation_movements_minor: string;
  closing_depreciation_minor: string;
  policy: { method: (typeof DEPRECIATION_METHODS)[number]; useful_life_months: string; residual_minor: string };
  source_lines: readonly SourceLine[];
}

/** How accounts moved over the year; the three amounts may be negative. */
interface RollForward extends ReviewProof {
  account_ids: readonly string[];
  opening_minor: string;
  movement_minor: string;
  closing_minor: string;
  source_lines: readonly SourceLine[];
}

export interface ReserveRow extends RollForward {
  name: string;
}

export interface DividendRow extends ReviewProof {
  reference: string;
  reserve_account_id: string;
  /** Null when it was paid at once. */
  payable_account_id: string | null;
  cash_account_id: string;
  declared_minor: string;
  paid_minor: string;
  opening_payable_minor: string;
  closing_payable_minor: string;
  journal_ids: readonly string[];
}

/** The captions under which the balances of each topic may stand. */
export const BALANCE_CAPTIONS = {
  debtors: ['debtors'],
  creditors_security: ['trade_creditors', 'borrowings', 'other_liabilities'],
  current_deferred_tax: ['corporation_tax', 'current_tax_asset', 'other_liabilities'],
  performance_obligations: ['other_liabilities'],
  related_parties: ['debtors', 'borrowings', 'other_liabilities', 'other_assets'],
} as const;
export type BalanceTopic = keyof typeof BALANCE_CAPTIONS;

export interface BalanceRow extends RollForward {
  topic: BalanceTopic;
  caption: string;
}

/** A line in another currency whose rate and translation were reviewed. A changed rate needs a new review. */
export interface CurrencyReview extends ReviewProof {
  journal_id: string;
  line_id: string;
  currency: string;
  fx_rate: string;
}

export const PRESENTATION_FORMATS = ['prescribed', 'adapted'] as const;
export const COMPANY_TYPES = ['limited_by_shares', 'limited_by_guarantee'] as const;

export interface Presentation extends ReviewProof {
  format: (typeof PRESENTATION_FORMATS)[number];
  company_type: (typeof COMPANY_TYPES)[number];
  liability_terms: readonly MaturityRow[];
  asset_terms: readonly MaturityRow[];
}

/** How much of an account falls due within a year, and how much later; with both figures of the year before, or none. */
export interface MaturityRow extends ReviewProof {
  account_id: string;
  due_within_one_year_minor: string;
  due_after_one_year_minor: string;
  comparative_within_one_year_minor?: string;
  comparative_after_one_year_minor?: string;
}

export const PUBLIC_COPY_POLICIES = ['omit_profit_and_loss'] as const;

export interface PublicCopy extends ReviewProof {
  policy: (typeof PUBLIC_COPY_POLICIES)[number];
  required_note_topics: readonly string[];
}

/** What the server tells of the journals that it has posted; the evidence names their lines. */
export interface JournalSources {
  period: DayRange;
  entries: readonly PostedJournal[];
  /** The lines whose original currency is known; those in GBP may be among them. */
  metadata: readonly CurrencyLine[];
}

export interface PostedJournal {
  id: string;
  entry_date: string;
  /** The kind of record that posted it; a plain journal has none. */
  source_type?: string | null;
  source_id?: string | null;
  /** The number of that record, or of a plain journal. */
  reference?: string | null;
  /** The journal that this one reverses. */
  reversal_of?: string | null;
  lines: readonly { id: string; account_id: string; debit_minor: string; credit_minor: string }[];
}

export interface CurrencyLine {
  journal_id: string;
  line_id: string;
  entry_date: string;
  currency: string;
  fx_rate: string;
  original_debit_minor: string;
  original_credit_minor: string;
  functional_debit_minor: string;
  functional_credit_minor: string;
}

/** A count of pence: no sign, no leading zero, at most 30 digits. */
export const isPence = (text: string): boolean => /^(?:0|[1-9]\d{0,29})$/.test(text);

/** A count of pence that may be below zero; there is no "-0". */
export const isSignedPence = (text: string): boolean => /^(?:0|-?[1-9]\d{0,29})$/.test(text);
