import { closeSync, existsSync, openSync, readSync, renameSync, rmSync } from 'node:fs';
import { constants, gunzipSync } from 'node:zlib';
import { insert } from '../../packages/database/insert.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { storedSetting } from '../business/settings.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, type DailyWork, defineRoutes, get, post, Reply } from '../http/route.ts';
import { makeBackup } from '../ledger/backup/backup-file.ts';

/**
 * Backups that the server itself keeps, for whoever has lost their file. They lie beside the book, which they would make many
 * times as large; those of earlier releases lie in it.
 */

/** How many are kept of each origin. Counted apart, so that seven manual ones don't push out a week of automatic ones. */
const KEPT = 7;
/** How many bytes at the beginning of a packed backup say what it is. */
const HEAD = 16 * 1024;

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

/** Makes a backup with the first call of a day, and so with all of the days before it. */
export const daily: DailyWork = ({ today, ...call }) => {
  const { book, tenant, businesses, now } = call;
  const work = `daily backup ${tenant.id}` as const;
  if (storedSetting(book, 'auto_backup') !== '1') return;
  const last = book.get("SELECT MAX(created_at) AS at FROM server_cloud_backups WHERE origin = 'automatic'")?.at;
  if (last && businessDay(new Date(String(last)), tenant.timezone) === today) return;
  if (!businesses.works.take(work)) return;
  makeBackup(call)
    .then((file) =>
      dropOlder(
        call,
        book.transaction(() => keep(call, file, now, 'automatic')),
      ),
    )
    .catch((error) => console.error(`The daily backup of the business ${tenant.id} failed:`, error))
    .finally(() => businesses.works.end(work));
};

export default defineRoutes(
  get('/cloud-backups', ({ book }) => ({
    backups: listBackups(book).map(({ origin: _, ...backup }) => ({ ...backup, expired: false })),
  })),
  post('/cloud-backups', { ownWrites: true }, (call) => keepNow(call, (kept) => kept)),

  /** The file, to be checked and restored like one from the device. */
  get('/cloud-backups/:id', ({ book, tenant, businesses, params, sendPacked }) => {
    const row = book.get('SELECT id, content FROM server_cloud_backups WHERE id = ?', [params.id]);
    if (!(row?.content instanceof Uint8Array)) refuse(404, 'BACKUP_NOT_FOUND', 'There is no such backup.');
    if (row.content.length > 0) {
      return new Reply(gunzipSync(row.content).toString(), { headers: { 'content-type': 'application/json' } });
    }
    const file = businesses.backupOf(tenant.id, String(row.id));
    // The book names the backup, but its file is gone, as after the data folder was restored without it.
    if (!existsSync(file)) refuse(404, 'BACKUP_NOT_FOUND', 'There is no such backup.');
    return sendPacked(file);
  }),

  // The same for the settings page.
  get('/backup/history', ({ book }) => ({ backups: listBackups(book) })),
  post('/backup/snapshot', { ownWrites: true }, (call) =>
    keepNow(call, ({ id, created_at }) => ({
      id,
      created_at,
      filename: `backup-${call.today}-${id.slice(-4)}.json`,
    })),
  ),
);

async function keepNow(call: Call, tell: (kept: Omit<ReturnType<typeof keep>, 'older'>) => object): Promise<object> {
  const file = await makeBackup(call);
  let kept: ReturnType<typeof keep> | undefined;
  const answer = call.write(() => {
    kept = keep(call, file, call.now, 'manual');
    const { id, created_at, row_count } = kept;
    return tell({ id, created_at, row_count });
  });
  if (kept) dropOlder(call, kept);
  return answer;
}

type Keeper = Pick<Call, 'book' | 'tenant' | 'businesses'>;

function keep({ book, tenant, businesses }: Keeper, file: string, now: Date, origin: Origin) {
  const id = uuidv7();
  const created_at = now.toISOString();
  const row_count = rowsIn(file);
  renameSync(file, businesses.backupOf(tenant.id, id));
  insert(book, 'server_cloud_backups', { id, created_at, row_count, content: new Uint8Array(), origin });
  const older = book.all(
    `DELETE FROM server_cloud_backups WHERE origin = ?1 AND id NOT IN
       (SELECT id FROM server_cloud_backups WHERE origin = ?1 ORDER BY id DESC LIMIT ?2) RETURNING id`,
    [origin, KEPT],
  );
  return { id, created_at, row_count, older: older.map((one) => String(one.id)) };
}

/** Deletes the files of older backups. To be called once the list without them is saved. */
function dropOlder({ tenant, businesses }: Keeper, { older }: ReturnType<typeof keep>): void {
  for (const id of older) rmSync(businesses.backupOf(tenant.id, id), { force: true });
}

/** How many rows a backup has. The number stands before the rows themselves, and to read those takes minutes. */
function rowsIn(path: string): number {
  const file = openSync(path, 'r');
  const packed = Buffer.alloc(HEAD);
  const length = readSync(file, packed);
  closeSync(file);
  const head = gunzipSync(packed.subarray(0, length), { finishFlush: constants.Z_SYNC_FLUSH });
  return Number(/"row_count":(\d+)/.exec(head.toString('latin1'))?.[1]);
}

/** The newest first. */
const listBackups = (book: SqliteLike) =>
  book.all('SELECT id, created_at, row_count, origin FROM server_cloud_backups ORDER BY id DESC');
