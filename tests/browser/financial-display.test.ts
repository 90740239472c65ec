/*
 * Checks how the app helps with figures too wide for a phone, and where it puts the voice button.
 * The samples are written straight into the main part of an unlocked page, and the app is expected
 * to notice them by itself, without being called. Most results are polled, as the app reacts a
 * little later. Changing the width from 360 to 601 pixels and back switches the help for phones
 * off and on.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

/**
 * Eighteen characters, far more than a field of 80 pixels can show.
 */
const LONG = '1234567890123.4500';

/**
 * Waits until the app is unlocked before adding the sample.
 */
async function openWith(shop: Shop, markup: string): Promise<Page> {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate((content) => {
    document.querySelector('#main')?.insertAdjacentHTML('afterbegin', `<div id="sample">${content}</div>`);
  }, markup);
  return page;
}

/**
 * Reads just the visible copies within the sample, so amounts elsewhere on the page don't count.
 */
const lines = (page: Page) => page.locator('#sample [data-financial-full-value]:visible').allTextContents();

test('an amount that its field cuts off stands whole below it, for as long as the business is open', async ({
  shop,
}) => {
  // The business is let go while its book may still be opening.
  shop.expectError(/Session changed while opening the book/);
  // Three fields of the same width, of which one may get a copy: the first. The second holds a
  // short amount that fits, and the third is not marked as decimal, so its long text is no amount.
  const page = await openWith(
    shop,
    `<span class="stepper"><input id="cut" inputmode="decimal" value="${LONG}" style="width: 80px"></span>
     <input inputmode="decimal" value="12.50" style="width: 80px">
     <input value="${LONG}" style="width: 80px">`,
  );
  await expect.poll(() => lines(page)).toEqual([LONG]);
  // The copy stands after the whole stepper, not between the field and the rest of it.
  expect(await page.locator('.stepper + [data-financial-full-value]').count()).toBe(1);

  // The copy has to follow each change: a digit at the end lengthens it, an amount that fits
  // removes it, and one of 81 digits is still given in full.
  await page.locator('#cut').press('End');
  await page.locator('#cut').press('7');
  await expect.poll(() => lines(page)).toEqual([`${LONG}7`]);
  await page.fill('#cut', '5');
  await expect.poll(() => lines(page)).toEqual([]);
  await page.fill('#cut', '9'.repeat(81));
  await expect.poll(() => lines(page)).toEqual(['9'.repeat(81)]);

  const tell = (name: string) => page.evaluate((event) => dispatchEvent(new Event(event)), name);
  const copies = page.locator('[data-financial-full-value]');
  // The copies must be gone as soon as the page is left, so this is counted at once instead of
  // polled.
  await tell('pagehide');
  expect(await copies.count()).toBe(0);
  await tell('pageshow');
  await expect.poll(() => copies.count()).toBe(1);

  // The field is as narrow as before and still cuts the amount off, but at this width no copy is
  // given.
  await page.setViewportSize({ width: 601, height: 740 });
  await expect.poll(() => copies.count()).toBe(0);
  await page.setViewportSize({ width: 360, height: 740 });
  await expect.poll(() => copies.count()).toBe(1);

  // A page that comes back after its business was let go shows no figures of it.
  await page.evaluate(async () => {
    await globalThis.ZarlenTenantSession?.release();
    dispatchEvent(new Event('pageshow'));
    // Two frames give the app time to draw copies again. Without the wait a count of zero would
    // prove nothing.
    await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  });
  expect(await copies.count()).toBe(0);
});

test('a table wider than the phone can be pushed with the keyboard, and only there', async ({ shop }) => {
  const table = '<table style="width: 700px; min-width: 700px"><tr><td>Tea</td><td><input id="cell"></td></tr></table>';
  // The same table in a plain box and in one that already has a role. The plain one becomes a
  // region, the other must keep being a group.
  const page = await openWith(shop, `<div>${table}</div><div class="table-wrap" role="group">${table}</div>`);
  const boxes = () =>
    page.locator('#sample table').evaluateAll((tables) =>
      tables.map(({ parentElement: box }) => ({
        hint: box?.previousElementSibling?.textContent,
        stop: box?.getAttribute('tabindex'),
        role: box?.getAttribute('role'),
        label: box?.getAttribute('aria-label'),
      })),
    );
  const hint = 'Scroll horizontally for all columns.';
  const label = 'Scrollable accounting table';
  await expect.poll(boxes).toEqual([
    { hint, stop: '0', role: 'region', label },
    { hint, stop: '0', role: 'group', label },
  ]);

  // The id occurs twice, once in each table, hence the first. The focus must survive when the help
  // around the table is taken away.
  await page.locator('#cell').first().focus();
  await page.setViewportSize({ width: 601, height: 740 });
  await expect.poll(() => page.locator('.financial-table-scroll, [data-financial-scroll-hint]').count()).toBe(0);
  // The app takes back what it added, the tab stop and the label, but leaves the role that was
  // there before.
  expect((await boxes())[1]).toMatchObject({ stop: null, role: 'group', label: null });
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('cell');
});

test('the voice button stands in the top bar', async ({ shop }) => {
  const page = await openWith(shop, '');
  // It is shown once there is a review for spoken words.
  await page.locator('.topbar [data-voice-slot] > #zarlenMic[data-compact-voice]').waitFor({ state: 'attached' });
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.locator('.topbar .search > #zarlenMic').waitFor({ state: 'attached' });
  // With both places in the top bar gone, the button must move to the slot of the floating button
  // and lose its compact form.
  await page.evaluate(() => {
    for (const place of document.querySelectorAll('.topbar .search, [data-voice-slot]')) place.remove();
  });
  await page.locator('.fab-slot > #zarlenMic:not([data-compact-voice])').waitFor({ state: 'attached' });
});
