import { expect, test } from 'vitest';
import { timestamp } from '../../../public/components/operations/instant.ts';

test('a moment needs its offset from UTC and a day that exists', () => {
  const cases = {
    '2027-01-04T10:00:00+05:00': '2027-01-04T05:00:00.000Z',
    ' 2027-01-04T10:00Z ': '2027-01-04T10:00:00.000Z',
    '2027-01-04T00:30:00.5-03:30': '2027-01-04T04:00:00.500Z',
  };
  for (const [typed, moment] of Object.entries(cases)) expect(timestamp(typed)).toBe(moment);
  for (const typed of ['2027-01-04T10:00', '2027-01-04', '10:00Z', '2027-02-30T10:00Z', '2027-13-01T10:00Z', null]) {
    expect(() => timestamp(typed), String(typed)).toThrow(/^Enter a /);
  }
});
