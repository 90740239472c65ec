import { randomBytes } from 'node:crypto';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import { serviceKey } from '../../public/shared/service-key.ts';
import type { Migration } from './migrations.ts';
import { digestOf } from './secrets.ts';
import type { Session } from './sessions.ts';

/** A key by which other software reads a business. The key itself is known to nobody but who was given it. */
export interface ServiceKey {
  readonly id: string;
  readonly name: string;
  readonly scopes: readonly string[];
  readonly createdAt: string;
  readonly expiresAt: string;
  readonly revokedAt: string | null;
}

export type NewServiceKey = Pick<ServiceKey, 'id' | 'name' | 'scopes' | 'expiresAt'>;

export interface ServiceKeys {
  /** The latest first. */
  list(tenantId: string): ServiceKey[];
  /** Gives the key, for this once. It may do no more than the person who issues it may, now and later. */
  issue(key: NewServiceKey, issuer: Pick<Session, 'tenantId' | 'personId'>, now: Date): string;
  /** Revokes a key; one that was revoked before stays so since then. Nothing where the business has no such key. */
  revoke(tenantId: string, id: string, now: Date): ServiceKey | undefined;
  /** Whom a key that still holds speaks for, and what it may read. */
  find(key: string, now: Date): { readonly session: Session; readonly scopes: readonly string[] } | undefined;
}

export const serviceKeysMigration: Migration = {
  id: '2026-12-28 service keys',
  sql: `
    CREATE TABLE service_keys (
      id TEXT PRIMARY KEY,
      key_digest TEXT NOT NULL UNIQUE,
      tenant_id TEXT NOT NULL,
      person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
      name TEXT NOT NULL,
      scopes TEXT NOT NULL,
      created_at TEXT NOT NULL,
      expires_at TEXT NOT NULL,
      revoked_at TEXT
    ) WITHOUT ROWID;
    CREATE INDEX service_keys_of_business ON service_keys (tenant_id);`,
};

export function createServiceKeys(file: SqliteLike): ServiceKeys {
  const list = (tenantId: string) =>
    file
      .all('SELECT * FROM service_keys WHERE tenant_id = ? ORDER BY created_at DESC, id', [tenantId])
      .map((row) => keyOf(row));

  return {
    list,
    issue({ id, name, scopes, expiresAt }, { tenantId, personId }, now) {
      const key = serviceKey(id, randomBytes(32).toString('hex'));
      file.run(
        `INSERT INTO service_keys (id, key_digest, tenant_id, person_id, name, scopes, created_at, expires_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        [id, digestOf(key), tenantId, personId, name, JSON.stringify(scopes), now.toISOString(), expiresAt],
      );
      return key;
    },
    revoke(tenantId, id, now) {
      file.run('UPDATE service_keys SET revoked_at = ? WHERE tenant_id = ? AND id = ? AND revoked_at IS NULL', [
        now.toISOString(),
        tenantId,
        id,
      ]);
      return list(tenantId).find((key) => key.id === id);
    },
    find(key, now) {
      const row = file.get(
        `SELECT k.*, p.email, m.role FROM service_keys k
         JOIN people p ON p.id = k.person_id
         JOIN memberships m ON m.person_id = k.person_id AND m.tenant_id = k.tenant_id AND m.is_active = 1
         WHERE k.key_digest = ? AND k.revoked_at IS NULL`,
        [digestOf(key)],
      );
      if (!row || Date.parse(String(row.expires_at)) <= now.getTime()) return undefined;
      const { id, scopes } = keyOf(row);
      return { scopes, session: speaksFor(row, id) };
    },
  };
}

/** The software works in the person's name, and has proved nothing else. */
const speaksFor = (row: SqlRow, id: string): Session => ({
  id,
  personId: String(row.person_id),
  email: String(row.email),
  tenantId: String(row.tenant_id),
  role: String(row.role),
  carrier: 'bearer',
  platform: 'service',
  provedAt: new Date(0),
  provedStep: null,
  token: '',
});

const keyOf = (row: SqlRow): ServiceKey => ({
  id: String(row.id),
  name: String(row.name),
  scopes: JSON.parse(String(row.scopes)),
  createdAt: String(row.created_at),
  expiresAt: String(row.expires_at),
  revokedAt: row.revoked_at === null ? null : String(row.revoked_at),
});
