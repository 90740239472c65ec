import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openBarePage } from './bare-page.ts';
import { type Shop, test, type View } from './harness.ts';

const BAR = `<div id="zarlenRoot"><header class="topbar"><div class="search"><input type="text"></div></header></div>`;

/** A search field over the real server, with two records on the device; what it opens stands in the page's title. */
async function openSearch(shop: Shop, view: View = {}): Promise<Page> {
  const page = await openBarePage(shop, BAR, view);
  await page.evaluate(() => {
    const field = document.querySelector('input');
    if (!field) return;
    // Made once outside the callback, so context gives the same object at each call.
    const business = {};
    const khata = document.createElement('button');
    khata.textContent = 'Khata';
    khata.onclick = () => {
      document.title = 'Khata opened';
    };
    // Same label, ids ending in 0 and 1, so that the panel has two records it must tell apart.
    const local = ['Ali', 'Ali'].map((label, at) => ({
      id: `00000000-0000-4000-8000-00000000000${at}`,
      kind: 'customers',
      label,
    }));
    units.mountHeaderSearch(field, {
      async get(path, { signal }) {
        const answer = await fetch(`/api${path}`, { signal });
        // The status goes along with the error because the field answers differently to a 500 and
        // to a 403.
        if (!answer.ok) throw Object.assign(new Error('Refused'), { status: answer.status });
        return answer.json();
      },
      context: () => business,
      local: () => local,
      screens: (typed) => (typed === 'udhaar' ? [khata] : []),
      open: ({ kind, label }) => {
        document.title = `${kind} ${label}`;
      },
    });
  });
  return page;
}

/**
 * A missing message counts as settled for the first wait, but reading its text then waits until
 * the paragraph is there.
 */
const painted = async (page: Page) => {
  await page.waitForFunction(
    () => !/^(Waiting|Searching)/.test(document.querySelector('section p')?.textContent ?? ''),
  );
  return page.locator('section p').textContent();
};

test('records are found while typing and chosen by keys', async ({ shop }) => {
  const page = await openSearch(shop);
  const field = page.getByRole('combobox', { name: 'Search records' });
  // One letter is too short to search for, so no panel appears.
  await field.fill('c');
  expect(await page.locator('section').isVisible()).toBe(false);
  await field.fill('cash');
  expect(await page.locator('section p').textContent()).toBe('Waiting to search…');
  expect(await painted(page)).toBe('Online results');
  // Without an arrow key, Enter takes the first result.
  await field.press('Enter');
  expect(await page.title()).toBe('accounts Cash in Hand');
  expect(await page.locator('section').isVisible()).toBe(false);

  await field.fill('in');
  expect(await painted(page)).toBe('Online results');
  const names = await page.locator('[role=option] b').allTextContents();
  // One step up and two down end on the second result, names[1].
  await field.press('ArrowUp');
  await field.press('ArrowDown');
  await field.press('ArrowDown');
  expect(await page.locator('[aria-selected=true] b').textContent()).toBe(names[1]);
  await field.press('Enter');
  expect(await page.title()).toBe(`accounts ${names[1]}`);

  // No record is called so, but a page is.
  await field.fill('udhaar');
  expect(await painted(page)).toBe('No matching online records.');
  await field.press('Enter');
  expect(await page.title()).toBe('Khata opened');

  // The results don't lie over what somebody goes on to, and the next search replaces the last.
  await field.fill('in');
  await field.blur();
  await field.focus();
  expect(await painted(page)).toBe('Online results');
  // Clicking into the field lets typing replace its text; otherwise it would read "incash".
  await field.click();
  await page.keyboard.type('cash');
  expect(await field.inputValue()).toBe('cash');
  expect(await painted(page)).toBe('Online results');
  await page.evaluate(() => {
    const form = document.body.appendChild(document.createElement('input'));
    form.focus();
  });
  expect(await page.locator('section').isVisible()).toBe(false);
});

test('the device answers for a server that fails, and says so', async ({ shop }) => {
  shop.expectError(/Failed to load resource/);
  const page = await openSearch(shop, { width: 360 });
  const messages: (string | null)[] = [];
  for (const status of [500, 403]) {
    // The route added last answers first, so the second round gets 403 although the handler for
    // 500 is still there. The status in the typed text makes each round a new search.
    await page.route('**/api/search*', (route) => route.fulfill({ status }));
    await page.fill('input', `ali ${status}`);
    messages.push(await painted(page));
  }
  await page.context().setOffline(true);
  await page.fill('input', 'ali');
  messages.push(await painted(page));
  expect(messages).toEqual([
    'Online search failed. Showing local records; may be outdated. Retry by editing the search.',
    'Sign in again to search.',
    'Offline · local records on this device; may be outdated.',
  ]);
  // Two of the same name are told apart by their ids.
  expect(await page.locator('[data-search-identity]').count()).toBe(2);
  // The panel keeps 8 pixels free on both sides of the 360 wide screen: 360 - 8 = 352. A panel
  // without a box gives null and fails as well.
  const panel = await page.locator('section').boundingBox();
  expect(panel && panel.x >= 8 && panel.x + panel.width <= 352).toBe(true);

  // When the business changes, neither the typed text nor the results of the former one may stay.
  await page.evaluate(() => dispatchEvent(new Event('zarlen:tenant-reset')));
  expect([await page.inputValue('input'), await page.locator('section').isVisible()]).toEqual(['', false]);
});

test('an answer that comes after the text changed is dropped', async ({ shop }) => {
  const page = await openSearch(shop);
  let answerLate = () => {};
  await page.route('**/api/search?q=cash', async (route) => {
    await new Promise<void>((resolve) => {
      answerLate = resolve;
    });
    // The page may have given up this request by the time it is let go, and continuing it then
    // throws.
    await route.continue().catch(() => {});
  });
  // Waiting starts before the typing, so the request can't slip by unnoticed.
  const asked = page.waitForRequest('**/api/search?q=cash');
  await page.fill('input', 'cash');
  await asked;
  await page.fill('input', 'nobody');
  answerLate();
  // The late answer for "cash" would have shown "Online results" instead.
  expect(await painted(page)).toBe('No matching online records.');
});
