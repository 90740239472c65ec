/*
 * Checks that escaping JSON to ASCII gives the same result from text as from bytes.
 */
import { expect, test } from 'vitest';
import { bytesInAscii, inAscii } from '../../packages/shared/in-ascii.ts';

// The last sample covers characters where UTF-8 changes length.
test.each([
  '',
  '["Rice 5 kg"]',
  '[{"n":"چاول – 5 kg","café":"\\n"}]',
  'é',
  '"\u07ff\u0800\uffff😀\u{10ffff}" and plain again',
])('JSON is the same in ASCII, as text and as bytes: %s', (json) => {
  const told = new TextDecoder().decode(bytesInAscii(new TextEncoder().encode(json)));
  expect(told).toBe(inAscii(json));
});
