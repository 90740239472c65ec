/*
 * Follows an imported file from text to values: parseCSV cuts it into rows, csvTable finds cells
 * by the names in the first row, and dayReader turns the dates of a column into ISO days. Whatever
 * can't be told for certain is refused or left as null instead of being guessed.
 */
import { expect, test } from 'vitest';
import { csvTable, parseCSV } from '../../../public/services/files/shell-csv.ts';
import { dayReader } from '../../../public/services/imports/shell-import/days.ts';

// A quote opens a quoted cell only at the cell's start, so 2" stays as it is. In the case with
// semicolons the heading row decides, and the comma in 1,250.50 remains part of its cell.
test.each<[why: string, text: string, rows: string[][]]>([
  ['both kinds of line ends, and a last row without one', 'a,b\r\nc,d\ne', [['a', 'b'], ['c', 'd'], ['e']]],
  ['what stands in quotes stays together', '"say ""hi"", then","two\r\nlines"', [['say "hi", then', 'two\r\nlines']]],
  [
    'an inch opens no quotes',
    '2" pipe,10\n3" pipe,12',
    [
      ['2" pipe', '10'],
      ['3" pipe', '12'],
    ],
  ],
  ['blank rows are none, wherever they stand', '\n , \nname\n\n,,\nAli,\n', [['name'], ['Ali', '']]],
  [
    'the headings tell what separates the cells',
    '\uFEFF\n"name";price\n"a;b";"1,250.50"',
    [
      ['name', 'price'],
      ['a;b', '1,250.50'],
    ],
  ],
  ['the byte-order mark is no part of the first name', '\uFEFF"name",x', [['name', 'x']]],
])('%s', (_, text, rows) => expect(parseCSV(text)).toEqual(rows));

test('a quote that is never closed is refused: it would swallow the rows after it', () => {
  expect(() => parseCSV('name\n"Ali\nBilal\n')).toThrow('never closed');
});

test('cells are found by the first column of their name, and come back as they were before our own guard', () => {
  // The apostrophe before +92 is the guard against formulas and is taken off. Names match without
  // regard to case or outer spaces, the first of two equal names wins, and the short row of Noor
  // gives an empty phone. Rows count from 2 because the headings are row 1.
  const { rows } = csvTable(parseCSV(" Name ,phone,name\nAli,'+92 300 1234567,Bilal\nNoor"));
  expect(rows.map((row) => [row.number, row.cell('name'), row.cell('mobile', 'phone')])).toEqual([
    [2, 'Ali', '+92 300 1234567'],
    [3, 'Noor', ''],
  ]);
});

test.each<[texts: string[], days: (string | null)[], unclear?: string]>([
  [
    ['2026-08-01', '2026/8/2', '1-Aug-26', '2 August 2026', '15-Mar-98'],
    ['2026-08-01', '2026-08-02', '2026-08-01', '2026-08-02', '1998-03-15'],
  ],
  [
    ['01/08/2026', '13/08/2026'],
    ['2026-08-01', '2026-08-13'],
  ],
  [
    ['8/1/2026', '8/13/2026'],
    ['2026-08-01', '2026-08-13'],
  ],
  [['01/08/2026', '05.05.26'], [null, '2026-05-05'], '01/08/2026'],
  // Nobody can tell what such a column means.
  [
    ['13/08/2026', '8/13/2026', '8/1/2026'],
    [null, null, null],
  ],
  [
    ['31/02/2026', 'soon', '2026-13-01'],
    [null, null, null],
  ],
])('dates as spreadsheets write them: %j', (texts, days, unclear) => {
  // The reader needs the whole column first: 13/08/2026 can only be day first, which settles
  // 01/08/2026 beside it as 1 August. 05.05.26 is the same day in either order, so it settles
  // nothing.
  const reader = dayReader(texts);
  expect([texts.map(reader.read), reader.unclear]).toEqual([days, unclear]);
});

test('where a column doesn’t tell, the person does', () => {
  // The order chosen by the person decides a date that fits both: 1 August or 8 January.
  expect(dayReader(['01/08/2026'], 'day-first').read('01/08/2026')).toBe('2026-08-01');
  expect(dayReader(['01/08/2026'], 'month-first').read('01/08/2026')).toBe('2026-01-08');
});
