/*
 * Lets three businesses compete for one thread, and checks that `wait` makes a busy one stand
 * back.
 */
import { expect, test } from 'vitest';
import { openFairTurns } from '../../server/http/fair-turns.ts';

test('however much one business sends, another waits for one piece of it, and for none that takes long', async () => {
  const turns = openFairTurns();
  const done: string[] = [];
  const work = async (who: string, takes = 0) => {
    await turns.wait(who);
    const end = performance.now() + takes;
    // Keeps the thread busy on purpose: awaiting a timer would let the others run, and nothing
    // would have taken long.
    while (performance.now() < end);
    done.push(who);
  };
  await Promise.all([...Array.from({ length: 50 }, () => work('many')), work('one'), work('other')]);
  expect(done.indexOf('other')).toBeLessThan(4);

  done.length = 0;
  const long = [work('many', 300), work('many', 300)];
  await long[0];
  // Nobody waits when it has ended, and yet it doesn't go on at once.
  await new Promise((later) => setTimeout(later, 100));
  await work('one');
  expect(done).toEqual(['many', 'one']);
  await Promise.all(long);
});
