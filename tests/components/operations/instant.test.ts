/*
 * Tries the two ways to enter a moment, as text with its own offset and by the wall clock of the
 * business, both of which end as a UTC time in ISO form.
 */
import { expect, test, vi } from 'vitest';
import { momentOf, timestamp } from '../../../public/components/operations/instant.ts';

test('a moment needs its offset from UTC and a day that exists', () => {
  const cases = {
    '2027-01-04T10:00:00+05:00': '2027-01-04T05:00:00.000Z',
    ' 2027-01-04T10:00Z ': '2027-01-04T10:00:00.000Z',
    '2027-01-04T00:30:00.5-03:30': '2027-01-04T04:00:00.500Z',
  };
  for (const [typed, moment] of Object.entries(cases)) expect(timestamp(typed)).toBe(moment);
  // In turn: no offset, no time, no date, a day and a month that don't exist, and nothing at all.
  for (const typed of ['2027-01-04T10:00', '2027-01-04', '10:00Z', '2027-02-30T10:00Z', '2027-13-01T10:00Z', null]) {
    expect(() => timestamp(typed), String(typed)).toThrow(/^Enter a /);
  }
});

test('a moment is entered by the clock of the business, wherever the device is, also on the days when clocks change', () => {
  // London has gone forward at 01:00, so 02:30 there is 01:30 UTC; New York has gone back at
  // 02:00, so 03:00 is five hours behind and means 08:00 UTC.
  const entered = {
    'Asia/Karachi': ['2027-01-04T10:00', '2027-01-04T05:00:00.000Z'],
    'Europe/London': ['2027-03-28T02:30', '2027-03-28T01:30:00.000Z'],
    'America/New_York': ['2027-11-07T03:00', '2027-11-07T08:00:00.000Z'],
  };
  for (const [timezone, [clock, moment]] of Object.entries(entered)) {
    vi.stubGlobal('__ZARLEN_ME__', { timezone });
    expect(momentOf(clock), timezone).toBe(moment);
  }
  expect(() => momentOf('')).toThrow('Enter a date and time.');
});
