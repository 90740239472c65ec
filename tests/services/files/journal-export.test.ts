/*
 * Checks the two forms of a journal export, one with separate debit and credit columns and one
 * with a single signed amount, and the names of their files. A shared journal of three entries
 * runs through both forms, so the same lines can be compared. Journals that are incomplete,
 * inconsistent or out of balance must be refused by both, before any row is returned.
 */
import { expect, test } from 'vitest';
import {
  journalExportCsvRows,
  journalExportFileName,
  journalExportFileNameFor,
  journalExportXeroRows,
} from '../../../public/services/files/journal-export.ts';

/**
 * The extra fields are spread last, so a case can add to the defaults or replace them.
 */
const line = (journal_id: string, debit: string, credit: string, more = {}) => ({
  journal_id,
  debit,
  credit,
  entry_date: '2026-03-07',
  account_code: '0110',
  account_name: 'Cash',
  ...more,
});
const journalOf = (...lines: unknown[]) => ({
  lines,
  currency: 'PKR',
  from: '2026-01-01',
  to: '2026-03-31',
  consistency: 'single-snapshot',
});

/**
 * The lines of b7 stand apart on purpose: numbers go by first appearance, so b7 is 1, a1 is 2 and
 * c3 is 3, and the later line of b7 gets 1 again.
 */
const journal = journalOf(
  line('b7', '25.00', '0.00', { memo: 'Tea', party_name: 'Ali', reference: 'R-1' }),
  line('a1', '0', '-0.00'),
  line('b7', '0.00', '25.00'),
  // A correction on the debit side, as some books write it.
  line('c3', '-4.50', '0.00'),
  line('c3', '0.00', '-4.50', { reversal_of: 'b7' }),
);

test('lines of one journal keep one number, and empty sides stay empty', () => {
  const rows = journalExportCsvRows(journal);
  // A zero leaves its cell empty, also when it is written as -0.00.
  expect(rows.map((row) => [row['Journal No.'], row.Debits, row.Credits])).toEqual([
    [1, '25.00', ''],
    [2, '', ''],
    [1, '', '25.00'],
    [3, '-4.50', ''],
    [3, '', '-4.50'],
  ]);
  expect(
    Object.keys(rows[0] ?? {})
      .slice(0, 6)
      .join(),
  ).toBe('Journal No.,Journal Date,Account Name,Debits,Credits,Description');
  // The reversal names the journal by its number in this file, so the id b7 becomes 1.
  expect(rows[4]).toMatchObject({ Currency: 'PKR', Reverses: 1, Reference: '', 'Journal Date': '2026-03-07' });
});

test('with one amount for both sides, credits are below zero, and a credit below zero is above it', () => {
  const rows = journalExportXeroRows(journal);
  // The amount is debit minus credit: 0.00 - 25.00 gives -25.00, and 0.00 - (-4.50) gives 4.50.
  // The amounts of each journal still add up to zero.
  expect(rows.map((row) => row['*Amount'])).toEqual(['25.00', '0.00', '-25.00', '-4.50', '4.50']);
  expect(rows[0]).toMatchObject({
    '*Narration': 'Journal 1 - Tea',
    '*Date': '07/03/2026',
    Description: 'Tea | Ali | R-1',
    '*AccountCode': '0110',
    '*TaxRate': 'Tax Exempt',
    TrackingOption2: '',
  });
  expect(rows[1]).toMatchObject({ '*Narration': 'Journal 2', Description: '' });
  // Under another narration the second line would be a journal of its own there, which doesn't balance.
  const own = journalOf(line('a', '5', '0', { memo: 'Tea' }), line('a', '0', '5', { memo: 'Paid in cash' }));
  // The memo of the journal's first line goes into the narration of all its lines, while each line
  // keeps its own memo as description.
  expect(journalExportXeroRows(own).map((row) => [row['*Narration'], row.Description])).toEqual([
    ['Journal 1 - Tea', 'Tea'],
    ['Journal 1 - Tea', 'Paid in cash'],
  ]);
});

// In the last case journal a balances at 1 and 1, so the refusal must name journal 2, which is off
// by 0.01.
test.each([
  [{ ...journal, lines: undefined }, 'The journal export is unavailable.'],
  [{ ...journal, consistency: 'paged' }, 'The journal export was not read in one state of the books.'],
  [journalOf(line('a', '1e2', '0')), 'A journal amount is unavailable.'],
  [
    journalOf(line('a', '1', '1'), line('b', '0.01', '0')),
    'Journal 2 in this file does not balance; nothing was exported.',
  ],
])('what could not be booked there as it is here is not exported: %#', (wrong, refusal) => {
  expect(() => journalExportCsvRows(wrong)).toThrow(refusal);
  expect(() => journalExportXeroRows(wrong)).toThrow(refusal);
});

test('a line with both sides has no single amount', () => {
  // This line balances by itself, so the two-column form takes it. A single amount would be 5.00 -
  // 5.00 = 0.00, and both sides would be lost.
  const both = journalOf(line('a', '5.00', '5.00'));
  expect(journalExportCsvRows(both)).toHaveLength(1);
  expect(() => journalExportXeroRows(both)).toThrow(
    'Journal 1 has a line with both a debit and a credit; nothing was exported.',
  );
});

test('the file says which period and currency it holds', () => {
  expect([
    journalExportFileName(journal),
    ...['xero', 'excel'].map((to) => journalExportFileNameFor(journal, to)),
  ]).toEqual([
    'journal-lines_2026-01-01_to_2026-03-31_PKR.csv',
    'journal-lines_2026-01-01_to_2026-03-31_PKR_xero.csv',
    'journal-lines_2026-01-01_to_2026-03-31_PKR.xlsx',
  ]);
});
