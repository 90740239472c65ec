import type { Bytes, SealedRun } from '../../shared/book-lock.ts';
import { sealedAs } from './book-lock-key.ts';
import { makeBeside } from './start-worker.ts';

interface Task {
  readonly algorithm: AesGcmParams;
  readonly start: number;
  readonly size: number;
}

interface Work {
  readonly key: CryptoKey;
  readonly bytes: Blob;
  readonly tasks: readonly Task[];
}

/** Less is opened sooner than a worker has started. */
const LEAST_FOR_WORKER = 4 * 2 ** 20;

/**
 * Opens the pieces of a run, in their order. Browsers read into the page and decrypt there in the very turn in which they are
 * asked, and a large book would hold up the page for seconds: workers do both beside it.
 */
export async function openPieces(key: CryptoKey, { bytes, pieces }: SealedRun): Promise<Bytes[]> {
  let start = 0;
  const tasks = pieces.map(({ place, iv, size }): Task => {
    const task = { algorithm: sealedAs('image', place, iv), start, size };
    start += size;
    return task;
  });
  const work = { key, bytes, tasks };
  const opened = await (globalThis.Worker && bytes.size >= LEAST_FOR_WORKER
    ? makeBeside(openAll, work)
    : openAll(work));
  return opened.map((piece) => new Uint8Array(piece));
}

/** Also runs in the worker, as text: it may use nothing but what every page has. */
async function openAll({ key, bytes, tasks }: Work): Promise<ArrayBuffer[]> {
  const sealed = await bytes.arrayBuffer();
  const opened: ArrayBuffer[] = [];
  for (const { algorithm, start, size } of tasks) {
    opened.push(await crypto.subtle.decrypt(algorithm, key, new Uint8Array(sealed, start, size)));
  }
  return opened;
}
