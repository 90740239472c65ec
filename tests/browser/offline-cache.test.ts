/*
 * Runs one browser against a real server and a real build, and checks what a tab gets when a new
 * release is published and when the server is gone. The site is built as 'one', opened in a first
 * tab, and then built again as 'two' into the same folder while the server keeps running. The
 * order matters: the first tab must be ready before the second build, and the second tab must be
 * ready before the server stops, because the offline steps live on what the worker kept by then.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { startServer } from '../../server/start.ts';
import { build } from '../../tools/build.ts';

/** A site that can be built anew, and that can go away and come back under its address. */
async function openSite() {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-site-'));
  const outDir = join(folder, 'dist');
  const release = (name: string) => build({ outDir, release: name });
  await release('one');
  // Port 0 lets the system choose a free port, so the address is known only after the server has
  // started and is read from it.
  const start = (port = 0) => startServer({ dataDir: join(folder, 'data'), webRoot: join(outDir, 'public'), port });
  let server = await start();
  const { url } = server;
  return {
    url,
    release,
    goAway: () => server.close(),
    async comeBack() {
      server = await start(Number(new URL(url).port));
    },
    async close() {
      // The test has already stopped the server through goAway, so closing it again may reject.
      // The rejection is swallowed so that the folder is still removed.
      await server.close().catch(() => {});
      await rm(folder, { recursive: true });
    },
  };
}

const eventually = <T>(look: () => Promise<T>) => expect.poll(look, { timeout: 40_000 });
const releaseOf = (page: Page) => page.evaluate(() => globalThis.ZarlenUiRelease?.release);
const statusOf = (page: Page) => page.evaluate(() => globalThis.ZarlenUiRelease?.status);
/** Of a copy that a worker made itself, the browser forgets what it has compiled. */
const isKeptAsItCame = (page: Page) =>
  page.evaluate(async () => {
    const address = document.querySelector<HTMLScriptElement>('script[src^="/units.js"]')?.src ?? '';
    // A response that came from the network carries its address in url, while one that a script
    // constructed has none. Comparing the two tells them apart.
    return (await caches.match(address))?.url === address;
  });
/** While a debugger is attached, Chromium now and then never asks a worker for a page. Asked again, it does. */
const insist = (go: () => Promise<unknown>) => go().catch(go).catch(go);
const note = (page: Page) => page.locator('#zarlenUiReleaseStatus').textContent();

test('the application opens without its server, and every tab keeps its release', { timeout: 240_000 }, async ({
  onTestFinished,
}) => {
  const site = await openSite();
  const browser = await chromium.connect(inject('chromium'));
  onTestFinished(() => browser.close());
  onTestFinished(() => site.close());
  const device = await browser.newContext({ baseURL: site.url });

  const first = await device.newPage();
  await first.goto('/');
  await first.getByRole('link', { name: 'Log in' }).click();
  await first.waitForURL('**/app.html');
  await first.waitForLoadState();
  await first.evaluate(() => dispatchEvent(new Event('zarlen:workspace-ready')));
  await eventually(() => statusOf(first)).toBe('ready');
  expect(await first.locator('#zarlenUiReleaseStatus').count()).toBe(0);
  expect(await isKeptAsItCame(first)).toBe(true);

  await site.release('two');
  await first.evaluate(() => dispatchEvent(new Event('focus')));
  await eventually(() => note(first)).toContain('A newer UI is available.');

  const second = await device.newPage();
  await second.goto('/app.html');
  await eventually(() => statusOf(second)).toBe('ready');
  expect([await releaseOf(first), await releaseOf(second)]).toEqual(['one', 'two']);
  await eventually(() => isKeptAsItCame(second)).toBe(true);
  const served = (page: Page) =>
    page.evaluate(async () => (await fetch('/start.js')).headers.get('X-Zarlen-Asset-Version'));
  // Both tabs ask for the same path at the same moment, yet each gets the file of its own release.
  expect([await served(first), await served(second)]).toEqual(['one', 'two']);

  await site.goAway();
  await insist(() => first.reload({ timeout: 10_000 }));
  // The reload ends the page that held on to 'one', so the first tab moves to 'two' although no
  // server is there to send it.
  expect(await releaseOf(first)).toBe('two');
  await eventually(() => note(first)).toContain('You have the version from your last visit');
  await insist(() => first.goto('/', { timeout: 10_000 }));
  await first.getByRole('link', { name: 'Log in' }).click();
  await first.waitForURL('**/app.html');

  await insist(() => first.goto('/elsewhere.html', { timeout: 10_000 }));
  await first.getByRole('button', { name: 'Try Again' }).click();
  await eventually(() => first.locator('#statusText').textContent()).toContain('Attempt 1 failed');
  // Without this entry the retry page stays and reports its failed attempt. With it, the reload
  // leads on to the application in its offline mode.
  await first.evaluate(() => localStorage.setItem('zarlen_cached_auth', '{}'));
  await first.reload();
  await first.waitForURL('**/app.html?offline=1');
});
