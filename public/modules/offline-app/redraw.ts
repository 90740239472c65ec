import { esc, html } from '../../core/markup.ts';
import { say } from '../../core/phrases.ts';
import { areUploadsHeld } from '../../local/unconfirmed-saves.ts';
import { listen } from '../../shared/events.ts';
import type { HydrationCounts } from '../../shared/hydration.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { Shell } from './context.ts';
import { ALL_RENDERS, drawInTurn } from './renders.ts';

/** Drawing every list again, and taking in what the device book received. */
export interface RedrawFunctions {
  /** Draws every list, whatever becomes of one of them, and then fails with the first real failure. */
  renderAll(): void;
  refreshOfflineSalesBook(): void;
  runSyncRefresh(): void;
  renderCashbook(): void;
  /** Every value that goes into markup goes through it. */
  esc(value: unknown): string;
  /** The row of a table that has none. */
  noRows(columns: number, message: string): string;
}

declare module './context.ts' {
  interface ShellFunctions extends RedrawFunctions {}
}

const LOOK_EVERY_MS = 250;
const LONGEST_WAIT_MS = 10_000;

export function installRedraw(shell: Shell): RedrawFunctions {
  const { D, S, platform, callIfThere } = shell;
  const { clock, page, timers } = platform;
  /** When the first page arrived that isn't in the lists yet. */
  let waitingSince: number | null = null;

  function renderAll(): void {
    const failure = shell.withReadCache(() => drawInTurn(shell, ALL_RENDERS, '[renderAll]'));
    if (failure) throw failure;
  }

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
      if (!mergeDeviceBook()) return;
      // The redraw ends with the sync screen.
      renderAll();
      shell.persist();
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
      // Before the redraw, which may fail: what arrived is in the lists.
      if (total > 0) shell.persist();
      renderAll();
      callIfThere('refreshCounterStock');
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

  return {
    renderAll,
    refreshOfflineSalesBook,
    runSyncRefresh,

    renderCashbook() {
      const { DodevaVhellCashbook: register, DodevaVhellLedger: amounts } = globalThis;
      if (!register || !amounts) return;
      shell.withReadCache(() =>
        register.render({
          $: shell.$,
          heads: shell.uniqueAccounts,
          read: shell.canonicalRead,
          project: shell.projectCanonicalFigures,
          minor: amounts.minor,
          format: (minor) => amounts.format(globalThis.Money, minor, S.cur),
          escape: esc,
        }),
      );
    },

    esc,
    noRows: (columns, message) => html`<tr><td colspan="${columns}" class="mt">${message}</td></tr>`,
  };
}
