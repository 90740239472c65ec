/*
 * Runs the SQLite wrapper against real databases. Most tests share one in-memory connection that
 * is not emptied in between, so a test that stores rows creates a table with a name of its own.
 * The last test opens one file twice, because a lock held by another connection cannot be shown
 * with a single one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { SqlValue } from '../../packages/database/sqlite-like.ts';
import { openSqlite, withoutWaiting } from '../../server/sqlite.ts';

const db = openSqlite(':memory:');

test('values come back as they went in, with the types that they have in the page', () => {
  const values = [null, -2.5, 9_007_199_254_740_991, 'x', new Uint8Array([1, 2])];
  const row = Object.fromEntries(values.map((value, at) => ['abcde'[at], value]));
  expect(db.all('SELECT ? AS a, ? AS b, ? AS c, ? AS d, ? AS e', values)).toEqual([row]);

  // The cast gets a boolean past the type, and it comes back as 1. Numbers are bound by value: 5
  // arrives as an integer, 1.5 as a real.
  const [whole, half, careless] = [5, 1.5, true as unknown as SqlValue];
  expect(db.get('SELECT typeof(?) AS whole, typeof(?) AS half, ? AS careless', [whole, half, careless])).toEqual({
    whole: 'integer',
    half: 'real',
    careless: 1,
  });
  // Only the NUL character is dropped; the space after it stays.
  expect(db.get('SELECT ? AS text', ['TEA\0 2'])).toEqual({ text: 'TEA 2' });
});

test.each([
  ['half an emoji', 'Tea \ud83d', 'Tea \ufffd'],
  ['its other half behind what looks like the first', '\\ud83d\ude00', '\\ud83d\ufffd'],
  ['both halves, apart', '\ud83d\\ude00', '\ufffd\\ude00'],
  ['a whole one', '😀 \\ud83d', '😀 \\ud83d'],
])('%s can be read out of JSON', (_what, text, read) => {
  expect(db.get("SELECT ? ->> 'text' AS text", [JSON.stringify({ text })])).toEqual({ text: read });
});

test('a failed level undoes its own statements and leaves those around it', () => {
  db.exec('CREATE TABLE note (text TEXT UNIQUE)');
  const write = (text: string) => db.run('INSERT INTO note VALUES (?)', [text]);
  db.transaction(() => {
    write('kept');
    const twice = () => {
      write('gone');
      write('kept');
    };
    // The expectation catches the error inside the outer level, which therefore goes on and
    // commits its own 'kept'.
    expect(() => db.transaction(twice)).toThrow(/UNIQUE/);
  });
  expect(db.all('SELECT * FROM note')).toEqual([{ text: 'kept' }]);
});

test('nothing is kept of a transaction that SQLite itself has ended, as on a full disk, whatever goes on after it', () => {
  db.exec('CREATE TABLE sold (id INTEGER)');
  const sell = () => db.run('INSERT INTO sold VALUES (1)');
  const fail = () => {
    // A rollback by hand ends the transaction behind the wrapper's back, as SQLite does on some
    // errors.
    db.exec('ROLLBACK');
    throw new Error('full');
  };
  const sellMany = () => {
    sell();
    // The later two fail with the first error although nothing is wrong with them. Run outside a
    // transaction, their rows would be committed one by one.
    for (const work of [() => db.transaction(fail), () => db.transaction(sell), sell]) expect(work).toThrow('full');
  };
  expect(() => db.transaction(sellMany)).toThrow(/no transaction/);
  expect(db.all('SELECT * FROM sold')).toEqual([]);
  // The remembered failure ends with the outermost level, so new work succeeds.
  db.transaction(sell);
  expect(db.all('SELECT * FROM sold')).toEqual([{ id: 1 }]);
});

test('a posted row is guarded against what would take its place, too', () => {
  // REPLACE removes the old row without a DELETE statement, and SQLite fires delete triggers for
  // that only while recursive triggers are switched on for the connection.
  db.exec(`CREATE TABLE entry (id INTEGER PRIMARY KEY, total INTEGER); INSERT INTO entry VALUES (1, 5);
    CREATE TRIGGER kept BEFORE DELETE ON entry BEGIN SELECT RAISE(ABORT, 'posted'); END`);
  expect(() => db.run('INSERT OR REPLACE INTO entry VALUES (1, 6)')).toThrow('posted');
});

test('whoever gave up waiting for the write of another server reads on what that one has written', ({
  onTestFinished,
}) => {
  const folder = mkdtempSync(join(tmpdir(), 'zarlen-busy-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [one, other] = [openSqlite(join(folder, 'book')), openSqlite(join(folder, 'book'))];
  one.exec('CREATE TABLE sales (total INTEGER); INSERT INTO sales VALUES (1)');
  // The empty transaction must fail as well, so the write lock has to be taken at its start and
  // not at its first write.
  const writes = [
    () => one.run('UPDATE sales SET total = 0'),
    () => one.get('UPDATE sales SET total = 0 RETURNING total'),
    () => one.transaction(() => {}),
  ];
  for (const [at, write] of writes.entries()) {
    other.transaction(() => {
      // Both connections live on one thread, so waiting here could not end: the other one commits
      // only after this callback returns.
      expect(() => withoutWaiting(one, write)).toThrow('locked');
      other.run('UPDATE sales SET total = ?', [at]);
    });
    // A read snapshot left open by the failed write would still show the older total.
    expect(one.get('SELECT total FROM sales')).toEqual({ total: at });
    one.transaction(() => one.run('UPDATE sales SET total = 5'));
  }
  one.close();
  other.close();
});
