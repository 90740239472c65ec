import { isRecord } from '../../packages/shared/record.ts';
import { flag, Misfit, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post, type Reader, Reply } from '../http/route.ts';
import { checkBackup, restoreBackup } from '../ledger/backup/backup.ts';
import { makeBackup } from '../ledger/backup/backup-file.ts';
import { CSV_TABLES, csvOf } from '../ledger/backup/csv-tables.ts';

/** The books of years in one file: some 150,000 sales, and nearly as long as a text can be. */
const WHOLE_BOOKS = 480 * 1024 * 1024;

/** Says whose books it holds. The rest is read where it is checked, so that a damaged file gets its own sentence. */
const file: Reader<object> = (content) => {
  if (!isRecord(content) || typeof content.tenant_id !== 'string') throw new Misfit('must be the backup of a business');
  return content;
};

const restore = record({
  backup: file,
  confirm: flag,
  reopen_closed_periods: optional(flag),
  reason: optional(text(500)),
});

/** A business's books as a file, and back. */
export default defineRoutes(
  get('/backup', { apart: true }, makeBackup),
  // The name that the settings page has for it.
  get('/backup/export', { apart: true }, makeBackup),

  ...CSV_TABLES.flatMap((table) => [
    get(`/backup/csv/${table}`, { ownWrites: true }, async (call) => {
      const text = await call.readApart(`/backup/csv/${table}/text`);
      return new Reply(JSON.parse(text.toString()), { headers: { 'content-type': 'text/csv; charset=utf-8' } });
    }),
    get(`/backup/csv/${table}/text`, { apart: true }, (call) => csvOf(call, table)),
  ]),

  post('/backup/verify', { ownWrites: true, bodyLimit: WHOLE_BOOKS, body: file }, (call) =>
    checkBackup(call, call.body),
  ),

  post('/backup/restore', { stepUp: true, ownWrites: true, bodyLimit: WHOLE_BOOKS, body: restore }, (call) => {
    const { backup, confirm, reopen_closed_periods = false, reason = '' } = call.body;
    if (!confirm) refuse(422, 'CONFIRMATION_REQUIRED', 'Confirm that the books of now are to be replaced.');
    return restoreBackup(call, backup, { allowed: reopen_closed_periods, reason });
  }),
);
