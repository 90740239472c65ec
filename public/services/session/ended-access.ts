import { isRecord } from '../../../packages/shared/record.ts';
import type { KeyValueStore } from '../../platform/platform.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import { fieldsOf } from '../answers/answer-reading.ts';

/**
 * Whom this device lets in without a connection, as a page asks the server about them that nobody is signed in to. All tabs
 * share one session, which may be somebody else's, so this isn't whom the page works for.
 */
export function keptHeaders(local: KeyValueStore): Record<string, string> {
  const { businessId, userId } = fieldsOf(local.readJson(localKeys.offlineIdentity));
  return typeof businessId === 'string' && typeof userId === 'string'
    ? { 'X-Kept-Tenant': businessId, 'X-Kept-User': userId }
    : {};
}

/**
 * Call it with every refusal. Where the server says that this very person was shut out, or signed out from elsewhere, the device
 * lets them in no more without a connection either. True then. An ended session alone says no such thing.
 */
export function endsKeptAccess(local: KeyValueStore, refusal: unknown): boolean {
  const { userId } = fieldsOf(local.readJson(localKeys.offlineIdentity));
  if (!isRecord(refusal) || typeof userId !== 'string' || refusal.ended_for !== userId) return false;
  for (const key of [localKeys.offlineIdentity, localKeys.cachedUser]) local.remove(key);
  return true;
}
