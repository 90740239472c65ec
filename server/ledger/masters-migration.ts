import type { Migration } from '../store/migrations.ts';

/** What the server knows of a business's records beyond the engine's tables. */
export const mastersMigration: Migration = {
  id: '0002 masters',
  sql: `
    ALTER TABLE server_products ADD COLUMN brand TEXT;
    ALTER TABLE server_products ADD COLUMN created_at TEXT;

    CREATE TABLE server_parties (
      id TEXT PRIMARY KEY REFERENCES parties (id) ON DELETE CASCADE,
      notes TEXT,
      payment_terms_days INTEGER
    );
    INSERT INTO server_parties (id) SELECT id FROM parties;

    -- What a party owes is a sum over its lines; with this it is read from the index alone.
    CREATE INDEX server_party_balances ON journal_lines (party_id, account_id, debit_minor, credit_minor)
      WHERE party_id IS NOT NULL;

    -- A cash or bank account of the chart under the name that people know it by.
    CREATE TABLE server_bank_accounts (
      id TEXT PRIMARY KEY,
      tenant_id TEXT NOT NULL,
      account_id TEXT NOT NULL UNIQUE REFERENCES accounts (id),
      name TEXT NOT NULL,
      institution TEXT NOT NULL DEFAULT '',
      is_main INTEGER NOT NULL DEFAULT 0,
      server_seq INTEGER,
      sync_state TEXT NOT NULL DEFAULT 'synced'
    );

    CREATE TABLE server_services (
      id TEXT PRIMARY KEY,
      code TEXT UNIQUE,
      name TEXT NOT NULL,
      description TEXT,
      pricing_model TEXT NOT NULL DEFAULT 'fixed' CHECK (pricing_model IN ('fixed', 'hourly', 'quote')),
      price_minor INTEGER NOT NULL DEFAULT 0,
      hourly_rate_minor INTEGER NOT NULL DEFAULT 0,
      duration_minutes INTEGER,
      revenue_account_id TEXT REFERENCES accounts (id),
      expense_account_id TEXT REFERENCES accounts (id),
      taxable INTEGER NOT NULL DEFAULT 1,
      version INTEGER NOT NULL DEFAULT 1
    );

    -- Where the business is taxed, and since when; a row never changes.
    CREATE TABLE server_tax_locations (
      revision INTEGER PRIMARY KEY,
      country_code TEXT NOT NULL,
      subdivision TEXT NOT NULL DEFAULT '',
      registration_status TEXT NOT NULL CHECK (registration_status IN ('unconfigured', 'registered', 'not_registered')),
      effective_from TEXT NOT NULL,
      reason TEXT
    );

    -- What the business checked a tax rule against. The digest says which terms it had then.
    CREATE TABLE server_tax_reviews (
      id TEXT PRIMARY KEY,
      rate_id TEXT NOT NULL,
      revision INTEGER NOT NULL,
      digest TEXT NOT NULL,
      source_type TEXT NOT NULL,
      source_reference TEXT NOT NULL,
      source_url TEXT,
      review_note TEXT NOT NULL,
      reviewed_at TEXT NOT NULL,
      UNIQUE (rate_id, revision)
    );

    ALTER TABLE server_ledger ADD COLUMN costing_method TEXT NOT NULL DEFAULT 'FIFO';`,
};

/** Goods can have a tax rate of their own, which no till charges. */
export const otherTaxRates: Migration = {
  id: '2027-01-01 other tax rates',
  sql: `
    ALTER TABLE server_products ADD COLUMN taxed TEXT NOT NULL DEFAULT 'standard' CHECK (taxed IN ('standard', 'zero', 'other'));
    UPDATE server_products SET taxed = tax_class WHERE tax_class <> 'standard';
    ALTER TABLE server_products DROP COLUMN tax_class;
    ALTER TABLE server_products RENAME COLUMN taxed TO tax_class;`,
};

/** Devices have the payment terms, too, in the engine's table. */
export const partyTerms: Migration = {
  id: '2027-01-02 terms of parties',
  sql: `
    UPDATE parties SET payment_terms_days = (SELECT payment_terms_days FROM server_parties WHERE id = parties.id);
    ALTER TABLE server_parties DROP COLUMN payment_terms_days;`,
};

/** The group under which reports list an account. */
export const accountGroups: Migration = {
  id: '2026-12-27 account groups',
  sql: `
    CREATE TABLE server_accounts (
      id TEXT PRIMARY KEY REFERENCES accounts (id) ON DELETE CASCADE,
      sub_classification TEXT
    );
    INSERT INTO server_accounts (id) SELECT id FROM accounts;`,
};
