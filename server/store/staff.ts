import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { Migration } from './migrations.ts';

/** Somebody who belongs to a business, or did. */
export interface Member {
  readonly personId: string;
  readonly email: string;
  readonly role: string;
  readonly isActive: boolean;
  readonly joinedAt: Date | null;
}

/** The people of each business, for those who manage them. */
export interface Staff {
  list(tenantId: string): Member[];
  add(tenantId: string, personId: string, role: string, now: Date): void;
  /** Changes somebody's role, or shuts them out; who is shut out is signed out of this business at once. */
  change(tenantId: string, personId: string, changes: { role: string; isActive: boolean }): void;
  /** Whether the person belongs to another business too, which a password set here would open as well. */
  worksElsewhere(tenantId: string, personId: string): boolean;
  /** Whether the person belonged to the business, and was shut out. Of whom the server doesn't know it says nothing. */
  isShutOut(tenantId: string, personId: string): boolean;
}

export const staffMigration: Migration = {
  id: '2026-12-26 staff',
  sql: `
    ALTER TABLE memberships ADD COLUMN is_active INTEGER NOT NULL DEFAULT 1;
    ALTER TABLE memberships ADD COLUMN joined_at INTEGER;`,
};

export const createStaff = (file: SqliteLike): Staff => ({
  list: (tenantId) =>
    file
      .all(
        `SELECT m.*, p.email FROM memberships m JOIN people p ON p.id = m.person_id
         WHERE m.tenant_id = ? ORDER BY m.joined_at, p.email`,
        [tenantId],
      )
      .map((row) => ({
        personId: String(row.person_id),
        email: String(row.email),
        role: String(row.role),
        isActive: row.is_active === 1,
        joinedAt: row.joined_at === null ? null : new Date(Number(row.joined_at)),
      })),
  add: (tenantId, personId, role, now) =>
    file.run('INSERT INTO memberships (tenant_id, person_id, role, joined_at) VALUES (?, ?, ?, ?)', [
      tenantId,
      personId,
      role,
      now.getTime(),
    ]),
  change(tenantId, personId, { role, isActive }) {
    file.run('UPDATE memberships SET role = ?, is_active = ? WHERE tenant_id = ? AND person_id = ?', [
      role,
      isActive ? 1 : 0,
      tenantId,
      personId,
    ]);
    if (!isActive)
      file.run('UPDATE sessions SET is_ended = 1 WHERE tenant_id = ? AND person_id = ?', [tenantId, personId]);
  },
  worksElsewhere: (tenantId, personId) =>
    file.get('SELECT 1 FROM memberships WHERE person_id = ? AND tenant_id <> ?', [personId, tenantId]) !== undefined,
  isShutOut: (tenantId, personId) =>
    file.get('SELECT 1 FROM memberships WHERE person_id = ? AND tenant_id = ? AND is_active = 0', [
      personId,
      tenantId,
    ]) !== undefined,
});
