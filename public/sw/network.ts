import type { WorkerScope } from './scope.ts';

const PATIENCE_MS = 15_000;

/** The worker's own requests: a server that stays silent for 15 s is given up, with a sentence that a person can read. */
export async function ask({ fetch }: WorkerScope, target: RequestInfo, init: RequestInit = {}): Promise<Response> {
  const stop = new AbortController();
  return inTime(fetch(target, { ...init, signal: stop.signal }).catch(unreachable), () => stop.abort());
}

/**
 * Reads an answer to its end, into one that can be kept: its body is plain, and it no longer remembers a redirection,
 * which browsers refuse in the answer to a navigation. A slow line may take its time as long as bytes arrive.
 */
export async function receive(answer: Response): Promise<{ copy: Response; bytes: number }> {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  const reader = answer.body?.getReader();
  while (reader) {
    const { done, value } = await inTime(reader.read().catch(unreachable), () => reader.cancel());
    if (done) break;
    parts.push(value);
  }
  const body = new Blob(parts);
  return { copy: new Response(body, { status: answer.status, headers: plainHeaders(answer) }), bytes: body.size };
}

/** The headers of an answer whose body is already decoded. */
export function plainHeaders(answer: Response) {
  const headers = new Headers(answer.headers);
  headers.delete('Content-Encoding');
  headers.delete('Content-Length');
  return headers;
}

/** The result of work that gets 15 s, or a failure. The work itself goes on unless `giveUp` ends it. */
export async function inTime<T>(work: Promise<T>, giveUp: () => unknown = () => {}): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = new Promise<never>((_, refuse) => {
    timer = setTimeout(() => {
      refuse(new Error('The server did not answer in time.'));
      giveUp();
    }, PATIENCE_MS);
  });
  try {
    return await Promise.race([work, end]);
  } finally {
    clearTimeout(timer);
  }
}

function unreachable(): never {
  throw new Error('The server could not be reached.');
}
