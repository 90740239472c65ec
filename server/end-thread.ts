import { setTimeout as pause } from 'node:timers/promises';
import { getEnvironmentData, setEnvironmentData, threadId, type Worker } from 'node:worker_threads';

/** How many threads a server starts at most before it is started again itself. */
const MOST = 2 ** 20;
const SIGNS = 'zarlen: who is within a statement';
/** All threads see it. It has a place for each: 1 within a statement, and `ENDING` more once it may begin no further one. */
const shared = (getEnvironmentData(SIGNS) ?? new SharedArrayBuffer(4 * MOST)) as unknown as SharedArrayBuffer;
setEnvironmentData(SIGNS, shared as never);
const signs = new Int32Array(shared);
const ENDING = 2;
const LOOK_MS = 5;

/** Calls the SQL library. A thread that is to end waits here for its end. */
export function callLibrary<T>(work: () => T): T {
  if (Atomics.add(signs, threadId, 1) >= ENDING) {
    Atomics.sub(signs, threadId, 1);
    Atomics.wait(signs, threadId, ENDING);
  }
  try {
    return work();
  } finally {
    Atomics.sub(signs, threadId, 1);
  }
}

/**
 * Ends a thread once its statement is over: within one, the library takes the whole server with it. What the thread has begun to
 * write is taken back.
 */
export async function endThread(thread: Worker): Promise<void> {
  const at = thread.threadId;
  if (at === -1) return;
  Atomics.or(signs, at, ENDING);
  while (thread.threadId !== -1 && Atomics.load(signs, at) !== ENDING) await pause(LOOK_MS);
  await thread.terminate();
}
