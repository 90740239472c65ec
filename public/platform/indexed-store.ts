import { makeRoom } from './make-room.ts';
import type { Timers } from './platform.ts';

/** A database of the browser. It opens when it is first needed, once for all who use this object. */
export interface IndexedStore {
  /**
   * Runs the work in one transaction and gives back its result once all is on disk; a failure undoes everything. The
   * work may wait for `answerOf` its requests and for nothing else: the transaction would end under it.
   */
  transact<Result>(
    stores: string | string[],
    mode: 'readonly' | 'readwrite',
    work: (transaction: IDBTransaction) => Promise<Result> | Result,
  ): Promise<Result>;
}

export interface IndexedStoreOptions {
  name: string;
  /** The object stores by name, made together with the database. */
  stores: Readonly<Record<string, IDBObjectStoreParameters>>;
  /** The failure when another tab blocks the database or the browser gives no answer. */
  busy?: () => Error;
  /** Without it the books can't be opened. */
  isNeeded?: true;
  /** The message when the browser ends a transaction without saying why. */
  aborted?: string;
  /** Called when the database was closed from outside, as when somebody clears the browser's data under the open page. */
  lost?: () => void;
}

/**
 * In some private windows a browser answers neither yes nor no. Who can do without the database hears it soon; what nothing works
 * without is waited for as long as a slow phone may need while it starts.
 */
const [OPEN_LIMIT_MS, NEEDED_LIMIT_MS] = [5_000, 30_000];

export function indexedStore(timers: Timers, options: IndexedStoreOptions): IndexedStore {
  const { name, stores, busy = timedOut, aborted = 'IndexedDB write aborted', lost = () => {} } = options;
  const limitMs = options.isNeeded ? NEEDED_LIMIT_MS : OPEN_LIMIT_MS;
  let opening: Promise<IDBDatabase> | undefined;

  /** A failed or closed connection is forgotten, so that the next call tries again. */
  function connect(): Promise<IDBDatabase> {
    if (opening) return opening;
    const attempt = open();
    const forget = () => {
      if (opening === attempt) opening = undefined;
    };
    opening = attempt;
    attempt.then((database) => {
      database.onclose = () => {
        forget();
        lost();
      };
      database.onversionchange = () => {
        database.close();
        forget();
        lost();
      };
    }, forget);
    return attempt;
  }

  function open(): Promise<IDBDatabase> {
    return new Promise((resolve, reject) => {
      if (!globalThis.indexedDB) throw new Error('IndexedDB unavailable');
      const request = indexedDB.open(name, 1);
      let givenUp = false;
      const giveUp = () => {
        givenUp = true;
        reject(busy());
      };
      // A page that was held up hears of the time and of the answer at once, in any order: so it waits in two parts.
      let stopTimer = timers.after(limitMs / 2, () => {
        stopTimer = timers.after(limitMs / 2, giveUp);
      });
      request.onblocked = giveUp;
      request.onupgradeneeded = () => {
        if (givenUp) return request.transaction?.abort();
        for (const [store, parameters] of Object.entries(stores)) request.result.createObjectStore(store, parameters);
      };
      request.onsuccess = () => {
        stopTimer();
        if (givenUp) request.result.close();
        else resolve(request.result);
      };
      request.onerror = () => {
        stopTimer();
        reject(request.error ?? new Error('IndexedDB open failed'));
      };
    });
  }

  async function begin(stores: string | string[], mode: 'readonly' | 'readwrite'): Promise<IDBTransaction> {
    const database = await connect();
    try {
      return database.transaction(stores, mode, { durability: 'strict' });
    } catch {
      // Some browsers drop the connection of a page that slept, and tell nobody.
      opening = undefined;
      return (await connect()).transaction(stores, mode, { durability: 'strict' });
    }
  }

  return {
    async transact(stores, mode, work) {
      const transaction = await begin(stores, mode);
      const over = new AbortController();
      const ended = new Promise<void>((resolve, reject) => {
        const fail = () => reject(transaction.error ?? new Error(aborted));
        transaction.oncomplete = () => resolve();
        transaction.onabort = fail;
        // On a full disk the browser closes the database, and tells only one of the transactions under way.
        transaction.db.addEventListener('close', fail, { signal: over.signal });
      });
      // It is awaited only after the work. Should it fail before, the browser mustn't report an unhandled failure.
      ended.catch(() => {});
      try {
        const result = await work(transaction);
        await ended;
        return result;
      } catch (error) {
        undo(transaction);
        await ended.catch(() => {});
        // Whoever tries again then finds it.
        if ([error, transaction.error].some(isFull)) await makeRoom(timers);
        throw error;
      } finally {
        over.abort();
      }
    },
  };
}

/** The result of one request of a transaction. */
export function answerOf<Result>(request: IDBRequest<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

const isFull = (error: unknown) => error instanceof DOMException && error.name === 'QuotaExceededError';

const timedOut = () => new Error('IndexedDB open timed out');

function undo(transaction: IDBTransaction): void {
  try {
    transaction.abort();
  } catch {
    // It has ended by itself.
  }
}
