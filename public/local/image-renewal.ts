import type { Platform } from '../platform/platform.ts';
import { type ImageStore, WORTH_RENEWING } from './image-store.ts';
import type { TrackedDatabase } from './tracked-database.ts';

interface Renewed {
  store: ImageStore;
  /** The database of the book as it is open now. */
  tracked(): TrackedDatabase;
  /** False when something can't be saved now. */
  save(): Promise<boolean>;
}

const LOOK_EVERY_MS = 5_000;
/** Nobody has touched the device for so long. */
const QUIET_MS = 20_000;
/** In a shop that is never quiet the changes grow only so far: then a part is stored now and then between two sales. */
const PRESSING = 1 / 2;
const BETWEEN_SALES_MS = 1_000;
/** The device is full, or the book is locked. */
const AFTER_FAILURE_MS = 600_000;

/**
 * Brings the changes beside a stored image into it while nobody is at work, so that no sale has to. The returned function ends
 * it, with the step under way.
 */
export function renewWhileQuiet(
  { clock, page, timers }: Pick<Platform, 'clock' | 'page' | 'timers'>,
  { store, tracked, save }: Renewed,
): () => Promise<void> {
  const over = new AbortController();
  let lastTouch = clock.elapsed();
  let notBefore = 0;
  let working: Promise<void> | null = null;

  const isQuiet = () => clock.elapsed() - lastTouch >= QUIET_MS;
  const isTime = () => !over.signal.aborted && (isQuiet() || store.burden() >= PRESSING);

  async function round(): Promise<void> {
    for (let isSaved = false; isTime(); ) {
      const renewal = await store.renew(tracked());
      if (renewal === 'done' || over.signal.aborted) return;
      if (renewal === 'unsaved' && (isSaved || !(await save()))) return;
      isSaved = renewal === 'unsaved';
      await timers.wait(isQuiet() ? 0 : BETWEEN_SALES_MS, over.signal);
    }
  }

  function look(): void {
    if (working || clock.elapsed() < notBefore || store.burden() < WORTH_RENEWING || !isTime()) return;
    working = round()
      .catch((error) => {
        notBefore = clock.elapsed() + AFTER_FAILURE_MS;
        if (!over.signal.aborted) console.warn('[book] The stored book keeps its changes beside it for now:', error);
      })
      .finally(() => {
        working = null;
      });
  }

  const noteTouch = () => {
    lastTouch = clock.elapsed();
  };
  for (const touch of ['pointerdown', 'keydown']) {
    page.window.addEventListener(touch, noteTouch, { capture: true, signal: over.signal });
  }
  const stopLooking = timers.every(LOOK_EVERY_MS, look);
  return async () => {
    over.abort();
    stopLooking();
    await working;
  };
}
