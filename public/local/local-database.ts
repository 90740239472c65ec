/*
 * Keeps one business's upload queue, conflict list and pull position in an SQLite database handed
 * in by the caller. `migrate` has to run before the rest, because it creates the tables and moves
 * the clock past the stamps already queued. From then on `mutate` stamps and queues changes,
 * uploaders read them back and record failures or retries, and `applyServerPage` stores pulled
 * rows together with the new position. The attempt counter in the queue decides what still counts
 * as pending.
 */
import { applyOwnRows, writeAndQueue } from '../../packages/database/book-writes.ts';
import { insert } from '../../packages/database/insert.ts';
import type {
  DeviceIdentity,
  MigrationReport,
  MutationSpec,
  OutboxOperation,
  ServerRowApplier,
} from '../../packages/database/open-book.ts';
import type { SqliteLike, SqlRow, SqlStatements } from '../../packages/database/sqlite-like.ts';
import { randomUuidv7 } from '../../packages/shared/uuid.ts';
import { publish } from '../shared/publish.ts';
import { HybridLogicalClock as PageClock } from './hybrid-logical-clock.ts';

type FallbackBook = typeof BrowserLocalDatabase;

declare global {
  /** The book for a page without the offline engine, whose own class is `ZarlenV6LocalDatabase`. */
  var LocalDatabase: FallbackBook | undefined;
  var HybridLogicalClock: typeof PageClock | undefined;
}

const ENGINE_VERSION = 'phase2c';
const SCHEMA_VERSION = 1;
/** After so many failures an operation waits until somebody asks for a retry. */
const MAX_ATTEMPTS = 10;
const DAY_MS = 86_400_000;

/**
 * `IF NOT EXISTS` leaves existing tables and indexes untouched, so a column added to this text
 * won't reach a book that already has the table. The same goes for the attempt limit, which is
 * written into the index as a number when the index is first made.
 */
const SCHEMA = `
CREATE TABLE IF NOT EXISTS local_schema_version (
  version INTEGER PRIMARY KEY,
  name TEXT NOT NULL,
  applied_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS sync_outbox (
  op_id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  device_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  operation_type TEXT NOT NULL,
  op_type TEXT NOT NULL,
  payload TEXT NOT NULL,
  client_created_at TEXT NOT NULL,
  hlc TEXT NOT NULL,
  engine_version TEXT NOT NULL DEFAULT '${ENGINE_VERSION}',
  schema_version INTEGER NOT NULL DEFAULT ${SCHEMA_VERSION},
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  created_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS sync_conflicts (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  op_id TEXT NOT NULL,
  reason TEXT NOT NULL,
  original_payload TEXT NOT NULL,
  server_message TEXT,
  resolved_at TEXT,
  resolution TEXT,
  created_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS sync_state (
  tenant_id TEXT PRIMARY KEY,
  last_pulled_seq INTEGER NOT NULL DEFAULT 0,
  last_success_at TEXT,
  status TEXT NOT NULL DEFAULT 'idle'
);
CREATE INDEX IF NOT EXISTS idx_sync_state_status ON sync_state (status, last_pulled_seq);
CREATE INDEX IF NOT EXISTS idx_outbox_order ON sync_outbox (tenant_id, hlc) WHERE attempts < ${MAX_ATTEMPTS};
CREATE INDEX IF NOT EXISTS idx_conflicts_open ON sync_conflicts (tenant_id) WHERE resolved_at IS NULL;
`;

/**
 * Pending and failed split the total at `MAX_ATTEMPTS`: of 12 operations with 2 at ten attempts,
 * 10 are pending and 2 failed.
 */
export interface OutboxStats {
  totalOperations: number;
  pendingOperations: number;
  failedOperations: number;
  openConflicts: number;
}

/** The queue and the pull position of a business, and nothing else: a page without the offline engine keeps no books. */
export class BrowserLocalDatabase {
  readonly db: SqliteLike;
  readonly identity: DeviceIdentity;
  /**
   * `getHlc` hands out this same instance, so outside callers and `mutate` draw their stamps from
   * one clock.
   */
  readonly #clock: PageClock;

  constructor(db: SqliteLike, identity: DeviceIdentity) {
    this.db = db;
    this.identity = identity;
    this.#clock = new PageClock(identity.deviceId);
  }

  migrate(): MigrationReport {
    this.db.exec(SCHEMA);
    createSyncCursor(this.db);
    // Stamps of each width sort among themselves.
    const latest = this.db.all("SELECT MAX(hlc) AS hlc FROM sync_outbox GROUP BY INSTR(hlc, ':')");
    // As text, "9:" sorts after "10:", so a single maximum over the queue could miss the latest
    // stamp. There is one maximum for each position of the first colon, and the clock hears them
    // all. An empty queue gives no rows.
    for (const { hlc } of latest) this.#clock.resumeAfter(String(hlc));
    return { from: 0, to: SCHEMA_VERSION, applied: [SCHEMA_VERSION] };
  }

  schemaVersion(): number {
    return Number(this.db.get('SELECT MAX(version) AS version FROM local_schema_version')?.version ?? 0);
  }

  getHlc(): PageClock {
    return this.#clock;
  }

  /**
   * Each call draws a new id and stamp, so calling again with the same spec makes a second
   * operation, not a retry.
   */
  mutate(spec: MutationSpec): OutboxOperation {
    return writeAndQueue(this.db, this.identity, spec, {
      opId: randomUuidv7(),
      hlc: this.#clock.now(),
      engineVersion: ENGINE_VERSION,
      schemaVersion: SCHEMA_VERSION,
    });
  }

  /**
   * Rows and position share one transaction. If a row fails, the position must not move, or the
   * next pull would skip that page.
   */
  applyServerPage<Row extends object>(rows: readonly Row[], newCursor: number, applier: ServerRowApplier<Row>): void {
    this.db.transaction(() => {
      applyOwnRows(this.db, this.identity.tenantId, rows, applier);
      this.setCursor(newCursor);
    });
  }

  /** From the start when the position is another business's. One without an owner is older than the column. */
  cursor(): number {
    // A position of 500 stored for another business matches no row here and reads as 0, while 500
    // without an owner is still taken.
    const row = this.db.get('SELECT cursor FROM sync_cursor WHERE id = 1 AND COALESCE(tenant_id, ?1) = ?1', [
      this.identity.tenantId,
    ]);
    return Number(row?.cursor) || 0;
  }

  /**
   * There is a single row, with id 1, so writing claims it for this business and replaces whatever
   * position stood there, smaller or greater. A value that isn't a number becomes 0.
   */
  setCursor(seq: number): void {
    this.db.run(
      `INSERT INTO sync_cursor (id, cursor, tenant_id, updated_at) VALUES (1, ?, ?, CURRENT_TIMESTAMP)
       ON CONFLICT (id) DO UPDATE
       SET cursor = excluded.cursor, tenant_id = excluded.tenant_id, updated_at = excluded.updated_at`,
      [Number(seq) || 0, this.identity.tenantId],
    );
  }

  /**
   * A string payload counts as serialized already; encoding it again would wrap it in quotes.
   */
  createConflict(opId: string, reason: string, payload: unknown, serverMessage: string | null = null): string {
    const id = randomUuidv7();
    insert(this.db, 'sync_conflicts', {
      id,
      tenant_id: this.identity.tenantId,
      op_id: opId,
      reason,
      original_payload: typeof payload === 'string' ? payload : JSON.stringify(payload),
      server_message: serverMessage,
      created_at: now(),
    });
    return id;
  }

  getOpenConflicts(): SqlRow[] {
    return this.db.all(
      `SELECT id, op_id, reason, original_payload, server_message, created_at FROM sync_conflicts
       WHERE tenant_id = ? AND resolved_at IS NULL ORDER BY created_at DESC`,
      [this.identity.tenantId],
    );
  }

  /**
   * The row stays as a record and merely drops out of the open conflicts.
   */
  resolveConflict(id: string, resolution: string): void {
    this.db.run('UPDATE sync_conflicts SET resolved_at = ?, resolution = ? WHERE id = ?', [now(), resolution, id]);
  }

  /**
   * Clearing the error also takes the operation out of reach of `cleanupAppliedOperations`, which
   * looks for a refusal in it.
   */
  retryOperation(opId: string): void {
    this.db.run('UPDATE sync_outbox SET attempts = 0, last_error = NULL WHERE op_id = ?', [opId]);
  }

  /**
   * The tenth failure lifts attempts from 9 to 10, and the operation stops being pending.
   * `created_at` moves to now, so the age that cleanup checks runs from the last failure.
   */
  recordOperationError(opId: string, message: string): void {
    this.db.run('UPDATE sync_outbox SET attempts = attempts + 1, last_error = ?, created_at = ? WHERE op_id = ?', [
      message,
      now(),
      opId,
    ]);
  }

  getOperation(opId: string): SqlRow | undefined {
    return this.db.get('SELECT * FROM sync_outbox WHERE op_id = ?', [opId]);
  }

  /**
   * Rows come without their payload, which `getOperation` gives.
   */
  getPendingOperations(limit = 100): SqlRow[] {
    return this.db.all(
      `SELECT op_id, entity_type, operation_type, hlc, attempts, last_error, created_at FROM sync_outbox
       WHERE attempts < ${MAX_ATTEMPTS} ORDER BY hlc, created_at LIMIT ?`,
      [limit],
    );
  }

  /** Fails when the queue can't be read: a restore that took it for empty would run over unsent work. */
  getOutboxStats(): OutboxStats {
    // `rows` is pasted in as SQL, so pass nothing but fixed text like the strings below.
    const count = (rows: string) => Number(this.db.get(`SELECT COUNT(*) AS n FROM ${rows}`)?.n);
    return {
      totalOperations: count('sync_outbox'),
      pendingOperations: count(`sync_outbox WHERE attempts < ${MAX_ATTEMPTS}`),
      failedOperations: count(`sync_outbox WHERE attempts >= ${MAX_ATTEMPTS}`),
      openConflicts: count('sync_conflicts WHERE resolved_at IS NULL'),
    };
  }

  /** Deletes what the server refused long ago. What it never answered stays, however often it failed. */
  cleanupAppliedOperations(maxAgeDays = 30): void {
    const before = new Date(Date.now() - maxAgeDays * DAY_MS).toISOString();
    // Dates in ISO form compare correctly as text. An operation without an error never matches
    // `LIKE`, and a refusal recorded without this exact prefix would stay for good.
    this.db.run("DELETE FROM sync_outbox WHERE created_at < ? AND last_error LIKE 'Rejected:%'", [before]);
  }

  raw(): SqliteLike {
    return this.db;
  }

  close(): void {
    this.db.close();
  }
}

/** Makes the table of the fallback's pull position, which the integrity audit wants in every book. */
export function createSyncCursor(db: SqlStatements): void {
  db.exec('CREATE TABLE IF NOT EXISTS sync_cursor (id INTEGER PRIMARY KEY, cursor INTEGER DEFAULT 0, tenant_id TEXT)');
  const columns = db.all('PRAGMA table_info(sync_cursor)').map(({ name }) => name);
  // SQLite can't add a column conditionally and fails on a duplicate, hence the look at the
  // existing columns. A newly made table gets `updated_at` here too.
  for (const column of ['updated_at', 'tenant_id']) {
    if (!columns.includes(column)) db.exec(`ALTER TABLE sync_cursor ADD COLUMN ${column} TEXT`);
  }
  // Comes after the loop because it names `updated_at`. An existing position is kept; a new row
  // has no owner until `setCursor` writes one.
  db.exec('INSERT OR IGNORE INTO sync_cursor (id, cursor, updated_at) VALUES (1, 0, CURRENT_TIMESTAMP)');
}

export function installLocalDatabase(): void {
  publish('HybridLogicalClock', PageClock);
  // The wrapper passes no arguments on to `randomUuidv7`.
  publish('uuidv7', () => randomUuidv7());
  publish('LocalDatabase', BrowserLocalDatabase);
}

const now = () => new Date().toISOString();
