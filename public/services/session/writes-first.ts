import type { Platform } from '../../platform/platform.ts';

type Page = Pick<Platform, 'page' | 'timers'>;

/** How long a form takes to get back what was refused, and to store it for the next sign-in. */
const SETTLING_MS = 1_000;
const LOOK_AGAIN_MS = 100;
/** A write may also wait for a person's answer. */
const LONGEST_MS = 15_000;

/** How many writes of a page are on their way, or failed a moment ago. */
const open = new WeakMap<object, number>();
const count = (page: object, more: number) => void open.set(page, (open.get(page) ?? 0) + more);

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

/** The forms go with the session. So it ends once they have back what the server refuses with it, whoever heard of its end first. */
export function endAfterWrites(platform: Page, end: () => void, left = LONGEST_MS): void {
  if (!open.get(platform.page) || left <= 0) end();
  else platform.timers.after(LOOK_AGAIN_MS, () => endAfterWrites(platform, end, left - LOOK_AGAIN_MS));
}
