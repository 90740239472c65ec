/*
 * Checks the words shown for the state of a lot, with the markup stripped. A lot counts as expired
 * on its expiry day itself: with 2026-03-10 as today, that same date already reads Expired. Expiry
 * replaces Available but stands beside Recalled.
 */
import { expect, test } from 'vitest';
import { html } from '../../../public/core/markup.ts';
import { stateOf } from '../../../public/modules/pharmacy/lot-rows.ts';

test.each([
  ['available', '2026-03-11', 'Available'],
  ['available', '2026-03-10', 'Expired'],
  ['recalled', '2026-03-11', 'Recalled'],
  ['recalled', '2026-03-10', 'Expired Recalled'],
])('a lot that is %s and expires on %s is shown as %s', (status, expires_on, shown) => {
  const markup = html`${stateOf({ status, expires_on }, '2026-03-10')}`;
  expect(markup.replace(/<[^>]+>/g, '')).toBe(shown);
});
