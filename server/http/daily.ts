import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { withoutWaiting } from '../sqlite.ts';
import { isPutOff } from './refusal.ts';
import type { DailyWork } from './route.ts';

/** Does the daily work of a business with the first call of its day. What fails holds nobody up, and is tried again. */
export function oncePerDay(works: readonly DailyWork[]): DailyWork {
  const begun = new WeakMap<SqliteLike, string>();
  return (call) => {
    const { book, tenant, today } = call;
    if (begun.get(book) === today) return;
    try {
      withoutWaiting(book, () => {
        for (const work of works) work(call);
      });
      begun.set(book, today);
    } catch (error) {
      if (isPutOff(error)) return;
      console.error(`The daily work of the business ${tenant.id} failed:`, error);
    }
  };
}
