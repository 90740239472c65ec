/*
 * Wraps a database handle in place so that its inserts, updates and deletes leave a row in
 * audit_logs. Attaching creates the table first, then replaces prepare and exec on the handle.
 * Both replacements run the real write before they pass its text and outcome to one shared note
 * function, which adds the current user. A note that fails is logged to the console, and the
 * caller still gets the result of the write.
 */
import type { PreparedStatement, RunResult } from '../../../packages/database/open-book.ts';
import type { SqlValue } from '../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { publish } from '../../shared/publish.ts';

/** An SQL handle whose writes can be noted, as that of the open device book. */
export interface AuditedHandle {
  exec(sql: string): unknown;
  prepare(sql: string): PreparedStatement;
}

declare global {
  /** For whoever looks into what writes a book: notes every write of a handle in the same database. */
  var AuditLogger:
    | { ensureAuditTable: typeof ensureAuditTable; attachAuditInterceptor: typeof attachAuditInterceptor }
    | undefined;
}

const SCHEMA = `
CREATE TABLE IF NOT EXISTS audit_logs (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id TEXT NOT NULL DEFAULT 'system',
  action TEXT NOT NULL,
  table_name TEXT,
  record_id TEXT,
  payload TEXT,
  timestamp TEXT NOT NULL DEFAULT (datetime('now','localtime'))
);
CREATE INDEX IF NOT EXISTS idx_audit_logs_action ON audit_logs (action);
CREATE INDEX IF NOT EXISTS idx_audit_logs_ts ON audit_logs (timestamp);
`;

const INSERT = `INSERT INTO audit_logs (user_id, action, table_name, record_id, payload, timestamp)
  VALUES (?, ?, ?, ?, ?, datetime('now','localtime'))`;

export function ensureAuditTable(db?: AuditedHandle | null): void {
  try {
    db?.exec(SCHEMA);
  } catch (error) {
    console.error('Failed to create audit_logs table:', error);
  }
}

/** The notes go through the same handle, so they stand or fall with the transaction of the write. */
export function attachAuditInterceptor<Handle extends AuditedHandle>(db: Handle): Handle {
  ensureAuditTable(db);
  // Bound before they are replaced below. The replacements and the notes call these originals;
  // calling db.prepare there would make the new prepare call itself without end.
  const [prepare, exec] = [db.prepare.bind(db), db.exec.bind(db)];
  let entry: PreparedStatement | undefined;

  function note(sql: string, recordId: string | null, payload: object): void {
    // Prepared at the first note and then reused. If preparing throws, entry stays undefined and
    // the next note tries again.
    entry ??= prepare(INSERT);
    const [action = ''] = /^\w+/.exec(sql) ?? [];
    entry.run(userOfNow(), action.toUpperCase(), tableOf(sql), recordId, toJson(payload));
  }

  return Object.assign(db, {
    prepare(text: string): PreparedStatement {
      const statement = prepare(text);
      const sql = text.trim();
      if (!isAudited(sql)) return statement;
      const run = statement.run.bind(statement);
      // The same statement object is returned with only run replaced, so its other methods work as
      // before but leave no note.
      return Object.assign(statement, {
        run(...params: SqlValue[]): RunResult {
          // Stays outside the try: a failed write must throw to the caller, and then nothing is
          // noted.
          const result = run(...params);
          const [lastInsertRowid, changes] = [result?.lastInsertRowid ?? null, result?.changes ?? null];
          try {
            // Row id 41 is noted as '41', 0 or null as an empty string, and a missing result as
            // null.
            note(sql, result ? String(lastInsertRowid || '') : null, { sql, params, lastInsertRowid, changes });
          } catch (error) {
            console.error('Audit logging failed:', error);
          }
          return result;
        },
      });
    },
    exec(text: string): unknown {
      const result = exec(text);
      const sql = text.trim();
      try {
        if (isAudited(sql)) note(sql, null, { sql });
      } catch (error) {
        console.error('Audit exec logging failed:', error);
      }
      return result;
    },
  });
}

export const installAuditLogger = () => publish('AuditLogger', { ensureAuditTable, attachAuditInterceptor });

/**
 * Text that mentions audit_logs is passed over, which keeps writes to the log itself from being
 * noted.
 */
const isAudited = (sql: string) => /^(?:INSERT|UPDATE|DELETE)/i.test(sql) && !/audit_logs/i.test(sql);

/**
 * INSERT INTO "sales" (id) captures "sales" with its quotes, which are then stripped to give
 * sales.
 */
const tableOf = (sql: string) =>
  /(?:INSERT\s+INTO|UPDATE|DELETE\s+FROM)\s+([^\s(;]+)/i.exec(sql)?.[1]?.replace(/["`]/g, '') ?? 'unknown';

/** Amounts are bound as BigInt, which JSON has no form for. */
const toJson = (payload: object) =>
  JSON.stringify(payload, (_, value: unknown) => (typeof value === 'bigint' ? String(value) : value));

function userOfNow(): string {
  const auth: unknown = globalThis.ZarlenAuth;
  const user: unknown = isRecord(auth) && typeof auth.getUser === 'function' ? auth.getUser() : null;
  return isRecord(user) ? String(user.id || user.email || 'system') : 'system';
}
