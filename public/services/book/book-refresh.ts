import type { LocalBook } from '../../../packages/database/open-book.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { BookSync } from '../../shared/device-book.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { onRelease } from '../../shared/release-events.ts';

const CUT_SHORT: ReadonlySet<unknown> = new Set([
  'SESSION_CHANGED',
  'TENANT_CHANGED',
  'PERSON_CHANGED',
  'DEVICE_OFFLINE',
  'HOSTED_ACCESS_REQUIRED',
]);

/**
 * Starts the first sync of a book that was just opened. A complete copy with nothing to send is drawn first; any other needs
 * the server at once. `generation` is that of the sign-in for which the book was opened. Gives back what calls the sync off
 * while it hasn't begun.
 */
export function startBookRefresh(
  { network, page, timers }: Pick<Platform, 'network' | 'page' | 'timers'>,
  sync: BookSync,
  book: LocalBook,
  generation: number,
): () => void {
  const owner = businessOwner();

  function isStillDue(): boolean {
    const { ZarlenTenantSession: session, ZarlenDB: device, __ZARLEN_V6_LOCAL__: open } = globalThis;
    if (!owner.holds() || session?.generation() !== generation || open !== book || device?.sync !== sync) return false;
    return !globalThis.ZarlenBookLock?.locked() && network.online();
  }

  async function refresh(): Promise<void> {
    if (!isStillDue()) return;
    try {
      await sync.triggerManualSync({ byItself: true });
    } catch (error) {
      // The sync's own events tell the screen. Nothing is broken where somebody signs out, changes the business, loses the line or
      // has another role by now.
      const isCutShort = error instanceof ApiError && CUT_SHORT.has(error.code);
      if (isStillDue() && !isCutShort) console.error('[canonical background sync]', error);
    }
  }

  if (!isCompleteCopy()) {
    // On a new device the till has its goods before this book begins to read how they came about.
    const goods = globalThis.ZarlenFirstGoods?.underWay();
    const mayWait = goods && sync.getStatus().outboxCount === 0;
    void (mayWait ? goods.then(refresh) : refresh());
    return () => {};
  }

  let stopWaiting = timers.nextFrame(() => {
    stopWaiting = timers.nextFrame(() => {
      stopWaiting = timers.after(0, () => {
        stop();
        void refresh();
      });
    });
  });
  const stopListening = onRelease(page, 'document', stop);
  function stop(): void {
    stopWaiting();
    stopListening();
  }
  return stop;
}

function isCompleteCopy(): boolean {
  try {
    const status = globalThis.__ZarlenCanonicalRead?.snapshotStatus();
    return status?.ready === true && status.pending === 0;
  } catch {
    return false;
  }
}
