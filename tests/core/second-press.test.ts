/*
 * Checks, with a clock moved by hand, that a press confirms a question only after there was time
 * to read it.
 */
import { expect, test } from 'vitest';
import { secondPress } from '../../public/core/second-press.ts';

// The held key repeats every 33 ms from 500 to 2,447 ms and never confirms, although a single
// press at 1,100 does.
test.for([
  ['a double tap', [150], [false]],
  ['a press after reading', [1_100], [true]],
  ['somebody in a hurry', [700, 1_400], [false, true]],
  ['a key that is held', Array.from({ length: 60 }, (_, at) => 500 + at * 33), Array(60).fill(false)],
] as const)('%s answers what was asked only when it was read', ([, presses, answers]) => {
  let now = 5_000;
  const told = secondPress({ clock: { elapsed: () => now } } as Parameters<typeof secondPress>[0]);
  expect(told.answers(), 'nothing was asked').toBe(true);
  told.asked();
  const given = presses.map((at) => {
    now = 5_000 + at;
    return told.answers();
  });
  expect(given).toEqual(answers);
});
