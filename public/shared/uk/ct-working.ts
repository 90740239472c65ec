import type { AccountsAllocation, ReliefApplication } from './ct-data.ts';

/**
 * The Corporation Tax of one period as the server has worked it out. Amounts are texts of GBP pence. One that can't be worked
 * out is null, never zero.
 */
export interface CTWorking {
  accounting_net_profit_minor: string;
  current_tax_expense_minor: string;
  pbt_minor: string;
  bridge: { taxable_total_profits_minor: string | null; loss_minor: string | null; steps: readonly BridgeStep[] };
  calculation: CTCalculation | null;
  /** The journals that charged the tax of this period. */
  posting_journal_ids: readonly string[];
  /** The tax provided for this period alone, as its journals have posted it. */
  provided_minor: string;
  paid_minor: string;
  balance_minor: string;
  relief_register_digest: string;
  relief_applications: readonly (ReliefApplication & AssessedRelief)[];
  accounts_allocation: (AccountsAllocation & Partial<AllocatedAccounts>) | null;
}

/** A step from the accounting profit to the taxable one. One that isn't applied blocks the result. */
export interface BridgeStep {
  adjustment_code: string;
  sign: 'add' | 'deduct';
  amount_minor: string;
  applied: boolean;
  running_profit_minor: string;
}

/** A fraction of pence, in its lowest terms. */
export interface RationalMinor {
  numerator: string;
  denominator: string;
}

export interface CTCalculation {
  currency: 'GBP';
  amount_unit: 'rational_minor';
  taxable_total_profits_minor: string;
  augmented_profits_minor: string;
  associated_company_count: string;
  /** Null where the limits hold for a part of the period alone. */
  lower_limit_rational_minor: RationalMinor | null;
  upper_limit_rational_minor: RationalMinor | null;
  marginal_relief_rational_minor: RationalMinor;
  tax_rational_minor: RationalMinor;
  /** The tax as it is charged: rounded down to the penny. */
  exact_tax_minor: string;
  financial_years: readonly CTFinancialYear[];
}

export const RATE_REGIMES = {
  flat_19: '19% flat rate',
  small_19: '19% small-profits rate',
  main_25: '25% main rate',
  main_25_less_marginal_relief: '25% main rate less marginal relief',
} as const;
export type RateRegime = keyof typeof RATE_REGIMES;

/** The part of the period in one financial year, which begins on 1 April and is named after that day. */
export interface CTFinancialYear {
  financial_year: number;
  days: number;
  financial_year_days: number;
  rate_regime: RateRegime;
  taxable_profits_rational_minor: RationalMinor;
  augmented_profits_rational_minor: RationalMinor;
  /** Absent in years with one rate for all profits. */
  lower_limit_rational_minor?: RationalMinor;
  upper_limit_rational_minor?: RationalMinor;
  marginal_relief_rational_minor: RationalMinor;
  tax_rational_minor: RationalMinor;
}

/** Details of a relief that the server adds to those that were sent. */
export interface AssessedRelief {
  /** Names one original relief: all its uses have this key, in whatever period. */
  origin_key: string;
  cumulative_used_minor: string;
  assessment: string;
}

export interface AllocatedAccounts {
  accounts_period: { id: string; start: string; end: string };
  accounts_snapshot_sha256: string;
  accounts_pbt_minor: string;
  pre_trading_pbt_minor: string;
  trading_pbt_minor: string;
  trading_days: number;
  reconciled: boolean;
  blockers: readonly string[];
  allocations: readonly AllocatedPeriod[];
}

export interface AllocatedPeriod {
  period_id: string;
  start: string;
  end: string;
  days: number;
  pbt_rational_minor: RationalMinor;
  /** The shares in whole pence add up to the profit. */
  pbt_minor: string;
}
