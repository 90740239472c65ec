/*
 * Tests the till's scanner dialog with a camera that is painted on a canvas inside the page, so no
 * device is needed. A cashier is signed in at a shop with one product; then the page's
 * getUserMedia is replaced, by a stream that shows a barcode, by a refusal, or by one that answers
 * late. Each opened track is noted in a global list of the page, from which the tests read whether
 * a camera is still running and which way it was asked to look.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { barsOf } from './barcode.ts';
import { type Shop, test, type View } from './harness.ts';

/**
 * Twelve digits make a UPC-A code, which reads as an EAN-13 with a 0 in front. The same tea has to
 * be found by both forms, typed with 12 digits and scanned with 13.
 */
const BARCODE = '013000006408';
/** So a camera reads it. */
const SEEN = `0${BARCODE}`;

/** A cashier at the till of a shop that sells tea. */
async function openTill({ owner, server, open, expectError }: Shop, view: View = {}): Promise<Page> {
  // The page opens with nobody signed in, so a refusal before the sign-in is part of the way.
  expectError(/status of 401/);
  const goods = { opening_qty: '20', purchase_price: '50', selling_price: '120' };
  await owner.post('/products', { name: 'Tea', sku: 'TEA', barcode: BARCODE, ...goods });
  const { email, password } = await server.hire(owner, 'cashier');
  const page = await open({ ...view, signedIn: false });
  await page.fill('#inEmail', email);
  await page.fill('#inPass', password);
  await page.press('#inPass', 'Enter');
  await page.locator('.till [data-product]').first().waitFor();
  await page.context().grantPermissions(['camera']);
  return page;
}

declare global {
  /** The cameras that this page has opened, and which way each looked. */
  var openedCameras: { readonly track: MediaStreamTrack; readonly facing: unknown }[];
}

/** Runs in the page: cameras before which a packet of tea lies. */
function bringCamera(bars: string): void {
  // This function is sent to the page as text, so nothing of the module around it can be used; the
  // bars have to come in as an argument. A new call also empties the list.
  globalThis.openedCameras = [];
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 480 });
    const picture = canvas.getContext('2d');
    const draw = () => {
      if (!picture) return;
      picture.fillStyle = '#fff';
      picture.fillRect(0, 0, 640, 480);
      picture.fillStyle = '#000';
      // Each module is 4 pixels wide. The 95 modules of an EAN-13 take 380 of them, from 130 to
      // 510, which leaves 130 white pixels on both sides of the 640 for the decoder to find the
      // edges.
      for (const [at, bar] of [...bars].entries()) if (bar === '1') picture.fillRect(130 + at * 4, 140, 4, 200);
    };
    draw();
    // A canvas stream gives a new frame when something is painted, so the same picture is painted
    // again and again.
    setInterval(draw, 50);
    const stream = canvas.captureStream(20);
    const [track] = stream.getVideoTracks();
    const video = wanted?.video;
    // Kept as JSON text, so that a test can compare it as {"ideal":"user"}; it is false when the
    // caller asked for no particular video.
    if (track) openedCameras.push({ track, facing: video instanceof Object && JSON.stringify(video.facingMode) });
    return stream;
  };
}

/**
 * A track's state is live until it is stopped, then ended.
 */
const cameras = (page: Page) =>
  page.evaluate(() => globalThis.openedCameras.map(({ track, facing }) => `${track.readyState} ${facing}`));

test('a packet before the camera is on the bill, and the camera is off once the scanner closes', async ({ shop }) => {
  const page = await openTill(shop, { width: 360 });
  await page.evaluate(bringCamera, barsOf(SEEN));
  await page.locator('#posCamBtn').click();
  const scanner = page.getByRole('dialog', { name: 'Scan Barcode for POS Cart' });
  await scanner.getByText(`Scanned: ${SEEN}`).waitFor();
  await page.locator('.till .cart-row', { hasText: 'Tea' }).waitFor();

  // Three taps in a row ask for cameras faster than they may open. The last one asked for has to
  // win, and those before it have to be stopped.
  for (const tap of [1, 2, 3]) if (tap) await scanner.getByRole('button', { name: 'Switch Camera' }).click();
  await expect.poll(async () => (await cameras(page)).at(-1)).toBe('live {"ideal":"user"}');
  expect((await cameras(page)).filter((camera) => camera.startsWith('live'))).toHaveLength(1);

  await page.keyboard.press('Escape');
  await scanner.waitFor({ state: 'detached' });
  expect((await cameras(page)).filter((camera) => camera.startsWith('live'))).toEqual([]);
});

test('without a camera the code is typed, and one that comes too late is turned off', async ({ shop }) => {
  const page = await openTill(shop);
  await page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('Busy', 'NotReadableError'));
  });
  await page.locator('#posCamBtn').click();
  const scanner = page.getByRole('dialog', { name: 'Scan Barcode for POS Cart' });
  await scanner.getByText('Camera unavailable: Another app is using the camera').waitFor();
  // The field must have the focus by itself, since the keys that follow are sent to the page and
  // not to a field.
  await expect.poll(() => scanner.locator('input').evaluate((field) => field === document.activeElement)).toBe(true);
  // Blanks alone are no code, and blanks around a code must not keep the tea from being found.
  await page.keyboard.type('  ');
  await page.keyboard.press('Enter');
  await page.keyboard.type(` ${BARCODE} `);
  await page.keyboard.press('Enter');
  await scanner.getByText(`Scanned: ${BARCODE}`).waitFor();
  await page.locator('.till .cart-row', { hasText: 'Tea' }).waitFor();
  await scanner.getByText('Camera unavailable: Another app is using the camera').waitFor();

  await page.evaluate(bringCamera, barsOf(SEEN));
  await page.evaluate(() => {
    const open = navigator.mediaDevices.getUserMedia;
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      // The scanner is closed after about 100 ms and the camera comes after 500, when nobody is
      // left to show it. Its track has to be ended all the same.
      await new Promise((later) => setTimeout(later, 500));
      return open(wanted);
    };
  });
  await scanner.getByRole('button', { name: 'Switch Camera' }).click();
  await page.waitForTimeout(100);
  await scanner.getByRole('button', { name: 'Close' }).click();
  await expect.poll(() => cameras(page)).toEqual(['ended {"ideal":"user"}']);
});
