/*
 * Builds an expense breakdown from a small ledger with the shared function, then has the
 * dashboard's reader accept it whole and refuse it with one thing changed. As producer and reader
 * are tested together, a change to the shape or sums of either shows up here.
 */
import { expect, test } from 'vitest';
import { dashboardExpenses } from '../../../public/services/reports/dashboard-expenses.ts';
import { expensesOf } from '../../../public/shared/expense-breakdown.ts';

/**
 * The net is debit less credit unless given. Account 6100 gives its own: 3800 debited, of which
 * 3000 count as spent.
 */
const account = (code: string, type: string, debit: bigint, credit: bigint, net = debit - credit) => ({
  id: `id-${code}`,
  code,
  name: code,
  type,
  debit,
  credit,
  net,
});
const posted = [
  account('4000', 'Income', 0n, 100_000n),
  account('5000', 'Expense', 12_000n, 0n),
  account('5100', 'Expense', 700n, 0n),
  // 800 of it were brought into the book when it began.
  account('6100', 'Expense', 3_800n, 0n, 3_000n),
  account('6900', 'Expense', 500n, 0n),
];
const whole = {
  source: 'ledger',
  as_of: '2026-03-31',
  currency: 'PKR',
  ...expensesOf(posted, (code) => (code === '5100' ? 'Cost of Sales' : undefined)),
};
const [first, ...others] = whole.accounts;

test('what was spent adds up by account and band, without what the business brought into its book', () => {
  // Cost of sales is 12000 + 700 = 12700 and the total 12700 + 3000 + 500 = 16200. Gross profit is
  // 100000 - 12700 = 87300, and taking off 3000 and 500 leaves 83800.
  expect(dashboardExpenses.read(whole, 'PKR')).toMatchObject({
    total_minor: '16200',
    cogs_minor: '12700',
    operating_minor: '3000',
    other_minor: '500',
    net_revenue_minor: '100000',
    gross_profit_minor: '87300',
    net_profit_minor: '83800',
  });
});

// Each fault replaces fields of the sound breakdown, and the sentence tells which check caught it.
// A total of the right value is still refused as a number, because amounts travel as strings.
test.each([
  ['of another business', { currency: 'USD' }, 'Expense figures are unavailable for this business.'],
  ['of a part of its time', { from: '2026-01-01' }, 'Expense figures are unavailable for this business.'],
  ['with a rounded amount', { total_minor: 16200 }, 'Expense figures are incomplete.'],
  ['with an account twice', { accounts: [first, first] }, 'Expense account evidence is incomplete.'],
  [
    'with an account that is a paisa off',
    { accounts: [{ ...first, debit_minor: '12001' }, ...others] },
    'Expense account does not reconcile.',
  ],
  ['without one of its accounts', { accounts: others }, 'Expense categories do not reconcile.'],
  ['with another profit', { net_profit_minor: '1' }, 'Expense totals do not reconcile.'],
])('a breakdown %s is never shown', (_name, fault, sentence) => {
  expect(() => dashboardExpenses.read({ ...whole, ...fault }, 'PKR')).toThrow(sentence);
});
