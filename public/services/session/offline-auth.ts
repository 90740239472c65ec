/*
 * Keeps one identity in local storage, so that a person whom the server has confirmed can sign in
 * again without a connection. updateCachedAuth writes the record; getCachedAuth reads it, converts
 * an older sealed one and passes it through admitted, which checks role, refused lists and expiry
 * on every read. A record that fails for good is erased on the spot, so reading can also delete.
 * The last text and its record stay in memory and are used only while the stored text is still the
 * same.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { publish } from '../../shared/publish.ts';
import { localKeys, sessionKeys } from '../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';
import {
  identityToKeep,
  isValidCachedAuth,
  type OfflineIdentity,
  parsed,
  withoutMarks,
  writtenIdentity,
} from './kept-identity.ts';
import { decryptLegacyRecord, isLegacyRecord, type LegacyRecord } from './offline-auth-legacy.ts';
import { type ScopedIdentity, watchReferences } from './refused-references.ts';

/** The sign-in as the hosted front end reads it. */
export interface OfflineSignIn {
  user: { user_id: string; email: string; display_name: string };
  business: {
    business_id: string;
    name: string;
    currency: string;
    timezone: string;
    modules: string[];
    regulated_stock_requires_connection: boolean;
  };
  role: string;
}

export interface OfflineAuth {
  /** The kept identity when it may be used now, else null. */
  getCachedAuth(): Promise<OfflineIdentity | null>;
  /**
   * Runs the full check of getCachedAuth, so asking may also convert or erase the stored record.
   */
  hasCachedAuth(): Promise<boolean>;
  /**
   * Rejects when no kept identity may be used now; it contacts no server.
   */
  offlineLogin(): Promise<OfflineSignIn>;
  /** Keeps the identity that the server has just confirmed, for another 30 days. */
  updateCachedAuth(identity: TenantIdentity & { displayName?: string }): Promise<void>;
  clearCachedAuth(): void;
  /** Removes everything on this device that could sign somebody in. */
  clearAllCredentials(): void;
  /**
   * Read straight from the storage without checking it, so a date already past is still returned;
   * null for a sealed older record, which has no such field in the open.
   */
  getCachedAuthExpiration(): string | null;
  getCachedAuthEmail(): string | null;
  /** Notes whether the server let the person read a path. */
  noteOfflineReferenceAccess(identity: ScopedIdentity | null, path: string, allowed: boolean): void;
  offlineReferenceAccessRefused(identity: ScopedIdentity | null): boolean;
}

declare global {
  var ZarlenOfflineAuth: OfflineAuth | undefined;
}

/** Every key that can sign somebody in on this device, or could in earlier releases. */
export const CREDENTIAL_KEYS = Object.freeze({
  local: [
    localKeys.olderToken,
    localKeys.offlineIdentity,
    localKeys.cachedUser,
    localKeys.oldestToken,
    localKeys.olderSealingKey,
  ],
  session: [sessionKeys.identity, sessionKeys.olderToken, sessionKeys.oldestToken],
} as const);

/**
 * 2,592,000,000 ms: an identity confirmed on 1 March at 00:00 UTC expires on 31 March at 00:00
 * UTC.
 */
const LEASE_MS = 30 * 24 * 60 * 60 * 1_000;

export function createOfflineAuth({ clock, storage: { local, session } }: Platform): OfflineAuth {
  /** The stored text that was read last, with its record. */
  let decryptedAuthCache: { text: string; record: OfflineIdentity } | null = null;
  // The two work on the same stored record: admitted asks here for refusals, and a refusal that
  // can't be written there calls clearCachedAuth.
  const references = watchReferences(local, clearCachedAuth);

  async function getCachedAuth(): Promise<OfflineIdentity | null> {
    try {
      // The await matters: without it a rejected read would pass this try by and reach the caller
      // instead of becoming null.
      return await readCachedAuth();
    } catch (error) {
      logAuthEvent('get_cached_auth_error', { error: nameOf(error) });
      return null;
    }
  }

  async function readCachedAuth(): Promise<OfflineIdentity | null> {
    const text = local.read(localKeys.offlineIdentity);
    if (!text) {
      decryptedAuthCache = null;
      logAuthEvent('no_cached_auth');
      return null;
    }
    // Unchanged text spares parsing and decrypting, but not admitted: the lease may have run out
    // or a list been refused since the last read.
    if (decryptedAuthCache?.text === text) return admitted(decryptedAuthCache.record);

    let stored = parsed(text);
    let current = text;
    if (stored === undefined) return rejected('cached_auth_parse_error', { error: 'SyntaxError' });
    if (isLegacyRecord(stored)) {
      stored = await opened(stored);
      // Somebody may have signed in or out meanwhile.
      if (local.read(localKeys.offlineIdentity) !== text) return readCachedAuth();
      if (!stored) return rejected('cached_auth_decryption_failed');
      // A record that carries a token is not rewritten; it falls through to the rejection below.
      // `current` becomes the new text, so that the copy in memory matches the storage on the next
      // read.
      if (isValidCachedAuth(stored) && !Object.hasOwn(stored, 'token')) current = store(stored);
    }
    // Comes after the rewrite: if store throws, this line isn't reached and the sealed record
    // still has its key.
    local.remove(localKeys.olderSealingKey);

    if (isRecord(stored) && Object.hasOwn(stored, 'token')) return rejected('legacy_bearer_cache_rejected');
    if (!isValidCachedAuth(stored)) return rejected('cached_auth_invalid_structure');
    const record = admitted(withoutMarks(stored));
    if (!record) return null;
    logAuthEvent('cached_auth_loaded', { role: record.role });
    decryptedAuthCache = { text: current, record };
    // A copy, so that a caller who changes the result doesn't change the record in memory.
    return structuredClone(record);
  }

  async function opened(record: LegacyRecord): Promise<unknown> {
    const key = local.read(localKeys.olderSealingKey);
    try {
      return key ? await decryptLegacyRecord(record, key) : null;
    } catch (error) {
      logAuthEvent('legacy_record_unreadable', { error: nameOf(error) });
      return null;
    }
  }

  /** A copy of the record when it may be used now. */
  function admitted(record: OfflineIdentity): OfflineIdentity | null {
    if (!fullBookAllowed(record.role)) {
      clearCachedAuth();
      return null;
    }
    // Not erased, unlike the other cases: once the server allows the list again, note takes it off
    // the record and the identity is offered as before.
    if (references.isRefused(record)) return null;
    // An unreadable date parses to NaN, which is never greater than now, so it counts as expired.
    // So does a lease that ends at this very millisecond.
    if (Date.parse(record.expiresAt) > clock.now()) return structuredClone(record);
    return rejected('cached_auth_expired', { expiresAt: record.expiresAt });
  }

  /** Erases a record that can never be used again. */
  function rejected(event: string, details?: object): null {
    logAuthEvent(event, details);
    clearCachedAuth();
    return null;
  }

  /** Writes the record and gives the text that now lies in the storage. */
  function store(record: OfflineIdentity): string {
    const text = writtenIdentity(record);
    local.mustWrite(localKeys.offlineIdentity, text);
    return text;
  }

  async function updateCachedAuth(identity: TenantIdentity & { displayName?: string }): Promise<void> {
    const { businessId, currency, role } = identity;
    const email = identity.email || previouslyCachedEmail(identity);
    // Gathers the names of all empty fields, so that one error tells everything: no address and no
    // currency give "email, currency".
    const missing = Object.entries({ email, businessId, currency }).flatMap(([name, value]) => (value ? [] : [name]));
    if (missing.length > 0) throw new Error(`updateCachedAuth: missing required fields: ${missing.join(', ')}`);
    // A role without the full book keeps nothing here, and whatever an earlier person left is
    // erased too.
    if (!fullBookAllowed(role)) return clearCachedAuth();
    try {
      const record = identityToKeep(identity, email, clock.now() + LEASE_MS);
      // A fresh confirmation starts with no refusals: those in memory go here, and the new record
      // is built without the stored ones.
      references.forget(record);
      local.remove(localKeys.olderSealingKey);
      decryptedAuthCache = { text: store(record), record };
      logAuthEvent('cached_auth_updated', { role });
    } catch (error) {
      logAuthEvent('update_cached_auth_error', { error: nameOf(error) });
      // Passed on, unlike in getCachedAuth: the caller must learn that nothing new was kept.
      throw error;
    }
  }

  /** A session that the server restored from its cookie may not know the address. */
  function previouslyCachedEmail({ userId, businessId }: TenantIdentity): string {
    const kept = local.readJson(localKeys.offlineIdentity);
    // Only the same person in the same business may inherit the address; otherwise a sign-in would
    // be kept under somebody else's. The empty result then counts as a missing field in
    // updateCachedAuth.
    if (!isRecord(kept) || kept.userId !== userId || kept.businessId !== businessId) return '';
    if (typeof kept.email !== 'string' || !kept.email) return '';
    console.debug('[offline-auth] the server gave no address; keeping the one already on this device');
    return kept.email;
  }

  async function offlineLogin(): Promise<OfflineSignIn> {
    const kept = await getCachedAuth();
    if (!kept) {
      logAuthEvent('offline_login_no_credentials');
      throw new Error('Offline login requires cached credentials from a previous successful login');
    }
    logAuthEvent('offline_login_success', { role: kept.role });
    return signInOf(kept);
  }

  function clearCachedAuth(): void {
    decryptedAuthCache = null;
    const keys = [localKeys.offlineIdentity, localKeys.cachedUser, localKeys.olderSealingKey];
    // Tries every key even when one can't be removed, and logs those that stayed.
    const left = keys.filter((key) => !local.remove(key));
    if (left.length > 0) logAuthEvent('clear_cached_auth_error', { left });
    else logAuthEvent('cached_auth_cleared');
  }

  function clearAllCredentials(): void {
    decryptedAuthCache = null;
    // Goes beyond clearCachedAuth: older tokens go as well, and the identity of the session.
    for (const key of CREDENTIAL_KEYS.local) local.remove(key);
    for (const key of CREDENTIAL_KEYS.session) session.remove(key);
    logAuthEvent('all_credentials_cleared');
  }

  function storedText(field: 'expiresAt' | 'email'): string | null {
    const record = local.readJson(localKeys.offlineIdentity);
    const value = isRecord(record) ? record[field] : null;
    return typeof value === 'string' && value ? value : null;
  }

  return {
    getCachedAuth,
    hasCachedAuth: async () => (await getCachedAuth()) !== null,
    offlineLogin,
    updateCachedAuth,
    clearCachedAuth,
    clearAllCredentials,
    getCachedAuthExpiration: () => storedText('expiresAt'),
    getCachedAuthEmail: () => storedText('email'),
    noteOfflineReferenceAccess: references.note,
    offlineReferenceAccessRefused: references.isRefused,
  };
}

export const installOfflineAuth = (platform: Platform) => publish('ZarlenOfflineAuth', createOfflineAuth(platform));

/**
 * Fills in fields that a kept record may lack: without modules it gives ['core'], without a time
 * zone 'UTC'.
 */
const signInOf = (kept: OfflineIdentity): OfflineSignIn => ({
  user: { user_id: kept.userId, email: kept.email, display_name: kept.displayName },
  business: {
    business_id: kept.businessId,
    name: kept.businessName,
    currency: kept.currency,
    timezone: kept.timezone || 'UTC',
    modules: Array.isArray(kept.modules) ? kept.modules : ['core'],
    regulated_stock_requires_connection: kept.regulated_stock_requires_connection === true,
  },
  role: kept.role,
});

/**
 * Only the name reaches the log, since an error's message may quote the text that failed to parse.
 */
const nameOf = (error: unknown) => (error instanceof Error ? error.name : typeof error);

/** Never names the record or anything in it that could identify somebody. */
function logAuthEvent(event: string, details: object = {}): void {
  console.info(`[offline-auth] ${event}:`, details);
}
