import type { SqlStatements, SqlValue } from './sqlite-like.ts';

type Row = Readonly<Record<string, SqlValue>>;

/** Inserts one row. The names of table and columns come from code, never from input. */
export function insert(db: SqlStatements, table: string, row: Row): void {
  const columns = Object.keys(row);
  const sql = keptText(table, columns, () => {
    return `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`;
  });
  db.run(sql, Object.values(row));
}

/** How many rows go with one statement: 50, and of fewer 8 at a time, so that only few texts of statements are made. */
const MANY = 50;
const FEW = 8;

/**
 * Inserts rows of the same columns, in their order, that also have `common` in common; `unless` says what is no mistake, such
 * as `ON CONFLICT (id) DO NOTHING`. One statement for many rows is quicker: where a table has triggers that may refuse a row,
 * SQLite prepares to undo each statement, which takes as long as writing a row. And `common` is handed over once, not with each.
 */
export function insertAll(db: SqlStatements, table: string, common: Row, rows: readonly Row[], unless = ''): void {
  const columns = Object.keys(rows[0] ?? {});
  const shared = Object.keys(common);
  const all = [...shared, ...columns];
  for (let at = 0; at < rows.length; ) {
    const left = rows.length - at;
    const part = rows.slice(at, at + (left >= MANY ? MANY : Math.min(left, FEW)));
    const sql = keptText(`${part.length} ${shared.length} ${table} ${unless}`, all, () => {
      const rowOf = (_: unknown, row: number) =>
        `(${all.map((_column, place) => `?${place < shared.length ? place + 1 : place + 1 + row * columns.length}`).join(', ')})`;
      return `INSERT INTO ${table} (${all.join(', ')}) VALUES ${part.map(rowOf).join(', ')} ${unless}`;
    });
    const values = Object.values(common);
    for (const row of part) for (const column of columns) values.push(row[column] ?? null);
    db.run(sql, values);
    at += part.length;
  }
}

const texts = new Map<string, { readonly columns: readonly string[]; readonly sql: string }[]>();

/** A text of SQL as it was made for the same columns before. To make and to recognise it anew takes as long as to run it. */
export function keptText(kind: string, columns: readonly string[], make: () => string): string {
  const ofKind = texts.get(kind) ?? [];
  const known = ofKind.find((text) => isSame(text.columns, columns));
  if (known) return known.sql;
  const sql = make();
  texts.set(kind, [...ofKind, { columns, sql }]);
  return sql;
}

const isSame = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((column, at) => column === other[at]);
