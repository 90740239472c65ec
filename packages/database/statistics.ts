import { insertAll } from './insert.ts';
import type { SqlStatements } from './sqlite-like.ts';

/**
 * Tells SQLite what a book of many years looks like, before it is one. Left to guess, it takes the business for a choice
 * among many, and reads all of its sales to find those of one customer. The same rule speaks for every index, and nothing is
 * measured: so each book is read in the same way on every machine, and `tests/growing-book.ts` sees how.
 */
export function layStatistics(db: SqlStatements): void {
  makeTable(db);
  const columns = db.all(
    `SELECT entry.tbl_name AS tbl, entry.name AS idx, entry.sql, part.name AS column
     FROM sqlite_schema AS entry, pragma_index_info(entry.name) AS part
     WHERE entry.type = 'index' AND entry.name NOT IN (SELECT idx FROM sqlite_stat1 WHERE idx IS NOT NULL)
     UNION ALL
     -- Rows that lie in the order of their key have no index for it: the table itself is one, and bears its name.
     SELECT entry.name, entry.name, NULL, part.name
     FROM sqlite_schema AS entry, pragma_index_list(entry.name) AS own, pragma_index_info(own.name) AS part
     WHERE entry.type = 'table' AND own.origin = 'pk' AND own.name NOT IN (SELECT name FROM sqlite_schema)
       AND entry.name NOT IN (SELECT idx FROM sqlite_stat1 WHERE idx IS NOT NULL)`,
  );
  if (columns.length === 0) return;
  const indexes = new Map<string, { tbl: string; sql: string; names: string[] }>();
  for (const { tbl, idx, sql, column } of columns) {
    const known = indexes.get(String(idx));
    // An expression has no name.
    if (known) known.names.push(String(column));
    // What a table itself demands to be unique has an index without a text.
    else indexes.set(String(idx), { tbl: String(tbl), sql: String(sql ?? 'CREATE UNIQUE'), names: [String(column)] });
  }
  writeStatistics(
    db,
    Array.from(indexes, ([idx, { tbl, sql, names }]) => ({ tbl, idx, stat: statOf(tbl, sql, names) })),
  );
}

/** What `sqlite_stat1` says of an index. */
export interface IndexStatistics {
  readonly tbl: string;
  readonly idx: string;
  readonly stat: string;
}

export function writeStatistics(db: SqlStatements, statistics: readonly IndexStatistics[]): void {
  makeTable(db);
  insertAll(
    db,
    'sqlite_stat1',
    {},
    statistics.map((each) => ({ ...each })),
  );
  // Has SQLite use the new statistics from now on, also on this open connection.
  db.exec('ANALYZE sqlite_schema');
}

/** Has SQLite make its table of statistics: nothing else may. */
function makeTable(db: SqlStatements): void {
  if (!db.get("SELECT 1 FROM sqlite_schema WHERE name = 'sqlite_stat1'")) db.exec('ANALYZE sqlite_schema');
}

/** How many rows an index has, and how many of them share the first column, the first two, and so on. */
function statOf(table: string, sql: string, columns: readonly string[]): string {
  const rows = (ROWS[table] ?? USUAL_ROWS) / (/\bWHERE\b/.test(sql) ? FEW : 1);
  let alike = rows;
  const shared = columns.map((column, at) => {
    const isOne = at === columns.length - 1 && /^CREATE UNIQUE/.test(sql);
    alike = isOne ? 1 : Math.ceil(alike / valuesOf(column, rows));
    return alike;
  });
  return [rows, ...shared].join(' ');
}

const FEW = 10;
const USUAL_ROWS = 20_000;

/** How many rows five years of a busy shop leave, where that is more or less than usual. */
const ROWS: Readonly<Record<string, number>> = {
  accounts: 100,
  warehouses: 5,
  fiscal_periods: 100,
  tax_rates: 20,
  parties: 5_000,
  sales: 200_000,
  sale_items: 400_000,
  payments: 100_000,
  payment_allocations: 100_000,
  stock_movements: 400_000,
  journal_entries: 300_000,
  journal_lines: 1_000_000,
};

/** How many different values a column has. */
function valuesOf(column: string, rows: number): number {
  if (column === 'tenant_id') return 1;
  if (/^(account|warehouse|place)_id$/.test(column)) return 50;
  if (/^(journal_entry|entry|sale|purchase|payment|source|document)_id$/.test(column)) return rows / 2;
  if (/^(id|code|sku|hlc|seq|key)$|_(id|no|name|seq|minor|scaled)$/.test(column)) return rows / 20;
  if (/_(date|at|on|end)$|^(day|month)$/.test(column)) return 1_500;
  return FEW;
}
