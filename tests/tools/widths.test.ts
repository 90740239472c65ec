import { expect, test } from 'vitest';
import { widthsIn, writeOutWidths } from '../../tools/build/widths.ts';

const names = '@custom-media --phone (max-width: 600px);';
const widths = widthsIn(names);

test('sheets ask for a width by the name that app.css gives it', () => {
  const sheet = `${names}@media screen and (--phone) { a { width: 1px } } @media not (--phone) { b { top: 0 } }`;
  expect(writeOutWidths(sheet, widths)).toBe(
    '@media screen and (max-width: 600px) { a { width: 1px } } @media not (max-width: 600px) { b { top: 0 } }',
  );
});

test('a width that app.css doesn’t name is refused', () => {
  expect(() => writeOutWidths('@media (--telephone) { a { top: 0 } }', widths)).toThrow('names no width --telephone');
});
