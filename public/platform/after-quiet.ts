import type { Platform } from './platform.ts';

export interface Quiet {
  /** There may be more to come: the work waits once more as long. A dozen keys in a row cost no timer each. */
  wait(): void;
  stop(): void;
  isWaiting(): boolean;
}

/** A timer comes so late only behind long work. */
const BUSY_MS = 20;

/** Runs the work once nobody has said `wait` for so long. */
export function afterQuiet({ clock, timers }: Pick<Platform, 'clock' | 'timers'>, ms: number, work: () => void): Quiet {
  let end = 0;
  let stopTimer: (() => void) | undefined;

  function look(isLast = false): void {
    const rest = end - clock.elapsed();
    // A page that was busy until now hears only behind this what was typed meanwhile.
    const wait = rest < -BUSY_MS && !isLast ? BUSY_MS : rest;
    stopTimer = wait > 0 ? timers.after(wait, () => look(rest <= 0)) : undefined;
    if (!stopTimer) work();
  }

  return {
    wait() {
      end = clock.elapsed() + ms;
      stopTimer ??= timers.after(ms, () => look());
    },
    stop() {
      stopTimer?.();
      stopTimer = undefined;
    },
    isWaiting: () => stopTimer !== undefined,
  };
}
