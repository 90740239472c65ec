/**
 * The queue of changes for the server, the pull position and what waits for a person's decision.
 * Nothing here uses `device_info`: empty.
 */
export const SYNC_SCHEMA = `
CREATE TABLE IF NOT EXISTS sync_outbox (
  op_id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  op_type TEXT NOT NULL,
  payload TEXT NOT NULL,
  hlc TEXT NOT NULL,
  engine_version TEXT NOT NULL,
  schema_version INTEGER NOT NULL,
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_outbox_order ON sync_outbox (tenant_id, hlc);

CREATE TABLE IF NOT EXISTS sync_state (
  tenant_id TEXT PRIMARY KEY,
  last_pulled_seq INTEGER NOT NULL DEFAULT 0,
  last_pushed_at TEXT,
  last_success_at TEXT,
  status TEXT NOT NULL DEFAULT 'idle'
);

CREATE TABLE IF NOT EXISTS sync_conflicts (
  id TEXT PRIMARY KEY,
  tenant_id TEXT NOT NULL,
  op_id TEXT NOT NULL,
  reason TEXT NOT NULL,
  original_payload TEXT NOT NULL,
  server_message TEXT,
  resolved_at TEXT,
  resolution TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_conflicts_open ON sync_conflicts (tenant_id) WHERE resolved_at IS NULL;

CREATE TABLE IF NOT EXISTS sync_metadata (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS device_info (
  id TEXT PRIMARY KEY,
  platform TEXT NOT NULL,
  app_version TEXT NOT NULL,
  os_version TEXT,
  installed_at TEXT NOT NULL
);
`;

/** What the server needs to know of an operation beside its payload. */
export const outboxOperationFormat = `
ALTER TABLE sync_outbox ADD COLUMN device_id TEXT NOT NULL DEFAULT '';
ALTER TABLE sync_outbox ADD COLUMN user_id TEXT NOT NULL DEFAULT '';
ALTER TABLE sync_outbox ADD COLUMN entity_type TEXT NOT NULL DEFAULT '';
ALTER TABLE sync_outbox ADD COLUMN entity_id TEXT NOT NULL DEFAULT '';
ALTER TABLE sync_outbox ADD COLUMN operation_type TEXT NOT NULL DEFAULT 'CREATE';
ALTER TABLE sync_outbox ADD COLUMN client_created_at TEXT NOT NULL DEFAULT '';
CREATE INDEX idx_outbox_entity ON sync_outbox (entity_type, entity_id);
`;
