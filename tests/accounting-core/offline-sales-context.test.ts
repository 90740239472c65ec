/*
 * Checks how stored rows are screened before use offline: tax rules and services by a yes or no,
 * fiscal periods by a normalised object or null. The tax cases each lay a small change over one
 * valid rule, so a refusal can be traced to that change.
 */
import { expect, test } from 'vitest';
import { isServiceRow, isTaxRule, readFiscalPeriod } from '../../packages/accounting-core/offline-sales-context.ts';

const rule = { tax_code: 'STD', rate_ppm: '170000', mode: 'exclusive', valid_from: '2026-01-01', valid_to: null };

// The edges are tested from both sides: 1000000 ppm (100%) passes and 1000001 fails; a rule ending
// on its first day passes, one ending the day before fails. 2026-02-30 has the right shape but is
// no calendar day.
test.each([
  [true, {}],
  [true, { rate_ppm: 1_000_000, valid_to: '2026-01-01', review_state: 'outdated', review_required: true }],
  [false, { valid_to: '2025-12-31' }],
  [false, { valid_from: '2026-02-30' }],
  [false, { rate_ppm: '1000001' }],
  [false, { rate_ppm: '17.5' }],
  [false, { tax_code: 'X'.repeat(33) }],
  [false, { tax_code: 'std' }],
  [false, { mode: 'gross' }],
  [false, { review_state: 'new' }],
])('a tax rule is kept only when it can be applied: %s for %j', (isRule, change) => {
  expect(isTaxRule({ ...rule, ...change })).toBe(isRule);
});

test('periods are read in either spelling, services with an exact price', () => {
  const period = { start: '2026-01-01', end: '2026-01-31', status: 'closed' };
  expect(readFiscalPeriod({ start_date: period.start, end_date: period.end, status: 'closed' })).toEqual(period);
  expect(readFiscalPeriod({ startDate: period.start, endDate: period.end, status: 'closed' })).toEqual(period);
  expect(readFiscalPeriod({ start_date: period.start, status: 'closed' })).toBeNull();

  const service = { id: 'sewing', price_exact: '420.50', currency: 'PKR' };
  // A price must arrive as decimal text; the number 420.5 is refused although its value is the
  // same.
  expect([service, { ...service, price_exact: 420.5 }, { ...service, price_exact: 'free' }].map(isServiceRow)).toEqual([
    true,
    false,
    false,
  ]);
});
