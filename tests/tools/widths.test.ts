import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { DRAWER, PHONE, PHONE_ON_ITS_SIDE, TABLET } from '../../public/core/widths.ts';
import { widthsIn, writeOutWidths } from '../../tools/build/widths.ts';

const names = '@custom-media --phone (max-width: 600px);';
const widths = widthsIn(names);

test('sheets ask for a width by the name that app.css gives it', () => {
  // The definition itself is gone from the result.
  const sheet = `${names}@media screen and (--phone) { a { width: 1px } } @media not (--phone) { b { top: 0 } }`;
  expect(writeOutWidths(sheet, widths)).toBe(
    '@media screen and (max-width: 600px) { a { width: 1px } } @media not (max-width: 600px) { b { top: 0 } }',
  );
});

test('a width that app.css doesn’t name is refused', () => {
  expect(() => writeOutWidths('@media (--telephone) { a { top: 0 } }', widths)).toThrow('names no width --telephone');
});

test('scripts and sheets mean the same widths', () => {
  const named = widthsIn(readFileSync('public/styles/app.css', 'utf8'));
  // The sheet may name further widths, but each of these four must be there, spelled exactly
  // alike.
  expect([...named.values()]).toEqual(expect.arrayContaining([PHONE, PHONE_ON_ITS_SIDE, TABLET, DRAWER]));
});
