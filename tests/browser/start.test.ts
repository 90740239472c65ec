/*
 * Checks how a page loads: theme and overlay before the first paint, script and style addresses
 * against the release the server names, and devices that lose their line. Every test gets a shop
 * from the harness and opens its own pages in it. The paint test leaves an observer in the page
 * and reads its marks back from the browser's performance timeline.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test.for([
  { theme: 'light', width: 1280, bar: '#F4F7F2' },
  { theme: 'dark', width: 360, bar: '#080809' },
] as const)(
  'the page starts $theme at $width px before anything is painted',
  async ({ theme, width, bar }, { shop }) => {
    // An init script runs on the navigations that follow it, so the page starts blank and the
    // observer is in place before the app's first script.
    const page = await shop.open({ path: 'about:blank', theme, width });
    await page.addInitScript(markFirstSights);
    await page.goto('/app.html');
    await page.waitForFunction(() => performance.getEntriesByName('first-paint').length > 0);

    // Entries come sorted by start time, so keeping these two names yields their order. A theme
    // set after the paint would put first-paint in front.
    const sights = await page.evaluate(() => ({
      overlayHeight: (performance.getEntriesByName('overlay')[0] as PerformanceMark).detail,
      order: performance.getEntries().flatMap(({ name }) => (['theme', 'first-paint'].includes(name) ? name : [])),
    }));
    expect(await page.locator('html').getAttribute('data-theme')).toBe(theme);
    expect(await page.locator('meta[name=theme-color]').getAttribute('content')).toBe(bar);
    expect(sights.order).toEqual(['theme', 'first-paint']);
    expect(sights.overlayHeight).toBe(page.viewportSize()?.height);
  },
);

/** Runs in the page before its first script. */
function markFirstSights() {
  new MutationObserver((_, observer) => {
    if (document.documentElement.dataset.theme && !performance.getEntriesByName('theme').length)
      performance.mark('theme');
    // Watching ends once the overlay is there, so a theme set later than that gets no mark and the
    // check of the order fails.
    const overlay = document.getElementById('bootShell');
    if (!overlay) return;
    performance.mark('overlay', { detail: overlay.getBoundingClientRect().height });
    observer.disconnect();
  }).observe(document, { attributes: true, childList: true, subtree: true });
}

test('all code of a page is of one release', async ({ shop }) => {
  const page = await shop.open();
  const release = (await page.request.head('/app.html')).headers()['x-zarlen-asset-version'];
  const addresses = await page
    .locator('script[src], link[rel=stylesheet]')
    .evaluateAll((elements) => elements.map((element) => element.getAttribute('src') ?? element.getAttribute('href')));
  // Without this floor an empty list of addresses would pass the next check, which merely looks
  // for strays.
  expect(addresses.length).toBeGreaterThan(10);
  expect(addresses.filter((address) => !address?.endsWith(`?v=${release}`))).toEqual([]);
});

test('a person has several devices, and each can lose its connection', async ({ shop }) => {
  // The books may just be opening, or be in their first sync, when the line is cut.
  shop.expectError(/Failed to fetch|This device is offline|SQL engine is not loaded/);
  const till = await shop.open();
  const phone = await shop.open({ phone: true });
  // A failed request becomes an ordinary value here, so that being offline can be compared like
  // any other answer.
  const whoAmI = () =>
    fetch('/api/auth/me').then(
      (answer) => answer.json(),
      () => 'nobody answers',
    );

  await till.context().setOffline(true);
  expect(await till.evaluate(whoAmI)).toBe('nobody answers');
  expect(await phone.evaluate(whoAmI)).toMatchObject({ email: shop.owner.email });
  await till.context().setOffline(false);
  expect(await till.evaluate(whoAmI)).toMatchObject({ email: shop.owner.email });
  expect(await phone.evaluate(() => [ZarlenPhone?.isNative, navigator.maxTouchPoints > 0, innerWidth])).toEqual([
    true,
    true,
    360,
  ]);
});

test('books that could not be opened, since the line was lost while the page loaded, open once it is back', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED|Failed to fetch|SQL engine is not loaded/);
  const page = await shop.open();
  const isOpen = () => page.evaluate(() => Boolean(ZarlenDB?.db));
  await expect.poll(isOpen).toBe(true);
  await page.route(/sql-wasm/, (route) => route.abort());
  await page.reload();
  const trouble = page.getByText('The books cannot be opened');
  await trouble.waitFor();
  await page.context().setOffline(true);
  // The block is lifted while the line is still down; otherwise the attempt made on reconnecting
  // would be aborted again.
  await page.unroute(/sql-wasm/);
  await page.context().setOffline(false);
  await expect.poll(isOpen).toBe(true);
  await trouble.waitFor({ state: 'detached' });
});

// Nothing is asserted here: the failure has to come from the harness noticing the console error,
// and test.fails turns that failure into a pass.
test.fails('an error on a page fails the test', async ({ shop }) => {
  const page = await shop.open();
  await page.evaluate(() => console.error('the till is stuck'));
});
