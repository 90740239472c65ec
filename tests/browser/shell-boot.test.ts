/*
 * Checks both ends of the start. On the served page a second boot call reports true and still
 * leaves one root; where the start is made to fail, the person gets an alert with a Retry button
 * that loads the page again.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('the shell starts once on the markup that was there before it, and owns the page', async ({ shop }) => {
  const page = await shop.open({ signedIn: false });
  const state = await page.evaluate(() => ({
    again: bootOfflineApp?.(),
    roots: document.querySelectorAll('#zarlenRoot').length,
    owns: DodevaVhell?.owns,
    hosted: getComputedStyle(document.querySelector('#app') as Element).display,
    marks: Object.keys(DodevaVtartup?.snapshot().marks ?? {}),
  }));
  expect(state).toMatchObject({ again: true, roots: 1, owns: true, hosted: 'none' });
  expect(state.marks).toEqual(expect.arrayContaining(['shell-visible', 'login-ready']));
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
});

test('a shell that can’t be built says so and offers a reload', async ({ shop }) => {
  shop.expectError(/init failed/);
  // The page starts blank because an init script only runs in documents that load after it was
  // added.
  const page = await shop.open({ path: 'about:blank', signedIn: false });
  // The book's name on the page is taken.
  await page.addInitScript(() => Object.assign(globalThis, { D: {} }));
  await page.goto('/app.html');
  await page.getByRole('alert').getByText('The app did not initialize properly.').waitFor();
  expect(await page.evaluate(() => bootOfflineApp?.())).toBe(false);
  // The wait is set up before the click, so a quick load isn't missed.
  await Promise.all([page.waitForEvent('load'), page.getByRole('button', { name: 'Retry' }).click()]);
});
