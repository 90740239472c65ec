/*
 * Checks the motion and layout of the app's shell on a phone: pages that slide in, sheets that
 * open and close, the room above the keyboard, and the connection chip. Much of it runs inside the
 * page in one go, because animations have to be read before they move on. Time and screen are
 * controlled instead of waited for: motions are paused, finished or slowed down, and the size of
 * the visible part is made up.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

async function openPhone(shop: Shop): Promise<Page> {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  return page;
}

test('a page comes from the side where it lies, and tabs only fade', async ({ shop }) => {
  const page = await openPhone(shop);
  // Starts the motion and reads its first keyframe, which tells from where the page comes. A
  // keyframe without a shift is a fade, and no animation at all is still.
  const enter = (dir: string, tab: boolean, back: boolean) =>
    page.evaluate(
      ([direction, options]) => {
        document.querySelector<HTMLElement>('#zarlenRoot')?.style.setProperty('direction', direction);
        const shown = document.querySelector('.page.on');
        if (!shown) return 'no page';
        globalThis.ZarlenMobileMotion?.enter(shown, options);
        const effect = shown.getAnimations()[0]?.effect;
        return effect instanceof KeyframeEffect ? (effect.getKeyframes()[0]?.transform ?? 'fades') : 'still';
      },
      [dir, { tab, back }] as const,
    );
  // Going forward comes from the right and going back from the left, 18 pixels each. Where text
  // runs from right to left, both are mirrored.
  expect([
    await enter('ltr', false, false),
    await enter('ltr', false, true),
    await enter('rtl', false, false),
    await enter('rtl', false, true),
    await enter('ltr', true, false),
  ]).toEqual(['translateX(18px)', 'translateX(-18px)', 'translateX(-18px)', 'translateX(18px)', 'fades']);
  // Who has asked the system for less motion gets none.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  expect(await enter('ltr', false, false)).toBe('still');
});

test('a closing sheet is out of reach, and leaves at once when its business does', async ({ shop }) => {
  const page = await openPhone(shop);
  // Builds its own sheet and takes it through its states in a single call, so that no round trip
  // to the test lies between a change and its reading.
  const play = () =>
    page.evaluate(async () => {
      const sheet = document.createElement('div');
      sheet.className = 'sheetwrap';
      sheet.innerHTML = '<div class="sheetbg"></div><div class="sheet"><button>One</button></div>';
      document.querySelector('#zarlenRoot')?.append(sheet);
      const panel = sheet.querySelector('.sheet');
      // Asks anew each time, as opening and closing replace one motion by another.
      const motions = () => panel?.getAnimations() ?? [];
      /** The page's observers have run; no frame has been drawn. */
      const turn = async (isOpen: boolean) => {
        sheet.classList.toggle('on', isOpen);
        await new Promise((done) => setTimeout(done));
      };
      const state = () => ({
        moves: motions().length,
        isShown: getComputedStyle(sheet).display !== 'none',
        inert: sheet.getAttribute('inert'),
        hidden: sheet.getAttribute('aria-hidden'),
      });
      // Finishes the motions of the sheet and of everything in it, then lets what waits for their
      // end run.
      const end = async () => {
        for (const motion of sheet.getAnimations({ subtree: true })) motion.finish();
        await new Promise((done) => setTimeout(done));
      };

      await turn(true);
      const opening = state();
      for (const motion of motions()) {
        // Holds the opening at its very start. The closing that follows must begin from there,
        // 100% down, and not jump to the open position first.
        motion.pause();
        motion.currentTime = 0;
      }
      await turn(false);
      const effect = motions()[0]?.effect;
      const startsAt = effect instanceof KeyframeEffect ? effect.getKeyframes()[0]?.transform : undefined;
      const closing = state();
      // Opened again in the middle of closing, the sheet must be usable at once, so the marks that
      // put it out of reach have to go.
      await turn(true);
      const reopened = state();
      await end();
      await turn(false);
      await end();
      const closed = state();

      await turn(true);
      await end();
      await turn(false);
      // Somebody else blocks the sheet while it closes. The end of the closing may take away its
      // own empty mark, but not this one.
      sheet.setAttribute('inert', 'other-dialog');
      await end();
      const blockedByOther = sheet.getAttribute('inert');
      sheet.removeAttribute('inert');

      await turn(true);
      // Leaving the route while the sheet is open makes the next closing immediate: no motion, and
      // hidden straight away.
      dispatchEvent(new Event('zarlen:route-change'));
      await turn(false);
      const afterBoundary = state();
      await turn(true);
      await end();
      await turn(false);
      // That holds for one closing, so the following one has its motion again.
      const nextTime = state().moves;
      // The whole run is repeated until it matches, so each one has to clear away its sheet.
      sheet.remove();
      return { opening, startsAt, closing, reopened, closed, blockedByOther, afterBoundary, nextTime };
    });
  const free = { inert: null, hidden: null };
  // What the page still learns at its start ends every motion.
  await expect.poll(play).toEqual({
    opening: { moves: 1, isShown: true, ...free },
    startsAt: 'translateY(100%)',
    closing: { moves: 1, isShown: true, inert: '', hidden: 'true' },
    reopened: { moves: 1, isShown: true, ...free },
    closed: { moves: 0, isShown: false, ...free },
    blockedByOther: 'other-dialog',
    afterBoundary: { moves: 0, isShown: false, ...free },
    nextTime: 1,
  });
});

test('a sheet that opens while another one moves away can be used, and both the next time, too', async ({ shop }) => {
  const page = await openPhone(shop);
  const session = await page.context().newCDPSession(page);
  await session.send('Animation.enable');
  // Makes motions last almost seven times as long. One of 300 milliseconds takes 2 seconds, so
  // that a sheet is still closing when the next one opens.
  await session.send('Animation.setPlaybackRate', { playbackRate: 0.15 });
  // Quicker than the sheets move, which a click would wait for.
  const tap = (control: string) => page.dispatchEvent(control, 'click');
  // The first form comes again at the end, to show that a sheet used before can be used once more.
  for (const form of ['rcpt', 'pay', 'rcpt']) {
    await tap('#zarlenFab');
    await tap(`#createSheet [data-sheet="${form}"]`);
    await page.locator('#formSheet.on').waitFor();
    // The backdrop closes the sheet, too, so it is excluded to get the button.
    await tap('#formSheet [data-close]:not(.sheetbg)');
  }
  // The marks may stay as long as a sheet is moving. After that a leftover one would make the
  // sheet unusable the next time.
  await page.waitForFunction(() => !document.querySelector('[data-mobile-closing]'));
  expect(await page.locator('.sheetwrap[inert]').count()).toBe(0);
});

test('the shell keeps above the on-screen keyboard', async ({ shop }) => {
  const page = await openPhone(shop);
  // The dashboard grows while it is scrolled.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings.on').waitFor();
  const measured = (height: number, scale = 1) =>
    page.evaluate(
      async ([visible, zoom]) => {
        const root = document.querySelector<HTMLElement>('#zarlenRoot');
        if (!visualViewport || !root) return null;
        // Puts fixed values over the browser's own, as no real keyboard opens here. They stay
        // configurable because each call sets them again.
        Object.defineProperty(visualViewport, 'height', { value: visible, configurable: true });
        Object.defineProperty(visualViewport, 'scale', { value: zoom, configurable: true });
        visualViewport.dispatchEvent(new Event('resize'));
        // The shell may react in a later frame, so two of them pass before its values are read.
        await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
        const value = (name: string) => root.style.getPropertyValue(`--workspace-${name}`);
        const isOpen = root.classList.contains('workspace-keyboard-open');
        return [isOpen, value('visible-height'), value('keyboard-inset')];
      },
      [height, scale] as const,
    );
  const closed = [false, '740px', '0px'];
  // A lower visible part alone is no keyboard: no field has the focus yet.
  expect(await measured(400)).toEqual(closed);
  await page.evaluate(() => {
    document.querySelector('#main')?.insertAdjacentHTML('beforeend', '<input id="last">');
    // The browser is kept from scrolling to the field, so that bringing it into view is left to
    // the shell.
    document.querySelector<HTMLElement>('#last')?.focus({ preventScroll: true });
  });
  // The field has the focus now, but at double zoom the smaller part comes from zooming and must
  // not count as a keyboard.
  expect(await measured(400, 2)).toEqual(closed);
  // 400.4 is rounded to 400, and the other 340 of the 740 pixels are the keyboard's.
  expect(await measured(400.4)).toEqual([true, '400px', '340px']);
  // The last field must end above the keyboard, which begins at 400.
  const bottom = await page.locator('#last').evaluate((field) => field.getBoundingClientRect().bottom);
  expect(bottom).toBeLessThanOrEqual(400);
  expect(await page.locator('.botnav').isVisible()).toBe(false);
  await page.evaluate(() => document.querySelector<HTMLElement>('#last')?.blur());
  expect(await measured(740)).toEqual(closed);

  // The till keeps room for its last bar, which the keyboard covers.
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  const room = () =>
    page.locator('#main:has(> #p-pos.on)').evaluate((main) => getComputedStyle(main).scrollPaddingBottom);
  expect(await room()).not.toBe('0px');
  await page.focus('#posQ');
  expect(await measured(400)).toEqual([true, '400px', '340px']);
  // With the keyboard open the bar is covered, so room kept for it would just be lost.
  expect(await room()).toBe('0px');
});

test('the connection chip opens its sheet by key, and each figure has its icon', async ({ shop }) => {
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  expect(await page.locator('.kpi-h > .forest-metric-icon > svg').count()).toBe(6);
  const chip = page.getByRole('button', { name: 'Connection, and what is uploaded' });
  // The chip has to work with both keys that press a button. The sheet is closed and gone before
  // the second is tried, or its result would prove nothing.
  for (const key of ['Enter', 'Space']) {
    await chip.press(key);
    await page.locator('#connSheet.on').waitFor();
    await page.keyboard.press('Escape');
    await page.locator('#connSheet.on').waitFor({ state: 'hidden' });
  }
});
