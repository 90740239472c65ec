/*
 * Checks that a financial report comes only from a local book that is open and ready, and that the
 * figures built on it are exact. The first test swaps the global `__ZarlenCanonicalRead` through
 * each state of the book. The second calls the helpers with amounts as strings, minor units or
 * decimals, and compares the strings they give back.
 */
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { installOfflineEngine } from '../../public/local/offline-engine.ts';
import {
  readLocalFinancialReport,
  reportAverage,
  reportMajor,
  reportMargin,
} from '../../public/services/canonical-report.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

beforeAll(() => {
  installOfflineEngine();
  installPageMoney('PKR');
});
afterEach(() => void vi.unstubAllGlobals());

test('without an open book there is no report, not an empty one, and none of half a book', () => {
  const range = { from: '2026-03-01', to: '2026-03-31' };
  const financialReport = vi.fn().mockReturnValue({ netMinor: '5' });
  const isOpen = { available: () => true, financialReport };
  // The whole book below has no `snapshotStatus` and is still read, so that method is optional;
  // where it exists, it must say ready.
  const half = { ...isOpen, snapshotStatus: () => ({ ready: false, reason: 'Still downloading' }) };
  for (const book of [undefined, { ...isOpen, available: () => false }, half]) {
    vi.stubGlobal('__ZarlenCanonicalRead', book);
    expect(() => readLocalFinancialReport(range)).toThrow(expect.objectContaining({ code: 'NO_CANONICAL_BOOK' }));
  }
  vi.stubGlobal('__ZarlenCanonicalRead', isOpen);
  expect(readLocalFinancialReport(range)).toEqual({ netMinor: '5' });
  // One call in all: none of the three refused books was asked for its report.
  expect(financialReport).toHaveBeenCalledExactlyOnceWith(range);
});

test('amounts, averages and margins are exact and round away from zero', () => {
  expect(reportMajor('-123450', 'PKR')).toBe('-1234.50');
  expect(reportAverage('100.00', 3, 'PKR')).toBe('33.33');
  // -0.05 over 2 is -0.025, a tie, which goes to -0.03 and not to -0.02.
  expect(reportAverage('-0.05', 2, 'PKR')).toBe('-0.03');
  expect(reportAverage('7.00', 0, 'PKR')).toBe('0.00');
  // 'x' is no amount either, so the message shows that the count is checked first.
  for (const count of [-1, 2.5]) expect(() => reportAverage('x', count, 'PKR')).toThrow('Invalid report count');

  // -5.00 of 300.00 is -1.666… percent, hence -1.7. A margin that rounds to zero loses its minus
  // sign, and zero revenue gives a dash, as there is nothing to divide by.
  const margins = [
    ['12.34', '100.00', '12.3'],
    ['-5.00', '300.00', '-1.7'],
    ['-0.01', '100.00', '0.0'],
    ['5.00', '0.00', '—'],
  ] as const;
  for (const [net, revenue, margin] of margins) expect(reportMargin(net, revenue, 'PKR')).toBe(margin);
});
