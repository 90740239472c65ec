/*
 * Checks how unconfirmed requests are reserved, found again and cleared in an IndexedDB store that
 * outlives the object using it. Each test gets an empty database, a fresh fake platform and a
 * signed-in person, so nothing passes from one test to the next. The tests work through the public
 * methods and open the database themselves only to inspect or damage its rows. Swapping the
 * stubbed session is how they change the person halfway.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  createSubmissionIntents,
  type SubmissionIntents,
} from '../../../public/services/recovery/submission-intents.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const sale = { method: 'POST', body: { id: 'sale-1', total: '10.00' }, headers: { 'Idempotency-Key': 'recovery-1' } };

let platform: FakePlatform;
let intents: SubmissionIntents;

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  signIn('karim');
  platform = fakePlatform();
  intents = createSubmissionIntents(platform);
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Every call puts a new context object in place while the generation stays 1, so signing in the
 * same person again differs only in that object's identity.
 */
function signIn(userId: string, tenantId = 'shop') {
  const context = { tenantId, userId };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
}

/** The whole database, as somebody sees it who copies the device's files. */
async function stored(store: 'keys' | 'intents', change?: (records: IDBObjectStore) => void) {
  // Without a version this opens whatever version is there. On a database that does not exist yet
  // it would create one with no stores and the transaction would throw, so reserve something
  // first.
  const database = await request(indexedDB.open('korvel-submission-recovery-v1'));
  const records = database.transaction(store, 'readwrite').objectStore(store);
  // Runs before getAll in the same transaction, so the returned rows already show the change.
  change?.(records);
  const rows = await request(records.getAll());
  database.close();
  return rows;
}

const request = <T>(asked: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    asked.onsuccess = () => resolve(asked.result);
    asked.onerror = () => reject(asked.error);
  });

test('a request is kept until it is cleared, and is found again by nobody else', async () => {
  const first = await intents.reserveSubmission('/sales', sale);
  const value = { path: '/sales', ...sale };
  expect(first).toMatchObject({ existing: false, key: '["shop","karim"]|/sales', value });
  // A second instance stands for a reloaded page: it must find the stored request, with the same
  // key and digest.
  expect(await createSubmissionIntents(platform).reserveSubmission('/sales', sale)).toEqual({
    ...first,
    existing: true,
  });

  const { key, digest } = first;
  const intent = { ...value, key, digest, created: '2026-03-02T09:00:00.000Z' };
  expect(await intents.pendingSubmissions()).toEqual([intent]);
  const [record] = await stored('intents');
  expect(new TextDecoder().decode(record.cipher)).not.toContain('sale-1');

  signIn('nadia');
  expect(await intents.pendingSubmissions()).toEqual([]);
  // Naming the owner does not help while somebody else is signed in.
  expect(await intents.pendingSubmissions({ tenant: 'shop', user: 'karim' })).toEqual([]);
  await expect(intents.clearSubmission(key)).rejects.toThrow('Session changed before confirming recovery');

  signIn('karim');
  await expect(intents.clearSubmission(key, 'other')).rejects.toMatchObject({ code: 'RECOVERY_CHANGED' });
  await intents.clearSubmission(key, digest);
  // Clearing what is already cleared must resolve, so a repeated confirmation does no harm.
  await intents.clearSubmission(key, digest);
  expect(await intents.pendingSubmissions()).toEqual([]);
});

test.each([
  ['body', { ...sale, body: { id: 'sale-2' } }],
  ['key', { ...sale, headers: { 'Idempotency-Key': 'recovery-2' } }],
])('another %s for the same path waits until the first request is cleared up', async (_what, other) => {
  await intents.reserveSubmission('/sales', sale);
  await expect(intents.reserveSubmission('/sales', other)).rejects.toMatchObject({ code: 'SUBMISSION_PENDING' });
  expect(await intents.reserveSubmission('/purchases', other)).toMatchObject({ existing: false });
});

test('the device keeps 100 requests of 256,000 characters for all its people', async () => {
  const text = JSON.stringify({ path: '/sales', method: 'POST', body: '', headers: {} });
  // Each x adds one character to the JSON, so this fills it to exactly 256,000. The sum holds
  // because a missing method counts as POST and missing headers as an empty object.
  const largest = 'x'.repeat(256_000 - text.length);
  await expect(intents.reserveSubmission('/sales', { body: `${largest}x` })).rejects.toThrow('too large');
  await intents.reserveSubmission('/sales', { body: largest });
  for (let at = 1; at < 100; at += 1) {
    // Karim holds one request and these three people 33 each. The last one is refused with only 33
    // of their own, so the limit counts the device.
    signIn(`person ${at % 3}`);
    await intents.reserveSubmission(`/sales/${at}/pay`, sale);
  }
  await expect(intents.reserveSubmission('/purchases', sale)).rejects.toThrow('Recovery storage is full');
  expect(await stored('intents')).toHaveLength(100);
});

test('two tabs that keep a first request at the same moment share one key', async () => {
  const otherTab = createSubmissionIntents(platform.otherTab());
  await Promise.all([intents.reserveSubmission('/sales', sale), otherTab.reserveSubmission('/purchases', sale)]);
  expect(await stored('keys')).toHaveLength(1);
  expect((await intents.pendingSubmissions()).map(({ path }) => path)).toEqual(['/purchases', '/sales']);
});

test('what can’t be opened is never taken for nothing', async () => {
  await intents.reserveSubmission('/sales', sale);
  const [kept] = await stored('intents');
  // The cipher stays as it was; a digest that no longer fits it must give an error, not an empty
  // list.
  await stored('intents', (records) => records.put({ ...kept, digest: '0'.repeat(64) }));
  await expect(intents.pendingSubmissions()).rejects.toMatchObject({ code: 'RECOVERY_INTEGRITY_FAILED' });

  // With a request still stored, a lost key must not be replaced by a new one, so reserving
  // another path fails too.
  await stored('keys', (keys) => keys.clear());
  const missing = { code: 'RECOVERY_KEY_MISSING' };
  await expect(intents.pendingSubmissions()).rejects.toMatchObject(missing);
  await expect(intents.reserveSubmission('/purchases', sale)).rejects.toMatchObject(missing);
});

test('a store of a newer version is left alone', async () => {
  (await request(indexedDB.open('korvel-submission-recovery-v1', 2))).close();
  const newer = { code: 'RECOVERY_VERSION_UNSUPPORTED' };
  await expect(intents.pendingSubmissions()).rejects.toMatchObject(newer);
  await expect(intents.reserveSubmission('/sales', sale)).rejects.toMatchObject(newer);
});

test('a change of sign-in under way drops the result', async () => {
  await intents.reserveSubmission('/sales', sale);
  const asked = Promise.allSettled([intents.pendingSubmissions(), intents.reserveSubmission('/sales', sale)]);
  // Nothing is awaited in between, so both calls are still under way. Reading then gives an empty
  // list, while reserving must reject because its caller would go on to send.
  signIn('karim');
  expect(await asked).toEqual([
    { status: 'fulfilled', value: [] },
    { status: 'rejected', reason: expect.objectContaining({ code: 'API_SESSION_CHANGED' }) },
  ]);
});
