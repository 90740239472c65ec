/*
 * Walks through the download screen in a narrow window: nothing saved yet, no connection, a
 * running download, and the saved state. The connection is cut before the first download, so the
 * disabled button is seen while the device is still empty.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('a person takes the screens along, and sees what the device has', async ({ shop }) => {
  shop.expectError(/net::ERR_|sync failed|status of 4/i);
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('offlinedownload'));
  const screen = page.locator('#p-offlinedownload');
  const state = screen.locator('[role="status"]').first();
  const download = screen.getByRole('button', { name: 'Download now' });
  await screen.getByText('Not downloaded on this device yet.').waitFor();
  await page.context().setOffline(true);
  await screen.getByText('This device is offline. Downloading needs a connection.').waitFor();
  expect(await download.isDisabled()).toBe(true);
  await page.context().setOffline(false);
  await download.click();
  // The text must be caught while the download runs, for example "Downloading 3 / 12 · …", so it
  // is polled from the click on.
  await expect.poll(() => state.innerText()).toMatch(/^Downloading \d+ \/ \d+ · .+…$/);
  expect(await download.evaluate((button) => button === document.activeElement)).toBe(true);
  await screen
    .getByText(/^Saved \w/)
    .first()
    .waitFor({ timeout: 90_000 });

  await screen.getByLabel(/^Download automatically/).uncheck();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('sync'));
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('offlinedownload'));
  // The screen was left and opened again, so this reads the choice after a round trip.
  expect(await screen.getByLabel(/^Download automatically/).isChecked()).toBe(false);
});
