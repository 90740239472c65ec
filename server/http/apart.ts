import { createWriteStream, statSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { parentPort, type Worker } from 'node:worker_threads';
import { createGzip } from 'node:zlib';
import { openSnapshot } from '../sqlite.ts';
import type { Tenant } from '../store/businesses.ts';
import { noteProgress } from '../store/progress.ts';
import { refusalOf } from './errors.ts';
import { piecesOf } from './json.ts';
import { Refusal } from './refusal.ts';
import type { ReadCall, Route } from './route.ts';

/** What goes to the other thread: the call without its book, which that thread opens itself. */
export interface AskedApart extends Omit<ReadCall, 'book' | 'tenant'> {
  readonly path: string;
  readonly file: string;
  readonly tenant: Omit<Tenant, 'book'>;
  readonly params: unknown;
  readonly query: unknown;
  /** Where the answer is to lie, packed, if it may be longer than memory should hold. */
  readonly packed?: string;
}

/** JSON in bytes, which change threads without being copied. */
type Answer = Uint8Array<ArrayBuffer>;
type Told = { readonly id: number } & (
  | { readonly json: Answer }
  | { readonly refusal: Pick<Refusal, keyof Refusal> }
  | { readonly done: number }
);

/** Runs the routes that are marked `apart`. */
export interface ReadsApart {
  read(asked: AskedApart): Promise<Buffer>;
  close(): Promise<unknown>;
}

/** How many long reads go on at once. One shop's backup must not keep the others from their reports. */
const MOST_THREADS = 3;
/** Whatever one business asks for at once, the others find a thread. */
const MOST_OF_ONE = 2;
/** A thread that has read whole books, in bytes, gives their memory back only by ending. */
const WHOLE_BOOKS = 32 * 1024 * 1024;
const CHUNK = 256 * 1024;
/** The books of years take a few minutes. What takes longer may never end, and three such would keep everybody from their reports. */
const LONGEST_MS = 15 * 60_000;

interface Asker {
  resolve(answer: Buffer): void;
  reject(error: unknown): void;
  tell(done: number): void;
  readonly isLong: boolean;
}

interface Thread {
  readonly worker: Worker;
  readonly waiting: Map<number, Asker>;
}

/** Runs long reads in threads of their own, which `start` gives; without it they run in this one. */
export function openReadsApart(routes: readonly Route[], start?: () => Worker, longestMs = LONGEST_MS): ReadsApart {
  const bytesOf = (json: Answer) => Buffer.from(json.buffer);
  if (!start) return { read: (asked) => readSnapshot(routes, asked, () => {}).then(bytesOf), close: async () => {} };
  const threads = new Set<Thread>();
  let last = 0;

  function open(worker: Worker): Thread {
    const thread: Thread = { worker, waiting: new Map() };
    threads.add(thread);
    worker.on('message', ({ id, ...told }: Told) => {
      const asker = thread.waiting.get(id);
      if ('done' in told) return asker?.tell(told.done);
      thread.waiting.delete(id);
      if ('refusal' in told) {
        const { status, code, message, details } = told.refusal;
        return asker?.reject(new Refusal(status, code, message, details));
      }
      asker?.resolve(bytesOf(told.json));
      if ((told.json.length < WHOLE_BOOKS && !asker?.isLong) || thread.waiting.size > 0) return;
      threads.delete(thread);
      void worker.terminate();
    });
    // For want of memory, for example.
    worker.on('error', (error) => giveUp(thread, error));
    return thread;
  }

  function giveUp(thread: Thread, error: unknown): void {
    threads.delete(thread);
    for (const { reject } of thread.waiting.values()) reject(error);
    void thread.worker.terminate();
  }

  // Whoever signs in first after a start would wait for a thread longer than for its answer.
  open(start());
  const inLine = openLines(MOST_OF_ONE);
  return {
    read: (asked) =>
      inLine(asked.tenant.id, () => {
        const [freest] = [...threads].sort((one, other) => one.waiting.size - other.waiting.size);
        // It keeps its thread for minutes, and others would wait until the next has started.
        const isLong = asked.packed !== undefined && statSync(asked.file).size > WHOLE_BOOKS;
        const isFree = (freest?.waiting.size === 0 && !isLong) || threads.size === MOST_THREADS;
        const thread = freest && isFree ? freest : open(start());
        last += 1;
        const id = last;
        const limit = setTimeout(() => giveUp(thread, new Error(`${asked.path} took too long.`)), longestMs).unref();
        const tell = (done: number) => noteProgress(asked.tenant.id, done);
        return new Promise<Buffer>((resolve, reject) => {
          thread.waiting.set(id, { resolve, reject, tell, isLong });
          thread.worker.postMessage({ id, asked });
        }).finally(() => {
          clearTimeout(limit);
          if (asked.packed) noteProgress(asked.tenant.id);
        });
      }),
    close: () => Promise.all([...threads].map(({ worker }) => worker.terminate())),
  };
}

/** Lets so many works of one business go on at once. Its others wait for those, and for nobody else's. */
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

/** What a thread for long reads does. */
export function answerApart(routes: readonly Route[]): void {
  parentPort?.on('message', async ({ id, asked }: { id: number; asked: AskedApart }) => {
    try {
      const json = await readSnapshot(routes, asked, (done) => parentPort?.postMessage({ id, done } satisfies Told));
      parentPort?.postMessage({ id, json } satisfies Told, [json.buffer]);
    } catch (error) {
      const { name, status, code, message, details } = refusalOf(error);
      if (status >= 500) console.error(error);
      parentPort?.postMessage({ id, refusal: { name, status, code, message, details } } satisfies Told);
    }
  });
}

/** Each piece that is packed takes a turn of its own, however short it is. */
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

async function readSnapshot(
  routes: readonly Route[],
  { path, file, tenant, packed, ...asked }: AskedApart,
  tell: (done: number) => void,
): Promise<Answer> {
  const route = routes.find((one) => one.apart && one.path === path);
  const handle = route?.handle as (call: object) => unknown;
  const book = openSnapshot(file);
  try {
    const value = await handle({ ...asked, book, tenant: { ...tenant, book }, tell });
    if (packed) {
      await pipeline(inChunks(piecesOf(value)), createGzip({ level: 3 }), createWriteStream(packed, { mode: 0o600 }));
      return new Uint8Array();
    }
    // A copy, for memory that it shares with others can't change threads.
    return new Uint8Array(Buffer.concat(Array.from(piecesOf(value), (text) => Buffer.from(text))));
  } finally {
    book.close();
  }
}
