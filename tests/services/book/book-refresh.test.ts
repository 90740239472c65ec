/*
 * Checks when an opened book is synced: at once if it has unsent work or isn't ready, otherwise a
 * moment later, and not at all if the page has moved on by then. `open()` puts the page's globals
 * in place before it starts the refresh, and the fake platform's clock moves it on from there. On
 * a new device the refresh also waits for the first goods, unless something is unsent.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { startBookRefresh } from '../../../public/services/book/book-refresh.ts';
import type { BookSync } from '../../../public/shared/device-book.ts';
import type { PageEventName } from '../../../public/shared/events.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * The session's generation is fixed at 1, so `generation: 0` makes a book of an earlier sign-in.
 */
function open({ status = { ready: true, pending: 0 } as object, generation = 1, outboxCount = 0 } = {}) {
  const platform = fakePlatform();
  const book = {} as LocalBook;
  const sync = vi.fn(async () => {});
  const integration = {
    triggerManualSync: sync as () => Promise<void>,
    getStatus: () => ({ outboxCount }),
  } as BookSync;
  const identity = { tenantId: 'shop' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => identity, generation: () => 1 });
  // The same object that is passed to the refresh; the case of another book replaces just this
  // global.
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', book);
  vi.stubGlobal('ZarlenDB', { sync: integration });
  vi.stubGlobal('__ZarlenCanonicalRead', { snapshotStatus: () => status });
  const stop = startBookRefresh(platform, integration, book, generation);
  return { platform, sync, stop };
}

test.each([
  [{ ready: true, pending: 1 }, 1],
  [{ ready: false, pending: null }, 1],
  [{ ready: true, pending: 0 }, 0],
])('a copy that is %j syncs before the first paint: %i', async (status, before) => {
  const { platform, sync } = open({ status });
  expect(sync).toHaveBeenCalledTimes(before);
  // One step of 16 ms isn't enough for the delayed sync, the second is. Where the sync ran at
  // once, neither step adds another.
  await platform.advance(16);
  expect(sync).toHaveBeenCalledTimes(before);
  await platform.advance(16);
  expect(sync).toHaveBeenCalledTimes(1);
});

const send = (name: PageEventName | 'pagehide') => (platform: FakePlatform) =>
  platform.page.window.dispatchEvent(new Event(name));

test.each<[string, (platform: FakePlatform, stop: () => void) => unknown]>([
  ['a business switch', send('zarlen:tenant-reset')],
  ['a locked book', send('zarlen:book-lock')],
  ['a closed page', send('pagehide')],
  ['a lost connection', ({ network }) => network.cut()],
  ['another book', () => vi.stubGlobal('__ZARLEN_V6_LOCAL__', {})],
  ['the caller', (_, stop) => stop()],
])('%s calls it off', async (_, happen) => {
  const { platform, sync, stop } = open();
  // Stops halfway, with the sync due at the next 16 ms, so that the event meets a refresh that is
  // still waiting.
  await platform.advance(16);
  happen(platform, stop);
  await platform.advance(1_000);
  expect(sync).not.toHaveBeenCalled();
});

test('a book that was opened for the last sign-in isn’t synced', () => {
  expect(open({ status: {}, generation: 0 }).sync).not.toHaveBeenCalled();
});

test.each([
  ['nothing to send waits for the goods', 0, 0],
  ['unsent work is synced at once', 1, 1],
])('on a new device a book with %s', async (_, outboxCount, before) => {
  let come = () => {};
  const goods = new Promise<void>((resolve) => {
    come = resolve;
  });
  vi.stubGlobal('ZarlenFirstGoods', { underWay: () => goods });
  const { platform, sync } = open({ status: { ready: false }, outboxCount });
  // Far longer than the two steps of the usual delay, which shows that the goods are waited for
  // and not a timer.
  await platform.advance(1_000);
  expect(sync).toHaveBeenCalledTimes(before);
  come();
  // No time passes; this gives what follows the promise its turn. With unsent work the count stays
  // at the one early sync.
  await platform.advance(0);
  expect(sync).toHaveBeenCalledTimes(1);
});
