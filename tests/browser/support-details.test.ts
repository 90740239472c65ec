/*
 * Drives the settings page in a narrow window to show that the previewed support JSON and the
 * downloaded file are one and the same text, and that closing the preview hands the focus back to
 * the button that opened it.
 */
import { text as textOf } from 'node:stream/consumers';
import { expect } from 'vitest';
import { test } from './harness.ts';

test('an owner reads what support would get, and the file holds just that', async ({ shop }) => {
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  const open = page.locator('[data-support-details]');
  await open.click();

  const preview = page.getByRole('region', { name: 'Support details JSON preview' });
  const text = await preview.textContent();
  const { app, requests } = JSON.parse(text ?? '');
  expect(app.name).toBe('Zarlen');
  expect(requests).toContainEqual(expect.objectContaining({ category: 'sync', networkFailures: 0 }));

  // Registered before the click, as a download that starts at once would otherwise be missed.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Download JSON' }).click();
  const file = await download;
  expect(file.suggestedFilename()).toBe('zarlen-support.json');
  // Compared as raw text and not as parsed JSON, so even a difference in spacing fails.
  expect(await textOf(await file.createReadStream())).toBe(text);
  await page.getByText('Download started.').waitFor();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await preview.waitFor({ state: 'detached' });
  await expect.poll(() => open.evaluate((button) => button === document.activeElement)).toBe(true);
});
