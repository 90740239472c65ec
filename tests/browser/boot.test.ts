/*
 * Checks what a person sees while the app starts: a failure notice with Retry when nothing is
 * drawn, no notice when a sign-in is shown, and an overlay that stays until the shell has content.
 * Two tests replace the clock before they reload, so the page sets its timers on a clock that the
 * test moves by hand.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('a page on which nothing was drawn says so, and Retry starts it again', async ({ shop }) => {
  const page = await shop.open({ phone: true, shell: false });
  const overlay = page.locator('#bootShell');
  const retry = page.getByRole('button', { name: 'Retry' });
  await retry.waitFor();
  await overlay.waitFor({ state: 'hidden' });
  // The s flag lets the dots run across line breaks, so the parts may stand on separate lines but
  // must keep this order.
  expect(await page.locator('#view').innerText()).toMatch(
    /App Failed to Load.*ZarlenDB: YES ✓.*__ZARLEN_ME__: NO ✗.*App failed to render content after 3 seconds/s,
  );

  // The wait for load begins before the tap; begun afterwards, it could miss a quick reload. The
  // tap lands on a span inside the button, as a finger may.
  await Promise.all([page.waitForEvent('load'), retry.locator('span').first().tap()]);
});

test('a page on which somebody is asked to sign in has not failed', async ({ shop }) => {
  const page = await shop.open({ shell: false });
  await page.clock.install();
  await page.reload();
  await page.locator('#loginContainer').evaluate((signIn) => {
    signIn.textContent = 'Your password';
    signIn.removeAttribute('hidden');
  });
  // Five seconds are more than the three after which a page without content is reported as failed.
  await page.clock.runFor(5_000);
  expect(await page.getByText('Your password').isVisible()).toBe(true);
  expect(await page.locator('#view').innerHTML()).toBe('');
});

test('the overlay waits for the shell, which may leave the view empty', async ({ shop }) => {
  const page = await shop.open({ signedIn: false });
  await page.clock.install();
  // The script runs before those of the page at the reload, so the start already finds a shell
  // that owns the page.
  await page.addInitScript(() => Object.assign(globalThis, { DodevaVhell: { owns: true } }));
  await page.reload();
  const overlay = page.locator('#bootShell');

  await page.clock.runFor(50_000);
  expect(await overlay.innerText()).toContain('Still preparing the app. If this continues, reopen it.');
  await page.evaluate(() => {
    const shell = Object.assign(document.createElement('div'), { id: 'zarlenRoot' });
    shell.append(document.createElement('form'));
    document.body.append(shell);
  });
  await page.clock.runFor(1_000);
  expect(await overlay.isVisible()).toBe(false);
  expect(await page.locator('#view').innerHTML()).toBe('');
});
