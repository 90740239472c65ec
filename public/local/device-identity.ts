/*
 * Finds or makes the identity under which a signed-in tenant's book is written on this device.
 * Tenant, user and currency come from the sign-in on each call, while the device id is kept in
 * local storage under a key for the tenant. A record without a usable device id leads to a new
 * one, but a record of another tenant stops the call.
 */
import type { DeviceIdentity } from '../../packages/database/open-book.ts';
import { isRecord } from '../../packages/shared/record.ts';
import type { KeyValueStore, Platform } from '../platform/platform.ts';
import { businessKey, businessKeys, sessionKeys } from '../shared/storage-keys.ts';

/** Who writes the signed-in business's book here. A business keeps its device id, whoever signs in to it. */
export function getOrCreateDeviceIdentity({
  clock,
  random,
  storage,
}: Pick<Platform, 'clock' | 'random' | 'storage'>): DeviceIdentity {
  const { tenantId, userId, functionalCurrency } = signedIn(storage.session);
  if (!tenantId || !userId) {
    throw new Error(
      `Offline mode requires authentication. User must be logged in before database initialization. Missing: ${tenantId ? '' : 'tenantId '}${userId ? '' : 'userId'}`,
    );
  }
  const key = businessKey(businessKeys.deviceIdentity, tenantId);
  const known = storedDeviceId(storage.local, key, tenantId);
  // Only the device id is taken from the record, so another user or a changed currency takes
  // effect without rewriting it.
  if (known) return { deviceId: known, functionalCurrency, tenantId, userId };

  // Up to seven base-36 digits follow the time: a fraction of 0.5 is "0.i" in base 36, which
  // leaves "i".
  const deviceId = `device-${clock.now()}-${random.fraction().toString(36).slice(2, 9)}`;
  const identity = { deviceId, functionalCurrency, tenantId, userId };
  // A storage that is full doesn't keep the book closed: the next start makes another id.
  storage.local.write(key, JSON.stringify(identity));
  return identity;
}

function signedIn(session: KeyValueStore): Omit<DeviceIdentity, 'deviceId'> {
  const identity: unknown = globalThis.__ZARLEN_AUTH_CONTEXT ?? session.readJson(sessionKeys.identity);
  // A missing or non-text field becomes empty text, which the caller refuses for tenant and user
  // but lets through for the currency.
  const text = (name: string) => (isRecord(identity) && typeof identity[name] === 'string' ? identity[name] : '');
  return { tenantId: text('tenantId'), userId: text('userId'), functionalCurrency: text('currency') };
}

function storedDeviceId(local: KeyValueStore, key: string, tenantId: string): string | null {
  if (local.read(key) === null) return null;
  const stored = local.readJson(key) ?? null;
  const owner = isRecord(stored) ? stored.tenantId : undefined;
  // A value that names no tenant is refused too, since its owner is then undefined.
  if (stored !== null && owner !== tenantId) {
    throw new Error(
      `Device identity tenant mismatch: stored=${owner}, auth=${tenantId}. This device holds another tenant's book. To switch businesses, remove the device's book together with its identity record: removing the identity alone leaves the previous business's records on the device.`,
    );
  }
  if (isRecord(stored) && typeof stored.deviceId === 'string' && stored.deviceId) return stored.deviceId;
  console.warn('[init-local-database] Failed to parse stored device ID, creating new');
  return null;
}
