import { toast } from '../../core/toast.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { sessionKeys } from '../../shared/storage-keys.ts';
import { ownKeptByPage } from '../offline/kept-by-page.ts';
import { shellOwnsPage } from '../staff/hosted-menu.ts';
import { holdsUnsentWork, signOut } from './hosted-sign-out.ts';
import { INACTIVE_MINUTES, watchInactivity } from './inactivity.ts';

const person = () => globalThis.ZarlenTenantSession?.context() ?? globalThis.__ZARLEN_ME__;

/** Signs out whoever has left the device alone, on every page, and tells it when somebody is back. */
export function installInactivitySignOut(platform: Platform): void {
  const { session } = platform.storage;
  /** The sign-in of staff is another page, which tells it them: on a slow line this one is still seen for a while. */
  let isLeaving = false;
  // Whoever signed in again elsewhere needn't be told here.
  listen(platform.page, 'zarlen:tenant-active', () => {
    isLeaving = false;
    session.remove(sessionKeys.endedIdle);
  });
  watchInactivity(platform, {
    isSignedIn: () => Boolean(person()),

    async expire() {
      if (holdsTheOnlyCopy(platform)) return false;
      session.write(sessionKeys.endedIdle, '1');
      isLeaving = !shellOwnsPage();
      await signOut(platform);
      if (isLeaving) globalThis.location.hash = '#/login';
      return true;
    },

    onReturn() {
      if (isLeaving || !session.read(sessionKeys.endedIdle) || person()) return;
      session.remove(sessionKeys.endedIdle);
      toast(['Session expired due to {minutes} minutes of inactivity.', { minutes: INACTIVE_MINUTES }], 'warn');
    },
  });
}

/**
 * An owner's book stays open while signing out could cost work or lock the owner out: it holds what the server lacks, or
 * there is no server to sign in to again. Behind a PIN the shell locks it instead. Staff have no book, and come to the sign-in on
 * a new page: what they entered without a connection would be gone.
 */
function holdsTheOnlyCopy({ network }: Platform): boolean {
  const identity = globalThis.ZarlenTenantSession?.context();
  if (!identity) return false;
  if (!fullBookAllowed(identity.role)) return ownKeptByPage() > 0;
  const isLockedByShell = shellOwnsPage() && globalThis.ZarlenBookLock?.status().mode === 'pin';
  if (isLockedByShell || !network.online() || !globalThis.ZarlenUploader?.isAuthenticated()) return true;
  return holdsUnsentWork(ownKeptByPage());
}
