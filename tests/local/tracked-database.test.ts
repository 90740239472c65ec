import initSqlJs, { type Database } from 'sql.js';
import { expect, test } from 'vitest';
import { openTracked, withChanges } from '../../public/local/tracked-database.ts';

const SQL = await initSqlJs();

function imageOf(sql: string): Uint8Array<ArrayBuffer> {
  const database = new SQL.Database();
  database.run(sql);
  return database.export() as Uint8Array<ArrayBuffer>;
}

const sumOf = (database: Database) => database.exec('SELECT COUNT(*), SUM(n), SUM(length(t)) FROM note')[0]?.values;

/** Opens an image and reads all of it. */
function contentOf(image: Uint8Array) {
  const database = new SQL.Database(image);
  expect(database.exec('PRAGMA integrity_check')[0]?.values).toEqual([['ok']]);
  return sumOf(database);
}

const FILL = `WITH RECURSIVE row (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM row WHERE n < 200)
  INSERT INTO note (n, t) SELECT n, hex(randomblob(150)) FROM row`;

test('an image and its later changes make up the book, whatever was written, undone and not stored at once', () => {
  const image = imageOf(`CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); CREATE INDEX by_text ON note (t); ${FILL}`);
  const tracked = openTracked(SQL, image);
  const { database } = tracked;
  const changes = [];
  for (let round = 1; round <= 12; round += 1) {
    database.run(round % 3 ? FILL : 'DELETE FROM note WHERE id % 3 = 0');
    database.run(`BEGIN; UPDATE note SET n = 0; ${FILL}; ROLLBACK`);
    database.run(`UPDATE note SET n = n + 1, t = t || 'x' WHERE id % 7 = ${round % 7}`);
    const change = tracked.changes(Infinity);
    // What could not be stored comes again with the next change.
    if (round % 4 === 0) continue;
    tracked.stored();
    if (change) changes.push(change);
    expect(contentOf(withChanges(image.slice(), changes))).toEqual(sumOf(database));
  }
  expect(changes).toHaveLength(9);
});

test('a small change of a large book is a small change', () => {
  const tracked = openTracked(SQL, imageOf(`CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); ${FILL}; ${FILL}`));
  tracked.database.run('UPDATE note SET n = 5 WHERE id = 300');
  expect(tracked.changes(Infinity)?.length).toBeLessThan(10_000);
});

test('a book grows in its place, and is asked for whole once the engine has packed it into another file', () => {
  const { database, changes, stored } = openTracked(SQL);
  database.run('CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); INSERT INTO note VALUES (1, 1, zeroblob(20000000))');
  expect(changes(Infinity)?.length).toBeGreaterThan(20_000_000);
  stored();
  expect(changes(4_000)).toBeNull();
  stored();
  database.run('INSERT INTO note VALUES (2, 2, 2)');
  expect(changes(Infinity)?.length).toBeLessThan(20_000);
  database.run('DELETE FROM note; VACUUM');
  expect(changes(Infinity)).toBeNull();
});
