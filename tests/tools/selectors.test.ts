import { expect, test } from 'vitest';
import { writeOutChoices } from '../../tools/build/selectors.ts';

test.each([
  ['.table :is(th, td) {', '.table :is(th), .table :is(td){'],
  [
    ':is(.a, .b) > :where(.c, p):first-child {',
    ':is(.a, .b) > :where(.c):first-child, :is(.a, .b) > :where(p):first-child{',
  ],
  ['.x, #y :is(.c[title="a, b"], .d:hover) {', '.x, #y :is(.c[title="a, b"]), #y :is(.d:hover){'],
  [
    '  @media (--phone) { :is(.a, .b):is(.c, .d) {',
    '  @media (--phone) { :is(.a):is(.c), :is(.a):is(.d), :is(.b):is(.c), :is(.b):is(.d){',
  ],
])('a rule for several things is kept by the name of each: %s', (written, built) => {
  expect(writeOutChoices(written)).toBe(built);
});

test.each([
  // The heaviest choice gives its weight to all.
  '.a :is(.b, p) {',
  '.a :is(.b, .c > p) {',
  '.a :is(.b, .c:not(#d)) {',
  // These have a name.
  ':is(.a, .b) p:is(.c, .d) {',
  '.a:not(:is(.b, .c)) {',
  '@media (min-width: 1px) {',
  '@keyframes x { from {',
])('what would change, or has a name, stays: %s', (written) => {
  expect(writeOutChoices(written).replace(/\s*\{/g, ' {')).toBe(written);
});
