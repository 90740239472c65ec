import type { Timers } from './platform.ts';

const LONGEST_FRAME_MS = 1_000;

/** Runs the work once the page has shown what came before it. A hidden page shows nothing, and doesn't wait for it. */
export function onceShown({ after, nextFrame }: Pick<Timers, 'after' | 'nextFrame'>, work: () => void): void {
  const stopWaiting = after(LONGEST_FRAME_MS, () => {
    stopFrame();
    work();
  });
  const stopFrame = nextFrame(() => {
    stopWaiting();
    after(0, work);
  });
}
