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
