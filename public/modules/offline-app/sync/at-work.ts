import type { Platform } from '../../../platform/platform.ts';

/** Whether somebody is at work on the page: what nobody waits for stands back behind them. */
export interface PageUse {
  /** Somebody has just used the page, and is likely to go on. */
  isAtWork(): boolean;
  /** Ends in the next pause of whoever uses the page, or after two minutes without one. */
  untilPause(): Promise<void>;
}

/** How long after a key or a tap the next one is likely. */
export const AT_WORK_MS = 1_500;
/** To scan a full trolley takes longer than half a minute. */
const LONGEST_WORK_MS = 120_000;
const LOOK_EVERY_MS = 250;

export function watchUse({ clock, page, timers }: Platform): PageUse {
  let usedAt = Number.NEGATIVE_INFINITY;
  // A screen reader only clicks, and who scrolls on may not touch the page again.
  for (const input of ['pointerdown', 'keydown', 'click', 'scroll']) {
    page.window.addEventListener(input, () => (usedAt = clock.elapsed()), { capture: true, passive: true });
  }

  const isAtWork = () => clock.elapsed() - usedAt < AT_WORK_MS;

  async function untilPause(): Promise<void> {
    const end = clock.elapsed() + LONGEST_WORK_MS;
    while (isAtWork() && clock.elapsed() < end) await timers.wait(LOOK_EVERY_MS);
  }

  return { isAtWork, untilPause };
}
