/*
 * Tests the shared toolkit `kit` on nearly bare screens: questions, toasts, warnings,
 * placeholders, pictures, downloads, the theme and running counters. The calls are made inside the
 * page through `evaluate`, and the tests then look at what a person would see or what the call
 * gave back. Where a call waits for a person, its promise is held unawaited while the test works
 * the dialog. Texts with angle brackets recur because they must appear as written and not be taken
 * for markup.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

const ask = (page: Page) =>
  page.evaluate(() => kit.ui.confirm({ title: 'Delete <Rice>?', message: 'It has no sales.' }));
const askReason = (page: Page) => page.evaluate(() => kit.ui.reasonPrompt('Reverse this adjustment?'));

test('only the confirming button confirms', async ({ shop }) => {
  const page = await openScreen(shop, '', { width: 360 });
  const dialog = page.getByRole('dialog', { name: 'Delete <Rice>?', description: 'It has no sales.' });

  // Enter straight after opening must not delete anything, so the focus may not start on the
  // confirming button. Further down, one Tab moves to that button and the same key confirms.
  const byReturn = ask(page);
  await dialog.waitFor();
  await page.keyboard.press('Enter');
  expect(await byReturn).toBe(false);

  const byEscape = ask(page);
  await dialog.waitFor();
  await page.keyboard.press('Escape');
  expect(await byEscape).toBe(false);

  // Leaving the screen counts as a no. The promise has to settle, or the code that asked would
  // wait for ever.
  const byRoute = ask(page);
  await dialog.waitFor();
  await page.evaluate(() => dispatchEvent(new Event('zarlen:route-change')));
  expect(await byRoute).toBe(false);

  const byButton = ask(page);
  await dialog.waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  expect(await byButton).toBe(true);
});

test('a reversal has a reason', async ({ shop }) => {
  const page = await openScreen(shop, '', { width: 360 });
  const given = askReason(page);
  await page.getByLabel('Reason for reversal').waitFor();
  // Spaces alone are no reason, and the dialog stays open. The next text is typed without a click,
  // so the focus must be back in the field; the answer comes without the spaces around it.
  await page.keyboard.type('   ');
  await page.getByRole('button', { name: 'Reverse' }).click();
  await page.getByRole('alert').getByText('A reason is required').waitFor();
  await page.keyboard.type('counted twice ');
  await page.getByRole('button', { name: 'Reverse' }).click();
  expect(await given).toBe('counted twice');

  const dropped = askReason(page);
  await page.getByRole('button', { name: 'Cancel' }).click();
  // Null tells a cancelled question from any text that was given.
  expect(await dropped).toBe(null);
});

test('toasts stand above a dialog and go one after the other', async ({ shop }) => {
  const page = await openScreen(shop, '');
  // Lets the test run the page's timers forward by set amounts and not wait for real seconds.
  await page.clock.install();
  const shown = () => page.locator('#toasts .toast').allInnerTexts();
  await page.evaluate(() => {
    kit.ui.modal('<h2>Sale</h2>');
    kit.ui.toast('<b>Rice</b> is sold out', 'error');
  });
  await page.clock.runFor(1_000);
  await page.evaluate(() => kit.ui.toast('Saved'));
  expect(await shown()).toEqual(['<b>Rice</b> is sold out', 'Saved']);
  const layers = await page.evaluate(() =>
    ['toasts', 'overlay-root'].map((id) => {
      // The toast layer is measured itself, while for the dialogs it is the overlay inside their
      // root that carries the stacking order.
      const layer = document.getElementById(id);
      return Number(getComputedStyle(layer?.querySelector('.overlay') ?? layer ?? document.body).zIndex);
    }),
  );
  // A missing second value becomes NaN, and no number is greater than NaN, so the check can't pass
  // by accident.
  expect(layers[0]).toBeGreaterThan(layers[1] ?? Number.NaN);
  // Now 3.5 seconds after the error and 2.5 after "Saved": the first is gone, the second still
  // stands. One more second takes that away as well, so each toast runs on its own time.
  await page.clock.runFor(2_500);
  expect(await shown()).toEqual(['Saved']);
  await page.clock.runFor(1_000);
  expect(await shown()).toEqual([]);
});

test('the advice about an accepted write is shown, and only then', async ({ shop }) => {
  const page = await openScreen(shop, '');
  const warn = (answer: unknown) => page.evaluate((given) => kit.showServerWarnings(given), answer);
  // An answer without a list of warnings is no advice. The text 'none' has a length of its own, so
  // looking at the length alone wouldn't be enough to tell it from a list.
  expect([await warn(null), await warn({ warnings: [] }), await warn({ warnings: 'none' })]).toEqual([
    false,
    false,
    false,
  ]);
  // The second match has neither kind, number nor date, and is shown as "document", its id and a
  // dash. In the same way a warning without a message falls back to its code, and the null entry
  // is passed over.
  const matches = [{ kind: 'bill', number: 'B-7', date: '2026-03-01' }, { id: '<id>' }];
  expect(await warn({ warnings: [{ message: 'Same <number>', matches }, { code: 'LATE' }, null] })).toBe(true);
  const dialog = page.getByRole('alertdialog', { name: 'Saved — please check' });
  expect((await dialog.innerText()).split(/\n+/)).toEqual([
    'Saved — please check',
    'Same <number>',
    'bill B-7 · 1 Mar 2026',
    'document <id> · —',
    'LATE',
    'Review this document',
    'I will check',
  ]);
  // The focus starts on a button that closes the notice, so Enter is enough to dismiss it.
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
});

test('what stands in the place of content', async ({ shop }) => {
  const page = await openScreen(shop, '');
  // Everything is fetched as markup in one go, because `setContent` below replaces the page and
  // `kit` with it.
  const { box, empty, loading, badges } = await page.evaluate(() => ({
    box: kit.icons.box,
    empty: kit.ui.empty({ icon: 'no such icon', title: '<none>', hint: 'Add one' }),
    loading: kit.ui.skeleton(3),
    badges: [
      { stock_qty: 0 },
      { stock_qty: '5.0', min_stock: 5 },
      { stock_qty: 6, min_stock: 5, unit: '<kg>' },
      { stock_qty: 6 },
    ].map(kit.ui.stockBadge),
  }));
  await page.setContent(`${empty}${loading}${badges.join('')}`);
  // An unknown icon name falls back to the box.
  expect(empty).toContain(box);
  expect(await page.locator('[data-view-state=empty]').innerText()).toMatch(/^<none>\s+Add one$/);
  expect(await page.getByRole('status', { name: 'Loading' }).locator('.skeleton').count()).toBe(3);
  // The four cases in order: nothing left; exactly at the minimum, which already counts as low,
  // with the text '5.0' read as the number 5; above the minimum, shown with its unit; and no
  // minimum set.
  expect(await page.locator('.chip').allInnerTexts()).toEqual(['Out of stock', 'Low · 5', '6 <kg>', '6']);
});

test('a picture becomes a small JPEG on white', async ({ shop }) => {
  const page = await openScreen(shop, '');
  const pictures = await page.evaluate(async () => {
    const read = async (width: number, height: number) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      canvas.getContext('2d');
      // Without a type `toBlob` makes a PNG, which keeps the untouched canvas transparent. That is
      // the input needed to see what the conversion puts behind it.
      const file = await new Promise<Blob | null>((done) => canvas.toBlob(done));
      const image = new Image();
      image.src = await kit.fileToDataUrl(file ?? new Blob());
      await image.decode();
      const drawing = canvas.getContext('2d');
      drawing?.drawImage(image, 0, 0);
      // Red of the first pixel after drawing the result back: 255 fits white, whereas transparency
      // turned to black would give 0.
      const [red] = drawing?.getImageData(0, 0, 1, 1).data ?? [];
      return [image.src.slice(0, 23), image.naturalWidth, image.naturalHeight, red];
    };
    const unreadable = await kit.fileToDataUrl(new Blob(['text'])).catch((error) => error.message);
    return [await read(4000, 1000), await read(40, 20), await read(1000, 1), unreadable];
  });
  // The longer side is brought down to 400: 4000 by 1000 becomes 400 by 100. A picture of 40 by 20
  // isn't enlarged, and 1000 by 1, which would shrink to a height of 0.4, keeps one pixel.
  expect(pictures).toEqual([
    ['data:image/jpeg;base64,', 400, 100, 255],
    ['data:image/jpeg;base64,', 40, 20, 255],
    ['data:image/jpeg;base64,', 400, 1, 255],
    'Could not read image',
  ]);
});

test('a file from the server is saved, a refusal is not', async ({ shop }) => {
  shop.expectError(/status of 403/);
  const page = await openScreen(shop, '');
  // The keys are file names: a request for empty.csv gets the answer `empty`. The content type of
  // `page` is in mixed case, so a webpage must be recognised whatever the case.
  const answers = {
    refused: { status: 403, json: {} },
    page: { contentType: 'Text/HTML; charset=utf-8', body: '<!doctype html>' },
    empty: { contentType: 'text/csv', body: '' },
    sales: { contentType: 'text/csv', body: 'no,total' },
  };
  // One entry for each request in the order of sending, undefined where no authorization header
  // was sent.
  const bearers: (string | undefined)[] = [];
  await page.route('**/*.csv', (route) => {
    const name = /(\w+)\.csv/.exec(route.request().url())?.[1] as keyof typeof answers;
    bearers.push(route.request().headers().authorization);
    return route.fulfill(answers[name]);
  });
  const download = (address: string) =>
    page.evaluate(async (given) => {
      Object.assign(globalThis, { __ZARLEN_API_TOKEN: 'secret' });
      return kit.downloadFile('sales.csv', given).catch((error) => error.message);
    }, address);

  expect(await download('/api/refused.csv')).toBe('Download failed (HTTP 403)');
  expect(await download('/api/page.csv')).toBe('Download unavailable: server returned a webpage');
  expect(await download('/api/empty.csv')).toBe('Download unavailable: empty file');
  // Listening and asking start together, because the download event comes while the call is still
  // running.
  const [file, answer] = await Promise.all([page.waitForEvent('download'), download('/api/sales.csv')]);
  expect([file.suggestedFilename(), answer]).toEqual(['sales.csv', { status: 'download_started' }]);
  // The same kind of answer from an address outside /api. The message doesn't matter here, only
  // that this fifth request goes without the token that the four before it carried.
  await download('/other/empty.csv');
  expect(bearers).toEqual([...Array(4).fill('Bearer secret'), undefined]);
});

test('the theme changes at once and stays on the device', async ({ shop }) => {
  const page = await openScreen(shop, '');
  // The theme is marked in two places, on the root element and as a class on the body, and both
  // must change together.
  const theme = () => page.evaluate(() => [document.documentElement.dataset.theme, document.body.className]);
  await page.evaluate(() => kit.setTheme(true));
  expect(await theme()).toEqual(['dark', 'dark']);
  expect(await shop.owner.get('/settings')).toMatchObject({ dark_mode: '1' });
  await page.evaluate(() => {
    // Settings that say light arrive after dark was chosen on this device, and the device's choice
    // wins.
    kit.state.settings = { dark_mode: '0' };
    kit.applyTheme();
  });
  expect(await theme()).toEqual(['dark', 'dark']);
  // Without a connection the setting can't reach the server, yet the page must still change.
  await page.context().setOffline(true);
  await page.evaluate(() => kit.setTheme(false));
  expect(await theme()).toEqual(['light', '']);
});

test('a counter ends at its value, and money never runs', async ({ shop }) => {
  const page = await openScreen(shop, '<p id="count"></p><p id="money"></p>');
  const seen = await page.evaluate(async () => {
    const [count, money] = ['count', 'money'].map((id) => document.getElementById(id));
    const shown: number[] = [];
    // A missing element must be put up with quietly: an error here would end the whole callback.
    kit.countUp(null, 5, String);
    kit.moneyCountUp(money, 'unreadable');
    // Settles when the counter formats its last value. The code after the await runs only once
    // that callback has returned, so the text read below can already be the final one.
    await new Promise<void>((done) => {
      kit.countUp(
        count,
        12,
        (value) => {
          shown.push(value);
          if (value === 12) done();
          return value.toFixed();
        },
        100,
      );
    });
    return { first: shown[0], last: shown.at(-1), text: count?.textContent, money: money?.textContent };
  });
  // The count starts at 0 and ends exactly on 12, and an amount that can't be read is shown as a
  // dash.
  expect(seen).toEqual({ first: 0, last: 12, text: '12', money: '—' });
});
