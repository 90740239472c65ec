import { say } from '../../../core/phrases.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

interface UploadNotices {
  tellUploaded(count: number): void;
  /** The person has been told of everything that was sent until now. */
  noteCounted(): void;
}

/**
 * Tells how many records have gone up, and takes back what said that they wait. The device book's own sync is often the first to
 * send; whoever uploads by hand hears one count of all.
 */
export function tellUploads(shell: Shell): UploadNotices {
  const { clock, page } = shell.platform;
  let syncBegan = 0;
  let countedAt = -1;
  listen(page, 'zarlen:sync:started', () => {
    syncBegan = clock.elapsed();
  });
  listen(page, 'zarlen:sync:complete', ({ operationsPushed }) => {
    if (syncBegan > countedAt && !shell.$('#reconnectSheet.on')) tellUploaded(operationsPushed);
  });
  listen(page, 'zarlen:sync-presented', ({ pending }) => {
    if (pending === 0) withdrawWaiting();
  });

  function withdrawWaiting(): void {
    for (const kept of [undefined, 'pending sync']) {
      const waits = shell.callIfThere('savedHere', kept);
      if (waits) shell.withdraw(waits);
    }
  }

  function tellUploaded(count: number): void {
    if (count === 0) return;
    if (shell.pendingCount() === 0) withdrawWaiting();
    shell.toast(count === 1 ? say('1 record uploaded') : say(['{count} records uploaded', { count }]));
  }

  return {
    tellUploaded,
    noteCounted() {
      countedAt = clock.elapsed();
    },
  };
}
