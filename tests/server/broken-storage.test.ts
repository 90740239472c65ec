/*
 * Damages, removes and swaps the files behind a server and checks that each trouble gets its own
 * error code, that other shops go on, and that a sound file brings the shop back. The first tests
 * change files in the callback of server.restart, between the stop and the next start, or write
 * over a book that is open. The later ones send no requests and call the storage modules directly:
 * sessions, the disk reserve, the check for readable text and the snapshots.
 */
import { access, copyFile, mkdir, mkdtemp, readFile, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect } from 'vitest';
import { openSnapshot, openSqlite } from '../../server/sqlite.ts';
import { startServer } from '../../server/start.ts';
import { createPeople } from '../../server/store/people.ts';
import { isReadable, mendIndexes } from '../../server/store/readable.ts';
import { openReserve } from '../../server/store/reserve.ts';
import { type Answer, type Client, test } from './harness.ts';

test('books whose people are gone are not taken for a new server', async ({ server }) => {
  const owner = await server.signUp();
  const people = join(server.dataDir, 'people.sqlite');
  await server.restart(async () => {
    await rename(people, `${people}.copy`);
    // A second server is started on the same folder while the people file is away, and must
    // refuse: with an empty one in its place, nobody could sign in to the books. The file is put
    // back before the callback ends, so the restart finds it.
    const start = startServer({ dataDir: server.dataDir });
    await expect(start).rejects.toMatchObject({ code: 'DATA_FOLDER_UNREADABLE' });
    await rename(`${people}.copy`, people);
  });
  expect(await owner.get('/auth/me')).toMatchObject({ email: owner.email });
});

test('a book that is lost or damaged is named as that, and the other shops go on', async ({ server }) => {
  const login = ({ email, password }: Client) => server.visitor().post('/auth/login', { email, password });
  const owner = await server.signUp();
  const path = await server.bookOf(owner);
  const neighbour = await server.signUp({ shop_name: 'Own shop' });
  await owner.post('/test/staff', { email: neighbour.email, role: 'cashier' });
  const own = await neighbour.get('/auth/me');
  const lost = await owner.get('/auth/me');
  // The neighbour is left in the very shop whose book is about to go.
  await neighbour.post('/auth/switch-shop', lost);

  // Three troubles follow at one path, each with its own code: a file that is no SQLite database,
  // a folder where the file should be, and nothing at all.
  await server.restart(() => writeFile(path, 'no book at all, but something quite different'));
  await expect(login(owner)).rejects.toMatchObject({ status: 503, code: 'BOOK_DAMAGED' });
  // SQLite can't open this one at all, like a file of another owner.
  await server.restart(async () => {
    await rm(path);
    await mkdir(path);
  });
  await expect(login(owner)).rejects.toMatchObject({ status: 503, code: 'STORAGE_FAILED' });
  await server.restart(() => rmdir(path));
  await expect(login(owner)).rejects.toMatchObject({ status: 503, code: 'BOOK_MISSING' });
  server.pass({ minutes: 1 });
  expect(await login(neighbour)).toMatchObject({ user: { shop_name: 'Own shop' } });
  // Whoever is in it finds the way out, and not back in.
  const { shops } = await neighbour.get('/auth/shops');
  expect(shops.map(({ shop_name }: Answer) => shop_name)).toEqual(['Own shop', expect.stringContaining('missing')]);
  await neighbour.post('/auth/switch-shop', own);
  await expect(neighbour.post('/auth/switch-shop', lost)).rejects.toMatchObject({ code: 'BOOK_MISSING' });
  expect(await neighbour.get('/auth/me')).toMatchObject({ shop_name: 'Own shop' });
});

test('a damaged book ends no server after the next start either, until a sound one is in its place', async ({
  server,
}) => {
  const owner = await server.signUp();
  const path = await server.bookOf(owner);
  await server.restart(async () => {
    await copyFile(path, `${path}.copy`);
    const book = openSqlite(path);
    // The byte ff never occurs in valid UTF-8, and the cast stores it without a check. The
    // database keeps its structure, and the damage lies in the text alone.
    book.run("UPDATE server_business SET name = CAST(x'416cff' AS TEXT)");
    book.close();
    // As the server leaves it when it finds the damage.
    await writeFile(`${path}.damaged`, '');
  });
  await expect(owner.get('/auth/me')).rejects.toMatchObject({ code: 'BOOK_DAMAGED' });
  await server.restart(() => rename(`${path}.copy`, path));
  expect(await owner.get('/auth/me')).toMatchObject({ shop_name: 'Corner shop' });
  // The mark beside the book has to go as well, once a sound book is in its place.
  await expect(access(`${path}.damaged`)).rejects.toThrow();
});

test('a book over which another was copied while it was open is named as damaged, until a sound one is in its place', async ({
  server,
}) => {
  const owner = await server.signUp();
  const path = await server.bookOf(owner);
  await server.restart(() => copyFile(path, `${path}.copy`));
  await owner.post('/customers', { name: 'Ali' });
  const bytes = await readFile(path);
  // The first 50 × 4096 = 204800 bytes stay, header included, and the rest becomes sevens.
  // writeFile writes into the existing file, so the running server's open connection meets the
  // change.
  await writeFile(path, bytes.fill(7, 50 * 4096));
  // The report comes first and has to read the ledger. After it, even the plain question who is
  // signed in must name the damage.
  for (const path of ['/ledger/trial-balance', '/auth/me']) {
    await expect(owner.get(path)).rejects.toMatchObject({ code: 'BOOK_DAMAGED' });
  }
  await server.restart(() => rename(`${path}.copy`, path));
  expect(await owner.get('/auth/me')).toMatchObject({ shop_name: 'Corner shop' });
});

test('an earlier release that is started again writes nothing into the books of a later one', async ({ server }) => {
  const owner = await server.signUp();
  const path = await server.bookOf(owner);
  // Gives back a function for restart, which closes the book again before the server takes it
  // over.
  const change = (sql: string) => async () => {
    const book = openSqlite(path);
    book.exec(sql);
    book.close();
  };
  // A schema version beyond the server's own is enough to have the book refused. With the row
  // gone, the same book opens again.
  await server.restart(change("INSERT INTO local_schema_version VALUES (10000, 'later', '')"));
  await expect(owner.get('/auth/me')).rejects.toMatchObject({ status: 503, code: 'BOOK_OF_LATER_RELEASE' });
  await server.restart(change('DELETE FROM local_schema_version WHERE version = 10000'));
  expect(await owner.get('/auth/me')).toMatchObject({ shop_name: 'Corner shop' });
});

test('whoever is signed in can still read when nothing can be written', () => {
  const file = openSqlite(':memory:');
  // String gives a string back as it is, so nothing is really sealed here.
  const { sessions, add, join: hire } = createPeople(file, { seal: String, open: String });
  const { id } = add('owner@shop.example', 'hash');
  hire(id, 'shop', 'owner');
  const { token } = sessions.start({ personId: id, tenantId: 'shop', platform: undefined }, new Date(0));
  file.exec('PRAGMA query_only = ON');
  // query_only makes SQLite refuse writes on this connection. The session began at time 0 and is
  // looked up 3,600,000 ms, one hour, later: it must be found even if find would write something
  // then.
  expect(sessions.find(token, new Date(3_600_000))).toMatchObject({ personId: id });
});

test('on a full disk there is room left for signing in, and it is kept again once there is more', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-reserve-'));
  const path = join(folder, 'reserve');
  const [room, kept] = [{ free: 1e9 }, async () => (await stat(path)).size];
  // The check for room is passed in, so the test plays the disk. room is an object, so makeRoom
  // sees each new value of free.
  const makeRoom = openReserve(path, (_folder, bytes) => room.free > bytes);
  const whole = await kept();
  room.free = 0;
  makeRoom();
  // More than 4 MB were held before. The file is now emptied but still there, or stat would fail.
  expect([whole > 4e6, await kept()]).toEqual([true, 0]);
  room.free = 1e9;
  makeRoom();
  expect(await kept()).toBe(whole);
  await rm(folder, { recursive: true });
});

test('a damaged letter is found where a record holds it, and mended where an index repeats it', async ({ server }) => {
  const path = join(server.dataDir, 'words.sqlite');
  const damage = async (word: string, place: number) => {
    const bytes = await readFile(path);
    // latin1 makes one character of each byte, so the index of a match is also its place in the
    // file.
    const places = [...bytes.toString('latin1').matchAll(new RegExp(word, 'g'))].map(({ index }) => index);
    // The word must stand once in the table and once in the index, or the two places would mean
    // something else.
    expect(places).toHaveLength(2);
    bytes[places[place] ?? 0] = 0xff;
    await writeFile(path, bytes);
  };
  const file = openSqlite(path);
  // The index lies behind its table.
  file.exec('CREATE TABLE words (word TEXT)');
  for (const word of ['cardamom', 'turmeric']) file.run('INSERT INTO words VALUES (?)', [word]);
  file.exec('CREATE INDEX by_word ON words (word)');
  // Closed first, so that damage finds the rows in the file itself and not in a log beside it.
  file.close();

  await damage('cardamom', 1);
  const mended = openSqlite(path);
  expect(isReadable(mended)).toBe(true);
  mendIndexes(mended);
  // Sorting by word can be answered from the index, where a letter left broken would show.
  expect(mended.all('SELECT word FROM words ORDER BY word')).toEqual([{ word: 'cardamom' }, { word: 'turmeric' }]);
  mended.close();

  // Place 0 is the record in the table. Damage there makes the file unreadable, though the index
  // still holds the word whole.
  await damage('turmeric', 0);
  const damaged = openSqlite(path);
  expect(isReadable(damaged)).toBe(false);
  damaged.close();
});

test('a report that was read holds up nobody: the log can be emptied behind it', ({ server }) => {
  const path = join(server.dataDir, 'read.sqlite');
  const file = openSqlite(path);
  file.exec('CREATE TABLE sales (total INTEGER); INSERT INTO sales VALUES (5)');
  const snapshot = openSnapshot(path);
  expect(snapshot.get('SELECT total FROM sales')).toEqual({ total: 5 });
  // TRUNCATE can't finish while a reader holds the log, and then reports busy as 1. The insert
  // after the close gives the log something new to move.
  snapshot.close();
  file.exec('INSERT INTO sales VALUES (6)');
  expect(file.get('PRAGMA wal_checkpoint(TRUNCATE)')).toMatchObject({ busy: 0 });
  file.close();
});
