/*
 * Runs the SQLite adapter against in-memory sql.js databases to check nested transactions, failing
 * commits, statements that outlive a schema change, and the values and settings that come back. A
 * new database is put into `db` before each test. `notes` and `write` look `db` up when they are
 * called, so they work on the database of the current test.
 */
import initSqlJs from 'sql.js';
import { beforeEach, expect, test } from 'vitest';
import { createSqliteAdapter, type SqliteHandle, wrapSqliteLikeImmediate } from '../../public/local/sqlite-adapter.ts';

const SQL = await initSqlJs();
let db: SqliteHandle;

beforeEach(() => {
  db = createSqliteAdapter(new SQL.Database());
  db.exec('CREATE TABLE note (text TEXT UNIQUE); CREATE TABLE parent (id PRIMARY KEY)');
});

const notes = () => db.all('SELECT text FROM note').map(({ text }) => text);
const write = (text: string | number) => db.run('INSERT INTO note VALUES (?)', [text]);

test('a failed level undoes its own statements and leaves those around it', () => {
  const inner = db.transaction((text: string) => {
    write(text);
    // The first insert succeeds and this one breaks UNIQUE, so the level fails with a row already
    // written. That row must go, while `kept` from the outer level stays.
    write(text);
  });
  const outer = db.transaction((text: string) => {
    write(text);
    expect(() => inner('twice')).toThrow(/UNIQUE/);
    db.transaction(write)('inside');
    return text.length;
  });

  expect(outer('kept')).toBe(4);
  expect(notes()).toEqual(['kept', 'inside']);
  expect(() =>
    wrapSqliteLikeImmediate(db).transaction(() => {
      write('gone');
      throw new Error('no');
    }),
  ).toThrow('no');
  expect(wrapSqliteLikeImmediate(db).transaction(() => notes().length)).toBe(2);
});

test('a commit that fails undoes the whole transaction', () => {
  // DEFERRABLE INITIALLY DEFERRED moves the check to COMMIT: with no parent 1 the insert itself
  // passes, and only the commit can fail.
  db.exec('PRAGMA foreign_keys = ON; CREATE TABLE child (parent REFERENCES parent DEFERRABLE INITIALLY DEFERRED)');
  const orphan = db.transaction(() => db.run('INSERT INTO child VALUES (1)'));
  expect(orphan).toThrow(/FOREIGN KEY/);
  expect(db.all('SELECT * FROM child')).toEqual([]);
  // This would be refused if the failed commit had left its transaction open.
  expect(db.transaction(() => 'open again')()).toBe('open again');
});

test('a transaction that a statement opened is refused, not rolled back', () => {
  db.exec('BEGIN');
  write('theirs');
  expect(() => db.transaction(() => write('ours'))()).toThrow(/within a transaction/);
  db.exec('COMMIT');
  expect(notes()).toEqual(['theirs']);
});

test('a statement that ran before sees a changed schema, and holds up nothing', () => {
  write('kept');
  const read = () => db.get('SELECT * FROM note');
  expect(read()).toEqual({ text: 'kept' });
  db.exec('ALTER TABLE note RENAME COLUMN text TO words; ALTER TABLE note ADD COLUMN more');
  expect(read()).toEqual({ words: 'kept', more: null });
  // Each text differs, so 500 separate statements run. SQLite refuses VACUUM while another
  // statement is still active, so the next step also shows that none is.
  for (let n = 0; n < 500; n += 1) expect(db.get(`SELECT ${n} AS n`)).toEqual({ n });
  db.exec('VACUUM; DROP TABLE note');
  expect(read).toThrow('no such table');
});

test('values come back as they went in, and settings outlive an export of the image', () => {
  // This number does not fit into 32 bits. Bound as a double, it would be stored in the TEXT
  // column as `5000000000.0`.
  write(5_000_000_000);
  expect(notes()).toEqual(['5000000000']);
  const values = [null, -2.5, 9_007_199_254_740_991, 'x', new Uint8Array([1, 2])];
  expect(db.get('SELECT ? AS a, ? AS b, ? AS c, ? AS d, ? AS e', values)).toEqual(
    Object.fromEntries(values.map((value, at) => ['abcde'[at], value])),
  );
  expect([db.get(''), db.all(''), db.get('SELECT 1 WHERE 0')]).toEqual([undefined, [], undefined]);

  db.exec('PRAGMA foreign_keys = ON; PRAGMA recursive_triggers = ON');
  // An export in sql.js closes and reopens the database, which resets connection settings like
  // these two unless they are set again.
  db.getDb().export();
  expect([db.get('PRAGMA foreign_keys'), db.get('PRAGMA recursive_triggers')]).toEqual([
    { foreign_keys: 1 },
    { recursive_triggers: 1 },
  ]);
});
