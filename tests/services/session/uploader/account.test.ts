/*
 * Checks the account calls of the uploader, such as sessions, settings and time zone, against a
 * fake network with queued answers. Each test gets a new page, and signIn puts an identity on it;
 * account calls made while signed out must end before a request. The later tests follow one change
 * into the copies of the identity, in the page globals, the session storage and the record for a
 * start without a connection, which have to stay in agreement.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { listen, send } from '../../../../public/shared/events.ts';
import { identity, openPage } from './page.ts';

let page: ReturnType<typeof openPage>;

beforeEach(() => {
  page = openPage();
});
afterEach(() => vi.unstubAllGlobals());

test('signed out, nothing is asked and nothing is changed', async () => {
  const { uploader, network } = page;
  // Taken off the uploader and called bare, so these methods must work without this.
  const { liveSessions, mfaStatus, recoveryCodesRemaining, fetchSettings } = uploader;
  for (const read of [liveSessions, mfaStatus, recoveryCodesRemaining, fetchSettings]) expect(await read()).toBeNull();
  const { endOtherSessions, mfaSetup, mfaEnable, mfaDisable, newRecoveryCodes } = uploader;
  // Reads answer null when signed out, but these actions throw, so a caller can not take them for
  // done. saveSettings, further down, answers false instead.
  for (const act of [endOtherSessions, mfaSetup, mfaEnable, mfaDisable, newRecoveryCodes]) {
    await expect(act('1')).rejects.toThrow('Sign in first.');
  }
  expect(await uploader.saveSettings({})).toBe(false);
  await expect(uploader.setBusinessTimeZone()).rejects.toThrow('Sign in and connect');
  expect(network.requests).toEqual([]);
});

test('an answer without a list is an empty one', async () => {
  const { uploader, network } = page;
  await page.signIn();
  network.answer('GET /api/auth/sessions', { body: {} });
  network.answer('POST /api/auth/sessions/end-others', { body: {} });
  network.answer('POST /api/auth/mfa/enable', { body: {} });
  // A missing list of sessions reads as empty, and a missing number of ended ones as 0.
  expect([await uploader.liveSessions(), await uploader.endOtherSessions()]).toEqual([[], 0]);
  // Outer spaces are trimmed from the code and the inner one is left, so 12 34 is sent with its
  // space.
  expect(await uploader.mfaEnable(' 12 34 ')).toEqual([]);
  expect(network.requests.at(-1)?.body).toEqual({ code: '12 34' });
});

test('a save of settings says how it went, and never fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { uploader, network, platform } = page;
  await page.signIn();
  const notices: string[] = [];
  listen(platform.page, 'zarlen:settings-save', ({ phase, fields }) => notices.push(`${phase} ${fields}`));
  // Answers are used up in order: the first save succeeds and the second meets the 422.
  network.answer('PUT /api/settings', { body: {} }, { status: 422, body: { error: 'No such rate' } });
  expect(await uploader.saveSettings({ gst_rate: 18 })).toBe(true);
  expect(await uploader.saveSettings({ gst_rate: 'x' })).toBe(false);
  expect(notices).toEqual(['saving gst_rate', 'saved gst_rate', 'saving gst_rate', 'failed gst_rate']);
  network.answer('GET /api/settings', { status: 503 });
  expect(await uploader.fetchSettings()).toBeNull();
});

test('the business day moves to the zone that the server confirmed', async () => {
  const { uploader, network, platform } = page;
  await page.signIn();
  const told = vi.fn();
  listen(platform.page, 'zarlen:business-time-zone', (detail) => told(detail));
  const known = { ...identity, expiresAt: '2026-04-01' };
  // Has an expiry of its own, to show below that moving the zone changes the zone and does not
  // prolong the record.
  platform.storage.local.write('zarlen_cached_auth', JSON.stringify(known));
  const moved = { timezone: 'Asia/Dubai', today: '2026-03-02' };
  network.answer('PUT /api/settings/timezone', { body: {} }, { body: moved });
  // The first answer names no zone, so nothing may move yet: the page keeps Asia/Karachi and no
  // event goes out, which is why told has a single call in the end.
  await expect(uploader.setBusinessTimeZone()).rejects.toThrow('The server did not confirm the time zone.');
  expect(globalThis.__ZARLEN_ME__?.timezone).toBe('Asia/Karachi');
  expect(await uploader.setBusinessTimeZone()).toEqual(moved);
  expect(told).toHaveBeenCalledExactlyOnceWith(moved);
  const kept = platform.storage.session.readJson('zarlen_auth_context');
  expect([globalThis.__ZARLEN_ME__, globalThis.__ZARLEN_AUTH_CONTEXT, kept]).toEqual(
    Array(3).fill(expect.objectContaining({ timezone: 'Asia/Dubai' })),
  );
  // A start without a connection knows the new day, and holds no longer than before.
  const offline = platform.storage.local.readJson('zarlen_cached_auth');
  expect(offline).toEqual({ ...known, timezone: 'Asia/Dubai' });

  // And back again, on another device.
  uploader.followTimeZone('Asia/Karachi');
  expect(globalThis.__ZARLEN_ME__?.timezone).toBe('Asia/Karachi');
});

test('a business that was given another name bears it at once, and on a start without a connection', async () => {
  const { platform } = page;
  await page.signIn();
  // Taken before the rename and compared after it, so the new name has to reach the object that
  // was already handed out.
  const context = globalThis.ZarlenTenantSession?.context();
  platform.storage.local.write('zarlen_cached_auth', JSON.stringify(identity));
  send(platform.page, 'zarlen:business-settings', { business_name: 'Bismillah Store' });
  const kept = platform.storage.session.readJson('zarlen_auth_context');
  const offline = platform.storage.local.readJson('zarlen_cached_auth');
  expect([context, globalThis.__ZARLEN_ME__, kept, offline]).toEqual(
    Array(4).fill(expect.objectContaining({ businessName: 'Bismillah Store' })),
  );
});

test('a ping knows an answer from a failure', async () => {
  const { uploader, network } = page;
  network.answer('GET /healthz', { status: 200 }, { status: 503 });
  expect([await uploader.ping(), await uploader.ping()]).toEqual([true, false]);
  // A cut network has to give false as well, not a rejection.
  network.cut();
  expect(await uploader.ping()).toBe(false);
});
