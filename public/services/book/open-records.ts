import { bytesInAscii } from '../../../packages/shared/in-ascii.ts';
import type { Bytes, StoredRecords } from '../../shared/book-lock.ts';
import { labelOf } from './book-lock-key.ts';
import { startWorker } from './start-worker.ts';

type Store = Pick<StoredRecords, 'database' | 'store'>;

interface Task {
  readonly number: number;
  readonly at: IDBValidKey;
  readonly label: string;
}

/** What a worker is asked: to open records, or to have them ready, sealed as they are, until it gets the key. */
type Work = Store & ({ readonly places: readonly IDBValidKey[] } | { readonly key: CryptoKey; readonly tasks: Task[] });

interface Sealed {
  readonly sealed: { readonly iv: string; readonly data: BufferSource };
}

/** What some records hold, as JSON; nothing when one could not be read. */
type Answer = readonly { readonly number: number; readonly json: ArrayBuffer }[] | null;

interface Reader extends ReturnType<typeof startWorker> {
  /** Never ends well: the worker has broken down, perhaps before anybody asked it. */
  readonly failed: Promise<never>;
  /** What it has read, or is about to. */
  readonly held: ReadonlySet<string>;
}

const WORKERS = 3;

interface Ahead {
  readonly stored: StoredRecords;
  readonly readers: readonly Reader[];
  /** The JSON of each record by its place, once there is the key. */
  readonly opened?: ReadonlyMap<string, Promise<Bytes>>;
}

/** What is read before anybody asks for it. */
let ahead: Ahead | undefined;

/** Reads sealed records while somebody still types the PIN. Each is found by its place alone, and never changes there. */
export function readAhead(stored: StoredRecords): void {
  dropAhead();
  const { database, store, records } = stored;
  const readers = Array.from({ length: Math.min(WORKERS, records.length) }, (_, first) => {
    const places = records.filter((_record, at) => at % WORKERS === first).map(({ at }) => at);
    const reader = startReader(new Set(places.map(String)));
    reader.worker.postMessage({ database, store, places } satisfies Work);
    return reader;
  });
  ahead = { stored, readers };
}

/** The PIN was right: what was read is opened while the page still makes itself ready. */
export function openAhead(key: CryptoKey): void {
  if (!ahead || ahead.opened) return;
  const { stored, readers } = ahead;
  const texts = openWith(readers, key, stored);
  // Whoever awaits one hears of its failure. Without this, the browser would report it as unhandled before that.
  for (const text of texts) text.catch(() => {});
  const opened = new Map(stored.records.map(({ at }, number) => [String(at), texts[number] as Promise<Bytes>]));
  ahead = { stored, readers, opened };
}

export function dropAhead(): void {
  for (const { stop } of ahead?.readers ?? []) stop();
  ahead = undefined;
}

/**
 * Reads sealed records, and gives the JSON of each as soon as it is there. Workers do it, while the page goes on. It takes over
 * their bytes at no cost, and makes rows of JSON several times faster than it would take over the rows.
 */
export function openRecords(key: CryptoKey, stored: StoredRecords): Promise<Bytes>[] {
  const { readers = [], opened } = ahead ?? {};
  ahead = undefined;
  const missing = stored.records.filter(({ at }) => !opened?.has(String(at)));
  const others = openWith(opened ? [] : readers, key, { ...stored, records: missing }).values();
  return stored.records.map(({ at }) => opened?.get(String(at)) ?? (others.next().value as Promise<Bytes>));
}

/** Opens records in workers. One that a worker has read already is opened by that worker. */
function openWith(
  held: readonly Reader[],
  key: CryptoKey,
  { database, store, records }: StoredRecords,
): Promise<Bytes>[] {
  const readers = [...held];
  while (readers.length < Math.min(WORKERS, records.length)) readers.push(startReader());
  const tasks = readers.map((): Task[] => []);
  for (const [number, { at, place }] of records.entries()) {
    const holder = readers.findIndex((reader) => reader.held.has(String(at)));
    tasks[holder < 0 ? number % readers.length : holder]?.push({ number, at, label: labelOf('value', place) });
  }
  const answers: Promise<Bytes>[] = [];
  for (const [at, reader] of readers.entries()) {
    const own = tasks[at] ?? [];
    const texts = textsOf(reader, { database, store, key, tasks: own });
    for (const [place, { number }] of own.entries()) answers[number] = texts[place] as Promise<Bytes>;
  }
  return answers;
}

function textsOf({ worker, stop, failed }: Reader, work: Work & { readonly tasks: readonly Task[] }): Promise<Bytes>[] {
  const waiting = new Map<number, (json: Bytes) => void>();
  const texts = work.tasks.map(({ number }) => new Promise<Bytes>((resolve) => waiting.set(number, resolve)));
  const refused = new Promise<never>((_, reject) => {
    worker.onmessage = ({ data }: MessageEvent<Answer>) => {
      for (const { number, json } of data ?? []) {
        waiting.get(number)?.(new Uint8Array(json));
        waiting.delete(number);
      }
      if (data && waiting.size > 0) return;
      stop();
      if (!data) reject(notOpened());
    };
  });
  if (waiting.size === 0) stop();
  else worker.postMessage(work);
  return texts.map((text) => Promise.race([text, refused, failed]));
}

function startReader(held: ReadonlySet<string> = new Set()): Reader {
  const script = `const read = (${reader})((answer) => postMessage(answer, answer ? answer.map(({ json }) => json) : []), ${bytesInAscii});
    onmessage = ({ data }) => read(data);`;
  const { worker, stop } = startWorker(script);
  const failed = new Promise<never>((_, reject) => {
    const fail = () => {
      stop();
      reject(notOpened());
    };
    worker.onerror = fail;
    worker.onmessageerror = fail;
  });
  failed.catch(() => {});
  return { worker, stop, failed, held };
}

const notOpened = () => new Error('The records did not open');

/** Runs in the worker, as text: it may use nothing but what every page has. */
function reader(tell: (answer: Answer) => void, asAscii: typeof bytesInAscii): (work: Work) => void {
  /** Each answer costs the page a moment, and so does a large one. */
  const ANSWER_BYTES = 2 ** 18;
  const held = new Map<string, Promise<Sealed | undefined>>();
  let opening: Promise<IDBDatabase> | undefined;

  const open = (name: string) =>
    new Promise<IDBDatabase>((resolve, reject) => {
      const asking = indexedDB.open(name);
      asking.onerror = reject;
      // The database was there a moment ago. If it has gone since, no empty one is made in its place.
      asking.onupgradeneeded = () => asking.transaction?.abort();
      asking.onsuccess = () => {
        const { result } = asking;
        result.onversionchange = () => result.close();
        resolve(result);
      };
    });

  function read({ database, store }: Store, places: readonly IDBValidKey[]): void {
    const missing = places.filter((at) => !held.has(String(at)));
    if (missing.length === 0) return;
    opening ??= open(database);
    const reading = opening.then((opened) => {
      const records = opened.transaction(store).objectStore(store);
      return missing.map((at) => {
        const asking = records.get(at);
        return new Promise<Sealed>((resolve, reject) => {
          asking.onsuccess = () => resolve(asking.result);
          asking.onerror = reject;
        });
      });
    });
    for (const [number, at] of missing.entries()) {
      const record = reading.then((records) => records[number]);
      held.set(String(at), record);
    }
  }

  return (work) => {
    if ('places' in work) return read(work, work.places);
    const { key, tasks } = work;
    const places = tasks.map(({ at }) => at);
    read(work, places);
    let bytes = 0;
    let opened: { number: number; json: ArrayBuffer }[] = [];
    // One after the other: the page begins with the first, while the next are opened.
    const openAll = async () => {
      for (const task of tasks) {
        const { number, at, label } = task;
        const record = await held.get(String(at));
        held.delete(String(at));
        if (!record) return tell(null);
        const { iv, data } = record.sealed;
        const start = Uint8Array.from(atob(iv), (letter) => letter.charCodeAt(0));
        const algorithm = { name: 'AES-GCM', iv: start, additionalData: new TextEncoder().encode(label) };
        const found = await crypto.subtle.decrypt(algorithm, key, data);
        // Books of older releases hold other letters. The page reads ASCII in a third of the time, and a tap waits that much less.
        const json = asAscii(new Uint8Array(found)).buffer;
        opened.push({ number, json });
        bytes += json.byteLength;
        if (task !== tasks.at(-1) && bytes < ANSWER_BYTES) continue;
        tell(opened);
        opened = [];
        bytes = 0;
      }
    };
    openAll().catch(() => tell(null));
  };
}
