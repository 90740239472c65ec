import type { Platform } from '../../platform/platform.ts';

type Page = Pick<Platform, 'page' | 'timers'>;

/** How long a form takes to get back what was refused, and to store it for the next sign-in. */
const SETTLING_MS = 1_000;
const LOOK_AGAIN_MS = 100;
/** A write may also wait for a person's answer. */
const LONGEST_MS = 15_000;

/** How many writes of a page are on their way, or failed a moment ago. */
const open = new WeakMap<object, number>();
const count = ({ window }: Page['page'], more: number) => void open.set(window, (open.get(window) ?? 0) + more);

export async function sendWrite<Answer>({ page, timers }: Page, send: () => Promise<Answer>): Promise<Answer> {
  count(page, 1);
  try {
    const answer = await send();
    count(page, -1);
    return answer;
  } catch (error) {
    timers.after(SETTLING_MS, () => count(page, -1));
    throw error;
  }
}

/**
 * Runs what comes second to the writes of this page. The forms go with the session, so it ends once they have back what the server
 * refuses with it; and what a page reads during a write is outdated when that is done, and on a slow line would hold it up.
 */
export function afterWrites(platform: Page, run: () => void, left = LONGEST_MS): void {
  if (!open.get(platform.page.window) || left <= 0) run();
  else platform.timers.after(LOOK_AGAIN_MS, () => afterWrites(platform, run, left - LOOK_AGAIN_MS));
}
