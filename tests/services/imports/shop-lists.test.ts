/*
 * Checks that lists of goods in many shapes end up as the same few products, or as the right
 * complaint. Text and bytes go through `read`, which decodes them with `listText`, parses the
 * result with `parseProductCsv` and flattens each row to one line that a table of cases can
 * compare. For spreadsheets, `book` supplies the XML parts and `workbook` packs them into a ZIP
 * archive by hand, so that odd or hostile contents can be written freely. The last test looks at
 * `listText` alone, which must reject such input or get through it quickly.
 */
import { deflateRawSync } from 'node:zlib';
import { beforeAll, expect, test } from 'vitest';
import { moneyString, ungrouped } from '../../../public/services/exact-input.ts';
import { listText } from '../../../public/services/files/list-text.ts';
import { financialDate } from '../../../public/services/financial-summary.ts';
import { parseProductCsv } from '../../../public/services/imports/product-csv-import.ts';
import { writtenAmount } from '../../../public/services/imports/written-amount.ts';
import { inventoryAmount } from '../../../public/services/inventory-values.ts';
import { quantityTotal } from '../../../public/services/pos-cart-values.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

// `void` drops whatever the call returns, since vitest would run a function returned from this
// hook as a teardown.
beforeAll(() => void installPageMoney('PKR'));

/**
 * A Node `Buffer` is often a window on a larger pool, so its own `.buffer` may hold foreign bytes.
 * The copy has exactly the bytes of the view, which also keeps the cut workbook at the end really
 * cut.
 */
const bytesOf = (buffer: Uint8Array) => new Uint8Array(buffer).buffer;

/** What a file brings: name, cost, price and stock of each thing, or what is wrong with it. */
async function read(file: string | Uint8Array) {
  // Strings become UTF-8 here; cases that need another encoding bring their own bytes.
  const text = await listText(bytesOf(typeof file === 'string' ? Buffer.from(file) : file));
  const { rows, errors } = parseProductCsv(text, {
    today: '2026-03-02',
    // Works from the inside out: the written form is resolved first, then grouping, then the money
    // format. "Rs. 1,250/-" comes out as 1250.00 in the rows.
    amount: (amount) =>
      inventoryAmount(moneyString(ungrouped(writtenAmount(amount, 'PKR')), { currency: 'PKR' }), 'PKR'),
    quantity: (quantity) => quantityTotal([quantity]),
    isDate: (day) => financialDate(day) !== undefined,
  });
  // One error hides all rows, so a case expects either goods or messages, never a mixture.
  if (errors.length > 0) return errors.map(({ message }) => message);
  return rows.map((row) => [row.name, row.purchase_price, row.selling_price, row.opening_qty].join(' | '));
}

/**
 * A list without cost and stock columns gives 0.00 and 0 for them.
 */
const TEA = 'Tea 950g | 0.00 | 1250.00 | 0';
/**
 * The é and ½ lie outside ASCII, so a wrongly guessed encoding shows up in the name.
 */
const STOCKED = ['Tea 950g | 1100.00 | 1250.00 | 4', 'Café ½ kg | 90.00 | 100.00 | 12'];

// Several rows settle which column wins: Retail Price 1250 beats MRP 1300, yet MRP is the price
// where no other selling price stands; Closing Stock 4 beats Opening Stock 9. `toEqual` accepts
// matchers inside the array, so long messages are checked by their telling part.
test.each<[list: string, file: string | Uint8Array, goods: string[]]>([
  ['two columns', 'Item Name,Rate\nTea 950g,1250', [TEA]],
  [
    'a register under its title, with a total',
    'Ali General Store, Lahore\nPrice list 2026\n\nS.No,Item Name,Purchase Rate,Sale Rate,Stock\n1,Tea 950g,"Rs. 1,100/-","Rs. 1,250/-",4\n2,Café ½ kg,90,100,12\n,Grand Total,,,16\n,,,,\n',
    STOCKED,
  ],
  [
    'of a till program, with semicolons, in the letters of western Europe',
    Buffer.from(
      'Product;Brand;Cost Price;Retail Price;MRP;Qty\r\nTea 950g;T;1100.00;1250.00;1300;4\r\nCafé ½ kg;;90;100;;12',
      'latin1',
    ),
    STOCKED,
  ],
  [
    'of an accounting program',
    'Item,Purchase Cost,Sales Price,Quantity on Hand\nTea 950g,1100,1250,4\nCafé ½ kg,90,100,12',
    STOCKED,
  ],
  [
    'of a month, with what was there at its beginning and at its end',
    'Item,Cost,Price,Opening Stock,In,Out,Closing Stock\nTea 950g,1100,1250,9,5,10,4\nCafé ½ kg,90,100,0,12,0,12',
    STOCKED,
  ],
  [
    '"Unicode text" of a spreadsheet',
    Buffer.from(
      '\uFEFFParticulars\tTP\tMRP\tQuantity\r\nTea 950g\t"PKR 1,100.00"\t"PKR 1,250.00"\t4\r\nCafé ½ kg\t90\t100\t12\r\n',
      'utf16le',
    ),
    STOCKED,
  ],
  [
    'headings in two languages, a group of goods and a remark',
    'ریٹ لسٹ\nNo,آئٹم / Item,ریٹ / Rate,سیل ریٹ / Sale Rate,بیلنس / Qty\n,Tea,,,\n1,Tea 950g,1100,1250,4\nPrices subject to change,,,,',
    ['Tea 950g | 1100.00 | 1250.00 | 4'],
  ],
  ['the same without a mark', Buffer.from('Item\tRate\r\nTea 950g\t1250', 'utf16le'), [TEA]],
  [
    'Urdu headings and digits',
    '\uFEFFنام,قیمت خرید,قیمت فروخت,تعداد\nچائے,۱۱۰۰,"۱٬۲۵۰",۴\nٹوٹل,,,۴',
    ['چائے | 1100.00 | 1250.00 | 4'],
  ],
  [
    'headings in Roman Urdu, and quantities with their unit',
    'Naam,Khareed rate,Bechnay ka rate,Tadaad\nTea 950g,Rs 1100/=,Rs 1250/=,4 pcs\nCafé ½ kg,90,100,12',
    STOCKED,
  ],
  ['the list of a wholesaler', 'Item,Purchase price,Wholesale price,Qty\nTea 950g,1100,1250,4', STOCKED.slice(0, 1)],
  ...[
    ['Maal,Khareed,Farokht,Kitna hai', 'Tea 950g,1100,1250,4'],
    ['Maal ka naam,Qeemat e khareed,Qeemat-e-farokht,Miqdar', 'Tea 950g,1100,1250,4'],
    ['Cheez,Kharid qimat,Keemat,Mojood maal', 'Tea 950g,1100,1250,4'],
  ].map(([head, row]): [string, string, string[]] => [`"${head}"`, `${head}\n${row}`, STOCKED.slice(0, 1)]),
  [
    'several columns that may be the price',
    'Item,Thok,Parchoon\nTea,1100,1250\nSalt,30,40',
    [expect.stringMatching(/"Thok", "Parchoon"/)],
  ],
  ['empty columns, and what stands in no column of ours', ',Item,,Price (Rs.),Rack\n,Tea 950g,,1250,B,\n', [TEA]],
  [
    'shortened barcodes',
    'Name,Barcode,Price\nTea,8.96E+12,5\nSalt,8.96E+12,6',
    Array(2).fill(expect.stringMatching(/^The spreadsheet has shortened this number/)),
  ],
  ['doubled names', 'Name,Price\nTea,5\nSalt,6\nTEA,7', ['Duplicate name "TEA" — already on line 2.']],
  ['one name for two codes', 'Name,Code,Price\nTea,A,5\nTea,B,7', ['Tea | 0.00 | 5.00 | 0', 'Tea | 0.00 | 7.00 | 0']],
  ['codes kept as text', 'Name,Barcode,Price\nTea,="0042",1250', ['Tea | 0.00 | 1250.00 | 0']],
  [
    'a heading that nobody knows',
    'No,Item,Wholesale\n1,Tea,1250\n2,Salt,40',
    [expect.stringMatching(/^No column is known as the price .* "Wholesale"/)],
  ],
  [
    'a stock register',
    'Item,Rate,Opening Stock,Purchase,Sale,Balance\nTea,1250,5,20,15,10',
    [expect.stringMatching(/^Are "Purchase" and "Sale" prices\?/)],
  ],
  ['a list without headings', 'Tea,1250\nSalt,40', [expect.stringMatching(/^No column has the names of the goods/)]],
])('%s', async (_, file, goods) => expect(await read(file)).toEqual(goods));

/** A workbook as spreadsheets make it: packed, with its texts apart. */
function workbook(files: Readonly<Record<string, string>>): Buffer {
  // Little-endian, as ZIP wants it: `number(2, 20)` gives the bytes 14 00. A value too big for its
  // size throws.
  const number = (size: 2 | 4, value: number) => {
    const bytes = Buffer.alloc(size);
    bytes.writeUIntLE(value, 0, size);
    return bytes;
  };
  const stored: Buffer[] = [];
  const directory: Buffer[] = [];
  for (const [name, text] of Object.entries(files)) {
    // ZIP method 8 holds a bare deflate stream, without the zlib header that `deflateSync` would
    // add.
    const packed = deflateRawSync(text);
    // These 26 bytes stand alike in the local header and in the directory entry: version, flags,
    // method, time and date, checksum, both sizes, name length, extra length. The checksum stays
    // zero, so a reader that compares it would refuse these archives. `name.length` equals the
    // byte count only for ASCII names.
    const terms = Buffer.concat([
      ...[number(2, 20), number(2, 0), number(2, 8), number(4, 0), number(4, 0)],
      ...[number(4, packed.length), number(4, Buffer.byteLength(text)), number(2, name.length), number(2, 0)],
    ]);
    // Must be taken before the push below: it is the offset at which this file's local header will
    // begin, 0 for the first.
    const at = number(4, Buffer.concat(stored).length);
    stored.push(Buffer.from('PK\x03\x04'), terms, Buffer.from(name), packed);
    directory.push(Buffer.from('PK\x01\x02'), number(2, 20), terms, Buffer.alloc(10), at, Buffer.from(name));
  }
  const [start, entries] = [Buffer.concat(stored), Buffer.concat(directory)];
  const count = number(2, Object.keys(files).length);
  const end = [Buffer.from('PK\x05\x06'), Buffer.alloc(4), count, count, number(4, entries.length)];
  return Buffer.concat([start, entries, ...end, number(4, start.length), number(2, 0)]);
}

/**
 * The goods go into the second sheet, and the first holds a mere title. The parts vary on purpose:
 * one target is relative and one absolute, the list's tags carry a prefix, a text is split into
 * runs with a phonetic note beside it, and `cellStyleXfs` is a decoy, because a cell's `s` counts
 * within `cellXfs`.
 */
const book = (rows: string, sheets = '<sheet name="About" r:id="a"/><sheet name="List" r:id="b"/>') => ({
  'xl/workbook.xml': `<workbook><workbookPr/><sheets>${sheets}</sheets></workbook>`,
  'xl/_rels/workbook.xml.rels':
    '<Relationships><Relationship Id="a" Target="worksheets/sheet1.xml"/><Relationship Id="b" Target="/xl/worksheets/sheet2.xml"/></Relationships>',
  'xl/sharedStrings.xml':
    '<sst><si><t>Item</t></si><si><r><t>Tea &amp; </t></r><r><t>Salt</t></r><rPh><t>x</t></rPh></si></sst>',
  'xl/styles.xml':
    '<styleSheet><numFmts><numFmt numFmtId="164" formatCode="&quot;Rs.&quot; #,##0.00;[Red]-0"/><numFmt numFmtId="165" formatCode="dd\\-mmm\\-yy"/></numFmts><cellStyleXfs><xf numFmtId="9"/></cellStyleXfs><cellXfs><xf numFmtId="0"/><xf numFmtId="164"/><xf numFmtId="165"/></cellXfs></styleSheet>',
  'xl/worksheets/sheet1.xml':
    '<worksheet><sheetData><row r="1"><c r="A1" t="str"><v>Prices of March</v></c></row></sheetData></worksheet>',
  'xl/worksheets/sheet2.xml': `<x:worksheet><x:sheetData>${rows}</x:sheetData></x:worksheet>`,
});
/**
 * Starts at row 3 and skips column C, so the text must begin with two blank lines and keep an
 * empty field.
 */
const HEAD =
  '<row r="3"><c r="A3" t="s"><v>0</v></c><c r="B3" t="inlineStr"><is><t>Rate</t></is></c><c r="D3" t="str"><v>Barcode</v></c><c r="E3" t="str"><v>Opening date</v></c></row>';

test('a workbook reads as it is shown, with all digits of its codes', async () => {
  // The price lies just under 1250.005; cut to 15 significant digits it is 1250.005 and shows as
  // 1250.01, where plain rounding would give 1250.00. Day 46083 is 2026-03-02, and its half day is
  // dropped.
  const row =
    '<row r="5"><c r="A5" t="s"><v>1</v></c><c r="B5" s="1"><f>B1*1.18</f><v>1250.0049999999999</v></c><c r="D5"><v>8.9600000000010001E12</v></c><c r="E5" s="2"><v>46083.5</v></c></row>';
  const text = await listText(bytesOf(workbook(book(HEAD + row))));
  expect(text).toBe(
    '\n\n"Item","Rate",,"Barcode","Opening date"\n\n"Tea & Salt","1250.01",,"8960000000001","2026-03-02"',
  );
  expect(await read(workbook(book(HEAD + row)))).toEqual(['Tea & Salt | 0.00 | 1250.01 | 0']);
  // Without a style nothing limits the decimals, yet the calculated 475.118 must still arrive as
  // 475.12.
  const reckoned = '<row r="5"><c r="A5" t="s"><v>1</v></c><c r="B5"><f>C5*1.15</f><v>475.118</v></c></row>';
  expect(await read(workbook(book(HEAD + reckoned)))).toEqual(['Tea & Salt | 0.00 | 475.12 | 0']);
  // No stored result accompanies this formula, so there is no amount to take.
  const sum = '<row r="5"><c r="A5" t="s"><v>1</v></c><c r="B5"><f>C5*1.18</f></c></row>';
  expect(await read(workbook(book(HEAD + sum)))).toEqual([expect.stringContaining('is a formula, not an amount')]);
});

test('a workbook that is made to fill the memory, or to keep the page busy, is refused at once', async () => {
  const refused = (files: Readonly<Record<string, string>>) => listText(bytesOf(workbook(files)));
  // Spaces pack extremely well, so a small archive unfolds to 70 MB.
  await expect(refused(book(' '.repeat(70_000_000)))).rejects.toThrow('too large');
  await expect(refused(book('<row r="2000000000"><c r="A1" t="str"><v>x</v></c></row>'))).rejects.toThrow(
    '100,000 rows',
  );
  // One sheet reaches row 100,000 with a single cell; listed forty times, it would ask for four
  // million lines.
  const far = '<row r="100000"><c t="str"><v>a</v></c></row>';
  await expect(refused(book(far, '<sheet r:id="b"/>'.repeat(40)))).rejects.toThrow('too large');
  await expect(refused(book(`<row ${'a'.repeat(30_000_000)}`))).rejects.toThrow('damaged');
  // 10,000 cells all point to one text of 100,000 characters, a billion once written out. `long`
  // must be spread last to replace the shared strings of `book`.
  const told = '<row>'.concat('<c t="s"><v>0</v></c>'.repeat(100), '</row>').repeat(100);
  const long = { 'xl/sharedStrings.xml': `<sst><si><t>${'x'.repeat(100_000)}</t></si></sst>` };
  await expect(refused({ ...book(told), ...long })).rejects.toThrow('too large');
  // The entity has to stay as the literal `&b;`, not unfold. The cells carry no references, so
  // their order gives their place, and the half million unclosed tags after them must not slow the
  // reading.
  const entity = '<!DOCTYPE x [<!ENTITY a "aaaa"><!ENTITY b "&a;&a;">]>';
  // Read more than once, it would take longer than a test may.
  expect(
    await refused(
      book(
        `${entity}<row><c t="str"><v>&b;</v></c><c t="str"><v>5</v></c></row><row><c t="str"><v>a</v></c><c t="str"><v>b</v></c></row>${'<a '.repeat(500_000)}${'a'.repeat(500_000)}`,
      ),
    ),
  ).toBe('"&b;","5"\n"a","b"');
  await expect(refused({ 'word/document.xml': 'x' })).rejects.toThrow('no list');
  const page = Buffer.from('\uFEFF\n<html xmlns:x="urn"><table><tr><td>Tea</td></tr></table></html>');
  await expect(listText(bytesOf(page)), 'some call it .xls').rejects.toThrow('a web page inside');
  const whole = workbook(book(HEAD));
  // The closing record takes 22 bytes, so cutting 40 removes it along with the tail of the
  // directory.
  await expect(listText(bytesOf(whole.subarray(0, whole.length - 40)))).rejects.toThrow('damaged');
});
