/**
 * Employees, their pay, attendance and leave.
 *
 * Nothing here uses these, they lie empty: `payroll_periods`, `payroll_runs`, `payslips`, `payroll_run_approvals`,
 * `payroll_payments`, `payroll_payment_batches`, `payroll_tax_rules`, `employee_loan_payments`, `employee_tax_profiles` and
 * `leave_balances`. What is paid stands in `server_payroll_runs` and other tables of the server.
 */
export const payrollTables = `
CREATE TABLE IF NOT EXISTS employees (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  employee_no TEXT NOT NULL,
  party_id TEXT,
  name TEXT NOT NULL,
  national_id TEXT,
  email TEXT,
  phone TEXT,
  job_title TEXT,
  hire_date TEXT NOT NULL,
  termination_date TEXT,
  status TEXT NOT NULL DEFAULT 'active',
  payment_method TEXT NOT NULL DEFAULT 'bank',
  bank_account TEXT,
  tax_profile TEXT NOT NULL DEFAULT '{}',
  sync_state TEXT NOT NULL DEFAULT 'synced'
);
CREATE INDEX IF NOT EXISTS idx_employees_status ON employees (tenant_id, status);

CREATE TABLE IF NOT EXISTS employee_compensation (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  employee_id TEXT NOT NULL,
  effective_from TEXT NOT NULL,
  effective_to TEXT,
  base_salary_minor INTEGER NOT NULL,
  currency TEXT NOT NULL,
  overtime_rate_minor INTEGER NOT NULL DEFAULT 0,
  allowance_defaults TEXT NOT NULL DEFAULT '{}',
  deduction_defaults TEXT NOT NULL DEFAULT '{}',
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS payroll_periods (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  period_start TEXT NOT NULL,
  period_end TEXT NOT NULL,
  payment_date TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'open',
  currency TEXT NOT NULL,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);
CREATE INDEX IF NOT EXISTS idx_payroll_periods ON payroll_periods (tenant_id, period_end);

CREATE TABLE IF NOT EXISTS payroll_runs (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  period_id TEXT NOT NULL,
  run_no TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'draft',
  gross_minor INTEGER NOT NULL DEFAULT 0,
  employee_deductions_minor INTEGER NOT NULL DEFAULT 0,
  employer_cost_minor INTEGER NOT NULL DEFAULT 0,
  net_pay_minor INTEGER NOT NULL DEFAULT 0,
  tax_withheld_minor INTEGER NOT NULL DEFAULT 0,
  journal_entry_id TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS payslips (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  payroll_run_id TEXT NOT NULL,
  employee_id TEXT NOT NULL,
  base_salary_minor INTEGER NOT NULL DEFAULT 0,
  overtime_minor INTEGER NOT NULL DEFAULT 0,
  allowances_minor INTEGER NOT NULL DEFAULT 0,
  bonuses_minor INTEGER NOT NULL DEFAULT 0,
  gross_minor INTEGER NOT NULL DEFAULT 0,
  tax_minor INTEGER NOT NULL DEFAULT 0,
  deductions_minor INTEGER NOT NULL DEFAULT 0,
  benefits_minor INTEGER NOT NULL DEFAULT 0,
  employer_contributions_minor INTEGER NOT NULL DEFAULT 0,
  net_pay_minor INTEGER NOT NULL DEFAULT 0,
  currency TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'calculated',
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS attendance (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  employee_id TEXT NOT NULL,
  work_date TEXT NOT NULL,
  regular_minutes INTEGER NOT NULL DEFAULT 0,
  overtime_minutes INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'present',
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (employee_id, work_date)
);

CREATE TABLE IF NOT EXISTS leave_requests (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  employee_id TEXT NOT NULL,
  leave_type_id TEXT NOT NULL,
  start_date TEXT NOT NULL,
  end_date TEXT NOT NULL,
  days REAL NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending',
  sync_state TEXT NOT NULL DEFAULT 'synced'
);
`;

/** Approvals of payroll runs, and what was paid. */
export const payrollPaymentTables = `
CREATE TABLE IF NOT EXISTS payroll_run_approvals (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  payroll_run_id TEXT NOT NULL,
  approved_by TEXT NOT NULL,
  approved_at TEXT NOT NULL,
  note TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (payroll_run_id)
);

CREATE TABLE IF NOT EXISTS payroll_payments (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  payroll_run_id TEXT NOT NULL,
  payslip_id TEXT,
  payment_date TEXT NOT NULL,
  amount_minor INTEGER NOT NULL,
  method TEXT NOT NULL,
  reference TEXT,
  journal_entry_id TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS employee_loan_payments (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  loan_id TEXT NOT NULL,
  payroll_run_id TEXT,
  payment_date TEXT NOT NULL,
  amount_minor INTEGER NOT NULL,
  journal_entry_id TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);
`;

/** Payroll tax, leave balances and payment batches. */
export const payrollTaxTables = `
CREATE TABLE IF NOT EXISTS payroll_tax_rules (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  jurisdiction TEXT NOT NULL,
  tax_year INTEGER NOT NULL,
  filing_frequency TEXT NOT NULL DEFAULT 'monthly',
  currency TEXT NOT NULL,
  threshold_minor INTEGER NOT NULL DEFAULT 0,
  rate_bps INTEGER NOT NULL DEFAULT 0,
  fixed_minor INTEGER NOT NULL DEFAULT 0,
  active INTEGER NOT NULL DEFAULT 1,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS employee_tax_profiles (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  employee_id TEXT NOT NULL,
  jurisdiction TEXT NOT NULL,
  tax_year INTEGER NOT NULL,
  exemption_minor INTEGER NOT NULL DEFAULT 0,
  additional_withholding_minor INTEGER NOT NULL DEFAULT 0,
  tax_rate_bps INTEGER NOT NULL DEFAULT 0,
  flat_rate_bps INTEGER NOT NULL DEFAULT 0,
  tax_method TEXT NOT NULL DEFAULT 'bracket',
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (employee_id, tax_year)
);

CREATE TABLE IF NOT EXISTS leave_balances (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  employee_id TEXT NOT NULL,
  leave_type_id TEXT NOT NULL,
  leave_year INTEGER NOT NULL,
  entitled_days REAL NOT NULL DEFAULT 0,
  carried_days REAL NOT NULL DEFAULT 0,
  used_days REAL NOT NULL DEFAULT 0,
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (employee_id, leave_type_id, leave_year)
);

CREATE TABLE IF NOT EXISTS payroll_payment_batches (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  payroll_run_id TEXT NOT NULL,
  payment_date TEXT NOT NULL,
  bank_account_id TEXT,
  total_minor INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'draft',
  external_reference TEXT,
  sync_state TEXT NOT NULL DEFAULT 'synced',
  UNIQUE (payroll_run_id)
);
`;
