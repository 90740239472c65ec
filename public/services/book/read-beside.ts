import type { Bytes } from '../../shared/book-lock.ts';
import { makeBeside } from './start-worker.ts';

interface Reading {
  readonly file: Blob;
  readonly size: number;
}

/** Gives a large file in pieces of this size. To read it would keep a phone's page busy for seconds: a worker does so beside it. */
export async function readBeside(file: Blob, size: number): Promise<Bytes[]> {
  const reading = { file, size };
  const pieces = await (globalThis.Worker
    ? makeBeside(readAll, reading).catch(() => readAll(reading))
    : readAll(reading));
  return pieces.map((piece) => new Uint8Array(piece));
}

/** Also runs in the worker, as text: it may use nothing but what every page has. */
async function readAll({ file, size }: Reading): Promise<ArrayBuffer[]> {
  const pieces: ArrayBuffer[] = [];
  for (let at = 0; at < file.size; at += size) pieces.push(await file.slice(at, at + size).arrayBuffer());
  return pieces;
}
