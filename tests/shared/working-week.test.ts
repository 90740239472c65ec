/*
 * Checks that weekly hours survive the shift between the shop's clock and the server's.
 */
import { expect, test } from 'vitest';
import { movedWeek } from '../../public/shared/working-week.ts';

const slot = (weekday: number, starts_time: string, ends_time: string) => ({ weekday, starts_time, ends_time });

test.each([
  ['Karachi', 300, [slot(1, '09:00', '17:00')], [slot(1, '04:00', '12:00')]],
  ['Karachi, early', 300, [slot(0, '03:00', '10:30')], [slot(0, '00:00', '05:30'), slot(6, '22:00', '00:00')]],
  ['New York, late', -300, [slot(6, '14:00', '22:00')], [slot(0, '00:00', '03:00'), slot(6, '19:00', '00:00')]],
  ['a whole day', 345, [slot(2, '00:00', '00:00')], [slot(1, '18:15', '00:00'), slot(2, '00:00', '18:15')]],
  ['two shifts side by side', 300, [slot(1, '08:00', '12:00'), slot(1, '12:00', '16:00')], undefined],
])('hours by the clock of the shop are the same for the server: %s', (_, offset, week, expected) => {
  // Offsets are in minutes. Sunday 03:00 less 300 is Saturday 22:00, so that slot is cut at
  // midnight, with 00:00 as its end.
  const sent = movedWeek(week, -offset);
  if (expected) expect(sent).toEqual(expected);
  // The way back must join cut slots again, yet leave two adjoining shifts apart.
  expect(movedWeek(sent, offset)).toEqual(week);
});
