/*
 * Builds one month's board pack from ledger rows, the month before and a cash flow, then compares
 * each section with figures worked out by hand. `march`, `february` and `flow` agree with one
 * another; later tests copy them with one or more figures changed to see the checks turn false or
 * the build refuse. Results are bigint minor units, except for the percentage changes, which are
 * plain numbers.
 */
import { expect, test } from 'vitest';
import type { FinancialReport, ReportRow } from '../../../packages/database/reads/ledger-report.ts';
import { boardPack, type CashFlowReport } from '../../../public/services/reports/board-pack.ts';

const SUBTYPES: Record<string, string> = {
  1000: 'Bank & Cash',
  1100: 'Accounts Receivable',
  1200: 'Inventory',
  2000: 'Accounts Payable',
  5000: 'Cost of Sales',
};
/**
 * A code without a subtype gives an empty string, which sends its account to the "other" groups:
 * 1500 to other assets and 2100 to other liabilities.
 */
const subtype = (code: string) => SUBTYPES[code] ?? '';

/** An account whose whole balance moved in the month: debits above zero. */
const row = (code: string, type: string, net: number): ReportRow => ({
  id: code,
  code,
  name: `Account ${code}`,
  type,
  lines: 1,
  periodNetDebitMinor: String(net),
  debitMinor: String(Math.max(net, 0)),
  creditMinor: String(Math.max(-net, 0)),
  netDebitMinor: '0',
  netCreditMinor: '0',
});

/**
 * The totals are given apart from the rows and not summed from them, so a test can make the two
 * disagree.
 */
const report = (rows: ReportRow[], [revenue, expenses, net]: number[]): FinancialReport => ({
  currency: 'PKR',
  asOf: '2026-03-31',
  rows,
  totalDebitMinor: '0',
  totalCreditMinor: '0',
  differenceMinor: '0',
  balanced: true,
  revenueMinor: String(revenue),
  otherIncomeMinor: '0',
  expensesMinor: String(expenses),
  netMinor: String(net),
});

/**
 * The rows add up to zero: 1300 of assets and 600 of expenses against 1900 of credits. Keep that
 * when changing a row. One type is written 'asset' and must still count as an asset.
 */
const march = report(
  [
    row('1000', 'Asset', 700),
    row('1100', 'Asset', 300),
    row('1200', 'asset', 250),
    row('1500', 'Asset', 50),
    row('2000', 'Liability', -200),
    row('2100', 'Liability', -40),
    row('3000', 'Equity', -660),
    row('4000', 'Revenue', -1000),
    row('5000', 'Expense', 400),
    row('6000', 'Expense', 50),
    row('6100', 'Expense', 0),
    row('6200', 'Expense', 150),
  ],
  [1000, 600, 400],
);
const february = report([row('4000', 'Income', -3000)], [3000, 0, 3000]);
/**
 * Opening 100 plus 800 in and 200 out gives 700, the balance of the cash account. The two missing
 * bands are expected as zeros.
 */
const flow: CashFlowReport = {
  openingMinor: 100,
  closingMinor: 700,
  Operating: { inflowMinor: 800, outflowMinor: 200 },
};

test('the pack shows the month, its change and where the statements agree', () => {
  const pack = boardPack.build({ report: march, previous: february, flow, subtype });
  // Gross is 1000 less 400, and net is that less 200 of other expenses. The list runs from the
  // largest amount down and leaves out cost of sales and the account that didn't move.
  expect(pack.pl).toEqual({
    sales: 1000n,
    cogs: 400n,
    gross: 600n,
    other: 0n,
    opex: 200n,
    net: 400n,
    expenses: [
      { code: '6200', name: 'Account 6200', amount: 150n },
      { code: '6000', name: 'Account 6000', amount: 50n },
    ],
    agrees: true,
  });
  // Profit joins capital to make equity, 660 + 400 = 1060, and with 240 of liabilities that meets
  // the assets of 1300.
  expect(pack.bs).toEqual({
    cash: 700n,
    receivable: 300n,
    stock: 250n,
    otherAssets: 50n,
    payable: 200n,
    otherLiabilities: 40n,
    capital: 660n,
    profitToDate: 400n,
    totalAssets: 1300n,
    totalLiabilities: 240n,
    equity: 1060n,
    balanced: true,
  });
  expect(pack.cash.bands).toEqual([
    { name: 'Operating', inflow: 800n, outflow: 200n },
    { name: 'Investing', inflow: 0n, outflow: 0n },
    { name: 'Financing', inflow: 0n, outflow: 0n },
  ]);
  expect(pack.summary).toEqual({
    sales: 1000n,
    salesChange: -66.6,
    net: 400n,
    netChange: -86.6,
    cash: 700n,
    cashMovement: 600n,
    owedToUs: 300n,
    weOwe: 200n,
  });
  expect(Object.values(pack.checks)).toEqual([true, true, true, true]);
});

test('figures that disagree are shown as they are, and flagged', () => {
  // Dropping the first row removes the cash account, so assets no longer cover the other side. The
  // net total is off by one and so is the closing cash, yet the pack is still built and its net
  // comes from the rows.
  const { pl, checks } = boardPack.build({
    report: { ...march, netMinor: '401', rows: march.rows.slice(1) },
    previous: february,
    flow: { ...flow, closingMinor: 699 },
    subtype,
  });
  expect(pl.net).toBe(400n);
  expect(Object.values(checks)).toEqual([false, false, false, false]);
});

test('a ledger that is not balanced, or a figure that is not exact, gives no pack', () => {
  const input = { report: march, previous: february, flow, subtype };
  const unbalanced = { ...march, balanced: false };
  const damaged = { ...march, rows: [{ ...row('6100', 'Expense', 0), periodNetDebitMinor: ' 1.5 ' }] };
  // A missing month before is refused like an unbalanced one. The damaged amount is quoted without
  // its surrounding blanks.
  for (const [change, refusal] of [
    [{ report: unbalanced }, 'The ledger for this month is not balanced'],
    [{ previous: null }, 'The ledger for the month before is not balanced'],
    [{ report: damaged }, 'Not an exact minor amount: 1.5'],
    [{ flow: null }, 'Not an exact minor amount: '],
  ] as const) {
    expect(() => boardPack.build({ ...input, ...change })).toThrow(refusal);
  }
});

test('changes are cut, not rounded, and amounts are written exactly', () => {
  const changes = [
    [2, 3],
    [1, 3],
    [5, -4],
    [100, 100],
    [7, 0],
  ] as const;
  // The change is divided by the size of the earlier value: from -4 to 5 is 9 of 4, or 225. From 3
  // to 1 is -66.66…, cut to -66.6, where rounding would give -66.7. An earlier zero gives null.
  expect(changes.map(([now, before]) => boardPack.change(now, before))).toEqual([-33.3, -66.6, 225, 0, null]);
  const amounts = [
    [5, 2],
    [-12345n, 2],
    [' 1250 ', 0],
    ['-0', 2],
  ] as const;
  // The exponent sets the number of decimals, so 5 is padded to '0.05' at two and '1250' stays
  // whole at none. Negative zero loses its sign.
  expect(amounts.map(([minor, exponent]) => boardPack.decimal(minor, exponent))).toEqual([
    '0.05',
    '-123.45',
    '1250',
    '0.00',
  ]);
});
