import type { CDPSession, Locator, Page } from 'playwright-core';

/** Times in a page, as the person before it feels them. What the test itself takes doesn't count. */

interface Watched {
  /** Of the task that held up the page longest, since `longestWait` was last asked. */
  longestTask: number;
  /** From each tap or key to the next paint, by its number. The browser leaves out what took less than a frame. */
  taps: Map<number, number>;
  /** Ends with the time at which the page was painted with what the selector finds. `isShown`: that itself is to be seen. */
  whenThere(selector: string, isShown?: boolean): Promise<number>;
}

/** Belongs before the first page of a device. */
export const watchPage = (page: Page) =>
  page.addInitScript(() => {
    const watched = globalThis as unknown as Watched;
    watched.longestTask = 0;
    new PerformanceObserver((tasks) => {
      for (const { duration } of tasks.getEntries()) watched.longestTask = Math.max(watched.longestTask, duration);
    }).observe({ type: 'longtask' });

    watched.taps = new Map();
    new PerformanceObserver((events) => {
      for (const { interactionId, duration } of events.getEntries() as PerformanceEventTiming[]) {
        if (interactionId) watched.taps.set(interactionId, Math.max(duration, watched.taps.get(interactionId) ?? 0));
      }
    }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit);

    watched.whenThere = (selector, isShown = false) =>
      new Promise((resolve) => {
        let isLooking = false;
        // To ask at each frame would itself take a slow phone's time.
        const changes = new MutationObserver(look);
        function look(): void {
          if (isLooking || !document.querySelector(selector)) return;
          isLooking = true;
          requestAnimationFrame(() => {
            isLooking = false;
            const found = document.querySelector(selector);
            if (!found || (isShown && !found.checkVisibility())) return;
            changes.disconnect();
            // Behind the frame that is being drawn.
            setTimeout(() => resolve(performance.now()));
          });
        }
        changes.observe(document, { subtree: true, childList: true, attributes: true });
        look();
      });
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

/** How long each tap and each key of `act` waited for the next paint, in milliseconds. */
export async function waitsOf(page: Page, act: () => Promise<unknown>): Promise<number[]> {
  const count = () => page.evaluate(() => (performance as unknown as { interactionCount: number }).interactionCount);
  await page.evaluate(() => (globalThis as unknown as Watched).taps.clear());
  const before = await count();
  await act();
  // The browser tells of them in its next pause.
  await page.waitForTimeout(1000);
  const told = await page.evaluate(() => [...(globalThis as unknown as Watched).taps.values()]);
  const untold = Math.max(0, (await count()) - before - told.length);
  return [...told, ...Array.from({ length: untold }, () => 16)];
}

/** Ends once it has been painted. A locator's own wait looks only twice a second, and each look takes the page's time. */
export const appears = (page: Page, selector: string) =>
  page.evaluate(async (wanted) => {
    await (globalThis as unknown as Watched).whenThere(wanted, true);
  }, selector);

/**
 * Taps it once it is there, as a finger does that waits for it. A locator's own click first looks for several frames whether it
 * moves, and during the tap what lies there.
 */
export async function tap(page: Page, selector: string): Promise<void> {
  await appears(page, selector);
  const [x, y, isTouched] = await page.evaluate((wanted) => {
    const element = document.querySelector(wanted) as Element;
    const isThere = () => {
      const { left, top, width, height } = element.getBoundingClientRect();
      const at = [left + width / 2, top + height / 2] as const;
      return { at, isHit: element.contains(document.elementFromPoint(...at)) };
    };
    if (!isThere().isHit) element.scrollIntoView({ block: 'center' });
    return [...isThere().at, navigator.maxTouchPoints > 0] as const;
  }, selector);
  await (isTouched ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
}

/** By a finger on a phone. A mouse would stay there, and have the browser look after each change what lies below it now. */
export async function press(control: Locator): Promise<void> {
  const isTouched = await control.page().evaluate(() => navigator.maxTouchPoints > 0);
  await (isTouched ? control.tap() : control.click());
}

const SCANNER_KEY_MS = 5;

/** Types as a scanner does, which waits for no answer between two keys. */
export async function typeAsScanner(browser: CDPSession, text: string): Promise<void> {
  const sent: Promise<unknown>[] = [];
  for (const key of text) {
    sent.push(browser.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key }));
    sent.push(browser.send('Input.dispatchKeyEvent', { type: 'keyUp', key }));
    await new Promise((resolve) => setTimeout(resolve, SCANNER_KEY_MS));
  }
  await Promise.all(sent);
}

/** From the last tap or key of `act`, or from its `first`, until what `selector` finds has been painted, in milliseconds. */
export async function timeToSee(
  page: Page,
  selector: string,
  act: () => Promise<unknown>,
  from: 'first' | 'last' = 'last',
): Promise<number> {
  const watch = await page.evaluateHandle(
    ([wanted, start]) => {
      const watched = globalThis as unknown as Watched;
      const seen = new Promise<number>((resolve) => {
        const heard = new AbortController();
        let began: number | undefined;
        const begin = ({ timeStamp }: Event) => {
          const isFirst = began === undefined;
          if (isFirst || start === 'last') began = timeStamp;
          if (isFirst) void watched.whenThere(wanted).then(end);
        };
        const end = (at: number) => {
          heard.abort();
          resolve(at - (began as number));
        };
        for (const name of ['click', 'keydown', 'change']) {
          addEventListener(name, begin, { capture: true, signal: heard.signal });
        }
      });
      return { seen };
    },
    [selector, from] as const,
  );
  // Asked before it begins: an answer that waits takes the page no time meanwhile.
  const [time] = await Promise.all([watch.evaluate(({ seen }) => seen), act()]);
  return time;
}
