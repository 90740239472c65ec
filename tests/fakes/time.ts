/*
 * Time for tests that changes only in `advance`. What is set through `timers` becomes an alarm in
 * one set, and `advance` runs those that fall due one after another, with `now` standing at the
 * moment of each.
 */
import type { Clock, Timers } from '../../public/platform/platform.ts';
import { timersFrom } from '../../public/platform/timers.ts';
import { idle } from './idle.ts';

export interface FakeTime {
  clock: Clock;
  timers: Timers;
  advance(ms: number): Promise<void>;
}

interface Alarm {
  at: number;
  work(): void;
}

/** A clock that stands until a test moves it. */
export function fakeTime(start: number): FakeTime {
  const alarms = new Set<Alarm>();
  let now = start;

  /** The earliest alarm; of equal ones the oldest, as in a browser. */
  const nextUntil = (end: number): Alarm | undefined =>
    [...alarms]
      .filter(({ at }) => at <= end)
      .reduce<Alarm | undefined>((a, b) => (a && a.at <= b.at ? a : b), undefined);

  return {
    clock: { now: () => now, iso: () => new Date(now).toISOString(), elapsed: () => now - start },
    timers: timersFrom((ms, work) => {
      const alarm = { at: now + Math.max(ms, 0), work };
      alarms.add(alarm);
      return () => alarms.delete(alarm);
    }),
    async advance(ms) {
      const end = now + ms;
      await idle();
      // Looked up anew each round, since work may set alarms: from 0, `advance(10)` meets one at 4
      // and then the one it sets 5 later, at 9.
      for (let next = nextUntil(end); next; next = nextUntil(end)) {
        alarms.delete(next);
        now = next.at;
        next.work();
        await idle();
      }
      now = end;
    },
  };
}
