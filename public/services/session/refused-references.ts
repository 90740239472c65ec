import type { KeyValueStore } from '../../platform/platform.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';
import { isMarked, isValidCachedAuth, type OfflineIdentity, parsed } from './kept-identity.ts';

/** The same person in the same business with the same rights. */
export type ScopedIdentity = Pick<TenantIdentity, 'userId' | 'role' | 'currency'> & Partial<Record<BusinessId, string>>;
type BusinessId = 'businessId' | 'tenantId';

/** An offline sale rests on these lists: the person must be allowed to see each. */
const referencePaths: readonly unknown[] = [
  '/customers',
  '/products',
  '/locations',
  '/services',
  '/tax/rates',
  '/tax/location',
  '/accounts',
  '/settings',
];

/** The lists that the server refused to a person. While there are any, the kept identity is not offered. */
export interface RefusedReferences {
  /** Notes whether the server let the person read a path. */
  note(identity: ScopedIdentity | null, path: string, allowed: boolean): void;
  isRefused(identity: ScopedIdentity | null): boolean;
  /** The server has just confirmed the person anew. */
  forget(identity: ScopedIdentity): void;
}

/** `clear` erases the kept identity. */
export function watchReferences(local: KeyValueStore, clear: () => void): RefusedReferences {
  const refusedScopes = new Map<string, Set<string>>();

  function note(identity: ScopedIdentity | null, path: string, allowed: boolean): void {
    const route = path.replace(/\?.*/s, '').replace(/^\/api(?=\/)/, '');
    if (!identity || !referencePaths.includes(route)) return;
    if (noteInRecord(authScope(identity), route, allowed) || allowed) return;
    // A refusal that can't be kept would be forgotten with the page, and the identity offered again.
    refusedScopes.set(authScope(identity), new Set([route]));
    clear();
  }

  /** False when the storage refused. */
  function noteInRecord(scope: string, route: string, allowed: boolean): boolean {
    const text = local.read(localKeys.offlineIdentity);
    if (text === undefined) return false;
    const record = parsed(text ?? '');
    if (!isValidCachedAuth(record) || !isMarked(record) || authScope(record) !== scope) return true;

    const routes = new Set([...(refusedScopes.get(scope) ?? []), ...refusedReferences(record)]);
    if (allowed) routes.delete(route);
    else routes.add(route);
    const refusedOfflineReferences = routes.size > 0 ? [...routes] : undefined;
    const noted = JSON.stringify({ ...record, refusedOfflineReferences });
    if (!local.write(localKeys.offlineIdentity, noted)) return false;

    if (refusedOfflineReferences) refusedScopes.set(scope, routes);
    else refusedScopes.delete(scope);
    return true;
  }

  function isRefused(identity: ScopedIdentity | null): boolean {
    if (!identity) return false;
    const scope = authScope(identity);
    if (refusedScopes.has(scope)) return true;
    const record = local.readJson(localKeys.offlineIdentity);
    return isValidCachedAuth(record) && authScope(record) === scope && refusedReferences(record).length > 0;
  }

  return {
    note,
    isRefused,
    forget: (identity) => void refusedScopes.delete(authScope(identity)),
  };
}

function authScope({ businessId, tenantId, userId, role, currency }: ScopedIdentity): string {
  return JSON.stringify([businessId || tenantId, userId, role, currency]);
}

function refusedReferences({ refusedOfflineReferences: routes }: OfflineIdentity): string[] {
  return Array.isArray(routes) ? routes.filter((route) => referencePaths.includes(route)) : [];
}
