/*
 * Checks how the app asks for the camera, first with a phone double and then with the browser's
 * own calls replaced. A bare page holds a scan button and the settings rows, and the answer to a
 * tap is appended to the document title, which the first test reads as a log. Its steps build on
 * one another, from a dismissed reason over a blocked camera to a granted one.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openBarePage } from './bare-page.ts';
import { type Shop, test, type View } from './harness.ts';

async function openPage(shop: Shop, view?: View): Promise<Page> {
  const page = await openBarePage(shop, '<button id="scan">Scan</button><div id="rows"></div>', view);
  await page.evaluate(() => {
    const permissions = units.installPermissions(units.browserPlatform());
    units.installDismissal(units.browserPlatform());
    const rows = document.getElementById('rows');
    if (rows) permissions.renderSettings(rows);
    document.getElementById('scan')?.addEventListener('click', () => {
      permissions.ensurePermission('camera', 'To read a price.').then(
        (answer) => {
          // Reading the title strips the space in front, so two refusals read as 'denied denied'.
          document.title += ` ${answer}`;
        },
        () => {},
      );
    });
  });
  return page;
}

/**
 * The texts within a row run together without spaces, as in 'CameraNot asked yetAllow'.
 */
const states = (page: Page) => page.locator('.perm-row').evaluateAll((rows) => rows.map((row) => row.textContent));

test('the phone is asked only after the reason, once, and never again by itself', async ({ shop }) => {
  const page = await openPage(shop, { phone: true });
  const reason = page.getByRole('dialog', { name: 'Allow the camera?' });
  await page.evaluate(() => {
    // Both taps happen in one run of the page, before the dialog can be answered, so a single
    // Escape has to settle two requests.
    for (const tap of [1, 2]) if (tap) document.getElementById('scan')?.click();
  });
  await reason.getByText('To read a price.').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => page.title()).toBe('denied denied');
  // Turning down the reason isn't an answer of the phone: the state stays unasked and can still be
  // allowed.
  expect((await states(page))[0]).toBe('CameraNot asked yetAllow');

  await page.evaluate(() => ZarlenPhoneTest?.fail('permission denied'));
  await page.click('#scan');
  await reason.getByRole('button', { name: 'Continue' }).click();
  await expect.poll(() => page.title()).toBe('denied denied blocked');
  await expect
    .poll(async () => (await states(page))[0])
    .toBe('CameraBlocked — change it in system settingsOpen Settings');

  // Allowed in the system settings meanwhile: the dialog sees it when the person comes back.
  await page.click('#scan');
  await page.getByRole('dialog', { name: 'The camera is turned off for this app.' }).waitFor();
  await page.evaluate(async () => {
    await ZarlenPhoneTest?.heal();
    await ZarlenPhone?.permissions?.request('camera');
    // The tab was never really left, so its return is announced by hand.
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await expect.poll(() => page.title()).toBe('denied denied blocked granted');
  await page.click('#scan');
  await expect.poll(() => page.title()).toBe('denied denied blocked granted granted');
});

test('a browser asks through the camera itself, and its refusal keeps the way by hand', async ({ shop }) => {
  const page = await openPage(shop);
  const open = (outcome: string) =>
    page.evaluate(async (name) => {
      navigator.mediaDevices.getUserMedia = async () => {
        if (name === 'stream') return new MediaStream();
        throw new DOMException('No', name);
      };
      // Answers like a browser that doesn't know the name of the permission, so the state can't be
      // looked up beforehand.
      navigator.permissions.query = () => Promise.reject(new TypeError('Unknown name'));
      const opened = ZarlenPermissions?.openCamera({ facingMode: 'environment' }).then(
        (stream) => stream.constructor.name,
        ({ code, message, name: error }) => (typeof code === 'string' ? `${code}: ${message}` : error),
      );
      await new Promise((resolve) => setTimeout(resolve, 50));
      // The camera may be waiting for this button, so its promise is awaited only after the click.
      // Where no dialog is open, nothing is clicked.
      document.querySelector<HTMLElement>('[data-perm=primary]')?.click();
      return opened;
    }, outcome);
  expect(await open('stream')).toBe('MediaStream');
  expect(await open('NotAllowedError')).toBe('PERMISSION_DENIED: You can type the barcode instead.');
  expect(await open('NotReadableError')).toBe('NotReadableError');
});
