/*
 * Checks that `carryOwn` lifts the `total_changes()` of the next book above that of the last,
 * though it starts lower, as only the last had a shop opened in it.
 */
import { expect, test } from 'vitest';
import { carryOwn } from '../../public/local/book-beside.ts';
import { openBook, openShop } from '../database/book.ts';

test('sums that were remembered of the last book are never taken for those of the one in its place', () => {
  const [last, next] = [openBook().db, openBook().db];
  openShop(last);
  const changesIn = ({ get }: typeof last) => Number(get('SELECT total_changes() AS n')?.n);
  expect(changesIn(next)).toBeLessThan(changesIn(last));
  carryOwn(last, next);
  expect(changesIn(next)).toBeGreaterThan(changesIn(last));
});
