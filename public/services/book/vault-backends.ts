import { isRecord } from '../../../packages/shared/record.ts';
import { replaceFile } from '../../local/device-book-encryption.ts';
import { answerOf, indexedStore } from '../../platform/indexed-store.ts';
import { type AppFiles, isMissing } from '../../platform/phone-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import { toBase64 } from '../../shared/base64.ts';
import type { Bytes, SealedValue } from '../../shared/book-lock.ts';
import { listen } from '../../shared/events.ts';
import type { VaultBackend } from '../../shared/vault.ts';

/** What lies under a key: the snapshot itself, or its sealed form, which is Base64 where a place holds text only. */
export type VaultRecord = { saved_at: string } & (
  | { v: 1; payload: unknown }
  | { v: 2; sealed: SealedValue<string | Bytes> }
);

/** A place on this device that keeps a copy of each record. Any call may fail. */
export interface Backend {
  readonly name: VaultBackend;
  put(key: string, record: VaultRecord): Promise<void>;
  /** Undefined when there is no usable copy. A failure leaves open whether there is one. */
  get(key: string): Promise<VaultRecord | undefined>;
  /** There is a record. It isn't read for this. */
  has(key: string): Promise<boolean>;
  delete(key: string): Promise<void>;
}

/** Accepts a record at once and may write it later, unless it is told that no other place holds it. */
export interface LazyBackend extends Backend {
  put(key: string, record: VaultRecord, alone?: boolean): Promise<void>;
}

/** Writing a whole book to local storage blocks the page, so it happens only so often. */
const LS_MIN_INTERVAL_MS = 15_000;
const KV = 'kv';

/** The places that hold a whole book with ease, the preferred one first. */
export function durableBackends(platform: Platform): Backend[] {
  const files = platform.phone?.files;
  return [...(globalThis.indexedDB ? [indexedBackend(platform)] : []), ...(files ? [fileBackend(files)] : [])];
}

function indexedBackend({ timers }: Platform): Backend {
  const store = indexedStore(timers, { name: 'dodevav_vault', stores: { [KV]: {} } });
  /** A store that didn't open once is left alone: each try could hold up a save for seconds. */
  let opened: Promise<unknown> | undefined;

  async function transact<Result>(mode: 'readonly' | 'readwrite', work: (kv: IDBObjectStore) => IDBRequest<Result>) {
    opened ??= store.transact(KV, 'readonly', () => {});
    await opened;
    return store.transact(KV, mode, (transaction) => answerOf(work(transaction.objectStore(KV))));
  }

  return {
    name: 'indexeddb',
    put: async (key, record) => void (await transact('readwrite', (kv) => kv.put(record, key))),
    async get(key) {
      // Somebody waits for this book, so it is worth another try.
      opened = undefined;
      return readRecord(await transact('readonly', (kv) => kv.get(key)));
    },
    has: async (key) => (await transact('readonly', (kv) => kv.getKey(key))) !== undefined,
    delete: (key) => transact('readwrite', (kv) => kv.delete(key)),
  };
}

function fileBackend(files: AppFiles): Backend {
  const pathOf = (key: string) => `vault/${key}.json`;
  return {
    name: 'filesystem',
    put: (key, record) => replaceFile(files, pathOf(key), textOf(record)),
    async get(key) {
      try {
        return parseRecord(await files.read('DATA', pathOf(key)));
      } catch (error) {
        if (isMissing(error)) return undefined;
        throw error;
      }
    },
    has: async (key) => (await files.stat('DATA', pathOf(key))).size > 0,
    delete: (key) => files.delete('DATA', pathOf(key)),
  };
}

/** The copy from which the shell paints its first screen. */
export function localBackend({ clock, timers, storage: { local }, page }: Platform): LazyBackend {
  /** Accepted records that wait for their turn, as text. */
  const held = new Map<string, string>();
  let lastWrite = Number.NEGATIVE_INFINITY;
  let stopTimer: (() => void) | undefined;

  function write(key: string, text: string): void {
    held.delete(key);
    local.mustWrite(key, text);
    lastWrite = clock.elapsed();
  }

  function writeHeld(): void {
    stopTimer?.();
    stopTimer = undefined;
    for (const [key, text] of [...held]) {
      try {
        write(key, text);
      } catch {
        // Another place holds the new record. The old one here would be painted as today's books.
        local.remove(key);
      }
    }
  }

  listen(page, 'pagehide', writeHeld);
  listen(page, 'freeze', writeHeld);
  listen(page, 'visibilitychange', () => {
    if (page.document.visibilityState === 'hidden') writeHeld();
  });

  return {
    name: 'localstorage',
    async put(key, record, alone = false) {
      const text = textOf(record);
      const wait = lastWrite + LS_MIN_INTERVAL_MS - clock.elapsed();
      if (alone || wait <= 0) return write(key, text);
      held.set(key, text);
      stopTimer ??= timers.after(wait, writeHeld);
    },
    async get(key) {
      const text = local.read(key);
      if (text === undefined) throw new Error('Local storage refused');
      return text === null ? undefined : parseRecord(text);
    },
    has: async (key) => held.has(key) || Boolean(local.read(key)),
    async delete(key) {
      held.delete(key);
      local.remove(key);
    },
  };
}

function textOf(record: VaultRecord): string {
  if (!('sealed' in record) || typeof record.sealed.data === 'string') return JSON.stringify(record);
  return JSON.stringify({ ...record, sealed: { ...record.sealed, data: toBase64(record.sealed.data) } });
}

/** Half a record is none: nobody can bring the rest back. */
export function parseRecord(text: string): VaultRecord | undefined {
  try {
    return readRecord(JSON.parse(text));
  } catch {
    return undefined;
  }
}

function readRecord(value: unknown): VaultRecord | undefined {
  if (!isRecord(value) || !('payload' in value || 'sealed' in value)) return undefined;
  return { ...value, saved_at: String(value.saved_at ?? '') } as VaultRecord;
}
