/*
 * Exercises BrowserLocalDatabase, which keeps a queue of operations, a pull position and a list of
 * conflicts in the same database as the book. Each test gets a new database and a book on top of
 * it, and some open a second book on the same database to see what outlasts the object. The wall
 * clock is fixed, so times can be compared exactly and moved back or forward by hand. The last
 * test covers the clock class that writes the stamps.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { HybridLogicalClock } from '../../public/local/hybrid-logical-clock.ts';
import { BrowserLocalDatabase } from '../../public/local/local-database.ts';
import { identity, NEXT_DOOR, openSql, SHOP } from '../database/book.ts';

const DAY = 86_400_000;
let db = openSql();
let book = new BrowserLocalDatabase(db, identity);

beforeEach(() => {
  // Only Date is replaced, so timers keep running as usual while the time stands still until a
  // test sets it.
  vi.useFakeTimers({ now: Date.parse('2026-03-02T09:00:00.000Z'), toFake: ['Date'] });
  db = openSql();
  book = new BrowserLocalDatabase(db, identity);
  book.migrate();
});
afterEach(() => vi.useRealTimers());

const queue = (apply = () => {}) =>
  book.mutate({ entityType: 'sale', entityId: 's1', operationType: 'CREATE', payload: { id: 's1' }, apply });

test('a change and its queued operation are written together or not at all', () => {
  db.exec('CREATE TABLE note (text TEXT)');
  const write = () => db.run("INSERT INTO note VALUES ('x')");
  const operation = queue(write);
  expect(book.getOperation(operation.op_id)).toEqual({
    ...operation,
    op_type: 'sale:CREATE',
    engine_version: 'phase2c',
    created_at: '2026-03-02T09:00:00.000Z',
  });
  // The note is already inserted when the error comes. One note and one operation remain, both
  // from the first call, so the second call's insert was undone and nothing was queued for it.
  expect(() =>
    queue(() => {
      write();
      throw new Error('no');
    }),
  ).toThrow('no');
  expect(db.all('SELECT * FROM note')).toHaveLength(1);
  expect(book.getOutboxStats()).toEqual({
    totalOperations: 1,
    pendingOperations: 1,
    failedOperations: 0,
    openConflicts: 0,
  });
});

test('the pull position belongs to one business, and a page with rows of another is refused whole', () => {
  book.setCursor(40);
  // The position of one business means nothing for another: taking over 40 would make the second
  // one skip rows that it never received.
  expect(new BrowserLocalDatabase(db, { ...identity, tenantId: NEXT_DOOR }).cursor()).toBe(0);
  // A position without a tenant counts as that of the business that opens the book, so it isn't
  // pulled again from the start.
  db.run('UPDATE sync_cursor SET tenant_id = NULL');
  expect(book.cursor()).toBe(40);

  const applied: unknown[] = [];
  const apply = (_: unknown, row: object) => void applied.push(row);
  book.applyServerPage([{ id: 1 }], 41, apply);
  // A row without a tenant gets that of the book before it is applied, and the position moves to
  // 41 with its tenant beside it.
  expect(applied).toEqual([{ id: 1, tenant_id: SHOP }]);
  expect(db.get('SELECT cursor, tenant_id FROM sync_cursor')).toEqual({ cursor: 41, tenant_id: SHOP });
  expect(() => book.applyServerPage([{ id: 2, tenant_id: NEXT_DOOR }], 42, apply)).toThrow(/another tenant/);
  // The refused page leaves the position at 41, so those rows are asked for again instead of being
  // passed over.
  expect(book.cursor()).toBe(41);
});

test('a book of an older build gains what it lacks, and keeps its position', () => {
  const older = openSql();
  older.exec(
    'CREATE TABLE sync_cursor (id INTEGER PRIMARY KEY, cursor INTEGER); INSERT INTO sync_cursor VALUES (1, 7)',
  );
  const reopened = new BrowserLocalDatabase(older, identity);
  // Done twice, since schemaVersion() still gives 0 afterwards: the step is reported again on the
  // second run and must do no harm to tables that already have everything.
  for (const _ of [1, 2]) expect(reopened.migrate()).toEqual({ from: 0, to: 1, applied: [1] });
  expect([reopened.cursor(), reopened.schemaVersion()]).toEqual([7, 0]);
});

test('after the wall clock was set back, a reopened book still queues behind its earlier operations', () => {
  const first = queue().op_id;
  vi.setSystemTime(Date.now() - DAY);
  // The new object has no memory of the last stamp. It can learn of the earlier operation only
  // from the database, as the wall clock now reads a day less.
  book = new BrowserLocalDatabase(db, identity);
  book.migrate();
  const second = queue().op_id;
  expect(book.getPendingOperations().map(({ op_id }) => op_id)).toEqual([first, second]);
});

test('only what the server refused is ever cleaned up; a retry brings back what failed too often', () => {
  const [unsent, refused] = [queue().op_id, queue().op_id];
  for (let attempt = 0; attempt < 10; attempt += 1) book.recordOperationError(unsent, 'offline');
  book.recordOperationError(refused, 'Rejected: closed period');
  // Ten failed attempts take the unsent operation out of the pending ones, while one refusal
  // leaves the other among them.
  expect(book.getPendingOperations().map(({ op_id }) => op_id)).toEqual([refused]);

  vi.setSystemTime(Date.now() + 31 * DAY);
  book.cleanupAppliedOperations();
  // After 31 days the refused operation is gone, but the unsent one still counts as failed.
  // Deleting it would lose work that the server never got.
  expect([book.getOperation(refused), book.getOutboxStats().failedOperations]).toEqual([undefined, 1]);
  book.retryOperation(unsent);
  expect(book.getPendingOperations()).toMatchObject([{ op_id: unsent, attempts: 0, last_error: null }]);

  db.exec('DROP TABLE sync_outbox');
  // A missing table has to be an error; zeros would look like an empty queue.
  expect(() => book.getOutboxStats()).toThrow(/no such table/);
});

test('a conflict stays open until it is resolved', () => {
  const id = book.createConflict('op-1', 'rejected', { id: 's1' }, 'Closed period');
  expect(book.getOpenConflicts()).toMatchObject([
    { id, original_payload: '{"id":"s1"}', server_message: 'Closed period' },
  ]);
  book.resolveConflict(id, 'discarded');
  expect(book.getOpenConflicts()).toEqual([]);
});

test('the page clock writes stamps that sort with those of the engine', () => {
  for (const node of ['', 'abc', 'till 1']) expect(() => new HybridLogicalClock(node)).toThrow(/nodeId/);
  const clock = new HybridLogicalClock('till-1');
  // The time is in milliseconds as hexadecimal digits: 1772442000000 is 19cadc69a80, padded to
  // twelve. The fixed width makes stamps sort as text in the order of time.
  expect(clock.now()).toBe('019cadc69a80:0001:till-1');
  expect(clock.observe('no stamp')).toBe(false);
  // Exactly five minutes ahead is still accepted. The clock takes over the later time and goes
  // from counter 9 to 10, and the next now() makes it 11.
  expect(clock.observe(`${(Date.now() + 300_000).toString(16).padStart(16, '0')}:0009:till-2`)).toBe(true);
  expect(HybridLogicalClock.parse(clock.now())).toEqual({
    physical: Date.now() + 300_000,
    logical: 11,
    nodeId: 'till-1',
  });
  expect(() => clock.observe(`${(Date.now() + 300_001).toString(16)}:0000:till-2`)).toThrow(/5 minutes ahead/);
});
