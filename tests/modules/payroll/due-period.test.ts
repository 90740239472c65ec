/*
 * Checks how the next wage period is derived from earlier runs, which are written as short strings
 * with the latest first. The next period starts the day after the last run that counts and has the
 * same kind of length, a week or a month. Cancelled and reversed runs do not count, so their days
 * can be proposed again.
 */
import { expect, test } from 'vitest';
import { duePeriod } from '../../../public/modules/payroll/due-period.ts';

test('the next wages are for as long as the last ones, and never for the same days', () => {
  /** Runs as `status from to`, the latest first. */
  const after = (...runs: string[]) => {
    const known = runs.map((run) => {
      const [status = '', period_start = '', period_end = ''] = run.split(' ');
      return { status, period_start, period_end, payment_date: period_end };
    });
    // The day given here decides when no run is known: 10 February yields the whole of February.
    const due = duePeriod(known, '2026-02-10');
    return `${due.period_start} ${due.period_end}`;
  };
  expect(after()).toBe('2026-02-01 2026-02-28');
  expect(after('paid 2026-01-01 2026-01-31')).toBe('2026-02-01 2026-02-28');
  expect(after('paid 2026-01-26 2026-02-25')).toBe('2026-02-26 2026-03-25');
  expect(after('paid 2025-12-30 2026-01-29'), 'February has no 29th').toBe('2026-01-30 2026-02-28');
  // The run began on a 30th, so the next one ends on a 29th, although February cut this one short
  // at the 28th.
  expect(after('paid 2026-01-30 2026-02-28')).toBe('2026-03-01 2026-03-29');
  expect(after('paid 2026-03-01 2026-03-29')).toBe('2026-03-30 2026-04-29');
  expect(after('paid 2026-02-01 2026-02-28')).toBe('2026-03-01 2026-03-31');
  expect(after('paid 2026-03-01 2026-03-07')).toBe('2026-03-08 2026-03-14');
  expect(after('approved 2026-03-01 2026-03-31', 'paid 2026-02-01 2026-02-28')).toBe('2026-03-01 2026-03-31');
  const mistyped = '2026-03-01 2026-04-30';
  expect(after(`cancelled ${mistyped}`, 'posted 2026-03-01 2026-03-31')).toBe('2026-04-01 2026-04-30');
  expect(after(`reversed ${mistyped}`, 'posted 2026-03-01 2026-03-31')).toBe('2026-04-01 2026-04-30');
  expect(after('reversed 2026-03-01 2026-03-31', 'paid 2026-02-01 2026-02-28')).toBe('2026-03-01 2026-03-31');
  expect(after('paid 2026-03-01 2026-03-31', 'reversed 2026-01-01 2026-01-31'), 'a trial').toBe(
    '2026-04-01 2026-04-30',
  );
});
