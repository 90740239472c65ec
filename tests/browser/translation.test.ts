/*
 * Switches the page between English and Urdu and checks the direction, the words and which script
 * files are fetched for it. The tests put their own elements into the view, so they don't depend
 * on the wording of a real screen. The first one runs from English to Urdu, over a reload, and
 * back again; the second looks at dates only.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/** Words of the page in the order in which they stand. */
const texts = (page: Page) =>
  page.evaluate(() => ({
    language: `${document.documentElement.lang} ${document.documentElement.dir}`,
    shown: [...document.querySelectorAll('#view > *')].map((element) => element.textContent),
  }));

test('Urdu turns the page right to left, also for what comes later, and English brings everything back', async ({
  shop,
}) => {
  const page = await shop.open({ shell: false });
  // Collected only from here on, after the page has opened, so the list shows what a language
  // needs in addition: nothing for English, one file for Urdu.
  const asked: string[] = [];
  // The browser asks for the page's icon whenever it has the time.
  page.on('request', (request) => request.resourceType() === 'script' && asked.push(request.url()));
  await page.evaluate(() => {
    const view = document.getElementById('view');
    // The last element is marked as not to be translated and has to stay Home while the button
    // changes.
    if (view) view.innerHTML = '<h1>Welcome back</h1><button>Home</button><p data-no-i18n>Home</p>';
  });
  const english = await texts(page);
  expect(english).toEqual({ language: 'en ltr', shown: ['Welcome back', 'Home', 'Home'] });
  expect(asked).toEqual([]);

  expect(
    await page.evaluate(() => {
      // The evaluation waits for the pack to load, which is why the words can be compared right
      // after it without polling.
      ZarlenI18n?.setLanguage('ur');
      return ZarlenI18n?.loadPack('ur');
    }),
  ).toBe(true);
  expect(await texts(page)).toEqual({ language: 'ur rtl', shown: ['خوش آمدید', 'ہوم', 'Home'] });
  // The offline copy refuses files of any other release than the page's.
  const release = new URL(
    await page.locator('script[src*="/start.js"]').evaluate((start: HTMLScriptElement) => start.src),
  );
  expect(asked.map((address) => new URL(address)).map(({ pathname, search }) => pathname + search)).toEqual([
    `/services/i18n/ur.js${release.search}`,
  ]);

  await page.evaluate(() => {
    // Added in English after the switch, with no further call to translate it.
    const later = Object.assign(document.createElement('label'), { textContent: 'Password' });
    document.getElementById('view')?.append(later);
  });
  expect((await texts(page)).shown.at(-1)).toBe('پاس ورڈ');

  // Nobody sets the language again after this, so Urdu has to come from what the browser kept.
  await page.reload();
  await page.waitForFunction(() => ZarlenI18n?.translate('Welcome back') !== 'Welcome back');
  expect((await texts(page)).language).toBe('ur rtl');
  await page.evaluate(() => {
    document
      .getElementById('view')
      ?.replaceChildren(Object.assign(document.createElement('h1'), { textContent: 'Home' }));
  });
  expect((await texts(page)).shown).toEqual(['ہوم']);
  // The heading was put in as Home and shown in Urdu; the English word has to return without a
  // reload.
  await page.evaluate(() => ZarlenI18n?.setLanguage('en'));
  expect(await texts(page)).toEqual({ language: 'en ltr', shown: ['Home'] });
});

test('days have the name of their month also in languages that Chromium lacks', async ({ shop }) => {
  const page = await shop.open({ shell: false });
  const days = await page.evaluate(() =>
    ['ur', 'sd', 'pa', 'ps'].map((code) => {
      // The date is formatted straight after the switch, without waiting for a pack. All four
      // languages are expected to write 2 March alike.
      ZarlenI18n?.setLanguage(code);
      return ZarlenI18n?.formatDate('2026-03-02');
    }),
  );
  for (const day of days) expect(day).toContain('2 مارچ، 2026');
});
