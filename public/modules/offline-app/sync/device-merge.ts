import { say } from '../../../core/phrases.ts';
import { NEWS_WAIT_MS, type PageUse, useOf } from '../../../platform/page-use.ts';
import { listen } from '../../../shared/events.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { followDeviceBook } from './follow-device-book.ts';

/** Taking into the shell's lists what the device book received: sales made offline, and what came from the server. */
export interface DeviceMergeFunctions extends PageUse {
  /** `isAnew`: the lists have been replaced, or the device book has. */
  refreshOfflineSalesBook(isAnew?: boolean): void;
  runSyncRefresh(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DeviceMergeFunctions {}
}

const LOOK_EVERY_MS = 250;
const LONGEST_WAIT_MS = 10_000;

export function installDeviceMerge(shell: Shell): DeviceMergeFunctions {
  const { PULL_STATE, platform, callIfThere } = shell;
  const { clock, page, timers } = platform;
  /** When the first page arrived that isn't in the lists yet. */
  let waitingSince: number | null = null;

  const use = useOf(platform);
  const mergeDeviceBook = followDeviceBook(shell, use.isAtWork);

  const refreshOfflineSalesBook = (isAnew = false) =>
    mergeDeviceBook(
      {
        merged: () => shell.persist([]),
        failed(error) {
          console.error('[shell] local sale refresh failed:', error);
          shell.toast('The sale is saved. Open the app again to see it on the lists.');
        },
      },
      isAnew,
    );

  const runSyncRefresh = () =>
    mergeDeviceBook({
      merged(total, news) {
        if (total > 0) shell.persist([]);
        // Balances come from the device book itself.
        else shell.bookChanged();
        // What comes back of this device's own sales has lowered the stock already.
        if (news !== 0) callIfThere('refreshStockAfterPull');
        callIfThere('refreshCounterPolicy');
        // What the lists have taken in from the server by themselves isn't news any more, also where the device book puts it right.
        const isBehind = shell.pullCursor() < (globalThis.ZarlenDB?.db?.cursor() ?? 0);
        if (total === 0 || !news || !isBehind) return;
        shell.toast(
          news === 1
            ? say('1 record synced from your other devices')
            : say(['{count} records synced from your other devices', { count: news }]),
        );
      },
      failed: (error) => console.error('[shell] hydrate after sync failed:', messageOf(error)),
    });

  /** One refresh for a run of pages, in a pause of whoever uses the page; a long one is shown every ten seconds. */
  function refreshWhenQuiet(): void {
    const since = waitingSince ?? clock.elapsed();
    waitingSince = since;
    timers.after(LOOK_EVERY_MS, () => {
      // A first download comes into the lists by itself: reading it back would only hold it up.
      if (PULL_STATE.pullInFlight) return refreshWhenQuiet();
      const isBusy = globalThis.ZarlenDB?.pull?.status === 'pulling';
      if (isBusy && clock.elapsed() - since < LONGEST_WAIT_MS) return refreshWhenQuiet();
      void use.untilPause(NEWS_WAIT_MS).then(() => {
        waitingSince = null;
        runSyncRefresh();
      });
    });
  }

  listen(page, 'sync:applied', () => {
    if (waitingSince === null) refreshWhenQuiet();
  });
  for (const event of ['zarlen:offline-sale-saved', 'zarlen:offline-purchase-saved'] as const) {
    listen(page, event, ({ tenantId }) => {
      if (tenantId !== globalThis.ZarlenTenantSession?.context()?.tenantId) return;
      refreshOfflineSalesBook();
      callIfThere('autoUpload');
    });
  }
  // The shell's book is usually read before the device book is open.
  listen(page, 'zarlen:book-ready', () => refreshOfflineSalesBook(true));

  return { refreshOfflineSalesBook, runSyncRefresh, ...use };
}
