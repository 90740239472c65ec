/*
 * Checks the public pages as a visitor without an account sees them. The tests cover the feature
 * filter, the books to try on the home page, the Urdu page with its tabs and languages, the
 * counting of visits, and the width, weight and readability of the pages. They read the text and
 * attributes on the page and not the state of its scripts, apart from the last test, which also
 * asks the browser what it loaded.
 */
import { expect } from 'vitest';
import { faults } from './faults.ts';
import { test } from './harness.ts';

/**
 * Spread into each `open` call, which then adds its own path, width or theme.
 */
const PAGE = { signedIn: false, shell: false } as const;

test('the list of features narrows to a kind of business and to what is searched', async ({ shop }) => {
  const page = await shop.open({ ...PAGE, path: '/features.html?for=retail#all-features' });
  const count = page.locator('#capCount');
  const show = (name: string) => page.getByRole('button', { name, exact: true }).click();
  // Pairs the sentence that states the count with the number of visible report entries, so a right
  // sentence over a wrongly filtered list still fails. The first check runs before any click: the
  // kind of business came from the address.
  const shown = async () => [await count.textContent(), await page.locator('#reports li:visible').count()];
  expect(await shown()).toEqual(['Showing 42 of 63 capabilities for Retail & wholesale', 19]);
  expect(await page.locator('#g-manufacturing').isVisible()).toBe(false);
  await show('Rentals');
  expect(await shown()).toEqual(['Showing 23 of 63 capabilities for Rentals', 15]);
  // Takes the kind of business off again, so the searches below run over all 63 capabilities.
  await show('Everything');
  const search = page.getByRole('searchbox', { name: 'Search' });
  // Capitals and surplus spaces must make no difference. Reading the attribute also proves that
  // there is a single match, because a Playwright locator throws when it finds several elements.
  // Further down, a lone space counts as no search at all.
  await search.fill(' Stock  TRANSFERS ');
  expect(await page.locator('.cap:visible').getAttribute('data-feature')).toBe('inventory.transfers');
  await search.fill('zebra');
  expect(await count.textContent()).toBe('Showing 0 of 63 capabilities');
  expect(await page.getByText('Nothing matches.').isVisible()).toBe(true);
  await search.fill(' ');
  expect(await shown()).toEqual(['Showing all 63 capabilities', 22]);
});

test('the books to try balance, refuse what cannot be, and upload once', async ({ shop }) => {
  const page = await shop.open({ ...PAGE, path: '/' });
  // Fetched as plain text, so no script has run on it. The comparison below shows that the books
  // in the delivered page are the same as those drawn once the script is running.
  const unscripted = await (await page.request.get('/')).text();
  const demo = page.locator('#try');
  const plain = (markup: string) =>
    markup
      .replace(/\s+disabled(="")?|\s+class="(?=")/g, '')
      .replace(/>\s+</g, '><')
      .trim();
  expect(plain(unscripted)).toContain(plain(await demo.locator('.demo-books').innerHTML()));

  // Taps one after another and returns the status after the last tap, so only the final outcome of
  // a series is checked.
  const tap = async (event: string, times = 1) => {
    for (let time = 0; time < times; time += 1) await demo.locator(`[data-demo="${event}"]`).click();
    return demo.getByRole('status').textContent();
  };
  const net = demo.getByRole('button', { name: /^Internet/ });
  expect(await tap('pay')).toMatch(/^You don't owe the supplier/);
  expect(await tap('cash')).toBe('Posted: Cash sale. Debits 2,000 = credits 2,000.');
  expect(await demo.locator('#demoJournal li').first().innerText()).toMatch(
    /^Cash sale\s+Dr Cash 1,200 · Cr Sales 1,200 · Dr Cost of goods sold 800 · Cr Inventory 800$/,
  );
  // Each sale takes 800 out of Inventory, and 25 more are too many for the stock. The last one is
  // refused, Inventory shows a figure on neither side, and the totals still agree at 55,000.
  expect(await tap('cash', 25)).toBe('Not enough stock for that sale, so nothing was posted. Buy stock first.');
  expect(await demo.locator('#demoTb tr').nth(2).innerText()).toBe('Inventory\t\t');
  expect(await demo.locator('tfoot').innerText()).toBe('Total\t55,000\t55,000');

  await net.click();
  // Six purchases are made while offline. The receipt after them is refused, so the queue stays at
  // 6 and does not become 7.
  await tap('purchase', 6);
  expect(await tap('receipt')).toMatch(/^Kamrel doesn't owe/);
  expect(await demo.locator('#demoQueue').textContent()).toBe('6 waiting to upload');
  expect(await demo.locator('.queued').count()).toBe(5);
  await net.click();
  expect(await demo.getByRole('status').textContent()).toMatch(/^Back online: 6 entries uploaded/);
  // One more sale is left waiting offline before the reset, which has to empty the queue and turn
  // the connection back on, besides restoring the opening books.
  await net.click();
  await tap('cash');
  expect(await tap('reset')).toMatch(/^Opening books/);
  expect([await net.textContent(), await demo.locator('#demoQueue').textContent()]).toEqual([
    'Internet: on',
    'All synced',
  ]);
});

test('the Urdu home page speaks six languages, opens the asked tab and answers the arrows', async ({ shop }) => {
  const page = await shop.open({ ...PAGE, path: '/ur.html?segment=manufacturing' });
  const tabs = page.getByRole('tab');
  const selected = () => page.locator('[role="tab"][aria-selected="true"]').getAttribute('id');
  expect([await selected(), await page.getByRole('tabpanel').getAttribute('id')]).toEqual([
    'seg-tab-manufacturing',
    'seg-manufacturing',
  ]);
  // `press` focuses its own tab first, so the second arrow starts from the third tab wherever the
  // first one led. The check is on where the focus ends up.
  await tabs.nth(1).press('ArrowRight');
  await tabs.nth(2).press('ArrowRight');
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('seg-tab-retail');

  const card = page.locator('#langCard');
  // The first word shows that the list was translated, and `dir` has to follow the language: left
  // to right for English, right to left for Pashto and Urdu.
  for (const [name, first] of [
    ['English', 'Cash'],
    ['پښتو', 'نغدې'],
    ['اردو', 'نقد'],
  ] as const) {
    await page.getByRole('button', { name, exact: true }).click();
    expect(await card.locator('li').first().textContent()).toBe(first);
    expect(await card.getAttribute('dir')).toBe(name === 'English' ? 'ltr' : 'rtl');
  }
});

test('a visit is counted until the visitor says no', async ({ shop }) => {
  const page = await shop.open({ ...PAGE, path: '/', width: 360 });
  const visits: number[] = [];
  // Attached before the page is opened under its other name, so the first counted visit cannot be
  // missed.
  page.on('response', (response) => {
    if (response.url().endsWith('/site-visit')) visits.push(response.status());
  });
  // The machine itself isn't counted; this is another name of it.
  const site = shop.server.url.replace('127.0.0.1', 'shop.localhost');
  const notice = page.getByRole('region', { name: 'Privacy notice' });
  await page.goto(`${site}/help.html?name=Ayesha#top`);
  await expect.poll(() => visits).toEqual([204]);
  await notice.getByRole('button', { name: "Don't count my visits" }).click();
  await page.goto(`${site}/`);
  expect(await notice.count()).toBe(0);

  const menu = page.getByRole('button', { name: 'Open navigation' });
  await menu.click();
  await page.getByRole('navigation', { name: 'Main' }).getByRole('link', { name: 'Help' }).focus();
  await page.keyboard.press('Escape');
  // The expression gives the text 'false' only when the button has the focus again and its menu is
  // closed. Without the focus it gives the boolean false, which `toBe('false')` refuses.
  expect(await menu.evaluate((button) => button === document.activeElement && button.ariaExpanded)).toBe('false');
  // Checked last, after the home page was opened and used, so that a visit sent in spite of the
  // refusal has had time to show.
  expect(visits).toHaveLength(1);
});

test('everybody can read every page, on a slow line too', async ({ shop }) => {
  const found: string[] = [];
  for (const view of [{ width: 360 }, { width: 1280, theme: 'dark' }] as const) {
    const page = await shop.open({ ...PAGE, ...view, path: '/404.html' });
    const sitemap = await (await page.request.get('/sitemap.xml')).text();
    // Keeps just the path of each listed address, so that the pages are opened on the test server
    // and not on the host the sitemap names.
    const listed = Array.from(sitemap.matchAll(/<loc>https?:\/\/[^/]+(.+?)<\/loc>/g), ([, path = '']) => path);
    const pages = ['/404.html', '/landing.html', ...listed.filter((one) => one !== '/app.html')];
    // What all pages are made of stands on these three.
    for (const path of view.width === 360 ? pages : ['/', '/ur.html', '/features.html']) {
      await page.goto(path);
      found.push(...(await faults(page, path)));
      // A positive `wider` means sideways scrolling: a content width of 375 on a 360 screen gives
      // 15. The bytes are body sizes as transferred, before decompression. The page's own document
      // counts too, since its navigation entry is also a `PerformanceResourceTiming`; the files
      // under `/assets/screens/` are left out.
      const loaded = await page.evaluate(() => ({
        wider: document.documentElement.scrollWidth - innerWidth,
        bytes: performance
          .getEntries()
          .filter((one) => one instanceof PerformanceResourceTiming && !one.name.includes('/assets/screens/'))
          .reduce((sum, one) => sum + (one as PerformanceResourceTiming).encodedBodySize, 0),
      }));
      if (loaded.wider > 0) found.push(`${path} is wider than the screen`);
      if (loaded.bytes > 100_000) found.push(`${path} weighs ${loaded.bytes} bytes`);
    }
  }
  // Faults are gathered over all pages and both views and compared once, so one run names every
  // page that has something wrong.
  expect(found).toEqual([]);
});
