import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from '../browser/harness.ts';
import { median } from './figures.ts';

const TRIES = 5;

/**
 * From the address to a form whose button signs in, by the page's own clock: a question from outside would put scripts of
 * its own into the page, to be compiled in the middle of the start.
 */
async function openSignIn(page: Page): Promise<number> {
  await page.addInitScript(() => {
    const watch = new MutationObserver(() => {
      const isReady =
        globalThis.DodevaVtartup?.snapshot().marks['login-ready'] !== undefined &&
        document.querySelector('#authCard:not(.restoring) #inEmail');
      if (!isReady) return;
      performance.mark('sign-in');
      watch.disconnect();
    });
    watch.observe(document, { subtree: true, childList: true, attributeFilter: ['class'] });
  });
  await page.goto('/app.html');
  const seen = () => page.evaluate(() => performance.getEntriesByName('sign-in')[0]?.startTime ?? null);
  await expect.poll(seen).not.toBeNull();
  return Number(await seen());
}

test('the sign-in, on a new device and from its offline cache', { timeout: 600_000 }, async ({ shop, task }) => {
  const first: number[] = [];
  const again: number[] = [];
  for (let at = 0; at < TRIES; at += 1) {
    first.push(await openSignIn(await shop.open({ path: 'about:blank', signedIn: false, keepsApplication: true })));
  }
  const page = await shop.open({ signedIn: false, keepsApplication: true });
  await page.waitForFunction(() => globalThis.ZarlenUiRelease?.status === 'ready');
  for (let at = 0; at < TRIES; at += 1) {
    const next = await page.context().newPage();
    again.push(await openSignIn(next));
    await next.close();
  }
  task.meta.figures = [
    { figure: 'Sign-in with an empty cache, ms', large: median(first), limit: 1000 },
    { figure: 'Sign-in from the offline cache, ms', large: median(again), limit: 300 },
  ];
});
