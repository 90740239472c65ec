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
  press();
  await platform.advance(399);
  expect(step).not.toHaveBeenCalled();
  await platform.advance(1);
  expect(step).toHaveBeenCalledOnce();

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
