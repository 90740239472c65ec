/*
 * Keeps one tenant's records in SQLite together with the queue of changes that still have to reach
 * the server. `mutate` writes a record and its queue row at once; `pending` hands the rows out,
 * and each then leaves through `acknowledge` or `reject`, or stays with an error through
 * `recordFailure`. In the other direction `applyServerPage` takes in rows and moves the cursor.
 * All of it shares one connection, one identity and one clock, and `migrate` has to come first,
 * since it makes the tables and sets the clock going after the queued stamps.
 */
import { decodeHlc, encodeHlc, Hlc } from '../shared/hlc.ts';
import { uuidv7 } from '../shared/uuid.ts';
import { applyOwnRows, writeAndQueue } from './book-writes.ts';
import { IS_HELD } from './held-operations.ts';
import { insert } from './insert.ts';
import { LOCAL_SCHEMA_VERSION, migrateBook, schemaVersion } from './migrations.ts';
import type {
  DeviceIdentity,
  LocalBook,
  MigrationReport,
  MutationSpec,
  OutboxOperation,
  QueueSummary,
  ServerRowApplier,
  UploadStates,
} from './open-book.ts';
import { OutboxError } from './outbox-error.ts';
import type { SqliteLike, SqlRow } from './sqlite-like.ts';

/** The book table that holds the record of each kind of operation. */
export const ENTITY_TABLES: Readonly<Record<string, string>> = {
  sale: 'sales',
  purchase: 'purchases',
  payment: 'payments',
  expense: 'expenses',
  product: 'products',
  party: 'parties',
  customer: 'parties',
  supplier: 'parties',
  stock_movement: 'stock_movements',
  journal_entry: 'journal_entries',
  attendance: 'attendance',
};

/** Tables that don't keep the server's sequence number. */
const WITHOUT_SERVER_SEQ = ['attendance'];

const ENGINE_VERSION = 'phase2b';
const UPLOAD_BATCH = 200;
/**
 * Cutting takes off the end only. The beginning must survive, because `IS_HELD` knows a held
 * operation by it.
 */
const MAX_ERROR_LENGTH = 500;

/** One business's book on this device, and the only way to write business records into it. */
export class LocalDatabase implements LocalBook {
  readonly db: SqliteLike;
  readonly identity: DeviceIdentity;
  /** Stamps the records and the queue. Writers take the stamps of their rows from it before they call `mutate`. */
  readonly hlc: Hlc;

  constructor(db: SqliteLike, identity: DeviceIdentity) {
    db.exec('PRAGMA foreign_keys = ON');
    // SQLite gives no error when it can't switch this on, for instance inside an open transaction,
    // so the setting is read back. No row at all becomes NaN and is refused as well.
    if (Number(db.get('PRAGMA foreign_keys')?.foreign_keys) !== 1) {
      throw new OutboxError(
        'FOREIGN_KEYS_DISABLED',
        'SQLite foreign-key enforcement could not be enabled; refusing to open the local book.',
      );
    }
    // Without it a REPLACE deletes posted rows behind the back of their guards.
    db.exec('PRAGMA recursive_triggers = ON');
    this.db = db;
    this.identity = identity;
    this.hlc = new Hlc(identity.deviceId);
  }

  migrate(): MigrationReport {
    const report = migrateBook(this.db, this.identity.tenantId);
    // A book that is newer than this build ends at a higher version and is left alone here;
    // `assertUsable` is what refuses it.
    if (report.to === LOCAL_SCHEMA_VERSION) this.#resumeClock();
    return report;
  }

  schemaVersion(): number {
    return schemaVersion(this.db);
  }

  /**
   * Only the exact version passes. With 43 as the latest step, a book at 44 is `SCHEMA_AHEAD` and
   * one at 42 is `SCHEMA_BEHIND`.
   */
  assertUsable(): void {
    const version = this.schemaVersion();
    if (version > LOCAL_SCHEMA_VERSION) {
      throw new OutboxError(
        'SCHEMA_AHEAD',
        `Local database is at schema ${version} but this build understands ${LOCAL_SCHEMA_VERSION}. Update the app; do not downgrade with existing data.`,
      );
    }
    if (version < LOCAL_SCHEMA_VERSION) {
      throw new OutboxError(
        'SCHEMA_BEHIND',
        `Local database is at schema ${version}, expected ${LOCAL_SCHEMA_VERSION}. Run migrate() first.`,
      );
    }
  }

  /**
   * The queue's stamp is drawn here, after those that the writer took for its rows. A payload with
   * too long a text throws before anything is written.
   */
  mutate(spec: MutationSpec): OutboxOperation {
    return writeAndQueue(this.db, this.identity, spec, {
      opId: uuidv7(),
      hlc: encodeHlc(this.hlc.now()),
      engineVersion: ENGINE_VERSION,
      schemaVersion: LOCAL_SCHEMA_VERSION,
    });
  }

  /**
   * `IS_HELD` is 0 or 1, so held rows come last, and within each group the stamps set the order.
   * With 199 free rows and 3 held ones, a batch of 200 ends with one held row.
   */
  pending(limit = UPLOAD_BATCH): SqlRow[] {
    return this.db.all(`SELECT * FROM sync_outbox WHERE tenant_id = ? ORDER BY ${IS_HELD}, hlc LIMIT ?`, [
      this.#tenant,
      limit,
    ]);
  }

  pendingCount(): number {
    const row = this.db.get('SELECT COUNT(*) AS n FROM sync_outbox WHERE tenant_id = ?', [this.#tenant]);
    return readCount(row?.n, 'Could not read the device queue');
  }

  /**
   * One transaction, so that all counts describe the same moment. `held` adds open conflicts,
   * which have left the queue, to held rows in it: 5 queued with 1 held, and 2 conflicts, give
   * `pending` 5 and `held` 3.
   */
  queueSummary(): QueueSummary {
    return this.db.transaction(() => {
      const pending = this.pendingCount();
      const groups = this.#queueByType();
      const conflicts = this.db.get(
        'SELECT COUNT(*) AS n FROM sync_conflicts WHERE tenant_id = ? AND resolved_at IS NULL',
        [this.#tenant],
      );
      const unverified = 'Could not verify held device operations';
      const held = readCount(conflicts?.n, unverified) + sum(groups.map((group) => group.held));
      if (sum(groups.map(({ n }) => n)) !== pending) throw new OutboxError('QUEUE_UNAVAILABLE', unverified);
      return {
        pending,
        retrying: sum(groups.map(({ retrying }) => retrying)),
        held: readCount(held, unverified),
        byType: Object.fromEntries(groups.map(({ type, n }) => [type, n])),
      };
    });
  }

  /**
   * An operation that is no longer queued is passed over, so a repeated acknowledgement changes
   * nothing.
   */
  acknowledge(opId: string, serverSeq: number | null = null): void {
    this.db.transaction(() => {
      const operation = this.#queued(opId);
      if (!operation) return;
      // Must go before the search below, which would otherwise find this very row and never mark
      // the record.
      this.db.run('DELETE FROM sync_outbox WHERE op_id = ?', [opId]);
      const { entity_type = null, entity_id = null } = operation;
      const later = 'SELECT 1 FROM sync_outbox WHERE entity_type = ? AND entity_id = ? AND tenant_id = ?';
      // A later edit of the record still waits.
      if (this.db.get(later, [entity_type, entity_id, this.#tenant])) return;
      this.markSynced(String(entity_type), String(entity_id), serverSeq);
    });
  }

  recordFailure(opId: string, error: string): void {
    this.db.run('UPDATE sync_outbox SET attempts = attempts + 1, last_error = ? WHERE op_id = ? AND tenant_id = ?', [
      error.slice(0, MAX_ERROR_LENGTH),
      opId,
      this.#tenant,
    ]);
  }

  /**
   * Moves the operation out of the queue into the conflicts in one transaction, payload included,
   * so it is never lost or in both. The record itself isn't touched.
   */
  reject(opId: string, reason: string, serverMessage: string | null = null): void {
    this.db.transaction(() => {
      const operation = this.#queued(opId);
      if (!operation) return;
      insert(this.db, 'sync_conflicts', {
        id: uuidv7(),
        tenant_id: this.#tenant,
        op_id: opId,
        reason,
        original_payload: operation.payload ?? null,
        server_message: serverMessage,
        created_at: now(),
      });
      this.db.run('DELETE FROM sync_outbox WHERE op_id = ?', [opId]);
    });
  }

  syncStatus(): UploadStates {
    const waiting = this.db
      .all("SELECT entity_id, attempts, last_error FROM sync_outbox WHERE tenant_id = ? AND entity_id <> ''", [
        this.#tenant,
      ])
      .map(({ entity_id, attempts, last_error }) => [
        String(entity_id),
        { attempts: Number(attempts) || 0, lastError: last_error ? String(last_error) : null },
      ]);
    // Conflicts come oldest first, and a later key overwrites an earlier one, so a record refused
    // twice shows its latest message.
    const refused = this.openConflicts().flatMap(({ original_payload, server_message, reason }) => {
      const id = recordId(String(original_payload));
      return id ? [[id, String(server_message || reason)]] : [];
    });
    return { waiting: Object.fromEntries(waiting), refused: Object.fromEntries(refused) };
  }

  openConflicts(): SqlRow[] {
    return this.db.all('SELECT * FROM sync_conflicts WHERE tenant_id = ? AND resolved_at IS NULL ORDER BY created_at', [
      this.#tenant,
    ]);
  }

  markSynced(entityType: string, entityId: string, serverSeq: number | null = null): void {
    // The name goes into the SQL text, so it may only come from the map's own keys; `hasOwn` keeps
    // out inherited ones such as `constructor`. Other types are passed over.
    const table = Object.hasOwn(ENTITY_TABLES, entityType) ? ENTITY_TABLES[entityType] : undefined;
    if (!table) return;
    const keepsSeq = serverSeq !== null && !WITHOUT_SERVER_SEQ.includes(table);
    // What the server has deleted or posted meanwhile already stands as it wants it.
    const isOurs = `sync_state <> 'deleted'${table === 'journal_entries' ? " AND state <> 'final'" : ''}`;
    this.db.run(
      `UPDATE ${table} SET sync_state = 'synced'${keepsSeq ? ', server_seq = ?' : ''}
       WHERE id = ? AND tenant_id = ? AND ${isOurs}`,
      [...(keepsSeq ? [serverSeq] : []), entityId, this.#tenant],
    );
  }

  cursor(): number {
    const row = this.db.get('SELECT last_pulled_seq FROM sync_state WHERE tenant_id = ?', [this.#tenant]);
    return Number(row?.last_pulled_seq ?? 0);
  }

  setCursor(seq: number): void {
    this.db.run(
      `INSERT INTO sync_state (tenant_id, last_pulled_seq, last_success_at, status) VALUES (?, ?, ?, 'idle')
       ON CONFLICT (tenant_id) DO UPDATE
       SET last_pulled_seq = excluded.last_pulled_seq, last_success_at = excluded.last_success_at`,
      [this.#tenant, seq, now()],
    );
  }

  /**
   * Rows and cursor stand or fall together. If one row throws, the cursor stays too, and the same
   * page can be fetched again.
   */
  applyServerPage<Row extends object>(rows: readonly Row[], newCursor: number, applier: ServerRowApplier<Row>): void {
    this.db.transaction(() => {
      applyOwnRows(this.db, this.identity.tenantId, rows, applier);
      this.setCursor(newCursor);
    });
  }

  raw(): SqliteLike {
    return this.db;
  }

  close(): void {
    this.db.close();
  }

  get #tenant(): string {
    return this.identity.tenantId;
  }

  #queued(opId: string): SqlRow | undefined {
    const sql = 'SELECT entity_type, entity_id, payload FROM sync_outbox WHERE op_id = ? AND tenant_id = ?';
    return this.db.get(sql, [opId, this.#tenant]);
  }

  /**
   * Comparisons are 0 or 1 in SQLite, so `SUM` counts them. A row with 3 attempts counts as held
   * if its error begins as a refusal, otherwise as retrying, never as both.
   */
  #queueByType() {
    const unverified = 'Could not verify the device queue breakdown';
    return this.db
      .all(
        `SELECT entity_type, COUNT(*) AS n,
           SUM(attempts > 0 AND NOT ${IS_HELD}) AS retrying,
           SUM(${IS_HELD}) AS held
         FROM sync_outbox WHERE tenant_id = ? GROUP BY entity_type`,
        [this.#tenant],
      )
      .map((row) => ({
        type: String(row.entity_type),
        n: readCount(row.n, unverified),
        retrying: readCount(row.retrying, unverified),
        held: readCount(row.held, unverified),
      }));
  }

  /**
   * The device's clock may have been set back since the last run. The stamps go on after the latest one in the queue, or new
   * changes would sort before it. Of what left the queue only the edited record matters, and its edit looks there by itself.
   */
  #resumeClock(): void {
    // As text, `9:` sorts after `10:`, so a maximum is only sound among stamps whose first colon
    // stands at the same place. Each such group gives one candidate, compared as decoded stamps.
    const latest = this.db.all("SELECT MAX(hlc) AS hlc FROM sync_outbox WHERE tenant_id = ? GROUP BY INSTR(hlc, ':')", [
      this.#tenant,
    ]);
    for (const { hlc } of latest) {
      const stamp = decodeHlc(String(hlc));
      if (stamp) this.hlc.resumeAfter(stamp);
    }
  }
}

const now = () => new Date().toISOString();

const sum = (numbers: readonly number[]) => numbers.reduce((total, value) => total + value, 0);

/** A queue that cannot be counted is reported as such, never as empty. */
function readCount(value: unknown, failure: string): number {
  // Null, NaN, fractions, negative numbers and a missing row all fail here.
  if (Number.isSafeInteger(value) && Number(value) >= 0) return Number(value);
  throw new OutboxError('QUEUE_UNAVAILABLE', failure);
}

/**
 * Gives null instead of throwing, so one unreadable payload can't spoil the whole status. A
 * conflict stored without a payload arrives as the text `null`, which parses but has no id.
 */
function recordId(payload: string): string | null {
  try {
    const record: unknown = JSON.parse(payload);
    const id = typeof record === 'object' && record && 'id' in record ? record.id : null;
    return typeof id === 'string' ? id : null;
  } catch {
    return null;
  }
}
