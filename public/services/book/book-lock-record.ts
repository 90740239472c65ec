import { CodedError } from '../../../packages/shared/coded-error.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { answerOf, indexedStore } from '../../platform/indexed-store.ts';
import { isMissing, type SecureStorage } from '../../platform/phone-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import type { WrappedKey } from './book-lock-key.ts';

/** What this device keeps of the lock of a business that has a PIN. */
export interface LockRecord {
  v: 1;
  scope: string;
  pin: WrappedKey;
  /** Wrong PINs since the last correct one, over all tabs. */
  failures: number;
  /** Milliseconds since 1970 before which no PIN is tried; 0 when none. */
  retryAt: number;
  created_at: string;
}

/** The lock records of this device, which all tabs share. */
export interface LockRecords {
  /** Null when there is none. A failure leaves open whether there is one. */
  read(scope: string): Promise<LockRecord | null>;
  /**
   * Counts an attempt as a wrong one before it is made, so that tabs can't guess side by side, and gives the record as
   * it then is. Refuses while the person has to wait. Null when the PIN has been taken away: the known record would bring
   * it back.
   */
  countAttempt(known: LockRecord): Promise<LockRecord | null>;
  /** After a correct PIN. */
  forgetFailures(scope: string): Promise<void>;
  /** False when the stored key isn't the known one: replacing it would lose all that it has sealed. */
  replace(known: LockRecord | null, record: LockRecord): Promise<boolean>;
  /** Writes the record only where none lies. */
  putBack(record: LockRecord): Promise<void>;
  /** The keystore's copy goes first: it would bring the record back. */
  remove(scope: string): Promise<void>;
}

/** A refusal with the time from which the next PIN is tried. */
export class PinRefused extends CodedError {
  readonly retryAt: number | null;

  constructor(code: 'LOCK_WRONG_PIN' | 'LOCK_BACKOFF', message: string, retryAt: number) {
    super(code, message);
    this.retryAt = retryAt || null;
  }
}

const LOCKS = 'locks';
const FREE_ATTEMPTS = 5;
const FIRST_WAIT_MS = 30_000;
const MAX_DOUBLINGS = 10;

/** `lost`: called when the records may have been cleared away under the open page. */
export function createLockRecords({ clock, timers, phone }: Platform, lost: () => void): LockRecords {
  const store = indexedStore(timers, { name: 'dodevav_lock', stores: { [LOCKS]: {} }, isNeeded: true, lost });

  async function transact<Result>(mode: 'readonly' | 'readwrite', work: (locks: IDBObjectStore) => Promise<Result>) {
    try {
      return await store.transact(LOCKS, mode, (transaction) => work(transaction.objectStore(LOCKS)));
    } catch (error) {
      if (error instanceof CodedError) throw error;
      throw new CodedError('LOCK_STORE_UNAVAILABLE', error instanceof Error ? error.message : 'IndexedDB open failed');
    }
  }

  /**
   * On a phone the PIN guards a key that the keystore gives to the application at any time. So the keystore holds the
   * record too: a book whose record was lost from the store still asks for its PIN.
   */
  async function copyToKeystore(record: LockRecord): Promise<void> {
    try {
      await phone?.secureStorage?.set(keystoreName(record.scope), JSON.stringify(record));
    } catch (error) {
      console.warn('[lock] The keystore took no copy of the lock record', error);
    }
  }

  async function restore(scope: string): Promise<LockRecord | null> {
    const text = phone?.secureStorage && (await readEntry(phone.secureStorage, keystoreName(scope)));
    if (!text) return null;
    const record: LockRecord = JSON.parse(text);
    await transact('readwrite', async (locks) => void locks.put(record, scope));
    return record;
  }

  function counted(record: LockRecord): { record: LockRecord; mustWait: boolean } {
    const now = clock.now();
    const { failures } = record;
    // The device's clock may have been set back since.
    const retryAt = Math.min(record.retryAt, now + waitAfter(failures));
    if (now < retryAt) return { record: { ...record, retryAt }, mustWait: true };
    const wait = waitAfter(failures + 1);
    return { record: { ...record, failures: failures + 1, retryAt: wait && now + wait }, mustWait: false };
  }

  return {
    async read(scope) {
      const record = globalThis.indexedDB ? await transact('readonly', (locks) => recordIn(locks, scope)) : null;
      if (!record) return restore(scope);
      void copyToKeystore(record);
      return record;
    },
    async countAttempt(known) {
      const attempt = transact('readwrite', async (locks) => {
        const stored = await recordIn(locks, known.scope);
        if (!stored) return null;
        const result = counted(stored);
        locks.put(result.record, known.scope);
        return result;
      });
      // A full device must not keep the person out: this tab counts for itself.
      const result = await attempt.catch(() => counted(known));
      if (!result) return null;
      const { record, mustWait } = result;
      if (!mustWait) return record;
      throw new PinRefused('LOCK_BACKOFF', 'Too many wrong PINs. Try again later.', record.retryAt);
    },
    async forgetFailures(scope) {
      try {
        await transact('readwrite', async (locks) => {
          const record = await recordIn(locks, scope);
          if (record) locks.put({ ...record, failures: 0, retryAt: 0 }, scope);
        });
      } catch (error) {
        console.warn('[lock] The count of wrong PINs could not be reset', error);
      }
    },
    async replace(known, record) {
      const replaced = await transact('readwrite', async (locks) => {
        const stored = await recordIn(locks, record.scope);
        if (stored && stored.pin.data !== known?.pin.data) return false;
        locks.put(record, record.scope);
        return true;
      });
      if (replaced) await copyToKeystore(record);
      return replaced;
    },
    putBack: (record) =>
      transact('readwrite', async (locks) => {
        if (!(await recordIn(locks, record.scope))) locks.put(record, record.scope);
      }),
    async remove(scope) {
      await phone?.secureStorage?.set(keystoreName(scope), '');
      await transact('readwrite', async (locks) => void locks.delete(scope));
    },
  };
}

function waitAfter(failures: number): number {
  const doublings = Math.min(failures - FREE_ATTEMPTS, MAX_DOUBLINGS);
  return doublings < 0 ? 0 : FIRST_WAIT_MS * 2 ** doublings;
}

async function recordIn(locks: IDBObjectStore, scope: string): Promise<LockRecord | null> {
  const record: unknown = await answerOf(locks.get(scope));
  return isRecord(record) && isRecord(record.pin) ? (record as unknown as LockRecord) : null;
}

const keystoreName = (scope: string) => `book_lock_${scope}`;

async function readEntry(storage: SecureStorage, name: string): Promise<string | null> {
  try {
    return await storage.get(name);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}
