import type { SqlStatements, SqlValue } from './sqlite-like.ts';

type Row = Readonly<Record<string, SqlValue>>;

/** Inserts one row. The names of table and columns come from code, never from input. */
export function insert(db: SqlStatements, table: string, row: Row): void {
  const columns = Object.keys(row);
  db.run(textOf(table, columns), Object.values(row));
}

/** So many go with one statement; fewer than that by these numbers, so that only few texts are made. */
const MANY = 50;
const FEW = 8;

/**
 * Inserts rows that all have the same columns, in their order; `unless` says what is no mistake, such as
 * `ON CONFLICT (id) DO NOTHING`. What guards may refuse has to be noted for each statement, and that takes as long as a row.
 */
export function insertAll(db: SqlStatements, table: string, rows: readonly Row[], unless = ''): void {
  const columns = Object.keys(rows[0] ?? {});
  for (let at = 0; at < rows.length; ) {
    const left = rows.length - at;
    const part = rows.slice(at, at + (left >= MANY ? MANY : Math.min(left, FEW)));
    const values: SqlValue[] = [];
    for (const row of part) for (const column of columns) values.push(row[column] ?? null);
    db.run(textOf(table, columns, part.length, unless), values);
    at += part.length;
  }
}

function textOf(table: string, columns: readonly string[], rows = 1, ending = ''): string {
  return keptText(`${rows} ${table} ${ending}`, columns, () => {
    const row = `(${columns.map(() => '?').join(', ')})`;
    return `INSERT INTO ${table} (${columns.join(', ')}) VALUES ${Array(rows).fill(row).join(', ')} ${ending}`;
  });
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
