/*
 * Checks that a book kept as one database image and a list of later changes can be put together
 * again. The tests write through the database that openTracked gives, take its changes() or
 * image(), and call stored() once these count as kept. The pieces are laid over an earlier image
 * with writeChanges, and the result is opened afresh and compared with sums from the live
 * database. What was taken but not confirmed has to come again, so the order of writing, taking
 * and confirming is part of what is tested.
 */
import initSqlJs, { type Database } from 'sql.js';
import { expect, test } from 'vitest';
import { BookFile } from '../../public/local/book-file.ts';
import { openTracked, type Pieces, writeChanges } from '../../public/local/tracked-database.ts';

const SQL = await initSqlJs();

function imageOf(sql: string): Uint8Array<ArrayBuffer> {
  const database = new SQL.Database();
  database.run(sql);
  return database.export() as Uint8Array<ArrayBuffer>;
}

const fileOf = (sql: string) => BookFile.of(imageOf(sql));

/**
 * The sums multiplied by id tie values to their rows: two notes that swapped their n or their
 * first letters would leave the plain sums equal but change these.
 */
const sumOf = (database: Database) =>
  database.exec('SELECT COUNT(*), SUM(n), SUM(length(t)), SUM(n * id), SUM(unicode(t) * id) FROM note')[0]?.values;

/** Opens an image and reads all of it. */
function contentOf(image: Uint8Array) {
  const database = new SQL.Database(image);
  expect(database.exec('PRAGMA integrity_check')[0]?.values).toEqual([['ok']]);
  return sumOf(database);
}

/** The book that was stored in these pieces. */
function fileIn(pieces: Pieces): BookFile {
  const file = new BookFile();
  for (const piece of pieces) file.append(piece);
  return file;
}

/**
 * Null counts as 0 bytes here, just like an empty list.
 */
const sizeOf = (pieces: Pieces | null) => [...(pieces ?? [])].reduce((size, { length }) => size + length, 0);

/**
 * Adds 200 rows with 300 random hex characters each, about 60 kB of text that no earlier row
 * holds.
 */
const FILL = `WITH RECURSIVE row (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM row WHERE n < 200)
  INSERT INTO note (n, t) SELECT n, hex(randomblob(150)) FROM row`;

test('an image and its later changes make up the book, whatever was written, undone and not stored at once', () => {
  const image = imageOf(`CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); CREATE INDEX by_text ON note (t); ${FILL}`);
  const tracked = openTracked(SQL, BookFile.of(image));
  const { database } = tracked;
  const changes = [];
  for (let round = 1; round <= 12; round += 1) {
    database.run(round % 3 ? FILL : 'DELETE FROM note WHERE id % 3 = 0');
    // This writes to every row before it is undone, and nothing of it may show in the stored book.
    database.run(`BEGIN; UPDATE note SET n = 0; ${FILL}; ROLLBACK`);
    database.run(`UPDATE note SET n = n + 1, t = t || 'x' WHERE id % 7 = ${round % 7}`);
    const change = tracked.changes();
    // The sums are taken before the next rows go in, because the change must hold the moment it
    // was asked for, although its pieces are read only afterwards.
    const then = sumOf(database);
    // They are read while the shop goes on selling.
    database.run(FILL);
    const pieces = [...(change ?? [])];
    // What could not be stored comes again with the next change.
    if (round % 4 === 0) continue;
    // Rounds 4, 8 and 12 never get here, so the change of round 5 has to bring that of round 4
    // along, or the comparison below fails.
    tracked.stored();
    changes.push(...pieces);
    // Each check starts from the first image and lays all kept changes over it in their order, so
    // that later pieces win over earlier ones.
    const stored = BookFile.of(image);
    writeChanges(stored, changes);
    expect(contentOf(stored.subarray(0, stored.size))).toEqual(then);
  }
});

test('a book in a new file is stored whole, also after a save that failed, and then by its changes', () => {
  const file = fileOf(`CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); ${FILL}`);
  const tracked = openTracked(SQL, file, { isStored: false });
  expect([tracked.storedPart(0, 0), tracked.changes()]).toEqual([null, null]);
  // This image is taken without a call of stored(), as when the save fails, so the answers below
  // are still null.
  expect(fileIn(tracked.image()).size).toBe(tracked.size());
  tracked.database.run(FILL);
  expect([tracked.storedPart(0, 0), tracked.changes()]).toEqual([null, null]);
  const stored = fileIn(tracked.image());
  tracked.stored();
  expect(tracked.storedPart(0, 0)).toEqual([]);
  tracked.database.run(FILL);
  writeChanges(stored, [...(tracked.changes() ?? [])]);
  expect(contentOf(stored.subarray(0, stored.size))).toEqual(sumOf(tracked.database));
});

test('what turns back to what it was is stored as it is now, whichever saves failed and whatever was stored whole', () => {
  const tracked = openTracked(SQL);
  const { database } = tracked;
  database.run(`CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); ${FILL}`);
  // Side 0 writes 0 and 'a', side 1 writes 1 and 'b', so the same rows go back and forth between
  // two contents.
  const turn = (side: number) =>
    database.run(`UPDATE note SET n = ${side}, t = '${'ab'[side]}' || substr(t, 2) WHERE id % 5 = 0`);
  let stored = new BookFile();
  let changes: Uint8Array<ArrayBuffer>[] = [];
  for (let round = 0; round < 80; round += 1) {
    // The side turns every three rounds: 0 to 2 write side 0, 3 to 5 side 1, and 6 to 8 side 0
    // again.
    const side = Math.floor(round / 3) % 2;
    turn(side);
    const change = [...(tracked.changes({ inBlocks: round % 11 === 0 }) ?? [])];
    // A write comes between a save that was refused and the image that is stored in its place.
    if (round % 13 === 0) {
      turn(1 - side);
      stored = fileIn(tracked.image());
      // The new image already holds the earlier changes. Laying them over it again would bring
      // back older contents.
      changes = [];
    } else if (round % 4 === 1) continue;
    else changes.push(...change);
    tracked.stored();
    const file = BookFile.of(stored.subarray(0, stored.size));
    writeChanges(file, changes);
    expect(contentOf(file.subarray(0, file.size))).toEqual(sumOf(database));
  }
});

test('the whole image is that of the moment when it was asked for, also in its later pieces', () => {
  const { database, image } = openTracked(SQL);
  // Twenty fills make 4,000 rows with about 1.2 MB of text, enough for more than two pieces.
  database.run(`CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); ${Array(20).fill(FILL).join(';')}`);
  const then = sumOf(database);
  const pieces = [];
  // The pieces are made one by one, and every row is overwritten between them, so a piece read
  // late from the live database would show 'sold'.
  for (const piece of image()) {
    pieces.push(piece);
    database.run(`UPDATE note SET n = 0, t = 'sold'; ${FILL}`);
  }
  expect(pieces.length).toBeGreaterThan(2);
  const stored = fileIn(pieces);
  expect(contentOf(stored.subarray(0, stored.size))).toEqual(then);
});

test('a small change of a large book is a small change', () => {
  const tracked = openTracked(SQL, fileOf(`CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); ${FILL}; ${FILL}`));
  tracked.database.run('UPDATE note SET n = 5 WHERE id = 300');
  expect(sizeOf(tracked.changes())).toBeLessThan(10_000);
});

test('a book grows in its place, and is asked for whole once the engine has packed it into another file', () => {
  const { database, changes, stored } = openTracked(SQL);
  database.run('CREATE TABLE note (id INTEGER PRIMARY KEY, n, t); INSERT INTO note VALUES (1, 1, zeroblob(20000000))');
  expect(sizeOf(changes())).toBeGreaterThan(20_000_000);
  stored();
  expect(sizeOf(changes())).toBe(0);
  database.run('INSERT INTO note VALUES (2, 2, hex(zeroblob(9000)))');
  // The new row alone has 18,000 characters, more than the 4,000 bytes allowed, so null is given
  // instead of a change.
  expect(changes({ most: 4_000 })).toBeNull();
  stored();
  database.run('INSERT INTO note VALUES (3, 2, 2)');
  expect(sizeOf(changes())).toBeLessThan(20_000);
  database.run('DELETE FROM note; VACUUM');
  expect(changes()).toBeNull();
});

test('the rows of the lists that were written are known, whichever way, also after the image was taken', () => {
  const { database, image, writtenRows } = openTracked(SQL);
  const rows = () => [...writtenRows()].flatMap(([table, numbers]) => [...numbers].map((row) => `${table} ${row}`));
  database.run('CREATE TABLE sales (id TEXT PRIMARY KEY, n); CREATE TABLE notes (id)');
  database.run("INSERT INTO sales VALUES ('a', 1), ('b', 1), ('c', 1); INSERT INTO notes VALUES (1)");
  expect(rows()).toEqual(['sales 1', 'sales 2', 'sales 3']);
  expect([...image()]).not.toEqual([]);
  // In sql.js, export() closes the database and opens it again, and the rows written afterwards
  // must still be noticed.
  database.export();
  database.run("UPDATE sales SET n = 2 WHERE id = 'b'; REPLACE INTO sales VALUES ('a', 3)");
  // REPLACE removes row 1 and inserts 'a' anew as row 4, and only the new number is listed.
  // Reading the list also empties it, as the next line shows.
  expect(rows()).toEqual(['sales 2', 'sales 4']);
  expect(rows()).toEqual([]);
});
