import { setTimeout as pause } from 'node:timers/promises';
import { getEnvironmentData, setEnvironmentData, threadId, type Worker } from 'node:worker_threads';

/** After so many threads, their places are used again. */
const MOST = 2 ** 20;
const SIGNS = 'zarlen: who is within a statement';
/** All threads see it. It has a place for each: 1 within a statement, and `ENDING` more once it may begin no further one. */
const shared = (getEnvironmentData(SIGNS) ?? new SharedArrayBuffer(4 * MOST)) as unknown as SharedArrayBuffer;
setEnvironmentData(SIGNS, shared as never);
const signs = new Int32Array(shared);
const own = threadId % MOST;
// A thread that ended for want of memory may have left its sign there.
Atomics.store(signs, own, 0);
const ENDING = 2;
const LOOK_MS = 5;

/** Calls the SQL library. A thread that is to end waits here for its end. */
export function callLibrary<T>(work: () => T): T {
  if (Atomics.add(signs, own, 1) >= ENDING) {
    Atomics.sub(signs, own, 1);
    Atomics.wait(signs, own, ENDING);
  }
  try {
    return work();
  } finally {
    Atomics.sub(signs, own, 1);
  }
}

/**
 * Ends a thread once its statement is over: within one, the library takes the whole server with it. What the thread has begun to
 * write is taken back.
 */
export async function endThread(thread: Worker): Promise<void> {
  if (thread.threadId === -1) return;
  const at = thread.threadId % MOST;
  while (thread.threadId !== -1 && Atomics.or(signs, at, ENDING) % ENDING === 1) await pause(LOOK_MS);
  await thread.terminate();
}
