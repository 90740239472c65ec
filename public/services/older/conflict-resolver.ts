/*
 * Lists and settles rows of `sync_recomputations`, which hold a local and a server value for a
 * record. The constructor first adds the columns that a settlement needs, so the other methods can
 * rely on them. Reading goes through `#rows`, and `readConflict` turns rows into typed objects.
 * The three resolve methods differ in what happens to the record itself, but all lead to
 * `#settle`, which stamps the row. A stamped row leaves the unresolved lists until
 * `undoResolution` clears it.
 */
import type { BookAdapter } from '../../../packages/database/open-book.ts';
import type { SqlRow, SqlValue } from '../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { SyncAppliers } from '../../../packages/sync/appliers/change.ts';
import { entityKind } from '../../../packages/sync/entity-kinds.ts';

/** A figure on which this device and the server differ. */
export interface BookConflict {
  readonly id: string;
  /** Such as `sale` or `product`. */
  readonly entityType: string;
  readonly entityId: string;
  readonly reason: string | null;
  readonly localValue: unknown;
  readonly serverValue: unknown;
  readonly noticedAt: string;
  /** Null, as is the resolution, while nobody has settled it. */
  readonly resolvedAt: string | null;
  readonly resolution: Resolution | null;
}

type Resolution = 'keep_local' | 'accept_server' | 'manual_merge';

type Book = Pick<BookAdapter, 'all' | 'exec' | 'getLocalDatabase' | 'prepare' | 'transaction'>;

const DAY_MS = 86_400_000;
const COLUMNS = ['reason', 'resolved_at', 'resolution', 'resolved_by'];

/**
 * Settles what the device book notes as recomputed differently by the server.
 * For other pages and the phone application: nothing here calls it.
 */
export class ConflictResolver {
  readonly db: Book;
  readonly appliers: SyncAppliers | undefined;

  constructor(db: Book, appliers?: SyncAppliers) {
    this.db = db;
    this.appliers = appliers;
    const known = columnsOf(db, 'sync_recomputations');
    for (const column of COLUMNS) {
      // SQLite fails on adding a column that exists, so a second start must skip those already
      // there.
      if (!known.has(column)) db.exec(`ALTER TABLE sync_recomputations ADD COLUMN ${column} TEXT`);
    }
  }

  getUnresolvedConflicts(): BookConflict[] {
    return this.#list('resolved_at IS NULL ORDER BY noticed_at DESC');
  }

  getResolvedConflicts(limit = 100): (BookConflict & { resolvedBy: string | null })[] {
    // `#settle` writes ISO times in UTC, whose text order is their order in time.
    const rows = this.#rows('resolved_at IS NOT NULL ORDER BY resolved_at DESC LIMIT ?', limit);
    return rows.map((row) => ({ ...readConflict(row), resolvedBy: textOrNull(row.resolved_by) }));
  }

  getConflictsByType(entityType: string): BookConflict[] {
    return this.#list('resolved_at IS NULL AND entity_type = ? ORDER BY noticed_at DESC', entityType);
  }

  resolveKeepLocal(conflictId: string, resolvedBy = 'operator'): void {
    // Only the note is stamped: the record keeps its local value and nothing is queued.
    this.#settle(conflictId, 'keep_local', resolvedBy);
    console.info(`[conflict-resolver] Conflict ${conflictId} resolved: KEEP LOCAL`);
  }

  /** Takes the server's value into the record, or fails and leaves both as they are. */
  resolveAcceptServer(conflictId: string, _serverRow?: unknown, resolvedBy = 'operator'): void {
    // Looked up before the transaction opens, so an unknown id throws before anything is written.
    const conflict = this.#find(conflictId);
    this.db.transaction(() => {
      this.#takeServerValue(conflict);
      this.#settle(conflictId, 'accept_server', resolvedBy);
    })();
    console.info(`[conflict-resolver] Conflict ${conflictId} resolved: ACCEPT SERVER`);
  }

  /** Queues the merged record for the server. The book gets it back with the next download. */
  resolveManualMerge(conflictId: string, mergedData: Record<string, unknown>, resolvedBy = 'operator'): void {
    const { entity_type, entity_id } = this.#find(conflictId);
    const { op_id } = this.db.getLocalDatabase().mutate({
      entityType: String(entity_type),
      entityId: String(entity_id),
      operationType: 'UPDATE',
      payload: mergedData,
      // Settling is handed to `mutate` as its `apply` step; the merged record itself isn't written
      // here.
      apply: () => this.#settle(conflictId, 'manual_merge', resolvedBy),
    });
    console.info(`[conflict-resolver] Conflict ${conflictId} resolved: MANUAL MERGE (${op_id})`);
  }

  /** What the resolution did stays done. */
  undoResolution(conflictId: string): void {
    if (!this.#find(conflictId).resolution) throw new Error(`Conflict ${conflictId} is already unresolved`);
    this.db
      .prepare('UPDATE sync_recomputations SET resolved_at = NULL, resolution = NULL, resolved_by = NULL WHERE id = ?')
      .run(conflictId);
    console.info(`[conflict-resolver] Conflict ${conflictId} resolution undone`);
  }

  getConflictStats(): { total: number; byType: Record<string, number> } {
    const groups = this.db.all(
      'SELECT entity_type, COUNT(*) AS n FROM sync_recomputations WHERE resolved_at IS NULL GROUP BY entity_type',
    );
    // Two open sales and one product give `{ sale: 2, product: 1 }` and a total of 3; no rows give
    // `{}` and 0.
    const byType = Object.fromEntries(groups.map(({ entity_type, n }) => [String(entity_type), Number(n)]));
    return { total: Object.values(byType).reduce((total, count) => total + count, 0), byType };
  }

  clearResolvedConflicts(olderThanDays = 30): number {
    // With 30 days the cut-off lies 30 × 86,400,000 = 2,592,000,000 ms back. Unresolved rows stay
    // whatever their age, as comparing NULL with a date is never true in SQL.
    const before = new Date(Date.now() - olderThanDays * DAY_MS).toISOString();
    const { changes } = this.db.prepare('DELETE FROM sync_recomputations WHERE resolved_at < ?').run(before);
    console.info(`[conflict-resolver] Cleaned up ${changes} resolved conflicts older than ${olderThanDays} days`);
    return changes;
  }

  #takeServerValue({ id, entity_type, entity_id = null, field, server_value }: SqlRow): void {
    const table = entityKind(String(entity_type))?.table;
    if (!table || !server_value) return;
    const value = decode(server_value);
    // A server value that is a record gives one change per property; anything else is the value of
    // the column named in `field`. So `12` with field `price` gives `[['price', 12]]`, and
    // `{"id":"a","name":"Tea"}` gives `[['name', 'Tea']]`. The id must not move, and `sync_state`
    // is set below.
    const changes = Object.entries(isRecord(value) ? value : { [String(field)]: value }).filter(
      ([name]) => name !== 'id' && name !== 'sync_state',
    );
    const columns = columnsOf(this.db, table);
    // The names go into the SQL text, so each has to be a real column of the table. Nested objects
    // and arrays can't be bound as a value; null can.
    if (changes.some(([name, own]) => !columns.has(name) || (typeof own === 'object' && own !== null))) {
      throw new Error(`Conflict ${id}: this device can't take over the server's version. Sync to get it.`);
    }
    // The fixed last entry keeps the SET list valid even when no change is left after the filter.
    const assignments = [...changes.map(([name]) => `${name} = ?`), "sync_state = 'synced'"].join(', ');
    // Values are bound in the order of the assignments, with the id last for the WHERE. Booleans
    // become 1 or 0, as SQLite has no type for them.
    this.db
      .prepare(`UPDATE ${table} SET ${assignments} WHERE id = ?`)
      .run(...changes.map(([, own]) => (typeof own === 'boolean' ? Number(own) : (own as SqlValue))), entity_id);
  }

  #settle(conflictId: string, resolution: Resolution, resolvedBy: string): void {
    this.db
      .prepare('UPDATE sync_recomputations SET resolved_at = ?, resolution = ?, resolved_by = ? WHERE id = ?')
      .run(new Date().toISOString(), resolution, resolvedBy, conflictId);
  }

  #find(conflictId: string): SqlRow {
    const [row] = this.#rows('id = ?', conflictId);
    if (!row) throw new Error(`Conflict ${conflictId} not found`);
    return row;
  }

  #list(where: string, ...params: SqlValue[]): BookConflict[] {
    return this.#rows(where, ...params).map(readConflict);
  }

  /**
   * `where` becomes part of the statement, so callers pass fixed text and hand over values through
   * `params`.
   */
  #rows(where: string, ...params: SqlValue[]): SqlRow[] {
    return this.db.all(`SELECT * FROM sync_recomputations WHERE ${where}`, params);
  }
}

export const initializeConflictResolver = (db: Book, appliers?: SyncAppliers) => new ConflictResolver(db, appliers);

/**
 * An unknown table gives an empty set, not an error.
 */
const columnsOf = (db: Book, table: string) =>
  new Set(db.all('SELECT name FROM pragma_table_info(?)', [table]).map(({ name }) => name));

const readConflict = (row: SqlRow): BookConflict => ({
  id: String(row.id),
  entityType: String(row.entity_type),
  entityId: String(row.entity_id),
  reason: textOrNull(row.reason),
  localValue: decode(row.local_value),
  serverValue: decode(row.server_value),
  noticedAt: String(row.noticed_at),
  resolvedAt: textOrNull(row.resolved_at),
  resolution: textOrNull(row.resolution) as Resolution | null,
});

const textOrNull = (value: SqlValue | undefined) => (value === null || value === undefined ? null : String(value));

/** What isn't JSON is shown as it stands, so that one such row doesn't hide the others. */
function decode(value: SqlValue | undefined): unknown {
  if (value === null || value === undefined || value === '') return null;
  try {
    // The text `12.5` comes back as a number, `abc` as it is.
    return JSON.parse(String(value));
  } catch {
    return value;
  }
}
