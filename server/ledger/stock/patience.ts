import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';

/** How many movements something may go through while the shop waits for it. */
const MOST = 1500;
const TOO_LONG = new Error('Too many movements to go through at once');

/** The books with such work under way, and how many movements it may still go through. */
const left = new WeakMap<SqliteLike, number>();

/** To be called before work that goes through so many movements. Ends what `ifSoon` tries if that is too many. */
export function needPatience(book: SqliteLike, movements: number): void {
  const rest = left.get(book);
  if (rest === undefined) return;
  if (movements > rest) throw TOO_LONG;
  left.set(book, rest - movements);
}

/** Does work unless it would go through more movements than somebody can wait for. Then nothing is done, and the answer is false. */
export function ifSoon(book: SqliteLike, work: () => void): boolean {
  const isWaitedFor = left.has(book);
  if (!isWaitedFor) left.set(book, MOST);
  try {
    work();
    return true;
  } catch (error) {
    if (error === TOO_LONG) return false;
    throw error;
  } finally {
    if (!isWaitedFor) left.delete(book);
  }
}
