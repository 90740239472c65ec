import type { Platform } from './platform.ts';

/** Whether somebody is at work on the page: what nobody waits for stands back behind them. */
export interface PageUse {
  /** Somebody has just used the page, and is likely to go on. */
  isAtWork(): boolean;
  /** Ends in the next pause of whoever uses the page. Without one it ends between two keys, after `most`, usually two minutes. */
  untilPause(most?: number): Promise<void>;
  /**
   * For one long work. What it gives belongs between two steps: it ends once the last key or tap has had its answer. Who types
   * without a break holds up the whole work for `most` milliseconds, a quarter of a minute unless something waits for it, and
   * no longer than `mayNotWait` allows.
   */
  behindKeys(most?: number, mayNotWait?: () => boolean): () => Promise<void>;
  /** Ends once no finger is on its way up. A button that is drawn anew between touch and click never hears of the tap. */
  untilTapped(): Promise<void>;
}

type Parts = Pick<Platform, 'clock' | 'page' | 'timers'>;

/** How long after a key or a tap the next one is likely. */
export const AT_WORK_MS = 1_500;
/** Who sells on without a pause waits so long for what others sold, and for their prices. */
export const NEWS_WAIT_MS = 5_000;
/** To scan a full trolley takes longer than half a minute. */
const LONGEST_WORK_MS = 120_000;
const LOOK_EVERY_MS = 250;

/** In this time a slow phone has posted a sale. */
const ANSWERED_MS = 400;
const LONGEST_BEHIND_MS = 15_000;

/** Whoever holds on longer doesn't tap. */
const LONGEST_TAP_MS = 1_000;
const TAP_STEP_MS = 20;

const watched = new WeakMap<object, PageUse>();

/** All who ask about a page share one. */
export function useOf(platform: Parts): PageUse {
  const { window } = platform.page;
  const use = watched.get(window) ?? watchUse(platform);
  watched.set(window, use);
  return use;
}

function watchUse({ clock, page, timers }: Parts): PageUse {
  let usedAt = Number.NEGATIVE_INFINITY;
  // A screen reader only clicks, and who scrolls on may not touch the page again.
  for (const input of ['pointerdown', 'keydown', 'click', 'scroll']) {
    page.window.addEventListener(input, () => (usedAt = clock.elapsed()), { capture: true, passive: true });
  }
  let touchedAt = Number.NEGATIVE_INFINITY;
  page.window.addEventListener('pointerdown', () => (touchedAt = clock.elapsed()), { capture: true, passive: true });
  for (const end of ['click', 'pointercancel']) {
    page.window.addEventListener(end, () => (touchedAt = Number.NEGATIVE_INFINITY), { capture: true, passive: true });
  }

  const isAtWork = () => clock.elapsed() - usedAt < AT_WORK_MS;

  async function untilPause(most = LONGEST_WORK_MS): Promise<void> {
    const end = clock.elapsed() + most;
    while (isAtWork() && clock.elapsed() < end) await timers.wait(LOOK_EVERY_MS);
    await behindKeys()();
  }

  function behindKeys(most = LONGEST_BEHIND_MS, mayNotWait = () => false): () => Promise<void> {
    let left = most;
    return async () => {
      while (!mayNotWait()) {
        const wait = Math.min(left, usedAt + ANSWERED_MS - clock.elapsed());
        if (wait <= 0) return;
        left -= wait;
        await timers.wait(wait);
      }
    };
  }

  async function untilTapped(): Promise<void> {
    while (clock.elapsed() - touchedAt < LONGEST_TAP_MS) await timers.wait(TAP_STEP_MS);
  }

  return { isAtWork, untilPause, behindKeys, untilTapped };
}
