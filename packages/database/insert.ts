import type { SqlStatements, SqlValue } from './sqlite-like.ts';

/** Inserts one row. The names of table and columns come from code, never from input. */
export function insert(db: SqlStatements, table: string, row: Readonly<Record<string, SqlValue>>): void {
  const columns = Object.keys(row);
  db.run(
    `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    Object.values(row),
  );
}
