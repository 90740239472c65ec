import { CodedError } from '../../../packages/shared/coded-error.ts';
import type { Platform } from '../../platform/platform.ts';
import { toBase64 } from '../../shared/base64.ts';
import { type BookLock, type BookLockStatus, MIN_PIN } from '../../shared/book-lock.ts';
import { send } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { importBookKey, unwrapKey, wrapKey } from './book-lock-key.ts';
import { createLockRecords, type LockRecord, type LockRecords, PinRefused } from './book-lock-record.ts';
import { heldKey, openImage, openValue } from './held-key.ts';
import { openPieces } from './open-pieces.ts';
import { dropAhead, openAhead, openRecords } from './open-records.ts';
import { createTypedPin, type TypedPin } from './typed-pin.ts';

/** The business whose book is selected. Selecting another one makes a new object, so that late answers find out. */
interface Selection {
  readonly scope: string;
  mode: BookLockStatus['mode'];
  key: CryptoKey | null;
  record: LockRecord | null;
  configuring: Promise<BookLockStatus> | null;
  /** Everybody has heard how its book is kept. */
  isTold: boolean;
  readonly typed: TypedPin;
  /** Why the lock couldn't be read. Nobody knows then whether the book has a key, so it counts as locked. */
  unreadable: unknown;
}

const MAX_PIN = 64;
/** A browser that clears its data refuses to write for a moment. */
const CLEARING_MS = [100, 400, 2_000, 10_000];

/** What a wrong PIN costs, and how long the next one has to wait, is settled in `book-lock-record.ts`. */
export function createBookLock(platform: Platform): BookLock {
  const { clock, random, page, phone } = platform;
  const records = createLockRecords(platform, () => void putRecordBack());
  const listeners = new Set<(status: BookLockStatus) => void>();
  let selected: Selection | null = null;
  let isPuttingBack = false;

  const sealing = () => isSealing(selected);
  const locked = () => isLocked(selected);
  const status = () => statusOf(selected);

  function notify(): BookLockStatus {
    const now = status();
    for (const listener of [...listeners]) {
      try {
        listener(now);
      } catch (error) {
        console.error('[lock] A listener failed', error);
      }
    }
    send(page, 'zarlen:book-lock', now);
    return now;
  }

  /** A call for the business that is just being configured joins in: two first calls would make a phone two keys. */
  async function configure(scope: string): Promise<BookLockStatus> {
    if (!scope) throw scopeRequired();
    if (selected?.scope !== scope) selected = select(scope);
    const own = selected;
    own.configuring ??= readMode(own).finally(() => {
      own.configuring = null;
    });
    return own.configuring;
  }

  async function readMode(own: Selection): Promise<BookLockStatus> {
    const known = own.record;
    const before = own.isTold && JSON.stringify(status());
    try {
      const record = await records.read(own.scope);
      if (selected !== own) return status();
      // Another tab has set a new PIN: it must be entered here too.
      if (record && record.pin.data !== own.record?.pin.data) own.key = null;
      // One that is gone was taken away in another tab, unless it was set only while this was being read.
      if (record || own.record === known) own.record = record;
      if (own.record) {
        own.mode = 'pin';
      } else {
        const key = await deviceKey(platform, own.scope);
        if (selected !== own) return status();
        own.mode = key ? 'device' : 'none';
        own.key = key;
      }
      own.unreadable = null;
    } catch (error) {
      if (!own.key) own.unreadable = error;
      throw error;
    }
    own.isTold = true;
    // Each of the two books asks, on a slow line one long after the other. What stays as it was is no news, which would close
    // what somebody has opened by now.
    return JSON.stringify(status()) === before ? status() : notify();
  }

  /** The open book is saved again after the browser's data was cleared. Without the record of its PIN nothing would open it. */
  async function putRecordBack(): Promise<void> {
    const { key, record } = selected ?? {};
    if (!key || !record || isPuttingBack) return;
    isPuttingBack = true;
    await putBack(records, record, platform.timers);
    isPuttingBack = false;
  }

  async function unlock(pin: string): Promise<BookLockStatus> {
    const own = selected;
    if (own?.unreadable) throw own.unreadable;
    if (!own?.record) throw new CodedError('LOCK_NOT_SET', 'No PIN is set for this shop');
    requireCrypto();
    const pinKeyFor = own.typed.take();
    const record = await records.countAttempt(own.record);
    if (!record) return selectAgain(own.scope);
    const key = await pinKeyFor(pin, record.pin)
      .then((made) => unwrapKey(record.pin, made, own.scope))
      .catch(() => null);
    if (key) {
      openAhead(key);
      await records.forgetFailures(own.scope);
    }
    if (selected !== own) throw new CodedError('LOCK_SCOPE_CHANGED', 'The shop changed while unlocking');
    if (!key) {
      own.record = record;
      notify();
      throw new PinRefused('LOCK_WRONG_PIN', 'That PIN is not correct', record.retryAt);
    }
    own.record = { ...record, failures: 0, retryAt: 0 };
    own.key = key;
    return notify();
  }

  function prepareUnlock(pin: string): void {
    const own = selected;
    if (!own?.record || !locked() || !globalThis.crypto?.subtle) return;
    own.typed.note(pin, pin.length >= MIN_PIN);
  }

  async function setPin(pin: string): Promise<BookLockStatus> {
    while (selected?.configuring) await selected.configuring.catch(() => {});
    const own = selected;
    if (!own) throw scopeRequired();
    if (own.unreadable) throw own.unreadable;
    if (typeof pin !== 'string' || pin.length < MIN_PIN || pin.length > MAX_PIN) {
      throw new CodedError('LOCK_PIN_TOO_SHORT', `Use at least ${MIN_PIN} characters`);
    }
    if (locked()) throw unlockFirst();
    requireCrypto();
    const known = own.record;
    const key = own.key ?? (await importBookKey(random.bytes(32)));
    const record: LockRecord = {
      v: 1,
      scope: own.scope,
      pin: await wrapKey(key, pin, own.scope, random),
      failures: 0,
      retryAt: 0,
      created_at: clock.iso(),
    };
    if (!(await records.replace(known, record))) {
      if (selected === own) await configure(own.scope);
      throw unlockFirst();
    }
    if (selected !== own) throw new CodedError('LOCK_SCOPE_CHANGED', 'The shop changed while setting the PIN');
    Object.assign(own, { record, key, mode: 'pin' } satisfies Partial<Selection>);
    return notify();
  }

  async function discardPin(scope: string): Promise<void> {
    await records.remove(scope);
    await selectAgain(scope);
  }

  /** The PIN has gone, and with it all that was known of it. */
  async function selectAgain(scope: string): Promise<BookLockStatus> {
    if (selected?.scope !== scope) return status();
    selected = null;
    return configure(scope);
  }

  function whenOpen(scope: string): Promise<BookLockStatus> {
    return new Promise((resolve, reject) => {
      const look = (now: BookLockStatus) => {
        if (now.scope === scope && now.locked) return listeners.add(look);
        listeners.delete(look);
        if (now.scope === scope) return resolve(now);
        reject(new CodedError('BOOK_LOCKED', 'The session ended before the books were unlocked'));
      };
      configure(scope).then(() => look(status()), reject);
    });
  }

  function bookKey(): CryptoKey {
    if (!selected?.key) throw new CodedError('BOOK_LOCKED', 'The books are locked on this device');
    return selected.key;
  }

  return {
    configure,
    prepareUnlock,
    unlock,
    setPin,
    discardPin,
    lock() {
      dropAhead();
      if (selected) selected.key = null;
      return notify();
    },
    reset() {
      // On a new page there was no business yet, and to tell everybody takes a phone long.
      if (!selected) return;
      selected = null;
      notify();
    },
    ...sealsWith(bookKey, random),
    holdKey() {
      if (!sealing() && !locked()) return null;
      return heldKey(bookKey(), random);
    },
    whenOpen,
    status,
    sealing,
    persistAllowed: () => phone !== null || sealing(),
    // A record that can't be read may be there: whoever opens the books hears why they stay closed.
    persistAllowedFor: async (scope) => phone !== null || (await records.read(scope).catch(() => true)) !== null,
    locked,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    MIN_PIN,
  };
}

export const installBookLock = (platform: Platform) => publish('ZarlenBookLock', createBookLock(platform));

type Seals = Pick<BookLock, 'seal' | 'open' | 'sealBytes' | 'openBytes' | 'openRuns' | 'openRecords'>;

/** Seals and opens what is stored on the device. Refuses while the books are locked. */
function sealsWith(bookKey: () => CryptoKey, random: Platform['random']): Seals {
  return {
    async seal(storageKey, value) {
      const sealed = await heldKey(bookKey(), random).sealJson(
        storageKey,
        new TextEncoder().encode(JSON.stringify(value)),
      );
      return { ...sealed, data: toBase64(sealed.data) };
    },
    open: async (storageKey, sealed) => openValue(bookKey(), storageKey, sealed),
    sealBytes: async (storageKey, bytes) => heldKey(bookKey(), random).sealBytes(storageKey, bytes),
    openBytes: async (storageKey, sealed) => openImage(bookKey(), storageKey, sealed),
    async openRuns(runs) {
      const key = bookKey();
      return (await Promise.all(runs.map((run) => openPieces(key, run)))).flat();
    },
    openRecords: (stored) => openRecords(bookKey(), stored),
  };
}

function select(scope: string): Selection {
  const selection: Selection = {
    scope,
    mode: 'none',
    key: null,
    record: null,
    configuring: null,
    isTold: false,
    typed: createTypedPin(() => selection.record?.pin),
    unreadable: null,
  };
  return selection;
}

const scopeRequired = () => new CodedError('LOCK_SCOPE_REQUIRED', 'A signed-in shop is required');
const unlockFirst = () => new CodedError('LOCK_LOCKED', 'Unlock before changing the PIN');

function requireCrypto(): void {
  if (globalThis.crypto?.subtle) return;
  throw new CodedError('CRYPTO_UNAVAILABLE', 'Web Crypto is unavailable on this device');
}

const isSealing = (selected: Selection | null) => selected !== null && selected.mode !== 'none';
const isLocked = (selected: Selection | null) =>
  Boolean(selected?.unreadable || (isSealing(selected) && !selected?.key));

const statusOf = (selected: Selection | null): BookLockStatus => ({
  scope: selected?.scope ?? null,
  mode: selected?.mode ?? 'none',
  locked: isLocked(selected),
  retryAt: selected?.record?.retryAt || null,
  failures: selected?.record?.failures ?? 0,
  atRest: isSealing(selected) ? 'sealed' : 'readable',
});

async function putBack(records: LockRecords, record: LockRecord, timers: Platform['timers']): Promise<void> {
  for (const pause of CLEARING_MS) {
    await timers.wait(pause);
    const isBack = await records.putBack(record).then(
      () => true,
      () => false,
    );
    if (isBack) return;
  }
  console.warn('[lock] The record of the PIN may be gone, and could not be put back');
}

/** Null where there is no keystore. */
async function deviceKey({ phone }: Platform, scope: string): Promise<CryptoKey | null> {
  const encryption = globalThis.DeviceBookEncryption;
  if (!phone?.secureStorage || !encryption) return null;
  requireCrypto();
  const text = await encryption.deriveEncryptionKey(`zarlenvault-${scope}`);
  if (!/^[0-9a-f]{64}$/i.test(text)) throw new CodedError('DEVICE_KEY_INVALID', 'The device key is not 256 bits');
  const byte = (_: unknown, at: number) => Number.parseInt(text.slice(2 * at, 2 * at + 2), 16);
  return importBookKey(Uint8Array.from({ length: 32 }, byte));
}
