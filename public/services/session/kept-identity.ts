import { isRecord } from '../../../packages/shared/record.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';

/**
 * Whose book this device may open without a connection. It names a person and a business and proves nothing: no token,
 * no password. The book itself stands behind its own lock.
 */
export interface OfflineIdentity {
  email: string;
  userId: string;
  businessId: string;
  businessName: string;
  role: string;
  currency: string;
  timezone?: string;
  modules?: string[];
  regulated_stock_requires_connection?: boolean;
  displayName: string;
  /** Only a sign-in with the server moves it on. */
  expiresAt: string;
  /** Reads that the server refused to this person. While there are any, the identity is not offered. */
  refusedOfflineReferences?: string[];
}

const METADATA_VERSION = 2;
const METADATA_KIND = 'identity-metadata';

const REQUIRED_AUTH_FIELDS = [
  'email',
  'userId',
  'businessId',
  'businessName',
  'role',
  'currency',
  'displayName',
  'expiresAt',
] as const;

/** What the device keeps of an identity that the server has just confirmed. */
export const identityToKeep = (
  identity: TenantIdentity & { displayName?: string },
  email: string,
  expiresAt: number,
): OfflineIdentity => ({
  email,
  userId: identity.userId,
  businessId: identity.businessId,
  businessName: identity.businessName,
  role: identity.role,
  currency: identity.currency.toUpperCase(),
  timezone: identity.timezone || 'UTC',
  modules: identity.modules?.length ? identity.modules.map(String) : ['core'],
  regulated_stock_requires_connection: identity.regulated_stock_requires_connection === true,
  displayName: identity.displayName || email.replace(/@.*/s, ''),
  expiresAt: new Date(expiresAt).toISOString(),
});

/** The text of a kept identity, as it lies in the storage. */
export const writtenIdentity = (record: OfflineIdentity): string =>
  JSON.stringify({ ...record, v: METADATA_VERSION, kind: METADATA_KIND });

/** What the storage holds: an identity with two marks beside its fields. */
export type StoredIdentity = OfflineIdentity & { v?: unknown; kind?: unknown };

export function isValidCachedAuth(record: unknown): record is StoredIdentity {
  return (
    isRecord(record) &&
    REQUIRED_AUTH_FIELDS.every((field) => Object.hasOwn(record, field)) &&
    typeof record.currency === 'string' &&
    /^[A-Z]{3}$/.test(record.currency)
  );
}

export function withoutMarks({ v: _v, kind: _kind, ...record }: StoredIdentity): OfflineIdentity {
  return record;
}

/** Written in the present form. */
export const isMarked = ({ kind }: StoredIdentity): boolean => kind === METADATA_KIND;

/** Nothing where the text can't be read. */
export function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
