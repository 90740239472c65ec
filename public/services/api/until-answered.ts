import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';

const FIRST_WAIT_MS = 2_000;
const LONGEST_WAIT_MS = 60_000;
const SERVER_IS_BACK = 'zarlen:server-reached';
/** Many devices hear that at the same moment. */
const SPREAD_MS = 1_000;
/** When the server may answer again, or a person is back. */
export const MAY_BE_BACK = ['online', SERVER_IS_BACK, 'visibilitychange'] as const;

/**
 * Asks the server again until there is an answer, for a question that a page asks by itself: nobody would press a button for it,
 * and one lost answer would leave the page as it is. The pauses grow, and end early when the connection comes back.
 *
 * `ask` says whether there was an answer; a refusal is one. It is asked only as long as `isOpen`.
 */
export async function untilAnswered(
  { page, random, timers }: Pick<Platform, 'page' | 'random' | 'timers'>,
  ask: () => Promise<boolean>,
  isOpen: () => boolean,
): Promise<void> {
  let waitMs = FIRST_WAIT_MS;
  while (isOpen() && !(await ask().catch(() => false))) {
    const early = new AbortController();
    const stops = MAY_BE_BACK.map((event) => listen(page, event, () => early.abort(event)));
    // Half of the pause differs from device to device.
    await timers.wait(waitMs * (0.5 + random.fraction()), early.signal).catch(() => {});
    for (const stop of stops) stop();
    const { aborted: isBack, reason } = early.signal;
    if (reason === SERVER_IS_BACK) await timers.wait(random.fraction() * SPREAD_MS);
    waitMs = isBack ? FIRST_WAIT_MS : Math.min(waitMs * 2, LONGEST_WAIT_MS);
  }
}
