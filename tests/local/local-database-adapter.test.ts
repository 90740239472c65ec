/*
 * Checks when a LocalDatabaseAdapter stores its book, what it groups into one save, and what it
 * refuses after a save has failed. Each test works on a new book whose storing step is replaced by
 * a recorder that notes the rows and then calls a disk the test can swap. Time and chance come
 * from a fake platform, so delayed saves happen when a test advances the clock. Most checks
 * compare the list of recorded saves with the rows written so far.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { BookAdapter } from '../../packages/database/open-book.ts';
import { LocalDatabaseAdapter } from '../../public/local/local-database-adapter.ts';
import { listen } from '../../public/shared/events.ts';
import { openBook } from '../database/book.ts';
import { fakePlatform } from '../fakes/platform.ts';

const platform = fakePlatform();

/** A book whose stored copy is the list of notes that the last save held. */
function open() {
  const book = openBook();
  const adapter = new LocalDatabaseAdapter(book, platform);
  book.db.exec('CREATE TABLE note (text TEXT)');
  const notes = () => adapter.all('SELECT text FROM note').map(({ text }) => text);
  const saves: unknown[][] = [];
  let disk: () => Promise<void> = async () => {};
  // The notes are recorded before the disk answers, so saves lists attempts, including those that
  // fail. The disk is looked up at each save, so setDisk also affects a save that was planned
  // earlier.
  adapter._persist = () => {
    book.image();
    saves.push(notes());
    return disk();
  };
  return {
    db: adapter satisfies BookAdapter,
    saves,
    write: (text: string) => adapter.run('INSERT INTO note VALUES (?)', [text]),
    setDisk: (next: typeof disk) => {
      disk = next;
    },
  };
}

let { db, saves, write, setDisk } = open();

beforeEach(() => {
  // The names are bound again for each test. A test that needs two books at once has to keep the
  // first pair itself.
  ({ db, saves, write, setDisk } = open());
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

const fullDisk = () => Promise.reject(new Error('disk full'));

test('a burst of writes leads to one save, and a write during that save to one more', async () => {
  expect(write('a')).toEqual({ lastInsertRowid: 1, changes: 1 });
  write('b');
  db.prepare('INSERT INTO note VALUES (?)').run('c');
  // Nothing is stored within the write call itself, which leaves room for b and c to join a's
  // save.
  expect(saves).toEqual([]);
  setDisk(async () => {
    // The condition holds during the first save only. Without it each save would write again, and
    // the flush would have no end to wait for.
    if (saves.length === 1) ['d', 'e'].forEach(write);
  });
  expect(await db.flush()).toBe(true);
  expect(saves).toEqual([['a', 'b', 'c'], [...'abcde']]);

  expect(db.run('')).toEqual({ lastInsertRowid: 0, changes: 0 });
  expect([db.pragma('journal_mode = WAL'), db.pragma('journal_mode')]).toEqual([undefined, []]);
  expect(await db.flush()).toBe(true);
  expect(saves).toHaveLength(2);
  // Stores the book although nothing has changed since the last save, unlike flush().
  await db.rewriteNow();
  expect(saves).toHaveLength(3);
  // A book that is still coming in is stored too.
  setDisk(async () => void write('more'));
  await db.rewriteNow();
  // Ends the writing from within saves; otherwise each further save would add a note and call for
  // the next.
  setDisk(async () => {});
});

test('what nobody waits for is saved together, and at once when somebody does', async () => {
  for (const text of ['a', 'b', 'c']) {
    write(text);
    await platform.advance(100);
  }
  // The first write is saved within its 100 ms. Those at 100 and 200 ms come too soon after that
  // save and are still waiting at 300 ms; the next second brings one save for both.
  expect(saves).toEqual([['a']]);
  await platform.advance(1_000);
  expect(saves).toEqual([['a'], ['a', 'b', 'c']]);
  write('d');
  expect(await db.flush()).toBe(true);
  expect(saves.at(-1)).toEqual([...'abcd']);
  // The flush has already stored d, so no delayed save may follow for it.
  await platform.advance(5_000);
  expect(saves).toHaveLength(3);
});

test('a transaction is saved after its outermost end, also when its body failed', async () => {
  // Called inside another transaction below, pair is an inner one. Its end must not lead to a
  // save, as the outer body could still fail and take a and b back.
  const pair = db.transaction((first: string, second: string) => [first, second].map((text) => write(text).changes));
  db.transaction(() => {
    pair('a', 'b');
    write('c');
  })();
  await db.flush();
  expect(saves).toEqual([['a', 'b', 'c']]);

  const failing = db.transaction(() => {
    write('gone');
    throw new Error('no');
  });
  expect(failing).toThrow('no');
  await db.flush();
  // The failed body does lead to a second save, but what it holds is the book after the rollback,
  // without 'gone'.
  expect(saves[1]).toEqual(['a', 'b', 'c']);
});

test('a transaction that statements opened is saved when it ends, whichever way it was written', async () => {
  db.run('BEGIN');
  write('a');
  // False, because a book with an open transaction can't be called saved, and no attempt is made
  // either.
  expect(await db.flush()).toBe(false);
  db.exec('SAVEPOINT s');
  // ROLLBACK TO goes back to the savepoint and leaves the transaction open. Taking each ROLLBACK
  // for an end would store a half-finished transaction here.
  db.run('ROLLBACK TO SAVEPOINT s');
  expect(await db.flush()).toBe(false);
  expect(saves).toEqual([]);
  db.run('COMMIT');
  await platform.settle();
  expect(saves).toEqual([['a']]);

  // The semicolon in the value ends no statement, so cutting the text at each semicolon would
  // misread it.
  db.exec("BEGIN; INSERT INTO note VALUES ('b;'); COMMIT");
  await platform.advance(1_000);
  expect(saves[1]).toEqual(['a', 'b;']);

  // SQLite ends this transaction by itself.
  db.exec('CREATE TABLE one (id INTEGER PRIMARY KEY); INSERT INTO one VALUES (1); BEGIN');
  // OR ROLLBACK undoes the whole transaction on a conflict, and no COMMIT follows. An adapter that
  // only counted BEGIN and COMMIT would wait for an end that doesn't come and refuse the flush
  // below.
  expect(() => db.exec('INSERT OR ROLLBACK INTO one VALUES (1)')).toThrow(/UNIQUE/);
  write('c');
  expect(await db.flush()).toBe(true);
  expect(saves.at(-1)).toEqual(['a', 'b;', 'c']);
});

test('what a text wrote before it failed is saved, and so is what a read wrote', async () => {
  // Outside a transaction each statement is committed by itself, so 'a' stays in the book although
  // the text as a whole fails.
  expect(() => db.exec("INSERT INTO note VALUES ('a'); INSERT INTO nowhere VALUES (1)")).toThrow(/nowhere/);
  await platform.settle();
  expect(saves).toEqual([['a']]);
  expect(() => db.run('INSERT INTO nowhere VALUES (1)')).toThrow(/nowhere/);
  await db.flush();
  // A single statement that fails has changed nothing, so there is nothing to save.
  expect(saves).toHaveLength(1);
  db.get("INSERT INTO note VALUES ('b') RETURNING text");
  expect(await db.flush()).toBe(true);
  expect(saves[1]).toEqual(['a', 'b']);
});

test('in whatever order things happen, nothing is called saved that is not stored', async () => {
  const chance = (share: number) => platform.random.fraction() < share;
  const pause = async () => {
    // Waits for a random number of microtasks, often none, so that saves, flushes and writes meet
    // in many orders.
    while (chance(0.7)) await null;
  };
  let stored: unknown[] = [];
  setDisk(async () => {
    // Taken before the pause, since the book may change while the disk is at work. Only a save
    // that succeeds replaces what is stored.
    const image = saves.at(-1) ?? [];
    await pause();
    if (chance(0.3)) throw new Error('disk full');
    stored = image;
  });

  let count = 0;
  const add = () => write(`note ${++count}`);
  let committed: unknown[] = [];
  const flushes: Promise<void>[] = [];
  // The default is read when the flush is asked for, so rows committed later aren't expected. As
  // committed notes are never deleted, a good save must begin with the expected ones and may hold
  // more.
  const flush = async (expected = committed) => {
    if (await db.flush()) expect(stored.slice(0, expected.length)).toEqual(expected);
  };
  const steps = [
    add,
    () => db.exec(`INSERT INTO note VALUES ('half ${++count}'); INSERT INTO nowhere VALUES (1)`),
    () => db.get(`INSERT INTO note VALUES ('read ${++count}') RETURNING text`),
    db.transaction(() => {
      add();
      db.transaction(add)();
      if (chance(0.3)) throw new Error('no');
    }),
    ...['BEGIN', 'COMMIT', 'ROLLBACK'].map((sql) => () => db.run(sql)),
    () => flushes.push(flush()),
  ];
  for (let step = 0; step < 1500; step += 1) {
    try {
      steps[Math.floor(platform.random.fraction() * steps.length)]?.();
    } catch {
      // Refused while the last save failed, or out of place.
    }
    // Rows in an open transaction can still be rolled back, so the expectation moves on only when
    // none is open.
    if (!db._hasOpenTransaction()) committed = db.all('SELECT text FROM note').map(({ text }) => text);
    if (chance(0.5)) await pause();
  }
  await Promise.all(flushes);
  // Makes sure that enough saves succeeded for the checks above to mean something.
  expect(stored.length).toBeGreaterThan(100);
});

test.each([
  "/* why */ INSERT INTO note VALUES ('x')",
  "-- why\nINSERT INTO note VALUES ('x')",
  "WITH t AS (SELECT 'x') INSERT INTO note SELECT * FROM t",
  "SELECT 1; INSERT INTO note VALUES ('x')",
  'PRAGMA user_version=7',
  'PRAGMA user_version  =  7',
])('is a write, to be saved and to be refused after a failed save: %s', async (sql) => {
  db.exec(sql);
  await platform.settle();
  expect(saves).toHaveLength(1);

  setDisk(fullDisk);
  await expect(db.rewriteNow()).rejects.toThrow('disk full');
  expect(() => db.exec(sql)).toThrow(
    'Local financial database persistence is unhealthy. disk full. Retry after storage recovery.',
  );
});

test('after a failed save the book can be read, and takes writes again once a save succeeded', async () => {
  const heard = vi.fn();
  const stop = listen(platform.page, 'zarlen:persistence-error', heard);
  setDisk(fullDisk);
  write('a');
  expect(await db.flush()).toBe(false);
  stop();
  expect(heard.mock.calls[0]?.[0]).toEqual({ message: 'disk full' });
  expect(db.persistenceHealth()).toEqual({ ok: false });
  expect(globalThis.__ZARLEN_PERSISTENCE_HEALTH).toMatchObject({ healthy: false, error: 'disk full' });
  expect(() => write('b')).toThrow(/unhealthy/);
  expect(db.get('SELECT text FROM note')).toEqual({ text: 'a' });

  setDisk(async () => {});
  // The refused 'b' isn't in the book. The flush stores 'a' again, and this success is what lifts
  // the refusal.
  expect(await db.flush()).toBe(true);
  write('b');
  expect(await db.flush()).toBe(true);
  expect(globalThis.__ZARLEN_PERSISTENCE_HEALTH).toMatchObject({ healthy: true, error: null });
});

test('screens that read the book when a save failed are no reason to save again at once', async () => {
  const read = db.transaction(() => db.get('SELECT COUNT(*) FROM note'));
  const stop = listen(platform.page, 'zarlen:persistence-error', () => {
    // The limit of 50 lets a faulty loop of failing and saving end in a failed check instead of
    // hanging the test.
    if (saves.length < 50) read();
  });
  setDisk(fullDisk);
  write('a');
  // Real time passes while the platform's clock stands still, so a save started at once would show
  // up here and a delayed one would not. The retry comes with the two seconds below.
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(saves).toEqual([['a']]);
  setDisk(async () => {});
  await platform.advance(2_000);
  expect(saves).toEqual([['a'], ['a']]);
  expect(db.persistenceHealth()).toEqual({ ok: true });
  stop();
});

test("one business's full disk doesn't freeze the book of the next", async () => {
  const last = { db, write };
  setDisk(fullDisk);
  const next = open();
  last.write('a');
  expect(await last.db.flush()).toBe(false);
  next.write('b');
  expect(await next.db.flush()).toBe(true);
  // Both adapters report to the same global, and the later success of the second book is what it
  // shows. The first one's failure mustn't block writes to the second.
  expect(globalThis.__ZARLEN_PERSISTENCE_HEALTH).toMatchObject({ healthy: true });
});

test('documents are not inserted past the writers that give them their ids', () => {
  for (const sql of [
    'insert into sales (id) values (1)',
    'REPLACE INTO "stock_movements" (id) VALUES (1)',
    'SELECT 1; WITH t AS (SELECT 1) INSERT INTO payments (id) SELECT * FROM t',
  ]) {
    // The check is on the code, so an ordinary SQL error, for instance about a missing table,
    // doesn't pass for the refusal.
    const refusal = expect.objectContaining({ code: 'OFFLINE_IDENTITY_BLOCKED' });
    expect(() => db.run(sql)).toThrow(refusal);
    expect(() => db.exec(sql)).toThrow(refusal);
    expect(() => db.prepare(sql).run()).toThrow(refusal);
  }
  // A table whose name merely begins with a guarded one, and a value that equals one, are let
  // through.
  db.exec("CREATE TABLE sales_note (text TEXT); INSERT INTO sales_note VALUES ('sales')");
});
