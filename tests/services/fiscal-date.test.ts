/*
 * Checks which calendar day a moment falls on in a time zone, and the counting of days.
 */
import { expect, test, vi } from 'vitest';
import { addCalendarDays, fiscalToday } from '../../public/services/fiscal-date.ts';

test.each([
  ['Asia/Karachi', '2024-03-02'],
  ['America/New_York', '2024-03-01'],
  ['Nowhere/Land', '2024-03-01'],
])('at half past eight in the evening, UTC, it is in %s the %s', (zone, day) => {
  // Months count from 0, so 2 is March. Karachi is five hours ahead, at 01:30 on the next day; an
  // unknown zone falls back to UTC.
  expect(fiscalToday(Date.UTC(2024, 2, 1, 20, 30), zone)).toBe(day);
});

test.each([
  ['2024-01-31', 30, '2024-03-01'],
  ['2024-03-01', -1, '2024-02-29'],
  ['2024-12-31', 1, '2025-01-01'],
  ['2024-02-30', undefined, '2024-03-01'],
])('%s and %s days is %s', (day, days, result) => {
  // Leaving out the days adds none, but 30 February still rolls over to 1 March.
  expect(addCalendarDays(day, days)).toBe(result);
});

test('today is the date of the business that is signed in', () => {
  const evening = Date.UTC(2024, 2, 1, 20, 30);
  expect(fiscalToday(evening)).toBe('2024-03-01');
  vi.stubGlobal('__ZARLEN_ME__', { timezone: 'Asia/Karachi' });
  expect(fiscalToday(evening)).toBe('2024-03-02');
  vi.unstubAllGlobals();
});
