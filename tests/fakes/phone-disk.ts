/** What a phone keeps when the application is closed. */
export interface PhoneDisk {
  /**
   * Gives `undefined` for a name that isn't there.
   */
  get(name: string): Promise<unknown>;
  set(name: string, value: unknown): Promise<void>;
  delete(name: string): Promise<void>;
  names(): Promise<string[]>;
}

export function memoryDisk(): PhoneDisk {
  const values = new Map<string, unknown>();
  return {
    get: async (name) => values.get(name),
    set: async (name, value) => void values.set(name, value),
    delete: async (name) => void values.delete(name),
    names: async () => [...values.keys()],
  };
}

const STORE = 'disk';

/** Lies in the browser, so that a reloaded page finds the phone as it left it. */
export function indexedDisk(name = 'test-phone'): PhoneDisk {
  // Opened at the first use and shared by all later ones.
  let opening: Promise<IDBDatabase> | undefined;
  const open = () =>
    new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open(name, 1);
      // Runs when the database is new. The store has no key path, so `put` is given the key as
      // well.
      request.onupgradeneeded = () => request.result.createObjectStore(STORE);
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });

  async function ask<T>(work: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    opening ??= open();
    // The connection is awaited before the transaction begins, because a transaction without a
    // request closes by itself. `work` must therefore make its request at once.
    const transaction = (await opening).transaction(STORE, 'readwrite');
    return new Promise((resolve, reject) => {
      const request = work(transaction.objectStore(STORE));
      // Waits for the whole transaction and not just for the request, so a `set` that has returned
      // is found after a reload.
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error);
    });
  }

  return {
    get: (key) => ask((store) => store.get(key)),
    set: async (key, value) => void (await ask((store) => store.put(value, key))),
    delete: (key) => ask((store) => store.delete(key)),
    names: async () => (await ask((store) => store.getAllKeys())).map(String),
  };
}
