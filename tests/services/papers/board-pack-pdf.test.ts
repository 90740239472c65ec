import { PDFDocument } from 'pdf-lib';
import { expect, test } from 'vitest';
import { speechIn } from '../../../public/core/phrases.ts';
import { boardPackPapers } from '../../../public/services/papers/board-pack-paper.ts';
import { renderBoardPackPdf } from '../../../public/services/papers/board-pack-pdf.ts';
import type { CollectionReport } from '../../../public/services/parties/collection-report.ts';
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
const dues = { total: '1250.50', overdue: '250.00', due_today: '0', upcoming: '0', no_due_date: '1000.50' };
const party = { id: '1', name: 'Ayesha', ...dues, oldest_due_date: null, newest_due_date: null };

test('the whole pack is numbered through, keeps a long list in order and says what is missing', async () => {
  const drawn = watchText();
  const customers: CollectionReport = {
    as_of: '2026-04-01',
    currency: 'PKR',
    unclassified: '0',
    dated_ahead: '0',
    balances: {},
    ...dues,
    rows: Array(40).fill(party),
  };
  const flow = { openingMinor: 0n, closingMinor: 123456700n };
  const content = {
    pack: boardPack.build({ report, previous: report, flow }),
    customers: { ok: true, value: customers } as const,
    suppliers: undefined,
    remarks: [],
    note: 'Rent rises.\n\nNew godown.',
  };
  const words = {
    ...speechIn('en'),
    month: 'March 2026',
    monthBefore: 'February 2026',
    date: '2026-03-31',
    currency: 'PKR',
    amount: (minor: bigint) => `${minor / 100n}.00`,
  };
  const papers = boardPackPapers(content, words, 'Corner shop');
  const pdf = await PDFDocument.load(await renderBoardPackPdf(papers, speechIn('en'), { unicodeFont }));
  expect(pdf.getPageCount()).toBe(8);
  const textsOf = (page: number) => drawn.filter((one) => one.page === page).map(({ text }) => text);
  expect(textsOf(1)).toEqual(expect.arrayContaining(['Summary', '1,234,567.00', 'Page 1 of 8']));
  expect(textsOf(2)).toContain('Opening plus money in less money out does not equal closing.');
  for (const page of [5, 6]) expect(textsOf(page)).toEqual(expect.arrayContaining(['Who owes us', 'Name', 'Ayesha']));
  expect(textsOf(6)).toContain('Total receivable');
  expect(textsOf(7)).toContain('Needs a connection');
  expect(textsOf(8)).toEqual(expect.arrayContaining(['Rent rises.', 'New godown.']));
});
