/*
 * Tests the HTTP client of the page by calling it there and changing what comes back on the
 * network. A request goes through ask, which turns a failure into its code, so that success and
 * failure are both compared as plain values.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

/** A page on which the owner's session is live again, as after a reload. */
async function openShop(shop: Shop): Promise<Page> {
  const page = await shop.open({ shell: false });
  await page.evaluate(async () => {
    // Tests that call the client at once need the session back first, so a failed restore stops
    // here.
    if (!(await ZarlenUploader?.restoreFromServer())) throw new Error('The session did not come back');
  });
  return page;
}

/** What the client answers, or the code with which it fails. */
const ask = (page: Page, method: 'get' | 'putOnceToServer' | 'put', ...call: unknown[]) =>
  page.evaluate(
    async ([name, args]) => {
      const client = globalThis.ZarlenHttpClient as unknown as Record<string, (...call: unknown[]) => Promise<unknown>>;
      // A rejection becomes its code, or undefined if it has none.
      return client[name]?.(...args).catch((error: { code?: string }) => error.code);
    },
    [method, call] as const,
  );

test('a write whose answer was lost is sent again under its key and happens once', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const page = await openShop(shop);
  const before = await ask(page, 'get', '/settings');
  expect(before).toMatchObject({ currency: 'PKR' });

  const answers: string[] = [];
  await page.route('**/api/settings', async (route) => {
    const answer = await route.fetch();
    // The server answers both times. The first answer is recorded and withheld, the second passed
    // on.
    answers.push(await answer.text());
    return answers.length === 1 ? route.abort() : route.fulfill({ response: answer });
  });
  // Both calls carry the same key, "settings-1", by which the second is known as the first again.
  const write = () => ask(page, 'putOnceToServer', '/settings', { phone: '0300 1234567' }, 'settings-1');
  expect(await write()).toBe('API_UNREACHABLE');
  expect(await write()).toEqual(JSON.parse(answers[0] ?? ''));
  // The same text twice: the second call got the first answer again.
  expect(answers[1]).toBe(answers[0]);
});

test('a request that needs the password goes on once it is given', async ({ shop }) => {
  shop.expectError(/status of 403/);
  const page = await openShop(shop);
  const refusal = { status: 403, json: { error: 'Confirm your password to continue.', code: 'STEP_UP_REQUIRED' } };
  await page.route('**/api/settings', (route) => route.fulfill(refusal), { times: 1 });
  // Not awaited yet, because it stays open until the dialog is answered; waiting here would never
  // end.
  const saved = ask(page, 'put', '/settings', { phone: '0300 7654321' });
  const dialog = page.getByRole('dialog', { name: 'Confirm it is you' });
  await dialog.getByLabel('Password').fill(shop.owner.password);
  await page.keyboard.press('Enter');
  expect(await saved).toBeInstanceOf(Object);
  // The refusal was made up for one request only, so the repeated one reached the real server.
  expect(await shop.owner.get('/settings')).toMatchObject({ phone: '0300 7654321' });
});

test('a session that ended elsewhere leads to the sign-in', async ({ shop }) => {
  shop.expectError(/status of 401/);
  const page = await openShop(shop);
  // Or what the page asks by itself would be told first.
  await page.route(/\/api\/(?!settings)/, () => {});
  await shop.owner.post('/auth/sessions/end-others');
  expect(await ask(page, 'get', '/settings')).toBe('AUTH_REQUIRED');
  // A write of the page that is still on its way holds this up.
  await expect.poll(() => new URL(page.url()).hash).toBe('#/login');
  expect(await page.evaluate(() => ZarlenTenantSession?.context())).toBeNull();
});
