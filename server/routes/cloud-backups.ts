import { promisify } from 'node:util';
import { gunzipSync, gzip } from 'node:zlib';
import { insert } from '../../packages/database/insert.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post, Reply } from '../http/route.ts';

/** Backups that the server itself keeps, for whoever has lost their file. */

/** The older ones make room. */
const KEPT = 7;
/** So far a backup speaks of itself, in bytes. */
const HEAD = 64 * 1024;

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
];

export default defineRoutes(
  get('/cloud-backups', (call) => ({ backups: listBackups(call) })),

  post('/cloud-backups', { ownWrites: true }, async (call) => {
    const backup = await call.readApart('/backup');
    const id = uuidv7();
    const created_at = call.now.toISOString();
    // It stands before the rows themselves, and to read those takes seconds.
    const row_count = Number(/"row_count":(\d+)/.exec(backup.toString('latin1', 0, HEAD))?.[1]);
    const content = await promisify(gzip)(backup);
    return call.write(() => {
      insert(call.book, 'server_cloud_backups', { id, created_at, row_count, content });
      call.book.run(
        'DELETE FROM server_cloud_backups WHERE id NOT IN (SELECT id FROM server_cloud_backups ORDER BY id DESC LIMIT ?)',
        [KEPT],
      );
      return { id, created_at, row_count };
    });
  }),

  /** The file, to be checked and restored like one from the device. */
  get('/cloud-backups/:id', ({ book, params }) => {
    const row = book.get('SELECT content FROM server_cloud_backups WHERE id = ?', [params.id]);
    if (!(row?.content instanceof Uint8Array)) refuse(404, 'BACKUP_NOT_FOUND', 'There is no such backup.');
    return new Reply(gunzipSync(row.content).toString(), { headers: { 'content-type': 'application/json' } });
  }),
);

/** The newest first. */
const listBackups = ({ book }: Call) =>
  book
    .all('SELECT id, created_at, row_count FROM server_cloud_backups ORDER BY id DESC')
    .map((backup) => ({ ...backup, expired: false }));
