import { localBookReadiness } from '../../local/book-readiness.ts';
import { isStored } from '../../local/unconfirmed-saves.ts';
import { ApiError } from '../../shared/api-error.ts';
import { fullBookAllowed, isHostedAccess } from '../../shared/offline-access.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';
import type { OfflineIdentity } from '../session/kept-identity.ts';
import { isBookLocked, offlineSalesBook } from './offline-sales-book.ts';
import { offlineSalesContext } from './offline-sales-caches.ts';
import { readOfflineSales } from './offline-sales-reads.ts';

/** Ends when this person may open New Sale without the server, on what the book holds. */
export async function authorizeOfflineSaleView(): Promise<void> {
  const identity = globalThis.ZarlenTenantSession?.context();
  if (!identity) throw new Error('Sign in online to this business once before opening New Sale offline.');
  if (!fullBookAllowed(identity.role)) {
    throw new Error('This role needs a signed-in connection for New Sale. Reconnect or ask the owner.');
  }
  if (isBookLocked()) throw new Error('Unlock this business book before opening New Sale.');
  if (!globalThis.__ZARLEN_V6_LOCAL__) {
    throw new Error('Connect and sync once. After that New Sale works offline, too.');
  }
  const book = offlineSalesBook();
  const owner = ownerOfBook();
  const auth = globalThis.ZarlenOfflineAuth;
  const kept = (await auth?.getCachedAuth()) ?? null;
  owner.verify();
  if (auth?.offlineReferenceAccessRefused(identity)) {
    throw new ApiError(
      'Online access to sales reference data was refused. Reconnect and review this business access; your draft and saved records are kept.',
      { status: 403, code: 'OFFLINE_PERMISSION_REFUSED' },
    );
  }
  if (!kept || !isSamePerson(kept, identity)) {
    throw new ApiError(
      'Offline authorization for this business is unavailable or expired. Sign in online again; your saved records are kept.',
      { status: 403, code: 'OFFLINE_AUTH_REQUIRED' },
    );
  }
  offlineSalesContext(book);
  const sql = "SELECT 1 FROM accounts WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' LIMIT 1";
  if (!book.raw().get(sql, [identity.tenantId])) {
    throw new Error('Connect and sync once. After that New Sale works offline, too.');
  }
}

/** Ends when the book may answer for the server. */
export async function authorizeLocalSaleReferences(): Promise<void> {
  const owner = ownerOfBook();
  if (isHostedAccess()) throw new Error('With your role the lists need the internet.');
  await authorizeOfflineSaleView();
  owner.verify();
  const book = offlineSalesBook();
  const isSaved = globalThis.ZarlenDB?.db?.persistenceHealth().ok !== false;
  // The last save failed. It is tried again here, because there may be room by now.
  if (!isSaved && !(await isStored(book))) {
    throw new Error('It isn’t known whether this device saved it. Keep this page open and try again.');
  }
  owner.verify();
  const readiness = localBookReadiness(book, globalThis.ZarlenTenantSession?.context());
  if (!readiness.ready) throw new ApiError(readiness.reason, { status: 503, code: 'OFFLINE_DATA_UNAVAILABLE' });
}

/** Gives a reader of the sales screens' paths. Whether the book may answer is found out once for all of its reads. */
export function localSaleReferenceReader(): (path: string) => Promise<unknown> {
  const owner = ownerOfBook();
  const authorized = authorizeLocalSaleReferences();
  // Each read awaits it and tells of a failure. Without this, the browser would report it as unhandled before that.
  authorized.catch(() => {});
  return async (path) => {
    await authorized;
    owner.verify();
    const answer = await readOfflineSales(path);
    owner.verify();
    return answer;
  };
}

/** The open book is part of it, and whether it is locked. */
export const ownerOfBook = () => businessOwner(() => [globalThis.__ZARLEN_V6_LOCAL__, isBookLocked()]);

/** The device drops a kept identity that has expired, so there is no day to test here. */
const isSamePerson = (kept: OfflineIdentity, { userId, tenantId, role, currency }: TenantIdentity) =>
  kept.userId === userId && kept.businessId === tenantId && kept.role === role && kept.currency === currency;
