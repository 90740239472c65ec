import type { Page } from 'playwright-core';
import { test } from '../browser/harness.ts';
import { median, timeOf } from './figures.ts';

const TRIES = 5;

/** From the address to a form whose button signs in. */
const openSignIn = (page: Page) =>
  timeOf(async () => {
    await page.goto('/', { waitUntil: 'commit' });
    await page.waitForFunction(
      () =>
        globalThis.DodevaVtartup?.snapshot().marks['login-ready'] !== undefined &&
        document.querySelector('#authCard:not(.restoring) #inEmail'),
    );
  });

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
