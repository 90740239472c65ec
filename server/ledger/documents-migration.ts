import type { Migration } from '../store/migrations.ts';

/** The documents that devices don't write themselves: each stands here, and its money in the same journal as all others. */
export const documentsMigration: Migration = {
  id: '0003 documents',
  sql: `
    CREATE TABLE server_documents (
      id TEXT PRIMARY KEY,
      tenant_id TEXT NOT NULL,
      kind TEXT NOT NULL,
      number TEXT NOT NULL,
      document_date TEXT NOT NULL,
      party_id TEXT,
      -- The document that it belongs to, such as the sale of a return.
      source_id TEXT,
      total_minor INTEGER NOT NULL,
      currency TEXT NOT NULL,
      status TEXT NOT NULL,
      revision INTEGER NOT NULL DEFAULT 1,
      -- What was asked for, by which a repeat is known.
      asked TEXT NOT NULL,
      -- What it says, as JSON.
      content TEXT NOT NULL,
      created_at TEXT NOT NULL,
      created_by TEXT,
      server_seq INTEGER,
      sync_state TEXT NOT NULL DEFAULT 'synced'
    );
    CREATE INDEX server_documents_of_kind ON server_documents (kind, document_date);
    CREATE INDEX server_documents_of_source ON server_documents (source_id) WHERE source_id IS NOT NULL;
    CREATE INDEX server_documents_of_party ON server_documents (party_id) WHERE party_id IS NOT NULL;

    -- What the engine's tables of sales, purchases, payments and expenses have no column for, as JSON.
    CREATE TABLE server_document_details (id TEXT PRIMARY KEY, details TEXT NOT NULL) WITHOUT ROWID;

    -- Corrections that wait for somebody who may approve them.
    CREATE TABLE server_approvals (
      id TEXT PRIMARY KEY,
      work TEXT NOT NULL,
      path TEXT NOT NULL,
      params TEXT NOT NULL,
      body TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending',
      requested_by TEXT NOT NULL,
      requested_role TEXT NOT NULL,
      created_at TEXT NOT NULL,
      decided_by TEXT,
      decided_at TEXT,
      reason TEXT,
      last_error TEXT,
      answer TEXT
    );`,
};

const JSON_WITH_TEXTS = [
  ['server_documents', 'content'],
  ['server_document_details', 'details'],
  ['server_compliance_versions', 'data'],
] as const;

/** Earlier releases kept halves of an emoji, and a search that came upon one ended the server. Written again they are whole. */
export const wholeSigns: Migration = {
  id: '2026-12-29 whole signs in documents',
  run(book) {
    for (const [table, column] of JSON_WITH_TEXTS) {
      // Files of earlier releases get some of them only later.
      if (!book.get('SELECT 1 FROM sqlite_master WHERE name = ?', [table])) continue;
      for (const row of book.all(`SELECT id, ${column} AS json FROM ${table} WHERE ${column} LIKE '%\\ud%'`)) {
        book.run(`UPDATE ${table} SET ${column} = ? WHERE id = ?`, [row.json ?? null, row.id ?? null]);
      }
    }
  },
};
