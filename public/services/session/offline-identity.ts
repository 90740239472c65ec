import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { localKeys, sessionKeys } from '../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';

/** The owner or accountant whom the last sign-in with the server left on this device. */
export async function keptIdentity(): Promise<TenantIdentity | null> {
  const kept = await globalThis.ZarlenOfflineAuth?.getCachedAuth();
  if (!kept?.userId || !kept.businessId || !kept.currency || !fullBookAllowed(kept.role)) return null;
  return {
    userId: kept.userId,
    email: kept.email,
    tenantId: kept.businessId,
    businessId: kept.businessId,
    businessName: kept.businessName ?? '',
    role: kept.role,
    currency: kept.currency.toUpperCase(),
    timezone: kept.timezone ?? 'UTC',
    modules: Array.isArray(kept.modules) ? kept.modules : ['core'],
    regulated_stock_requires_connection: kept.regulated_stock_requires_connection === true,
  };
}

/**
 * Whom "Work offline" lets into a book of this device; what the sign-in card says of it comes from here, too. Nobody after
 * signing out, nor without a PIN in a browser, whose book ends with the page.
 */
export async function offlineIdentity(): Promise<TenantIdentity | null> {
  const kept = await keptIdentity();
  const isOnDevice = kept && (await globalThis.ZarlenBookLock?.persistAllowedFor(kept.tenantId));
  return isOnDevice ? kept : null;
}

/** What the sign-in card promises to whom this device keeps a book for. */
export const WORKS_OFFLINE = 'Sell and write down as always. It is kept on this device, and uploaded once you sign in.';

/** What people read instead of the advice to work offline. */
export const NO_WAY_IN =
  'There is no connection. Until it returns, nobody can sign in again or open the books on this device.';

/** Makes this person the one for whom the page works. Holds no credential: the server still asks for a sign-in. */
export async function workAs(identity: TenantIdentity, { storage }: Pick<Platform, 'storage'>): Promise<void> {
  await globalThis.ZarlenTenantSession?.activate(identity);
  storage.session.mustWrite(sessionKeys.identity, JSON.stringify(identity));
  globalThis.__ZARLEN_AUTH_CONTEXT = identity;
  globalThis.__ZARLEN_ME__ = identity;
  globalThis.DodevaVhell?.applyModuleVisibility?.(identity.modules);
}

/** What the open business has changed since that sign-in: a start without a connection would go by the old ones. */
export function renewKept(
  { storage: { local } }: Pick<Platform, 'storage'>,
  changed: Partial<Pick<TenantIdentity, 'timezone' | 'businessName' | 'modules'>>,
): void {
  const kept = local.readJson(localKeys.offlineIdentity);
  const open = globalThis.ZarlenTenantSession?.context();
  if (!open || !isRecord(kept) || kept.businessId !== open.tenantId) return;
  local.write(localKeys.offlineIdentity, JSON.stringify({ ...kept, ...changed }));
}
