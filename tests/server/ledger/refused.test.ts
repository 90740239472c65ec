/*
 * Checks how refused uploads are trimmed in an in-memory book. The test fills a conflicts table
 * with two open and three settled rows, then calls limitRefused several times on that same table,
 * so each expectation builds on what the call before it left.
 */
import { expect, onTestFinished, test } from 'vitest';
import { limitRefused } from '../../../server/ledger/sync/conflicts.ts';
import { openSqlite } from '../../../server/sqlite.ts';

test('refused uploads do not fill the book: what is settled goes first, and what a person dropped stays known', () => {
  const book = openSqlite(':memory:');
  onTestFinished(book.close);
  book.exec('CREATE TABLE server_conflicts (id, operation, created_at, resolution, resolved_at)');
  const rows = [
    ['open', '1', null, null],
    ['open later', '2', null, null],
    ['posted', '3', 'retry', '3'],
    ['posted later', '3', 'retry', '5'],
    ['dropped', '3', 'ignored', '4'],
  ];
  for (const [id = null, ...rest] of rows) {
    const operation = JSON.stringify({ op_id: id, payload: { notes: 'x'.repeat(1000) } });
    book.run('INSERT INTO server_conflicts VALUES (?, ?, ?, ?, ?)', [id, operation, ...rest]);
  }
  const left = () =>
    book
      .all("SELECT id, json_type(operation, '$.payload') AS payload FROM server_conflicts ORDER BY rowid")
      .map(({ id, payload }) => (payload ? id : `refusal of ${id}`));

  limitRefused({ book });
  expect(left()).toEqual(rows.map(([id]) => id));
  // Each operation is a little over 1000 characters, so five exceed 3500 and three fit: the two
  // settled earliest, at '3' and '4', lose their payload.
  limitRefused({ book }, { size: 3500 });
  expect(left()).toEqual(['open', 'open later', 'refusal of posted', 'posted later', 'refusal of dropped']);
  limitRefused({ book }, { size: 1500, count: 2 });
  expect(left()).toEqual(['open', 'refusal of open later', 'refusal of dropped']);
  limitRefused({ book }, { count: 1 });
  expect(left()).toEqual(['open', 'refusal of dropped']);
});
