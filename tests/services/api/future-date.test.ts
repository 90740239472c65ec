/*
 * Pins the date taken from a request body: entry_date goes before date, a value not written as
 * YYYY-MM-DD is passed over, and null means none.
 */
import { expect, test } from 'vitest';
import { createFutureDate } from '../../../public/services/api/future-date.ts';

test.each([
  [{ date: '2030-01-06', entry_date: '2030-01-05' }, '2030-01-05'],
  [{ sale_date: '5/1/2030', date: '2030-01-06' }, '2030-01-06'],
  [{ date: '2030-01-06T10:00:00Z' }, null],
  [{ note: '2030-01-06' }, null],
  ['{"date":"2030-01-06"}', null],
  [undefined, null],
])('%j is posted on %s', (body, date) => {
  expect(createFutureDate().dateOf(body)).toBe(date);
});
