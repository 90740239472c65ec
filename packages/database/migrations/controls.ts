/**
 * Dimensions, tax codes with their dated rates, exchange rates, assets, accruals and the closing checklist.
 * Nothing here uses `accrual_schedules` and `cash_flow_categories`: empty.
 */
export const controlTables = `
CREATE TABLE IF NOT EXISTS accounting_dimensions (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  dimension_type TEXT NOT NULL CHECK (dimension_type IN ('department', 'project', 'cost_center', 'location')),
  code TEXT NOT NULL,
  name TEXT NOT NULL,
  active INTEGER NOT NULL DEFAULT 1,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (tenant_id, dimension_type, code)
);
CREATE INDEX IF NOT EXISTS idx_accounting_dimensions ON accounting_dimensions (tenant_id, dimension_type, active);

CREATE TABLE IF NOT EXISTS tax_codes (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  code TEXT NOT NULL,
  name TEXT NOT NULL,
  tax_type TEXT NOT NULL CHECK (tax_type IN ('sales', 'purchase', 'withholding', 'other')),
  recoverable INTEGER NOT NULL DEFAULT 0,
  payable_account_id TEXT,
  receivable_account_id TEXT,
  active INTEGER NOT NULL DEFAULT 1,
  UNIQUE (tenant_id, code)
);

CREATE TABLE IF NOT EXISTS tax_rates (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  tax_code_id TEXT NOT NULL,
  rate_bps INTEGER NOT NULL CHECK (rate_bps BETWEEN 0 AND 10000),
  mode TEXT NOT NULL DEFAULT 'exclusive' CHECK (mode IN ('exclusive', 'inclusive')),
  valid_from TEXT NOT NULL,
  valid_to TEXT
);
CREATE INDEX IF NOT EXISTS idx_tax_rates_lookup ON tax_rates (tenant_id, tax_code_id, valid_from DESC);

CREATE TABLE IF NOT EXISTS fx_rates (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  base_currency TEXT NOT NULL,
  quote_currency TEXT NOT NULL,
  rate_numerator TEXT NOT NULL,
  rate_denominator TEXT NOT NULL,
  effective_date TEXT NOT NULL,
  source TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (tenant_id, base_currency, quote_currency, effective_date)
);

CREATE TABLE IF NOT EXISTS fixed_assets (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  asset_code TEXT NOT NULL,
  name TEXT NOT NULL,
  acquisition_date TEXT NOT NULL,
  in_service_date TEXT NOT NULL,
  cost_minor INTEGER NOT NULL CHECK (cost_minor >= 0),
  residual_minor INTEGER NOT NULL DEFAULT 0 CHECK (residual_minor >= 0),
  useful_life_months INTEGER NOT NULL CHECK (useful_life_months > 0),
  depreciation_method TEXT NOT NULL DEFAULT 'straight_line',
  currency TEXT NOT NULL,
  asset_account_id TEXT NOT NULL,
  accumulated_depreciation_account_id TEXT NOT NULL,
  depreciation_expense_account_id TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'active',
  disposed_date TEXT,
  disposal_entry_id TEXT,
  UNIQUE (tenant_id, asset_code),
  CHECK (residual_minor <= cost_minor)
);

CREATE TABLE IF NOT EXISTS depreciation_runs (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  asset_id TEXT NOT NULL,
  period_id TEXT NOT NULL,
  depreciation_minor INTEGER NOT NULL CHECK (depreciation_minor >= 0),
  posted_entry_id TEXT,
  created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
  UNIQUE (tenant_id, asset_id, period_id)
);

CREATE TABLE IF NOT EXISTS accrual_schedules (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  name TEXT NOT NULL,
  schedule_type TEXT NOT NULL CHECK (schedule_type IN ('accrual', 'prepayment', 'deferred_revenue')),
  start_date TEXT NOT NULL,
  end_date TEXT NOT NULL,
  total_minor INTEGER NOT NULL CHECK (total_minor >= 0),
  recognized_minor INTEGER NOT NULL DEFAULT 0 CHECK (recognized_minor >= 0),
  currency TEXT NOT NULL,
  balance_account_id TEXT NOT NULL,
  recognition_account_id TEXT NOT NULL,
  active INTEGER NOT NULL DEFAULT 1,
  CHECK (end_date >= start_date),
  CHECK (recognized_minor <= total_minor)
);

CREATE TABLE IF NOT EXISTS cash_flow_categories (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  code TEXT NOT NULL,
  name TEXT NOT NULL,
  classification TEXT NOT NULL CHECK (classification IN ('operating', 'investing', 'financing', 'non_cash')),
  active INTEGER NOT NULL DEFAULT 1,
  UNIQUE (tenant_id, code)
);

CREATE TABLE IF NOT EXISTS period_close_checks (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  period_id TEXT NOT NULL,
  trial_balance_balanced INTEGER NOT NULL,
  ar_reconciled INTEGER NOT NULL,
  ap_reconciled INTEGER NOT NULL,
  bank_reconciled INTEGER NOT NULL,
  inventory_reconciled INTEGER NOT NULL,
  tax_reconciled INTEGER NOT NULL,
  open_document_count INTEGER NOT NULL DEFAULT 0,
  suspense_balance_minor INTEGER NOT NULL DEFAULT 0,
  checked_at TEXT NOT NULL,
  checked_by TEXT,
  UNIQUE (tenant_id, period_id)
);
`;
