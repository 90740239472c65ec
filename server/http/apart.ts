import { createWriteStream, statSync } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { MessageChannel, type MessagePort, parentPort, receiveMessageOnPort, type Worker } from 'node:worker_threads';
import { createGzip } from 'node:zlib';
import { endThread } from '../end-thread.ts';
import { openSnapshot } from '../sqlite.ts';
import type { Tenant } from '../store/businesses.ts';
import { refusalOf } from './errors.ts';
import { piecesOf } from './json.ts';
import { needAsker, Refusal } from './refusal.ts';
import type { ReadCall, Route } from './route.ts';

/** What goes to the other thread: the call without its book, which that thread opens itself. */
export interface AskedApart extends Omit<ReadCall, 'book' | 'tenant'> {
  readonly path: string;
  readonly file: string;
  readonly tenant: Omit<Tenant, 'book'>;
  readonly params: unknown;
  readonly query: unknown;
  readonly body?: unknown;
  /** Where the answer is to lie, packed, if it may be longer than memory should hold. */
  readonly packed?: string;
}

/** JSON in bytes, which change threads without being copied. */
type Answer = Uint8Array<ArrayBuffer>;
type Refused = { readonly refusal: Pick<Refusal, keyof Refusal> };
type Told = { readonly id: number } & (
  | { readonly begun: true }
  | { readonly json: Answer }
  | Refused
  | { readonly done: number }
  | { readonly question: unknown; readonly port: MessagePort; readonly isAnswered: Int32Array<SharedArrayBuffer> }
);

/** Answers in the thread that posts what a read asks of it. */
export type Answering = (question: never) => unknown;

interface ReadTerms {
  readonly answer?: Answering;
  /** Whether nobody waits for it any more. */
  readonly isGone?: () => boolean;
  /** Hears how far a long one is, up to 1. */
  readonly tell?: (done: number) => void;
}

/** Runs the routes that are marked `apart`. */
export interface ReadsApart {
  read(asked: AskedApart, terms?: ReadTerms): Promise<Buffer>;
  close(): Promise<unknown>;
}

/** How many long reads go on at once. One shop's backup must not keep the others from their reports. */
const MOST_THREADS = 3;
/** How many of them one business may have, so that a thread is left for the others. */
const MOST_OF_ONE = 2;
/** A thread that has read more bytes than this is ended: it wouldn't give the memory back otherwise. */
const WHOLE_BOOKS = 32 * 1024 * 1024;
const CHUNK = 256 * 1024;
/** Large books take a few minutes. Whatever takes longer may never end, and three of those would block all reports. */
const LONGEST_MS = 15 * 60_000;

/** To read a typed or spoken instruction takes some hundredths of this; on a busy machine with 50,000 goods, a quarter. */
const BRIEF_MS = 4000;
export const READS_TOO_LONG = 'This takes too long to read. Say it in fewer words, one thing at a time.';

interface Asker {
  resolve(answer: Buffer): void;
  reject(error: unknown): void;
  tell(done: number): void;
  /** The thread is at work on it from now on. */
  begin(): void;
  readonly answer: Answering;
  readonly isLong: boolean;
}

interface Thread {
  readonly worker: Worker;
  readonly waiting: Map<number, Asker>;
}

/**
 * Runs reads of what people have written. Each has a thread to itself, which is ended after `BRIEF_MS`, so that a text that takes
 * for ever to read holds up nobody else.
 */
export function openBriefReads(routes: readonly Route[], start?: () => Worker): ReadsApart {
  const reads = openReadsApart(routes, start, BRIEF_MS, () => new Refusal(422, 'COMMAND_UNCLEAR', READS_TOO_LONG));
  const [ofOne, ofAll] = [openLines(1), openLines(MOST_THREADS)];
  return {
    ...reads,
    read: (asked, terms) => ofOne(asked.tenant.id, () => ofAll('', () => reads.read(asked, terms))),
  };
}

/** Runs long reads in threads of their own, which `start` gives; without it they run in this one. */
export function openReadsApart(
  routes: readonly Route[],
  start?: () => Worker,
  longestMs = LONGEST_MS,
  tooLong = (path: string) => new Error(`${path} took too long.`),
): ReadsApart {
  const bytesOf = (json: Answer) => Buffer.from(json.buffer);
  if (!start) {
    // A copy, so that content that can't be sent to a thread fails here, too.
    const read: ReadsApart['read'] = (asked, { answer = () => {}, tell = () => {} } = {}) =>
      readSnapshot(routes, structuredClone(asked), tell, answer as (question: unknown) => unknown).then(bytesOf);
    return { read, close: async () => {} };
  }
  const threads = new Set<Thread>();
  let last = 0;

  function open(worker: Worker): Thread {
    const thread: Thread = { worker, waiting: new Map() };
    threads.add(thread);
    worker.on('message', ({ id, ...told }: Told) => {
      const asker = thread.waiting.get(id);
      if ('begun' in told) return asker?.begin();
      if ('done' in told) return asker?.tell(told.done);
      if ('question' in told) {
        told.port.postMessage(answerOf(() => asker?.answer(told.question as never)));
        Atomics.store(told.isAnswered, 0, 1);
        Atomics.notify(told.isAnswered, 0);
        // Its time begins anew: it had to wait for the answer, and this thread may have been busy.
        return asker?.begin();
      }
      thread.waiting.delete(id);
      if ('refusal' in told) return asker?.reject(refusalIn(told));
      asker?.resolve(bytesOf(told.json));
      if ((told.json.length < WHOLE_BOOKS && !asker?.isLong) || thread.waiting.size > 0) return;
      void end(thread);
    });
    // For want of memory, for example.
    worker.on('error', (error) => giveUp(thread, error));
    return thread;
  }

  async function end(thread: Thread): Promise<void> {
    threads.delete(thread);
    await endThread(thread.worker);
  }

  async function giveUp(thread: Thread, error: unknown): Promise<void> {
    // Until it has ended, it may hold a book that it writes to.
    await end(thread);
    for (const { reject } of thread.waiting.values()) reject(error);
  }

  // Started now: the first to sign in would wait longer for a thread than for the answer.
  open(start());
  const inLine = openLines(MOST_OF_ONE);
  return {
    read: (asked, { answer = () => {}, isGone = () => false, tell = () => {} } = {}) =>
      inLine(asked.tenant.id, async () => {
        needAsker(isGone);
        const [freest] = [...threads].sort((one, other) => one.waiting.size - other.waiting.size);
        // A whole book takes minutes, so it gets a thread of its own, and others keep the one that is ready.
        const isLong = asked.packed !== undefined && statSync(asked.file).size > WHOLE_BOOKS;
        const isFree = (freest?.waiting.size === 0 && !isLong) || threads.size === MOST_THREADS;
        const thread = freest && isFree ? freest : open(start());
        last += 1;
        const id = last;
        let limit: NodeJS.Timeout | undefined;
        const begin = () => {
          clearTimeout(limit);
          // An answer that came while this thread was busy is heard first.
          const end = () => setImmediate(() => thread.waiting.has(id) && giveUp(thread, tooLong(asked.path)));
          limit = setTimeout(end, longestMs).unref();
        };
        return new Promise<Buffer>((resolve, reject) => {
          thread.waiting.set(id, { resolve, reject, tell, begin, answer, isLong });
          thread.worker.postMessage({ id, asked });
        }).finally(() => clearTimeout(limit));
      }),
    close: () => Promise.all([...threads].map(end)),
  };
}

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

/** What a thread for reads does. */
export function answerApart(routes: readonly Route[]): void {
  const tell = (told: Told, moved: readonly (ArrayBuffer | MessagePort)[] = []) => parentPort?.postMessage(told, moved);
  parentPort?.on('message', async ({ id, asked }: { id: number; asked: AskedApart }) => {
    const ask = (question: unknown) => {
      const { port1: own, port2: port } = new MessageChannel();
      const isAnswered = new Int32Array(new SharedArrayBuffer(4));
      tell({ id, question, port, isAnswered }, [port]);
      Atomics.wait(isAnswered, 0, 0);
      const answer: { value: unknown } | Refused = receiveMessageOnPort(own)?.message;
      own.close();
      if ('refusal' in answer) throw refusalIn(answer);
      return answer.value;
    };
    try {
      tell({ id, begun: true });
      const json = await readSnapshot(routes, asked, (done) => tell({ id, done }), ask);
      tell({ id, json }, [json.buffer]);
    } catch (error) {
      tell({ id, ...refusedFor(error) });
    }
  });
}

function answerOf(work: () => unknown): { value: unknown } | Refused {
  try {
    return { value: work() };
  } catch (error) {
    return refusedFor(error);
  }
}

/** A refusal in the form in which it changes threads. */
function refusedFor(error: unknown): Refused {
  const { name, status, code, message, details } = refusalOf(error);
  if (status >= 500) console.error(error);
  return { refusal: { name, status, code, message, details } };
}

const refusalIn = ({ refusal: { status, code, message, details } }: Refused) =>
  new Refusal(status, code, message, details);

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

async function readSnapshot(
  routes: readonly Route[],
  given: AskedApart,
  tell: (done: number) => void,
  ask: (question: unknown) => unknown,
): Promise<Answer> {
  const { path, file, tenant, packed, ...asked } = given;
  const route = routes.find((one) => one.apart && one.path === path);
  const handle = route?.handle as (call: object) => unknown;
  const book = openSnapshot(file);
  try {
    const value = await handle({ ...asked, book, tenant: { ...tenant, book }, tell, ask });
    if (packed) {
      await pipeline(inChunks(piecesOf(value)), createGzip({ level: 3 }), createWriteStream(packed, { mode: 0o600 }));
      return new Uint8Array();
    }
    // A copy: memory that is shared can't be handed to another thread.
    return new Uint8Array(Buffer.concat(Array.from(piecesOf(value), (text) => Buffer.from(text))));
  } finally {
    book.close();
  }
}
