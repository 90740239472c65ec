import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { openSnapshot } from '../sqlite.ts';
import { piecesOf } from './json.ts';
import type { ReadCall, Route } from './route.ts';

/** A read as it is asked for. */
export interface AskedApart extends Omit<ReadCall, 'book'> {
  readonly path: string;
  readonly params: unknown;
  readonly query: unknown;
  readonly body?: unknown;
  /** Where the answer is to lie, packed, if it may be longer than memory should hold, and the file of the book. */
  readonly long?: { readonly packed: string; readonly file: string };
}

/** Answers what a read asks of the book as it is now. */
export type Answering = (question: never) => unknown;

interface ReadTerms {
  readonly answer?: Answering;
  /** Hears how far a long one is, up to 1. */
  readonly tell?: (done: number) => void;
}

/** Runs the routes that are marked `apart`, and gives their answer as JSON. */
export type ReadApart = (asked: AskedApart, terms?: ReadTerms) => Promise<Buffer>;

const CHUNK = 256 * 1024;

export const openReadApart =
  (routes: readonly Route[]): ReadApart =>
  async ({ path, long, tenant, ...asked }, { answer: ask = () => {}, tell = () => {} } = {}) => {
    const handle = routes.find((one) => one.apart && one.path === path)?.handle as (call: object) => unknown;
    const readFrom = (book: SqliteLike) => handle({ ...asked, book, tenant: { ...tenant, book }, tell, ask });
    // From the book that is open: to open it once more takes longer than most reads, and memory that the library gives back late.
    if (!long) return Buffer.concat(Array.from(piecesOf(await readFrom(tenant.book)), (text) => Buffer.from(text)));
    // Others write to the book while this goes on.
    const book = openSnapshot(long.file);
    try {
      const pieces = piecesOf(await readFrom(book));
      await pipeline(inChunks(pieces), createGzip({ level: 3 }), createWriteStream(long.packed, { mode: 0o600 }));
      return Buffer.alloc(0);
    } finally {
      book.close();
    }
  };

/** Runs at most so many works of one business at once. Further ones wait for those, but never for other businesses. */
export function openLines(most: number) {
  const lines = new Map<string, { atWork: number; readonly waiting: (() => void)[] }>();
  return async <T>(businessId: string, work: () => Promise<T>): Promise<T> => {
    const line = lines.get(businessId) ?? { atWork: 0, waiting: [] };
    lines.set(businessId, line);
    if (line.atWork === most) await new Promise<void>((begin) => line.waiting.push(begin));
    else line.atWork += 1;
    try {
      return await work();
    } finally {
      const next = line.waiting.shift();
      if (next) next();
      else line.atWork -= 1;
      if (line.atWork === 0) lines.delete(businessId);
    }
  };
}

/** Joins short pieces: each one that is packed takes a turn of its own, however short it is. */
function* inChunks(pieces: Iterable<string>): Generator<string> {
  let chunk = '';
  for (const piece of pieces) {
    chunk += piece;
    if (chunk.length < CHUNK) continue;
    yield chunk;
    chunk = '';
  }
  yield chunk;
}
