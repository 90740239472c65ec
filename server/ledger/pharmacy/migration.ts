import type { Migration } from '../../store/migrations.ts';

/** Medicines lie in lots, one for each receipt. Whatever moves a medicine moves a part of its lots, whoever writes it. */
export const pharmacyMigration: Migration = {
  id: '2026-12-28 pharmacy',
  sql: `
    -- What people attested, decided or received, as it was sent. It never changes.
    CREATE TABLE server_pharmacy_records (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL,
      fingerprint TEXT NOT NULL,
      content TEXT NOT NULL,
      recorded_at TEXT NOT NULL,
      recorded_by TEXT NOT NULL
    );
    CREATE INDEX pharmacy_records_by_kind ON server_pharmacy_records (kind);
    CREATE UNIQUE INDEX pharmacy_medicine_of_product ON server_pharmacy_records (content ->> 'product_id')
      WHERE kind = 'medicines';
    CREATE INDEX pharmacy_events_of_medicine ON server_pharmacy_records (content ->> 'medicine_id')
      WHERE kind = 'batch_events';

    CREATE TABLE server_medicine_lots (
      id TEXT PRIMARY KEY,
      medicine_id TEXT NOT NULL REFERENCES server_pharmacy_records (id),
      product_id TEXT NOT NULL REFERENCES products (id),
      place_id TEXT NOT NULL REFERENCES warehouses (id),
      batch_no TEXT NOT NULL COLLATE NOCASE,
      expires_on TEXT NOT NULL,
      status TEXT NOT NULL,
      qty_scaled INTEGER NOT NULL DEFAULT 0 CHECK (qty_scaled >= 0)
    );
    CREATE INDEX medicine_lots_of_product ON server_medicine_lots (product_id, place_id, expires_on);
    CREATE INDEX medicine_lots_by_expiry ON server_medicine_lots (expires_on) WHERE qty_scaled > 0;

    CREATE TABLE server_lot_moves (
      id INTEGER PRIMARY KEY,
      lot_id TEXT NOT NULL REFERENCES server_medicine_lots (id),
      source_type TEXT NOT NULL,
      source_id TEXT NOT NULL,
      movement_date TEXT NOT NULL,
      qty_scaled INTEGER NOT NULL,
      -- The earlier move whose goods come back, leave again or go on to another place, and how much of this one still can.
      follows_id INTEGER REFERENCES server_lot_moves (id),
      open_scaled INTEGER NOT NULL
    );
    CREATE INDEX lot_moves_of_lot ON server_lot_moves (lot_id);
    CREATE INDEX lot_moves_of_document ON server_lot_moves (source_id);

    CREATE TABLE server_unassigned_moves (id INTEGER PRIMARY KEY, movement_id TEXT NOT NULL);
    CREATE TRIGGER server_medicine_moved AFTER INSERT ON stock_movements
      WHEN NEW.product_id IN (SELECT product_id FROM server_regulated_products)
    BEGIN
      INSERT INTO server_unassigned_moves (movement_id) VALUES (NEW.id);
    END;`,
};

/**
 * While a transfer is entered rightly, a lot may hold less than nothing: what the wrong one had brought leaves first. `assignLots`
 * looks at the end.
 */
export const lotsOfWrongTransfersMigration: Migration = {
  id: '2027-01-03 lots of wrong transfers',
  sql: `
    DROP INDEX medicine_lots_by_expiry;
    ALTER TABLE server_medicine_lots RENAME COLUMN qty_scaled TO checked_scaled;
    ALTER TABLE server_medicine_lots ADD COLUMN qty_scaled INTEGER NOT NULL DEFAULT 0;
    UPDATE server_medicine_lots SET qty_scaled = checked_scaled;
    ALTER TABLE server_medicine_lots DROP COLUMN checked_scaled;
    CREATE INDEX medicine_lots_by_expiry ON server_medicine_lots (expires_on) WHERE qty_scaled > 0;`,
};
