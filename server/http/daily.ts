import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { withoutWaiting } from '../sqlite.ts';
import { isPutOff } from './refusal.ts';
import type { DailyWork } from './route.ts';

/** Wherever a business is, its day begins with one. */
const QUARTER_MS = 15 * 60_000;

/**
 * Does the daily work of a business with the first call of its day, and looks once each quarter of an hour whether some of it is left,
 * such as a backup for which the disk was full. What fails holds nobody up.
 */
export function lookDaily(works: readonly DailyWork[]): DailyWork {
  const looked = new WeakMap<SqliteLike, number>();
  return (call) => {
    const { book, tenant, now } = call;
    const quarter = Math.floor(now.getTime() / QUARTER_MS);
    if (looked.get(book) === quarter) return;
    try {
      withoutWaiting(book, () => {
        for (const work of works) work(call);
      });
      looked.set(book, quarter);
    } catch (error) {
      if (isPutOff(error)) return;
      console.error(`The daily work of the business ${tenant.id} failed:`, error);
    }
  };
}
