import type { SqlStatements } from '../sqlite-like.ts';

const ROWS_AT_ONCE = 5_000;
const NEW_TABLE = 'lean_table';

/** How a table is written anew. */
interface LeanTable {
  readonly name: string;
  /** What differs from its text of before; nothing where only its rows do. */
  readonly columns?: string;
  /** What a column takes from the former row, where that isn't the column of the same name. */
  readonly from?: Readonly<Record<string, string>>;
  /** Indexes that aren't needed any more. */
  readonly without?: readonly string[];
}

/** `hlc` tells which of two edits of a row is the later one. Posted rows are never edited, so they go without. */
const POSTED = { hlc: 'NULL' };

/**
 * Lines lie with their document now, found by its id and their number: ids of their own, and the indexes by which they were
 * found, took as much room as the lines. Who names a line of the journal reads an id that is made of both. Businesses in the
 * United Kingdom may have named lines by the former one in what they filed, so theirs stays.
 */
const LEAN_TABLES: readonly LeanTable[] = [
  {
    name: 'journal_lines',
    columns: `(
  journal_entry_id TEXT NOT NULL,
  line_no INTEGER NOT NULL,
  account_id TEXT NOT NULL,
  party_id TEXT,
  debit_minor INTEGER NOT NULL DEFAULT 0,
  credit_minor INTEGER NOT NULL DEFAULT 0,
  currency TEXT NOT NULL,
  memo TEXT,
  tenant_id TEXT NOT NULL DEFAULT '',
  former_id TEXT,
  id TEXT GENERATED ALWAYS AS (COALESCE(former_id, printf('%08x', line_no) || substr(journal_entry_id, 9))) VIRTUAL,
  PRIMARY KEY (journal_entry_id, line_no)
) WITHOUT ROWID`,
    from: { former_id: "CASE currency WHEN 'GBP' THEN id END" },
    without: ['idx_jl_by_entry', 'idx_journal_lines_entry_line'],
  },
  {
    name: 'sale_items',
    columns: `(
  sale_id TEXT NOT NULL,
  line_no INTEGER NOT NULL,
  id TEXT NOT NULL,
  tenant_id TEXT NOT NULL DEFAULT '',
  product_id TEXT NOT NULL,
  qty_scaled INTEGER NOT NULL,
  unit_price_minor INTEGER NOT NULL,
  line_total_minor INTEGER NOT NULL,
  cogs_minor INTEGER,
  currency TEXT NOT NULL,
  discount_minor INTEGER NOT NULL DEFAULT 0 CHECK (typeof(discount_minor) = 'integer' AND discount_minor >= 0),
  tax_minor INTEGER NOT NULL DEFAULT 0 CHECK (typeof(tax_minor) = 'integer' AND tax_minor >= 0),
  PRIMARY KEY (sale_id, line_no)
) WITHOUT ROWID`,
    without: ['idx_sale_items_sale_line'],
  },
  { name: 'journal_entries', from: POSTED, without: ['idx_je_state'] },
  { name: 'stock_movements', from: POSTED },
];

/** Stops between its steps, and tells how far it is. What watches over the rows steps aside meanwhile. */
export function* layTablesAnew(db: SqlStatements): Generator<number> {
  const guards = db.all("SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' ORDER BY rowid");
  for (const { name } of guards) db.exec(`DROP TRIGGER ${name}`);
  for (const [at, table] of LEAN_TABLES.entries()) {
    for (const done of layAnew(db, table)) yield (at + done) / LEAN_TABLES.length;
  }
  for (const { sql } of guards) db.exec(String(sql));
}

function* layAnew(db: SqlStatements, { name, columns, from = {}, without = [] }: LeanTable): Generator<number> {
  const before = String(db.get('SELECT sql FROM sqlite_schema WHERE name = ?', [name])?.sql);
  const indexes = db
    .all("SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = ? AND sql IS NOT NULL", [name])
    .filter((index) => !without.includes(String(index.name)));
  db.exec(`CREATE TABLE ${NEW_TABLE} ${columns ?? before.slice(before.indexOf('('))}`);
  const kept = db.all('SELECT name FROM pragma_table_info(?)', [NEW_TABLE]).map((column) => String(column.name));
  const last = Number(db.get(`SELECT MAX(rowid) AS last FROM ${name}`)?.last ?? 0);
  for (let since = 0; since < last; since += ROWS_AT_ONCE) {
    db.run(
      `INSERT INTO ${NEW_TABLE} (${kept}) SELECT ${kept.map((column) => from[column] ?? column)} FROM ${name}
       WHERE rowid > ? AND rowid <= ? ORDER BY rowid`,
      [since, since + ROWS_AT_ONCE],
    );
    yield since / last;
  }
  db.exec(`DROP TABLE ${name}`);
  db.exec(`ALTER TABLE ${NEW_TABLE} RENAME TO ${name}`);
  for (const { sql } of indexes) {
    yield 1;
    db.exec(String(sql));
  }
}

/**
 * All rows of a book belong to one tenant: an index that leaves out `tenant_id` finds them as well, and takes less room. So does
 * that of the parties without the lines that name none, which are most.
 */
export const indexesWithoutTenant = `
DROP INDEX IF EXISTS idx_je_source;
CREATE INDEX idx_je_source ON journal_entries (source_type, source_id);
DROP INDEX IF EXISTS idx_je_day;
CREATE INDEX idx_je_day ON journal_entries (entry_date);
DROP INDEX IF EXISTS idx_jl_by_party;
CREATE INDEX idx_jl_by_party ON journal_lines (party_id) WHERE party_id IS NOT NULL;
DROP INDEX IF EXISTS idx_sm_product;
CREATE INDEX idx_sm_product ON stock_movements (product_id);
DROP INDEX IF EXISTS idx_sm_source;
CREATE INDEX idx_sm_source ON stock_movements (source_type, source_id);
DROP INDEX IF EXISTS idx_sales_date;
CREATE INDEX idx_sales_date ON sales (sale_date DESC);
`;

/** Whoever looks at the journal asks how many entries it has, without the replaced ones. These are few, and quickly counted here. */
export const supersededEntries = `
CREATE INDEX idx_je_superseded ON journal_entries (id) WHERE state = 'superseded';
`;
