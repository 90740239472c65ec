/*
 * Joins a change stream to keepFresh on one fake platform and counts how often the screen's data
 * is read. News told on the fake line has to travel through the stream and a page event before it
 * leads to a reading. The single test is one long story, so each step starts from the state the
 * last one left.
 */
import { expect, test, vi } from 'vitest';
import { createChangeStream } from '../../../public/services/sync/change-stream.ts';
import { keepFresh } from '../../../public/services/sync/keep-fresh.ts';
import { send } from '../../../public/shared/events.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { FakeLine } from '../../modules/offline-app/puller.ts';

const platform = fakePlatform();
// Vitest lifts this call above the imports, so platform may be read only inside the inner
// function, once it has been set.
vi.mock(import('../../../public/platform/browser-platform.ts'), () => ({ browserPlatform: () => platform }));

test('what is on the screen is read again after news, and without a line every half minute', async () => {
  const uploader = { isAuthenticated: () => true, post: async () => ({ ticket: 'once' }) };
  vi.stubGlobal('ZarlenUploader', uploader);
  vi.stubGlobal('networkManager', { isOnline: true });
  const changed = () => send(platform.page, 'zarlen:remote-change');
  createChangeStream(platform, FakeLine as unknown as typeof EventSource, { changed }).open();
  const read = vi.fn((): unknown => undefined);
  keepFresh({ signal: new AbortController().signal, active: () => true }, read);
  /** How often it is read in a minute. */
  const readings = async () => {
    read.mockClear();
    for (let left = 6; left > 0; left -= 1) {
      FakeLine.lines.at(-1)?.tell('alive');
      await platform.advance(10_000);
    }
    return read.mock.calls.length;
  };

  expect(await readings(), 'before the line stands').toBe(2);
  FakeLine.lines.at(-1)?.tell('open');
  // This minute goes uncounted; only the next one has to be free of readings.
  await readings();
  expect(await readings(), 'without news').toBe(0);
  for (const news of ['change', 'work', 'change'] as const) FakeLine.lines.at(-1)?.tell(news);
  await platform.advance(1_000);
  expect(read, 'soon after news').toHaveBeenCalledOnce();
  // News just after a reading is held back, not lost: 20 seconds later there is still one reading,
  // and the next minute brings the second.
  FakeLine.lines.at(-1)?.tell('work');
  await platform.advance(20_000);
  expect(read, 'no more than twice a minute').toHaveBeenCalledOnce();
  expect(await readings(), 'and then the last news').toBe(1);

  platform.turn('hidden');
  changed();
  expect(await readings(), 'while nobody sees it').toBe(0);
  platform.turn('visible');
  expect(read, 'when somebody comes back').toHaveBeenCalledOnce();
  await platform.advance(0);
  FakeLine.lines.at(-1)?.tell('open');
  await readings();
  // Returning false means the news wasn't taken in, so the same change is read once more: 2 in
  // all.
  read.mockReturnValueOnce(false);
  changed();
  expect(await readings(), 'what couldn’t be taken in').toBe(2);
  vi.unstubAllGlobals();
});
