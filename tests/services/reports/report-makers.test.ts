/*
 * Makes reports from a book of which each case states only a few facts, and compares the rows
 * together with their kind. The helper fills in a plain book, lets a case replace single reads or
 * make them throw, and passes the result through the report maker. Most of the cases concern what
 * a report says when the book and the lists disagree or a figure can't be had. The last two follow
 * tax amounts through a month and read a long ledger from the middle.
 */
import { expect, test } from 'vitest';
import type { CanonicalReader } from '../../../public/local/canonical-reads.ts';
import type { ReportNeeds } from '../../../public/services/reports/report.ts';
import type { ReportKey } from '../../../public/services/reports/report-cards.ts';
import { makeReport } from '../../../public/services/reports/report-makers.ts';
import type { AccountHead, ShellBook } from '../../../public/shared/shell-records.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { cellsOf } from './cells-of.ts';

installPageMoney('PKR');

const cash: AccountHead = { c: '1000', n: 'Cash in Hand', k: 'asset', s: 'Bank & Cash', b: 0, sy: 'chart' };
const rent: AccountHead = { c: '6000', n: 'Rent', k: 'expense', s: 'Operating Expense', b: 0, sy: 'chart' };

/**
 * Debit and credit are the whole balance, the last amount only the movement of the period. That
 * one defaults to the debit, so a case whose result depends on a credit account has to give it, as
 * -1000 for an income of 1000.
 */
const posted = (
  code: string,
  type: string,
  debitMinor: string,
  creditMinor = '0',
  periodNetDebitMinor = debitMinor,
) => ({
  id: code,
  code,
  name: `Account ${code}`,
  type,
  lines: 1,
  debitMinor,
  creditMinor,
  periodNetDebitMinor,
});

/** The rows of a report of a book in which only these things are known. */
function rowsOf(
  key: ReportKey,
  { rows = [posted('1000', 'Asset', '100')], heads = [cash], customers = [], ...reads }: Known = {},
  more: Partial<ReportNeeds> = {},
) {
  // The reads of a case are spread last and so replace the defaults. A read that is neither here
  // nor in the case would fail when called.
  const reader = {
    soldWithoutCost: () => 0,
    financialReport: () => ({ rows }),
    accountBalances: () => [],
    partyPositions: () => [],
    ...reads,
  } as unknown as CanonicalReader;
  // Spread first, so a test can add needs such as late tax but can't change the book, the day or
  // the currency set below.
  const needs: ReportNeeds = {
    ...more,
    read: () => reader,
    D: { accounts: heads, banks: [], customers, suppliers: [] } as Partial<ShellBook> as ShellBook,
    heads,
    currency: 'PKR',
    day: '2026-03-10',
    taxRates: [18],
    month: 'March 2026',
  };
  return cellsOf(makeReport(key, needs));
}

/**
 * Names are checked against the real reader, but results are unknown, so a case may return just
 * the fields its report uses.
 */
interface Known extends Partial<Record<keyof CanonicalReader, () => unknown>> {
  rows?: ReturnType<typeof posted>[];
  heads?: AccountHead[];
  customers?: ShellBook['customers'];
}

/**
 * Returns a function, so the error is thrown when the report reads and not while the table of
 * cases is built. The code is what the cash flow report prints in its second row.
 */
const fail = (message: string, code?: string) => () => {
  throw Object.assign(new Error(message), { code });
};

// In the trial balance, debits of 100 + 25 stand against a credit of 25, hence the difference of
// 1.00. In the balance sheet the income moved by 0 in the period, yet its credit of 500 still
// counts as profit to date. In the profit case the expense of -200 is drawn as 2.00 with a share
// of -20.0%, and 10.00 + 2.00 gives 12.00. A head marked as part of the chart but without a row
// stops the report, while one with no mark is left out.
test.each<[string, ReportKey, Known, unknown]>([
  [
    'a book that is closed has no figures, and no zeros',
    'pl',
    { financialReport: fail('The book is closed.') },
    [['warn', 'This report can’t be shown: The book is closed.']],
  ],
  [
    'an account that the server knows and the book lacks is not taken for empty',
    'tb',
    { heads: [cash, rent] },
    [['warn', 'This report can’t be shown: Canonical report amount is unavailable or inexact']],
  ],
  [
    'an account that was made here a moment ago is left out',
    'coa',
    { heads: [cash, { c: '6001', n: 'Tea', k: 'expense', s: '', b: 0 }] },
    [
      ['grp', 'ASSET', '', '', ''],
      ['row', '1000', 'Cash in Hand', 'Bank & Cash', '1.00'],
    ],
  ],
  [
    'accounts that only the book knows count too, and a trial balance says that it is none',
    'tb',
    { rows: [posted('1000', 'Asset', '100'), posted('1300', 'Asset', '25'), posted('4000', 'Income', '0', '25')] },
    [
      ['row', '1000', 'Cash in Hand', '1.00', '—'],
      ['row', '1300', 'Account 1300', '0.25', '—'],
      ['row', '4000', 'Account 4000', '—', '0.25'],
      [
        ...['warn', '—'],
        '⚠ OUT OF BALANCE — debits and credits differ by 1.00. Investigate before trusting this report.',
        ...['—', '—'],
      ],
      ['total', '', 'Totals', '1.25', '0.25'],
    ],
  ],
  [
    'openings are part of the balance sheet and not of the result',
    'bs',
    { rows: [posted('1000', 'Asset', '500'), posted('4000', 'Income', '0', '500', '0')] },
    expect.arrayContaining([
      ['row', 'Profit to date (not yet in retained earnings)', '5.00'],
      ['total', 'Liabilities + Equity', '5.00'],
    ]),
  ],
  [
    'stock that was found in a count adds to the profit',
    'pl',
    {
      heads: [],
      rows: [posted('4000', 'Income', '0', '1000', '-1000'), posted('5100', 'Expense', '0', '200', '-200')],
    },
    [
      ['row', 'Revenue', '10.00', '100.0%'],
      ['row', 'Cost of Goods Sold', '—', '0.0%'],
      ['total', 'Gross Profit', '10.00', '100.0%'],
      ['row', 'Account 5100', '2.00', '-20.0%'],
      ['total', 'Net Profit', '12.00', '120.0%'],
    ],
  ],
  [
    'a payment whose purpose is not proven only takes the cash flow',
    'cf',
    { cashFlow: fail('Two payments need review.', 'CASH_FLOW_CLASSIFICATION_REQUIRED') },
    [
      ['warn', 'Cash flow unavailable: Two payments need review.', '—', '—', '—'],
      ['warn', 'Code CASH_FLOW_CLASSIFICATION_REQUIRED · other reports are unaffected', '', '', ''],
    ],
  ],
  [
    'a customer whom the server does not know yet has no statement',
    'cstmt',
    { customers: [{ c: 'C1', n: 'Ayesha' }] },
    [['warn', '—', 'Pending sync: party not saved on the server yet', '—', '—', '—']],
  ],
])('%s', (_name, key, known, rows) => {
  expect(rowsOf(key, known)).toEqual(rows);
});

test('what was paid to the state is what left the till, also where the tax of suppliers was cleared with it', () => {
  const movements: Readonly<Record<string, object[]>> = {
    2100: [
      { sourceType: 'sale', netMinor: -9_000 },
      { sourceType: 'manual', netMinor: 9_000 },
    ],
    // Services owe theirs to the province.
    2105: [
      { sourceType: 'sale', netMinor: -1_000 },
      { sourceType: 'manual', netMinor: 1_000 },
    ],
    1300: [
      { sourceType: 'purchase', netMinor: 4000 },
      { sourceType: 'manual', netMinor: -4000 },
    ],
  };
  // The casts are needed because the type of the reads above allows no parameters, while these two
  // answer by code and by side.
  const accountMovements = ((code: string) => movements[code]) as () => unknown;
  const taxAccounts = ((side: string) => (side === 'output' ? ['2100', '2105'] : ['1300'])) as () => unknown;
  const rows = rowsOf('tax-sum', { accountMovements, taxAccounts, accountBalanceByCode: () => 0 });
  // Sales tax is 90.00 + 10.00 = 100.00, and 40.00 of suppliers' tax leaves 60.00 due. The manual
  // entries clear 9000 + 1000 of output against 4000 of input, so 6000 left the till and nothing
  // remains.
  expect(rows.map((cells) => cells.at(-1))).toEqual(['100.00', '90.00', '10.00', '40.00', '60.00', '60.00', '0.00']);
  // Of these, the two of March count and the one of April doesn't. Output rises by 18.00 to 118.00
  // and input by 3.00 to 43.00, which leaves 75.00.
  const lateTax = [
    { counts_on: '2026-03-01', code: '2100', net_minor: '-1800' },
    { counts_on: '2026-03-01', code: '1300', net_minor: '300' },
    { counts_on: '2026-04-01', code: '1300', net_minor: '500' },
  ];
  const withLate = rowsOf('tax-sum', { accountMovements, taxAccounts, accountBalanceByCode: () => 0 }, { lateTax });
  expect(withLate.map((cells) => cells.at(-1)).slice(0, 5)).toEqual(['118.00', '108.00', '10.00', '43.00', '75.00']);
});

test('each posting of the general ledger stands under its own account, wherever somebody looks first', () => {
  // Makes a posting when its place is asked for, and the date carries account and place, so a row
  // under the wrong account shows at once.
  const postings = (code: string) => ({
    at: (place: number) => ({ date: `${code}/${place}`, debitMinor: '0', creditMinor: '0', balanceMinor: '0' }),
  });
  const reader = {
    financialReport: () => ({ rows: ['1000', '1300'].map((code) => ({ ...posted(code, 'Asset', '0'), lines: 500 })) }),
    accountBalances: () => [],
    accountPostings: postings,
  } as unknown as CanonicalReader;
  const needs = { read: () => reader, heads: [cash], currency: 'PKR', day: '2026-03-10' } as unknown as ReportNeeds;
  const { rows } = makeReport('gl', needs);
  const firstCells = (some: typeof rows) => some.map(({ c: [cell] }) => cell);
  // Rows from the middle are read before any others, so they can't depend on earlier ones having
  // been made. Account 1000 takes 502 rows: its heading at 0, postings at 1 to 500 and a blank at
  // 501. Row 500 is therefore posting 499, and the next heading stands at 502.
  expect(firstCells(rows.slice(500, 505))).toEqual(['1000/499', '', '1300', '1300/0', '1300/1']);
  const own = (code: string) => [code, ...Array.from({ length: 500 }, (_, at) => `${code}/${at}`), ''];
  expect(firstCells(rows)).toEqual([...own('1000'), ...own('1300')]);
  // The rows must also survive being written as JSON, with the same content as when they are
  // walked one by one.
  expect(JSON.parse(JSON.stringify(rows))).toEqual([...rows]);
});
