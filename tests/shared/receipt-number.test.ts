/*
 * Checks how receipt numbers are built for each till and found again in the note of an invoice.
 */
import { expect, test } from 'vitest';
import { receiptNote, receiptNumberIn, seriesOf, tillNumber, unknownTill } from '../../public/shared/receipt-number.ts';

test('an invoice bears the number of the till, never a word that somebody noted on it', () => {
  expect(receiptNumberIn(receiptNote('INV-1043'))).toBe('INV-1043');
  for (const note of ['Receipt attached', 'Receipt 4512', 'Receipt INV-1043 lost', null]) {
    expect(receiptNumberIn(note)).toBeUndefined();
  }
});

test('each till has a series of its own, and its numbers are known as those of receipts', () => {
  // Tills 0 and 1 both use the bare prefix. From 2 on the till is written in letters as
  // spreadsheet columns are: 26 is Z, 27 is AA, and 703 is AAA, since 26 + 676 numbers come before
  // it.
  const series = [0, 1, 2, 26, 27, 28, 703].map((till) => seriesOf('INV', till));
  expect(series).toEqual(['INV', 'INV', 'INVB', 'INVZ', 'INVAA', 'INVAB', 'INVAAA']);
  expect(receiptNumberIn(receiptNote('INVAB-1043'))).toBe('INVAB-1043');
  // Both ends of the random range must still give four letters.
  for (const fraction of [0, 0.9999999]) {
    expect(seriesOf('INV', unknownTill({ fraction: () => fraction }))).toMatch(/^INV[A-Z]{4}$/);
  }
  // The server's own are INV-100000 by then.
  expect([99_999, 100_000].map((count) => tillNumber('INV', count))).toEqual(['INV-99999', 'INV-0100000']);
});
