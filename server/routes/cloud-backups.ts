import { promisify } from 'node:util';
import { gunzipSync, gzip } from 'node:zlib';
import { insert } from '../../packages/database/insert.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { storedSetting } from '../business/settings.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, type DailyWork, defineRoutes, get, post, Reply } from '../http/route.ts';

/** Backups that the server itself keeps, for whoever has lost their file. */

/** The older ones make room, each for its own kind: a week of days isn't lost to seven taps. */
const KEPT = 7;
/** So far a backup speaks of itself, in bytes. */
const HEAD = 64 * 1024;

type Origin = 'manual' | 'automatic';

export const migrations = [
  {
    id: '2026-12-26 cloud backups',
    sql: `
      CREATE TABLE server_cloud_backups (
        id TEXT PRIMARY KEY,
        created_at TEXT NOT NULL,
        row_count INTEGER NOT NULL,
        -- The file as it would be downloaded, compressed.
        content BLOB NOT NULL
      );
    `,
  },
  {
    id: '2026-12-28 origins of backups',
    sql: "ALTER TABLE server_cloud_backups ADD COLUMN origin TEXT NOT NULL DEFAULT 'manual'",
  },
];

/** With the first call of a day, and so with all of the days before it. */
export const daily: DailyWork = ({ book, tenant, today, now, readApart }) => {
  if (storedSetting(book, 'auto_backup') !== '1') return;
  const last = book.get("SELECT MAX(created_at) AS at FROM server_cloud_backups WHERE origin = 'automatic'")?.at;
  if (last && businessDay(new Date(String(last)), tenant.timezone) === today) return;
  readApart('/backup')
    .then((backup) => compressed(backup))
    .then((file) => book.transaction(() => keep(book, file, now, 'automatic')))
    .catch((error) => console.error(`The daily backup of the business ${tenant.id} failed:`, error));
};

export default defineRoutes(
  get('/cloud-backups', ({ book }) => ({
    backups: listBackups(book).map(({ origin: _, ...backup }) => ({ ...backup, expired: false })),
  })),
  post('/cloud-backups', { ownWrites: true }, (call) => keepNow(call, (kept) => kept)),

  /** The file, to be checked and restored like one from the device. */
  get('/cloud-backups/:id', ({ book, params }) => {
    const row = book.get('SELECT content FROM server_cloud_backups WHERE id = ?', [params.id]);
    if (!(row?.content instanceof Uint8Array)) refuse(404, 'BACKUP_NOT_FOUND', 'There is no such backup.');
    return new Reply(gunzipSync(row.content).toString(), { headers: { 'content-type': 'application/json' } });
  }),

  // The same for the settings page.
  get('/backup/history', ({ book }) => ({ backups: listBackups(book) })),
  post('/backup/snapshot', { ownWrites: true }, (call) =>
    keepNow(call, ({ id, created_at }) => ({
      ...{ id, created_at },
      filename: `backup-${call.today}-${id.slice(-4)}.json`,
    })),
  ),
);

async function keepNow(call: Call, tell: (kept: ReturnType<typeof keep>) => object): Promise<object> {
  const file = await compressed(await call.readApart('/backup'));
  return call.write(() => tell(keep(call.book, file, call.now, 'manual')));
}

interface KeptFile {
  readonly row_count: number;
  readonly content: Buffer;
}

async function compressed(backup: Buffer): Promise<KeptFile> {
  // It stands before the rows themselves, and to read those takes seconds.
  const row_count = Number(/"row_count":(\d+)/.exec(backup.toString('latin1', 0, HEAD))?.[1]);
  return { row_count, content: await promisify(gzip)(backup) };
}

function keep(book: SqliteLike, { row_count, content }: KeptFile, now: Date, origin: Origin) {
  const id = uuidv7();
  const created_at = now.toISOString();
  insert(book, 'server_cloud_backups', { id, created_at, row_count, content, origin });
  book.run(
    `DELETE FROM server_cloud_backups WHERE origin = ?1 AND id NOT IN
       (SELECT id FROM server_cloud_backups WHERE origin = ?1 ORDER BY id DESC LIMIT ?2)`,
    [origin, KEPT],
  );
  return { id, created_at, row_count };
}

/** The newest first. */
const listBackups = (book: SqliteLike) =>
  book.all('SELECT id, created_at, row_count, origin FROM server_cloud_backups ORDER BY id DESC');
