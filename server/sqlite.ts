import Database from 'libsql';
import type { SqliteLike, SqlRow, SqlValue } from '../packages/database/sqlite-like.ts';

const STATEMENTS_KEPT = 500;
/** In kilobytes: the parts of a large book that every posting touches. */
const CACHE = 32_000;

/** Opens a SQLite file (or ":memory:") that keeps every commit it has answered for, also through a power cut. */
export function openSqlite(path: string): SqliteLike {
  const file = new Database(path);
  file.exec(`
    PRAGMA journal_mode = WAL;
    PRAGMA synchronous = FULL;
    PRAGMA foreign_keys = ON;
    PRAGMA busy_timeout = 5000;
    PRAGMA cache_size = -${CACHE};`);
  const statements = new Map<string, Database.Statement>();
  let depth = 0;

  const prepared = (sql: string) => {
    const known = statements.get(sql);
    if (known) return known;
    if (statements.size >= STATEMENTS_KEPT) statements.clear();
    const statement = file.prepare(sql);
    statements.set(sql, statement);
    return statement;
  };

  return {
    exec: (sql) => void file.exec(sql),
    run: (sql, params = []) => void prepared(sql).run(bound(params)),
    get: (sql, params = []) => {
      const row = prepared(sql).get(bound(params)) as RawRow | undefined;
      return row && plain(row);
    },
    all: (sql, params = []) => (prepared(sql).all(bound(params)) as RawRow[]).map(plain),
    transaction(body) {
      const [begin, commit, undo] =
        depth === 0
          ? ['BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK']
          : [`SAVEPOINT s${depth}`, `RELEASE s${depth}`, `ROLLBACK TO s${depth}; RELEASE s${depth}`];
      file.exec(begin);
      depth += 1;
      try {
        const value = body();
        file.exec(commit);
        return value;
      } catch (error) {
        // SQLite itself ends the transaction on a full disk, for example.
        if (file.inTransaction) file.exec(undo);
        throw error;
      } finally {
        depth -= 1;
      }
    },
    close() {
      if (!file.open) return;
      statements.clear();
      file.exec('PRAGMA wal_checkpoint(TRUNCATE)');
      file.close();
    },
  };
}

type RawRow = Record<string, SqlValue | ArrayBuffer>;

/**
 * The library binds every number as a real; a whole one must arrive as an integer, as it does in the page. Over a
 * boolean, which only careless code hands in, it would end the whole process.
 */
const bound = (params: readonly (SqlValue | boolean)[]) =>
  params.map((value) => (typeof value === 'boolean' || Number.isSafeInteger(value) ? BigInt(value as number) : value));

function plain(row: RawRow): SqlRow {
  delete row._metadata;
  for (const name in row) {
    const value = row[name];
    if (value instanceof ArrayBuffer) row[name] = new Uint8Array(value);
  }
  return row as SqlRow;
}
