/*
 * Shows on the page which stores hold the book, how much room they use and which of them failed at
 * the last save, and lets a button ask the browser for durable storage. The vault is looked up at
 * each drawing and each click, so it may load after this is installed. A granted or refused
 * request draws the status again.
 */
import { shellForwarder } from '../../services/shell-function-module.ts';
import type { Shell } from './context.ts';

/** Where the book is kept on this device, how far each document has come, and new ids. */
export interface StorageFunctions {
  storageUI(): void;
  /** Repaints the sync badges inside `scope`, or everywhere. */
  refreshSyncBadges(scope?: ParentNode): void;
  /** A new record's id, given once and kept through every upload. */
  newUid(): string;
}

declare module './context.ts' {
  interface ShellFunctions extends StorageFunctions {}
}

export function installStorage(shell: Shell): StorageFunctions {
  const { $, platform } = shell;
  const ask = $<HTMLButtonElement>('#storeAsk');

  async function storageUI(): Promise<void> {
    const status = $('#storeStat');
    const vault = globalThis.ZarlenVault;
    if (!status || !vault) return;
    const stores = vault.backends();
    const estimate = await vault.estimate();
    const failed = shell.callIfThere('lastSaveReport')?.failed ?? [];
    // Parts that don't apply are `false` and drop out before the joining: stores `a` and `b`
    // without an estimate or a failure give just "2 stores: a, b".
    status.textContent = [
      `${stores.length} ${stores.length === 1 ? 'store' : 'stores'}: ${stores.join(', ')}`,
      estimate.supported &&
        `${shell.fmtBytes(estimate.usage)} used of ${shell.fmtBytes(estimate.quota)} (${estimate.percent}%)`,
      failed.length > 0 && `failing: ${failed.map(({ name }) => name).join(', ')}`,
    ]
      .filter(Boolean)
      .join(' · ');
  }

  // A failed estimate leaves the former text standing, and callers needn't catch anything.
  const redraw = () => void storageUI().catch(() => {});

  ask?.addEventListener('click', async () => {
    shell.tap();
    const vault = globalThis.ZarlenVault;
    if (!vault) return shell.toast('Storage module did not load');
    ask.disabled = true;
    try {
      const { reason, persisted } = await vault.requestPersistence();
      shell.toast(reason || (persisted ? 'Durable storage granted' : 'Not granted'));
      redraw();
    } finally {
      // Also after a request that failed, or the button would stay dead.
      ask.disabled = false;
    }
  });

  return {
    storageUI: redraw,
    refreshSyncBadges: shellForwarder(() => globalThis.DodevaVhellRefreshSyncBadges, shell),
    newUid: () => platform.random.uuid(),
  };
}
