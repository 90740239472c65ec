/*
 * Plays out who gets the claim on a book while its lock is held, given back late or slow to
 * answer, with time moved by hand through `advance`.
 */
import { expect, test } from 'vitest';
import { createBookClaims } from '../../public/local/book-claims.ts';
import { fakePlatform } from '../fakes/platform.ts';

test('a page waits for its own last save, however long that takes, and not for another tab', async () => {
  const platform = fakePlatform();
  const claims = createBookClaims(platform);
  const first = await claims.claim('shop', 'karim');
  const elsewhere = createBookClaims(platform.otherTab()).claim('shop', 'karim');
  const refused = expect(elsewhere).rejects.toMatchObject({ code: 'BOOK_OPEN_ELSEWHERE' });
  // The promise stands for a save that takes ten seconds; the same page claims the book again
  // before it is over.
  first.release(null, platform.timers.wait(10_000));
  const again = claims.claim('shop', 'karim');
  await platform.advance(10_000);
  await refused;
  expect((await again).unsaved).toBeNull();
});

test('a busy device that answers late has no other tab, and one that is just closing lets go', async () => {
  const { locks, timers, advance } = fakePlatform();
  const slow = {
    ...locks,
    async take(name: string) {
      await timers.wait(3_000);
      return locks.take(name);
    },
  };
  const closing = await locks.take('shop');
  const claimed = createBookClaims({ locks: slow, timers }).claim('shop', 'karim');
  const opened = expect(claimed).resolves.toMatchObject({ unsaved: null });
  // The slow lock is first reached at 3 s, while `closing` holds it until 4 s, so the claim must
  // outlast an early refusal.
  await advance(4_000);
  closing?.();
  await advance(10_000);
  await opened;
});
