import type { Hlc } from '../shared/hlc.ts';
import type { SqliteLike, SqlRow, SqlValue } from './sqlite-like.ts';

/** Who writes a business's book on this device. The device id is the node of its clock stamps. */
export interface DeviceIdentity {
  deviceId: string;
  functionalCurrency: string;
  tenantId: string;
  userId: string;
}

/** One business change: the rows it writes and what the server will be sent for it. */
export interface MutationSpec {
  entityType: string;
  entityId: string;
  operationType: OperationType;
  payload: Record<string, unknown>;
  /** Writes every row of the change on the given handle, and nowhere else. */
  apply(db: SqliteLike): void;
}

export type OperationType = 'CREATE' | 'UPDATE' | 'DELETE';

/** A change that waits for its upload, written in one transaction with the rows of the change. */
export interface OutboxOperation {
  op_id: string;
  tenant_id: string;
  device_id: string;
  user_id: string;
  /** What kind of record it is about: `sale`, `journal_entry` … */
  entity_type: string;
  entity_id: string;
  operation_type: OperationType;
  /** JSON text of what the server is sent. */
  payload: string;
  client_created_at: string;
  /** Clock stamp; its text order is the order of the queue. */
  hlc: string;
  schema_version: number;
  attempts: number;
  last_error: string | null;
}

export interface MigrationReport {
  from: number;
  to: number;
  applied: number[];
}

export interface QueueSummary {
  pending: number;
  retrying: number;
  /** Open conflicts, and operations that were refused or can't be read: nothing moves them but a person. */
  held: number;
  byType: Record<string, number>;
}

/** The upload state of records by their id. A record in neither list has reached the server or came from there. */
export interface UploadStates {
  waiting: Record<string, { attempts: number; lastError: string | null }>;
  refused: Record<string, string>;
}

/** The engine's side of one business's open book. All its work is done when a call returns. */
export interface LocalBook {
  readonly db: SqliteLike;
  readonly identity: DeviceIdentity;
  /** Stamps the rows of a change before it is handed to `mutate`. */
  readonly hlc: Hlc;
  migrate(): MigrationReport;
  schemaVersion(): number;
  /** Refuses a book that this release doesn't understand. */
  assertUsable(): void;
  /** The only way to change a business record: its rows and one outbox row, together or not at all. */
  mutate(spec: MutationSpec): OutboxOperation;
  /** This business's queued operations, oldest first, but the held ones last; 200 when no limit is given. */
  pending(limit?: number): SqlRow[];
  pendingCount(): number;
  queueSummary(): QueueSummary;
  /** Takes an operation out of the queue. Only for one that the server's answer names as applied or duplicate. */
  acknowledge(opId: string, serverSeq?: number | null): void;
  recordFailure(opId: string, error: string): void;
  /** Moves a refused operation to the conflicts, where a person decides. */
  reject(opId: string, reason: string, serverMessage?: string | null): void;
  syncStatus(): UploadStates;
  openConflicts(): SqlRow[];
  markSynced(entityType: string, entityId: string, serverSeq?: number | null): void;
  /** The server sequence up to which this book holds the server's changes. */
  cursor(): number;
  setCursor(seq: number): void;
  /** Applies a page of server changes and moves the cursor in one transaction. */
  applyServerPage<Row extends object>(rows: readonly Row[], newCursor: number, applier: ServerRowApplier<Row>): void;
  /** The handle itself, for readers with queries of their own. */
  raw(): SqliteLike;
  close(): void;
}

/** Takes over one server change. Given the same change again, it leaves the book as it is. */
export type ServerRowApplier<Row> = (db: SqliteLike, row: Row & { tenant_id: string }) => void;

export interface RunResult {
  lastInsertRowid: number;
  changes: number;
}

export interface PreparedStatement {
  run(...params: SqlValue[]): RunResult;
  get(...params: SqlValue[]): SqlRow | undefined;
  all(...params: SqlValue[]): SqlRow[];
}

/**
 * The open device book as the page holds it (`ZarlenDB.db`): its SQL, and the word on whether what was written is
 * stored. A write counts as saved only after `flush()` gave true.
 */
export interface BookAdapter {
  readonly localDb: LocalBook;
  getLocalDatabase(): LocalBook;
  prepare(sql: string): PreparedStatement;
  run(sql: string, params?: readonly SqlValue[]): RunResult;
  get(sql: string, params?: readonly SqlValue[]): SqlRow | undefined;
  all(sql: string, params?: readonly SqlValue[]): SqlRow[];
  exec(sql: string): void;
  /** Gives a function that runs the body in one transaction each time it is called. */
  transaction<Args extends unknown[], T>(body: (...args: Args) => T): (...args: Args) => T;
  pragma(text: string): SqlRow[] | undefined;
  mutate(spec: MutationSpec): Promise<OutboxOperation>;
  cursor(): number;
  setCursor(seq: number): void;
  applyServerPage: LocalBook['applyServerPage'];
  persistenceHealth(): { ok: boolean };
  /** True when everything committed so far is stored on this device. */
  flush(): Promise<boolean>;
  /** Stores the whole book again, also when nothing changed. */
  rewriteNow(): Promise<true>;
  /** Keeps a copy of the whole book beside it and gives the copy's name once it was read back. */
  quarantineImage?(label: string): Promise<string | null>;
  /** Deletes the stored book; only after a copy was kept and the book was closed. */
  discardStoredImage?(): Promise<void>;
  /** The rows that were written since the last call, or since the opening. For one caller: the lists of the page. */
  writtenRows?(): BookRows;
  /** Doesn't save: flush first. */
  close(): void;
}

/** Row numbers by the names of their tables. */
export type BookRows = ReadonlyMap<string, Iterable<number> & { readonly size: number }>;

/** Whether the last attempt to store or read the book worked; published as `__ZARLEN_PERSISTENCE_HEALTH`. */
export interface PersistenceHealth {
  healthy: boolean;
  checkedAt: string;
  error?: string | null;
}
