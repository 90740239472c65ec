import { closeSync, existsSync, openSync, readSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { constants, gunzipSync } from 'node:zlib';
import { insert } from '../../packages/database/insert.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { KEPT_BACKUPS } from '../../public/shared/backup-limits.ts';
import { storedSetting } from '../business/settings.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, type DailyWork, defineRoutes, get, post } from '../http/route.ts';
import { isWholeBackup, makeBackup } from '../ledger/backup/backup-file.ts';
import { wake } from '../ledger/sync/listeners.ts';

/**
 * Backups that the server itself keeps, for whoever has lost their file. They lie beside the book, which they would make many
 * times as large; those of earlier releases lie in it.
 */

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
  {
    id: '2027-01-02 whole backups',
    // Whether all rows were found in it when it was read to its end. Those of earlier releases haven't been read yet.
    sql: 'ALTER TABLE server_cloud_backups ADD COLUMN is_whole INTEGER',
  },
  {
    id: '2027-01-02 days without a backup',
    // Written before a daily one begins, and deleted when one is kept: so a day stays here whatever has stopped it.
    sql: 'CREATE TABLE server_backups_due (day TEXT PRIMARY KEY) WITHOUT ROWID',
  },
  {
    id: '2027-01-03 failed backups',
    // So that it goes on being told while the server tries again.
    sql: 'ALTER TABLE server_backups_due ADD COLUMN has_failed INTEGER NOT NULL DEFAULT 0',
  },
];

/**
 * Makes a backup with the first call of a day, and so with all of the days before it; after a failure at each further look. Then it
 * reads those that no server has read yet.
 */
export const daily: DailyWork = ({ today, ...call }) => {
  const { tenant, businesses } = call;
  const work = dailyWork(call);
  const isDue = lacksBackup(call, today);
  if (!isDue && !listBackups(call).some(isUnread)) return;
  if (!businesses.works.take(work)) return;
  const run = async () => {
    // The call that begins the day doesn't wait for the book; this does.
    await undefined;
    if (isDue) {
      call.book.run('INSERT OR IGNORE INTO server_backups_due (day) VALUES (?)', [today]);
      await keepDaily(call).catch((error) => {
        call.book.run('UPDATE server_backups_due SET has_failed = 1');
        throw error;
      });
    }
    await readUnread(call);
  };
  run()
    .catch((error) => {
      console.error(`The daily backup of the business ${tenant.id} failed:`, error);
      wake(tenant.id);
    })
    .finally(() => businesses.works.end(work));
};

const dailyWork = ({ tenant }: Pick<Keeper, 'tenant'>) => `daily backup ${tenant.id}` as const;

/** On how many days the daily one was due and has failed since the last that was kept. */
function missedDays(call: Call): number {
  if (storedSetting(call.book, 'auto_backup') !== '1') return 0;
  const begun = call.businesses.works.has(dailyWork(call)) ? call.today : '';
  const missed = 'SELECT COUNT(*) AS days FROM server_backups_due WHERE day <> ? OR has_failed';
  return Number(call.book.get(missed, [begun])?.days);
}

/** Only a whole one counts. Who has the daily ones off gets one if the last that was made by hand isn't known to be whole. */
function lacksBackup(call: Keeper, today: string): boolean {
  const kept = listBackups(call);
  if (storedSetting(call.book, 'auto_backup') !== '1') return kept.length > 0 && !kept[0]?.is_whole;
  const last = kept.find(({ origin, is_whole }) => origin === 'automatic' && is_whole);
  return !last || businessDay(new Date(last.created_at), call.tenant.timezone) !== today;
}

export default defineRoutes(
  get('/cloud-backups', (call) => ({
    backups: listBackups(call).map(({ origin: _, is_whole, ...backup }) => ({ ...backup, expired: !is_whole })),
    missed_days: missedDays(call),
  })),
  post('/cloud-backups', { ownWrites: true }, (call) => keepNow(call, (kept) => kept)),

  /** The file, to be checked and restored like one from the device. */
  get('/cloud-backups/:id', (call) => {
    const kept = listBackups(call).find(({ id }) => id === call.params.id);
    if (!kept) refuse(404, 'BACKUP_NOT_FOUND', 'There is no such backup.');
    if (isUnread(kept)) refuse(409, 'BACKUP_UNREAD', 'Not checked yet');
    if (!kept.is_whole) refuse(409, 'BACKUP_INCOMPLETE', 'This backup is incomplete and can’t be restored.');
    return call.sendPacked(call.businesses.backupOf(call.tenant.id, kept.id));
  }),

  // The same for the settings page.
  get('/backup/history', (call) => ({ backups: listBackups(call), missed_days: missedDays(call) })),
  post('/backup/snapshot', { ownWrites: true }, (call) =>
    keepNow(call, ({ id, created_at }) => ({
      id,
      created_at,
      filename: `backup-${call.today}-${id.slice(-4)}.json`,
    })),
  ),
);

async function keepNow(call: Call, tell: (kept: Omit<ReturnType<typeof keep>, 'older'>) => object): Promise<object> {
  let kept: ReturnType<typeof keep> | undefined;
  const answer = await withBackup(call, (file) =>
    call.write(() => {
      kept = keep(call, file, 'manual');
      const { id, created_at, row_count } = kept;
      return tell({ id, created_at, row_count });
    }),
  );
  if (kept) dropOlder(call, kept);
  return answer;
}

async function keepDaily(call: Keeper): Promise<void> {
  const kept = await withBackup(call, (file) => call.book.transaction(() => keep(call, file, 'automatic')));
  dropOlder(call, kept);
}

/** A new backup that can't be kept is gone afterwards: the next try would leave another one beside it. */
async function withBackup<Kept>(call: Keeper, keepIt: (file: string) => Kept): Promise<Kept> {
  const file = await makeBackup(call);
  try {
    return keepIt(file);
  } finally {
    rmSync(file, { force: true });
  }
}

/** Reads the backups of earlier releases. The earliest lie in the book, and get a file. */
async function readUnread(call: Keeper): Promise<void> {
  const { book, tenant, businesses } = call;
  for (const { id } of listBackups(call).filter(isUnread)) {
    const file = businesses.backupOf(tenant.id, id);
    const content = book.get('SELECT content FROM server_cloud_backups WHERE id = ?', [id])?.content;
    if (content instanceof Uint8Array && content.length > 0) {
      const beside = businesses.newPassingFile();
      try {
        writeFileSync(beside, content, { mode: 0o600, flush: true });
        renameSync(beside, file);
      } finally {
        rmSync(beside, { force: true });
      }
    }
    const isWhole = await isWholeBackup(file);
    book.run("UPDATE server_cloud_backups SET is_whole = ?, content = x'' WHERE id = ?", [isWhole ? 1 : 0, id]);
  }
}

type Keeper = Pick<Call, 'book' | 'tenant' | 'businesses' | 'now'>;

function keep({ book, tenant, businesses, now }: Keeper, file: string, origin: Origin) {
  const id = uuidv7();
  const created_at = now.toISOString();
  const row_count = rowsIn(file);
  insert(book, 'server_cloud_backups', { id, created_at, row_count, content: new Uint8Array(), origin, is_whole: 1 });
  const older = book.all(
    `DELETE FROM server_cloud_backups WHERE origin = ?1 AND id <
       (SELECT id FROM server_cloud_backups WHERE origin = ?1 AND is_whole ORDER BY id DESC LIMIT 1 OFFSET ?2) RETURNING id`,
    [origin, KEPT_BACKUPS - 1],
  );
  book.run('DELETE FROM server_backups_due');
  // Open pages may say that one is missing.
  wake(tenant.id);
  // Last: a row that the book can't take leaves no file that nobody knows.
  renameSync(file, businesses.backupOf(tenant.id, id));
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

/** The newest first. After the data folder was put back from a copy of the books alone, the files of some are gone. */
const listBackups = ({ book, tenant, businesses }: Keeper) =>
  book
    .all(
      'SELECT id, created_at, row_count, origin, is_whole, length(content) AS in_book FROM server_cloud_backups ORDER BY id DESC',
    )
    .filter(({ id, in_book }) => in_book !== 0 || existsSync(businesses.backupOf(tenant.id, String(id))))
    .map(({ id, created_at, row_count, origin, is_whole }) => ({
      ...{ id: String(id), created_at: String(created_at), row_count, origin },
      is_whole: is_whole == null ? null : is_whole === 1,
    }));

/** No server has read it yet. */
const isUnread = ({ is_whole }: ReturnType<typeof listBackups>[number]) => is_whole === null;
