/*
 * Checks the encrypted store that keeps unfinished commands on the device, against an in-memory
 * IndexedDB and a fake clock. Drafts are saved, loaded and discarded under the signed-in person,
 * so each test needs a session before it touches them. The tests follow a draft through restarts,
 * expiry, replacement, eviction and damage, and the last group covers commandRecoveryHash, which
 * recognises the address that leads back to a form.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { answerOf, indexedStore } from '../../../public/platform/indexed-store.ts';
import {
  type CommandDrafts,
  type CommandStateId,
  createCommandDrafts,
} from '../../../public/services/recovery/command-drafts.ts';
import { commandRecoveryHash } from '../../../public/services/recovery/command-drafts-route.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const A = '0198a1b2-0000-7000-8000-00000000000a';
const B = '0198a1b2-0000-7000-8000-00000000000b';
const DAY_MS = 86_400_000;

let platform: FakePlatform;
let drafts: CommandDrafts;

beforeEach(() => {
  // A new factory means empty databases, so no draft or key passes from one test to the next. It
  // must be in place before the first draft is saved.
  vi.stubGlobal('indexedDB', new IDBFactory());
  platform = fakePlatform();
  drafts = createCommandDrafts(platform);
  signIn('karim');
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Replaces the whole session. The generation stays 0, so a change of person shows only in the
 * context.
 */
function signIn(userId: string) {
  const context = { tenantId: 'shop', userId };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 0 });
}

/**
 * Starting at 10 keeps the number at two digits, which makes the last group of the id twelve
 * digits long.
 */
const handoff = (at: number): CommandStateId => `handoff:0198a1b2-0000-7000-8000-0000000000${10 + at}`;

/** What lies on the device, for tests that damage it. */
function stored<Result>(work: (drafts: IDBObjectStore, keys: IDBObjectStore) => Promise<Result> | Result) {
  // Opens the same database by name, beside the connection of the drafts under test. Both stores
  // share one transaction, so damage is done in one step.
  const store = indexedStore(platform.timers, { name: 'korvel-command-drafts-v1', stores: {} });
  return store.transact(['drafts', 'keys'], 'readwrite', (transaction) =>
    work(transaction.objectStore('drafts'), transaction.objectStore('keys')),
  );
}

test('a draft survives a restart, is unreadable on disk and belongs to one person', async () => {
  await drafts.saveCommandState('voice-input', { words: 'sell two teas' });
  // A second instance has nothing in memory and must find both the draft and its key on the
  // device.
  const restarted = createCommandDrafts(platform);
  expect(await restarted.loadCommandState('voice-input')).toEqual({ words: 'sell two teas' });

  const [record, key] = await stored(async (records, keys) => [
    (await answerOf(records.getAll()))[0],
    await answerOf(keys.get('["shop","karim"]')),
  ]);
  // The place of a record is the scope of its owner, a bar and the draft's id.
  expect(record).toMatchObject({ key: '["shop","karim"]|voice-input', scope: '["shop","karim"]' });
  expect(new TextDecoder().decode(record.cipher)).not.toContain('teas');
  // The key is stored as a CryptoKey that can't be exported, so script can use it but not read its
  // bytes.
  expect(key.extractable).toBe(false);

  signIn('sana');
  expect(await restarted.loadCommandState('voice-input')).toBeUndefined();
  await restarted.saveCommandState('voice-input', 'hers');
  signIn('karim');
  // Karim discards under the same id that Sana used. Hers must still be there afterwards.
  await restarted.discardCommandState('voice-input');
  expect(await restarted.loadCommandState('voice-input')).toBeUndefined();
  signIn('sana');
  expect(await restarted.loadCommandState('voice-input')).toBe('hers');
});

test('only what may already be posted outlives a day', async () => {
  await drafts.saveCommandState('voice-input', 1);
  await drafts.saveCommandState('local-payment-intent', 2, A);
  // One millisecond before the day is over the draft still loads; at exactly one day it is gone.
  await platform.advance(DAY_MS - 1);
  expect(await drafts.loadCommandState('voice-input')).toBe(1);
  await platform.advance(1);
  expect(await drafts.loadCommandState('voice-input')).toBeUndefined();

  // The clock is set back: the payment blocks the next one, so it must be found.
  const earlier = createCommandDrafts(fakePlatform({ now: '2020-01-01T00:00:00.000Z' }));
  // The time of saving now lies in the future for this clock, which must not hide the payment.
  expect(await earlier.loadCommandState('local-payment-intent')).toBe(2);
});

test('the draft of one document never takes the place of another’s', async () => {
  const load = () => drafts.loadCommandState('offline-sale-draft');
  await drafts.saveCommandState('offline-sale-draft', 1, A);
  // The same document may replace its own draft. Another one needs a last argument that names the
  // document it replaces.
  await drafts.saveCommandState('offline-sale-draft', 2, A);
  await expect(drafts.saveCommandState('offline-sale-draft', 3, B)).rejects.toThrow(
    'Another offline ticket is already saved. Reconcile it before replacing the draft.',
  );
  await expect(drafts.discardCommandState('offline-sale-draft', B)).rejects.toThrow('must not be discarded');
  expect(await load()).toBe(2);
  await drafts.saveCommandState('offline-sale-draft', 3, B, A);
  // It names A as the one to replace, but B is stored by now, so the outdated request is refused.
  await expect(drafts.saveCommandState('offline-sale-draft', 4, A, A)).rejects.toThrow('already saved');
  expect(await load()).toBe(3);
  // Without a document id, whatever is stored under this kind goes.
  await drafts.discardCommandState('offline-sale-draft');
  expect(await load()).toBeUndefined();
});

test('of ten drafts, the one that was left in its form longest gives way to a new one', async () => {
  // The clock moves between saves, so each draft has an age of its own.
  for (let at = 0; at < 10; at += 1) {
    await drafts.saveCommandState(handoff(at), at);
    await platform.advance(1);
  }
  // Saving the first draft again makes it the newest, so the second is the oldest when the
  // eleventh arrives and is dropped.
  await drafts.saveCommandState(handoff(0), 'again');
  await drafts.saveCommandState('voice-input', 1);
  const kept = await Promise.all([0, 1, 2].map((at) => drafts.loadCommandState(handoff(at))));
  expect(kept).toEqual(['again', undefined, 2]);
  await platform.advance(DAY_MS);
  await drafts.saveCommandState('voice-input', 1);
  // The save after a day also clears away all that expired, which leaves just the new record.
  expect(await stored((records) => answerOf(records.count()))).toBe(1);
});

test('a draft that would not fit is refused at once', async () => {
  // The limit holds for the whole JSON text and not for the value alone, so the length of its
  // frame is measured first. 256,000 characters still fit and one more does not.
  const frame = JSON.stringify({ version: 1, saved_at: platform.clock.now(), value: '' }).length;
  await drafts.saveCommandState('voice-input', 'x'.repeat(256_000 - frame));
  await expect(drafts.saveCommandState('voice-input', 'x'.repeat(256_001 - frame))).rejects.toThrow('too large');
});

// The name "constructor" exists on every plain object, so a bare property lookup would take it for
// a known kind.
test.each(['handoff:1', 'sale', 'constructor'])('no other draft than the known ones is kept: %s', async (id) => {
  await expect(drafts.saveCommandState(id as CommandStateId, 1)).rejects.toThrow(
    'Unsupported command recovery identity.',
  );
});

test('saves land in the order in which they were asked for, and readers wait for them', async () => {
  // The saves are not awaited, so the load is asked for while they are still under way and must
  // give the last value, 3.
  const saves = [1, 2, 3].map((value) => drafts.saveCommandState('voice-input', value));
  expect(await drafts.loadCommandState('voice-input')).toBe(3);
  await Promise.all(saves);
});

test('nothing goes on for a person who has left', async () => {
  // Not awaited, so that the person changes in the middle of the save. It must fail, and leave
  // nothing for the newcomer to read.
  const saving = drafts.saveCommandState('voice-input', 'secret');
  signIn('sana');
  await expect(saving).rejects.toMatchObject({ code: 'API_SESSION_CHANGED' });
  expect(await drafts.loadCommandState('voice-input')).toBeUndefined();
  vi.stubGlobal('ZarlenTenantSession', undefined);
  await expect(drafts.loadCommandState('voice-input')).rejects.toThrow('Sign in to recover command drafts.');
});

describe('damage is told and never made worse', () => {
  test('by a lost key', async () => {
    await drafts.saveCommandState('local-journal-intent', 1, A);
    await stored((_, keys) => void keys.clear());
    const lost = 'The saved command key is unavailable.';
    await expect(drafts.loadCommandState('local-journal-intent')).rejects.toThrow(lost);
    // Saving something else fails too while a record of the lost key remains. Discarding needs no
    // key, and once the record is gone, saving works again.
    await expect(drafts.saveCommandState('voice-input', 1)).rejects.toThrow(lost);
    await drafts.discardCommandState('local-journal-intent');
    await drafts.saveCommandState('voice-input', 1);
  });

  test('by a record in a foreign place', async () => {
    await drafts.saveCommandState('local-journal-intent', 1, A);
    await stored(async (records) => {
      const [record] = await answerOf(records.getAll());
      // The cipher is untouched and the key is right; only the place is wrong. The content must
      // therefore be checked against its place, or a journal would be read as a payment.
      records.put({ ...record, key: '["shop","karim"]|local-payment-intent' });
    });
    await expect(drafts.loadCommandState('local-payment-intent')).rejects.toThrow('could not be verified');
  });
});

test('a browser that doesn’t answer is given up after five seconds, and asked again', async () => {
  // The first request is a bare object that never reports success or failure. The next call
  // reaches the fake database again.
  const open = vi.spyOn(indexedDB, 'open').mockReturnValueOnce({} as IDBOpenDBRequest);
  // The expectation is attached before the clock moves, so that the rejection finds a handler when
  // it comes.
  const saving = expect(drafts.saveCommandState('voice-input', 1)).rejects.toThrow(
    'Draft storage is busy. Close other tabs and retry.',
  );
  await platform.advance(5_000);
  await saving;
  await drafts.saveCommandState('voice-input', 1);
  // The second save has to open anew; keeping the hung request would block drafts until a reload.
  expect(open).toHaveBeenCalledTimes(2);
});

describe('the way back to a form after a reload', () => {
  const route = `#/sales/new?command=${A}`;
  // A missing hash sign and an encoded letter in the parameter name are accepted, and all forms
  // give the same normal route.
  test.each([route, route.slice(1), `#/sales/new?c%6Fmmand=${A}`])('%s', (hash) => {
    expect(commandRecoveryHash(hash)).toBe(route);
  });
  // Null means that there is nothing to return to, also for a value that isn't text or is far too
  // long.
  test.each(['#/sales/new', '', null, 7, `${route}${'0'.repeat(300)}`])('no command: %s', (hash) => {
    expect(commandRecoveryHash(hash)).toBeNull();
  });
  // These do carry a command, but with a wrong page, a malformed or repeated id, or something
  // added. They throw, so they can't be mistaken for an address without a command.
  test.each([
    `#/settings?command=${A}`,
    '#/sales/new?command=1',
    '#/sales/new?command=',
    `${route}&next=/`,
    `${route}&command=${A}`,
    `${route}?x`,
  ])('refused: %s', (hash) => {
    expect(() => commandRecoveryHash(hash)).toThrow('The saved command destination is invalid.');
  });
});
