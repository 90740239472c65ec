import { answerOf } from '../../platform/indexed-store.ts';

/** The stores that hold records of the business; the others are the database's own. */
export const RECORD_STORES = ['invoices', 'bills', 'transactions', 'accounts', 'contacts', 'payments'] as const;
const STORES = [...RECORD_STORES, 'outbox', 'conflicts'] as const;

export type LegacyStoreName = (typeof STORES)[number];

export interface LegacyRecord {
  readonly id: string;
  readonly tenant_id?: string;
  readonly created_at?: string;
  /** The record is as the server has it. */
  readonly _synced?: boolean;
  /** The record was written on this device. */
  readonly _localChange?: boolean;
  readonly [field: string]: unknown;
}

const INDEXES = { tenantId: 'tenant_id', createdAt: 'created_at' } as const;

/**
 * The older store of one business, which some screens still read. Documents are created in the device book, never here.
 * It belongs to the session in which it was made: after that, everything that is asked of it fails.
 */
export class LegacyLocalDatabase {
  readonly dbName: string;
  /** Fails when the browser can't open the database. */
  readonly ready: Promise<void>;
  db: IDBDatabase | null = null;
  readonly #tenantId: string;
  readonly #generation: number | undefined;

  constructor(baseName = 'dodevav_pro', version = 1) {
    const session = globalThis.ZarlenTenantSession;
    const tenantId = session?.context()?.tenantId;
    if (!tenantId) throw new Error('Sign in to keep books on this device');
    this.#tenantId = tenantId;
    this.#generation = session?.generation();
    this.dbName = `${baseName}:${encodeURIComponent(tenantId)}`;
    this.ready = openDatabase(this.dbName, version).then((database) => {
      this.db = database;
    });
    // Every operation tells of it.
    this.ready.catch(() => {});
  }

  async get(store: LegacyStoreName, id: string): Promise<LegacyRecord | undefined> {
    return answerOf((await this.#begin(store, 'readonly')).get(id));
  }

  async query(store: LegacyStoreName, indexName: keyof typeof INDEXES, value: IDBValidKey): Promise<LegacyRecord[]> {
    return answerOf((await this.#begin(store, 'readonly')).index(indexName).getAll(value));
  }

  /** In the order of their ids. */
  async getAll(store: LegacyStoreName): Promise<LegacyRecord[]> {
    return answerOf((await this.#begin(store, 'readonly')).getAll());
  }

  /** Keeps what was written on this device, which the server doesn't have yet. */
  async put(store: LegacyStoreName, record: LegacyRecord): Promise<IDBValidKey> {
    const marked = { ...record, _synced: false, _localChange: true };
    return answerOf((await this.#begin(store, 'readwrite')).put(marked));
  }

  async delete(store: LegacyStoreName, id: string): Promise<void> {
    await answerOf((await this.#begin(store, 'readwrite')).delete(id));
  }

  /** Keeps what came from the server: all of it or nothing. */
  async bulkPut(store: LegacyStoreName, records: readonly LegacyRecord[]): Promise<void> {
    const open = await this.#begin(store, 'readwrite');
    const { transaction } = open;
    const stored = new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(transaction.error ?? new Error(`Saving to ${store} was aborted`));
    });
    try {
      for (const record of records) open.put({ ...record, _synced: true });
    } catch (error) {
      transaction.abort();
      await stored.catch(() => {});
      throw error;
    }
    await stored;
  }

  async clear(store: LegacyStoreName): Promise<void> {
    await answerOf((await this.#begin(store, 'readwrite')).clear());
  }

  close(): void {
    this.db?.close();
  }

  assertSession(): void {
    const session = globalThis.ZarlenTenantSession;
    if (session?.generation() === this.#generation && session?.context()?.tenantId === this.#tenantId) return;
    throw new Error('Offline store belongs to a previous session');
  }

  async #begin(store: LegacyStoreName, mode: IDBTransactionMode): Promise<IDBObjectStore> {
    await this.ready;
    this.assertSession();
    if (!this.db) throw new Error('IndexedDB unavailable');
    return this.db.transaction(store, mode).objectStore(store);
  }
}

async function openDatabase(name: string, version: number): Promise<IDBDatabase> {
  try {
    const request = indexedDB.open(name, version);
    request.onupgradeneeded = () => createStores(request.result);
    return await answerOf(request);
  } catch (cause) {
    throw new Error('Failed to initialize IndexedDB', { cause });
  }
}

function createStores(database: IDBDatabase): void {
  for (const name of STORES) {
    if (database.objectStoreNames.contains(name)) continue;
    const store = database.createObjectStore(name, { keyPath: 'id' });
    for (const [index, field] of Object.entries(INDEXES)) store.createIndex(index, field);
  }
}
