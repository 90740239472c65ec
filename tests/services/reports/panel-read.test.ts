import { expect, test } from 'vitest';
import { panelRead } from '../../../public/services/reports/panel-read.ts';
import { ownerSnapshot } from '../../../public/shared/owner-snapshot.ts';
import { fakePlatform } from '../../fakes/platform.ts';

test('whoever opens a panel doesn’t wait for what changed at that moment, and a busy till asks every six seconds', async () => {
  const platform = fakePlatform();
  let book = 1;
  let asked = 0;
  const panel = panelRead(platform, {
    isShown: () => true,
    owner: () => ownerSnapshot(() => [book]),
    ask: async () => {
      asked += 1;
    },
    tell: () => {},
  });
  const sell = () => {
    book += 1;
    panel.soon();
  };
  await panel.now();
  sell();
  await platform.settle();
  expect(asked).toBe(2);

  for (let at = 0; at < 10; at += 1) sell();
  await platform.advance(5_999);
  expect(asked).toBe(2);
  await platform.advance(1);
  expect(asked).toBe(3);
});
