import { expect, test } from 'vitest';
import { reasonOf } from '../../public/shared/reason-of.ts';

test.each([
  [new Error('The period is closed'), 'The period is closed'],
  [new Error('HTTP 503'), 'Try again.'],
  [new Error(''), 'Try again.'],
  [new TypeError('Failed to fetch'), 'The server did not answer.'],
])('of %s people read: %s', (error, sentence) => {
  expect(reasonOf(error, 'Try again.')).toBe(sentence);
});
