import type { OperationType } from '../../../packages/database/open-book.ts';
import { hasLongText } from '../../../packages/shared/text-lengths.ts';
import type { SyncResult } from '../../../packages/sync/wire.ts';
import { checkAccess } from '../../business/access.ts';
import { recordChange } from '../../business/audit.ts';
import { refusalOf } from '../../http/errors.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { bringBackAccounts } from '../accounts/accounts.ts';
import { hasMaster, repeatMaster } from '../masters.ts';
import { settleWriteOffs } from '../money/write-offs.ts';
import { bringBackProducts } from '../products.ts';
import { settleMoves, settlingOnce } from '../stock/late-costs.ts';
import { withAliases } from './aliases.ts';
import { APPLIERS } from './appliers.ts';
import { closeConflict, insteadOfRefused, isDropped, limitRefused, openConflict } from './conflicts.ts';

/** A change that a device made, as it sent it. What couldn't be read is undefined. */
export interface Operation {
  readonly op_id: string;
  readonly entity_type: string | undefined;
  readonly entity_id: string | undefined;
  readonly operation_type: OperationType | undefined;
  readonly payload: Readonly<Record<string, unknown>> | undefined;
  readonly hlc: string | undefined;
  /** Who entered it, as the device says. Rights go by whoever sends it. */
  readonly entered_by?: string | undefined;
  /** The day on which it was done, once somebody has it posted under another one. */
  readonly doneOn?: string;
}

/** What became of an operation that wasn't refused. */
export interface Outcome {
  /** The book held the very record already. */
  readonly duplicate?: boolean;
  /** The server's own id of the record, where it had one. */
  readonly entityId?: string;
}

/**
 * Takes over what devices did, in the order in which it was done. Each operation has one result and stands for itself:
 * one that is refused leaves nothing behind and stops no other. What was taken over once is never taken over again.
 */
export function applyOperations(call: Call, operations: readonly Operation[]): SyncResult[] {
  const distinct = [...new Map(operations.map((operation) => [operation.op_id, operation])).values()];
  const inOrder = distinct.sort((a, b) => ((a.hlc ?? '') < (b.hlc ?? '') ? -1 : 1));
  const results = settlingOnce(call, () => inOrder.map((each) => applyOperation(call, each)));
  if (results.some(({ status }) => status === 'rejected')) limitRefused(call);
  return results;
}

export function applyOperation(call: Call, operation: Operation): SyncResult {
  const { book, now } = call;
  const { op_id, entity_id = null } = operation;
  const known = book.get('SELECT entity_id, applied_at FROM server_operations WHERE op_id = ?', [op_id]);
  if (known) {
    const id = String(known.entity_id || entity_id);
    repeatMaster(call, operation.entity_type ?? '', id, { since: String(known.applied_at), sent: operation.payload });
    return { op_id, entity_id: id, status: 'duplicate' };
  }
  if (isDropped(call, op_id)) {
    repeatMaster(call, operation.entity_type ?? '', withAliases(call, String(entity_id)));
    return { op_id, entity_id, status: 'rejected', reason: 'This change was dropped.', dropped: true };
  }
  try {
    const outcome = book.transaction(() => {
      const pushed: Call = { ...call, isPushed: true, doneOn: operation.doneOn };
      const done = apply(pushed, operation);
      settleMoves(pushed);
      settleWriteOffs(pushed);
      if (!done.duplicate) noteAuthor(pushed, operation, done);
      book.run('INSERT INTO server_operations VALUES (?, ?, ?)', [
        op_id,
        // Kept only where it differs from the id that was sent, for a repeat sends that again.
        done.entityId ?? '',
        // A repeat of an edit asks what has changed since. Sales are never edited, and are too many to keep it for nothing.
        operation.entity_type === 'sale' ? '' : now.toISOString(),
      ]);
      return done;
    });
    closeConflict(call, op_id);
    return { op_id, entity_id: outcome.entityId ?? entity_id, status: outcome.duplicate ? 'duplicate' : 'applied' };
  } catch (error) {
    const refusal = refusalOf(error);
    const { status, message: reason, details } = refusal;
    // The server can't write now, so all other changes would fail, too: the device sends them again later.
    if (status === 503) throw error;
    if (status >= 500) {
      console.error(`A pushed ${operation.entity_type} failed:`, error);
      return {
        op_id,
        entity_id,
        status: 'error',
        reason: 'The server could not take this over. It will be tried again.',
      };
    }
    // The device brings the account back by itself, and never asks again: nobody has anything to decide.
    const isTakenBack = operation.entity_type === 'account' && operation.operation_type === 'DELETE';
    if (!isTakenBack) openConflict(call, operation, refusal);
    return { op_id, entity_id, status: 'rejected', reason, phrase: details.phrase };
  }
}

/** Noted in the trail of changes as if entered on the server. Sales are too many for that: only the journal names their author. */
const TRACED = ['payment', 'purchase', 'return', 'delivery_challan', 'expense', 'journal_entry'];

/** Beside the name of the sender, which alone is proved, the trail bears that of the colleague who left it on the device. */
function noteAuthor(call: Call, operation: Operation, { entityId }: Outcome): void {
  const { entered_by: author, entity_type: entity = '', entity_id = '' } = operation;
  const isOthers = author && author !== call.session.personId;
  const staff = isOthers ? call.people.staff.list(call.tenant.id) : [];
  const colleague = staff.find(({ personId }) => personId === author);
  if (!colleague && !TRACED.includes(entity)) return;
  const after = colleague && { entered_by: colleague.email };
  recordChange(call, { entity, id: entityId ?? entity_id, action: 'post', ...(after && { after }) });
}

const TOO_LONG =
  'One of its texts has more than 10,000 characters. Press Retry: it is posted with the beginning of that text.';

function apply(call: Call, operation: Operation): Outcome {
  const { entity_type: kind = '', entity_id: id, operation_type: type, payload, hlc } = operation;
  const applier = Object.hasOwn(APPLIERS, kind) ? APPLIERS[kind] : undefined;
  if (!applier) refuse(422, 'KIND_UNKNOWN', ['This server keeps no records of the kind "{kind}".', { kind: [kind] }]);
  if (!id) refuse(422, 'ENTITY_ID_MISSING', 'The change does not say which record it concerns.');
  if (!type || !payload || !hlc) refuse(422, 'OPERATION_UNREADABLE', 'The content of the change cannot be read.');
  if (hasLongText(payload)) refuse(422, 'TEXT_TOO_LONG', TOO_LONG);
  // A push needs the rights of the requests that would do the same.
  const [method, path] =
    type === 'CREATE' ? ['POST', applier.path] : ['PUT', `${applier.path}/${encodeURIComponent(id)}`];
  checkAccess(call.tenant, call.role, type === 'DELETE' ? 'DELETE' : method, path, payload);
  const known = withAliases(call, { id, payload: insteadOfRefused(call, kind, payload) });
  if (type === 'CREATE') {
    bringBackProducts(call, known.payload.items);
    bringBackAccounts(call, kind, known.payload);
  }
  const isThere = type === 'CREATE' && hasMaster(call, kind, known.id);
  const outcome = applier.apply(call, { id: known.id, type, payload: { ...known.payload, id: known.id }, hlc });
  // What is sent as new and changed what is there was an edit.
  if (isThere && !outcome.duplicate) {
    checkAccess(call.tenant, call.role, 'PUT', `${applier.path}/${encodeURIComponent(id)}`, payload);
  }
  return outcome;
}
