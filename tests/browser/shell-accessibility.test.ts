/*
 * Checks how the shell moves the focus and blocks what lies behind an open layer, and what it adds
 * to plain elements for keyboard and pointer. The value of the inert attribute tells who set it:
 * 'zarlen-dialog' marks a layer of the shell, an empty value comes from elsewhere and must be left
 * alone. Some tests insert elements of their own by script, so the shell has to notice what
 * appears later. Where it reacts with a delay, the checks poll.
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
/**
 * Null means that the attribute is missing; an empty string means that it is set without a value,
 * and that blocks, too.
 */
const inert = (page: Page, selector: string) => page.locator(selector).first().getAttribute('inert');

test('a sheet holds the focus, blocks the rest and gives both back', async ({ shop }) => {
  const page = await openShell(shop);
  // Blocked by somebody else before the sheet opens. At the end this mark must still be there,
  // while the sheet's own are gone.
  await page.evaluate(() => document.querySelector('.botnav')?.setAttribute('inert', ''));
  await page.focus('#connChip');
  await page.keyboard.press('Enter');
  const sheet = page.locator('#connSheet .sheet');
  await sheet.waitFor();
  expect(await inert(page, '#main')).toBeNull();
  // Whatever is inert makes everything inside it inert as well, so the block may not be put on an
  // element that holds the sheet. The background and the toasts stay usable, too.
  expect(await inert(page, '.body')).toBe('zarlen-dialog');
  expect(await inert(page, '#connSheet .sheetbg')).toBeNull();
  expect(await inert(page, '#toasts')).toBeNull();
  expect(await sheet.getAttribute('aria-modal')).toBe('true');

  const hasFocus = () => sheet.evaluate((element) => element.contains(document.activeElement));
  const stops = await sheet.locator('button').count();
  for (let at = 0; at <= stops; at += 1) {
    expect(await hasFocus()).toBe(true);
    await page.keyboard.press(at % 2 ? 'Shift+Tab' : 'Tab');
  }
  // Nor can a script or a reader's jump leave it.
  await page.evaluate(() => document.querySelector<HTMLElement>('#connChip')?.focus());
  expect(await hasFocus()).toBe(true);

  await page.keyboard.press('Escape');
  await expect.poll(() => focused(page)).toBe('connChip');
  expect([await inert(page, '.body'), await inert(page, '.botnav')]).toEqual([null, '']);
});

test('the layer above wins wherever it stands in the page, and leads back into the one below', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('#connChip');
  await page.locator('#connSheet.on').waitFor();
  const ask = async () => {
    await page.evaluate(() => {
      const prompt =
        '<div data-step-up><div role="dialog"><h3>Password</h3><button id="confirm">Confirm</button></div></div>';
      // Puts the focus on a known button of the sheet, to which it must return. The prompt goes in
      // at the start of the body, before the sheet, so its place in the page can't be what puts it
      // on top.
      document.querySelector<HTMLElement>('#connSheet .sheet button:last-of-type')?.focus();
      document.body.insertAdjacentHTML('afterbegin', prompt);
    });
    await expect.poll(() => focused(page)).toBe('confirm');
  };
  await ask();
  // The sheet alone blocked only .body; with the prompt above it, the whole root is blocked, the
  // sheet included.
  expect(await inert(page, '#zarlenRoot')).toBe('zarlen-dialog');
  // The prompt has a heading but no label, and a dialog takes no name from its content by itself,
  // so the shell must have given it this one.
  const name = page.getByRole('dialog', { name: 'Password' });
  expect(await name.count()).toBe(1);
  await page.evaluate(() => document.querySelector('[data-step-up]')?.remove());
  await expect.poll(() => inert(page, '#zarlenRoot')).toBeNull();
  const back = await page.evaluate(() => document.activeElement?.matches('#connSheet .sheet button:last-of-type'));
  expect(back).toBe(true);

  await ask();
  // Both layers go in one step, so the button in the sheet can't take the focus back. It must go
  // to the chip that opened the sheet.
  await page.evaluate(() => {
    document.querySelector('[data-step-up]')?.remove();
    document.querySelector('#connSheet')?.classList.remove('on');
  });
  await expect.poll(() => focused(page)).toBe('connChip');
});

test('a narrow menu blocks the page behind it, but not its own button above it', async ({ shop }) => {
  const page = await openShell(shop, { width: 360 });
  await page.click('#menuBtn');
  await expect.poll(() => inert(page, '#main')).toBe('zarlen-dialog');
  // The click only succeeds if the button can be hit, so it must not be blocked along with the
  // page.
  await page.click('#menuBtn');
  await page.locator('#side').waitFor({ state: 'hidden' });
  expect(await inert(page, '#main')).toBeNull();
  expect(await focused(page)).toBe('menuBtn');
});

test('the counter’s tiles are buttons for the keyboard, and a sold-out one does nothing', async ({ shop }) => {
  const page = await openShell(shop);
  await page.evaluate(() => {
    // The tiles are plain elements without role or tabindex; whatever makes them buttons has to
    // come from the shell.
    const tiles = `<div data-pcat="all" class="on">All</div>
      <div data-add="rice"><b class="pn">Rice</b></div><div data-add="oil" class="out"><b class="pn">Oil</b></div>`;
    const counter = document.querySelector('#p-pos');
    counter?.insertAdjacentHTML('beforeend', tiles);
    counter?.addEventListener('click', ({ target }) => {
      document.body.dataset.pressed += ` ${(target as HTMLElement).dataset.add}`;
    });
    // Set before the first press, since the listener appends to it: rice turns 'Pressed:' into
    // 'Pressed: rice'.
    document.body.dataset.pressed = 'Pressed:';
    ZarlenOpeningBooks?.go?.('pos');
  });
  // Enter does nothing on a plain div, so the shell must turn it into the click that the listener
  // records.
  await page.getByRole('button', { name: 'Add Rice to bill' }).press('Enter');
  const soldOut = page.getByRole('button', { name: 'Add Oil to bill' });
  expect(await soldOut.getAttribute('tabindex')).toBe('-1');
  // A tabindex of -1 only takes the tile out of the tab order. It can still be focused by script,
  // so Enter does reach it and must be ignored.
  await soldOut.press('Enter');
  expect(await page.locator('body').getAttribute('data-pressed')).toBe('Pressed: rice');
  expect(await page.locator('[data-pcat="all"]').getAttribute('aria-pressed')).toBe('true');
});

test('a control that is only an icon shows its name under the pointer', async ({ shop }) => {
  const page = await openShell(shop);
  await page.evaluate(() => {
    // Three cases: a lone symbol takes its label as title, a button with readable text gets none,
    // and a title of its own is kept.
    const buttons = `<button id="a" aria-label="Close">×</button><button id="b" aria-label="Save it">Save</button>
      <button id="c" aria-label="Print" title="Prints two copies"></button>`;
    document.querySelector('#main')?.insertAdjacentHTML('beforeend', buttons);
  });
  const titles = () => page.evaluate(() => ['a', 'b', 'c'].map((id) => document.getElementById(id)?.title));
  await expect.poll(titles).toEqual(['Close', '', 'Prints two copies']);
  // A title taken from the label must follow when the label changes later; the others stay as they
  // are.
  await page.evaluate(() => document.getElementById('a')?.setAttribute('aria-label', 'Close the list'));
  await expect.poll(titles).toEqual(['Close the list', '', 'Prints two copies']);
});
