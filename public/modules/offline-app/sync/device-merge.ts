import { say } from '../../../core/phrases.ts';
import { areUploadsHeld } from '../../../local/unconfirmed-saves.ts';
import { listen } from '../../../shared/events.ts';
import type { HydrationCounts } from '../../../shared/hydration.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

/** Taking into the shell's lists what the device book received: sales made offline, and what came from the server. */
export interface DeviceMergeFunctions {
  refreshOfflineSalesBook(): void;
  runSyncRefresh(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DeviceMergeFunctions {}
}

const LOOK_EVERY_MS = 250;
const LONGEST_WAIT_MS = 10_000;

export function installDeviceMerge(shell: Shell): DeviceMergeFunctions {
  const { D, platform, callIfThere } = shell;
  const { clock, page, timers } = platform;
  /** When the first page arrived that isn't in the lists yet. */
  let waitingSince: number | null = null;

  /** Null while there is nothing to merge, or nothing into which it may be merged. */
  function mergeDeviceBook(): (HydrationCounts & { readonly changed?: number }) | null {
    const { ZarlenDB: device, ZarlenHydrate: hydration, __ZARLEN_V6_LOCAL__: book } = globalThis;
    const person = globalThis.ZarlenTenantSession?.context();
    if (!device?.db || !hydration || !book || !person || !fullBookAllowed(person.role)) return null;
    if (!shell.bookIsOpen() || shell.bookLocked()) return null;
    // The lists must never know a document that this device may still lose.
    if (areUploadsHeld(book)) return null;
    // During a rebuild the two hold books of different generations.
    if (globalThis.ZarlenUploader?.isEpochBlocked()) return null;
    const { tenantId, userId } = book.identity;
    if (tenantId !== person.tenantId || userId !== person.userId) return null;
    const { db } = device;
    const hydrate = () => hydration.hydrate(db, D);
    return shell.offers('keepBillItems') ? shell.keepBillItems(hydrate) : hydrate();
  }

  function refreshOfflineSalesBook(): void {
    try {
      if (mergeDeviceBook()) shell.persist();
    } catch (error) {
      console.error('[shell] local sale refresh failed:', error);
      shell.toast('The sale is saved in the local ledger. Reopen the book to refresh its lists.');
    }
  }

  function runSyncRefresh(): void {
    try {
      const counts = mergeDeviceBook();
      if (!counts) return;
      const total = Object.values(counts).reduce((sum, count) => sum + count, 0);
      if (total > 0) shell.persist();
      // Balances come from the device book itself.
      else shell.bookChanged();
      callIfThere('refreshStockAfterPull');
      callIfThere('refreshCounterPolicy');
      const count = counts.changed ?? total;
      if (total === 0 || count === 0) return;
      shell.toast(
        count === 1
          ? say('1 record synced from your other devices')
          : say(['{count} records synced from your other devices', { count }]),
      );
    } catch (error) {
      console.error('[shell] hydrate after sync failed:', messageOf(error));
    }
  }

  /** One refresh for a run of pages; a long one is shown every ten seconds. */
  function refreshWhenQuiet(): void {
    const since = waitingSince ?? clock.elapsed();
    waitingSince = since;
    timers.after(LOOK_EVERY_MS, () => {
      const isBusy = globalThis.ZarlenDB?.pull?.status === 'pulling';
      if (isBusy && clock.elapsed() - since < LONGEST_WAIT_MS) return refreshWhenQuiet();
      waitingSince = null;
      runSyncRefresh();
    });
  }

  listen(page, 'sync:applied', () => {
    if (waitingSince === null) refreshWhenQuiet();
  });
  listen(page, 'zarlen:offline-sale-saved', ({ tenantId }) => {
    if (tenantId === globalThis.ZarlenTenantSession?.context()?.tenantId) refreshOfflineSalesBook();
  });
  // The shell's book is usually read before the device book is open.
  listen(page, 'zarlen:book-ready', refreshOfflineSalesBook);

  return { refreshOfflineSalesBook, runSyncRefresh };
}
