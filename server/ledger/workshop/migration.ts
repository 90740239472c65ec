import type { Migration } from '../../store/migrations.ts';

/** A work order keeps its lines as they were estimated. What is changed is how far the work has come. */
export const workshopMigration: Migration = {
  id: '2026-12-28 workshop',
  sql: `
    CREATE TABLE server_customer_assets (
      id TEXT PRIMARY KEY,
      version INTEGER NOT NULL DEFAULT 1,
      customer_id TEXT NOT NULL REFERENCES parties (id),
      kind TEXT NOT NULL,
      identity TEXT NOT NULL,
      description TEXT NOT NULL,
      active INTEGER NOT NULL DEFAULT 1,
      archive_reason TEXT
    );
    CREATE INDEX customer_assets_by_name ON server_customer_assets (active DESC, identity COLLATE NOCASE);
    CREATE TABLE server_work_orders (
      id TEXT PRIMARY KEY,
      version INTEGER NOT NULL DEFAULT 1,
      title TEXT NOT NULL,
      asset_id TEXT NOT NULL REFERENCES server_customer_assets (id),
      staff_id TEXT REFERENCES server_practitioners (id),
      status TEXT NOT NULL DEFAULT 'estimate',
      status_reason TEXT,
      approval_reference TEXT,
      replaces_card_id TEXT REFERENCES server_work_orders (id),
      correction_reason TEXT,
      created_at TEXT NOT NULL
    );
    CREATE INDEX work_orders_of_asset ON server_work_orders (asset_id);
    CREATE INDEX work_orders_by_replaced ON server_work_orders (replaces_card_id);
    CREATE INDEX work_orders_by_time ON server_work_orders (status IN ('invoiced', 'cancelled'), created_at DESC);
    CREATE TABLE server_work_order_lines (
      work_order_id TEXT NOT NULL REFERENCES server_work_orders (id),
      line_no INTEGER NOT NULL,
      product_id TEXT REFERENCES products (id),
      service_id TEXT REFERENCES server_services (id),
      name TEXT NOT NULL,
      quantity_scaled INTEGER NOT NULL CHECK (quantity_scaled > 0),
      unit_minor INTEGER NOT NULL CHECK (unit_minor >= 0),
      discount_minor INTEGER NOT NULL CHECK (discount_minor >= 0),
      net_minor INTEGER NOT NULL CHECK (net_minor >= 0),
      PRIMARY KEY (work_order_id, line_no),
      CHECK ((product_id IS NULL) <> (service_id IS NULL))
    );
    CREATE INDEX work_order_lines_of_product ON server_work_order_lines (product_id);`,
};
