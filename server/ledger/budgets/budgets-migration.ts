import type { Migration } from '../../store/migrations.ts';

/** What a business means to spend, and how each version of it holds what is spent. */
export const budgetsMigration: Migration = {
  id: '2026-12-27 budgets',
  sql: `
    CREATE TABLE server_budget_plans (
      id TEXT PRIMARY KEY,
      version_no INTEGER NOT NULL,
      name TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'approved', 'archived')),
      period_start TEXT NOT NULL,
      period_end TEXT NOT NULL,
      control_mode TEXT NOT NULL DEFAULT 'track' CHECK (control_mode IN ('track', 'warn', 'block')),
      warn_percent INTEGER NOT NULL DEFAULT 80,
      version INTEGER NOT NULL DEFAULT 1
    );

    CREATE TABLE server_budget_caps (
      id TEXT PRIMARY KEY,
      plan_id TEXT NOT NULL REFERENCES server_budget_plans (id) ON DELETE CASCADE,
      account_id TEXT NOT NULL REFERENCES accounts (id),
      -- Such as 2026-03.
      month TEXT NOT NULL,
      limit_minor INTEGER NOT NULL CHECK (limit_minor > 0),
      notes TEXT NOT NULL DEFAULT '',
      UNIQUE (plan_id, month, account_id)
    );
    CREATE INDEX server_budget_caps_of_account ON server_budget_caps (account_id, month);`,
};

/**
 * What every account came to in each month. A final entry never changes, so it is counted once, and a budget is held without
 * adding up a whole account at each posting.
 */
export const accountMonthsMigration: Migration = {
  id: '2026-12-28 account months',
  sql: `
    CREATE TABLE server_account_months (
      account_id TEXT NOT NULL,
      -- Such as 2026-03.
      month TEXT NOT NULL,
      -- Debits less credits.
      net_minor INTEGER NOT NULL,
      PRIMARY KEY (account_id, month)
    ) WITHOUT ROWID;
    INSERT INTO server_account_months
      SELECT l.account_id, substr(e.entry_date, 1, 7), SUM(l.debit_minor - l.credit_minor)
      FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
      WHERE e.state = 'final' GROUP BY 1, 2;
    CREATE TRIGGER server_entry_is_final AFTER UPDATE OF state ON journal_entries
    WHEN NEW.state = 'final' AND OLD.state <> 'final'
    BEGIN
      INSERT INTO server_account_months
        SELECT account_id, substr(NEW.entry_date, 1, 7), SUM(debit_minor - credit_minor)
        FROM journal_lines WHERE journal_entry_id = NEW.id GROUP BY account_id
        ON CONFLICT (account_id, month) DO UPDATE SET net_minor = net_minor + excluded.net_minor;
    END;`,
};
