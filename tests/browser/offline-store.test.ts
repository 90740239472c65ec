/*
 * Puts one customer creation into the outbox of a page that must do without its shell script,
 * reloads it, and expects the badge to count 1 until a click on the sync button uploads it. Going
 * offline and online again with nothing left to send must still end in the message that the sync
 * is complete.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('what an earlier release left unsent is counted, and sent by the button', async ({ shop }) => {
  shop.expectError(/ERR_FAILED|shell markup did not load|did not start/);
  const page = await shop.open({ path: '/offline-fallback.html' });
  await page.route(/\/shell-assets\.js/, (route) => route.abort());
  await page.goto('/app.html');
  await page.locator('#meChip').waitFor();
  await page.waitForFunction(() => globalThis.__offlineStore?.ready);
  await page.evaluate(() =>
    __offlineStore?.outbox.enqueue('POST', '/api/customers', { id: crypto.randomUUID(), name: 'Ayesha' }),
  );
  await page.reload();
  await page.locator('#syncBadge', { hasText: /^1$/ }).waitFor();
  await page.click('#syncBtn');
  await page.getByText('Synced 1 operation').waitFor();
  await page.locator('#syncBadge').waitFor({ state: 'hidden' });
  expect(await shop.owner.get('/customers')).toMatchObject([{ name: 'Ayesha' }]);

  await page.context().setOffline(true);
  await page.context().setOffline(false);
  await page.getByText('Sync complete').waitFor();
});
