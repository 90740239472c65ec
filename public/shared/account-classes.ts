import type { AccountClass } from './shell-records.ts';

interface ClassOfAccounts {
  label: string;
  /** Where the codes of the class begin. */
  base: number;
  /** The sub-classes under which reports group its accounts. */
  sub: readonly string[];
}

/** Chosen when the account of a loan is opened. */
export const LOAN_ACCOUNT = 'Long-term Loan';
export const FIXED_ASSETS = 'Fixed Asset';

/** Older accounts have no class for a loan: their name tells. */
export const isLoanAccount = (sub: unknown, name: string): boolean => sub === LOAN_ACCOUNT || LOAN_NAME.test(name);
const LOAN_NAME = /\b(?:loans?|borrow\w*|financ\w*|mortgage|lend\w*|[qk]ar[zj]\w*)\b|قرض|(?<!\p{L})لون(?!\p{L})/iu;

export const CLS: Readonly<Record<AccountClass, ClassOfAccounts>> = {
  asset: {
    label: 'Asset',
    base: 1000,
    sub: ['Bank & Cash', 'Accounts Receivable', 'Inventory', FIXED_ASSETS, 'Other Current Asset'],
  },
  liability: {
    label: 'Liability',
    base: 2000,
    sub: ['Accounts Payable', 'Tax Payable', 'Accrued Expense', LOAN_ACCOUNT],
  },
  equity: { label: 'Equity', base: 3000, sub: ['Capital', 'Drawings', 'Retained Earnings', 'Reserves'] },
  revenue: { label: 'Revenue', base: 4000, sub: ['Sales', 'Service Income', 'Other Income'] },
  expense: {
    label: 'Expense',
    base: 5000,
    sub: ['Cost of Sales', 'Operating Expense', 'Payroll Expense', 'Depreciation', 'Financial Charges'],
  },
};

export const CLS_TO_SERVER_TYPE: Readonly<Record<AccountClass, string>> = {
  asset: 'Asset',
  liability: 'Liability',
  equity: 'Equity',
  revenue: 'Income',
  expense: 'Expense',
};

const CLASSES = new Map(Object.entries(CLS_TO_SERVER_TYPE).map(([kind, type]) => [type, kind as AccountClass]));

/** Fails for a type that no chart has. */
export function classOfType(type: string): AccountClass {
  const kind = CLASSES.get(type);
  if (kind) return kind;
  throw new Error('Canonical report account metadata is incomplete');
}
