/*
 * Tests what the sign-in markup does by itself while the application's scripts are held back, and
 * what becomes of early input once they run. The tests open the page through `openOnSlowLine` and
 * let the scripts go with the `load` it returns. Where the outcome after the start matters,
 * `applicationRuns` has to follow `load`, because continuing the requests doesn't mean that the
 * scripts have run.
 */
import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

declare global {
  /** The buttons whose clicks got through to the page's handlers. */
  var clicked: string[];
}

/** A page on a line so slow that nothing but the page itself has come yet, and what lets the application through. */
async function openOnSlowLine(shop: Shop, prepare = () => {}, path = '/app.html') {
  // Clock, init scripts and route must all be in place before the real page is requested, hence
  // the blank page first.
  const page = await shop.open({ path: 'about:blank', signedIn: false, width: 360 });
  await page.clock.install();
  await page.addInitScript(() => {
    globalThis.clicked = [];
    // This listens at the document while the event bubbles, so a click stopped further down isn't
    // recorded. Only clicks whose target is a button itself count.
    document.addEventListener('click', ({ target }) => {
      if (target instanceof HTMLButtonElement) globalThis.clicked.push(target.id);
    });
  });
  await page.addInitScript(prepare);
  const waiting: Route[] = [];
  // The handler neither answers nor continues a request; it only keeps the route, so the scripts
  // stay pending until `load`.
  await page.route(/\/(start|app)\.js/, (route) => void waiting.push(route));
  // With the scripts held, the load event can't be counted on, so the test goes on as soon as the
  // navigation commits.
  await page.goto(path, { waitUntil: 'commit' });
  const load = () => Promise.all(waiting.map((route) => route.continue()));
  return { page, load };
}

async function applicationRuns(page: Page) {
  await page.waitForFunction(() => DodevaVtartup?.snapshot().marks['login-ready'] !== undefined);
}

test('who signs in before the application has loaded types once and taps once', async ({ shop }) => {
  const { page, load } = await openOnSlowLine(shop);
  const signIn = page.locator('#btnSignIn');
  await page.getByText('Email address').first().click();
  await page.keyboard.type(shop.owner.email);
  await page.locator('#inPass').fill(shop.owner.password);
  // A finger meets the icon as often as the word.
  await signIn.locator('svg').click();
  expect(await signIn.textContent()).toBe('Signing in…');
  expect(await signIn.isDisabled()).toBe(true);
  expect(await page.evaluate(() => globalThis.clicked)).toEqual([]);

  await load();
  await applicationRuns(page);
  // One entry means that the early tap arrived exactly once: it was neither lost nor doubled by
  // the start.
  expect(await page.evaluate(() => globalThis.clicked)).toEqual(['btnSignIn']);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
});

test('whoever is typing keeps the form while the server is asked who is signed in', async ({ shop }) => {
  const { page, load } = await openOnSlowLine(shop);
  // This request never gets an answer, so the form has to stay usable while the question is open.
  await page.route('**/api/auth/me', () => {});
  await page.locator('#inEmail').click();
  await load();
  await applicationRuns(page);
  await page.keyboard.type(shop.owner.email);
  expect(await page.locator('#inEmail').inputValue()).toBe(shop.owner.email);
});

test('of several early taps the last one counts, and Enter is one on "Sign in"', async ({ shop }) => {
  const { page, load } = await openOnSlowLine(shop);
  const signIn = page.locator('#btnSignIn');
  await page.locator('#inPass').press('Enter');
  expect(await signIn.textContent()).toBe('Signing in…');
  // The first tap takes back the waiting sign-in, and the second must not add another entry: three
  // early actions end as the single 'forgot' below.
  for (const _tap of [1, 2]) await page.getByText('Forgot password?').click();
  expect(await signIn.textContent()).toBe('Sign in');
  expect(await signIn.isEnabled()).toBe(true);

  await load();
  await applicationRuns(page);
  expect(await page.evaluate(() => globalThis.clicked)).toEqual(['forgot']);
});

test('a tab that was signed in says that its books open, for ten seconds at most', async ({ shop }) => {
  const { page, load } = await openOnSlowLine(shop, () => sessionStorage.setItem('zarlen_auth_context', '{}'));
  await page.getByRole('status').getByText('Opening your books…').waitFor();
  expect(await page.locator('#inEmail').isVisible()).toBe(false);
  // The installed clock jumps ahead, so the ten seconds pass without a real wait.
  await page.clock.fastForward(10_000);
  await page.locator('#inEmail').waitFor();
  await load();
});

test('a link to the sign-up shows that form at once, in the language of the link, and keeps what is typed', async ({
  shop,
}) => {
  const { page, load } = await openOnSlowLine(shop, undefined, '/app.html?language=ur&auth=signup');
  await page.getByRole('heading', { name: 'آپ کا اکاؤنٹ' }).waitFor();
  expect(await page.locator('#paneIn').isVisible()).toBe(false);
  expect(await page.locator('html').getAttribute('dir')).toBe('rtl');
  expect(await page.locator('#authLanguage').innerText()).toBe('اردو');
  await page.locator('#uName').fill('Ayesha');

  await load();
  await applicationRuns(page);
  expect(await page.locator('#uName').inputValue()).toBe('Ayesha');
  // Changing the language here shows that the select works after the start, not only its early
  // markup.
  await page.locator('#authLanguage').selectOption('en');
  await page.getByRole('heading', { name: 'Your account' }).waitFor();
  await page.getByRole('button', { name: 'Sign in' }).first().click();
  await page.locator('#inEmail').fill(shop.owner.email);
  await page.locator('#inPass').fill(shop.owner.password);
  await page.locator('#btnSignIn').click();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // After a reload without a connection somebody with an account would find a new sign-up.
  expect(new URL(page.url()).search).toBe('');
});
