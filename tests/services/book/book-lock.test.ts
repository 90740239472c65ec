/*
 * A business's book is sealed with a key, and these tests follow the lock that guards it from no
 * PIN to a set one, through locking, wrong attempts and restarts. configure comes first, since it
 * chooses the business and reads its stored lock record; sealing and opening then work while a key
 * is held. A second lock on the same platform plays a restart and one on otherTab() another tab,
 * and both meet the first in the shared database. The fake IndexedDB is imported first so that it
 * is in place when the other modules load.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createBookLock } from '../../../public/services/book/book-lock.ts';
import type { BookLock } from '../../../public/shared/book-lock.ts';
import { listen } from '../../../public/shared/events.ts';
import { fakePhone } from '../../fakes/phone.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const PIN = '482916';
const bytes = new TextEncoder().encode('SQLite format 3');

let platform: FakePlatform;
let lock: BookLock;

beforeEach(() => {
  // A new factory means an empty database; otherwise the PIN of one test would lock the next.
  vi.stubGlobal('indexedDB', new IDBFactory());
  platform = fakePlatform();
  lock = createBookLock(platform);
});
afterEach(() => vi.unstubAllGlobals());

const refused = (code: string, more = {}) => expect.objectContaining({ code, ...more });

/** Makes every further opening of the lock store fail. */
const breakStore = () =>
  vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('Internal error', 'UnknownError');
  });

test('a PIN keeps the book shut until it is entered', async () => {
  expect(await lock.configure('shop')).toEqual({
    scope: 'shop',
    mode: 'none',
    locked: false,
    retryAt: null,
    failures: 0,
    atRest: 'readable',
  });
  // Without a PIN there is no key in a browser, so nothing can be sealed and nothing may be
  // stored.
  expect([lock.sealing(), lock.persistAllowed(), await lock.persistAllowedFor('shop')]).toEqual([false, false, false]);
  await expect(lock.seal('book', 1)).rejects.toEqual(refused('BOOK_LOCKED'));

  expect(await lock.setPin(PIN)).toMatchObject({ mode: 'pin', locked: false, atRest: 'sealed' });
  const value = await lock.seal('book', { sales: ['چائے'] });
  const image = await lock.sealBytes('image', bytes);
  lock.lock();
  await expect(lock.open('book', value)).rejects.toEqual(refused('BOOK_LOCKED'));
  // Whoever finds the book locked must not get in by simply setting a PIN of their own.
  await expect(lock.setPin('another')).rejects.toEqual(refused('LOCK_LOCKED'));

  const restarted = createBookLock(platform);
  // Asked before configure, so the answer has to come from the stored record and not from the
  // state of this lock.
  expect(await restarted.persistAllowedFor('shop')).toBe(true);
  expect(await restarted.configure('shop')).toMatchObject({ mode: 'pin', locked: true });
  expect(await restarted.unlock(PIN)).toMatchObject({ locked: false });
  expect(await restarted.open('book', value)).toEqual({ sales: ['چائے'] });
  expect(await restarted.openBytes('image', image)).toEqual(bytes);

  // The value was sealed under the former PIN and still has to open. A PIN guards the key but
  // isn't the key, so changing it leaves sealed data as it is.
  await restarted.setPin('new PIN');
  expect(await restarted.open('book', value)).toEqual({ sales: ['چائے'] });
});

test('what is sealed opens only in its place, as its kind and with its business’s key', async () => {
  await lock.configure('shop');
  await lock.setPin(PIN);
  const value = await lock.seal('book', 1);
  const image = await lock.sealBytes('book', bytes);
  const unreadable = refused('BOOK_UNREADABLE');
  await expect(lock.open('other', value)).rejects.toEqual(unreadable);
  await expect(lock.openBytes('other', image)).rejects.toEqual(unreadable);
  // Puts the data of the sealed value into the frame of the sealed bytes. The place is the same,
  // but the kind isn't.
  await expect(lock.openBytes('book', { ...image, bytes: Buffer.from(value.data, 'base64') })).rejects.toEqual(
    unreadable,
  );
  await lock.configure('other shop');
  // The same PIN in another business must still lead to a different key.
  await lock.setPin(PIN);
  await expect(lock.open('book', value)).rejects.toEqual(unreadable);
});

test('a held key still seals the last save after its business was let go', async () => {
  await lock.configure('shop');
  // Null means that there is no key to hold; a locked book throws instead, as seen below.
  expect(lock.holdKey()).toBeNull();
  await lock.setPin(PIN);
  const held = lock.holdKey();
  // The lock forgets its key here, yet the held one keeps working, so a save that is under way can
  // still be finished.
  lock.reset();
  const image = await held?.sealBytes('image', bytes);
  await lock.configure('shop');
  expect(() => lock.holdKey()).toThrow('The books are locked on this device');
  await lock.unlock(PIN);
  // If nothing had been held, image would be undefined and the comparison would fail.
  expect(image && (await lock.openBytes('image', image))).toEqual(bytes);
});

// Five characters are one short of the least length. 65 are too many, and they get the same code
// and message.
test.each(['12345', 'x'.repeat(65)])('a PIN of unfit length is refused: %s', async (pin) => {
  // The PIN is fit here; what is missing is a business to set it for.
  await expect(lock.setPin(PIN)).rejects.toEqual(refused('LOCK_SCOPE_REQUIRED'));
  await lock.configure('shop');
  await expect(lock.setPin(pin)).rejects.toEqual(
    refused('LOCK_PIN_TOO_SHORT', { message: 'Use at least 6 characters' }),
  );
});

describe('wrong PINs', () => {
  // Runs after the outer beforeEach, so each of these tests starts with a PIN that is set and a
  // locked book.
  beforeEach(async () => {
    await lock.configure('shop');
    await lock.setPin(PIN);
    lock.lock();
  });

  test('make the person wait longer and longer, in every tab and after a restart', async () => {
    const otherTab = createBookLock(platform.otherTab());
    await otherTab.configure('shop');
    // Four attempts are free, and they are counted across the tabs: two in each use them up, so
    // the next one in either tab brings a wait.
    for (const tab of [lock, otherTab, lock, otherTab]) {
      await expect(tab.unlock('wrong!')).rejects.toEqual(refused('LOCK_WRONG_PIN', { retryAt: null }));
    }
    // Makes one wrong attempt and expects a wait of this length, then lets it pass so that the
    // next attempt counts.
    const wait = async (ms: number) => {
      const retryAt = platform.clock.now() + ms;
      await expect(lock.unlock('wrong!')).rejects.toEqual(refused('LOCK_WRONG_PIN', { retryAt }));
      const restarted = createBookLock(platform.otherTab());
      await restarted.configure('shop');
      expect(restarted.status()).toMatchObject({ retryAt });
      // Even the right PIN is turned away during the wait. This try isn't counted as a failure, or
      // the next wait would be longer than 60 seconds.
      await expect(restarted.unlock(PIN)).rejects.toEqual(refused('LOCK_BACKOFF', { retryAt }));
      await platform.advance(ms);
    };
    await wait(30_000);
    await wait(60_000);

    expect(await otherTab.unlock(PIN)).toMatchObject({ failures: 0, retryAt: null });
    // The right PIN in the other tab has cleared the shared count, so this is a first failure
    // again and costs no wait.
    await expect(lock.unlock('wrong!')).rejects.toEqual(refused('LOCK_WRONG_PIN', { retryAt: null }));
  });

  test('never make the person wait longer than 512 minutes', async () => {
    for (let failures = 1; failures < 16; failures += 1) {
      await lock.unlock('wrong!').catch(() => {});
      // Advances by the longest wait each time, so that no attempt is turned away uncounted.
      await platform.advance(30_720_000);
    }
    expect(lock.status().failures).toBe(15);
    // The fifth failure costs 30 seconds and each further one doubles that. The fifteenth thus
    // comes to 30 s times 1024, which is 512 minutes, and the sixteenth stays there instead of
    // reaching 1024.
    await expect(lock.unlock('wrong!')).rejects.toMatchObject({ retryAt: platform.clock.now() + 30_720_000 });
  });

  test('make nobody wait longer when the device’s clock is set back', async () => {
    for (let failures = 1; failures <= 5; failures += 1) await lock.unlock('wrong!').catch(() => {});
    // The wait was to end at 09:00:30 on 2 March. Seen from a day earlier that would be more than
    // 24 hours away, but 30 seconds have to be enough.
    const yesterday = fakePlatform({ now: '2026-03-01T09:00:00.000Z' });
    lock = createBookLock(yesterday);
    await lock.configure('shop');
    await expect(lock.unlock(PIN)).rejects.toEqual(refused('LOCK_BACKOFF'));
    await yesterday.advance(30_000);
    expect(await lock.unlock(PIN)).toMatchObject({ locked: false });
  });

  test('are not tried before somebody asks, nor is the right one', async () => {
    const otherTab = createBookLock(platform.otherTab());
    await otherTab.configure('shop');
    // Preparing may work ahead on a typed PIN, but it must neither count a failure nor open the
    // book, even when the PIN is right.
    for (const typed of ['12345', '123456', 'wrong!', PIN]) lock.prepareUnlock(typed);
    expect(lock.status()).toMatchObject({ locked: true, failures: 0 });
    await expect(lock.unlock('wrong!')).rejects.toEqual(refused('LOCK_WRONG_PIN', { retryAt: null }));

    lock.prepareUnlock(PIN);
    await otherTab.unlock(PIN);
    await otherTab.setPin('918273');
    // This PIN was prepared while it was still right. The attempt has to be judged by the record
    // as it is now, not by what was prepared from the old one.
    await expect(lock.unlock(PIN)).rejects.toEqual(refused('LOCK_WRONG_PIN', { retryAt: null }));
    lock.prepareUnlock('918273');
    expect(await lock.unlock('918273')).toMatchObject({ locked: false, failures: 0 });
  });

  test('a long PIN costs no key for each of its letters', async () => {
    const long = `${PIN} and more`;
    // Setting another PIN needs an open book, and the beforeEach above has locked it.
    await lock.unlock(PIN);
    await lock.setPin(long);
    lock.lock();
    const makes = vi.spyOn(crypto.subtle, 'deriveKey');
    // Plays the typing: 6 to 15 characters make ten prefixes, for which two derived keys at most
    // are allowed, the unlocking included.
    for (let typed = 6; typed <= long.length; typed += 1) lock.prepareUnlock(long.slice(0, typed));
    expect(await lock.unlock(long)).toMatchObject({ locked: false });
    expect(makes.mock.calls.length).toBeLessThanOrEqual(2);
    // The spy sits on the global crypto object, which outlives this test.
    makes.mockRestore();
  });

  test('can’t be tried side by side', async () => {
    const tabs = await Promise.all(
      Array.from({ length: 8 }, async () => {
        const tab = createBookLock(platform.otherTab());
        await tab.configure('shop');
        return tab;
      }),
    );
    // The eight attempts start together. If each tab read the count before another had written it,
    // all would see zero; they have to take turns, so five are judged and the fifth sets the wait
    // that stops the other three.
    const tries = await Promise.all(tabs.map((tab) => tab.unlock('wrong!').catch(({ code }) => code)));
    expect(tries.filter((code) => code === 'LOCK_WRONG_PIN')).toHaveLength(5);
    expect(tries.filter((code) => code === 'LOCK_BACKOFF')).toHaveLength(3);
  });
});

describe('the key that sealed the book is never replaced', () => {
  test('by a tab that doesn’t know the PIN that another tab has set', async () => {
    // This tab reads the record before there is a PIN, so it believes that none is set.
    const otherTab = createBookLock(platform.otherTab());
    await otherTab.configure('shop');
    await lock.configure('shop');
    await lock.setPin(PIN);
    const value = await lock.seal('book', 1);
    // Before it writes, setPin has to look at the store again. It finds the PIN of the other tab,
    // takes over its locked state and leaves the key alone; a new key would make the sealed value
    // unreadable.
    await expect(otherTab.setPin('my own')).rejects.toEqual(refused('LOCK_LOCKED'));
    expect(otherTab.status()).toMatchObject({ mode: 'pin', locked: true });
    await otherTab.unlock(PIN);
    expect(await otherTab.open('book', value)).toBe(1);
  });

  test('when the lock record can’t be read', async () => {
    await lock.configure('shop');
    await lock.setPin(PIN);
    const value = await lock.seal('book', 1);

    const restarted = createBookLock(platform);
    const broken = breakStore();
    const unavailable = refused('LOCK_STORE_UNAVAILABLE');
    // A record that can't be read may well hold a PIN. The book counts as locked then, and setting
    // a new PIN is refused, because it could overwrite the key.
    await expect(restarted.whenOpen('shop')).rejects.toEqual(unavailable);
    expect(restarted.locked()).toBe(true);
    await expect(restarted.setPin('my own')).rejects.toEqual(unavailable);
    // The store works again, and the key that was there before still opens the value.
    broken.mockRestore();
    await restarted.configure('shop');
    await restarted.unlock(PIN);
    expect(await restarted.open('book', value)).toBe(1);
  });
});

test('a PIN that was given up in one tab isn’t brought back by another', async () => {
  // Two tabs with old knowledge of the PIN: one waits for it, and the other has the key in hand.
  const [asksForPin, isOpen] = [createBookLock(platform.otherTab()), createBookLock(platform.otherTab())];
  await lock.configure('shop');
  await lock.setPin(PIN);
  await asksForPin.configure('shop');
  await isOpen.configure('shop');
  await isOpen.unlock(PIN);
  await lock.discardPin('shop');

  // There is no record left to check the PIN against, so even a wrong one ends in a book without a
  // PIN.
  expect(await asksForPin.unlock('wrong!')).toMatchObject({ mode: 'none', locked: false });
  // This tab still holds a key but must not write it back to the store.
  expect(await isOpen.configure('shop')).toMatchObject({ mode: 'none', locked: false });
  expect(await lock.setPin('new one')).toMatchObject({ mode: 'pin', locked: false });
});

test('a browser without any indexed store has no PIN', async () => {
  // Differs from a store that fails: where there is no store, no PIN can have been kept, so the
  // book stays open. A PIN just can't be set.
  vi.stubGlobal('indexedDB', undefined);
  expect(await lock.configure('shop')).toMatchObject({ mode: 'none', locked: false });
  await expect(lock.setPin(PIN)).rejects.toEqual(refused('LOCK_STORE_UNAVAILABLE'));
  expect(lock.status()).toMatchObject({ mode: 'none' });
});

describe('whoever needs the book', () => {
  test('waits for the PIN', async () => {
    await lock.configure('shop');
    expect(await lock.whenOpen('shop')).toMatchObject({ locked: false });
    await lock.setPin(PIN);
    lock.lock();
    const opened = vi.fn();
    const opening = lock.whenOpen('shop').then(opened);
    // A failed attempt must leave the waiting one as it is, neither opening nor rejecting it.
    await lock.unlock('wrong!').catch(() => {});
    expect(opened).not.toHaveBeenCalled();
    await lock.unlock(PIN);
    await opening;
    expect(opened).toHaveBeenCalledWith(lock.status());
  });

  test('is told when the business was left first', async () => {
    await lock.configure('shop');
    await lock.setPin(PIN);
    lock.lock();
    const ended = refused('BOOK_LOCKED', { message: 'The session ended before the books were unlocked' });
    // The expectation is attached before the reset, so the rejection finds somebody to handle it.
    const waiting = expect(lock.whenOpen('shop')).rejects.toEqual(ended);
    // Gives whenOpen time to begin its wait; the reset then meets somebody who is really waiting.
    await platform.settle();
    lock.reset();
    await waiting;

    const overtaken = expect(lock.whenOpen('shop')).rejects.toEqual(ended);
    // Going over to another business ends the wait just as leaving does, with the same message.
    await lock.configure('other shop');
    await overtaken;
  });
});

test('every change is told to listeners and to the page', async () => {
  const heard: string[] = [];
  const stop = lock.onChange(({ mode, locked }) => heard.push(`${mode} ${locked}`));
  // Fails on each change, and neither the other listener nor the page may miss anything for it.
  lock.onChange(() => {
    throw new Error('A broken screen');
  });
  vi.spyOn(console, 'error').mockReturnValue();
  const onPage: boolean[] = [];
  listen(platform.page, 'zarlen:book-lock', ({ locked }) => onPage.push(locked));
  await lock.configure('shop');
  // The other book asks as well, and nothing has changed.
  await lock.configure('shop');
  await lock.setPin(PIN);
  lock.lock();
  await lock.configure('shop');
  await lock.unlock('wrong!').catch(() => {});
  await lock.unlock(PIN);
  lock.reset();
  stop();
  lock.lock();
  lock.reset();
  // Pin true stands here twice: once for the locking and once for the wrong attempt, which changes
  // the count of failures. The second and third configure add nothing.
  expect(heard).toEqual(['none false', 'pin false', 'pin true', 'pin true', 'pin false', 'none false']);
  // The page goes on hearing after stop, but the two calls that follow it add just one more false.
  expect(onPage).toEqual([false, false, true, true, false, false, false]);
});

describe('on a phone', () => {
  // One phone serves both tests, and so does the mock below, whose calls aren't cleared in
  // between. The test that expects exactly one call therefore has to run first.
  const { bridge, controls } = fakePhone();
  const deriveEncryptionKey = vi.fn(async (_name: string) => '0123456789abcdef'.repeat(4));

  beforeEach(async () => {
    // Undoes the failure that a test may have left on the shared phone.
    await controls.heal();
    vi.stubGlobal('DeviceBookEncryption', { deriveEncryptionKey });
    platform = fakePlatform({ phone: bridge });
    lock = createBookLock(platform);
  });

  test('the keystore holds the key until a PIN guards it, and the PIN outlives its record', async () => {
    // Both halves of the app may configure at the same time; they have to share one request for
    // the key, as the single call shows.
    const [status] = await Promise.all([lock.configure('shop'), lock.configure('shop')]);
    expect(status).toMatchObject({ mode: 'device', locked: false, atRest: 'sealed' });
    expect(deriveEncryptionKey.mock.calls).toEqual([['zarlenvault-shop']]);
    const value = await lock.seal('book', 1);
    // Setting the PIN keeps the key that the phone gave, so what was sealed before it still opens.
    await lock.setPin(PIN);
    expect(await lock.open('book', value)).toBe(1);

    // Takes the lock record away with the whole database. The restarted lock still has to ask for
    // the PIN, and not fall back to opening with the device's key alone.
    vi.stubGlobal('indexedDB', new IDBFactory());
    const restarted = createBookLock(platform);
    expect(await restarted.configure('shop')).toMatchObject({ mode: 'pin', locked: true });
    await restarted.unlock(PIN);
    expect(await restarted.open('book', value)).toBe(1);
  });

  test('a keystore that doesn’t answer leaves the book locked', async () => {
    await controls.fail('keystore busy');
    await expect(lock.configure('new shop')).rejects.toThrow('The keystore is busy');
    // Without an answer nobody knows how the book is guarded, so it counts as locked.
    expect(lock.locked()).toBe(true);
    await controls.heal();
    // A proper key from this mock has 64 characters. One that is too short is refused, not sealed
    // with.
    deriveEncryptionKey.mockResolvedValueOnce('short');
    await expect(lock.configure('new shop')).rejects.toEqual(refused('DEVICE_KEY_INVALID'));
    // The two failures leave nothing behind: the next call asks for the key anew and succeeds.
    expect(await lock.configure('new shop')).toMatchObject({ mode: 'device', locked: false });
  });
});
