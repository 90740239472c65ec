/*
 * Checks the record that gives a device its id within one business. The signed-in identity comes
 * from session storage, and the record lies in local storage under a key that contains the
 * business. The id stays with the business, while user and currency follow whoever is signed in.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { getOrCreateDeviceIdentity } from '../../public/local/device-identity.ts';
import { fakePlatform } from '../fakes/platform.ts';

/**
 * The business id is URL-encoded: in 'shop/one: 1' the slash becomes %2F, the colon %3A and the
 * space %20.
 */
const KEY = '__zarlen_device_id:shop%2Fone%3A%201';
let platform = fakePlatform();

beforeEach(() => {
  platform = fakePlatform();
});

const signIn = (identity: object) => platform.storage.session.write('zarlen_auth_context', JSON.stringify(identity));
const ayesha = { tenantId: 'shop/one: 1', userId: 'ayesha', currency: 'PKR' };

test('a business keeps its device id, whoever signs in', () => {
  signIn(ayesha);
  const first = getOrCreateDeviceIdentity(platform);
  expect(first).toEqual({
    deviceId: expect.stringMatching(/^device-1772442000000-[a-z0-9]{0,7}$/),
    functionalCurrency: 'PKR',
    tenantId: 'shop/one: 1',
    userId: 'ayesha',
  });
  const stored = platform.storage.local.read(KEY);
  expect(stored).toBe(JSON.stringify(first));

  signIn({ ...ayesha, userId: 'bilal', currency: 'USD' });
  // Only the returned value takes Bilal's name and currency; the stored record keeps what the
  // first sign-in wrote.
  expect(getOrCreateDeviceIdentity(platform)).toEqual({ ...first, userId: 'bilal', functionalCurrency: 'USD' });
  expect(platform.storage.local.read(KEY)).toBe(stored);
});

test.each([
  [{ tenantId: 'a' }, 'Missing: userId'],
  [{ userId: 'a' }, 'Missing: tenantId '],
  [{}, 'Missing: tenantId userId'],
])('%o opens no book', (identity, end) => {
  signIn(identity);
  expect(() => getOrCreateDeviceIdentity(platform)).toThrow(
    new Error(`Offline mode requires authentication. User must be logged in before database initialization. ${end}`),
  );
});

test("another business's record stops the opening; an unreadable one is replaced", () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  signIn(ayesha);
  // '7' is valid JSON without a business in it, so it counts as a mismatch and stays in place.
  // Only text that cannot be parsed, like the cut-off record below, is replaced, with one warning.
  for (const stored of ['{"tenantId":"next door","deviceId":"device-1"}', '7']) {
    platform.storage.local.write(KEY, stored);
    expect(() => getOrCreateDeviceIdentity(platform)).toThrow(/^Device identity tenant mismatch: stored=/);
    expect(platform.storage.local.read(KEY)).toBe(stored);
  }
  platform.storage.local.write(KEY, '{"tenantId":');
  const identity = getOrCreateDeviceIdentity(platform);
  expect(platform.storage.local.readJson(KEY)).toEqual(identity);
  expect(warn).toHaveBeenCalledOnce();
});
