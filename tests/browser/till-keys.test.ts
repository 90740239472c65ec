/*
 * Works a till by keyboard and scanner alone, then by camera. Ten products at 100 each plus 10%
 * tax make each total easy to follow. The first test is one long chain: the bill is filled, held,
 * recalled after a reload, extended and paid, so a changed quantity early on alters each later
 * amount. The second test swaps the camera of the page for a canvas on which a barcode is drawn.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { barsOf } from './barcode.ts';
import { type Shop, test } from './harness.ts';

const NAMES = ['Rice', 'Tea', 'Sugar', 'Oil', 'Milk', 'Soap', 'Bread', 'Eggs', 'Salt', 'Flour'];
/** With its check digit. */
const barcodeOf = (at: number) => `89610060100${at}${(39 - 3 * at) % 10}`;

async function openTill({ owner, open }: Shop): Promise<Page> {
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '10', valid_from: '2026-01-01' });
  for (const [at, name] of NAMES.entries()) {
    const stock = { opening_qty: '20', purchase_price: '50' };
    // One label of the shop's own is on two things.
    const barcode = name === 'Flour' ? 'SKU0' : barcodeOf(at);
    // SKU0 is thus the sku of Rice and the barcode of Flour.
    await owner.post('/products', { name, sku: `SKU${at}`, barcode, selling_price: '100', ...stock });
  }
  return comeBack(await open());
}

/**
 * Serves the first opening and each reload. The products have to be on the device before anything
 * is scanned, or a known code would count as unknown.
 */
async function comeBack(page: Page): Promise<Page> {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await expect.poll(() => page.evaluate(() => globalThis.D?.items.length)).toBe(NAMES.length);
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('pos'));
  await page.locator('[data-add]').first().waitFor();
  return page;
}

test('ten things are sold without a mouse, and a held bill outlives the page', async ({ shop }) => {
  const till = await openTill(shop);
  const { keyboard } = till;
  const scan = async (code: string) => {
    // A scanner waits for no answer between two keys.
    await Promise.all([...code, 'Enter'].flatMap((key) => [keyboard.down(key), keyboard.up(key)]));
  };
  const complete = till.locator('#posComplete');
  const lines = till.locator('#posCart .cart-row');

  // Nobody has touched a field. A scanner types anywhere, also after a tile was pressed.
  await scan(barcodeOf(0));
  await till.locator('[data-add="SKU9"]').focus();
  await keyboard.press('Enter');
  await scan(barcodeOf(1));
  await scan('sku2');
  await scan('oil');
  // The arrows change the line added last, here Oil: 1, 2, 3 and back to 2.
  await keyboard.press('ArrowUp');
  await keyboard.press('ArrowUp');
  await keyboard.press('ArrowDown');
  const quantity = lines.locator('input');
  const quantities = () => quantity.evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value));
  expect(await quantities()).toEqual(['1', '1', '1', '1', '2']);
  // By weight.
  for (const typed of ['0.750', '2']) {
    await quantity.last().fill(typed);
    await keyboard.press('Tab');
    expect((await quantities()).at(-1)).toBe(String(Number(typed)));
  }

  await till.locator('#posHoldBtn').focus();
  await keyboard.press('Enter');
  await till.getByText('Bill held · 1 on hold').waitFor();
  expect(await lines.count()).toBe(0);
  // As an open one it was kept before.
  await expect
    .poll(() => till.evaluate(async () => (await ZarlenCommandDrafts?.loadCommandState('counter-held-bills')) ?? null))
    .toEqual([expect.not.objectContaining({ wasOpen: true })]);
  // Reloading waits until the stored list has the held bill alone, no longer marked as open.
  await till.reload();
  await comeBack(till);
  await expect.poll(() => till.locator('#posHoldN').textContent()).toBe('1');
  await till.locator('#posRecall').focus();
  await keyboard.press('Enter');
  // Five new lines join the five recalled ones.
  for (const at of [4, 5, 6, 7, 8]) await scan(barcodeOf(at));
  await scan('0000');
  await till.getByText('No item has this code on this device').waitFor();
  await scan('SKU0');
  await till.getByText('More than one item has this code').waitFor();
  // Salt again, which raises its line to 2 instead of adding an eleventh. Ten lines with Oil and
  // Salt twice are 12 pieces: 1,200 plus 10% is 1,320.
  await scan(barcodeOf(8));
  expect(await lines.count()).toBe(10);
  expect(await complete.textContent()).toBe('Complete Sale · 1,320.00');

  // The first press leads to the amount tendered, the one further down completes the sale.
  await keyboard.press('Control+Enter');
  // A person isn't as quick as the scanner.
  await keyboard.type('1500', { delay: 120 });
  // Scanned while the cursor is in the amount: the digits must not stay there, and a 13th piece
  // makes 1,430.
  await scan(barcodeOf(8));
  expect(await till.locator('#posTender').inputValue()).toBe('1500');
  expect(await complete.textContent()).toBe('Complete Sale · 1,430.00');
  // A label of the shop's own.
  await till.locator('#posTender').focus();
  await keyboard.press('End');
  await scan('SKU8');
  expect(await till.locator('#posTender').inputValue()).toBe('1500');
  // The label had made it 14 pieces. Two fewer bring the total back to 1,320, and 1,500 leaves 180
  // in change.
  await keyboard.press('ArrowDown');
  await keyboard.press('ArrowDown');
  expect(await till.locator('#posChange').textContent()).toBe('180.00');
  await keyboard.press('Control+Enter');
  await till.getByText('Sale complete').waitFor();
  await scan(barcodeOf(0));
  expect(await lines.count()).toBe(1);
});

test('the camera reads a barcode', async ({ shop }) => {
  const till = await openTill(shop);
  // This machine has no camera: it sees a drawn barcode.
  await till.evaluate(showBarcode, barsOf(barcodeOf(3)));
  await till.locator('#posScan').click();
  await till.getByRole('button', { name: 'Continue' }).click();
  await till.locator('#posCart .cart-row', { hasText: 'Oil' }).waitFor();
  expect(await till.locator('#posScanSheet.on').count()).toBe(0);
  expect(await till.evaluate(() => document.body.dataset.camera)).toBe('ended');
});

/** Runs in the page. */
function showBarcode(bars: string) {
  const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 360 });
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('Nothing can be drawn');
  const draw = () => {
    pen.fillStyle = 'white';
    pen.fillRect(0, 0, 640, 360);
    pen.fillStyle = 'black';
    [...bars].forEach((bar, at) => {
      // Each module is 4 pixels wide. The 95 of an EAN-13 code take 380, which leaves 130 white on
      // either side.
      if (bar === '1') pen.fillRect(130 + at * 4, 80, 4, 200);
    });
  };
  draw();
  // A canvas stream gets a new frame only when something is painted, so the same picture is drawn
  // over and over.
  setInterval(draw, 50);
  navigator.mediaDevices.getUserMedia = async () => {
    const stream = canvas.captureStream(20);
    const [track] = stream.getTracks();
    // Bound before stop is replaced, as the new one still has to end the real track.
    const stop = track?.stop.bind(track);
    if (track) {
      track.stop = () => {
        document.body.dataset.camera = 'ended';
        stop?.();
      };
    }
    return stream;
  };
}
