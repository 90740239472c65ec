// @vitest-environment happy-dom
import { beforeAll, expect, test } from 'vitest';
import { getPresetRange } from '../../../public/modules/ledger/profit-and-loss.ts';
import { reportMoney } from '../../../public/modules/ledger/report-money.ts';
import type { StatementScope } from '../../../public/modules/ledger/statement-scope.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

// Vitest takes a function returned from beforeAll for a teardown; void makes sure that nothing is
// returned.
beforeAll(() => void installPageMoney('PKR'));

const ledger = { source: 'ledger', canonical: true, currency: 'PKR' };
const cash = { id: 'cash', code: '1000', name: 'Cash', type: 'Asset' };
const day = { as_of: '2026-11-30' };
const month = { from: '2026-11-01', to: '2026-11-30' };

/**
 * Each statement agrees with itself and with its scope, so a case below can spoil one part and be
 * refused for that part alone. Amounts are strings with two decimals.
 */
const STATEMENTS = {
  tb: {
    ...ledger,
    ...day,
    balanced: true,
    totD: '50.00',
    totC: '50.00',
    difference: '0.00',
    rows: [{ ...cash, d: '50.00', c: '0.00', net_debit: '50.00', net_credit: '0.00' }],
  },
  bs: {
    ...ledger,
    ...day,
    balanced: true,
    retained_brought_forward: '0.00',
    groups: { Asset: [{ ...cash, balance: '50.00' }], Liability: [], Equity: [] },
    totals: { A: '50.00', LE: '50.00', net: '50.00' },
  },
  pl: {
    ...ledger,
    ...month,
    income_total: '50.00',
    expense: '0.00',
    net: '50.00',
    groups: { Income: [], Expense: [] },
    summary: { gross_sales: '50.00', discounts: null, returns: '0.00', cogs: '0.00', gross_profit: '50.00' },
  },
  gl: {
    ...ledger,
    account: cash,
    opening_balance: '0.00',
    totals: { debit: '50.00', credit: '0.00', closing_balance: '50.00' },
    rows: [{ date: '2026-11-02', entry_id: 'JE-1', debit: '50.00', credit: '0.00', balance: '50.00' }],
  },
} as const;

const SCOPES: Readonly<Record<keyof typeof STATEMENTS, StatementScope>> = { tb: day, bs: day, pl: month, gl: month };

// The middle column is spread over a good statement and replaces whole fields. A totC of 40.00 is
// refused twice: once with the difference still 0.00, and once with the right difference of 10.00,
// because balanced still says true. An amount given as the number 50 counts as missing.
test.each([
  ['tb', { currency: 'USD' }, 'Canonical report currency does not match this business'],
  ['tb', { canonical: 'true' }, 'Canonical report currency does not match this business'],
  ['tb', { as_of: '2026-11-29' }, 'Report date does not match the selected date'],
  ['tb', { balanced: 'true' }, 'Report balance status is unavailable'],
  ['tb', { totC: '40.00' }, 'Trial balance status is inconsistent'],
  ['tb', { totC: '40.00', difference: '10.00' }, 'Trial balance status is inconsistent'],
  ['tb', { totD: '50.000' }, 'Financial amount exceeds its currency precision'],
  ['tb', { rows: [{ ...cash, d: 50 }] }, 'Required financial amount is unavailable'],
  ['bs', { balanced: false }, 'Balance sheet status is inconsistent'],
  ['pl', { from: null }, 'Report dates do not match the selected period'],
  ['gl', { account: { ...cash, id: 'bank' } }, 'Ledger account does not match the selected account'],
  ['gl', { rows: [{ date: '2026-12-01' }] }, 'Journal date does not match the selected period'],
] as const)('a statement %s with %o shows no figure', (kind, wrong, refusal) => {
  // The untouched statement has to pass first. Otherwise the refusal below could come from the
  // fixture and not from the spoiled field.
  const figure = reportMoney(STATEMENTS[kind], kind, SCOPES[kind], 'cash');
  expect(figure('1250.50')).toBe('1,250.50');
  expect(() => reportMoney({ ...STATEMENTS[kind], ...wrong }, kind, SCOPES[kind], 'cash')).toThrow(refusal);
});

// The awkward ends of the calendar: from 31 March, last month ends on 28 February; from January it
// lies in the year before; and this year stops at today, not at 31 December.
test.each([
  ['2026-03-31', 'Last Month', { from: '2026-02-01', to: '2026-02-28' }],
  ['2026-01-05', 'Last Month', { from: '2025-12-01', to: '2025-12-31' }],
  ['2026-03-31', 'This Year', { from: '2026-01-01', to: '2026-03-31' }],
] as const)('on %s, "%s" is %o', (today, preset, range) => {
  expect(getPresetRange(preset, today)).toEqual(range);
});
