/*
 * Checks a month's board pack from its figures to the finished PDF. boardPack.build makes the
 * statements, boardPackPapers puts them into words as papers, and renderBoardPackPdf draws those
 * as one file whose pages are numbered through. The figures are chosen so that a long list, a
 * difference, a part that can't be had and a note all show up on known pages.
 */
import { PDFDocument } from 'pdf-lib';
import { expect, test } from 'vitest';
import { speechIn } from '../../../public/core/phrases.ts';
import { boardPackPapers } from '../../../public/services/papers/board-pack-paper.ts';
import { renderBoardPackPdf } from '../../../public/services/papers/board-pack-pdf.ts';
import { boardPack } from '../../../public/services/reports/board-pack.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { unicodeFont, watchText } from './pdf-fixture.ts';

installPageMoney('PKR');

const report = {
  currency: 'PKR',
  asOf: '2026-03-31',
  rows: [],
  balanced: true,
  totalDebitMinor: '0',
  totalCreditMinor: '0',
  differenceMinor: '0',
  revenueMinor: '0',
  otherIncomeMinor: '0',
  expensesMinor: '0',
  netMinor: '0',
};
/**
 * Late 250.00 out of 1250.50 owed. Forty of these make the 10,000.00 and 50,020.00 given as sums
 * of the list below.
 */
const party = { name: 'Ayesha', late: 25_000n, total: 125_050n };

test('the whole pack is numbered through, keeps a long list in order and says what is missing', async () => {
  const drawn = watchText();
  const customers = { rows: Array(40).fill(party), late: 1_000_000n, total: 5_002_000n };
  // 80.00 of it was paid ahead by somebody, which the balance sheet has among the liabilities.
  const receivable = { code: '1100', name: 'Debtors', type: 'Asset', debitMinor: '5010000', creditMinor: '0' };
  // The balance sheet has 50,100.00 from debitMinor, the customer list 50,020.00. The 80.00
  // between them is what the pack must explain as paid ahead.
  const owed = {
    ...report,
    rows: [{ ...receivable, lines: 1, periodNetDebitMinor: '0', id: '1', netDebitMinor: '0', netCreditMinor: '0' }],
  };
  // The account moves nothing in the period, so an opening of 0 can't lead to this closing, and
  // page 2 has to say so.
  const flow = { openingMinor: 0n, closingMinor: 123456700n };
  const content = {
    pack: {
      ...boardPack.build({ report: owed, previous: report, flow, subtype: () => 'Accounts Receivable' }),
      customers: { ok: true, value: customers } as const,
      suppliers: { ok: false, reason: 'Too old', isForRole: false } as const,
    },
    remarks: [],
    note: 'Rent rises.\n\nNew godown.',
  };
  const words = {
    ...speechIn('en'),
    month: 'March 2026',
    monthBefore: 'February 2026',
    date: '2026-03-31',
    currency: 'PKR',
    // Cuts off the last two digits and puts in no commas: 125_050n becomes 1250.00.
    amount: (minor: bigint) => `${minor / 100n}.00`,
  };
  const papers = boardPackPapers(content, words, 'Corner shop');
  const pdf = await PDFDocument.load(await renderBoardPackPdf(papers, speechIn('en'), { unicodeFont }));
  expect(pdf.getPageCount()).toBe(8);
  const textsOf = (page: number) => drawn.filter((one) => one.page === page).map(({ text }) => text);
  expect(textsOf(1)).toEqual(expect.arrayContaining(['Summary', '1,234,567.00', 'Page 1 of 8']));
  expect(textsOf(2)).toContain('Opening plus money in less money out does not equal closing.');
  // The forty customers run over two pages, and the heading and column names are repeated on the
  // second.
  for (const page of [5, 6]) expect(textsOf(page)).toEqual(expect.arrayContaining(['Who owes us', 'Name', 'Ayesha']));
  expect(textsOf(6)).toEqual(
    expect.arrayContaining(['Total receivable', '50,020.00', 'Paid ahead', '80.00', 'Owed to us', '50,100.00']),
  );
  // The suppliers could not be had, yet they keep their page and are not left out silently.
  expect(textsOf(7)).toContain('Unavailable');
  expect(textsOf(8)).toEqual(expect.arrayContaining(['Rent rises.', 'New godown.']));
});
