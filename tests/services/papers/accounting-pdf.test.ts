/*
 * Checks that an accounting document becomes a PDF with everything in it, or is refused with a
 * message. Each test changes a few fields of one sound statement and renders it, into a new file
 * or into one that is handed in. What was drawn is read from the list that watchText gives back,
 * with the page and position of each text, so watchText has to be called before rendering.
 */
import { PDFDocument } from 'pdf-lib';
import { expect, test } from 'vitest';
import { renderAccountingPdf } from '../../../public/services/papers/accounting-pdf.ts';
import type { AccountingDocumentModel } from '../../../public/shared/accounting-document.ts';
import { unicodeFont, watchText } from './pdf-fixture.ts';

const row = ['Sugar', '2', '2500.00'];
const statement: AccountingDocumentModel = {
  kind: 'statement',
  business: 'Corner shop',
  title: 'Statement 7',
  party: 'Ahmed',
  currency: 'PKR',
  date: '2026-03-10',
  columns: ['Item', 'Qty', 'Amount'],
  amountColumns: [2],
  rows: [row],
  totals: [['Total', '2500.00']],
};
/**
 * Without a pdf the second argument stays undefined and the renderer makes its own file. With one,
 * the pages are added to it.
 */
const render = (change: object = {}, pdf?: PDFDocument) =>
  renderAccountingPdf({ ...statement, ...change }, pdf && (async () => pdf), { unicodeFont });
/**
 * One single row whose first cell has as many lines as asked for, to test the height of a row.
 */
const lines = (count: number) => [[Array(count).fill('Sugar').join('\n'), '1', '1']];
const letterhead = (...texts: string[]) => ({ identity: { logo: '', lines: texts, footer: '' } });

const INCOMPLETE = 'Complete accounting document is unavailable';
const INEXACT = 'Exact document amounts are unavailable';

// The seven columns come without rows or amount columns, so nothing but their number can be at
// fault. Nine letterhead lines are too many by count, while eight are refused here because each is
// 280 characters long and wraps. A row of 48 lines is too high for a page; the next test has one
// of 42 that fits.
test.each([
  ['no business', { business: '' }, INCOMPLETE],
  ['seven columns', { columns: Array(7).fill('A'), rows: [], amountColumns: [] }, INCOMPLETE],
  ['10,001 rows', { rows: Array(10_001).fill(row) }, INCOMPLETE],
  ['a short row', { rows: [['Sugar', '2']] }, INEXACT],
  ['a grouped amount', { rows: [['Sugar', '2', '2,500.00']] }, INEXACT],
  ['a number as amount', { totals: [['Total', 2500]] }, INEXACT],
  ['an amount column that is not there', { amountColumns: [3] }, INEXACT],
  ['narrow columns', { columnWidths: [100, 50, 50] }, 'Invalid PDF column widths'],
  ['nine letterhead lines', letterhead(...Array(9).fill('Lahore')), 'Document letterhead is too long'],
  ['a letterhead of many lines', letterhead(...Array(8).fill('Bazaar '.repeat(40))), 'Document letterhead is too long'],
  ['a high title', { title: 'Statement '.repeat(80) }, 'Document header is too tall for the PDF page'],
  ['a wide amount', { rows: [['Sugar', '2', '1'.repeat(40)]] }, 'Document amount is too wide for the PDF column'],
  ['a wide total', { totals: [['Total', '1'.repeat(120)]] }, 'Document amount is too wide for the PDF page'],
  ['a high row', { rows: lines(48) }, 'Document row is too tall for the PDF page'],
])('%s is refused, not cut', async (_, change, refusal) => {
  await expect(render(change)).rejects.toThrow(refusal);
});

test('every page says whose it is, and only the first has the letterhead', async () => {
  const drawn = watchText();
  // The 55 plain rows run over the first page, and the row of 42 lines needs most of a page to
  // itself, which makes three pages.
  const rows = [...Array(55).fill(row), ...lines(42)];
  const pdf = await PDFDocument.load(await render({ rows, ...letterhead('Main Bazaar, Lahore') }));
  expect(pdf.getPageCount()).toBe(3);
  const textsOf = (page: number) => drawn.filter((one) => one.page === page).map(({ text }) => text);
  for (const page of [1, 2, 3]) {
    const head = ['Corner shop', 'Statement 7', 'Ahmed', '10 Mar 2026', 'Amounts in PKR', 'Item', 'Qty', 'Amount'];
    expect(textsOf(page)).toEqual(expect.arrayContaining([...head, `Page ${page} of 3`]));
    expect(textsOf(page).includes('Main Bazaar, Lahore')).toBe(page === 1);
  }
  expect(textsOf(3)).toEqual(expect.arrayContaining(['Total', 'PKR 2500.00']));
  // The amounts end below one another.
  expect(new Set(drawn.filter(({ text }) => text === '2500.00').map(({ x }) => x)).size).toBe(1);
});

test('what a purchase comes to stands out, not its tax, and a long title breaks before its number', async () => {
  const drawn = watchText();
  const totals = [
    ['Saved purchase total', '950.00'],
    ['Saved tax', '17.00'],
  ];
  await render({ totals, title: 'Customer purchase order · CPO-000001' });
  const texts = drawn.map(({ text }) => text);
  // The purchase total gets the currency in front, while the tax is drawn as the bare 17.00. The
  // number of the order is a text of its own, so it stands whole on its line.
  expect(texts).toEqual(expect.arrayContaining(['PKR 950.00', '17.00', 'CPO-000001']));
  // The dot that joins title and number must not be left hanging at the end of the line above.
  expect(texts.some((text) => text.endsWith('·'))).toBe(false);
});

test('sections in one file count their own pages', async () => {
  const drawn = watchText();
  const pdf = await PDFDocument.create();
  // This section fills two pages of the shared file. The next adds one, and its result is the
  // whole file of three pages, though its own count starts again at 1.
  await render({ rows: Array(40).fill(row) }, pdf);
  const whole = await PDFDocument.load(await render({ title: 'Notes' }, pdf));
  expect(whole.getPageCount()).toBe(3);
  const numbers = drawn.map(({ text }) => text).filter((text) => text.startsWith('Page '));
  expect(numbers).toEqual(['Page 1 of 2', 'Page 2 of 2', 'Page 1 of 1']);
});
