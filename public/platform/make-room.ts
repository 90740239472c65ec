import type { Timers } from './platform.ts';

const LONGEST_MS = 3_000;

/**
 * On a full device the files of releases that no page uses any more give way to the books. An update brings its own files, and then may
 * have more to store in a large book than was left. Ends once the worker has done what it can.
 */
export async function makeRoom(timers: Timers): Promise<void> {
  const workers = globalThis.navigator?.serviceWorker;
  if (!workers?.controller) return;
  const over = new AbortController();
  await new Promise<void>((resolve) => {
    const stopTimer = timers.after(LONGEST_MS, resolve);
    over.signal.addEventListener('abort', stopTimer);
    const hear = ({ data }: MessageEvent) => data?.type === 'ZARLEN_UI_ROOM_MADE' && resolve();
    workers.addEventListener('message', hear, { signal: over.signal });
    workers.controller?.postMessage({ type: 'ZARLEN_UI_ROOM_NEEDED' });
  });
  over.abort();
}
