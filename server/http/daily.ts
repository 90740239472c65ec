import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { DailyWork } from './route.ts';

/** Does the daily work of a business with the first call of its day. What fails holds nobody up, and is tried again. */
export function oncePerDay(works: readonly DailyWork[]): DailyWork {
  const begun = new WeakMap<SqliteLike, string>();
  return (call) => {
    const { book, tenant, today } = call;
    if (begun.get(book) === today) return;
    try {
      for (const work of works) work(call);
      begun.set(book, today);
    } catch (error) {
      console.error(`The daily work of the business ${tenant.id} failed:`, error);
    }
  };
}
