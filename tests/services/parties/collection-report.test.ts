/*
 * Checks that readCollectionReport accepts a report only when its parts prove each other: each
 * row's due amounts must make the row's total, and the report's amounts its control total. Amounts
 * are compared by value but handed on as they were written.
 */
import { beforeAll, expect, test } from 'vitest';
import { readCollectionReport } from '../../../public/services/parties/collection-report.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

beforeAll(() => void installPageMoney('PKR'));

/**
 * 4 + 6.5 + 0 + 0.00 makes 10.50.
 */
const row = (more: object = {}) => ({
  supplier_id: 's1',
  supplier_name: 'Karim Mills',
  total: '10.50',
  overdue: '4',
  due_today: '6.5',
  upcoming: '0',
  no_due_date: '0.00',
  oldest_due_date: '2026-03-01',
  newest_due_date: null,
  ...more,
});
/**
 * 4 + 6.50 − 2 makes 8.5. Only the unclassified amount may be negative.
 */
const report = (more: object = {}) => ({
  as_of: '2026-03-10',
  currency: 'PKR',
  total_payable: '8.5',
  overdue: '4',
  due_today: '6.50',
  upcoming: '0',
  no_due_date: '0',
  unclassified: '-2',
  party_balances: [{ id: 's1', balance: '8.50' }],
  rows: [row()],
  ...more,
});

test('a report whose sums agree is read, however its amounts are written', () => {
  const read = readCollectionReport(report(), 'PKR', true);
  expect(read).toMatchObject({ total: '8.5', unclassified: '-2', balances: { s1: '8.50' } });
  expect(read.rows).toEqual([expect.objectContaining({ id: 's1', name: 'Karim Mills', total: '10.50' })]);
});

// Some wrong reports still add up, so that the sign alone refuses them: 11 + 6.5 + 0 − 7 is 10.50,
// and 4 + 6.5 − 1 − 1 is 8.5.
test.each([
  [{ currency: 'USD' }, 'differs from this business'],
  [{ as_of: '2026-02-30' }, 'The report date is unavailable'],
  [{ upcoming: '-1', unclassified: '-1' }, 'Report due amounts cannot be negative'],
  [{ unclassified: '-1.99' }, 'The report control total does not agree'],
  [{ overdue: '4.001' }, 'not an exact decimal'],
  [{ rows: [row(), row()] }, 'invalid or duplicate party identity'],
  [{ rows: [row({ total: '10.49' })] }, 'Party due amounts do not agree'],
  [{ rows: [row({ upcoming: null })] }, 'Party due amounts are incomplete'],
  [{ rows: [row({ overdue: '11', no_due_date: '-7' })] }, 'Party due amounts cannot be negative'],
  [{ rows: [row({ newest_due_date: 'soon' })] }, 'A party due date is invalid'],
])('nothing is shown of a report with %j', (wrong, reason) => {
  expect(() => readCollectionReport(report(wrong), 'PKR', true)).toThrow(reason);
});
