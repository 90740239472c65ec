import { createContext, runInContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { faultsOf, faultsOfTable } from '../../tools/texts/check.ts';
import { entriesOf, packOf } from '../../tools/texts/packs.ts';
import { faultsOfSources } from '../../tools/texts/places.ts';
import { type Area, type Code, readArea, readTable, withTexts } from '../../tools/texts/table.ts';

test('every translation is written by the rules of its language', () => {
  expect(faultsOfTable(readTable())).toEqual([]);
});

test('a text has a translation for each thing that it stands for, and none is said that the table lacks', () => {
  expect(faultsOfSources(readTable())).toEqual([]);

  // Hides the imported `faultsOf` within this test. It takes a source and rows, and cuts each
  // fault down to what follows from the first “, so that places don't matter.
  const faultsOf = (text: string, rows: string) =>
    faultsOfSources([table(rows)], [{ path: 'a.ts', text }]).map((fault) => /“.*$/.exec(fault)?.[0]);
  const both = "badge('Credit', 'ok'); const columns = [{ title: 'Credit' }];";
  // The plain row serves the column title, but the badge needs a row of its own as soon as the
  // same word stands for both.
  expect(faultsOf(both, 'Credit\n  ar دائن\n')).toEqual([expect.stringContaining('Add “Credit [badge]”')]);
  expect(faultsOf(both, 'Credit\n  ar دائن\nCredit [badge]\n  ar آجل\n')).toEqual([]);
  expect(
    faultsOf("const STATES = { open: 'Open' }; badge(STATES[state]); rowAction('open', 'Open')", 'Open\n'),
  ).toEqual([expect.stringContaining('Add “Open [button]”')]);
  // Faults go both ways: a meaning that is used needs its row, even where plain “To” exists, and a
  // row with a meaning needs a use.
  expect(faultsOf("say(['To', { meaning: 'where' }])", 'To\nTo [which day]\n')).toEqual([
    '“To [where]” has no translations',
    '“To [which day]” is a meaning that no source names',
  ]);
  for (const said of [
    '<div aria-label="Ways to pay">',
    "{ title: 'Ways to pay' }",
    "textField('way', 'Ways to pay')",
  ]) {
    expect(faultsOf(said, 'To pay\n')).toEqual(['“Ways to pay” has no row']);
  }
  expect(faultsOf("const OWES = 'Owes {amount}';", 'Owes\n')).toEqual(['“Owes {amount}” has no row']);
});

// The wrong text breaks one rule each time, such as a lost placeholder, foreign digits or an arrow
// that points the wrong way. The right one must pass, so a check that is too strict fails as well.
test.for<[english: string, code: Code, right: string, wrong: string]>([
  ['{count} of {total} posted.', 'ur', '{total} میں سے {count} درج۔', '{total} میں سے درج۔'],
  ['Due in 30 days', 'ar', 'يستحق خلال 30 يومًا', 'يستحق خلال ٣٠ يومًا'],
  ['Saved. Nothing was sent.', 'ps', 'خوندي شو. څه ونه لېږل شول.', 'خوندي شو. څه ونه لېږل شول۔'],
  ['Saved. Nothing was sent.', 'pa', 'محفوظ ہو گیا۔ کجھ نہیں گھلیا گیا۔', 'محفوظ ہو گیا. کجھ نہیں گھلیا گیا.'],
  ['View all →', 'sd', 'سڀ ڏسو ←', 'سڀ ڏسو →'],
  ['Items .csv', 'ar', 'الأصناف \u200e.csv', 'الأصناف .csv'],
  ['Cash, bank', 'sd', 'نقد، بئنڪ', 'نقد, بئنڪ'],
  ['Khata', 'sd', 'کاتو', 'کھاتو'],
  ['Khata', 'pa', 'کھاتہ', 'كھاتہ'],
  ['Export CSV', 'ps', 'CSV وباسئ', 'CSV export وباسئ'],
  ['Loading…', 'ar', 'جارٍ التحميل…', 'جارٍ التحميل'],
])('%s in %s', ([english, code, right, wrong]) => {
  expect(faultsOf(english, code, right)).toEqual([]);
  expect(faultsOf(english, code, wrong)).not.toEqual([]);
});

const table = (rows: string, name = 'till'): Area => ({ name, rows: readArea(rows, name) });

test('a pack brings its entries as pages look them up, and does nothing on a page without the engine', () => {
  const addTerms = vi.fn();
  // The doubled backslash hands `readArea` the written escape, which it turns into the sign. That
  // is how a space at the edge of a text is kept: ` and `.
  const pack = packOf('ar', [
    table('Items .csv\n  ar الأصناف \\u200e.csv\n\\u0020and\\u0020\n  ar \\u0020و\n  ur \\u0020اور\\u0020'),
    table('Cash\n  ar النقد\n', 'banking'),
  ]);
  expect(pack).toContain('\\u200e.csv');
  runInContext(`var window = globalThis; ${pack}`, createContext({ ZarlenI18n: { addTerms } }));
  // One call for each area, with the Arabic alone: the Urdu of ` and ` is left out.
  expect(addTerms.mock.calls).toEqual([
    ['ar', { 'Items .csv': 'الأصناف \u200e.csv', ' and ': ' و' }],
    ['ar', { Cash: 'النقد' }],
  ]);
  // Nothing to compare: the test fails if the script throws where `ZarlenI18n` is missing.
  runInContext(`var window = globalThis; ${pack}`, createContext({}));
});

test.for([
  ['such as -3', 'جیسے -3', 'جیسے \u200e-3'],
  ['{rate}% of it', '{rate}% اس کا', '\u200f\u200e{rate}% اس کا'],
  ['for 30+ days', 'دن 30+', 'دن \u200e30+\u200e'],
  ['Call 0300-1234567, 2 of 3', 'فون 0300-1234567، 3 میں سے 2', 'فون 0300-1234567، 3 میں سے 2'],
] as const)('“%s”: each sign stays on its side of the figure', ([english, written, shown]) => {
  // The table holds no marks; `entriesOf` adds them. `-3` gets a left-to-right mark in front,
  // `30+` one on either side, and the hyphen inside a phone number none.
  expect(entriesOf('ur', [table(`${english}\n  ur ${written}\n`)])).toEqual({ [english]: shown });
});

test('a translation takes its place beside the others, and nothing else changes', () => {
  const before =
    '# Till\n\nCash\n  ur نقد\n  sd نقد\n\n# More\n\nItems .csv\n\\u0020and\\u0020\n  ur \\u0020اور\\u0020\n';
  const texts = new Map([
    ['Cash', { ar: 'النقد' }],
    ['Items .csv', { ar: 'الأصناف \u200e.csv' }],
    [' and ', { sd: ' ۽ ' }],
  ]);
  // Arabic goes between Urdu and Sindhi and not to the end. Invisible marks and spaces at the
  // edges are written as escapes again.
  expect(withTexts(before, texts)).toBe(
    '# Till\n\nCash\n  ur نقد\n  ar النقد\n  sd نقد\n\n# More\n\nItems .csv\n  ar الأصناف \\u200e.csv\n' +
      '\\u0020and\\u0020\n  ur \\u0020اور\\u0020\n  sd \\u0020۽\\u0020\n',
  );
  // `fr` is no language of the table; the error names the area and the line.
  expect(() => readArea('Cash\n  fr Espèces\n', 'till')).toThrow('till:2');
});
