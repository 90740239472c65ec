import type { LocalBook } from '../../../packages/database/open-book.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import { readSetting, writeSetting } from './settings.ts';

/**
 * The latest change of the server that a device book has. Uploads and downloads name it, for a server whose files were put
 * back to an earlier day doesn't know it any more, and has no other sign that something is missing.
 */
const KEY = 'sync.last_change';

type Book = Pick<SqliteLike, 'get' | 'run'>;

export function noteLastChange(db: Book, last: Pick<SyncChange, 'server_seq' | 'op_id'> | undefined): void {
  if (last?.op_id) note(db, `${last.server_seq}:${last.op_id}`);
}

/**
 * What the server has just taken over is known from its answer: the download that would bring it back may never come.
 * `book` is the one from which it was sent.
 */
export function noteUpload(book: LocalBook | undefined, answer: unknown): void {
  if (!book || book !== globalThis.__ZARLEN_V6_LOCAL__ || !isRecord(answer)) return;
  const { last_change } = answer;
  if (typeof last_change === 'string' && numberOf(last_change) > 0) note(book.raw(), last_change);
}

/** Of the open book of this business. */
export function lastChange(tenantId: string | undefined): string | undefined {
  const book = openBook(tenantId);
  return book && lastChangeIn(book.raw());
}

export const lastChangeIn = (db: Pick<SqliteLike, 'get'>): string | undefined => readSetting(db, KEY);

export function openBook(tenantId: string | undefined): LocalBook | undefined {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  return book && book.identity.tenantId === tenantId ? book : undefined;
}

/** The number of the latest change that the book, or the server about it, has told of. */
export const lastNumberIn = (db: Pick<SqliteLike, 'get'>): number => numberOf(lastChangeIn(db) ?? '');

/** A download may still bring what came before the last upload. */
function note(db: Book, change: string): void {
  if (numberOf(change) > lastNumberIn(db)) writeSetting(db, KEY, change);
}

const numberOf = (change: string) => Number.parseInt(change, 10) || 0;
