/*
 * Builds repeating, awaited and frame timers on a single `after`, so whoever controls that one
 * controls them all.
 */
import type { Timers } from './platform.ts';

const FRAME_MS = 16;

/** All timers from one that runs once. */
export function timersFrom(after: Timers['after'], nextFrame?: Timers['nextFrame']): Timers {
  return {
    after,
    every(ms, work) {
      let stop = after(ms, tick);
      function tick(): void {
        // Set before the work runs, so that work which stops the timer cancels this next tick, and
        // work that throws doesn't end the series.
        stop = after(ms, tick);
        work();
      }
      return () => stop();
    },
    wait(ms, signal) {
      return new Promise((resolve, reject) => {
        if (signal?.aborted) return reject(signal.reason);
        const abort = () => {
          stop();
          reject(signal?.reason);
        };
        const stop = after(ms, () => {
          signal?.removeEventListener('abort', abort);
          resolve();
        });
        signal?.addEventListener('abort', abort, { once: true });
      });
    },
    nextFrame: nextFrame ?? ((work) => after(FRAME_MS, work)),
  };
}
