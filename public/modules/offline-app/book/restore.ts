/*
 * Wires the controls that bring a backup file in, restore a verified backup or clear the device
 * for a fresh start, and guards a restore against losing unsent work. The three long operations go
 * through forwarders that look up a global function, while this code handles the file picker, the
 * second tap and the pending backup in `DAILY_STATE`. The queue checks throw instead of returning
 * a result, so a caller has to run them before it replaces anything.
 */
import type { LocalBook } from '../../../../packages/database/open-book.ts';
import { tell } from '../../../core/phrases.ts';
import { secondPress } from '../../../core/second-press.ts';
import type { BrowserLocalDatabase } from '../../../local/local-database.ts';
import { isShellQueueEmpty } from '../../../services/imports/shell-start-fresh-on-server.ts';
import { listen } from '../../../shared/events.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { TenantIdentity } from '../../../shared/tenant-identity.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from '../daily/daily-actions.ts';
import { formControls } from '../form-controls.ts';

/** Checked backups, the server's restore and a fresh start. */
export interface RestoreFunctions {
  importAllData(file: File): Promise<void>;
  restoreVerifiedBackup(): Promise<void>;
  startFreshOnServer(): Promise<void>;
  /** Who works with the server's backups; null, and the person is told, without a connection or sign-in. */
  backupSession(): Readonly<TenantIdentity> | null;
  /** Fails unless nothing waits in the device book's queue. */
  assertCanonicalRestoreQueueClear(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends RestoreFunctions {}
}

const SECOND_TAP_MS = 4_000;

export function installRestore(shell: Shell): RestoreFunctions {
  const { $, DAILY_STATE, platform } = shell;
  const { onTap } = formControls(shell);
  const picker = $<HTMLInputElement>('#impFile');
  const importAllData = shellForwarder(() => globalThis.DodevaVhellImportAllData, shell);
  const restoreVerifiedBackup = shellForwarder(() => globalThis.DodevaVhellRestoreVerifiedBackup, shell);
  const startFreshOnServer = shellForwarder(() => globalThis.DodevaVhellStartFreshOnServer, shell);

  // Drops the pending backup and its review together, so that no review stays on the page for a
  // backup that is no longer held.
  function forget(): void {
    DAILY_STATE.pendingVerifiedBackup = null;
    $('#backupReview')?.replaceChildren();
  }
  forget();
  listen(platform.page, 'zarlen:tenant-reset', forget);
  listen(platform.page, 'zarlen:tenant-active', forget);
  // The device's book was rebuilt, and the message speaks of the one before.
  listen(platform.page, 'zarlen:sync-epoch-restored', forget);

  onTap('#impAll', () => picker?.click());
  picker?.addEventListener('change', () => {
    // The file is taken out before the value is cleared, because clearing also empties
    // `picker.files`. A cancelled choice gives no file and imports nothing.
    const [file] = picker.files ?? [];
    if (file) void importFile(file);
    // The same file may be chosen again.
    picker.value = '';
  });

  /** A sealed backup is opened first. */
  async function importFile(file: File): Promise<void> {
    const { isSealed, openSealed } = await import('../../settings/backup/sealed-file.ts');
    if (!(await isSealed(file))) return importAllData(file);
    const content = await openSealed(file);
    // Only undefined ends the import here; empty content would still go on. The new file keeps the
    // chosen name.
    if (content !== undefined) await importAllData(new File([content], file.name));
  }

  Object.assign(shell.DAILY_ACTIONS_STATE, {
    'backup-restore': restoreVerifiedBackup,
    'backup-cancel'() {
      forget();
      tell($('#backupReview'), 'Restore cancelled');
    },
  } satisfies DailyActions);

  // Not null exactly while the row waits for its second tap; calling it stops the timer and puts
  // the label back.
  let disarm: (() => void) | null = null;
  const warned = secondPress(platform);
  onTap('#startFresh', (row) => {
    if (disarm) {
      // A press that `secondPress` doesn't accept is ignored, and the row stays armed until the
      // timer ends.
      if (!warned.answers()) return;
      // Disarming comes first, so a further tap during the work asks again instead of starting it
      // twice.
      disarm();
      void startFreshOnServer();
      return;
    }
    warned.asked();
    const title = row.querySelector('b');
    tell(title, 'Tap again to clear everything');
    const stopTimer = platform.timers.after(SECOND_TAP_MS, () => disarm?.());
    disarm = () => {
      stopTimer();
      disarm = null;
      tell(title, 'Start fresh');
    };
  });

  function assertCanonicalRestoreQueueClear(): void {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    if (!book) throw new Error('Unlock the books on this device first.');
    // Refused entries count too: nothing pending but one open conflict gives 1, and the restore is
    // stopped.
    if (queueOf(book) === 0) return;
    throw new Error('Something on this device isn’t uploaded yet. Sync first, then bring the backup back.');
  }

  // The page of the business's settings restores backups too.
  if (globalThis.DodevaVhell) {
    globalThis.DodevaVhell.assertAllSent = () => {
      assertCanonicalRestoreQueueClear();
      // The device book and the shell have separate queues, and both must be empty.
      if (!isShellQueueEmpty(shell))
        throw new Error('Something on this device isn’t uploaded yet. Sync first, then bring the backup back.');
    };
  }

  return {
    importAllData,
    restoreVerifiedBackup,
    startFreshOnServer,

    backupSession() {
      const context = workingOnline(shell);
      if (!context) shell.toast('Connect and sign in to this business for a verified backup');
      return context;
    },

    assertCanonicalRestoreQueueClear,
  };
}

/** Who works with the server now. */
export function workingOnline({ S }: Pick<Shell, 'S'>): Readonly<TenantIdentity> | null {
  const isOnline = S.online && globalThis.ZarlenUploader?.isAuthenticated();
  // Offline, without an uploader, signed out or without a context, the result is null, never false
  // or undefined.
  return (isOnline && globalThis.ZarlenTenantSession?.context()) || null;
}

/** What waits in the queue and what was refused, whichever kind of book the page has. */
function queueOf(book: object): number {
  const counts = countsOf(book);
  if (!counts) throw new Error('It can’t be read what waits on this device.');
  // A count that is missing, NaN, negative or fractional must not pass for an empty queue: [2, 0,
  // 1] gives 3, but [0, NaN, 0] throws.
  if (counts.every((count) => Number.isSafeInteger(count) && count >= 0)) {
    return counts.reduce((sum, count) => sum + count, 0);
  }
  throw new Error('It can’t be read what waits on this device.');
}

function countsOf(book: Partial<QueuedBook & CountedBook>): number[] | undefined {
  // Both methods must be there, or conflicts would go uncounted. A book of neither kind gives
  // undefined, on which `queueOf` throws.
  if (book.pendingCount && book.openConflicts) return [book.pendingCount(), book.openConflicts().length];
  const stats = book.getOutboxStats?.();
  return stats && [stats.pendingOperations, stats.failedOperations, stats.openConflicts];
}

type QueuedBook = Pick<LocalBook, 'pendingCount' | 'openConflicts'>;
type CountedBook = Pick<BrowserLocalDatabase, 'getOutboxStats'>;
