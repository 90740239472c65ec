import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import { keptByPage } from '../offline/kept-by-page.ts';
import { CREDENTIAL_KEYS } from './offline-auth.ts';

/**
 * Signs out on this page at once, and on the server. Never fails: what the server hasn't confirmed, the next page repeats,
 * so nobody has to wait for it.
 */
export async function signOut({ page, storage }: Pick<Platform, 'page' | 'storage'>): Promise<void> {
  const uploader = globalThis.ZarlenUploader;
  const told = uploader?.signOut();
  if (!told) {
    // Only the server can take the cookie away. Until it has, the mark keeps it from signing anybody in.
    storage.local.write(localKeys.logoutPending, '1');
    send(page, 'zarlen:session-cleared');
  }
  clearEveryCredential(storage);
  await told?.catch((error) => console.warn('[logout] server revocation pending', error));
}

/** True when this page has records that the server lacks, or when nobody can tell. */
export function holdsUnsentWork(inPage = keptByPage()): boolean {
  // Staff have no book here, but what they entered without a connection waits in the page, perhaps beside an owner's sales.
  if (isHostedAccess()) return inPage > 0 || globalThis.ZarlenDB?.keepsUnsentWork() === true;
  try {
    const { ready, blocked, unsupported } = globalThis.ZarlenOpeningBooks?.syncBuckets() ?? NOTHING;
    const { pending, held } = globalThis.__ZARLEN_V6_LOCAL__?.queueSummary() ?? { pending: 0, held: 0 };
    return ready.length + blocked.length + unsupported + pending + held + inPage > 0;
  } catch {
    return true;
  }
}

const NOTHING = { ready: [], blocked: [], unsupported: 0 };

function clearEveryCredential({ local, session }: Platform['storage']): void {
  const offlineAuth = globalThis.ZarlenOfflineAuth;
  if (offlineAuth) {
    offlineAuth.clearAllCredentials();
    return;
  }
  for (const key of CREDENTIAL_KEYS.local) local.remove(key);
  for (const key of CREDENTIAL_KEYS.session) session.remove(key);
}
