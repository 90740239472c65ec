import { answerOf, indexedStore } from '../../platform/indexed-store.ts';
import type { Platform } from '../../platform/platform.ts';
import { type OwnerSnapshot, ownerSnapshot, signedIn } from '../../shared/owner-snapshot.ts';

/** A record that only its owner's key opens, and only under the key of the record for which it was sealed. */
export interface SealedRecord {
  /** The owner's scope, a vertical bar and the name of the record. */
  key: string;
  scope: string;
  iv: Uint8Array<ArrayBuffer>;
  cipher: ArrayBuffer;
}

/**
 * Unfinished work of the people who sign in on this device, each person's under a key of their own. The browser keeps
 * the keys and never gives out their bytes.
 */
export interface SealedStore<Row extends SealedRecord> {
  /** Encrypts the text for a record, which the caller stores in `transact`. Makes the owner's key where there is none. */
  seal(scope: string, name: string, text: string): Promise<SealedRecord>;
  /** Decrypts a record and gives its text to `read`. */
  open<Value>(record: Row, read: (text: string) => Value | Promise<Value>): Promise<Value>;
  /** One transaction on the records; see `IndexedStore`. */
  transact<Result>(
    mode: 'readonly' | 'readwrite',
    work: (records: IDBObjectStore) => Promise<Result> | Result,
  ): Promise<Result>;
}

export interface SealedStoreOptions<Row extends SealedRecord> {
  database: string;
  /** The object store of the records. */
  records: string;
  /** Whether somebody still needs the record. A new key, which it would not survive, is refused then. */
  isLive(record: Row): boolean;
  errors: {
    /** The database is blocked or doesn't answer. */
    busy(): Error;
    /** There are records, but their key is gone. */
    keyMissing(): Error;
    /** The record doesn't decrypt, or `read` refused its text. */
    unreadable(cause: unknown): Error;
    /** The message when the browser ends a transaction without saying why. */
    aborted: string;
  };
}

const KEYS = 'keys';

export function createSealedStore<Row extends SealedRecord>(
  { timers, random }: Pick<Platform, 'timers' | 'random'>,
  { database: name, records, isLive, errors }: SealedStoreOptions<Row>,
): SealedStore<Row> {
  const stores = { [KEYS]: {}, [records]: { keyPath: 'key' } };
  const database = indexedStore(timers, { name, stores, busy: errors.busy, aborted: errors.aborted });

  const storedKey = (scope: string) =>
    database.transact(KEYS, 'readonly', (transaction) => readKey(transaction.objectStore(KEYS), scope));

  async function newKey(scope: string): Promise<CryptoKey> {
    const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
    return database.transact([KEYS, records], 'readwrite', async (transaction) => {
      const keys = transaction.objectStore(KEYS);
      // Another tab may have made one meanwhile.
      const theirs = await readKey(keys, scope);
      if (theirs) return theirs;
      const rows: Row[] = await answerOf(transaction.objectStore(records).getAll());
      const own = rows.filter((row) => row.scope === scope);
      if (own.some(isLive)) throw errors.keyMissing();
      for (const { key } of own) transaction.objectStore(records).delete(key);
      keys.put(made, scope);
      return made;
    });
  }

  return {
    async seal(scope, name, text) {
      const key = `${scope}|${name}`;
      const ownerKey = (await storedKey(scope)) ?? (await newKey(scope));
      const iv = random.bytes(12);
      const cipher = await crypto.subtle.encrypt(sealedFor(key, iv), ownerKey, new TextEncoder().encode(text));
      return { key, scope, iv, cipher };
    },
    async open({ key, scope, iv, cipher }, read) {
      const ownerKey = await storedKey(scope);
      if (!ownerKey) throw errors.keyMissing();
      try {
        const plain = await crypto.subtle.decrypt(sealedFor(key, iv), ownerKey, cipher);
        return await read(new TextDecoder().decode(plain));
      } catch (cause) {
        throw errors.unreadable(cause);
      }
    },
    transact: (mode, work) => database.transact(records, mode, (transaction) => work(transaction.objectStore(records))),
  };
}

export interface RecordOwner {
  tenantId: string;
  userId: string;
  scope: string;
  /** Holds while the same sign-in is on the page. */
  session: OwnerSnapshot;
}

/** The person and business whose records may be read now; null when nobody is signed in. */
export function recordOwner(): RecordOwner | null {
  const { tenantId, userId } = globalThis.ZarlenTenantSession?.context() ?? {};
  if (!tenantId || !userId) return null;
  return {
    tenantId,
    userId,
    scope: JSON.stringify([tenantId, userId]),
    session: ownerSnapshot(signedIn),
  };
}

const readKey = (keys: IDBObjectStore, scope: string) => answerOf<CryptoKey | undefined>(keys.get(scope));

/** The record's key goes into the seal, so that a copy under another key or of another person doesn't open. */
const sealedFor = (key: string, iv: Uint8Array<ArrayBuffer>): AesGcmParams => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(key),
});
