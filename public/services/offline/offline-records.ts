import { answerOf, indexedStore } from '../../platform/indexed-store.ts';
import type { Platform } from '../../platform/platform.ts';
import type { SealedValue } from '../../shared/book-lock.ts';

/** How this device may keep something of the business now. `memory`: until the page closes. */
export type Keeping = 'sealed' | 'plain' | 'memory' | 'none';

/**
 * What a device keeps of the server's screens, under keys that begin with their owner. The book lock decides at every
 * call how it is kept, and what it doesn't let us read now is as good as absent.
 */
export interface OfflineRecords<Payload, Note extends object = object> {
  /** Replaces the record. The note stands beside the payload and is never sealed. */
  put(key: string, payload: Payload, note: Note): Promise<void>;
  get(key: string): Promise<OfflineRecord<Payload, Note> | undefined>;
  /** The payloads whose keys begin so, in no order. */
  list(prefix: string): Promise<Payload[]>;
  /** The payloads that lie in the page's memory, and go with it. */
  remembered(prefix: string): Payload[];
  remove(key: string): Promise<void>;
  /** One transaction on what is on disk, sealed or not. */
  transact<Result>(work: (records: IDBObjectStore) => Promise<Result> | Result): Promise<Result>;
  /** Removes everything, whoever owns it. */
  clear(): Promise<void>;
}

export type OfflineRecord<Payload, Note> = Note & { readonly payload: Payload };

type StoredRecord<Payload, Note> = Note & { readonly payload?: Payload; readonly sealed?: SealedValue };

interface OfflineRecordsOptions {
  database: string;
  store: string;
  /** Stands before the key in the seal, so that no record opens as one of another kind. */
  seal: string;
}

export function createOfflineRecords<Payload, Note extends object = object>(
  { timers }: Pick<Platform, 'timers'>,
  { database: name, store, seal }: OfflineRecordsOptions,
): OfflineRecords<Payload, Note> {
  const database = indexedStore(timers, { name, stores: { [store]: {} } });
  const memory = new Map<string, OfflineRecord<Payload, Note>>();

  const transact: OfflineRecords<Payload, Note>['transact'] = (work) =>
    database.transact(store, 'readwrite', (transaction) => work(transaction.objectStore(store)));

  async function open(key: string, record: StoredRecord<Payload, Note>): Promise<Payload | undefined> {
    // What was written before the device began to seal is no longer trusted.
    if (!record.sealed) return keeping() === 'plain' ? record.payload : undefined;
    const opened = await globalThis.ZarlenBookLock?.open(`${seal}|${key}`, record.sealed).catch(() => undefined);
    return opened as Payload | undefined;
  }

  async function listStored(prefix: string): Promise<(readonly [key: string, payload: Payload])[]> {
    const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`);
    const [keys, records] = await database.transact(store, 'readonly', (transaction) => {
      const own = transaction.objectStore(store);
      return Promise.all([answerOf(own.getAllKeys(range)), answerOf<StoredRecord<Payload, Note>[]>(own.getAll(range))]);
    });
    const opened = await Promise.all(records.map((record, at) => open(String(keys[at]), record)));
    return opened.flatMap((payload, at) => (payload === undefined ? [] : [[String(keys[at]), payload] as const]));
  }

  return {
    async put(key, payload, note) {
      const lock = globalThis.ZarlenBookLock;
      const how = keeping();
      if (how === 'none') throw new Error('The books are locked on this device');
      const own = structuredClone(payload);
      if (how === 'memory') return void memory.set(key, { ...note, payload: own });
      const sealed = how === 'sealed' && (await lock?.seal(`${seal}|${key}`, own));
      await transact((records) => void records.put(sealed ? { ...note, sealed } : { ...note, payload: own }, key));
      // A PIN was set meanwhile, and this is the newer one.
      memory.delete(key);
    },
    async get(key) {
      if (keeping() === 'none') return undefined;
      const remembered = memory.get(key);
      if (remembered) return structuredClone(remembered);
      if (keeping() === 'memory') return undefined;
      const record: StoredRecord<Payload, Note> | undefined = await database.transact(
        store,
        'readonly',
        (transaction) => answerOf(transaction.objectStore(store).get(key)),
      );
      const payload = record && (await open(key, record));
      return payload === undefined || !record ? undefined : { ...record, payload };
    },
    async list(prefix) {
      if (keeping() === 'none') return [];
      const stored = keeping() === 'memory' ? [] : await listStored(prefix);
      const inMemory = [...memory].flatMap(([key, { payload }]) =>
        key.startsWith(prefix) ? [[key, structuredClone(payload)] as const] : [],
      );
      return [...new Map([...stored, ...inMemory]).values()];
    },
    remembered: (prefix) => [...memory].flatMap(([key, { payload }]) => (key.startsWith(prefix) ? [payload] : [])),
    async remove(key) {
      memory.delete(key);
      if (keeping() !== 'memory') await transact((records) => void records.delete(key));
    },
    transact,
    async clear() {
      memory.clear();
      await transact((records) => void records.clear());
    },
  };
}

export function keeping(): Keeping {
  const lock = globalThis.ZarlenBookLock;
  const business = globalThis.ZarlenTenantSession?.context()?.tenantId;
  if (!recordsOwner() || lock?.locked()) return 'none';
  if (!lock) return 'plain';
  const { scope } = lock.status();
  if (scope !== null && scope !== business) return 'none';
  // Before the lock of the business was read, nobody knows whether there is a key.
  if (scope === null || !lock.persistAllowed()) return 'memory';
  return lock.sealing() ? 'sealed' : 'plain';
}

/** The signed-in person in the signed-in business, as the keys of their records begin; null when nobody is signed in. */
export function recordsOwner(): string | null {
  const { tenantId, userId } = globalThis.ZarlenTenantSession?.context() ?? {};
  return tenantId && userId ? `${tenantId}|${userId}` : null;
}
