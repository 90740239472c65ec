/*
 * Checks a downloaded page before the pull manager applies any of it or asks for the next. The
 * page's own position is tested first, because the changes are then measured against it: their
 * numbers must rise from `since` and end by `cursor`. Each change must also name a known kind of
 * operation, a readable HLC and the right tenant.
 */
import { decodeHlc } from '../../../packages/shared/hlc.ts';
import type { SyncChange, SyncPullPage } from '../../../packages/sync/wire.ts';

/** Fails with the first thing that is wrong in a page of this business's changes after `since`. */
export function validatePage(page: SyncPullPage, since: number, tenantId: string): void {
  if (!Array.isArray(page?.changes)) throw new Error('[pull] Invalid changes page');
  const { changes, cursor, head, has_more } = page;
  // Equal to `since` is allowed: that is the empty page when nothing new exists.
  if (!Number.isSafeInteger(cursor) || cursor < since) {
    throw new Error(`[pull] Invalid cursor ${cursor}; expected >= ${since}`);
  }
  if (!Number.isSafeInteger(head) || head < cursor) {
    throw new Error(`[pull] Invalid sync head ${head}; expected >= cursor ${cursor}`);
  }
  // Asking again after the same position would never come to an end.
  if (has_more !== cursor < head || (has_more && cursor === since)) {
    // After 40 with a head of 50, a cursor still at 40 fails whatever `has_more` says.
    throw new Error('[pull] Invalid has_more on sync page');
  }
  // After 40 with cursor 43, the numbers 41 and 43 pass, as gaps are allowed; a second 41 or a 44
  // fails.
  let previous = since;
  for (const change of changes) {
    const sequence = Number(change.server_seq);
    if (!Number.isSafeInteger(sequence) || sequence <= previous || sequence > cursor) {
      throw new Error(`[pull] Invalid/non-monotonic server sequence ${change.server_seq}`);
    }
    previous = sequence;
    validateChange(change, tenantId);
  }
}

const OPERATION = /^[a-z][\w-]*:(create|update|delete)$/i;

function validateChange({ server_seq, op_type, hlc, tenant_id }: SyncChange, tenantId: string): void {
  if (typeof op_type !== 'string' || !OPERATION.test(op_type))
    throw new Error(`[pull] Invalid operation type ${op_type}`);
  if (typeof hlc !== 'string' || !decodeHlc(hlc)) throw new Error(`[pull] Invalid HLC on server_seq ${server_seq}`);
  if (!tenant_id) throw new Error(`[pull] Missing tenant_id on server_seq ${server_seq}`);
  if (String(tenant_id) !== tenantId) {
    throw new Error(`[pull] Row ${server_seq} belongs to tenant ${tenant_id}, not the signed-in tenant`);
  }
}
