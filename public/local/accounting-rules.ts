import { publish } from '../shared/publish.ts';

/** One side of a journal entry as forms have it: major units, of which one side is left out or 0. */
export interface RuleLine {
  debit?: string | number | null;
  credit?: string | number | null;
}

/**
 * Rules for amounts in major units with two decimals, and a chart of its own: its codes are not those of the device
 * book's chart. Whatever is posted counts in exact minor units instead.
 * For other pages and the phone application: nothing here calls it.
 */
export interface AccountingRules {
  /** The account of an expense category. */
  EXPENSE_CODE: Readonly<Record<string, string>>;
  COA_SEED: readonly (readonly [code: string, name: string, type: string])[];
  /** Rounds to two decimals, halves upwards; what isn't a number is 0. */
  money2(value: unknown): number;
  /** The totals of an entry that balances; any other is refused. */
  validateJournalLines(lines: readonly RuleLine[]): { debit: number; credit: number };
}

declare global {
  var ZarlenAccountingRules: AccountingRules | undefined;
}

export const accountingRules: AccountingRules = {
  EXPENSE_CODE: {
    rent: '6100',
    utilities: '6200',
    salaries: '6300',
    supplies: '6400',
    marketing: '6500',
    transport: '6600',
    repairs: '6700',
    other: '6900',
  },
  COA_SEED: [
    ['1010', 'Cash in Hand', 'Asset'],
    ['1020', 'Bank', 'Asset'],
    ['1200', 'Accounts Receivable', 'Asset'],
    ['1300', 'Inventory', 'Asset'],
    ['2010', 'Accounts Payable', 'Liability'],
    ['2100', 'Customer Credits', 'Liability'],
    ['2200', 'Tax Payable', 'Liability'],
    ['3010', "Owner's Equity", 'Equity'],
    ['3900', 'Retained Earnings', 'Equity'],
    ['4010', 'Sales Revenue', 'Income'],
    ['4080', 'Sales Discounts', 'Income'],
    ['4090', 'Sales Returns', 'Income'],
    ['5010', 'Cost of Goods Sold', 'Expense'],
    ['6100', 'Rent', 'Expense'],
    ['6200', 'Utilities', 'Expense'],
    ['6300', 'Salaries', 'Expense'],
    ['6400', 'Supplies', 'Expense'],
    ['6500', 'Marketing', 'Expense'],
    ['6600', 'Transport', 'Expense'],
    ['6700', 'Repairs', 'Expense'],
    ['6900', 'Other Expenses', 'Expense'],
  ],
  money2,
  validateJournalLines,
};

export const installAccountingRules = () => publish('ZarlenAccountingRules', accountingRules);

function money2(value: unknown): number {
  const amount = Number(value);
  // Adding 0 makes 0 of a negative zero.
  return Number.isFinite(amount) ? Math.round(amount * 100) / 100 + 0 : 0;
}

function validateJournalLines(lines: readonly RuleLine[]): { debit: number; credit: number } {
  const totals = { debit: 0, credit: 0 };
  for (const line of lines) {
    const [debit, credit] = [money2(line.debit), money2(line.credit)];
    if (debit > 0 && credit > 0) throw new Error('A line cannot have both a debit and a credit');
    if (debit <= 0 && credit <= 0) throw new Error('A line must have a debit or a credit');
    totals.debit += debit;
    totals.credit += credit;
  }
  const [debit, credit] = [money2(totals.debit), money2(totals.credit)];
  if (Math.abs(debit - credit) > 0.005) {
    throw new Error(`Entry is not balanced (debit ${debit} ≠ credit ${credit})`);
  }
  return { debit, credit };
}
