import type { Migration } from '../../store/migrations.ts';

/** An agreement keeps its terms for good. What is changed is where the asset is, and the deposit that is held. */
export const rentalMigration: Migration = {
  id: '2026-12-28 rental',
  sql: `
    CREATE TABLE server_rental_assets (
      id TEXT PRIMARY KEY,
      version INTEGER NOT NULL DEFAULT 1,
      kind TEXT NOT NULL,
      identity TEXT NOT NULL,
      description TEXT NOT NULL,
      active INTEGER NOT NULL DEFAULT 1,
      archive_reason TEXT
    );
    CREATE INDEX rental_assets_by_name ON server_rental_assets (active DESC, identity COLLATE NOCASE);
    CREATE TABLE server_rental_contracts (
      id TEXT PRIMARY KEY,
      version INTEGER NOT NULL DEFAULT 1,
      title TEXT NOT NULL,
      asset_id TEXT NOT NULL REFERENCES server_rental_assets (id),
      customer_id TEXT NOT NULL REFERENCES parties (id),
      service_id TEXT NOT NULL REFERENCES server_services (id),
      start_date TEXT NOT NULL,
      end_date TEXT NOT NULL,
      deposit_minor INTEGER NOT NULL CHECK (deposit_minor >= 0),
      status TEXT NOT NULL DEFAULT 'reserved',
      status_reason TEXT,
      checkout_date TEXT,
      return_date TEXT
    );
    CREATE INDEX rental_contracts_of_asset ON server_rental_contracts (asset_id);
    CREATE INDEX rental_contracts_by_day
      ON server_rental_contracts (status IN ('closed', 'cancelled'), start_date DESC);
    CREATE TABLE server_rental_charges (
      id TEXT PRIMARY KEY,
      contract_id TEXT NOT NULL REFERENCES server_rental_contracts (id),
      from_date TEXT NOT NULL,
      to_date TEXT NOT NULL,
      net_minor INTEGER NOT NULL CHECK (net_minor > 0)
    );
    CREATE INDEX rental_charges_of_contract ON server_rental_charges (contract_id, from_date);
    CREATE TABLE server_rental_deposits (
      id TEXT PRIMARY KEY,
      contract_id TEXT NOT NULL REFERENCES server_rental_contracts (id),
      kind TEXT NOT NULL,
      movement_date TEXT NOT NULL,
      delta_minor INTEGER NOT NULL,
      reason TEXT NOT NULL,
      cash_account_id TEXT NOT NULL REFERENCES accounts (id),
      liability_account_id TEXT NOT NULL REFERENCES accounts (id),
      reverses_id TEXT UNIQUE REFERENCES server_rental_deposits (id)
    );
    CREATE INDEX rental_deposits_of_contract ON server_rental_deposits (contract_id);`,
};
