/*
 * Checks which sentence people get to read in place of a raw error, one row for each kind of
 * message.
 */
import { expect, test } from 'vitest';
import { reasonOf } from '../../public/shared/reason-of.ts';

test.each([
  [new Error('The period is closed'), 'The period is closed'],
  [new Error('HTTP 503'), 'Try again.'],
  [new Error('HTTP 429'), 'Too many attempts. Wait a minute and try again.'],
  [new Error('Request failed (429)'), 'Too many attempts. Wait a minute and try again.'],
  [new Error('Request failed (413)'), 'The server didn’t do this, and gave no reason. Try again in a moment.'],
  [new Error(''), 'Try again.'],
  [
    new Error('A line total of 9007199254740993 minor units is past what this device can hold exactly'),
    'This amount is too large. Was a barcode scanned into it?',
  ],
  [new Error('Line 2: quantity must be positive'), 'Enter a quantity above zero.'],
  [new TypeError('Failed to fetch'), 'The server did not answer.'],
])('of %s people read: %s', (error, sentence) => {
  // The second argument is the fallback: it comes back for an empty message and for "HTTP 503",
  // while "Request failed (413)" gets a sentence of its own.
  expect(reasonOf(error, 'Try again.')).toBe(sentence);
});
