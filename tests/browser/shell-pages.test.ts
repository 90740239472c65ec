/*
 * Checks the pages and the menu from the person's side: keyboard and focus, place on a page, quick
 * taps, sheets, and search with and without a connection. Tests enter through `openShell`, which
 * waits until the frame is unlocked, then move by real clicks and keys or by calling the page's
 * own functions. `shown` and `focused` read the state back as element ids. Since drawing goes on
 * after a page has been switched, results that come later are polled rather than read once.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test, type View } from './harness.ts';

async function openShell(shop: Shop, view?: View): Promise<Page> {
  const page = await shop.open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  return page;
}

const focused = (page: Page) => page.evaluate(() => document.activeElement?.id);
const shown = (page: Page) => page.evaluate(() => document.querySelector('.page.on')?.id);

test.for(['en', 'ur'])(
  'by keyboard the menu covers a narrow page as a dialog and folds on a wide one (%s)',
  async (language, { shop }) => {
    const page = await openShell(shop);
    await page.evaluate((code) => ZarlenI18n?.setLanguage(code), language);
    const menu = page.locator('#side');
    // `contains` is also true for the menu itself, so focus on the container counts as inside.
    const hasFocus = () => menu.evaluate((side) => side.contains(document.activeElement));
    // All three widths must give a closed drawer that opens as a dialog.
    for (const width of [360, 600, 900]) {
      await page.setViewportSize({ width, height: 740 });
      await menu.waitFor({ state: 'hidden' });
      await page.focus('#menuBtn');
      await page.keyboard.press('Enter');
      await menu.waitFor();
      await expect.poll(hasFocus).toBe(true);
      expect(await menu.getAttribute('role')).toBe('dialog');
      // Whoever goes on with Tab stays in the menu, in both directions.
      for (const key of ['Shift+Tab', 'Tab', 'Tab']) {
        await page.keyboard.press(key);
        expect(await hasFocus()).toBe(true);
      }
      await page.keyboard.press('Escape');
      await menu.waitFor({ state: 'hidden' });
      expect(await focused(page)).toBe('menuBtn');
    }

    await page.setViewportSize({ width: 1280, height: 740 });
    await menu.waitFor();
    expect(await menu.getAttribute('role')).toBe('navigation');
    // Focus is still on the menu button from the last Escape, so Enter works it again, and on a
    // wide page that folds the menu away.
    await page.keyboard.press('Enter');
    await menu.waitFor({ state: 'hidden' });
    expect(await page.getAttribute('#menuBtn', 'aria-expanded')).toBe('false');
  },
);

test('Back brings the person to their place on the page before, and to what they had in hand', async ({ shop }) => {
  const page = await openShell(shop, { width: 360 });
  const place = () => page.locator('#main').evaluate(({ scrollTop }) => scrollTop);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings summary', { hasText: 'Products & Inventory' }).click();
  const row = page.locator('#p-settings details [data-go="sync"]');
  // News of the server that come in between draw the page anew, and the first ones come now.
  await expect
    .poll(async () => {
      await row.focus();
      const left = await place();
      // The place has to be clearly away from the top; otherwise a page that merely opened at 0
      // would pass as restored.
      expect(left).toBeGreaterThan(200);
      await page.keyboard.press('Enter');
      await expect.poll(() => shown(page)).toBe('p-sync');
      // A newly opened page starts at the top and doesn't take over the scroll position of the
      // last one.
      expect(await place()).toBe(0);

      await page.evaluate(() => ZarlenDismissal?.back());
      await expect.poll(() => shown(page)).toBe('p-settings');
      await expect.poll(place).toBe(left);
      return row.evaluate((button) => button === document.activeElement);
    })
    .toBe(true);
});

test('on a phone a tap shows the head of a page first, and whoever taps on at once has the last page whole', async ({
  shop,
}) => {
  const page = await openShell(shop, { width: 360 });
  const partsInSight = await page.evaluate(
    (ids) => {
      // All four taps happen in one evaluation, and the count is taken in the same go, before the
      // browser can draw a frame in between.
      for (const id of ids) document.querySelector<HTMLElement>(`.botnav [data-go="${id}"]`)?.click();
      // Counts the direct children of the page that are visible. At most one, the head, may be
      // there at this moment.
      return [...document.querySelectorAll('.page.on > *')].filter((part) => part.checkVisibility()).length;
    },
    ['parties', 'stock', 'parties', 'more'],
  );
  expect(partsInSight).toBeLessThan(2);
  await page.locator('#p-more.on .daily-page').waitFor();
  await expect.poll(() => focused(page)).toBe('main');
  // No page may be left half shown after the taps that were overtaken.
  expect(await page.locator('.page.coming').count()).toBe(0);
});

test('whoever taps twice on a phone on the way to a page sees the book as it is now', async ({ shop }) => {
  const page = await openShell(shop, { width: 360 });
  // Clicks the entry the given number of times within one task, so a second tap comes before the
  // first has had time to finish drawing.
  const tap = (times: number) =>
    page.evaluate((count) => {
      const entry = document.querySelector<HTMLElement>('#side [data-go="expenses"]');
      for (let tapped = 0; tapped < count; tapped++) entry?.click();
    }, times);
  await tap(1);
  const drawn = page.locator('#mh-expenses[aria-busy="false"] .mod-body');
  await drawn.waitFor();
  // The mark sits on the element drawn now. A body without it later proves that the page was drawn
  // anew and not just shown again.
  await drawn.evaluate((body) => body.setAttribute('data-earlier', ''));
  await page.evaluate(() => {
    ZarlenOpeningBooks?.go?.('more');
    // The change is reported while another page is open, so the expenses drawn before are out of
    // date when the person returns.
    dispatchEvent(new CustomEvent('zarlen:remote-change', { detail: {} }));
  });
  await tap(2);
  await page.locator('#p-expenses.on .mod-body:not([data-earlier])').waitFor();
});

test('nothing leads to a screen that this version doesn’t have', async ({ shop }) => {
  const page = await openShell(shop, { width: 360 });
  await page.click('#menuBtn');
  // The folded groups are opened first, so that their entries are visible and get collected below.
  for (const more of await page.locator('#side .workspace-rest:visible').all()) await more.click();
  const offered = await page
    .locator('#side .nav:visible')
    .evaluateAll((entries) => entries.flatMap((entry) => (entry instanceof HTMLElement && entry.dataset.go) || []));
  // Guards against an empty list, with which the loop below would check nothing.
  expect(offered).toContain('pos');
  for (const id of offered) {
    await page.evaluate((name) => ZarlenOpeningBooks?.go?.(name), id);
    expect(await shown(page)).toBe(`p-${id}`);
    if (id !== 'dashboard') expect(await page.locator('.page.on [data-view-state="unavailable"]').count()).toBe(0);
  }
});

test('a sheet closes before the page is left', async ({ shop }) => {
  const page = await openShell(shop);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('audit'));
  await page.click('#connChip');
  await page.locator('#connSheet.on').waitFor();
  await page.goBack({ waitUntil: 'commit' });
  await page.locator('#connSheet').waitFor({ state: 'hidden' });
  expect(await shown(page)).toBe('p-audit');
});

test('what is found without a connection opens from the device', async ({ shop }) => {
  await shop.owner.post('/customers', { name: 'Ahmed Khan' });
  await shop.owner.post('/products', { sku: 'RICE5', name: 'Basmati rice', selling_price: '1500' });
  const page = await openShell(shop);
  // Going offline is only fair once the device has its own copy with the customer and the item in
  // it.
  await page.waitForFunction(() => globalThis.__ZARLEN_V6_LOCAL__ && D?.customers.length && D.items.length);
  await page.context().setOffline(true);
  const find = async (text: string) => {
    await page.fill('#zarlenHeaderSearch', text);
    await page.locator('#zarlenSearchOptions').getByRole('option', { name: text }).click();
  };
  await find('Basmati rice');
  const record = page.getByRole('dialog', { name: 'Basmati rice' });
  await record.getByText('PKR 1,500.00').waitFor();
  await page.keyboard.press('Escape');
  await find('Ahmed Khan');
  await expect.poll(() => shown(page)).toBe('p-party');
  await page.locator('#p-party').getByRole('heading', { name: 'Ahmed Khan' }).waitFor();
});

test('whoever searches for help finds the help first', async ({ shop }) => {
  const page = await openShell(shop);
  await page.fill('#zarlenHeaderSearch', 'help');
  // The wait for the popup starts before the click that opens it, and is awaited only afterwards.
  const opened = page.waitForEvent('popup');
  await page.locator('.search-screens button').first().click();
  expect((await opened).url()).toContain('/help.html');
});
