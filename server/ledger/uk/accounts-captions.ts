import type { AccountType } from '../accounts/accounts.ts';

/** What a reviewer can call an account. Each caption belongs to one type of account. */
export const CAPTIONS = {
  called_up_share_capital_not_paid: 'Asset',
  intangible_assets: 'Asset',
  tangible_assets: 'Asset',
  fixed_asset_investments: 'Asset',
  stocks: 'Asset',
  debtors: 'Asset',
  other_assets: 'Asset',
  current_tax_asset: 'Asset',
  deferred_tax_asset: 'Asset',
  prepayments_and_accrued_income: 'Asset',
  cash_at_bank_and_in_hand: 'Asset',
  trade_creditors: 'Liability',
  borrowings: 'Liability',
  corporation_tax: 'Liability',
  other_liabilities: 'Liability',
  deferred_tax: 'Liability',
  provisions: 'Liability',
  accruals_and_deferred_income: 'Liability',
  called_up_share_capital: 'Equity',
  share_premium: 'Equity',
  revaluation_reserve: 'Equity',
  other_reserves: 'Equity',
  profit_and_loss_account: 'Equity',
  turnover: 'Income',
  other_operating_income: 'Income',
  interest_receivable: 'Income',
  cost_of_sales: 'Expense',
  distribution_costs: 'Expense',
  administrative_expenses: 'Expense',
  staff_costs: 'Expense',
  depreciation: 'Expense',
  interest_payable: 'Expense',
  tax_on_profit: 'Expense',
} as const satisfies Record<string, AccountType>;

export type Caption = keyof typeof CAPTIONS;

/** What is written down over its life. */
export const FIXED_ASSETS: readonly Caption[] = ['tangible_assets', 'intangible_assets'];

/**
 * Captions of which only a review can tell how much falls due within a year. All others fall due, or stay, by what they are.
 */
export const NEEDS_TERMS: readonly Caption[] = [
  'debtors',
  'other_assets',
  'deferred_tax_asset',
  'trade_creditors',
  'borrowings',
  'other_liabilities',
];

export const isCaption = (value: unknown): value is Caption =>
  typeof value === 'string' && Object.hasOwn(CAPTIONS, value);
