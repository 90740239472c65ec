/*
 * Examines the sync tables of a book through read-only queries and gathers what it finds as a list
 * of issues with a severity and a type. A full run empties the list, lets the checks append to it
 * one after another, and then counts it into a summary. The checks run inside a shared wrapper
 * that turns a failing query into an issue, so a damaged book still gets a report. The statistics
 * are separate: they query the tables directly and leave the list alone.
 */
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { messageOf } from '../../shared/reason-of.ts';

type Severity = 'CRITICAL' | 'WARNING' | 'INFO';
type IssueType = 'schema' | 'data' | 'cursor' | 'conflict' | 'atomicity';

export interface IntegrityIssue {
  severity: Severity;
  type: IssueType;
  message: string;
}

interface Summary {
  bySeverity: Record<Severity, number>;
  byType: Partial<Record<IssueType, number>>;
  /** Nothing critical was found. */
  healthy: boolean;
}

const REQUIRED_COLUMNS = ['op_id', 'tenant_id', 'entity_type', 'operation_type', 'payload', 'hlc', 'created_at'];
/**
 * Parts pending from failed operations: one with 9 attempts is pending, one with 10 has failed.
 * The message in `checkAtomicity` spells the number out, so the two have to change together.
 */
const MAX_ATTEMPTS = 10;
const WEEK_MS = 604_800_000;

/** The place up to which the book holds the server's changes; the older table has the row that must be there. */
const CURSOR = `SELECT COALESCE((SELECT MAX(last_pulled_seq) FROM sync_state), cursor) AS cursor
  FROM sync_cursor WHERE id = 1`;

/** Tells an operator what is wrong with the sync tables of a book, and repairs nothing. */
export class SyncIntegrityChecker {
  issues: IntegrityIssue[] = [];
  readonly #db: Pick<SqliteLike, 'get' | 'all'>;

  constructor(db: Pick<SqliteLike, 'get' | 'all'>) {
    this.#db = db;
  }

  /**
   * `healthy` is stricter here than in the summary: a single unresolved conflict, which is only
   * INFO, makes this one false while `summary.healthy` stays true.
   */
  verify() {
    // A new array, not an emptied one, so the result of an earlier run keeps its issues. A check
    // called on its own appends to whatever is there.
    this.issues = [];
    this.checkOutboxSchema();
    this.checkOutboxData();
    this.checkCursor();
    this.checkConflicts();
    this.checkAtomicity();
    const { issues } = this;
    return { healthy: issues.length === 0, count: issues.length, issues, summary: this.summarize() };
  }

  checkOutboxSchema(): void {
    this.#check('CRITICAL', 'schema', 'Failed to check sync_outbox schema', () => {
      const columns = this.#db.all('PRAGMA table_info(sync_outbox)').map(({ name }) => name);
      if (columns.length === 0) return this.#add('CRITICAL', 'schema', 'sync_outbox table does not exist');
      for (const column of REQUIRED_COLUMNS.filter((name) => !columns.includes(name))) {
        this.#add('CRITICAL', 'schema', `sync_outbox missing required column: ${column}`);
      }
    });
  }

  checkOutboxData(): void {
    this.#check('WARNING', 'data', 'Error checking outbox data', () => {
      this.#count(
        'CRITICAL',
        'data',
        'sync_outbox WHERE op_id IS NULL',
        'operations have NULL op_id (PRIMARY KEY violation)',
      );
      // Reads the payload of every queued operation, and reports each broken one by its id, where
      // the counts around it give one issue for all their rows.
      for (const row of this.#db.all('SELECT op_id, payload FROM sync_outbox')) this.#checkPayload(row);
      this.#count(
        'WARNING',
        'data',
        "sync_outbox WHERE operation_type NOT IN ('CREATE', 'UPDATE', 'DELETE')",
        'operations have unrecognized operation_type',
      );
      this.#count(
        'WARNING',
        'data',
        'sync_outbox WHERE entity_type IS NULL OR entity_id IS NULL',
        'operations missing entity_type or entity_id',
      );
    });
  }

  checkCursor(): void {
    this.#check('CRITICAL', 'cursor', 'Error reading sync_cursor', () => {
      // No row means that `sync_cursor` lacks id 1, even if `sync_state` knows a place. A row with
      // NULL means that neither table has a value.
      const row = this.#db.get(CURSOR);
      if (!row) return this.#add('CRITICAL', 'cursor', 'sync_cursor not initialized (missing id=1 row)');
      // Has to come before the comparison, since `Number(null)` is 0 and would pass as a valid
      // cursor.
      if (row.cursor === null) {
        this.#add('WARNING', 'cursor', 'sync_cursor value is NULL (will default to 0 on next pull)');
      } else if (Number(row.cursor) < 0) {
        this.#add('CRITICAL', 'cursor', `sync_cursor has negative value: ${row.cursor} (invalid)`);
      }
    });
  }

  checkConflicts(): void {
    this.#check('WARNING', 'conflict', 'Error checking conflicts', () => {
      this.#count(
        'INFO',
        'conflict',
        'sync_conflicts WHERE resolved_at IS NULL',
        'unresolved conflict(s) waiting for operator review',
      );
      this.#count('WARNING', 'conflict', 'sync_conflicts WHERE op_id IS NULL', 'conflicts missing op_id');
    });
  }

  checkAtomicity(): void {
    this.#check('WARNING', 'atomicity', 'Error checking atomicity', () => {
      // Compared as text in SQL, which follows time only as long as `created_at` has the same ISO
      // form in UTC.
      const weekAgo = new Date(Date.now() - WEEK_MS).toISOString();
      // Operations that were never tried don't count, however old. One that is eight days old with
      // 12 attempts appears in this count and in the next.
      this.#count(
        'WARNING',
        'atomicity',
        `sync_outbox WHERE attempts > 0 AND created_at < '${weekAgo}'`,
        'operations failing to sync for more than 1 week (likely network or server issue)',
      );
      this.#count(
        'WARNING',
        'atomicity',
        `sync_outbox WHERE attempts >= ${MAX_ATTEMPTS}`,
        'operations exceeded retry limit (10 attempts); need manual review or deletion',
      );
    });
  }

  /**
   * Severities are listed even at zero, types only once they occur, so a reader of `byType` must
   * expect gaps.
   */
  summarize(): Summary {
    const summary: Summary = { bySeverity: { CRITICAL: 0, WARNING: 0, INFO: 0 }, byType: {}, healthy: true };
    for (const { severity, type } of this.issues) {
      summary.bySeverity[severity] += 1;
      summary.byType[type] = (summary.byType[type] ?? 0) + 1;
    }
    return { ...summary, healthy: summary.bySeverity.CRITICAL === 0 };
  }

  /**
   * Not wrapped like the checks: a query that fails here throws to the caller. A missing or NULL
   * cursor reads as 0.
   */
  getStats() {
    return {
      pendingOperations: this.#countRows(`sync_outbox WHERE attempts < ${MAX_ATTEMPTS}`),
      failedOperations: this.#countRows(`sync_outbox WHERE attempts >= ${MAX_ATTEMPTS}`),
      unresolvedConflicts: this.#countRows('sync_conflicts WHERE resolved_at IS NULL'),
      syncCursor: Number(this.#db.get(CURSOR)?.cursor ?? 0),
    };
  }

  #checkPayload({ op_id, payload }: SqlRow): void {
    // Caught for each row, so that one broken payload doesn't keep the rest from being read.
    try {
      JSON.parse(String(payload));
    } catch (error) {
      this.#add('WARNING', 'data', `Operation ${op_id} has invalid JSON payload: ${messageOf(error)}`);
    }
  }

  /** What keeps one check from its end is an issue too, and the next check still runs. */
  #check(severity: Severity, type: IssueType, failure: string, check: () => void): void {
    // Issues added before the failure stay. Without a `sync_outbox` table, the schema check notes
    // it as CRITICAL, and the data and atomicity checks each add a WARNING for their first failing
    // query.
    try {
      check();
    } catch (error) {
      this.#add(severity, type, `${failure}: ${messageOf(error)}`);
    }
  }

  #count(severity: Severity, type: IssueType, rows: string, message: string): void {
    const count = this.#countRows(rows);
    if (count > 0) this.#add(severity, type, `${count} ${message}`);
  }

  /**
   * `rows` is what follows FROM, a table with its condition, and goes into the query as it stands.
   * Build it only from constants and values computed here, as the callers do.
   */
  #countRows(rows: string): number {
    return Number(this.#db.get(`SELECT COUNT(*) AS n FROM ${rows}`)?.n ?? 0);
  }

  #add(severity: Severity, type: IssueType, message: string): void {
    this.issues.push({ severity, type, message });
  }
}
