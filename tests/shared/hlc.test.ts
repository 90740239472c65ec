/*
 * Checks a clock whose stamps pair a time with a counter, so that order survives a wall clock that
 * stands still or jumps back. Written as text, the stamps must sort in the order they were made.
 */
import { expect, test } from 'vitest';
import { ClockDriftError, decodeHlc, encodeHlc, Hlc, LOGICAL_MAX, MAX_DRIFT_MS } from '../../packages/shared/hlc.ts';

const NOON = Date.UTC(2026, 2, 2, 12);

test('stamps sort as they were made, whatever the wall clock does', () => {
  const clock = new Hlc('till-1');
  // The long run of equal readings pushes the counter past LOGICAL_MAX, where the stamps must
  // still go up.
  const walls = [NOON, NOON, NOON - 3_600_000, NOON + 1, ...Array(LOGICAL_MAX + 2).fill(NOON), NOON + 1, NOON + 2];
  const stamps = walls.map((wall) => encodeHlc(clock.now(wall)));
  stamps.push(encodeHlc(clock.update({ physical: NOON + MAX_DRIFT_MS, logical: 3 }, NOON)));
  stamps.push(encodeHlc(clock.update({ physical: NOON, logical: 9 }, NOON)));
  stamps.push(encodeHlc(clock.now(NOON + 2 * MAX_DRIFT_MS)));
  // Sorting alone would not notice two equal stamps.
  expect(new Set(stamps).size).toBe(stamps.length);
  expect(stamps.toSorted()).toEqual(stamps);
});

test('a clock that is far ahead elsewhere does not lead this one', () => {
  const clock = new Hlc('till-1');
  expect(() => clock.update({ physical: NOON + MAX_DRIFT_MS + 1, logical: 0 }, NOON)).toThrow(ClockDriftError);
  // The refused stamp left no trace: the counter is still 0.
  expect(clock.now(NOON)).toEqual({ physical: NOON, logical: 0, node: 'till-1' });
  expect(clock.update({ physical: NOON, logical: 4 }, NOON + 1)).toMatchObject({ physical: NOON + 1, logical: 0 });
});

test('a clock goes on after its last stamp of an earlier run, and never backwards', () => {
  const clock = new Hlc('till-1');
  clock.resumeAfter({ physical: NOON, logical: 7 });
  // This stamp is older than the one before, so it is ignored despite its higher counter.
  clock.resumeAfter({ physical: NOON - 1, logical: 9 });
  expect(clock.now(NOON - 3_600_000)).toMatchObject({ physical: NOON, logical: 8 });
});

// Missing or surplus leading zeros are accepted, but writing restores the fixed width that sorting
// as text relies on.
test.each([
  ['018bcfe56800:000a:till-1', { physical: 1_700_000_000_000, logical: 10, node: 'till-1' }],
  ['0000018bcfe56800:000a:till-1', { physical: 1_700_000_000_000, logical: 10, node: 'till-1' }],
  ['18bcfe56800:a:till-1', { physical: 1_700_000_000_000, logical: 10, node: 'till-1' }],
  ['018bcfe56800:000a', null],
  ['018bcfe56800:000a:a b', null],
])('the text %s is read', (text, stamp) => {
  expect(decodeHlc(text)).toEqual(stamp);
  if (stamp) expect(encodeHlc(stamp)).toBe('018bcfe56800:000a:till-1');
});
