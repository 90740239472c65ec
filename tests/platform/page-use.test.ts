/*
 * Sends keydown events to a fake page and moves its clock by hand, to see when work that can wait
 * is let through.
 */
import { expect, test, vi } from 'vitest';
import { useOf } from '../../public/platform/page-use.ts';
import { fakePlatform } from '../fakes/platform.ts';

test('what nobody waits for stands back behind keys, for a quarter of a minute in all', async () => {
  const platform = fakePlatform();
  const rest = useOf(platform).behindKeys();
  const press = () => platform.page.window.dispatchEvent(new Event('keydown'));
  const step = vi.fn();

  press();
  void rest().then(step);
  await platform.advance(300);
  // The second key, at 300 ms, starts the quiet time anew: the step runs 400 ms after it, not
  // after the first.
  press();
  await platform.advance(399);
  expect(step).not.toHaveBeenCalled();
  await platform.advance(1);
  expect(step).toHaveBeenCalledOnce();

  // Fifty rounds of 300 ms use up the 15 seconds of standing back. After that, rest resolves right
  // behind a key without the clock moving.
  for (let waited = 0; waited < 15_000; waited += 300) {
    press();
    void rest().then(step);
    await platform.advance(300);
  }
  step.mockClear();
  press();
  await rest().then(step);
  expect(step).toHaveBeenCalledOnce();
});

test('who works on without a pause still hears the news, between two keys', async () => {
  const platform = fakePlatform();
  const use = useOf(platform);
  const press = () => platform.page.window.dispatchEvent(new Event('keydown'));
  const told = vi.fn();
  press();
  void use.untilPause(5_000).then(told);
  for (let waited = 0; waited < 6_000; waited += 300) {
    press();
    await platform.advance(300);
  }
  expect(told).not.toHaveBeenCalled();
  // The 5 seconds were over long ago, but the last key was 300 ms back; 600 ms without one is
  // pause enough.
  await platform.advance(300);
  expect(told).toHaveBeenCalledOnce();
  expect(use.isAtWork()).toBe(true);
});
