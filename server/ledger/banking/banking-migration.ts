import type { Migration } from '../../store/migrations.ts';

/** What banks say of the business's accounts, and how far that agrees with the books. */
export const bankingMigration: Migration = {
  id: '2026-12-28 bank statements',
  sql: `
    CREATE TABLE server_bank_statements (
      id TEXT PRIMARY KEY,
      bank_account_id TEXT NOT NULL,
      source_name TEXT NOT NULL,
      -- The very file, which comes in once.
      digest TEXT NOT NULL,
      period_start TEXT NOT NULL,
      period_end TEXT NOT NULL,
      opening_minor INTEGER NOT NULL,
      closing_minor INTEGER NOT NULL,
      imported_at TEXT NOT NULL,
      imported_by TEXT NOT NULL,
      UNIQUE (bank_account_id, digest)
    );

    CREATE TABLE server_bank_lines (
      id TEXT PRIMARY KEY,
      statement_id TEXT NOT NULL REFERENCES server_bank_statements (id),
      bank_account_id TEXT NOT NULL,
      line_no INTEGER NOT NULL,
      line_date TEXT NOT NULL,
      description TEXT NOT NULL,
      external_ref TEXT NOT NULL,
      transaction_id TEXT NOT NULL,
      -- Above zero for money that came in.
      amount_minor INTEGER NOT NULL
    );
    CREATE INDEX server_bank_lines_of_statement ON server_bank_lines (statement_id, line_no);
    CREATE INDEX server_bank_lines_by_day ON server_bank_lines (bank_account_id, line_date);

    -- So much of a line is the effect of an entry on the account.
    CREATE TABLE server_bank_matches (
      id TEXT PRIMARY KEY,
      bank_account_id TEXT NOT NULL,
      line_id TEXT NOT NULL REFERENCES server_bank_lines (id),
      entry_id TEXT NOT NULL,
      amount_minor INTEGER NOT NULL,
      reason TEXT NOT NULL,
      matched_at TEXT NOT NULL,
      matched_by TEXT NOT NULL
    );
    CREATE INDEX server_bank_matches_of_line ON server_bank_matches (line_id);
    CREATE INDEX server_bank_matches_of_account ON server_bank_matches (bank_account_id, entry_id);

    CREATE TABLE server_reconciliations (
      id TEXT PRIMARY KEY,
      bank_account_id TEXT NOT NULL,
      statement_date TEXT NOT NULL,
      statement_minor INTEGER NOT NULL,
      book_minor INTEGER NOT NULL,
      notes TEXT NOT NULL,
      locked_at TEXT NOT NULL,
      locked_by TEXT NOT NULL,
      UNIQUE (bank_account_id, statement_date)
    );

    -- What had cleared when an account was locked, whatever is posted later.
    CREATE TABLE server_reconciled_entries (
      bank_account_id TEXT NOT NULL,
      entry_id TEXT NOT NULL,
      reconciliation_id TEXT NOT NULL REFERENCES server_reconciliations (id),
      cleared_on TEXT NOT NULL,
      PRIMARY KEY (bank_account_id, entry_id)
    ) WITHOUT ROWID;`,
};
