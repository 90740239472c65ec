/*
 * Checks that the report of a group of businesses is accepted whole or refused with an error.
 * `group` and `report` are a matching pair that passes; each refused case replaces one field of
 * the report and names the message it expects.
 */
import { describe, expect, test } from 'vitest';
import { readConsolidationReport } from '../../public/services/consolidation-result.ts';
import { digest, id } from './recovery/submission-results/answers.ts';

/**
 * The report is measured against this: one source for each member, and accounts with the types
 * given in the chart.
 */
const group = {
  id: id('1'),
  currency: 'PKR',
  members: [{ tenant_id: id('2') }, { tenant_id: id('3') }],
  chart: [
    { code: '1000', type: 'asset' },
    { code: '3000', type: 'equity' },
  ],
};

const source = (tenant: string) => ({ tenant_id: tenant, digest: digest('a'), debit_minor: '5', credit_minor: '5' });
/**
 * With eliminations of zero, the group's sides equal the sources' sides.
 */
const row = (code: string, type: string, debit: string, credit: string) => ({
  code,
  type,
  source_debit_minor: debit,
  source_credit_minor: credit,
  elimination_debit_minor: '0',
  elimination_credit_minor: '0',
  group_debit_minor: debit,
  group_credit_minor: credit,
});
/**
 * Two equations hold here: debit 7 = credit 7, and assets 7 = liabilities 0 + equity 7. An equity
 * of 6 breaks only the second.
 */
const totals = { debit_minor: '7', credit_minor: '7', assets_minor: '7', liabilities_minor: '0', equity_minor: '7' };

const report = {
  group_id: id('1'),
  currency: 'PKR',
  source_digest: digest('a'),
  report_digest: digest('b'),
  consistency: 'per-entity-snapshot',
  reconciled: true,
  statutory_approval: false,
  sources: [source(id('2')), source(id('3'))],
  rows: [row('1000', 'asset', '7', '0'), row('3000', 'equity', '0', '7')],
  totals,
};

const INCOMPLETE =
  'The complete reconciled consolidation report is unavailable. No partial group totals were accepted.';
/**
 * Expected where the totals agree among themselves but the rows don't bear them out, such as 6 of
 * debit against a total of 7. An account with 7 on both sides is refused although the columns
 * still add up to 7. '007' passes as an amount and fails only here, so the sums are compared as
 * text.
 */
const UNBALANCED = 'Group trial balance rows do not reconcile to the reported totals.';

describe('the report of a group', () => {
  test('is given back as it came', () => {
    // `toBe` asks for the very same object, not an equal copy.
    expect(readConsolidationReport(report, group)).toBe(report);
  });

  test.each<[string, object, string]>([
    ['one member twice', { sources: [source(id('2')), source(id('2'))] }, INCOMPLETE],
    ['a member missing', { sources: [source(id('2'))] }, INCOMPLETE],
    ['one account twice', { rows: [report.rows[0], report.rows[0]] }, INCOMPLETE],
    ['an account of another type', { rows: [report.rows[0], row('3000', 'liability', '0', '7')] }, INCOMPLETE],
    ['unequal sides', { totals: { ...totals, credit_minor: '8' } }, INCOMPLETE],
    ['assets that nobody owns', { totals: { ...totals, equity_minor: '6' } }, INCOMPLETE],
    ['a total that is no amount', { totals: { ...totals, period_profit_minor: '1.5' } }, INCOMPLETE],
    ['a total missing', { totals: { debit_minor: '7', credit_minor: '7' } }, INCOMPLETE],
    ['approval that nobody gave', { statutory_approval: true }, INCOMPLETE],
    ['another currency', { currency: 'USD' }, INCOMPLETE],
    [
      'totals written with zeros before them',
      { totals: { ...totals, debit_minor: '007', credit_minor: '007' } },
      UNBALANCED,
    ],
    ['rows that miss the totals', { rows: [row('1000', 'asset', '6', '0'), report.rows[1]] }, UNBALANCED],
    [
      'an account on both sides',
      { rows: [row('1000', 'asset', '7', '7'), row('3000', 'equity', '0', '0')] },
      UNBALANCED,
    ],
  ])('is refused with %s', (_, change, message) => {
    // The spread replaces a field as a whole, so a case that changes one total has to bring the
    // others along.
    expect(() => readConsolidationReport({ ...report, ...change }, group)).toThrow(message);
  });
});
