/*
 * Shows in one status line which stores hold the book, how much room they use and which of them
 * failed at the last save, and lets the person ask the browser for lasting storage. Both go
 * through the global vault, and a granted or refused request redraws the line.
 */
import { type Phrase, tell } from '../../../core/phrases.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Shell } from '../context.ts';

/** Where the book is kept on this device, how far each document has come, and new ids. */
export interface StorageFunctions {
  storageUI(): void;
  /** Repaints the sync badges inside `scope`, or everywhere. */
  refreshSyncBadges(scope?: ParentNode): void;
  /** A new record's id, given once and kept through every upload. */
  newUid(): string;
}

declare module '../context.ts' {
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
    // Without a save report nothing counts as failing.
    const failed = shell.callIfThere('lastSaveReport')?.failed ?? [];
    const names = stores.join(', ');
    // Each part is a phrase with its values apart from the text; one store has its own wording,
    // two read "2 stores: " and their names.
    const parts: Phrase[] = [
      stores.length === 1
        ? ['1 store: {names}', { names }]
        : ['{count} stores: {names}', { count: stores.length, names }],
    ];
    if (estimate.supported) {
      const [used, quota] = [shell.fmtBytes(estimate.usage), shell.fmtBytes(estimate.quota)];
      parts.push('·', ['{used} used of {quota} ({percent}%)', { used, quota, percent: String(estimate.percent) }]);
    }
    if (failed.length > 0) parts.push('·', ['failing: {names}', { names: failed.map(({ name }) => name).join(', ') }]);
    tell(status, ...parts);
  }

  // A failed estimate leaves the earlier text standing, as `tell` comes after all the waiting.
  // Callers get no promise and no error.
  const redraw = () => void storageUI().catch(() => {});

  ask?.addEventListener('click', async () => {
    shell.tap();
    const vault = globalThis.ZarlenVault;
    if (!vault) return shell.toast('Storage module did not load');
    // Disabled until the browser answers, so a second tap can't ask again meanwhile; `finally`
    // enables it even when the request fails.
    ask.disabled = true;
    try {
      const { reason, persisted } = await vault.requestPersistence();
      // A reason from the vault goes before both standard messages.
      shell.toast(reason || (persisted ? 'This device keeps your books' : 'The browser said no'));
      redraw();
    } finally {
      ask.disabled = false;
    }
  });

  return {
    storageUI: redraw,
    refreshSyncBadges: shellForwarder(() => globalThis.DodevaVhellRefreshSyncBadges, shell),
    newUid: () => platform.random.uuid(),
  };
}
