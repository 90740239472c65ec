import type { OperationType } from '../database/open-book.ts';

/** The most operations that the server takes in one push, and the most changes that it gives in one page. */
export const MAX_PUSH_OPERATIONS = 200;
export const MAX_PULL_CHANGES = 500;

/** How many a rebuild asks for at once, which needs all there are: on a slow line, each answer takes seconds. */
export const MAX_REBUILD_CHANGES = 2_500;

/** Stands among what was entered again: somebody has cleared the books on purpose, and nothing of before is missed in them. */
export const clearedIn = (epoch: number): string => `cleared:${epoch}`;

/** One queued change on its way to the server, which knows a repeat by its `op_id`. */
export interface SyncOperation {
  op_id: string;
  entity_type: string;
  entity_id: string;
  operation_type: OperationType;
  payload: Record<string, unknown>;
  hlc: string;
  schema_version?: number;
  client_created_at?: string;
  /** The id of the person who entered it on this device, where somebody else sends it. */
  entered_by?: string;
}

/** Body of `POST /api/sync/push`. For other pages and the phone application. */
export interface PushRequest {
  device_id: string;
  data_epoch: number;
  /** The latest change that the device has, as `number:op_id`: a server that was put back to an earlier day lacks it. */
  last_change?: string;
  /** The time by the device's clock, in milliseconds since 1970. With it, the server can tell when the documents were made. */
  sent_at?: number;
  operations: SyncOperation[];
}

export const SYNC_RESULT_STATUSES = ['applied', 'duplicate', 'rejected', 'error', 'failed'] as const;
export type SyncResultStatus = (typeof SYNC_RESULT_STATUSES)[number];

/** What the server did with one operation. Only `applied` and `duplicate` prove that it holds the change. */
export interface SyncResult {
  op_id: string;
  status: SyncResultStatus;
  /** The record's id on the server, which may be another one. */
  entity_id?: string | null;
  reason?: string | null;
  /** The reason with its values apart, for its translation. */
  phrase?: unknown;
  /** A person decided that this refused change is dropped: the device takes back what it did. */
  dropped?: boolean;
}

export interface PushReply {
  results: SyncResult[];
  /** The server's change sequence after the push. */
  server_seq?: number | null;
  /** The server's latest change after the push, as a later request names it. */
  last_change?: string | null;
}

export interface SummaryEntry {
  op_id: string;
  entity_id: string | null;
  reason: string | null;
  dropped?: boolean;
}

/** The outcome of an upload in batches, each operation in exactly one list. */
export interface UploadSummary {
  applied: SummaryEntry[];
  duplicate: SummaryEntry[];
  rejected: SummaryEntry[];
  failed: SummaryEntry[];
  serverSeq: number | null;
  /** The server has ended the session, and the person must sign in again. */
  authLost?: true;
}

/** One change of the server's feed. */
export interface SyncChange {
  server_seq: number;
  /** The kind and what happened to it, such as `sale:CREATE`. */
  op_type: `${string}:${OperationType}`;
  tenant_id: string;
  hlc: string;
  /** The record as the server keeps it, or its JSON text. */
  payload: Record<string, unknown> | string;
  op_id?: string;
  entity_type?: string;
  entity_id?: string;
  received_at?: string;
  /** Never sent. If a device writes a long document in pieces: the first line of the piece, and the one behind its last. */
  piece?: readonly [from: number, to: number];
}

/** Answer of `GET /api/sync/pull`: the changes after a cursor. */
export interface SyncPullPage {
  changes: SyncChange[];
  /** The cursor for the next page. It may lie beyond the last change of this one. */
  cursor: number;
  /** The server's latest sequence. */
  head: number;
  /** True exactly while the cursor is below the head. */
  has_more: boolean;
}
