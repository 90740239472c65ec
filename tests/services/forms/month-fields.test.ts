/*
 * Checks that readMonth takes numbers or names, in English or the given language, and returns an
 * empty text when unsure: "ju" fits both June and July.
 */
import { expect, test } from 'vitest';
import { readMonth } from '../../../public/services/forms/month-fields.ts';

test.each([
  ['2026-12', '2026-12'],
  ['12/2026', '2026-12'],
  ['1.2027', '2027-01'],
  ['January 2027', '2027-01'],
  ['dec 2026', '2026-12'],
  ['دسمبر 2026', '2026-12'],
  ['13/2026', ''],
  ['ju 2026', ''],
  ['12/26', ''],
  ['soon', ''],
])('a month that is typed as %s is read as "%s"', (typed, month) => {
  expect(readMonth(typed, 'ur')).toBe(month);
});
