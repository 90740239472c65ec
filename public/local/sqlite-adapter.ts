import type { BindParams, Database, Statement } from 'sql.js';
import type { SqliteLike, SqlRow, SqlStatements, SqlValue } from '../../packages/database/sqlite-like.ts';

/** The SQL handle of a book in memory. It saves nothing; when the image is stored is decided above it. */
export interface SqliteHandle extends SqlStatements {
  /** Gives a function that runs the body in one transaction each time it is called; inside another, as a savepoint. */
  transaction<Args extends unknown[], T>(body: (...args: Args) => T): (...args: Args) => T;
  /** The database beneath, for its whole image. */
  getDb(): Database;
  /** Goes on with another one. The old one is closed, and had no open transaction. */
  moveTo(next: Database): void;
}

/** Compiling a statement of a guarded table takes longer than running it. */
const KEPT_STATEMENTS = 200;

export function createSqliteAdapter(first: Database): SqliteHandle {
  let database = first;
  let prepared = keptStatements(database);
  const inTransaction = transactionLevels((sql) => void query(prepared(sql)));

  return {
    exec(sql) {
      if (sql) database.run(sql);
    },
    run(sql, params) {
      if (sql) query(prepared(sql), params, 1);
    },
    all: (sql, params) => (sql ? query(prepared(sql), params) : []),
    get: (sql, params) => (sql ? query(prepared(sql), params, 1)[0] : undefined),
    transaction:
      (body) =>
      (...args) =>
        inTransaction(() => body(...args)),
    close: () => database.close(),
    getDb: () => database,
    moveTo(next) {
      database = next;
      prepared = keptStatements(next);
    },
  };
}

/** The same handle with transactions that run inside the call, as the engine's book needs them. */
export function wrapSqliteLikeImmediate(handle: SqliteHandle): SqliteLike & Pick<SqliteHandle, 'getDb' | 'moveTo'> {
  return { ...handle, transaction: (body) => handle.transaction(body)() };
}

/** Gives the compiled statement of a text. The one that wasn't used for longest makes room. */
function keptStatements(database: Database): (sql: string) => Statement {
  const kept = new Map<string, { readonly statement: Statement; usedAt: number }>();
  let uses = 0;

  function freeOldest(): void {
    const [oldest] = [...kept].sort(([, one], [, other]) => one.usedAt - other.usedAt);
    if (!oldest) return;
    kept.delete(oldest[0]);
    oldest[1].statement.free();
  }

  return (sql) => {
    uses += 1;
    const known = kept.get(sql);
    if (known) {
      known.usedAt = uses;
      return known.statement;
    }
    const statement = database.prepare(sql);
    if (kept.size >= KEPT_STATEMENTS) freeOldest();
    kept.set(sql, { statement, usedAt: uses });
    return statement;
  };
}

function query(statement: Statement, params: readonly SqlValue[] = [], limit = Infinity): SqlRow[] {
  try {
    if (params.length > 0) statement.bind(params.map(bound) as BindParams);
    const rows: SqlRow[] = [];
    let names: string[] | undefined;
    while (rows.length < limit && statement.step()) {
      // Only now: a changed schema is noticed by the first step.
      names ??= statement.getColumnNames();
      const values = statement.get();
      // Written out: reports read tens of thousands of rows, and a list of pairs for each costs more than the row.
      const row: SqlRow = {};
      for (const [at, name] of names.entries()) row[name] = values[at] ?? null;
      rows.push(row);
    }
    return rows;
  } finally {
    // A statement that stands at a row would keep its transaction open.
    statement.reset();
  }
}

/** sql.js binds a whole number beyond 32 bits as a real, which a text column would keep as "5000000000.0". */
const bound = (value: SqlValue) =>
  typeof value === 'number' && value !== (value | 0) && Number.isSafeInteger(value) ? BigInt(value) : value;

/** Each level undoes what it began and nothing else: a transaction that someone else opened stays theirs. */
function transactionLevels(exec: (sql: string) => void): <T>(body: () => T) => T {
  let depth = 0;

  return (body) => {
    const savepoint = depth === 0 ? null : `sp_${depth + 1}`;
    exec(savepoint ? `SAVEPOINT ${savepoint}` : 'BEGIN TRANSACTION');
    depth += 1;
    try {
      const result = body();
      exec(savepoint ? `RELEASE SAVEPOINT ${savepoint}` : 'COMMIT');
      return result;
    } catch (error) {
      try {
        exec(savepoint ? `ROLLBACK TO SAVEPOINT ${savepoint}` : 'ROLLBACK');
      } catch {
        // SQLite has ended the transaction by itself; the first error is the one to report.
      }
      throw error;
    } finally {
      depth -= 1;
    }
  };
}
