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
  // The heaviest choice gives its weight to all, by a class that nothing has: empty cells have "none".
  ['.a :is(.b, td) {', '.a :is(.b), .a :where(td):not(.x-none){'],
  ['.a :is(.b, #c > p p) {', '.a :where(.b):not(x-none x-none#x-none), .a :is(#c > p p){'],
  ['.a :is(.b, .c:not(#d)) {', '.a :where(.b):not(#x-none.x-none), .a :is(.c:not(#d)){'],
  // Where it stands is seen by an id.
  ['.a > :is(#b, #c) td:hover {', '.a > :is(#b) td:hover, .a > :is(#c) td:hover{'],
  [':where(.a, .b) > * {', ':where(.a) > *, :where(.b) > *{'],
])('a rule for several things is kept by the name of each: %s', (written, built) => {
  expect(writeOutChoices(written)).toBe(built);
});

test.each([
  // Nobody knows its weight.
  '.a :is(.b, .c:nth-child(2 of #d)) {',
  '.a:not(:is(#b, #c)) td {',
  // These have a name.
  ':is(.a, .b) p:is(.c, .d) {',
  '.a:not(:is(.b, .c)) {',
  '@media (min-width: 1px) {',
  '@keyframes x { from {',
])('what would change, or has a name, stays: %s', (written) => {
  expect(writeOutChoices(written).replace(/\s*\{/g, ' {')).toBe(written);
});
