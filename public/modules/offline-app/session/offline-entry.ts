import { say } from '../../../core/phrases.ts';
import type { Platform } from '../../../platform/platform.ts';
import { reachesServer } from '../../../services/api/network-manager.ts';
import { keptIdentity, offlineIdentity, workAs } from '../../../services/session/offline-identity.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { sessionKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Working without the server, and the choice between both. */
export interface OfflineEntryFunctions {
  /** Opens the book of the person whom this device remembers; never fails. */
  restoreOfflineIdentity(): Promise<boolean>;
  /** Whose books were locked, or who reloaded the page, without a connection: they were at work in this tab and go on. */
  resumeOffline(): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends OfflineEntryFunctions {}
}

const SIGN_IN_FIRST = 'Sign in to this business before opening its offline book.';
const NOT_KEPT =
  'Your books are here only while this browser is open. To use them without a connection, set a PIN under Sync & Backup, Book lock.';

export function installOfflineEntry(shell: Shell): OfflineEntryFunctions {
  const { S, callIfThere, platform } = shell;
  const { onTap } = formControls(shell);
  const activeBusiness = () => globalThis.ZarlenTenantSession?.context();

  async function workOffline(): Promise<void> {
    shell.err('inErr', '');
    if (!activeBusiness()) await restoreOfflineIdentity();
    // The book may have been held by another tab a moment ago.
    else if (!shell.canonicalFiguresReady()) await openBook(platform);
    if (!activeBusiness() || !shell.canonicalFiguresReady() || !(await isOnDevice())) {
      const isNotKept = (await keptIdentity()) && !(await offlineIdentity());
      const why = isNotKept ? [SIGN_IN_FIRST, NOT_KEPT] : [SIGN_IN_FIRST];
      shell.err('inErr', why.map(say).join(' '));
      return;
    }
    shell.enterShell(true);
    shell.toast('Working offline — records queue on this device');
  }

  /** Whether this device keeps a book. Otherwise an empty one would open: without the shop's goods, customers and tax rate. */
  async function isOnDevice(): Promise<boolean> {
    // It says "yes" while the book is still being read. A save waits for that, and this one isn't wanted after it.
    if (!shell.bookIsOpen()) await shell.persistNow(() => false);
    return globalThis.__zarlenDeviceHoldsBook?.() !== false;
  }

  async function restoreOfflineIdentity(): Promise<boolean> {
    if (activeBusiness()) return true;
    try {
      const identity = await offlineIdentity();
      if (!identity) return false;
      await workAs(identity, platform);
      return await openBook(platform);
    } catch (error) {
      console.warn('[offline] could not reopen the book:', reasonOf(error, String(error)));
      return false;
    }
  }

  async function resumeOffline(): Promise<void> {
    const { storage } = platform;
    const isServed = reachesServer(platform) && !globalThis.ZarlenUploader?.isUnanswered();
    if (isServed || !storage.session.read(sessionKeys.identity) || !(await offlineIdentity())) return;
    await workOffline();
    // Nobody has asked to work offline, so nobody is told that it failed.
    if (!S.offlineSession) shell.err('inErr', '');
  }

  function chooseConnection(online: boolean): void {
    shell.setOnline(online);
    callIfThere('syncUI');
  }

  onTap('#goOffline', workOffline);
  onTap('#connChip', () => {
    callIfThere('syncUI');
    shell.closeSheets();
    shell.sheet('#connSheet', true);
  });
  onTap('#toggleConn', () => chooseConnection(!S.online));
  onTap('#pushNow, #pushNow2, #rPush', () => callIfThere('pushNow'));
  for (const [selector, online] of [
    ['#cOn', true],
    ['#cOff', false],
  ] as const) {
    shell.$(selector)?.addEventListener('change', () => {
      shell.tap();
      chooseConnection(online);
    });
  }

  return { restoreOfflineIdentity, resumeOffline };
}

/**
 * Ends as soon as the book can be worked in; its audit follows. The page's last script, which brings the way to open books, has
 * run before the shell was built.
 */
function openBook({ page }: Pick<Platform, 'page'>): Promise<boolean> {
  return new Promise((resolve) => {
    const stop = listen(page, 'zarlen:book-ready', () => end(true));
    function end(isOpen: boolean): void {
      stop();
      resolve(isOpen);
    }
    void Promise.resolve(globalThis.__zarlenBootCanonicalDatabase?.()).then((isOpen) => end(isOpen === true));
  });
}
