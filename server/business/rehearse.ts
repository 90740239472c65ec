import type { SqliteLike } from '../../packages/database/sqlite-like.ts';

/** Does a work on the book and takes it back: what can't be posted is refused all the same. Gives what the work gave. */
export function rehearse<Value>(book: SqliteLike, work: () => Value): Value {
  const done = new Error('Rehearsed');
  let value: Value | undefined;
  try {
    book.transaction(() => {
      value = work();
      throw done;
    });
  } catch (error) {
    if (error !== done) throw error;
  }
  return value as Value;
}
