/** The accounts that postings need by their part in the books, whatever a business calls them. */
export const SystemAccount = {
  Cash: 'cash',
  Bank: 'bank',
  AccountsReceivable: 'accounts_receivable',
  AccountsPayable: 'accounts_payable',
  BankCharges: 'bank_charges',
  BankInterestIncome: 'bank_interest_income',
  CustomerAdvances: 'customer_advances',
  SupplierAdvances: 'supplier_advances',
  Inventory: 'inventory',
  SalesRevenue: 'sales_revenue',
  SalesReturns: 'sales_returns',
  CostOfGoodsSold: 'cost_of_goods_sold',
  InventoryAdjustment: 'inventory_adjustment',
  TaxPayable: 'tax_payable',
  TaxReceivable: 'tax_receivable',
  WithholdingTaxReceivable: 'withholding_tax_receivable',
  WithholdingTaxPayable: 'withholding_tax_payable',
  DiscountAllowed: 'discount_allowed',
  DiscountReceived: 'discount_received',
  EmployeeAdvances: 'employee_advances',
  EmployeeTaxPayable: 'employee_tax_payable',
  EmployerTaxPayable: 'employer_tax_payable',
  EmployeeDeductionsPayable: 'employee_deductions_payable',
  NetPayClearing: 'net_pay_clearing',
  SalariesExpense: 'salaries_expense',
  EmployerPayrollTaxExpense: 'employer_payroll_tax_expense',
  FixedAssets: 'fixed_assets',
  AccumulatedDepreciation: 'accumulated_depreciation',
  DepreciationExpense: 'depreciation_expense',
  AssetDisposal: 'asset_disposal',
  RetainedEarnings: 'retained_earnings',
  OpeningBalanceEquity: 'opening_balance_equity',
  Suspense: 'suspense',
  CustomerCredits: 'customer_credits',
  BadDebtsExpense: 'bad_debts_expense',
  AllowanceForDoubtfulDebts: 'allowance_for_doubtful_debts',
} as const;
export type SystemAccount = (typeof SystemAccount)[keyof typeof SystemAccount];

export interface ChartAccount {
  code: string;
  name: string;
  type: 'Asset' | 'Liability' | 'Equity' | 'Income' | 'Expense';
  role?: SystemAccount;
  /** The account's balance must equal what its customers or suppliers owe or are owed together. */
  isControl?: true;
  /** The system itself posts to it. */
  system?: true;
}

/**
 * The chart that a new business starts with. Writers find accounts by these codes, so a code never changes its
 * meaning. 1190 and 1590 are assets that stand in credit, each after the asset that it reduces.
 */
// biome-ignore format: a chart is read one account a line
export const DEFAULT_CHART: readonly ChartAccount[] = [
  { code: '1000', name: 'Cash in Hand', type: 'Asset', role: SystemAccount.Cash, system: true },
  { code: '1010', name: 'Bank Account', type: 'Asset', role: SystemAccount.Bank, system: true },
  { code: '1100', name: 'Accounts Receivable', type: 'Asset', role: SystemAccount.AccountsReceivable, isControl: true, system: true },
  { code: '1150', name: 'Employee Advances', type: 'Asset', role: SystemAccount.EmployeeAdvances, isControl: true, system: true },
  { code: '1160', name: 'Supplier Advances', type: 'Asset', role: SystemAccount.SupplierAdvances, isControl: true, system: true },
  { code: '1190', name: 'Allowance for Doubtful Debts', type: 'Asset', role: SystemAccount.AllowanceForDoubtfulDebts, system: true },
  { code: '1200', name: 'Inventory', type: 'Asset', role: SystemAccount.Inventory, isControl: true, system: true },
  { code: '1300', name: 'Tax Receivable', type: 'Asset', role: SystemAccount.TaxReceivable },
  { code: '1350', name: 'Withholding Tax Receivable', type: 'Asset', role: SystemAccount.WithholdingTaxReceivable, system: true },
  { code: '1500', name: 'Fixed Assets', type: 'Asset', role: SystemAccount.FixedAssets, system: true },
  { code: '1590', name: 'Accumulated Depreciation', type: 'Asset', role: SystemAccount.AccumulatedDepreciation, system: true },
  { code: '2000', name: 'Accounts Payable', type: 'Liability', role: SystemAccount.AccountsPayable, isControl: true, system: true },
  { code: '2100', name: 'Tax Payable', type: 'Liability', role: SystemAccount.TaxPayable },
  { code: '2110', name: 'Employee Tax Payable', type: 'Liability', role: SystemAccount.EmployeeTaxPayable, system: true },
  { code: '2120', name: 'Employer Tax Payable', type: 'Liability', role: SystemAccount.EmployerTaxPayable, system: true },
  { code: '2130', name: 'Employee Deductions Payable', type: 'Liability', role: SystemAccount.EmployeeDeductionsPayable, system: true },
  { code: '2140', name: 'Net Pay Clearing', type: 'Liability', role: SystemAccount.NetPayClearing, system: true },
  { code: '2150', name: 'Customer Credits', type: 'Liability', role: SystemAccount.CustomerCredits, isControl: true, system: true },
  { code: '2160', name: 'Withholding Tax Payable', type: 'Liability', role: SystemAccount.WithholdingTaxPayable, system: true },
  { code: '2170', name: 'Customer Advances', type: 'Liability', role: SystemAccount.CustomerAdvances, isControl: true, system: true },
  { code: '2200', name: 'Accrued Expenses', type: 'Liability' },
  { code: '3000', name: 'Owner Capital', type: 'Equity' },
  { code: '3100', name: 'Retained Earnings', type: 'Equity', role: SystemAccount.RetainedEarnings, system: true },
  { code: '3900', name: 'Opening Balance Equity', type: 'Equity', role: SystemAccount.OpeningBalanceEquity, system: true },
  { code: '4000', name: 'Sales Revenue', type: 'Income', role: SystemAccount.SalesRevenue, system: true },
  { code: '4100', name: 'Sales Returns', type: 'Income', role: SystemAccount.SalesReturns, system: true },
  { code: '4200', name: 'Discount Received', type: 'Income', role: SystemAccount.DiscountReceived },
  { code: '4270', name: 'Bank Interest Income', type: 'Income', role: SystemAccount.BankInterestIncome, system: true },
  { code: '4900', name: 'Other Income', type: 'Income' },
  { code: '4950', name: 'Gain or Loss on Asset Disposal', type: 'Income', role: SystemAccount.AssetDisposal, system: true },
  { code: '5000', name: 'Cost of Goods Sold', type: 'Expense', role: SystemAccount.CostOfGoodsSold, system: true },
  { code: '5100', name: 'Inventory Adjustment', type: 'Expense', role: SystemAccount.InventoryAdjustment, system: true },
  { code: '5200', name: 'Discount Allowed', type: 'Expense', role: SystemAccount.DiscountAllowed },
  { code: '6000', name: 'Rent', type: 'Expense' },
  { code: '6100', name: 'Salaries', type: 'Expense', role: SystemAccount.SalariesExpense, system: true },
  { code: '6110', name: 'Employer Payroll Tax', type: 'Expense', role: SystemAccount.EmployerPayrollTaxExpense, system: true },
  { code: '6200', name: 'Utilities', type: 'Expense' },
  { code: '6300', name: 'Transport', type: 'Expense' },
  { code: '6350', name: 'Bank Charges', type: 'Expense', role: SystemAccount.BankCharges, system: true },
  { code: '6400', name: 'Depreciation Expense', type: 'Expense', role: SystemAccount.DepreciationExpense, system: true },
  { code: '6500', name: 'Bad and Doubtful Debts', type: 'Expense', role: SystemAccount.BadDebtsExpense, system: true },
  { code: '6900', name: 'Other Expenses', type: 'Expense' },
  { code: '9999', name: 'Suspense', type: 'Expense', role: SystemAccount.Suspense, system: true },
];

const OTHER_INCOME = ['4200', '4270', '4900', '4950'];

/**
 * Whether an income account is no part of the revenue: discounts and interest received, what the sale of an asset brought or
 * lost, and the rest that no customer paid for goods or work. `group`: under what the business has put it in its chart.
 */
export const isOtherIncome = ({ code, group }: { readonly code: string; readonly group: unknown }): boolean =>
  OTHER_INCOME.includes(code) || group === 'Other Income';
