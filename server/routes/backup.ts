import { type Call, defineRoutes, get, post, Reply } from '../http/route.ts';
import type { Upload } from '../http/uploads.ts';
import { makeBackup } from '../ledger/backup/backup-file.ts';
import { CSV_TABLES, csvOf } from '../ledger/backup/csv-tables.ts';

/** The books of ten years in one file. */
const WHOLE_BOOKS = 4 * 1024 ** 3;

/** A business's books as a file, and back. */
export default defineRoutes(
  get('/backup', { ownWrites: true }, sendBackup),
  // The name that the settings page has for it.
  get('/backup/export', { ownWrites: true }, sendBackup),

  /** How far a backup is, for whoever waits for it. The book isn't opened: it may be the one that is replaced. */
  get('/backup/progress', { who: 'person' }, ({ session: { tenantId }, businesses: { works } }) => ({
    done: works.doneOf(`restore ${tenantId}`) ?? works.doneOf(`backup ${tenantId}`) ?? null,
  })),

  ...CSV_TABLES.map((table) =>
    get(
      `/backup/csv/${table}`,
      (call) => new Reply(csvOf(call, table), { headers: { 'content-type': 'text/csv; charset=utf-8' } }),
    ),
  ),

  post('/backup/verify', { ownWrites: true, bodyLimit: WHOLE_BOOKS, isUpload: true }, (call) => take(call, false)),

  post('/backup/restore', { stepUp: true, ownWrites: true, bodyLimit: WHOLE_BOOKS, isUpload: true }, (call) =>
    take(call, true),
  ),
);

async function sendBackup(call: Call): Promise<Reply> {
  const file = await makeBackup(call, call.businesses.newParcel(call.tenant.id));
  return call.sendPacked(file, { isPassing: true });
}

const take = (call: Call & { readonly body: Upload }, isRestore: boolean): object =>
  call.businesses.takeBackup({ ...call, sent: call.body.path, isRestore });
