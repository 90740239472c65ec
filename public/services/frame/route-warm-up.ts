/*
 * Runs the route function of the new sale in idle time, with an element outside the document, so
 * that what it loads is there early. Installing it and three page events each call
 * warmFrequentRoute, which checks whether that is worthwhile, notes the owner and waits. `warmed`
 * holds the book already served and `cancel` a call still waiting; together they prevent a second
 * run for the same book.
 */
import type { Platform } from '../../platform/platform.ts';
import { whenIdle } from '../../platform/when-idle.ts';
import { listen } from '../../shared/events.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';

const SALE = '/sales/new';

/**
 * Fetches the screen of a new sale while the page has nothing else to do, so that the first customer doesn't wait for it.
 * Once for each book.
 */
export function installRouteWarmUp({ page, timers }: Platform): void {
  let warmed: unknown = null;
  let cancel: (() => void) | undefined;

  function warmFrequentRoute(): void {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (cancel || !book || warmed === book || !isWorthwhile()) return;
    const owner = businessOwner(() => [globalThis.__ZARLEN_V6_LOCAL__]);
    cancel = whenIdle(timers, () => {
      cancel = undefined;
      // While this waited, the book may have changed or been locked. Then nothing is fetched, and
      // as `warmed` isn't set, a later event may try again.
      if (!isCurrent(owner)) return;
      warmed = book;
      void load(owner);
    });
  }

  async function load(owner: OwnerSnapshot): Promise<void> {
    try {
      // A place that isn't on the page gets no drawing.
      await globalThis.ZarlenModules?.routes[SALE]?.(document.createElement('div'), new URLSearchParams());
    } catch (error) {
      // Keeps the late failure of an earlier book from clearing the mark of the present one, which
      // would fetch again.
      if (!isCurrent(owner)) return;
      warmed = null;
      console.warn('[route] Sale preload unavailable:', messageOf(error));
    }
  }

  for (const event of ['zarlen:workspace-ready', 'zarlen:device-copy-ready', 'zarlen:sync:complete'] as const) {
    listen(page, event, warmFrequentRoute);
  }
  onRelease(page, 'document', () => {
    cancel?.();
    cancel = undefined;
    warmed = null;
  });
  warmFrequentRoute();
}

const isCurrent = (owner: OwnerSnapshot) => owner.holds() && !globalThis.ZarlenBookLock?.locked();

function isWorthwhile(): boolean {
  try {
    return (
      fullBookAllowed(globalThis.ZarlenTenantSession?.context()?.role) &&
      globalThis.__ZarlenCanonicalRead?.snapshotStatus().ready === true &&
      !globalThis.ZarlenBookLock?.locked() &&
      !savesData() &&
      globalThis.ZarlenBusinessAccess?.pageAllowed('salesnew', SALE) === true
    );
  } catch {
    return false;
  }
}

/**
 * Not every browser has `connection`; without it the answer is false, and the warm-up may go
 * ahead.
 */
function savesData(): boolean {
  const connection: unknown = Reflect.get(navigator, 'connection');
  return connection instanceof Object && 'saveData' in connection && connection.saveData === true;
}
