/*
 * Puts one declaration at a time into a rule and compares the whole rule that `writeOutSides`
 * gives back. Shorthands with `var()` become longhands; those without a variable stay, as do
 * `padding` and `inset-block-end`.
 */
import { expect, test } from 'vitest';
import { writeOutSides } from '../../tools/build/sides.ts';

/** Safari loses them otherwise on each page that the shell shows inside its frame. */
test.each([
  ['padding-inline: var(--a)', 'padding-inline-start: var(--a); padding-inline-end: var(--a)'],
  ['margin-block: calc(-1 * var(--a)) 0', 'margin-block-start: calc(-1 * var(--a)); margin-block-end: 0'],
  ['scroll-padding-block:var(--a)', 'scroll-padding-block-start: var(--a); scroll-padding-block-end: var(--a)'],
  [
    'border-block-end: 1px solid var(--a)',
    'border-block-end-width: 1px; border-block-end-style: solid; border-block-end-color: var(--a)',
  ],
  ['padding-inline: 4px', 'padding-inline: 4px'],
  ['padding: var(--a)', 'padding: var(--a)'],
  ['inset-block-end: var(--a)', 'inset-block-end: var(--a)'],
])('what a variable gives to several sides is given to each: %s', (written, built) => {
  // The plain neighbours `top` and `left` show that the rewriting ends at the semicolons.
  expect(writeOutSides(`a { top: 0; ${written}; left: 0 }`)).toBe(`a { top: 0; ${built}; left: 0 }`);
});
