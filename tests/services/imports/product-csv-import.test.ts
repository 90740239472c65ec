/*
 * Checks how the text of a spreadsheet of products turns into rows, errors and warnings. One test
 * looks at csvRecords, which splits text into records that know their starting line; the others go
 * through read, which hands parseProductCsv the checks for amounts, quantities and days. The money
 * of the page is installed once, in PKR, before the tests run. Problems carry their line and
 * column, so places are compared as much as values.
 */
import { beforeAll, expect, test } from 'vitest';
import { financialDate } from '../../../public/services/financial-summary.ts';
import { parseProductCsv } from '../../../public/services/imports/product-csv-import.ts';
import { inventoryAmount } from '../../../public/services/inventory-values.ts';
import { quantityTotal } from '../../../public/services/pos-cart-values.ts';
import { toCSV } from '../../../public/shared/csv-cell.ts';
import { csvRecords } from '../../../public/shared/csv-records.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

beforeAll(() => void installPageMoney('PKR'));

/** As the page checks what a person types. */
const read = (text: string, more = {}) =>
  parseProductCsv(text, {
    openingDay: '2026-03-02',
    amount: (amount) => inventoryAmount(amount, 'PKR'),
    quantity: (quantity) => quantityTotal([quantity]),
    isDate: (day) => financialDate(day) !== undefined,
    ...more,
  });

test('records know the line on which they begin, whatever their quotes hold', () => {
  expect(csvRecords('\uFEFFa,b\r\n"x ""1"",\r\ny",2" pipe\r\n\r\n,\n=F("z"),"q"r')).toEqual([
    { line: 1, values: ['a', 'b'] },
    { line: 2, values: ['x "1",\ny', '2" pipe'] },
    { line: 5, values: ['', ''] },
    { line: 6, values: ['=F("z")', 'qr'] },
  ]);
  expect(csvRecords('a\n"b\nc')).toEqual([
    { line: 1, values: ['a'] },
    { line: 2, values: ['b\nc'], unterminated: true },
  ]);
});

test('figures may have commas between thousands or lakhs, and Urdu digits', () => {
  expect(read('name,price,cost,qty\nMouse ۲,"1,25,000.50",۱۲۵۰,"1,000"')).toMatchObject({
    errors: [],
    rows: [{ name: 'Mouse ۲', selling_price: '125000.50', purchase_price: '1250.00', opening_qty: '1000' }],
  });
});

test('a spreadsheet of products is read by its headings, with what it leaves open filled in', () => {
  const { rows, errors, warnings } = read(
    'Min. Stock,Product,Cost,sale_price,Opening_Stock,Shelf,Empty\n5,Mouse,12,19.5,40.50,x,\n2,Ghee گھی,,,,,',
  );
  const open = { sku: '', barcode: '', category_name: '', brand: '', opening_date: '2026-03-02', unit: 'pcs' };
  expect(errors).toEqual([]);
  // Shelf holds an x and is warned of, while Empty holds nothing and isn't. toMatchObject also
  // compares the length of arrays, so a third warning would fail.
  expect(warnings).toMatchObject([{ line: 1, column: 'Shelf' }, { column: 'selling price' }]);
  expect(rows).toEqual([
    {
      ...open,
      line: 2,
      name: 'Mouse',
      purchase_price: '12.00',
      selling_price: '19.50',
      opening_qty: '40.5',
      min_stock: '5',
    },
    {
      ...open,
      line: 3,
      name: 'Ghee گھی',
      purchase_price: '0.00',
      selling_price: '0.00',
      opening_qty: '0',
      min_stock: '2',
    },
  ]);
});

test('a file whose cells are separated by semicolons or tabs is read like one with commas', () => {
  for (const separator of [';', '\t']) {
    // The replacement spares a comma before a space, so the one inside the quoted name stays and
    // must not split the cell.
    const { rows, errors } = read(`\uFEFFProduct,SKU,Price\n"Tea, black",007,40`.replace(/,(?! )/g, separator));
    expect(errors).toEqual([]);
    expect(rows).toMatchObject([{ name: 'Tea, black', sku: '007', selling_price: '40.00' }]);
  }
});

test('days are read as the spreadsheet has rewritten those of the template, unless they could be others', () => {
  // Each day gets its place in the list as its name, because equal names would be errors of their
  // own.
  const daysOf = (...days: string[]) => read(`name,opening_date\n${days.map((day, at) => `${at},${day}`).join('\n')}`);
  // 13/2/2026 can only have the day first, and 1/3/2026 beside it is read as 1 March. By itself,
  // 1/2/2026 has two readings and is refused.
  expect(daysOf('13/2/2026', '1/3/2026').rows).toMatchObject([
    { opening_date: '2026-02-13' },
    { opening_date: '2026-03-01' },
  ]);
  expect(daysOf('1/2/2026').errors).toMatchObject([{ message: '"1/2/2026" is not a date. Use YYYY-MM-DD.' }]);
});

test('a price is taken from the column that is called so, wherever it stands', () => {
  const { rows, warnings } = read('Sale price,Product,Price\n90,Mouse,100');
  expect(rows).toMatchObject([{ selling_price: '100.00' }]);
  expect(warnings).toMatchObject([{ column: 'Sale price' }]);
});

test('every problem is told by its line and column, and only sound rows come through', () => {
  // Names are compared without regard to case, so mouse repeats Mouse, but the codes A-1 and a-1
  // are two. Pen and Ink show the same shortened number, which doesn't prove that their codes are
  // equal, so neither is called a duplicate.
  const lines = [
    'name,sku,price,qty,opening_date',
    'Mouse,A-1,=SUM(A1),1,2026-03-01',
    'mouse,A-1,1.005,-1,31/02/2026',
    ',A-9,,,',
    'Cable,B-2,1,1,,,too much',
    'Soap,a-1,1,1,',
    'Pen,8.90123E+11,1,1,',
    'Ink,8.90123E+11,1,1,',
  ];
  const { rows, errors, records } = read(lines.join('\n'));
  expect(errors.map(({ line, column, message }) => `${line} ${column ?? '-'}: ${message}`)).toEqual([
    '2 selling price: "=SUM(A1)" is a formula, not an amount. Enter the amount itself.',
    '3 selling price: "1.005" is not a valid amount: Financial amount exceeds its currency precision',
    '3 opening quantity: "-1" is below zero. Write how many are really there, or 0.',
    '3 opening date: "31/02/2026" is not a date. Use YYYY-MM-DD.',
    '3 SKU: Duplicate SKU "A-1" — already on line 2.',
    '3 name: Duplicate name "mouse" — already on line 2.',
    '4 name: A product name is required.',
    '5 -: This row has 7 fields, but there are 5 headings. Look for a comma too many.',
    expect.stringMatching(/^7 SKU: The spreadsheet has shortened this number to 8.90123E\+11/),
    expect.stringMatching(/^8 SKU: The spreadsheet has shortened/),
  ]);
  // The 7 records leave the heading out. Cable is among the rows in spite of its error, so rows
  // alone don't tell whether a file was sound.
  expect([records, rows.map(({ name }) => name)]).toEqual([7, ['Cable', 'Soap']]);
});

test('names that begin like a formula are names, and come back from our own files as they were', () => {
  const { rows, errors, warnings } = read(toCSV(['name', 'sku'], [['-Discount-', '+92 300']]));
  expect(errors).toEqual([]);
  expect(rows).toMatchObject([{ name: '-Discount-', sku: '+92 300' }]);
  expect(warnings).toMatchObject([{ line: 2, column: 'name' }, { column: 'SKU' }, {}]);
  expect(warnings[0]?.message).toMatch(/^"-Discount-" looks like a formula\./);
});

// The line is that of the cause: blank lines before the heading count, and an open quotation mark
// is placed where it opens, not where the file ends.
test.each([
  ['', [1, 'This file is empty. Write the headings first, then one product in each row.']],
  ['\n\nname,sku\n', [3, 'The file has a header but no product rows.']],
  ['title\nMouse', [1, 'No column has the names of the goods. Write "Name" above it and choose the file again.']],
  [
    'name\n"Mouse\nCable\nSoap',
    [2, 'A quotation mark in this file is never closed. Correct it and choose the file again.'],
  ],
  ['"name,sku\nMouse,A-1', [1, 'A quotation mark in this file is never closed. Correct it and choose the file again.']],
])('%j is no list of products', (text, [line, message]) => {
  expect(read(text).errors[0]).toMatchObject({ line, message });
});

test('a file of another kind doesn’t fill the screen', () => {
  // 600 rows without a name give at least 600 errors, of which 500 are kept unless the caller sets
  // another limit.
  const bad = `name,sku\n${',x\n'.repeat(600)}`;
  expect([read(bad).errors.length, read(bad, { maxErrors: 3 }).errors.length]).toEqual([500, 3]);
});
