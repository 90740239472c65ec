import type { LocalBook } from '../../packages/database/open-book.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { isRecord } from '../../packages/shared/record.ts';
import type { TenantIdentity } from '../shared/tenant-identity.ts';

/** Written into the book's settings, and stored, when a download has brought everything that the server had. */
export interface CompletedPullRecord {
  version: 1;
  tenantId: string;
  userId: string;
  role: string;
  currency: string;
  /** Where the book stood in the server's changes, and where these ended: the same. */
  cursor: number;
  head: number;
  /** Rows of the book's journal at that moment. */
  journalEntries: number;
  /** ISO 8601. */
  completedAt: string;
}

export const completedPullKey = (tenantId: string) => `${tenantId}:completed-pull-v1`;

/** Whether the device's copy may be shown as the business's book. It was complete once; that it is fresh, nobody says. */
export type BookReadiness =
  | {
      ready: true;
      source: 'device';
      currency: string;
      completedAt: string;
      cursor: number;
      /** Operations that wait for their upload. */
      pending: number;
      /** A later download has begun and not come to its end. */
      partial?: true;
    }
  | {
      ready: false;
      reason: string;
      pending: null;
      /** The book in memory has all; what is missing may be its last save. */
      isUnsaved?: true;
    };

export function localBookReadiness(
  book: LocalBook | null | undefined,
  identity: TenantIdentity | null | undefined,
): BookReadiness {
  if (!book || !identity || !isBookOf(book, identity)) return notReady('Open the current business book.');
  const db = book.raw();
  const row = db.get('SELECT value FROM settings WHERE key = ?', [completedPullKey(identity.tenantId)]);
  if (!row) return notReady('Your books aren’t fully on this device yet.');
  const pull = readPull(String(row.value));
  if (pull === undefined) {
    return notReady('It isn’t known how complete these books are. Connect and sync.');
  }
  if (!isCompletedPull(pull, identity)) return notReady('Connect and sync this business.');

  const { cursor, completedAt, journalEntries } = pull;
  const reached = book.cursor();
  if (!Number.isSafeInteger(reached) || reached < cursor) {
    return notReady('Something is missing in the books on this device. Sync before you rely on the totals.');
  }
  if (Number.isSafeInteger(journalEntries) && countEntries(db) < journalEntries) {
    return notReady('Something is missing in the books on this device. Connect and sync.');
  }
  const pending = countPending(book);
  if (pending === undefined) return notReady('Pending device work could not be checked.');
  const { currency } = identity;
  const isPartial = reached > cursor;
  return { ready: true, source: 'device', currency, completedAt, cursor, pending, ...(isPartial && { partial: true }) };
}

/**
 * By the number of the last one, since nothing is ever deleted from a journal: each figure of a page asks, and to count the entries
 * of years keeps a phone busy for half a second.
 */
export const countEntries = (db: Pick<SqliteLike, 'get'>): number =>
  Number(db.get('SELECT MAX(rowid) AS n FROM journal_entries')?.n ?? 0);

const notReady = (reason: string): BookReadiness => ({ ready: false, reason, pending: null });

const isBookOf = ({ identity: own }: LocalBook, { tenantId, userId, currency }: TenantIdentity) =>
  own.tenantId === tenantId && own.userId === userId && own.functionalCurrency === currency;

function readPull(text: string): unknown {
  try {
    return JSON.parse(text) ?? null;
  } catch {
    return undefined;
  }
}

/** True when the download was this person's, in these rights, and came to its end. */
function isCompletedPull(
  pull: unknown,
  { tenantId, userId, role, currency }: TenantIdentity,
): pull is CompletedPullRecord {
  return (
    isRecord(pull) &&
    pull.version === 1 &&
    pull.tenantId === tenantId &&
    pull.userId === userId &&
    pull.role === role &&
    pull.currency === currency &&
    Number.isSafeInteger(pull.cursor) &&
    Number(pull.cursor) >= 0 &&
    pull.cursor === pull.head &&
    !Number.isNaN(Date.parse(String(pull.completedAt)))
  );
}

function countPending(book: LocalBook): number | undefined {
  try {
    return book.pendingCount();
  } catch {
    return undefined;
  }
}
