import { isUtf8 } from 'node:buffer';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';

/**
 * Whether every record in a file can be read. The SQLite library ends the whole process over a text that isn't valid UTF-8, so
 * each text is looked at as bytes. `tell` hears how far it is, up to 1.
 */
export function isReadable(file: SqliteLike, tell: (done: number) => void = () => {}): boolean {
  const isWhole = (sql: string) =>
    file.all(sql).every(({ bytes }) => bytes === null || (bytes instanceof Uint8Array && isUtf8(bytes)));
  if (!isWhole("SELECT CAST(name || ',' || coalesce(sql, '') AS BLOB) AS bytes FROM sqlite_schema")) return false;
  const tables = file.all("SELECT name FROM sqlite_schema WHERE type = 'table'");
  return tables.every(({ name }, at) => {
    tell(at / tables.length);
    const texts = file
      .all('SELECT name FROM pragma_table_info(?)', [String(name)])
      .map((column) => `CASE typeof("${column.name}") WHEN 'text' THEN "${column.name}" ELSE '' END`);
    // Many rows at once: one by one they would take minutes.
    return isWhole(`
      SELECT CAST(group_concat(text) AS BLOB) AS bytes FROM
        (SELECT ${texts.join(" || ',' || ")} AS text, row_number() OVER () / 1000 AS part FROM "${name}" NOT INDEXED)
      GROUP BY part`);
  });
}

/** An index repeats what stands in the records, so a damaged one is made again from them. */
export function mendIndexes(file: SqliteLike): void {
  if (file.get('SELECT integrity_check = ? AS ok FROM pragma_integrity_check(1)', ['ok'])?.ok === 1) return;
  try {
    file.exec('REINDEX');
  } catch {
    // More than an index is damaged. Reading those records will say so.
  }
}
