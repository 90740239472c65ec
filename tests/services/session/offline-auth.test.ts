/*
 * Checks the identity that lets a person work without a connection: updateCachedAuth keeps it in
 * local storage for 30 days, getCachedAuth and offlineLogin read it, and it is erased when it is
 * expired, malformed or of a role that may not keep it. Each test gets a fresh fake platform with
 * an OfflineAuth on it, while stored and keep reach the raw record directly. Further groups cover
 * records sealed by earlier releases and reads that the server refuses, which suspend offline
 * work.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { createOfflineAuth, type OfflineAuth } from '../../../public/services/session/offline-auth.ts';
import { isHostedAccess } from '../../../public/shared/offline-access.ts';
import type { TenantIdentity } from '../../../public/shared/tenant-identity.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const KEY = 'zarlen_cached_auth';
const DAY = 24 * 60 * 60 * 1_000;

const owner: TenantIdentity = {
  userId: 'u1',
  email: 'karim@example.pk',
  tenantId: 't1',
  businessId: 't1',
  businessName: 'Karim General Store',
  role: 'owner',
  currency: 'pkr',
  timezone: 'Asia/Karachi',
  modules: ['core', 'pos'],
  regulated_stock_requires_connection: true,
};

let platform: FakePlatform;
let auth: OfflineAuth;
const stored = () => platform.storage.local.readJson(KEY) as Record<string, unknown> | undefined;
const keep = (record: unknown) => platform.storage.local.write(KEY, JSON.stringify(record));

beforeEach(() => {
  for (const line of ['info', 'debug'] as const) vi.spyOn(console, line).mockImplementation(() => {});
  platform = fakePlatform();
  auth = createOfflineAuth(platform);
});

test('an owner reopens the book for 30 days after the last sign-in with the server', async () => {
  await expect(auth.offlineLogin()).rejects.toThrow(
    'Offline login requires cached credentials from a previous successful login',
  );
  await auth.updateCachedAuth(owner);
  // One millisecond short of 30 days the record still opens; at exactly 30 days it is gone, from
  // the storage as well.
  await platform.advance(30 * DAY - 1);
  // The currency comes back in capitals although owner has pkr, and display_name is the part of
  // the address before the @.
  expect(await auth.offlineLogin()).toEqual({
    user: { user_id: 'u1', email: 'karim@example.pk', display_name: 'karim' },
    business: {
      business_id: 't1',
      name: 'Karim General Store',
      currency: 'PKR',
      timezone: 'Asia/Karachi',
      modules: ['core', 'pos'],
      regulated_stock_requires_connection: true,
    },
    role: 'owner',
  });
  await platform.advance(1);
  expect(await auth.getCachedAuth()).toBeNull();
  expect(stored()).toBeUndefined();
});

test('what a caller does with the identity stays with the caller', async () => {
  await auth.updateCachedAuth(owner);
  const first = await auth.getCachedAuth();
  first?.modules?.push('payroll');
  expect((await auth.getCachedAuth())?.modules).toEqual(['core', 'pos']);
});

test('the address that the device knows is kept for the same person only', async () => {
  await auth.updateCachedAuth(owner);
  // An empty address for the same userId is filled from the kept record, while the new business
  // name replaces the old.
  await auth.updateCachedAuth({ ...owner, email: '', businessName: 'New name' });
  expect(stored()).toMatchObject({ email: 'karim@example.pk', businessName: 'New name' });
  // For u2 the address of u1 is not borrowed, so it is reported missing together with the
  // currency. The failed call leaves the record of u1 as it was.
  await expect(auth.updateCachedAuth({ ...owner, email: '', userId: 'u2', currency: '' })).rejects.toThrow(
    'updateCachedAuth: missing required fields: email, currency',
  );
  expect(auth.getCachedAuthEmail()).toBe('karim@example.pk');
  // A complete identity whose role may not be kept erases the record of the person before.
  await auth.updateCachedAuth({ ...owner, userId: 'u2', role: 'cashier' });
  expect(stored()).toBeUndefined();
});

describe('a kept record', () => {
  const sound = {
    email: 'a@b.pk',
    userId: 'u1',
    businessId: 't1',
    businessName: null,
    role: 'accountant',
    currency: 'PKR',
    displayName: 'a',
    expiresAt: '2027-01-01T00:00:00.000Z',
    v: 2,
    kind: 'identity-metadata',
  };
  // Takes businessName out altogether. In sound it is null and accepted, so absent and null are
  // different cases.
  const { businessName: _, ...incomplete } = sound;

  test('is read with the defaults of what it lacks', async () => {
    keep(sound);
    // kind marks the stored form and is not part of the identity that callers get.
    expect(await auth.getCachedAuth()).not.toHaveProperty('kind');
    expect((await auth.offlineLogin()).business).toMatchObject({ timezone: 'UTC', modules: ['core'] });
  });

  // Apart from the last, each row breaks a sound record in one way. A token is refused even as
  // null, since its presence counts, and an expiry equal to the present time is already over.
  test.each([
    ['lacks a field', incomplete],
    ['has a malformed currency', { ...sound, currency: 'pkr' }],
    ['carries a token', { ...sound, token: null }],
    ['belongs to a manager', { ...sound, role: 'manager' }],
    ['ends now', { ...sound, expiresAt: '2026-03-02T09:00:00.000Z' }],
    ['ends soon', { ...sound, expiresAt: 'soon' }],
    ['is no record', null],
  ])('that %s is erased', async (_name, record) => {
    keep(record);
    expect(await auth.getCachedAuth()).toBeNull();
    expect(platform.storage.local.read(KEY)).toBeNull();
  });

  test('of an earlier release is opened once and its key destroyed', async () => {
    const { local } = platform.storage;
    // The sealed identity has neither v nor kind; reading it must add both, which makes the stored
    // result equal to sound.
    const { v: _v, kind: _kind, ...identity } = sound;
    const sealed = await sealedAsBefore(identity, 'old key text');
    keep(sealed);
    local.write('__zarlen_encryption_key', 'old key text');
    expect(await auth.getCachedAuth()).toEqual(identity);
    expect(stored()).toEqual(sound);
    expect(local.read('__zarlen_encryption_key')).toBeNull();

    // The same sealed record can no longer be opened once its key is gone, so it is erased.
    keep(sealed);
    expect(await auth.getCachedAuth()).toBeNull();
    expect(stored()).toBeUndefined();
  });

  test('of an earlier release does not come back when the person signs out meanwhile', async () => {
    keep(await sealedAsBefore(sound, 'k'));
    platform.storage.local.write('__zarlen_encryption_key', 'k');
    // Left pending on purpose: opening a sealed record is asynchronous, and credentials that are
    // cleared in between must not be written back when it ends.
    const reading = auth.getCachedAuth();
    auth.clearAllCredentials();
    expect(await reading).toBeNull();
    expect(platform.storage.local.keys()).toEqual([]);
  });
});

describe('a read that the server refuses', () => {
  const person = { ...owner, currency: 'PKR' };
  beforeEach(() => auth.updateCachedAuth(person));

  test('stops offline work until the server allows it again', async () => {
    // Neither call stops offline work: a refusal of suppliers does not count, and the second
    // identity has another currency than the kept one.
    auth.noteOfflineReferenceAccess(person, '/suppliers', false);
    auth.noteOfflineReferenceAccess({ ...person, currency: 'USD' }, '/customers', false);
    expect(await auth.hasCachedAuth()).toBe(true);

    // The /api prefix and the query are dropped, so this is recorded as /customers and the later
    // call with the plain path lifts it.
    auth.noteOfflineReferenceAccess(person, '/api/customers?page=2', false);
    expect(stored()).toMatchObject({ refusedOfflineReferences: ['/customers'] });
    expect(await auth.hasCachedAuth()).toBe(false);
    // A new OfflineAuth has nothing in memory, so its answer comes from the stored record.
    expect(createOfflineAuth(platform).offlineReferenceAccessRefused(person)).toBe(true);

    auth.noteOfflineReferenceAccess(person, '/customers', true);
    expect(await auth.hasCachedAuth()).toBe(true);
    expect(stored()).not.toHaveProperty('refusedOfflineReferences');
  });

  test('is lifted by the next sign-in with the server', async () => {
    auth.noteOfflineReferenceAccess(person, '/accounts', false);
    await auth.updateCachedAuth(person);
    expect(await auth.hasCachedAuth()).toBe(true);
  });

  test('and that can not be written down costs the identity', async () => {
    platform.storage.local.refuses = 'writes';
    // Nothing was refused before, so allowing the read costs nothing even though writes fail.
    auth.noteOfflineReferenceAccess(person, '/accounts', true);
    expect(await auth.hasCachedAuth()).toBe(true);
    // This refusal can not be saved. A record left without it would open at the next start as if
    // nothing had been refused, so the record is removed, and the running instance still remembers
    // the refusal.
    auth.noteOfflineReferenceAccess(person, '/accounts', false);
    expect(stored()).toBeUndefined();
    expect(auth.offlineReferenceAccessRefused(person)).toBe(true);
  });
});

test('only owners and accountants keep the book on the device', () => {
  const hosted = (role?: string) => {
    vi.stubGlobal('__ZARLEN_AUTH_CONTEXT', role && { ...owner, role });
    return isHostedAccess();
  };
  // Hosted access means that the book stays off the device. The role is compared exactly, so Owner
  // with a capital is treated like a cashier.
  expect([undefined, 'owner', 'accountant', 'cashier', 'Owner'].map(hosted)).toEqual([false, false, false, true, true]);
  vi.unstubAllGlobals();
});

/** As earlier releases wrote it. */
async function sealedAsBefore(record: object, keyText: string) {
  const { subtle } = crypto;
  const [salt, iv] = [platform.random.bytes(16), platform.random.bytes(12)];
  // PBKDF2 stretches the key text with the salt into 256 bits, which become the AES-GCM key. Salt
  // and iv are needed again for opening, so they travel with the data in base64.
  const password = await subtle.importKey('raw', new TextEncoder().encode(keyText), 'PBKDF2', false, ['deriveBits']);
  const bits = await subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations: 100_000 }, password, 256);
  const key = await subtle.importKey('raw', bits, 'AES-GCM', false, ['encrypt']);
  const data = await subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(JSON.stringify(record)));
  const text = (bytes: ArrayBuffer | Uint8Array<ArrayBuffer>) => btoa(String.fromCharCode(...new Uint8Array(bytes)));
  return { v: 1, data: text(data), salt: text(salt), iv: text(iv) };
}
