import type { BookAdapter } from '../../../packages/database/open-book.ts';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import { readSetting, writeSetting } from './settings.ts';

/**
 * The latest change of the server that a device book has. Uploads and downloads name it, for a server whose files were put
 * back to an earlier day doesn't know it any more, and has no other sign that something is missing.
 */
const KEY = 'sync.last_change';

export function noteLastChange(db: Pick<BookAdapter, 'run'>, changes: readonly SyncChange[]): void {
  const last = changes.at(-1);
  if (last?.op_id) writeSetting(db, KEY, `${last.server_seq}:${last.op_id}`);
}

/** Of the open book of this business. */
export function lastChange(tenantId: string | undefined): string | undefined {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  return book && book.identity.tenantId === tenantId ? readSetting(book.raw(), KEY) : undefined;
}
