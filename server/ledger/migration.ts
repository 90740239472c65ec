import type { Migration } from '../store/migrations.ts';

/** What the server keeps beside the engine's tables to tell devices what changed. */
export const ledgerMigration: Migration = {
  id: '0001 ledger',
  sql: `
    -- Numbers are never given twice, also after the feed was started again.
    CREATE TABLE server_feed (
      seq INTEGER PRIMARY KEY AUTOINCREMENT,
      kind TEXT NOT NULL,
      operation TEXT NOT NULL,
      entity_id TEXT NOT NULL,
      op_id TEXT NOT NULL,
      hlc TEXT NOT NULL,
      payload TEXT NOT NULL,
      received_at TEXT NOT NULL
    );
    CREATE INDEX feed_of_record ON server_feed (kind, entity_id, seq);

    -- What is on hand, and what it had cost, are sums over all movements; with this they are read from the index alone.
    CREATE INDEX server_stock_on_hand
      ON stock_movements (product_id, tenant_id, warehouse_id, sync_state, qty_delta_scaled, total_cost_minor);

    CREATE TABLE server_ledger (
      only_row INTEGER PRIMARY KEY CHECK (only_row = 1),
      data_epoch INTEGER NOT NULL DEFAULT 0
    );
    INSERT INTO server_ledger (only_row) VALUES (1);

    CREATE TABLE server_numbers (prefix TEXT PRIMARY KEY, last INTEGER NOT NULL) WITHOUT ROWID;

    -- What devices sent and the book took over, each once.
    CREATE TABLE server_operations (
      op_id TEXT PRIMARY KEY,
      entity_id TEXT NOT NULL,
      applied_at TEXT NOT NULL
    ) WITHOUT ROWID;

    CREATE TABLE server_conflicts (
      id TEXT PRIMARY KEY,
      op_id TEXT NOT NULL UNIQUE,
      entity_type TEXT NOT NULL,
      reason TEXT NOT NULL,
      operation TEXT NOT NULL,
      server_message TEXT NOT NULL,
      created_at TEXT NOT NULL,
      resolution TEXT,
      resolved_at TEXT
    );
    CREATE INDEX open_conflicts ON server_conflicts (created_at) WHERE resolved_at IS NULL;

    CREATE TABLE server_aliases (alias TEXT PRIMARY KEY, id TEXT NOT NULL) WITHOUT ROWID;

    -- When each field of a record was last edited, for the tables of the engine that don't keep it.
    CREATE TABLE server_field_stamps (id TEXT PRIMARY KEY, field_hlc TEXT NOT NULL) WITHOUT ROWID;

    CREATE TABLE server_periods (
      id TEXT PRIMARY KEY REFERENCES fiscal_periods (id) ON DELETE CASCADE,
      kind TEXT NOT NULL,
      parent_id TEXT
    );

    -- What the engine's products have no column for.
    CREATE TABLE server_products (
      id TEXT PRIMARY KEY REFERENCES products (id) ON DELETE CASCADE,
      tax_class TEXT NOT NULL DEFAULT 'standard' CHECK (tax_class IN ('standard', 'zero')),
      unit TEXT
    );

    -- Who uploads from which device.
    CREATE TABLE server_uploaders (device_id TEXT PRIMARY KEY, person_id TEXT NOT NULL) WITHOUT ROWID;

    -- Devices that a person registered.
    CREATE TABLE server_devices (
      device_id TEXT NOT NULL,
      person_id TEXT NOT NULL,
      platform TEXT NOT NULL,
      model TEXT,
      app_version TEXT,
      last_seen_at TEXT NOT NULL,
      PRIMARY KEY (person_id, device_id)
    ) WITHOUT ROWID;`,
};

/** By its code, a page knows the way out of what was refused. */
export const refusalCodes: Migration = {
  id: '2026-12-31 codes of refusals',
  sql: 'ALTER TABLE server_conflicts ADD COLUMN code TEXT',
};

/** What was refused only to ask something of a stock count can be answered where it is settled. */
export const refusalQuestions: Migration = {
  id: '2027-01-02 questions of refusals',
  sql: 'ALTER TABLE server_conflicts ADD COLUMN asked TEXT',
};
