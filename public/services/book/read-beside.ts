import { createPacking, type Packing } from '../../local/packing.ts';
import type { Bytes } from '../../shared/book-lock.ts';
import { makeBeside } from './start-worker.ts';

interface Reading {
  readonly file: Blob;
  readonly size: number;
}

/** Less is read sooner than further workers have started. */
const LEAST_FOR_WORKER = 16 * 2 ** 20;
const WORKERS = 3;

/**
 * Gives the file of a book in pieces of this size, as `BookFile` appends them. To read it would keep a phone's page busy for seconds:
 * workers do so beside it, and nobody ever has all of it unpacked.
 */
export async function readBeside(file: Blob, size: number): Promise<Bytes[]> {
  const count = Math.min(WORKERS, Math.ceil(file.size / LEAST_FOR_WORKER));
  const share = size * Math.ceil(file.size / count / size);
  const readings = Array.from({ length: count }, (_, at) => ({ file: file.slice(at * share, (at + 1) * share), size }));
  const read = (reading: Reading) => readAll(reading, createPacking());
  const pieces = await Promise.all(
    readings.map((reading) =>
      globalThis.Worker ? makeBeside(readAll, reading).catch(() => read(reading)) : read(reading),
    ),
  );
  return pieces.flat().map((piece) => new Uint8Array(piece));
}

/** Also runs in the worker, as text: it may use nothing but what every page has. */
async function readAll({ file, size }: Reading, { packPiece }: Packing): Promise<ArrayBuffer[]> {
  const pieces: ArrayBuffer[] = [];
  for (let at = 0; at < file.size; at += size) {
    pieces.push(packPiece(new Uint8Array(await file.slice(at, at + size).arrayBuffer())).buffer);
  }
  return pieces;
}
