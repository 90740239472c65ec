import { isRecord } from '../../../packages/shared/record.ts';
import { replaceFile } from '../../local/device-book-encryption.ts';
import { answerOf, indexedStore } from '../../platform/indexed-store.ts';
import { type AppFiles, isMissing } from '../../platform/phone-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import { toBase64 } from '../../shared/base64.ts';
import type { Bytes, SealedValue, StoredRecords } from '../../shared/book-lock.ts';
import { listen } from '../../shared/events.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { VaultBackend } from '../../shared/vault.ts';

/** What lies under a key: the snapshot itself, or its sealed form, which is Base64 where a place holds text only. */
export type VaultRecord = { saved_at: string } & (
  | { v: 1; payload: unknown }
  | { v: 2; sealed: SealedValue<string | Bytes> }
);

/** The parts that belong to a record, each a record of its own. */
export interface RecordParts {
  readonly names: readonly string[];
  /** Those that no place has yet. */
  readonly added: ReadonlySet<string>;
  /** Makes the records of some of them. A large book has hundreds, and together they take more memory than a phone has left. */
  make(names: readonly string[]): Promise<readonly (readonly [name: string, record: VaultRecord])[]>;
  /** Makes and stores some of them beside the page, where a browser can. After a failure some may be there. */
  storeBeside?(place: BrowserPlace, names: readonly string[]): Promise<void>;
}

/** Where workers find records by themselves. */
export type BrowserPlace = Pick<StoredRecords, 'database' | 'store'>;

/** The place has lost parts of a book, so it needs all of them. */
export class PartsGone extends Error {
  constructor() {
    super('Parts of the saved books are gone');
  }
}

/** A place on this device that keeps a copy of each record. Any call may fail. */
interface Place {
  readonly name: VaultBackend;
  /** Undefined when there is no usable copy. A failure leaves open whether there is one. */
  get(key: string): Promise<VaultRecord | undefined>;
  /** There is a record. It isn't read for this. */
  has(key: string): Promise<boolean>;
  /** Its parts go, too. */
  delete(key: string): Promise<void>;
}

/** One that holds a whole book with ease, also in parts. */
export interface Backend extends Place {
  /** Where workers find the parts by themselves, each under the key of its record and its name. */
  readonly stored?: BrowserPlace & {
    partsOf(key: string): Promise<readonly string[]>;
  };
  /** With `parts` it keeps these and no others; fails with `PartsGone`, and changes nothing, when one is missing. */
  put(key: string, record: VaultRecord, parts?: RecordParts): Promise<void>;
  /** One after the other as they are read, each with its own wait. */
  getParts(key: string, names: readonly string[]): Promise<VaultRecord | undefined>[];
}

/** One that accepts a record at once and may write it later, unless it is told that no other place holds it. */
export interface LazyBackend extends Place {
  put(key: string, record: VaultRecord, alone?: boolean): Promise<void>;
}

/** Writing a whole book to local storage blocks the page, so it happens only so often. */
const LS_MIN_INTERVAL_MS = 15_000;
const VAULT = 'dodevav_vault';
const KV = 'kv';
const PARTS_AT_ONCE = 8;
/** So many are worth a worker. */
const PARTS_BESIDE = 40;
/** Stands between the key of a record and the name of its part, where both make one file name. */
const PART = '.part.';

/** The preferred one first. */
export function durableBackends(platform: Platform): Backend[] {
  const files = platform.phone?.files;
  return [...(globalThis.indexedDB ? [indexedBackend(platform)] : []), ...(files ? [fileBackend(files)] : [])];
}

function indexedBackend({ timers }: Platform): Backend {
  const store = indexedStore(timers, { name: VAULT, stores: { [KV]: {} } });
  /** A store that didn't open once is left alone: each try could hold up a save for seconds. */
  let opened: Promise<unknown> | undefined;

  async function transact<Result>(mode: 'readonly' | 'readwrite', work: (kv: IDBObjectStore) => Promise<Result>) {
    opened ??= store.transact(KV, 'readonly', () => {});
    await opened;
    return store.transact(KV, mode, (transaction) => work(transaction.objectStore(KV)));
  }
  const ask = <Result>(work: (kv: IDBObjectStore) => IDBRequest<Result>) =>
    transact('readonly', (kv) => answerOf(work(kv)));

  return {
    name: 'indexeddb',
    stored: {
      ...PLACE,
      partsOf: async (key) => namesOf(await ask((kv) => kv.getAllKeys(partsOf(key)))),
    },
    async put(key, record, parts) {
      let added = [...(parts?.added ?? [])];
      if (added.length >= PARTS_BESIDE && parts?.storeBeside) added = await storeBeside(added, parts.storeBeside);
      // The page stands still while the browser takes a record: many go by turns, and count only with the last ones.
      for (; added.length > PARTS_AT_ONCE; added = added.slice(PARTS_AT_ONCE)) {
        const some = (await parts?.make(added.slice(0, PARTS_AT_ONCE))) ?? [];
        await transact('readwrite', async (kv) => {
          for (const [name, part] of some) kv.put(part, [key, name]);
        });
      }
      const last = (await parts?.make(added)) ?? [];
      await transact('readwrite', async (kv) => {
        const held = parts && answerOf(kv.getAllKeys(partsOf(key)));
        // Its failure is that of the transaction.
        held?.catch(() => {});
        // All at once: whoever waits for a sale waits for one answer. A missing part undoes them.
        for (const [name, part] of last) kv.put(part, [key, name]);
        kv.put(record, key);
        if (!held) return;
        // What was stored by turns may be gone again by now, with all that the browser has cleared.
        const added = new Set(last.map(([name]) => name));
        for (const name of outdated(namesOf(await held), { names: parts.names, added })) kv.delete([key, name]);
      });
    },
    // Asked for one by one, each would have to wait for the browser's other work.
    getParts: (key, names) => names.map(async (name) => readRecord(await ask((kv) => kv.get([key, name])))),
    async get(key) {
      // Somebody waits for this book, so it is worth another try.
      opened = undefined;
      return readRecord(await ask((kv) => kv.get(key)));
    },
    has: async (key) => (await ask((kv) => kv.getKey(key))) !== undefined,
    delete: (key) =>
      transact('readwrite', async (kv) => {
        kv.delete(partsOf(key));
        await answerOf(kv.delete(key));
      }),
  };
}

const PLACE: BrowserPlace = { database: VAULT, store: KV };

/** Gives those that are still to be stored: a browser may refuse to work beside the page, and what is wrong is told there. */
async function storeBeside(names: string[], store: NonNullable<RecordParts['storeBeside']>): Promise<string[]> {
  let left = names;
  try {
    for (; left.length > 0; left = left.slice(PARTS_BESIDE)) await store(PLACE, left.slice(0, PARTS_BESIDE));
  } catch (error) {
    console.warn('[store] parts of the books are sealed in the page:', messageOf(error));
  }
  return left;
}

const partsOf = (key: string) => IDBKeyRange.bound([key], [key, []]);
const namesOf = (places: readonly IDBValidKey[]) => places.map((place) => String((place as string[])[1]));

/** What a place holds beyond these parts. */
function outdated(held: readonly string[], { names, added }: Pick<RecordParts, 'names' | 'added'>): string[] {
  const [there, wanted] = [new Set(held), new Set(names)];
  if (names.some((name) => !there.has(name) && !added.has(name))) throw new PartsGone();
  return held.filter((name) => !wanted.has(name));
}

function fileBackend(files: AppFiles): Backend {
  const pathOf = (key: string) => `vault/${key}.json`;
  const partOf = (key: string, name: string) => pathOf(`${key}${PART}${name}`);

  async function read(path: string): Promise<VaultRecord | undefined> {
    try {
      return parseRecord(await files.read('DATA', path));
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  async function partsOf(key: string): Promise<string[]> {
    const [start, end] = [`${key}${PART}`, '.json'];
    const all = await files.list('DATA', 'vault').catch(() => []);
    return all
      .filter((file) => file.startsWith(start) && file.endsWith(end))
      .map((file) => file.slice(start.length, -end.length));
  }

  async function deleteParts(key: string, names: readonly string[]): Promise<void> {
    for (const name of names) await files.delete('DATA', partOf(key, name));
  }

  return {
    name: 'filesystem',
    async put(key, record, parts) {
      const old = parts ? outdated(await partsOf(key), parts) : [];
      for (const added of parts?.added ?? []) {
        for (const [name, part] of (await parts?.make([added])) ?? [])
          await replaceFile(files, partOf(key, name), textOf(part));
      }
      await replaceFile(files, pathOf(key), textOf(record));
      // The new record is stored and needs none of the old parts. If they can't be deleted, nothing is lost.
      await deleteParts(key, old).catch(() => {});
    },
    get: (key) => read(pathOf(key)),
    getParts: (key, names) => names.map((name) => read(partOf(key, name))),
    has: async (key) => (await files.stat('DATA', pathOf(key))).size > 0,
    async delete(key) {
      await files.delete('DATA', pathOf(key));
      await deleteParts(key, await partsOf(key));
    },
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
