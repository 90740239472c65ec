import { IS_HELD } from '../../database/held-operations.ts';
import { insert } from '../../database/insert.ts';
import type { SqliteLike, SqlRow } from '../../database/sqlite-like.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import { entityNameOf } from '../entity-kinds.ts';
import type { SyncChange } from '../wire.ts';
import { authoritativeTenant, isCreateOp, parsePayload, WAITS } from './change.ts';

/**
 * Some changes can't be applied when they come: this device has an unsent edit of the same record, or a record that they
 * need is missing. The feed never sends them again, so the book keeps them until they can be applied or a later version
 * replaces them.
 */

type Reason = 'pending_outbox' | 'version_mismatch';

/** Holds a change back while this device has an unsent edit of the record. New documents never wait: they are known by id. */
export function deferNonCreatePending(db: SqliteLike, kind: string, id: string, change: SyncChange): boolean {
  if (isCreateOp(change) || !hasPendingOutbox(db, kind, id)) return false;
  holdBack(db, change, 'pending_outbox');
  return true;
}

/** True while a write of this record waits for the server. One that the server refused doesn't count. */
export function hasPendingOutbox(db: SqliteLike, kind: string, id: string): boolean {
  // Rows of the first releases name their record only in the payload.
  const row = db.get(
    `SELECT 1 FROM sync_outbox WHERE entity_type = ?1 AND entity_id = ?2 AND NOT ${IS_HELD}
     UNION ALL
     SELECT 1 FROM sync_outbox
     WHERE entity_type IN (?1, '') AND entity_id = '' AND NOT ${IS_HELD}
       AND (entity_type = ?1 OR op_type IN (?1 || ':CREATE', ?1 || ':UPDATE', ?1 || ':DELETE'))
       AND CASE WHEN json_valid(payload) THEN CAST(json_extract(payload, '$.id') AS TEXT) = ?2 END
     LIMIT 1`,
    [kind, id],
  );
  return row !== undefined;
}

/** Keeps a change that has to wait, and records it as a conflict. */
export function holdBack(db: SqliteLike, change: SyncChange, reason: Reason): typeof WAITS {
  recordConflict(db, change, reason);
  return keepForLater(db, change);
}

/** Records that server and device disagree, only once for each change. */
export function recordConflict(db: SqliteLike, change: SyncChange, reason: Reason): void {
  const tenant_id = authoritativeTenant(change);
  const { op_id = 'unknown' } = change;
  const original_payload = JSON.stringify(change.payload) ?? 'null';
  const known = db.get(
    `SELECT 1 FROM sync_conflicts
     WHERE tenant_id = ? AND resolved_at IS NULL AND op_id = ? AND reason = ? AND original_payload = ?`,
    [tenant_id, op_id, reason, original_payload],
  );
  if (known) return;
  insert(db, 'sync_conflicts', { id: uuidv7(), tenant_id, op_id, reason, original_payload, created_at: now() });
}

/** Keeps a change without a conflict: the record that it needs will come. */
export function keepForLater(db: SqliteLike, { piece: _, ...change }: SyncChange): typeof WAITS {
  db.run(
    'INSERT INTO sync_metadata (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
    [keyOf(change, change.server_seq), JSON.stringify(change)],
  );
  return WAITS;
}

/** Removes the waiting versions of a record up to the one that is now in the book, and resolves their conflicts. */
export function settleHeld(db: SqliteLike, change: SyncChange): void {
  for (const row of rowsUpTo(db, change)) {
    db.run('DELETE FROM sync_metadata WHERE key = ?', [row.key ?? null]);
    db.run(
      `UPDATE sync_conflicts SET resolved_at = ?, resolution = 'applied'
       WHERE tenant_id = ? AND resolved_at IS NULL AND op_id = ? AND reason IN ('pending_outbox', 'version_mismatch')`,
      [now(), authoritativeTenant(change), changeOf(row).op_id ?? 'unknown'],
    );
  }
}

/** The earliest waiting version of this record, or `change` if none waits. */
export function firstVersion(db: SqliteLike, change: SyncChange): SyncChange {
  const [first] = rowsUpTo(db, change);
  return first ? changeOf(first) : change;
}

/** The waiting versions of this record up to this one, the oldest first. A quick query comes first: mostly nothing waits. */
const rowsUpTo = (db: SqliteLike, change: SyncChange): SqlRow[] =>
  db.get("SELECT 1 FROM sync_metadata WHERE key LIKE '%:held:%' LIMIT 1")
    ? db.all('SELECT key, value FROM sync_metadata WHERE key BETWEEN ? AND ? ORDER BY key', [
        keyOf(change, 0),
        keyOf(change, change.server_seq),
      ])
    : [];

/** All that waits, in the order in which it happened. */
export const heldChanges = (db: SqliteLike, tenantId: string): SyncChange[] =>
  db
    .all('SELECT value FROM sync_metadata WHERE key BETWEEN ? AND ?', [`${tenantId}:held:`, `${tenantId}:held;`])
    .map(changeOf)
    .sort((a, b) => a.server_seq - b.server_seq);

const changeOf = ({ value }: SqlRow): SyncChange => JSON.parse(String(value));

/** Sorts the changes of a record by their number. */
function keyOf(change: SyncChange, serverSeq: number): string {
  const record = `${entityNameOf(change)}:${recordIdOf(change)}`;
  return `${authoritativeTenant(change)}:held:${record}:${String(serverSeq).padStart(16, '0')}`;
}

/** The record that a change is about; empty when it names none. */
export function recordIdOf(change: SyncChange): string {
  if (change.entity_id) return String(change.entity_id);
  const payload = parsePayload(change);
  const { id, entity_id } = (payload ?? {}) as { id?: unknown; entity_id?: unknown };
  return String(id ?? entity_id ?? '');
}

const now = () => new Date().toISOString();
