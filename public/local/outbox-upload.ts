import { REFUSED, UNREADABLE } from '../../packages/database/held-operations.ts';
import type { LocalBook, OperationType } from '../../packages/database/open-book.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { takeBack } from '../../packages/database/take-back.ts';
import { retireTwin } from '../../packages/database/twins.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { MAX_PUSH_OPERATIONS, type SyncOperation, type SyncResult } from '../../packages/sync/wire.ts';
import { businessOwner } from '../shared/owner-snapshot.ts';
import { areUploadsHeld, confirmSaves } from './unconfirmed-saves.ts';

/** Sends a batch once, or as often as the sender sees fit. What it throws leaves the queue as it was. */
export type SendOperations = (operations: SyncOperation[]) => Promise<Answer[] | { results: Answer[] }>;

interface Answer extends SyncResult {
  error?: string | null;
  server_seq?: number | null;
}

export interface BatchOptions {
  limit?: number;
  /** The operations that stayed in the queue in this run. Given to every batch of a run, it keeps them from going twice. */
  tried?: Set<string>;
}

export interface UploadedBatch {
  /** Nothing was sent: a document of the book may not be stored on this device yet. */
  held: boolean;
  /** Operations that have left the queue: the server has them now, or a person has dropped them there. */
  uploaded: number;
  /** How many of them were dropped; nothing where none was. */
  dropped?: number;
  /** Why each of the others stays, in the server's words. */
  reasons: string[];
}

const sentHere = new Set<unknown>();

/** Whether this page has sent the record. Without a PIN, it may be one that the last visit left, and in no list here. */
export const wasSentHere = (recordId: unknown): boolean => sentHere.has(recordId);

const leftOut = new Set<unknown>();

/** Whether this page has heard that a person left the record out of the books. */
export const wasLeftOut = (recordId: unknown): boolean => leftOut.has(recordId);

/**
 * Sends the next batch of the book's queue and settles it. Whoever uploads does it here, so that all treat the queue
 * alike: an operation leaves it only when the server's answer names it as taken over; a refused one stays, is shown as
 * held and goes again in later runs, behind those that were never refused, until a person drops it. Without anything to
 * send, the answer is empty.
 *
 * ```ts
 * const tried = new Set<string>();
 * let batch: UploadedBatch;
 * do batch = await uploadBatch(book, send, { tried });
 * while (batch.uploaded + batch.reasons.length > 0);
 * ```
 */
export async function uploadBatch(
  book: LocalBook,
  send: SendOperations,
  { limit = MAX_PUSH_OPERATIONS, tried = new Set() }: BatchOptions = {},
): Promise<UploadedBatch> {
  const owner = businessOwner();
  await confirmSaves(book);
  // Another business may be open by now, and `send` would take these to it.
  owner.verify();
  if (areUploadsHeld(book)) return { held: true, uploaded: 0, reasons: [] };

  const rows = book
    .pending(limit + tried.size)
    .filter((row) => !tried.has(String(row.op_id)))
    .slice(0, limit);
  const operations = rows.map((row) => signed(outboxRowToOperation(row), row, book.identity.userId));
  const readable = operations.filter((operation) => operation !== null);
  const reply = readable.length > 0 ? await send(readable) : [];
  const results = Array.isArray(reply) ? reply : reply.results;
  const answers = new Map(results.map((answer) => [answer.op_id, answer]));

  const reasons: string[] = [];
  let uploaded = 0;
  let dropped = 0;
  // One transaction, so that the book is stored once for the whole batch.
  book.raw().transaction(() => {
    for (const [at, row] of rows.entries()) {
      const id = String(row.op_id);
      // Somebody else who uploads has settled it meanwhile, and counts it.
      if (!book.raw().get('SELECT 1 FROM sync_outbox WHERE op_id = ?', [id])) continue;
      const operation = operations[at];
      const reason = operation ? settle(book, operation, answers.get(id)) : setAside(book, row);
      if (reason === null) {
        sentHere.add(row.entity_id);
        uploaded += 1;
        if (!answers.get(id)?.dropped) continue;
        leftOut.add(row.entity_id);
        dropped += 1;
        continue;
      }
      reasons.push(reason);
      tried.add(id);
    }
  });
  if (rows.length === 0 || uploaded + reasons.length > 0)
    return { held: false, uploaded, reasons, ...(dropped > 0 && { dropped }) };
  // Another upload has settled this whole batch meanwhile. Goes on with the next one.
  owner.verify();
  return uploadBatch(book, send, { limit, tried });
}

/** Whoever opens the book next sends what the last person has left in it, and the server would take it for theirs. */
function signed(operation: SyncOperation | null, { user_id: author }: SqlRow, sender: string): SyncOperation | null {
  return operation && author && author !== sender ? { ...operation, entered_by: String(author) } : operation;
}

/** A queued operation as the server takes it; null when it can't be read. */
export function outboxRowToOperation(row: SqlRow): SyncOperation | null {
  const payload = readPayload(row.payload);
  // Earlier releases wrote kind and type together, and the record's id into the payload alone.
  const [kind, type] = String(row.op_type ?? '').split(':');
  const entity_type = String(row.entity_type || kind || '');
  const operation_type = row.entity_type && row.operation_type ? row.operation_type : type;
  const entity_id = String(row.entity_id || payload?.id || '');
  if (!payload || !entity_type || !entity_id || !isOperationType(operation_type)) return null;
  const schema_version = Number(row.schema_version) || 1;
  return {
    op_id: String(row.op_id),
    entity_type,
    operation_type,
    entity_id,
    hlc: String(row.hlc),
    schema_version,
    payload,
  };
}

/** Gives the reason why the operation stays in the queue, or null when it has left it. */
function settle(book: LocalBook, operation: SyncOperation, answer: Answer | undefined): string | null {
  const { op_id: id, entity_type, entity_id } = operation;
  if (!answer) return 'no response for this operation';
  if (answer.status === 'applied' || answer.status === 'duplicate') {
    book.acknowledge(id, answer.server_seq ?? null);
    const other = answer.entity_id;
    if (entity_type === 'product' && other && other !== entity_id) retireTwin(book, entity_id, other);
    return null;
  }
  if (answer.status === 'rejected' && answer.dropped === true) {
    takeBack(book, id);
    return null;
  }
  const reason = answer.reason || answer.error || 'rejected';
  book.recordFailure(id, answer.status === 'rejected' ? REFUSED + reason : reason);
  return reason;
}

/** It is noted once: every note costs a save of the book. */
function setAside(book: LocalBook, { op_id, last_error }: SqlRow): string {
  if (last_error !== UNREADABLE) book.recordFailure(String(op_id), UNREADABLE);
  return UNREADABLE;
}

function readPayload(payload: unknown): Record<string, unknown> | null {
  try {
    const content: unknown = typeof payload === 'string' && payload !== '' ? JSON.parse(payload) : payload || {};
    return isRecord(content) ? content : null;
  } catch {
    return null;
  }
}

const isOperationType = (value: unknown): value is OperationType =>
  value === 'CREATE' || value === 'UPDATE' || value === 'DELETE';
