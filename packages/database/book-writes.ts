import { hasLongText } from '../shared/text-lengths.ts';
import { insert } from './insert.ts';
import type { DeviceIdentity, MutationSpec, OutboxOperation, ServerRowApplier } from './open-book.ts';
import { OutboxError } from './outbox-error.ts';
import type { SqliteLike } from './sqlite-like.ts';

/** How a book signs what it queues. */
interface Signature {
  opId: string;
  hlc: string;
  engineVersion: string;
  schemaVersion: number;
}

/** The server would refuse it. Said here, whoever typed it shortens it at once. */
const TOO_LONG = 'One of the texts has more than 10,000 characters. Shorten it, then save again.';

/** Writes a record and its place in the upload queue in one transaction: neither is ever there without the other. */
export function writeAndQueue(
  db: SqliteLike,
  { tenantId, deviceId, userId }: DeviceIdentity,
  { entityType, entityId, operationType, payload, apply }: MutationSpec,
  { opId, hlc, engineVersion, schemaVersion }: Signature,
): OutboxOperation {
  if (hasLongText(payload)) throw new OutboxError('TEXT_TOO_LONG', TOO_LONG);
  const operation: OutboxOperation = {
    op_id: opId,
    tenant_id: tenantId,
    device_id: deviceId,
    user_id: userId,
    entity_type: entityType,
    entity_id: entityId,
    operation_type: operationType,
    payload: JSON.stringify(payload),
    client_created_at: new Date().toISOString(),
    hlc,
    schema_version: schemaVersion,
    attempts: 0,
    last_error: null,
  };
  db.transaction(() => {
    apply(db);
    insert(db, 'sync_outbox', {
      ...operation,
      op_type: `${entityType}:${operationType}`,
      engine_version: engineVersion,
      created_at: operation.client_created_at,
    });
  });
  return operation;
}

/** Applies a page of the server's rows; one row of another business refuses them all. */
export function applyOwnRows<Row extends object>(
  db: SqliteLike,
  tenantId: string,
  rows: readonly Row[],
  applier: ServerRowApplier<Row>,
): void {
  for (const row of rows) {
    if ('tenant_id' in row && (row.tenant_id ?? tenantId) !== tenantId) {
      throw new OutboxError(
        'SYNC_TENANT_MISMATCH',
        'Server sync page contains a row for another tenant; refusing the entire page.',
      );
    }
    applier(db, { ...row, tenant_id: tenantId });
  }
}
