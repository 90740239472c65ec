import { expect, test, vi } from 'vitest';
import { afterQuiet } from '../../public/platform/after-quiet.ts';
import { fakePlatform } from '../fakes/platform.ts';

test('a key that a busy page hears late still belongs to those before it', async () => {
  const platform = fakePlatform();
  const work = vi.fn();
  const quiet = afterQuiet(platform, 80, work);
  quiet.wait();
  // Something takes a phone a tenth of a second, and the timer comes before the next key.
  const late = vi.spyOn(platform.clock, 'elapsed').mockReturnValue(platform.clock.elapsed() + 180);
  await platform.advance(80);
  late.mockRestore();
  expect(work).not.toHaveBeenCalled();
  quiet.wait();
  await platform.advance(79);
  expect(work).not.toHaveBeenCalled();
  await platform.advance(1);
  expect(work).toHaveBeenCalledOnce();
});
