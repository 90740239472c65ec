/*
 * Checks that values put into markup come out as text. `esc`, `escAttr` and the `html` tag escape
 * what they are given, and `safeHtml` marks a string as finished markup, which nested rows need to
 * avoid being escaped twice.
 */
import { expect, test } from 'vitest';
import { esc, escAttr, fmt, html, safeHtml } from '../../public/core.ts';

test.for([
  [`<a href="x" title='y'>&amp;</a> \``, '&lt;a href=&quot;x&quot; title=&#39;y&#39;&gt;&amp;amp;&lt;/a&gt; `'],
  [null, ''],
  [undefined, ''],
  [0, '0'],
  [false, 'false'],
] as const)('%s becomes text', ([value, text]) => {
  expect(esc(value)).toBe(text);
  expect(fmt.esc(value)).toBe(text);
  expect(escAttr(value)).toBe(text.replaceAll('`', '&#96;'));
});

test('only markup that the code vouches for goes in as markup', () => {
  // An object from JSON can't pass as markup, whatever its keys are called.
  const fromServer: unknown = JSON.parse('{"markup": "<img src=x onerror=alert(1)>", "__html": "<b>"}');
  const rows = ['<1>', '<2>'].map((name) => html`<li>${name}</li>`);
  expect(html`<ul title="${'"'}">${safeHtml(rows.join(''))}${fromServer}${null}${2}</ul>`).toBe(
    '<ul title="&quot;"><li>&lt;1&gt;</li><li>&lt;2&gt;</li>[object Object]2</ul>',
  );
});

test('a name turns round no amount that stands behind it, and a code stays what it is', () => {
  // The override U+202E would reverse the amount after the name, so text loses it, while the
  // attribute keeps the exact value.
  const name = 'Ali\u2069\u202e';
  const row = html`<li data-code="${name}">${name} 150</li>`;
  expect(html`<ul>${safeHtml(row)}</ul>`).toBe(`<ul><li data-code="${name}">Ali\u2069 150</li></ul>`);
});
