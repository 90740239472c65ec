import type { Bytes } from '../../shared/book-lock.ts';
import { startWorker } from './start-worker.ts';

/** What a worker answers: nothing when it couldn't read. */
type Read = readonly ArrayBuffer[] | null;

/** Gives a large file in pieces of this size. To read it would keep a phone's page busy for seconds: a worker does so beside it. */
export async function readBeside(file: Blob, size: number): Promise<Bytes[]> {
  const pieces = await (globalThis.Worker
    ? askWorker(file, size).catch(() => readAll(file, size))
    : readAll(file, size));
  return pieces.map((piece) => new Uint8Array(piece));
}

/** Also runs in the worker, as text: it may use nothing but what every page has. */
async function readAll(file: Blob, size: number): Promise<ArrayBuffer[]> {
  const pieces: ArrayBuffer[] = [];
  for (let at = 0; at < file.size; at += size) pieces.push(await file.slice(at, at + size).arrayBuffer());
  return pieces;
}

function askWorker(file: Blob, size: number): Promise<readonly ArrayBuffer[]> {
  const script = `const read = ${readAll};
    onmessage = ({ data }) => read(...data).then((pieces) => postMessage(pieces, pieces), () => postMessage(null));`;
  const { worker, stop } = startWorker(script);
  const answer = new Promise<readonly ArrayBuffer[]>((resolve, reject) => {
    const fail = () => reject(new Error('The file could not be read'));
    worker.onmessage = ({ data }: MessageEvent<Read>) => (data ? resolve(data) : fail());
    worker.onerror = fail;
    worker.onmessageerror = fail;
    worker.postMessage([file, size]);
  });
  return answer.finally(stop);
}
