/*
 * Checks that `latestFirst` puts later days first, and within a day the unsent documents and then
 * the higher numbers, with undated ones last. The list has to keep its content when the book it
 * was made from changes afterwards.
 */
import { expect, test } from 'vitest';
import { latestFirst } from '../../../../public/modules/offline-app/registers/latest-first.ts';

const document = (dt: string | undefined, no: string, isUnsent = false) => ({
  ...(dt && { dt }),
  no,
  uid: no,
  ...(isUnsent ? { v6: 1 as const } : { sy: 'now' }),
});

test('documents stand by day and number, those to be sent first, wherever they lie in the book', () => {
  const book = [
    document('2026-03-01', 'INV-9'),
    document('2026-03-02', 'INV-11'),
    document('2026-03-02', 'INV-12'),
    document('2026-03-01', 'INV-10'),
    document(undefined, 'INV-1'),
    document('2026-03-03', 'INV-13'),
    document('2026-03-02', 'T-1', true),
    document('2026-03-02', 'INV-14'),
  ];
  const list = latestFirst(book);
  // Somebody looks at the end first, and the book changes meanwhile.
  expect(list[6]?.no).toBe('INV-9');
  // Removes INV-9, INV-11 and INV-12 from the book, yet the list must still hold all eight.
  book.splice(0, 3);
  expect(list.map(({ no }) => no)).toEqual(['INV-13', 'T-1', 'INV-14', 'INV-12', 'INV-11', 'INV-10', 'INV-9', 'INV-1']);
  expect(latestFirst([])).toHaveLength(0);
});
