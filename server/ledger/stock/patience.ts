import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { Refusal } from '../../http/refusal.ts';

/** How many movements a write may live through while all shops wait for it. */
const MOST = 1500;
const TOO_LONG = 'NEEDS_THREAD';

/** The books to which the thread that posts writes now, with what their writes may still live through. */
const left = new WeakMap<SqliteLike, number>();

/**
 * Does a write for which all shops wait. Where the goods of too many documents would get another cost, it ends in an error that
 * `needsThread` knows, with nothing written.
 */
export function whileOthersWait<T>(book: SqliteLike, write: () => T): T {
  left.set(book, MOST);
  try {
    return write();
  } finally {
    left.delete(book);
  }
}

/** Belongs before whatever goes through so many movements or their documents. */
export function needPatience(book: SqliteLike, movements: number): void {
  const rest = left.get(book);
  if (rest === undefined) return;
  // Nobody hears this: the write begins anew where nobody waits.
  if (movements > rest) throw new Refusal(503, TOO_LONG, '');
  left.set(book, rest - movements);
}

export const needsThread = (error: unknown): boolean => error instanceof Refusal && error.code === TOO_LONG;
