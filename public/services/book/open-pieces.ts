import { createPacking, type Packing } from '../../local/packing.ts';
import type { Bytes, SealedRun } from '../../shared/book-lock.ts';
import { sealedAs } from './book-lock-key.ts';
import { makeBeside } from './start-worker.ts';

interface Task {
  readonly algorithm: AesGcmParams;
  readonly start: number;
  readonly size: number;
  readonly isOfImage: boolean;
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
  const tasks = pieces.map(({ place, iv, size, isOfImage = false }): Task => {
    const task = { algorithm: sealedAs('image', place, iv), start, size, isOfImage };
    start += size;
    return task;
  });
  const work = { key, bytes, tasks };
  const opened = await (globalThis.Worker && bytes.size >= LEAST_FOR_WORKER
    ? makeBeside(openAll, work)
    : openAll(work, createPacking()));
  return opened.map((piece) => new Uint8Array(piece));
}

/** Also runs in the worker, as text: it may use nothing but what every page has. */
async function openAll({ key, bytes, tasks }: Work, { packPiece }: Packing): Promise<ArrayBuffer[]> {
  /** Many pieces are read at once, and not the whole book. */
  const AT_ONCE = 2 ** 23;
  const opened: ArrayBuffer[] = [];
  let sealed = new ArrayBuffer(0);
  let from = 0;
  for (const { algorithm, start, size, isOfImage } of tasks) {
    if (start + size > from + sealed.byteLength) {
      from = start;
      sealed = await bytes.slice(from, from + Math.max(size, AT_ONCE)).arrayBuffer();
    }
    const piece = await crypto.subtle.decrypt(algorithm, key, new Uint8Array(sealed, start - from, size));
    opened.push(isOfImage ? packPiece(new Uint8Array(piece)).buffer : piece);
  }
  return opened;
}
