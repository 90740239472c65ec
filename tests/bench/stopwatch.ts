import type { Page } from 'playwright-core';

/** Times in a page, as the person before it feels them. What the test itself takes doesn't count. */

interface Watched {
  /** Of the task that held up the page longest, since `longestWait` was last asked. */
  longestTask: number;
  seen?: Promise<number>;
}

/** Belongs before the first page of a device. */
export const watchTasks = (page: Page) =>
  page.addInitScript(() => {
    const watched = globalThis as unknown as Watched;
    watched.longestTask = 0;
    new PerformanceObserver((tasks) => {
      for (const { duration } of tasks.getEntries()) watched.longestTask = Math.max(watched.longestTask, duration);
    }).observe({ type: 'longtask' });
  });

/** How long a tap would have waited at worst since this was last asked, in milliseconds. */
export const longestWait = (page: Page) =>
  page.evaluate(async () => {
    // The last task is told once it is over.
    await new Promise((resolve) => setTimeout(resolve, 100));
    const watched = globalThis as unknown as Watched;
    const longest = watched.longestTask;
    watched.longestTask = 0;
    return longest;
  });

/** Ends with the frame in which it is there. A locator's own wait looks only twice a second, and each look takes the page's time. */
export const appears = (page: Page, selector: string) =>
  // What `waitForFunction` brings into a new page would itself hold up a tap.
  page.evaluate(
    (wanted) =>
      new Promise<void>((resolve) => {
        const look = () => {
          if (document.querySelector(wanted)?.checkVisibility()) resolve();
          else requestAnimationFrame(look);
        };
        look();
      }),
    selector,
  );

/** Taps it in the frame in which it is there, as a finger does that waits for it. A locator's own click first looks for several frames whether it moves. */
export async function tap(page: Page, selector: string): Promise<void> {
  await appears(page, selector);
  const [x, y] = await page.evaluate((wanted) => {
    const { left, top, width, height } = (document.querySelector(wanted) as Element).getBoundingClientRect();
    return [left + width / 2, top + height / 2] as const;
  }, selector);
  await page.mouse.click(x, y);
}

/** From the last tap or key of `act` until what `selector` finds has been painted, in milliseconds. */
export async function timeToSee(page: Page, selector: string, act: () => Promise<unknown>): Promise<number> {
  await page.evaluate((wanted) => {
    let began: number | undefined;
    const begin = ({ timeStamp }: Event) => {
      began = timeStamp;
    };
    const acts = ['click', 'keydown', 'change'] as const;
    for (const name of acts) addEventListener(name, begin, { capture: true });
    (globalThis as unknown as Watched).seen = new Promise((resolve) => {
      const look = () => {
        if (began === undefined || !document.querySelector(wanted)) return void requestAnimationFrame(look);
        for (const name of acts) removeEventListener(name, begin, { capture: true });
        const from = began;
        // Behind the frame that is being drawn.
        setTimeout(() => resolve(performance.now() - from));
      };
      look();
    });
  }, selector);
  await act();
  return page.evaluate(() => (globalThis as unknown as Watched).seen as Promise<number>);
}
