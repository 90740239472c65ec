import type { Bytes, StoredRecords } from '../../shared/book-lock.ts';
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
  readonly answerBytes: number;
}

/** What some records hold, as JSON; nothing when one could not be read. */
type Answer = readonly { readonly number: number; readonly json: ArrayBuffer }[] | null;

const WORKERS = 3;
/** Each answer costs the page a moment, and so does a large one. */
const ANSWER_BYTES = 2 ** 18;

/**
 * Reads sealed records, and gives the JSON of each as soon as it is there. Workers do it, while the page goes on. It takes over
 * their bytes at no cost, and makes rows of JSON several times faster than it would take over the rows.
 */
export function openRecords(key: CryptoKey, { database, store, records }: StoredRecords): Promise<Bytes>[] {
  const tasks = records.map(({ at, place }, number) => ({ number, at, additionalData: labelOf('value', place) }));
  const answers: Promise<Bytes>[] = [];
  for (let first = 0; first < Math.min(WORKERS, tasks.length); first += 1) {
    const own = tasks.filter(({ number }) => number % WORKERS === first);
    const texts = textsOf({ key, database, store, tasks: own, answerBytes: ANSWER_BYTES });
    for (const [at, { number }] of own.entries()) answers[number] = texts[at] as Promise<Bytes>;
  }
  return answers;
}

function textsOf(work: Work): Promise<Bytes>[] {
  const waiting = new Map<number, (json: Bytes) => void>();
  const texts = work.tasks.map(({ number }) => new Promise<Bytes>((resolve) => waiting.set(number, resolve)));
  const failed = new Promise<never>((_, reject) => {
    const script = `const read = ${readAll};
      onmessage = ({ data }) => read(data, (answer) => postMessage(answer, answer ? answer.map(({ json }) => json) : []));`;
    const { worker, stop } = startWorker(script);
    const fail = () => {
      stop();
      reject(new Error('The records did not open'));
    };
    worker.onerror = fail;
    worker.onmessageerror = fail;
    worker.onmessage = ({ data }: MessageEvent<Answer>) => {
      if (!data) return fail();
      for (const { number, json } of data) {
        waiting.get(number)?.(new Uint8Array(json));
        waiting.delete(number);
      }
      if (waiting.size === 0) stop();
    };
    worker.postMessage(work);
  });
  return texts.map((text) => Promise.race([text, failed]));
}

/** Runs in the worker, as text: it may use nothing but what every page has. */
function readAll({ key, database, store, tasks, answerBytes }: Work, tell: (answer: Answer) => void): void {
  let left = tasks.length;
  let bytes = 0;
  let opened: { number: number; json: ArrayBuffer }[] = [];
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
          opened.push({ number, json });
          bytes += json.byteLength;
          left -= 1;
          if (left > 0 && bytes < answerBytes) return;
          tell(opened);
          opened = [];
          bytes = 0;
        } catch {
          fail();
        }
      };
    }
  };
}
