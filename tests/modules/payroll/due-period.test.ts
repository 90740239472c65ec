import { expect, test } from 'vitest';
import { duePeriod } from '../../../public/modules/payroll/due-period.ts';

test('the next wages are for as long as the last ones, and never for the same days', () => {
  const after = (period_start: string, period_end: string, status = 'paid') => {
    const due = duePeriod({ status, period_start, period_end, payment_date: period_end }, '2026-03-10');
    return `${due.period_start} ${due.period_end}`;
  };
  expect(duePeriod(undefined, '2026-02-10')).toMatchObject({ period_start: '2026-02-01', period_end: '2026-02-28' });
  expect(after('2026-01-01', '2026-01-31')).toBe('2026-02-01 2026-02-28');
  expect(after('2026-01-26', '2026-02-25')).toBe('2026-02-26 2026-03-25');
  expect(after('2026-03-01', '2026-03-07')).toBe('2026-03-08 2026-03-14');
  expect(after('2026-03-01', '2026-03-07', 'reversed')).toBe('2026-03-01 2026-03-07');
});
