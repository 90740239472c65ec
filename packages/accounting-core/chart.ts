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

/**
 * The accounts of the chart by name, where the engine, the server or a page posts to or asks for one by itself. A business may
 * rename an account; its code never changes its meaning.
 */
export const AccountCode = {
  /** All other accounts that hold money stand under this one or the next. */
  Cash: '1000',
  Bank: '1010',
  AccountsReceivable: '1100',
  EmployeeAdvances: '1150',
  SupplierAdvances: '1160',
  AllowanceForDoubtfulDebts: '1190',
  /** All stock, also materials and what was made. */
  Inventory: '1200',
  TaxReceivable: '1300',
  WithholdingTaxReceivable: '1350',
  FixedAssets: '1500',
  AccumulatedDepreciation: '1590',
  AccountsPayable: '2000',
  TaxPayable: '2100',
  EmployeeTaxPayable: '2110',
  EmployerTaxPayable: '2120',
  EmployeeDeductionsPayable: '2130',
  NetPayClearing: '2140',
  CustomerCredits: '2150',
  WithholdingTaxPayable: '2160',
  CustomerAdvances: '2170',
  AccruedExpenses: '2200',
  OwnerCapital: '3000',
  /** Profits are never posted to it, but shown with it. */
  RetainedEarnings: '3100',
  /** The other side of everything that a business brings into its new book. */
  OpeningBalanceEquity: '3900',
  SalesRevenue: '4000',
  SalesReturns: '4100',
  DiscountReceived: '4200',
  BankInterestIncome: '4270',
  OtherIncome: '4900',
  AssetDisposal: '4950',
  CostOfGoodsSold: '5000',
  /** Where stock goes that is written off. */
  InventoryAdjustment: '5100',
  DiscountAllowed: '5200',
  Rent: '6000',
  SalariesExpense: '6100',
  EmployerPayrollTaxExpense: '6110',
  Utilities: '6200',
  Transport: '6300',
  BankCharges: '6350',
  DepreciationExpense: '6400',
  BadDebtsExpense: '6500',
  OtherExpenses: '6900',
  Suspense: '9999',
} as const;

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
 *
 * The businesses that there are already get a further one by a step in `server/store/up-to-date.ts`, which tells their devices, too:
 * without it, what posts to the account is refused there.
 */
// biome-ignore format: a chart is read one account a line
export const DEFAULT_CHART: readonly ChartAccount[] = [
  { code: AccountCode.Cash, name: 'Cash in Hand', type: 'Asset', role: SystemAccount.Cash, system: true },
  { code: AccountCode.Bank, name: 'Bank Account', type: 'Asset', role: SystemAccount.Bank, system: true },
  { code: AccountCode.AccountsReceivable, name: 'Accounts Receivable', type: 'Asset', role: SystemAccount.AccountsReceivable, isControl: true, system: true },
  { code: AccountCode.EmployeeAdvances, name: 'Employee Advances', type: 'Asset', role: SystemAccount.EmployeeAdvances, isControl: true, system: true },
  { code: AccountCode.SupplierAdvances, name: 'Supplier Advances', type: 'Asset', role: SystemAccount.SupplierAdvances, isControl: true, system: true },
  { code: AccountCode.AllowanceForDoubtfulDebts, name: 'Allowance for Doubtful Debts', type: 'Asset', role: SystemAccount.AllowanceForDoubtfulDebts, system: true },
  { code: AccountCode.Inventory, name: 'Inventory', type: 'Asset', role: SystemAccount.Inventory, isControl: true, system: true },
  { code: AccountCode.TaxReceivable, name: 'Tax Receivable', type: 'Asset', role: SystemAccount.TaxReceivable },
  { code: AccountCode.WithholdingTaxReceivable, name: 'Withholding Tax Receivable', type: 'Asset', role: SystemAccount.WithholdingTaxReceivable, system: true },
  { code: AccountCode.FixedAssets, name: 'Fixed Assets', type: 'Asset', role: SystemAccount.FixedAssets, system: true },
  { code: AccountCode.AccumulatedDepreciation, name: 'Accumulated Depreciation', type: 'Asset', role: SystemAccount.AccumulatedDepreciation, system: true },
  { code: AccountCode.AccountsPayable, name: 'Accounts Payable', type: 'Liability', role: SystemAccount.AccountsPayable, isControl: true, system: true },
  { code: AccountCode.TaxPayable, name: 'Tax Payable', type: 'Liability', role: SystemAccount.TaxPayable },
  { code: AccountCode.EmployeeTaxPayable, name: 'Employee Tax Payable', type: 'Liability', role: SystemAccount.EmployeeTaxPayable, system: true },
  { code: AccountCode.EmployerTaxPayable, name: 'Employer Tax Payable', type: 'Liability', role: SystemAccount.EmployerTaxPayable, system: true },
  { code: AccountCode.EmployeeDeductionsPayable, name: 'Employee Deductions Payable', type: 'Liability', role: SystemAccount.EmployeeDeductionsPayable, system: true },
  { code: AccountCode.NetPayClearing, name: 'Net Pay Clearing', type: 'Liability', role: SystemAccount.NetPayClearing, system: true },
  { code: AccountCode.CustomerCredits, name: 'Customer Credits', type: 'Liability', role: SystemAccount.CustomerCredits, isControl: true, system: true },
  { code: AccountCode.WithholdingTaxPayable, name: 'Withholding Tax Payable', type: 'Liability', role: SystemAccount.WithholdingTaxPayable, system: true },
  { code: AccountCode.CustomerAdvances, name: 'Customer Advances', type: 'Liability', role: SystemAccount.CustomerAdvances, isControl: true, system: true },
  { code: AccountCode.AccruedExpenses, name: 'Accrued Expenses', type: 'Liability' },
  { code: AccountCode.OwnerCapital, name: 'Owner Capital', type: 'Equity' },
  { code: AccountCode.RetainedEarnings, name: 'Retained Earnings', type: 'Equity', role: SystemAccount.RetainedEarnings, system: true },
  { code: AccountCode.OpeningBalanceEquity, name: 'Opening Balance Equity', type: 'Equity', role: SystemAccount.OpeningBalanceEquity, system: true },
  { code: AccountCode.SalesRevenue, name: 'Sales Revenue', type: 'Income', role: SystemAccount.SalesRevenue, system: true },
  { code: AccountCode.SalesReturns, name: 'Sales Returns', type: 'Income', role: SystemAccount.SalesReturns, system: true },
  { code: AccountCode.DiscountReceived, name: 'Discount Received', type: 'Income', role: SystemAccount.DiscountReceived },
  { code: AccountCode.BankInterestIncome, name: 'Bank Interest Income', type: 'Income', role: SystemAccount.BankInterestIncome, system: true },
  { code: AccountCode.OtherIncome, name: 'Other Income', type: 'Income' },
  { code: AccountCode.AssetDisposal, name: 'Gain or Loss on Asset Disposal', type: 'Income', role: SystemAccount.AssetDisposal, system: true },
  { code: AccountCode.CostOfGoodsSold, name: 'Cost of Goods Sold', type: 'Expense', role: SystemAccount.CostOfGoodsSold, system: true },
  { code: AccountCode.InventoryAdjustment, name: 'Inventory Adjustment', type: 'Expense', role: SystemAccount.InventoryAdjustment, system: true },
  { code: AccountCode.DiscountAllowed, name: 'Discount Allowed', type: 'Expense', role: SystemAccount.DiscountAllowed },
  { code: AccountCode.Rent, name: 'Rent', type: 'Expense' },
  { code: AccountCode.SalariesExpense, name: 'Salaries', type: 'Expense', role: SystemAccount.SalariesExpense, system: true },
  { code: AccountCode.EmployerPayrollTaxExpense, name: 'Employer Payroll Tax', type: 'Expense', role: SystemAccount.EmployerPayrollTaxExpense, system: true },
  { code: AccountCode.Utilities, name: 'Utilities', type: 'Expense' },
  { code: AccountCode.Transport, name: 'Transport', type: 'Expense' },
  { code: AccountCode.BankCharges, name: 'Bank Charges', type: 'Expense', role: SystemAccount.BankCharges, system: true },
  { code: AccountCode.DepreciationExpense, name: 'Depreciation Expense', type: 'Expense', role: SystemAccount.DepreciationExpense, system: true },
  { code: AccountCode.BadDebtsExpense, name: 'Bad and Doubtful Debts', type: 'Expense', role: SystemAccount.BadDebtsExpense, system: true },
  { code: AccountCode.OtherExpenses, name: 'Other Expenses', type: 'Expense' },
  { code: AccountCode.Suspense, name: 'Suspense', type: 'Expense', role: SystemAccount.Suspense, system: true },
];

const OTHER_INCOME: readonly string[] = [
  AccountCode.DiscountReceived,
  AccountCode.BankInterestIncome,
  AccountCode.OtherIncome,
  AccountCode.AssetDisposal,
];

/**
 * Whether an income account is no part of the revenue: discounts and interest received, what the sale of an asset brought or
 * lost, and the rest that no customer paid for goods or work. `group`: under what the business has put it in its chart.
 */
export const isOtherIncome = ({ code, group }: { readonly code: string; readonly group: unknown }): boolean =>
  OTHER_INCOME.includes(code) || group === 'Other Income';
