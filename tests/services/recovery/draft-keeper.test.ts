/*
 * Checks that a draft keeper whose discard failed tries again at its next keep, so a bill that is
 * gone does not stay stored.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createDraftKeeper } from '../../../public/services/recovery/draft-keeper.ts';

afterEach(() => void vi.unstubAllGlobals());

test('what could not be taken away is taken away at the next change: it may be sold', async () => {
  let [draft, stored]: unknown[] = ['two teas', 'two teas'];
  let isFull = true;
  vi.stubGlobal('ZarlenCommandDrafts', {
    loadCommandState: async () => stored,
    async discardCommandState() {
      if (isFull) throw new Error('Draft storage is busy');
      stored = undefined;
    },
  });
  const keeper = createDraftKeeper('till-open-bill', () => draft);
  await keeper.load();
  draft = undefined;
  // The draft is undefined by now, so this keep tries to discard. The stub throws, yet the call
  // must still resolve.
  await keeper.keep();
  expect(stored).toBe('two teas');
  isFull = false;
  await keeper.keep();
  expect(stored).toBeUndefined();
});
