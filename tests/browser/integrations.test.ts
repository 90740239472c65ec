/*
 * Takes service keys through their life on the integrations screen: one is made but its answer is
 * lost, so it is revoked unseen; a second one is copied, used against the server, and revoked at
 * the second try. The clipboard links the page to the plain requests that prove whether the key
 * works. At the end the screen has to admit that it can't load without a connection.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('an owner issues a service key, which is shown once, works, and ends when it is revoked', async ({ shop }) => {
  shop.expectError(/net::ERR_|sync failed/i);
  const { owner, server } = shop;
  const page = await shop.open({ width: 360 });
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenDeveloperTools?.set(true));
  await page.click('#menuBtn');
  await page.locator('#side .workspace-nav-list').getByText('Integrations').click();
  const screen = page.locator('#p-integrations');
  await screen.getByText('No service credentials created.').waitFor();

  const dialog = page.getByRole('dialog');
  const fill = async () => {
    await screen.getByRole('button', { name: 'Create read-only key' }).click();
    await dialog.getByLabel('Name').fill('Board report');
    await dialog.getByLabel('Read financial reports').check();
    // Seven days ahead by the UTC date, written as a date and time field takes it: on 1 March it
    // gives 8 March, 09:30.
    const day = new Date(Date.now() + 7 * 86_400_000).toISOString().slice(0, 10);
    await dialog.getByLabel('Expiry').fill(`${day}T09:30`);
  };
  await fill();
  await dialog.getByLabel('Read financial reports').uncheck();
  // Enter sends the form while no permission is ticked, which has to be refused in the dialog.
  await page.keyboard.press('Enter');
  await dialog.getByText('Enter a name and select explicit read permissions.').waitFor();
  await dialog.getByLabel('Read financial reports').check();

  // The server made the key, and its answer got lost: nobody has it, and this dialog makes no other.
  await page.route('**/api/integrations/credentials', async (route) => {
    // Reading goes through, so the list can still be loaded while the creation loses its answer.
    if (route.request().method() === 'GET') return route.continue();
    await route.fetch();
    await route.abort();
  });
  await dialog.getByRole('button', { name: 'Create reviewed key' }).click();
  await dialog.getByText('Creation not confirmed.').waitFor();
  expect(await dialog.getByRole('button', { name: 'Create reviewed key' }).isDisabled()).toBe(true);
  // Taken away again, or the second key would lose its answer as well.
  await page.unroute('**/api/integrations/credentials');
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await screen.getByRole('button', { name: 'Revoke access: Board report' }).click();
  await dialog.getByLabel('Reason').fill('Its answer got lost.');
  await dialog.getByRole('button', { name: 'Revoke access' }).click();
  await screen.getByText('Revoked', { exact: true }).first().waitFor();

  await fill();
  await page.keyboard.press('Enter');
  await dialog.getByRole('button', { name: 'Copy new key' }).click();
  await dialog.getByText('Key copied.').waitFor();
  const key = await page.evaluate(() => navigator.clipboard.readText());
  // Sent from the test itself and not from the page, so the key is all that lets it in.
  const read = () =>
    fetch(`${server.url}/api/v1/ledger/trial-balance`, { headers: { authorization: `Bearer ${key}` } });
  expect((await read()).status).toBe(200);
  await dialog.getByRole('button', { name: 'Close and clear key' }).click();
  await screen.getByText('Active', { exact: true }).waitFor();
  const kept = await page.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]));
  // Looks for the part behind the first dot, or for the whole key if it has none, in both storages
  // and in the page.
  expect([kept, await page.content()].some((text) => text.includes(key.split('.')[1] ?? key))).toBe(false);

  // The first try to revoke it is cut off; the second one says the same.
  await page.route('**/revoke', (route) => route.abort(), { times: 1 });
  // This time the request is stopped before the server, so the retry is the first that arrives.
  await screen.getByRole('button', { name: 'Revoke access: Board report' }).click();
  await dialog.getByLabel('Reason').fill('The board has its report.');
  await dialog.getByRole('button', { name: 'Revoke access' }).click();
  await dialog.getByRole('button', { name: 'Retry reviewed revocation' }).click();
  // None left, so the key whose answer got lost is revoked too.
  await expect.poll(() => screen.getByRole('button', { name: /^Revoke access/ }).count()).toBe(0);
  expect((await read()).status).toBe(401);
  expect((await owner.get('/audit-logs?entity_type=service_key&action=update')).logs[0].after).toEqual({
    revoked: true,
    reason: 'The board has its report.',
  });

  await screen.getByText('Using a service key').click();
  await screen.getByText('GET /ledger/trial-balance', { exact: true }).waitFor();
  await page.context().setOffline(true);
  await expect.poll(() => screen.getByText('Reconnect to load current integration records.').count()).toBe(4);
});
