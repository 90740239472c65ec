import type { Migration } from '../../store/migrations.ts';

/** A project keeps its commercial terms for good. Its charges follow from them, and what was billed from its sales. */
export const projectsMigration: Migration = {
  id: '2026-12-28 projects',
  sql: `
    CREATE TABLE server_projects (
      id TEXT PRIMARY KEY,
      version INTEGER NOT NULL DEFAULT 1,
      title TEXT NOT NULL,
      customer_id TEXT NOT NULL REFERENCES parties (id),
      service_id TEXT NOT NULL REFERENCES server_services (id),
      billing_mode TEXT NOT NULL CHECK (billing_mode IN ('time', 'fixed')),
      rate_minor INTEGER NOT NULL CHECK (rate_minor >= 0),
      status TEXT NOT NULL DEFAULT 'active',
      closure_reason TEXT,
      created_by TEXT NOT NULL
    );
    CREATE INDEX projects_open_first ON server_projects (status <> 'active');
    CREATE TABLE server_project_tasks (
      id TEXT PRIMARY KEY,
      project_id TEXT NOT NULL REFERENCES server_projects (id),
      title TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'todo',
      staff_id TEXT REFERENCES server_practitioners (id)
    );
    CREATE INDEX tasks_of_project ON server_project_tasks (project_id);
    CREATE TABLE server_project_time (
      id TEXT PRIMARY KEY,
      project_id TEXT NOT NULL REFERENCES server_projects (id),
      task_id TEXT NOT NULL REFERENCES server_project_tasks (id),
      work_date TEXT NOT NULL,
      minutes INTEGER NOT NULL CHECK (minutes > 0),
      notes TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending',
      review_reason TEXT,
      logged_by TEXT NOT NULL,
      -- The latest sale that it was billed with.
      sale_id TEXT REFERENCES sales (id)
    );
    CREATE INDEX time_of_project ON server_project_time (project_id, work_date);
    -- An expense belongs to one project, whole.
    CREATE TABLE server_project_expenses (
      expense_id TEXT PRIMARY KEY REFERENCES expenses (id),
      project_id TEXT NOT NULL REFERENCES server_projects (id)
    );
    CREATE INDEX expenses_of_project ON server_project_expenses (project_id);
    -- The account by which somebody logs their own time.
    ALTER TABLE server_practitioners ADD COLUMN person_id TEXT;
    CREATE UNIQUE INDEX practitioner_of_person ON server_practitioners (person_id) WHERE person_id IS NOT NULL;`,
};
