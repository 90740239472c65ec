/*
 * Runs the shell script that copies the server's data folder, three times over the same data. The
 * first run happens while another process keeps inserting sales, the second after that process has
 * ended, and the third after one book has been overwritten with plain text. Each run leaves a
 * folder named after its time, and inode numbers show whether two copies share one file on disk.
 */
import { execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';

const OWN = 'businesses/own.sqlite';
const BUSY = 'businesses/busy.sqlite';
/** What the server keeps beside a book for whoever has lost their own file. */
const [MONDAY, TUESDAY] = ['businesses/own.backup-1', 'businesses/own.backup-2'];
/** Of a shop in which somebody sells in every moment. */
const SELLING = `
  const book = new (require('libsql'))(process.argv[1]);
  book.exec('PRAGMA busy_timeout = 5000; PRAGMA journal_mode = WAL');
  const sell = book.prepare('INSERT INTO sales DEFAULT VALUES');
  setInterval(() => sell.run(), 1);
  console.log('open');`;

// The README installs it on a shop's machine.
const hasTools = process.platform === 'linux' && spawnSync('sqlite3', ['--version']).status === 0;

test.skipIf(!hasTools)(
  'all books are copied while people sell, and a damaged one leaves its last copy there',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'zarlen-copies-'));
    onTestFinished(() => rm(folder, { recursive: true }));
    const [data, copies] = [join(folder, 'data'), join(folder, 'copies')];
    await mkdir(join(data, 'businesses'), { recursive: true });
    for (const path of ['server.key', MONDAY]) await writeFile(join(data, path), 'key');
    for (const path of ['people.sqlite', OWN, BUSY]) {
      const book = openSqlite(join(data, path));
      // The numbers matter for the first copy. There the counter must read 10,042, which is 42 and
      // 10,000, and a second row must read 11,043, which is 10,000 more than the 1043 in the notes
      // of the sales.
      book.exec(`
        CREATE TABLE sales (id INTEGER PRIMARY KEY, notes TEXT DEFAULT 'Receipt INV-1043');
        CREATE TABLE server_numbers (prefix TEXT PRIMARY KEY, last INTEGER NOT NULL) WITHOUT ROWID;
        INSERT INTO server_numbers VALUES ('INV', 42);
        CREATE TABLE papers (bytes)`);
      // Fifty million bytes give the copy of this book something to work through while the sales
      // go on.
      if (path === BUSY) book.run('INSERT INTO papers VALUES (zeroblob(50000000))');
      book.close();
    }
    const copy = async () => {
      // Copies are named after their second.
      await pause(1000);
      const env = { ...process.env, ZARLEN_DATA: data, ZARLEN_COPIES: copies };
      // A failing script rejects the promise, and catch turns the error into text. Success gives
      // an object instead, so failed is either false or the message. The timeout ends a script
      // that hangs after 60 seconds.
      const failed = await promisify(execFile)('timeout', ['60', 'sh', 'tools/copy-books.sh'], { env }).catch(String);
      const names = (await readdir(copies)).filter((name) => name.startsWith('20')).sort();
      // The folder is the newest one at the end of this run. It stays bound to the result, so
      // first.inode() still looks into the first copy after later runs.
      const at = (path: string) => join(copies, names.at(-1) ?? '', path);
      const inode = async (path = OWN) => (await stat(at(path))).ino;
      return { failed: typeof failed === 'string' && failed, at, inode };
    };

    const shop = spawn(process.execPath, ['-e', SELLING, join(data, BUSY)], { stdio: ['ignore', 'pipe', 'inherit'] });
    // The listener is set before anything is awaited, as an exit that came earlier would otherwise
    // be missed and the wait would never end.
    const closed = once(shop, 'exit');
    // Waits for the shop to report that its book is open. The race with its exit keeps the test
    // from hanging if it fails to start.
    await Promise.race([once(shop.stdout, 'data'), closed]);
    const first = await copy();
    shop.kill();
    await closed;
    expect(first.failed).toBe(false);
    expect(await readdir(first.at('.'))).toEqual(['businesses', 'people.sqlite', 'server.key']);
    const copied = openSqlite(first.at(BUSY));
    expect(
      copied.get('SELECT max(id) > 0 AS sold, (SELECT quick_check FROM pragma_quick_check) AS state FROM sales'),
    ).toEqual({ sold: 1, state: 'ok' });
    // In place of the book it gives no number that a customer got after it was made.
    expect(copied.all('SELECT last FROM server_numbers')).toEqual([{ last: 10_042 }, { last: 11_043 }]);
    copied.close();

    // Nobody wrote to it, so both copies are one file.
    const second = await copy();
    // Two names with the same inode number on one file system are hard links to the same file, so
    // the second copy of an unchanged book takes no further space.
    expect([second.failed, await second.inode()]).toEqual([false, await first.inode()]);
    expect(await second.inode(MONDAY)).toBe(await first.inode(MONDAY));
    // The backup goes on under another name, and the old name must not turn up in the next copy.
    await rename(join(data, MONDAY), join(data, TUESDAY));
    await writeFile(join(data, OWN), 'no book at all, but something quite different');
    const third = await copy();
    // The run must report failure and name the damaged book. Its folder still holds that book, as
    // the same file as in the first copy.
    expect([third.failed, await third.inode()]).toEqual([expect.stringContaining(OWN), await first.inode()]);
    expect((await readdir(third.at('businesses'))).filter((name) => name.includes('backup'))).toEqual(['own.backup-2']);
  },
);
