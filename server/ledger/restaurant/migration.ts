import type { Migration } from '../../store/migrations.ts';

/** An order keeps its lines as they were when it was taken. */
export const restaurantMigration: Migration = {
  id: '2026-12-28 restaurant',
  sql: `
    CREATE TABLE server_dining_tables (
      id TEXT PRIMARY KEY,
      version INTEGER NOT NULL DEFAULT 1,
      name TEXT NOT NULL,
      seats INTEGER NOT NULL,
      active INTEGER NOT NULL DEFAULT 1,
      archive_reason TEXT
    );
    CREATE TABLE server_menu_items (
      id TEXT PRIMARY KEY,
      version INTEGER NOT NULL DEFAULT 1,
      name TEXT NOT NULL,
      product_id TEXT NOT NULL REFERENCES products (id),
      unit_minor INTEGER NOT NULL,
      active INTEGER NOT NULL DEFAULT 1,
      archive_reason TEXT
    );
    CREATE TABLE server_restaurant_orders (
      id TEXT PRIMARY KEY,
      version INTEGER NOT NULL DEFAULT 1,
      title TEXT NOT NULL,
      table_id TEXT REFERENCES server_dining_tables (id),
      status TEXT NOT NULL DEFAULT 'open',
      status_reason TEXT,
      terms TEXT NOT NULL,
      net_minor INTEGER NOT NULL,
      created_at TEXT NOT NULL,
      session_id TEXT REFERENCES server_cashier_sessions (id),
      payment_method TEXT,
      tendered_minor INTEGER
    );
    CREATE INDEX restaurant_orders_by_status ON server_restaurant_orders (status);
    CREATE UNIQUE INDEX one_order_a_table ON server_restaurant_orders (table_id)
      WHERE status NOT IN ('settled', 'cancelled');`,
};

/** The list of orders begins with those that somebody still has to do with, among years of others. */
export const orderListMigration: Migration = {
  id: '2026-12-28 restaurant orders by time',
  sql: `CREATE INDEX restaurant_orders_by_time
    ON server_restaurant_orders (status IN ('settled', 'cancelled'), created_at DESC)`,
};

/** What a cashier has taken is told at every payment. */
export const ordersOfTillMigration: Migration = {
  id: '2026-12-28 restaurant orders by till',
  sql: 'CREATE INDEX restaurant_orders_by_till ON server_restaurant_orders (session_id)',
};

/** What dishes cost before: a device without a connection goes on taking orders at the prices that it knows. */
export const menuPricesMigration: Migration = {
  id: '2026-12-28 former menu prices',
  sql: `CREATE TABLE server_former_menu_prices (
      menu_id TEXT NOT NULL REFERENCES server_menu_items (id),
      unit_minor INTEGER NOT NULL,
      ended_at TEXT NOT NULL
    );
    CREATE INDEX former_prices_of_item ON server_former_menu_prices (menu_id, ended_at);`,
};

/** Guests order again before they pay. */
export const roundsMigration: Migration = {
  id: '2026-12-28 several orders a table',
  sql: `DROP INDEX one_order_a_table;
    CREATE INDEX open_orders_of_table ON server_restaurant_orders (table_id) WHERE status NOT IN ('settled', 'cancelled');`,
};

/** Guests who have paid and changed tables may have an order that a device sends only now. */
export const guestsMigration: Migration = {
  id: '2026-12-28 restaurant parties',
  sql: `ALTER TABLE server_restaurant_orders ADD COLUMN party_id TEXT REFERENCES server_restaurant_orders (id);
    CREATE INDEX restaurant_orders_of_party ON server_restaurant_orders (party_id) WHERE party_id IS NOT NULL;`,
};

/** Renames the column that names the guests' first order: in the rest of the book a party is a customer or supplier. */
export const firstOrderMigration: Migration = {
  id: '2026-12-30 first order of guests',
  sql: `ALTER TABLE server_restaurant_orders RENAME COLUMN party_id TO first_order_id;
    DROP INDEX restaurant_orders_of_party;
    CREATE INDEX restaurant_orders_of_guests ON server_restaurant_orders (first_order_id) WHERE first_order_id IS NOT NULL;`,
};
