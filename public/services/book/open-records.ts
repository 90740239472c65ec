import type { StoredRecords } from '../../shared/book-lock.ts';
import { labelOf } from './book-lock-key.ts';
import { startWorker } from './start-worker.ts';

interface Task {
  readonly number: number;
  readonly at: IDBValidKey;
  readonly additionalData: BufferSource;
}

interface Work extends Pick<StoredRecords, 'database' | 'store'> {
  readonly key: CryptoKey;
  readonly tasks: readonly Task[];
}

/**
 * What one record holds, as JSON: the page makes rows of a text several times faster than it takes them over from a worker.
 * Nothing when one could not be read.
 */
type Answer = { readonly number: number; readonly json: string } | null;

const WORKERS = 3;

/** Reads sealed records, and gives the JSON of each as soon as it is there. Workers do it, while the page goes on. */
export function openRecords(key: CryptoKey, { database, store, records }: StoredRecords): Promise<string>[] {
  const tasks = records.map(({ at, place }, number) => ({ number, at, additionalData: labelOf('value', place) }));
  const answers: Promise<string>[] = [];
  for (let first = 0; first < Math.min(WORKERS, tasks.length); first += 1) {
    const own = tasks.filter(({ number }) => number % WORKERS === first);
    const texts = textsOf({ key, database, store, tasks: own });
    for (const [at, { number }] of own.entries()) answers[number] = texts[at] as Promise<string>;
  }
  return answers;
}

function textsOf(work: Work): Promise<string>[] {
  const waiting = new Map<number, (json: string) => void>();
  const texts = work.tasks.map(({ number }) => new Promise<string>((resolve) => waiting.set(number, resolve)));
  const failed = new Promise<never>((_, reject) => {
    const script = `const read = ${readAll}; onmessage = ({ data }) => read(data, postMessage);`;
    const { worker, stop } = startWorker(script);
    const fail = () => {
      stop();
      reject(new Error('The records did not open'));
    };
    worker.onerror = fail;
    worker.onmessageerror = fail;
    worker.onmessage = ({ data }: MessageEvent<Answer>) => {
      if (!data) return fail();
      waiting.get(data.number)?.(data.json);
      waiting.delete(data.number);
      if (waiting.size === 0) stop();
    };
    worker.postMessage(work);
  });
  return texts.map((text) => Promise.race([text, failed]));
}

/** Runs in the worker, as text: it may use nothing but what every page has. */
function readAll({ key, database, store, tasks }: Work, tell: (answer: Answer) => void): void {
  const fail = () => tell(null);
  const opening = indexedDB.open(database);
  opening.onerror = fail;
  // It was there a moment ago.
  opening.onupgradeneeded = () => opening.transaction?.abort();
  opening.onsuccess = () => {
    const records = opening.result.transaction(store).objectStore(store);
    for (const { number, at, additionalData } of tasks) {
      const asking = records.get(at);
      asking.onerror = fail;
      asking.onsuccess = async () => {
        try {
          const { iv, data } = asking.result.sealed;
          const start = Uint8Array.from(atob(iv), (letter) => letter.charCodeAt(0));
          const json = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: start, additionalData }, key, data);
          tell({ number, json: new TextDecoder().decode(json) });
        } catch {
          fail();
        }
      };
    }
  };
}
