// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { columnName, downloadXLSX, xlsxBytes } from '../../../public/services/files/xlsx-writer.ts';
import { crc32 } from '../../../public/services/files/zip.ts';

/** Reads an archive as other programs do: from its end, by the directory. */
function unzipped(archive: Uint8Array<ArrayBuffer>): Map<string, string> {
  const view = new DataView(archive.buffer);
  // The end record is 22 bytes long when the archive has no comment, so it is found without a
  // search.
  const end = archive.length - 22;
  expect(view.getUint32(end, true)).toBe(0x06054b50);
  const files = new Map<string, string>();
  // The end record holds the start of the directory at 16 and the number of entries at 10.
  let entry = view.getUint32(end + 16, true);
  for (let left = view.getUint16(end + 10, true); left > 0; left -= 1) {
    expect(view.getUint32(entry, true)).toBe(0x02014b50);
    // The length of the name is two bytes wide. Reading four takes in the length of the extra
    // field too, so this holds while entries have no extra field, as does the step to the next
    // entry below.
    const [sum, size, nameLength] = [16, 24, 28].map((at) => view.getUint32(entry + at, true)) as [
      number,
      number,
      number,
    ];
    const header = view.getUint32(entry + 42, true);
    expect(view.getUint32(header, true)).toBe(0x04034b50);
    // The local header has 30 fixed bytes, followed by a name and an extra field whose lengths it
    // states itself.
    const start = header + 30 + view.getUint16(header + 26, true) + view.getUint16(header + 28, true);
    const data = archive.subarray(start, start + size);
    // The checksum is that of the uncompressed data, so reading the bytes as they lie works only
    // for files stored without compression.
    expect(crc32(data)).toBe(sum);
    const text = new TextDecoder();
    files.set(text.decode(archive.subarray(entry + 46, entry + 46 + nameLength)), text.decode(data));
    entry += 46 + nameLength;
  }
  // The directory must end exactly where the end record begins, or a length in it is wrong.
  expect(entry).toBe(end);
  return files;
}

/** What the cells of a sheet hold: a number as a number, anything else as text. */
function cellsOf(sheet = ''): Record<string, string | number> {
  const cells = new DOMParser().parseFromString(sheet, 'application/xml').querySelectorAll('c');
  return Object.fromEntries(
    [...cells].map((cell) => {
      const text = cell.textContent ?? '';
      // Without the type inlineStr a cell counts as a number, so a code written without it would
      // show up here as 110 instead of 0110.
      return [cell.getAttribute('r'), cell.getAttribute('t') === 'inlineStr' ? text : Number(text)];
    }),
  );
}

test('amounts are numbers, and nothing else is: no code loses a zero, no text runs as a formula', () => {
  // The first long amount has 15 digits, which a double keeps; the second has 18, so it must stay
  // text. -8500 becomes a number while 2100 and 12 stay text, so the text of a cell doesn't decide
  // alone: its column counts too.
  const rows = [
    { Code: '0110', Amount: '1250.00', Note: '=HYPERLINK("x")' },
    { Code: null, Amount: '-0000123456789012.345', Note: '' },
    { Code: undefined, Amount: '-1234567890123456.78', Note: ' گھی & <oil>\u0001\uD800 ' },
    { Amount: '1,250.00', Note: 7 },
    // With more in a cell, the file would be called damaged.
    { Note: 'ab'.repeat(20_000) },
    // A yen has no decimals.
    { Code: '2100', Amount: '-8500', Note: '12' },
  ];
  const sheet = unzipped(xlsxBytes([{ rows }])).get('xl/worksheets/sheet1.xml');
  // Empty, null and undefined values write no cell, which is why A3 and C3 are absent. The control
  // character and the lone surrogate are dropped because XML can't hold them. The long note is cut
  // to 2 × 16,383 characters plus the ellipsis, 32,767 in all, the most that Excel takes in a
  // cell.
  expect(cellsOf(sheet)).toEqual({
    A1: 'Code',
    B1: 'Amount',
    C1: 'Note',
    A2: '0110',
    B2: 1250,
    C2: '=HYPERLINK("x")',
    B3: -123456789012.345,
    B4: '-1234567890123456.78',
    C4: ' گھی & <oil> ',
    B5: '1,250.00',
    C5: '7',
    C6: `${'ab'.repeat(16_383)}…`,
    A7: '2100',
    B7: -8500,
    C7: '12',
  });
  expect(sheet).not.toContain('<f');
});

test('an amount is shown with all its decimals: a spreadsheet rounds no thousandth of a dinar', () => {
  const files = unzipped(xlsxBytes([{ rows: [{ a: '5.00', b: '565.016', c: '-0.0625', d: '12.5' }] }]));
  const parsed = (name: string) =>
    new DOMParser().parseFromString(files.get(`xl/${name}.xml`) ?? '', 'application/xml');
  const styles = parsed('styles');
  const codes = new Map([...styles.querySelectorAll('numFmt')].map((own) => [own.getAttribute('numFmtId'), own]));
  const shown = [...parsed('worksheets/sheet1').querySelectorAll('row:nth-child(2) c')].map((cell) => {
    // The s of a cell is a position in cellXfs, not the id of a format. Id 4 is built in and has
    // no numFmt of its own; other ids must be declared.
    const format = styles.querySelectorAll('cellXfs > xf')[Number(cell.getAttribute('s'))]?.getAttribute('numFmtId');
    return format === '4' ? '#,##0.00' : codes.get(format ?? '')?.getAttribute('formatCode');
  });
  // Two decimals are the least, so 12.5 is shown as 12.50, while three or four stay as they are.
  expect(shown).toEqual(['#,##0.00', '#,##0.000', '#,##0.0000', '#,##0.00']);
});

test('sheets have names that every program takes', () => {
  const rows = [{ A: '' }];
  const named = (...names: string[]) => xlsxBytes(names.map((name) => ({ name, rows })));
  const files = unzipped(named('P&L: 2026/27', '[?]', 'x'.repeat(40)));
  // Characters that a sheet name can't hold become spaces, and a name with nothing left gets a
  // default. The last one is cut to 31 characters, the limit of Excel.
  expect([...(files.get('xl/workbook.xml') ?? '').matchAll(/<sheet name="([^"]*)"/g)].map(([, name]) => name)).toEqual([
    'P&amp;L  2026 27',
    'Sheet1',
    'x'.repeat(31),
  ]);
  expect(files.get('xl/worksheets/sheet3.xml')).toContain('<row r="2"></row>');
  // Excel compares sheet names without regard to case, so these two are the same.
  expect(() => named('Report', 'report')).toThrow('Each sheet needs its own name');
  expect(() => xlsxBytes([])).toThrow('No data to export');
  expect(() => xlsxBytes([{ rows }, { name: 'b', rows: [] }])).toThrow('No data to export');
});

test('checksums and the letters of columns are those of the formats', () => {
  expect(crc32(new TextEncoder().encode('abc'))).toBe(0x352441c2);
  // The letters count without a zero: 702 is 26 × 26 + 26, the last name with two letters, and 703
  // begins those with three.
  expect([1, 26, 27, 52, 702, 703].map(columnName)).toEqual(['A', 'Z', 'AA', 'AZ', 'ZZ', 'AAA']);
});

test('a workbook is saved under a name of its own kind, and a failure is told', async () => {
  document.body.innerHTML = '<div id="toasts"></div>';
  const names: string[] = [];
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    names.push(this.download);
  });
  await downloadXLSX('Trial_Balance_01/02.CSV', [{ A: '1.00' }]);
  expect(names).toEqual(['Trial_Balance_01_02.xlsx']);
  click.mockImplementation(() => {
    throw new Error('no space left');
  });
  // A failure while saving doesn't reject: the promise resolves and the message appears among the
  // toasts.
  await downloadXLSX('report', [{ A: '1.00' }]);
  expect(document.body.textContent).toContain('Export failed: no space left');
  // Having no rows throws at the call itself, before there is a promise, so this needs no rejects.
  expect(() => downloadXLSX('report', [])).toThrow('No data to export');
});
