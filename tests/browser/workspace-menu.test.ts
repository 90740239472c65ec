/*
 * Drives the shell's menu, top bar and search in a browser, by keyboard, mouse and the Back
 * button, at widths from phone to desktop. The tests look at which page is on, where the focus
 * stands and under which parent a control hangs. What may follow a press with some delay is
 * polled, and what has to be so at once is read directly. Every test opens its page through
 * openShell, which waits until the shell is unlocked.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openByMenu, type Shop, test, type View } from './harness.ts';

async function openShell(shop: Shop, view?: View): Promise<Page> {
  const page = await shop.open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  return page;
}

/**
 * Gives the first non-empty of id, data-pin, data-go and class, so an element without an id still
 * has a name to compare.
 */
const focused = (page: Page) =>
  page.evaluate(() => {
    const { activeElement: element } = document;
    return element?.id || element?.getAttribute('data-pin') || element?.getAttribute('data-go') || element?.className;
  });
const shown = (page: Page) => page.evaluate(() => document.querySelector('.page.on')?.id);

async function press(page: Page, ...keys: readonly string[]) {
  for (const key of keys) await page.keyboard.press(key);
}

test.for([
  [360, 'en'],
  [600, 'ur'],
  [900, 'ur'],
  [1280, 'en'],
] as const)('by keyboard alone from the slash to a page, at %i px in "%s"', async ([width, language], { shop }) => {
  const page = await openShell(shop);
  await page.setViewportSize({ width, height: 740 });
  // The search words below are English in both languages, so in Urdu too the page has to be found
  // by its English name.
  await page.evaluate((code) => ZarlenI18n?.setLanguage(code), language);

  await press(page, '/');
  expect(await focused(page)).toBe('workspaceMenuSearch');
  await page.keyboard.type('point of');
  await press(page, 'Enter');
  await expect.poll(() => shown(page)).toBe('p-pos');
  expect(await page.inputValue('#workspaceMenuSearch')).toBe('');

  // Leaves whatever had the focus, so that the slash opens the search instead of being typed.
  await page.focus('#main');
  // Through the rows: tiles, headings and what is open below them, without an end that throws the focus out.
  await press(page, '/', 'Tab');
  expect(await focused(page)).toBe('dashboard');
  await press(page, 'ArrowUp');
  expect(await focused(page)).toBe('workspaceMenuSearch');
  await press(page, 'Tab', 'End');
  const last = await focused(page);
  await press(page, 'ArrowDown');
  expect(await focused(page)).toBe(last);
  await press(page, 'Home', 'Enter');
  await expect.poll(() => shown(page)).toBe('p-dashboard');

  // A slash in a field is a slash.
  if (width > 600) {
    // Runs at 900 and 1280 px; the two narrower widths leave it out.
    await page.focus('.topbar .search input');
    await press(page, '/');
    expect(await page.inputValue('.topbar .search input')).toBe('/');
  }
});

test('a phone keeps one row: what has no room waits behind the dots, and comes back with the room', async ({
  shop,
}) => {
  const page = await openShell(shop, { width: 360 });
  // Tells where a control hangs by its parent's id or, without one, its class; the width of the
  // window decides which parent that is.
  const place = (id: string) =>
    page.locator(id).evaluate((control) => control.parentElement?.id || control.parentElement?.className);
  await page.getByRole('button', { name: 'More options' }).focus();
  await press(page, 'Enter');
  expect(await focused(page)).toBe('backBtn');
  await press(page, 'Escape');
  expect(await focused(page)).toBe('zarlenMoreBtn');

  // What was opened from there gives the focus back to the dots.
  await press(page, 'Enter');
  await page.focus('#connChip');
  await press(page, 'Enter');
  await page.locator('#connSheet.on').waitFor();
  // The chip is hidden together with its menu, so the focus can't return to it after Escape and
  // goes to the dots instead.
  await page.locator('#zarlenMoreMenu').waitFor({ state: 'hidden' });
  await press(page, 'Escape');
  await expect.poll(() => focused(page)).toBe('zarlenMoreBtn');

  await page.getByRole('button', { name: 'Search', exact: true }).click();
  await expect.poll(() => focused(page)).toBe('zarlenHeaderSearch');
  await press(page, 'Escape');
  expect(await focused(page)).toBe('dodevaVearchToggle');

  expect(await page.textContent('#dodevaVcreenTitle')).toBe('Dashboard');
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('bills'));
  await expect.poll(() => page.textContent('#dodevaVcreenTitle')).toBe('Purchase Bills');

  expect(await place('#connChip')).toBe('zarlenMoreMenu');
  // At 601 px the chip is in the bar but #zarlenFab is still in its slot; at 1025 px that has
  // joined the bar as well.
  await page.setViewportSize({ width: 601, height: 740 });
  await expect.poll(() => place('#connChip')).toBe('tb-right');
  expect(await place('#zarlenFab')).toBe('fab-slot');
  await page.setViewportSize({ width: 1025, height: 740 });
  await expect.poll(() => place('#zarlenFab')).toBe('tb-right');
});

test('the menu stands after a reload where it was scrolled to', async ({ shop }) => {
  const page = await openShell(shop);
  // A low window, so that the menu is longer than its room and can scroll.
  await page.setViewportSize({ width: 1280, height: 400 });
  const menu = page.locator('#side');
  const place = () => menu.evaluate(({ scrollTop }) => scrollTop);
  await menu.evaluate((side) => side.scrollTo(0, 100));
  // Reloading earlier could lose the position before it is stored.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('korvel.nav.scrollTop'))).toBe('100');
  await page.reload();
  await expect.poll(place).toBe(100);
});

test('after a till was left, two quick presses at one place of the menu are two pages', async ({ shop }) => {
  const page = await openShell(shop);
  await openByMenu(page, 'salesnew');
  await page.locator('.till').waitFor();
  await openByMenu(page, 'reports');
  const [first, second] = ['invoices', 'customers'].map((id) => page.locator(`#side [data-go="${id}"]`));
  await first?.scrollIntoViewIfNeeded();
  const from = await first?.boundingBox();
  const to = await second?.boundingBox();
  if (!from || !to) throw new Error('The menu has no such entries');
  // The point is fixed in the window, taken from the first entry; what lies under it depends on
  // the scrolling.
  const press = () => page.mouse.click(from.x + 20, from.y + from.height / 2);
  await press();
  // Scrolling by the distance between the two entries puts the second one under the same point, at
  // once and without animation. The second press must count as one of its own, not as a repeat of
  // the first.
  await page.locator('#side').evaluate((side, by) => side.scrollBy({ top: by, behavior: 'instant' }), to.y - from.y);
  await press();
  await expect.poll(() => shown(page)).toBe('p-customers');
});

test('what is said of a newer version is seen beside the open menu, and not over a drawer', async ({ shop }) => {
  const page = await openShell(shop);
  // The note is put in by hand, so what is tried is how the page shows it, not how a newer version
  // is found.
  await page.evaluate(() => {
    const note = Object.assign(document.createElement('p'), { id: 'zarlenUiReleaseStatus', className: 'note' });
    note.textContent = 'A newer UI is available.';
    note.dataset.status = 'update';
    document.body.append(note);
  });
  const note = page.locator('#zarlenUiReleaseStatus');
  expect(await page.getAttribute('#menuBtn', 'aria-expanded')).toBe('true');
  expect(await note.isVisible()).toBe(true);
  await page.setViewportSize({ width: 360, height: 740 });
  await page.click('#menuBtn');
  await expect.poll(() => note.isVisible()).toBe(false);
});

test('Back closes what the top bar of a phone has opened, and the buttons in it still lead back and forward', async ({
  shop,
}) => {
  const page = await openShell(shop, { width: 360 });
  // A second page gives the history a step behind it, the dashboard, which Back must not reach
  // while something is open.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('parties'));
  await expect.poll(() => shown(page)).toBe('p-parties');
  const [menu, businesses] = [page.locator('#zarlenMoreMenu'), page.locator('.workspace-popover')];
  await page.click('#zarlenMoreBtn');
  await page.click('#workspaceBusiness');
  await businesses.waitFor();
  await menu.waitFor({ state: 'hidden' });
  await page.goBack();
  await businesses.waitFor({ state: 'hidden' });
  await page.click('#zarlenMoreBtn');
  await page.goBack();
  await menu.waitFor({ state: 'hidden' });
  expect(await shown(page)).toBe('p-parties');

  await page.click('#zarlenMoreBtn');
  // The button inside the menu leads to the page before, and doesn't merely close the menu.
  await page.click('#backBtn');
  await expect.poll(() => shown(page)).toBe('p-dashboard');
  await page.click('#zarlenMoreBtn');
  await page.click('#forwardBtn');
  await expect.poll(() => shown(page)).toBe('p-parties');
});
