/*
 * Checks how a local calendar day and a local clock time are turned into exact instants, in zones
 * with odd offsets and on days when the clocks change.
 */
import { expect, test } from 'vitest';
import { atBusinessTime, businessDaySpan, businessTime } from '../../packages/shared/business-day.ts';

// The end is the last millisecond that still belongs to the day, not the start of the next.
// London's day of 29 March lasts 23 hours and that of 25 October 25, so adding 24 hours to the
// start would be wrong.
test.each([
  ['Asia/Karachi', '2026-03-11', '2026-03-10T19:00', '2026-03-11T18:59'],
  ['Asia/Kathmandu', '2026-03-11', '2026-03-10T18:15', '2026-03-11T18:14'],
  ['Pacific/Kiritimati', '2026-03-11', '2026-03-10T10:00', '2026-03-11T09:59'],
  ['Pacific/Pago_Pago', '2026-03-11', '2026-03-11T11:00', '2026-03-12T10:59'],
  ['Europe/London', '2026-03-29', '2026-03-29T00:00', '2026-03-29T22:59'],
  ['Europe/London', '2026-10-25', '2026-10-24T23:00', '2026-10-25T23:59'],
])('in %s the %s lasts from %s to %s', (timezone, day, first, last) => {
  const { start, end } = businessDaySpan(day, timezone);
  expect([start.toISOString(), end.toISOString()]).toEqual([`${first}:00.000Z`, `${last}:59.999Z`]);
});

// Both New York rows fall on one date, before and after the change, so the offset must come from
// the time and not from the date.
test.each([
  ['Asia/Karachi', '2026-12-29T16:00', '+05:00'],
  ['Asia/Kathmandu', '2026-12-29T00:10', '+05:45'],
  ['America/New_York', '2026-11-01T00:30', '-04:00'],
  ['America/New_York', '2026-11-01T09:00', '-05:00'],
  ['Europe/London', '2026-03-29T00:30', '+00:00'],
  ['Europe/London', '2026-03-29T02:30', '+01:00'],
])('the clocks of %s show %s at %s', (timezone, shown, offset) => {
  expect(atBusinessTime(shown, timezone)).toBe(`${shown}:00${offset}`);
});

test('the offset of a clock doesn’t depend on the second', () => {
  const shown = ['16:00:10', '16:00:50'].map((time) => businessTime(new Date(`2026-12-29T${time}Z`), 'Asia/Karachi'));
  expect(shown).toEqual(['2026-12-29T21:00:10+05:00', '2026-12-29T21:00:50+05:00']);
});
