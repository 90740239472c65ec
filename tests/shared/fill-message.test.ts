/*
 * Checks that counts are put into messages and that English wording turns singular for exactly
 * one.
 */
import { expect, test } from 'vitest';
import { fillMessage } from '../../public/shared/fill-message.ts';

test.each<[message: string, count: string | number, told: string]>([
  ['{count} items require replenishment', 1, '1 item requires replenishment'],
  ['{count} items require replenishment', 2, '2 items require replenishment'],
  ['{count} row(s) were not imported:', '1', '1 row was not imported:'],
  ['{count} row(s) were not imported:', 0, '0 rows were not imported:'],
  ['Wait {count} minutes. {count} journal entries', 1, 'Wait 1 minute. 1 journal entry'],
  ['{count} has items, {count} of them here', 1, '1 has items, 1 of them here'],
])('one thing is written as one: %s with %s', (message, count, told) => {
  // The count may be text or a number. Words such as "has" and "of" after it stay untouched.
  expect(fillMessage(message, message, { count })).toBe(told);
  // A second text made up of placeholders must yield digits alone, without English words.
  expect(fillMessage(message, '{count}'.repeat(message.split('{').length - 1), { count })).toMatch(/^\d+$/);
});
