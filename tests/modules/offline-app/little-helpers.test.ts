// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { remapAccountCodes } from '../../../public/modules/offline-app/book/chart.ts';
import { emptyBook } from '../../../public/modules/offline-app/book/records.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openShell } from './shell.ts';

// Checks small helpers one at a time: CSV cells, new codes, party options, dates and sizes, and
// the move of an older chart of accounts. Most are called on a shell opened for that test alone,
// while remapAccountCodes works directly on a book and changes it in place.
afterEach(() => void vi.unstubAllGlobals());

// A leading = or @ gets an apostrophe, also after a semicolon, where some spreadsheets start a new
// cell. Negative figures such as -5% stay as they are, and -1,250.50 is quoted only for its comma.
test.each([
  ['=SUM(A1)', "'=SUM(A1)"],
  ['-1,250.50', '"-1,250.50"'],
  ['-5%', '-5%'],
  ['@shop', "'@shop"],
  ['Rice;=1+1', "Rice;'=1+1"],
  ['5" nail', '"5"" nail"'],
  [null, ''],
])('the CSV cell of %s can neither break the file nor run in a spreadsheet', (value, cell) => {
  expect(openShell().csvCell(value)).toBe(cell);
});

test('codes go on after the highest one, whatever its letters', () => {
  const { nextCode } = openShell();
  const after = (...codes: string[]) =>
    nextCode(
      codes.map((c) => ({ c })),
      'CUST-',
    );
  // X-120 outranks CUST-002, so 121 follows, and 999 grows to four digits. The last two codes
  // don't count, and numbering starts at 001.
  expect([
    after(),
    after('CUST-002', 'X-120'),
    after('CUST-999'),
    after('9f3c-12'),
    after('EAN-89640001234567890'),
  ]).toEqual(['CUST-001', 'CUST-121', 'CUST-1000', 'CUST-001', 'CUST-001']);
});

test('two parties of one name can be told apart, and archived ones are not offered', () => {
  const list = [
    { c: 'CUST-001', n: 'Ali  Traders', p: '0300-1' },
    { c: 'CUST-002', n: 'ali traders', p: '—' },
    { c: 'CUST-003', n: '<Sana>', p: '0300-3' },
    { c: 'CUST-004', n: '<Sana>', arch: 1 as const },
  ];
  // The first two names are equal apart from case and spacing, so each gets its phone, or its code
  // where the phone is only a dash. Sana needs neither, as her namesake is archived.
  expect(openShell().partyOptions(list)).toBe(
    '<option value="CUST-001">Ali  Traders · 0300-1</option>' +
      '<option value="CUST-002">ali traders · CUST-002</option>' +
      '<option value="CUST-003">&lt;Sana&gt;</option>',
  );
});

test('the dates on the dashboard are those of the business, and sizes are short', () => {
  vi.stubGlobal('__ZARLEN_ME__', { timezone: 'Asia/Karachi' });
  const markup = '<p id="dashDate"></p>';
  // 20:00 UTC is already 01:00 on the next day in Karachi, so the date must be the 26th.
  const shell = openShell(markup, [], fakePlatform({ now: '2026-08-25T20:00:00.000Z' }));
  shell.renderDateLines();
  expect(shell.$('#dashDate')?.textContent).toBe('Wednesday, 26 Aug 2026 · PKR');
  expect(shell.monthLabel()).toBe('August 2026');
  expect([0, 512, 1024, 1536, 10_240, 1_048_576].map(shell.fmtBytes)).toEqual([
    '0 B',
    '512 B',
    '1 KB',
    '1.5 KB',
    '10 KB',
    '1 MB',
  ]);
});

test('a book of the older chart moves to the codes of today, once', () => {
  const bank = (c: string, b: number) => ({ c, n: `Bank ${c}`, k: 'asset' as const, s: 'Bank & Cash', b });
  const book = { ...emptyBook(), accounts: [bank('1010', 1), bank('1020', 5000), bank('1030', 2000), bank('1040', 3)] };
  const { accounts } = book;
  // Three codes move: 1010 becomes 1000, and 1020 and 1030 both become 1010, where 5000 and 2000
  // add up to 7000. 1040 stays.
  expect(remapAccountCodes(book, 1)).toBe(3);
  expect(accounts.slice(0, 3).map(({ c, n, b }) => [c, n, Number(b)])).toEqual([
    ['1000', 'Bank 1010', 1],
    ['1010', 'Bank 1020', 7000],
    ['1040', 'Bank 1040', 3],
  ]);
  expect(accounts.length).toBe(20);
  const moved = structuredClone(book);
  expect(remapAccountCodes(book, 2)).toBe(0);
  expect(book).toEqual(moved);
});
