/*
 * Drives a panel's reads with a fake clock and counts how often it asks. The snapshot of the owner
 * stands for the state of the book: raising its number and then calling soon is a change, while
 * soon alone is just a redraw. The tests fix the pause between asks, the precedence of writes and
 * the retry after a failure.
 */
import { expect, test, vi } from 'vitest';
import { panelRead } from '../../../public/services/reports/panel-read.ts';
import { sendWrite } from '../../../public/services/session/writes-first.ts';
import { ownerSnapshot } from '../../../public/shared/owner-snapshot.ts';
import { fakePlatform } from '../../fakes/platform.ts';

/**
 * Hoisted because the mock below is moved above the imports and would otherwise use the function
 * before it exists.
 */
const { hearsChanges } = vi.hoisted(() => ({ hearsChanges: vi.fn(() => false) }));
vi.mock('../../../public/services/sync/change-stream.ts', () => ({ hearsChanges }));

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
  // The sale came right after the first answer, yet the second ask needs no advance of the clock.
  expect(asked).toBe(2);

  // Ten sales within one pause lead to a single ask, which comes at 6000 ms and not at 5999.
  for (let at = 0; at < 10; at += 1) sell();
  await platform.advance(5_999);
  expect(asked).toBe(2);
  await platform.advance(1);
  expect(asked).toBe(3);
});

test('a write comes first, then the panel asks once, however often its page is drawn', async () => {
  hearsChanges.mockReturnValue(true);
  const platform = fakePlatform();
  let change = 1;
  let asked = 0;
  const panel = panelRead(platform, {
    isShown: () => true,
    owner: () => ownerSnapshot(() => [change]),
    endsWithChanges: true,
    ask: async () => {
      asked += 1;
      // The third ask fails on purpose, so the last step can show that a failed read doesn't count
      // as having seen the change.
      if (asked === 3) throw new Error('No answer');
    },
    tell: () => {},
  });
  const changeNow = () => {
    change += 1;
    panel.soon();
  };
  await panel.now();
  await platform.advance(10_000);
  let answer = () => {};
  // The write stays open until answer is called, and for those two seconds the change must not
  // lead to an ask.
  const write = sendWrite(platform, () => new Promise<void>((done) => (answer = done)));
  changeNow();
  await platform.advance(2_000);
  expect(asked).toBe(1);
  answer();
  await write;
  await platform.advance(200);
  expect(asked).toBe(2);
  // Seven seconds is longer than the pause, so it is the unchanged snapshot that holds the asks
  // back.
  for (let drawn = 0; drawn < 3; drawn += 1) {
    panel.soon();
    await platform.advance(7_000);
  }
  expect(asked).toBe(2);

  changeNow();
  await platform.advance(200);
  expect(asked).toBe(3);
  // What got no answer is asked again.
  panel.soon();
  await platform.advance(7_000);
  expect(asked).toBe(4);
});
