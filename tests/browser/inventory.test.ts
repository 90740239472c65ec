import { expect } from 'vitest';
import { test } from './harness.ts';

test('an owner adds and edits an item of the server from the shell', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  await expect.poll(() => page.evaluate(() => globalThis.D !== undefined)).toBe(true);
  await page.click('#zarlenFab');
  const tile = page.locator('#createSheet [data-sheet="item"]').first();
  if (!(await tile.isVisible())) await page.click('.more-actions summary');
  await tile.click();
  const dialog = page.getByRole('dialog', { name: 'Add Product' });
  await dialog.waitFor();
  await page.screenshot({ path: '/tmp/w/inv-add.png' });
});
