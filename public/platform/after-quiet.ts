import type { Platform } from './platform.ts';

export interface Quiet {
  /** There may be more to come: the work waits once more as long. A dozen keys in a row cost no timer each. */
  wait(): void;
  stop(): void;
  isWaiting(): boolean;
}

/** Runs the work once nobody has said `wait` for so long. */
export function afterQuiet({ clock, timers }: Pick<Platform, 'clock' | 'timers'>, ms: number, work: () => void): Quiet {
  let end = 0;
  let stopTimer: (() => void) | undefined;

  function look(): void {
    const rest = end - clock.elapsed();
    stopTimer = rest > 0 ? timers.after(rest, look) : undefined;
    if (!stopTimer) work();
  }

  return {
    wait() {
      end = clock.elapsed() + ms;
      stopTimer ??= timers.after(ms, look);
    },
    stop() {
      stopTimer?.();
      stopTimer = undefined;
    },
    isWaiting: () => stopTimer !== undefined,
  };
}
