import { expect, test } from 'vitest';
import { receiptNote, receiptNumberIn } from '../../public/shared/receipt-number.ts';

test('an invoice bears the number of the till, never a word that somebody noted on it', () => {
  expect(receiptNumberIn(receiptNote('INV-1043'))).toBe('INV-1043');
  for (const note of ['Receipt attached', 'Receipt 4512', 'Receipt INV-1043 lost', null]) {
    expect(receiptNumberIn(note)).toBeUndefined();
  }
});
