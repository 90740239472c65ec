import type { SqlValue } from '../../packages/database/sqlite-like.ts';
import type { Call, OpenCall } from '../http/route.ts';
import type { Migration } from '../store/migrations.ts';
import type { Session } from '../store/sessions.ts';

/** A record's fields before and after a change. */
export type AuditFields = Readonly<Record<string, SqlValue | boolean>>;

export interface AuditEntry {
  /** The kind of record: `setting`, `module`, `product`. */
  readonly entity: string;
  readonly id: string;
  readonly action: 'create' | 'update' | 'post' | 'reverse' | 'approve' | 'erase' | 'refuse';
  readonly reference?: string;
  /** Only the fields that changed. */
  readonly before?: AuditFields;
  readonly after?: AuditFields;
}

/** What stands in the trail for a personal detail: that it changed, not its value. */
export const HIDDEN = 'hidden';

/** Who did it. */
type Actor = Pick<Session, 'personId' | 'email'>;

/** Adds a change to the business's trail, in the transaction of the call that makes it. */
export function recordChange(
  { book, now, session, headers }: Pick<Call, 'book' | 'now' | 'headers'> & { readonly session: Actor },
  entry: AuditEntry,
): void {
  book.run(
    `INSERT INTO server_audit
       (created_at, entity_type, entity_id, action, reference, user_id, user_email, ip_address, before_state, after_state)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      now.toISOString(),
      entry.entity,
      entry.id,
      entry.action,
      entry.reference ?? null,
      session.personId,
      session.email,
      headers.address,
      entry.before ? JSON.stringify(entry.before) : null,
      entry.after ? JSON.stringify(entry.after) : null,
    ],
  );
}

/**
 * Notes what somebody did with their account, or tried, in the trail of the business that it opens. It has happened by
 * then: a disk that is full keeps nobody out.
 */
export function recordAccess(
  { businesses, now, headers }: OpenCall,
  account: Actor & { readonly tenantId: string },
  entry: Pick<AuditEntry, 'entity' | 'action' | 'after'>,
): void {
  try {
    const { book } = businesses.openBusiness(account.tenantId);
    const change = { ...entry, id: account.personId, reference: account.email };
    recordChange({ book, now, headers, session: account }, change);
  } catch (error) {
    console.error('The trail could not be written:', error);
  }
}

export const auditMigration: Migration = {
  id: '2026-12-26 audit',
  sql: `
    CREATE TABLE server_audit (
      seq INTEGER PRIMARY KEY,
      created_at TEXT NOT NULL,
      entity_type TEXT NOT NULL,
      entity_id TEXT NOT NULL,
      action TEXT NOT NULL,
      reference TEXT,
      user_id TEXT NOT NULL,
      user_email TEXT NOT NULL,
      ip_address TEXT NOT NULL,
      before_state TEXT,
      after_state TEXT
    );
    CREATE INDEX audit_of_record ON server_audit (entity_type, entity_id);`,
};
