/** An index that led with its own columns until businesses shared a book, and leads with the tenant since. */
interface BookIndex {
  /**
   * Stays the same in both shapes of the index. `tenantColumns` drops the index by this name and
   * creates it again under it, and SQLite compares nothing but the name for IF NOT EXISTS. Index
   * names share one namespace across the whole database, so two entries may not use the same name
   * even when they are on different tables.
   */
  name: string;
  /**
   * Must be a table that `coreTables` creates and that `TABLES_WITHOUT_TENANT` lists. Otherwise
   * the second shape would name a `tenant_id` column that `tenantColumns` has not added.
   */
  on: string;
  /**
   * The text between the parentheses as SQL takes it, without the tenant: one column or several,
   * each with a direction if needed. 'sale_date DESC' becomes `(sale_date DESC)` at first and
   * `(tenant_id, sale_date DESC)` later. The order counts, since SQLite seeks by the leading
   * columns: 'party_type, display_name' finds one type of party already sorted by name, but does
   * not help a search by name alone.
   */
  columns: string;
  /**
   * Left out, it gives a plain index that allows duplicates. Where it is true, the rule covers the
   * whole column list, so it changes with the lead: one `code` per book at first, then one per
   * tenant. Rows that kept the narrower rule cannot break the wider one, so creating the index
   * again does not fail on them. SQLite lets NULLs repeat in a unique index, but `code` and `sku`
   * are NOT NULL, so no row slips past that way.
   */
  unique?: boolean;
}

/**
 * Both `coreTables` and `tenantColumns` write their statements from this one list, so a change
 * here alters the text of two migrations at once. The second drops each index without IF EXISTS,
 * and therefore fails on a book where the first did not create it: an entry added here breaks a
 * book that has run `coreTables` but not yet `tenantColumns`, and never reaches a book that has
 * run both. An index for later needs is better made by a migration of its own. The list must also
 * stand above both templates, because they read it while the module loads.
 */
const INDEXES: readonly BookIndex[] = [
  { name: 'idx_accounts_code', on: 'accounts', columns: 'code', unique: true },
  { name: 'idx_products_sku', on: 'products', columns: 'sku', unique: true },
  { name: 'idx_products_name', on: 'products', columns: 'name' },
  { name: 'idx_parties_type', on: 'parties', columns: 'party_type, display_name' },
  { name: 'idx_sm_product', on: 'stock_movements', columns: 'product_id' },
  { name: 'idx_sm_source', on: 'stock_movements', columns: 'source_type, source_id' },
  { name: 'idx_sales_date', on: 'sales', columns: 'sale_date DESC' },
  { name: 'idx_sales_customer', on: 'sales', columns: 'customer_id' },
  { name: 'idx_sale_items_sale', on: 'sale_items', columns: 'sale_id' },
  { name: 'idx_purchase_items_purchase', on: 'purchase_items', columns: 'purchase_id' },
  { name: 'idx_alloc_payment', on: 'payment_allocations', columns: 'payment_id' },
  { name: 'idx_je_source', on: 'journal_entries', columns: 'source_type, source_id' },
  { name: 'idx_je_state', on: 'journal_entries', columns: 'state' },
  { name: 'idx_jl_entry', on: 'journal_lines', columns: 'journal_entry_id' },
  { name: 'idx_jl_account', on: 'journal_lines', columns: 'account_id' },
];

/** The tables that had no tenant at first. */
export const TABLES_WITHOUT_TENANT = [
  'accounts',
  'fiscal_periods',
  'warehouses',
  'categories',
  'units',
  'products',
  'parties',
  'stock_movements',
  'product_cost_cache',
  'sales',
  'sale_items',
  'purchases',
  'purchase_items',
  'payments',
  'payment_allocations',
  'expenses',
  'journal_entries',
  'journal_lines',
  'sync_recomputations',
] as const;

/**
 * The first tables of a book: what the server owns, the documents, the ledger and this device's settings.
 * Money is whole minor units, dates are YYYY-MM-DD, times are ISO 8601 in UTC.
 */
export const coreTables = `
-- The server's chart. Writers find a head by its code.
CREATE TABLE IF NOT EXISTS accounts (
  id TEXT PRIMARY KEY,
  code TEXT NOT NULL,
  name TEXT NOT NULL,
  type TEXT NOT NULL,
  is_control INTEGER NOT NULL DEFAULT 0,
  active INTEGER NOT NULL DEFAULT 1,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS fiscal_periods (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  start_date TEXT NOT NULL,
  end_date TEXT NOT NULL,
  status TEXT NOT NULL,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS warehouses (
  id TEXT PRIMARY KEY,
  code TEXT NOT NULL,
  name TEXT NOT NULL,
  is_default INTEGER NOT NULL DEFAULT 0,
  active INTEGER NOT NULL DEFAULT 1,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS categories (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  parent_id TEXT,
  active INTEGER NOT NULL DEFAULT 1,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS units (
  id TEXT PRIMARY KEY,
  code TEXT NOT NULL,
  name TEXT NOT NULL,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

-- Products and parties merge field by field: field_hlc holds the stamp of each field's last edit.
CREATE TABLE IF NOT EXISTS products (
  id TEXT PRIMARY KEY,
  sku TEXT NOT NULL,
  name TEXT NOT NULL,
  barcode TEXT,
  category_id TEXT,
  unit_id TEXT,
  selling_price_minor INTEGER NOT NULL DEFAULT 0,
  cost_price_minor INTEGER NOT NULL DEFAULT 0,
  currency TEXT NOT NULL,
  track_stock INTEGER NOT NULL DEFAULT 1,
  costing_method TEXT NOT NULL DEFAULT 'FIFO',
  reorder_level REAL,
  negative_stock TEXT NOT NULL DEFAULT 'deny',
  active INTEGER NOT NULL DEFAULT 1,
  field_hlc TEXT NOT NULL DEFAULT '{}',
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

CREATE TABLE IF NOT EXISTS parties (
  id TEXT PRIMARY KEY,
  party_type TEXT NOT NULL CHECK (party_type IN ('customer', 'supplier')),
  display_name TEXT NOT NULL,
  email TEXT,
  phone TEXT,
  address TEXT,
  tax_number TEXT,
  currency TEXT NOT NULL,
  opening_balance_minor INTEGER NOT NULL DEFAULT 0,
  credit_limit_minor INTEGER,
  archived_at TEXT,
  field_hlc TEXT NOT NULL DEFAULT '{}',
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'synced'
);

-- Stock exists only as movements: what is on hand is their sum.
CREATE TABLE IF NOT EXISTS stock_movements (
  id TEXT PRIMARY KEY,
  product_id TEXT NOT NULL,
  warehouse_id TEXT NOT NULL,
  movement_date TEXT NOT NULL,
  movement_type TEXT NOT NULL,
  qty_delta REAL NOT NULL,
  unit_cost_minor INTEGER,
  total_cost_minor INTEGER,
  currency TEXT NOT NULL,
  source_type TEXT NOT NULL,
  source_id TEXT,
  provisional INTEGER NOT NULL DEFAULT 0,
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'local'
);

-- The last unit cost known for a product, for the cost of a sale made without the server.
CREATE TABLE IF NOT EXISTS product_cost_cache (
  product_id TEXT PRIMARY KEY,
  cached_unit_cost INTEGER NOT NULL,
  as_of_seq INTEGER,
  updated_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS sales (
  id TEXT PRIMARY KEY,
  invoice_no TEXT NOT NULL,
  customer_id TEXT,
  warehouse_id TEXT NOT NULL,
  sale_date TEXT NOT NULL,
  subtotal_minor INTEGER NOT NULL DEFAULT 0,
  discount_minor INTEGER NOT NULL DEFAULT 0,
  tax_minor INTEGER NOT NULL DEFAULT 0,
  total_minor INTEGER NOT NULL DEFAULT 0,
  cogs_minor INTEGER,
  currency TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'posted',
  invoice_no_provisional INTEGER NOT NULL DEFAULT 0,
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'local',
  created_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS sale_items (
  id TEXT PRIMARY KEY,
  sale_id TEXT NOT NULL,
  line_no INTEGER NOT NULL,
  product_id TEXT NOT NULL,
  qty REAL NOT NULL,
  unit_price_minor INTEGER NOT NULL,
  line_total_minor INTEGER NOT NULL,
  cogs_minor INTEGER,
  currency TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS purchases (
  id TEXT PRIMARY KEY,
  bill_no TEXT NOT NULL,
  supplier_id TEXT,
  warehouse_id TEXT NOT NULL,
  purchase_date TEXT NOT NULL,
  subtotal_minor INTEGER NOT NULL DEFAULT 0,
  discount_minor INTEGER NOT NULL DEFAULT 0,
  tax_minor INTEGER NOT NULL DEFAULT 0,
  total_minor INTEGER NOT NULL DEFAULT 0,
  currency TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'posted',
  bill_no_provisional INTEGER NOT NULL DEFAULT 0,
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'local',
  created_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS purchase_items (
  id TEXT PRIMARY KEY,
  purchase_id TEXT NOT NULL,
  line_no INTEGER NOT NULL,
  product_id TEXT NOT NULL,
  qty REAL NOT NULL,
  unit_cost_minor INTEGER NOT NULL,
  line_total_minor INTEGER NOT NULL,
  currency TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS payments (
  id TEXT PRIMARY KEY,
  payment_no TEXT NOT NULL,
  direction TEXT NOT NULL,
  party_id TEXT,
  payment_date TEXT NOT NULL,
  amount_minor INTEGER NOT NULL,
  currency TEXT NOT NULL,
  method TEXT NOT NULL DEFAULT 'cash',
  cash_account_id TEXT,
  payment_no_provisional INTEGER NOT NULL DEFAULT 0,
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'local',
  created_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS payment_allocations (
  id TEXT PRIMARY KEY,
  payment_id TEXT NOT NULL,
  sale_id TEXT,
  purchase_id TEXT,
  amount_minor INTEGER NOT NULL,
  currency TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS expenses (
  id TEXT PRIMARY KEY,
  expense_no TEXT NOT NULL,
  expense_date TEXT NOT NULL,
  expense_account_id TEXT,
  paid_from_account_id TEXT,
  amount_minor INTEGER NOT NULL,
  currency TEXT NOT NULL,
  category TEXT,
  notes TEXT,
  expense_no_provisional INTEGER NOT NULL DEFAULT 0,
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'local',
  created_at TEXT NOT NULL
);

-- 'provisional' was posted on this device, 'final' is the server's and never changes, 'superseded' was replaced by superseded_by.
CREATE TABLE IF NOT EXISTS journal_entries (
  id TEXT PRIMARY KEY,
  entry_date TEXT NOT NULL,
  reference TEXT,
  memo TEXT,
  source_type TEXT,
  source_id TEXT,
  currency TEXT NOT NULL,
  state TEXT NOT NULL DEFAULT 'provisional' CHECK (state IN ('provisional', 'final', 'superseded')),
  superseded_by TEXT,
  hlc TEXT,
  server_seq INTEGER,
  sync_state TEXT NOT NULL DEFAULT 'local',
  created_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS journal_lines (
  id TEXT PRIMARY KEY,
  journal_entry_id TEXT NOT NULL,
  line_no INTEGER NOT NULL,
  account_id TEXT NOT NULL,
  party_id TEXT,
  debit_minor INTEGER NOT NULL DEFAULT 0,
  credit_minor INTEGER NOT NULL DEFAULT 0,
  currency TEXT NOT NULL,
  memo TEXT
);

-- This device's own notes; keys begin with the tenant. Never uploaded.
CREATE TABLE IF NOT EXISTS settings (
  key TEXT PRIMARY KEY,
  value TEXT
);

CREATE TABLE IF NOT EXISTS sync_recomputations (
  id TEXT PRIMARY KEY,
  op_id TEXT NOT NULL,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  field TEXT NOT NULL,
  local_value TEXT,
  server_value TEXT,
  noticed_at TEXT NOT NULL
);

${INDEXES.map((index) => createIndex(index)).join('\n')}
`;

/** Gives every core table its tenant, and lets every index lead with it. */
export const tenantColumns = `
${TABLES_WITHOUT_TENANT.map((table) => `ALTER TABLE ${table} ADD COLUMN tenant_id TEXT NOT NULL DEFAULT '';`).join('\n')}
${INDEXES.map((index) => `DROP INDEX ${index.name};\n${createIndex(index, 'tenant_id, ')}`).join('\n')}
`;

/**
 * Has to remain a function declaration. `coreTables` and `tenantColumns` call it while the module
 * loads, before this point is reached, which works because declarations are hoisted; an arrow
 * function in a const would throw a ReferenceError there. `lead` goes directly in front of the
 * columns, so it must bring its own comma and space, as 'tenant_id, ' does. In `coreTables` the
 * call is wrapped in an arrow function, since a bare `map(createIndex)` would pass the position in
 * the list as `lead`.
 */
function createIndex({ name, on, columns, unique }: BookIndex, lead = ''): string {
  // For `idx_accounts_code` this gives `CREATE UNIQUE INDEX IF NOT EXISTS idx_accounts_code ON
  // accounts (code);`, and with the tenant in front the same up to `(tenant_id, code);`. IF NOT
  // EXISTS lets the first shape run again on a book that has it. For the second shape it means
  // that the old index must be dropped first: while the name is taken, SQLite skips the statement
  // without an error and the old columns stay. The parts enter the SQL unescaped, so they have to
  // be fixed text from the code.
  return `CREATE ${unique ? 'UNIQUE ' : ''}INDEX IF NOT EXISTS ${name} ON ${on} (${lead}${columns});`;
}
