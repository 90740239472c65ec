import { parentPort, type Worker } from 'node:worker_threads';
import { openSnapshot } from '../sqlite.ts';
import type { Tenant } from '../store/businesses.ts';
import { refusalOf } from './errors.ts';
import { piecesOf } from './json.ts';
import { Refusal } from './refusal.ts';
import type { ApartCall, Route } from './route.ts';

/** What goes to the other thread: the call without its book, which that thread opens itself. */
export interface AskedApart extends Omit<ApartCall, 'book' | 'tenant'> {
  readonly path: string;
  readonly file: string;
  readonly tenant: Omit<Tenant, 'book'>;
  readonly params: unknown;
  readonly query: unknown;
}

/** JSON in bytes, which change threads without being copied. */
type Answer = Uint8Array<ArrayBuffer>;
type Told = { readonly id: number } & ({ readonly json: Answer } | { readonly refusal: Pick<Refusal, keyof Refusal> });

/** Runs the routes that are marked `apart`. */
export interface ReadsApart {
  read(asked: AskedApart): Promise<Buffer>;
  close(): Promise<unknown>;
}

/** Without a thread, which `start` gives, they run in this one. */
export function openReadsApart(routes: readonly Route[], start?: () => Worker): ReadsApart {
  const bytesOf = (json: Answer) => Buffer.from(json.buffer);
  if (!start) return { read: (asked) => readSnapshot(routes, asked).then(bytesOf), close: async () => {} };
  const waiting = new Map<number, { resolve(answer: Buffer): void; reject(error: unknown): void }>();
  let thread: Worker | undefined;
  let last = 0;

  const settle = ({ id, ...told }: Told) => {
    const asker = waiting.get(id);
    waiting.delete(id);
    if ('json' in told) return asker?.resolve(bytesOf(told.json));
    const { status, code, message, details } = told.refusal;
    asker?.reject(new Refusal(status, code, message, details));
  };
  /** For want of memory, for example. The next call gets another one. */
  const fail = (error: unknown) => {
    thread = undefined;
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  };
  return {
    read(asked) {
      thread ??= start().on('message', settle).on('error', fail);
      last += 1;
      const [id, to] = [last, thread];
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject });
        to.postMessage({ id, asked });
      });
    },
    close: async () => thread?.terminate(),
  };
}

/** What the other thread does, call after call. */
export function answerApart(routes: readonly Route[]): void {
  parentPort?.on('message', async ({ id, asked }: { id: number; asked: AskedApart }) => {
    try {
      const json = await readSnapshot(routes, asked);
      parentPort?.postMessage({ id, json } satisfies Told, [json.buffer]);
    } catch (error) {
      const { name, status, code, message, details } = refusalOf(error);
      if (status >= 500) console.error(error);
      parentPort?.postMessage({ id, refusal: { name, status, code, message, details } } satisfies Told);
    }
  });
}

async function readSnapshot(routes: readonly Route[], { path, file, tenant, ...asked }: AskedApart): Promise<Answer> {
  const route = routes.find((one) => one.apart && one.path === path);
  const handle = route?.handle as (call: object) => unknown;
  const book = openSnapshot(file);
  try {
    const value = await handle({ ...asked, book, tenant: { ...tenant, book } });
    // A copy, for memory that it shares with others can't change threads.
    return new Uint8Array(Buffer.concat(Array.from(piecesOf(value), (text) => Buffer.from(text))));
  } finally {
    book.close();
  }
}
