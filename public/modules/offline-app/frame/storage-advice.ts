import { hasHomeScreen, NO_PROMISE } from '../../../services/book/browser-storage.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { showOnDashboard } from './dashboard-note.ts';

export interface StorageAdviceFunctions {
  /** Says on the dashboard that the browser may clear what it stores, until the person has dismissed it. */
  storageAdvice(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends StorageAdviceFunctions {}
}

export const installStorageAdvice = (shell: Shell): StorageAdviceFunctions => ({
  storageAdvice() {
    const { local } = shell.platform.storage;
    if (local.read(localKeys.storageAdviceDismissed)) return;
    showOnDashboard(shell, {
      id: 'storageAdvice',
      text: hasHomeScreen() ? 'For permanent storage on this device, add Zarlen to your home screen.' : NO_PROMISE,
      onDismiss: () => local.write(localKeys.storageAdviceDismissed, '1'),
    });
  },
});
