import type { SqlStatements } from '../../packages/database/sqlite-like.ts';
import { nextTurn } from '../platform/next-turn.ts';

/** To look into all of them takes a phone longer than a tap may wait. */
const TABLES_AT_ONCE = 10;

/**
 * The largest tables, which aren't searched for rows of another business: that would hold up a phone for seconds at each start.
 * Triggers of the database refuse a row here whose account, product or place is another business's, and the tables of those are
 * searched. `journal_aging_context` is only ever read by way of its entry.
 */
const GUARDED = ['sales', 'sale_items', 'stock_movements', 'journal_entries', 'journal_lines', 'journal_aging_context'];

/** Tables of which only some rows are searched: the triggers test the others. */
const UNGUARDED: Readonly<Record<string, string>> = { payments: 'party_id IS NULL AND cash_account_id IS NULL' };

/** Writes into a book whose it is, and refuses one that belongs to another business or holds any row of one. */
export async function claimForTenant(db: SqlStatements, tenantId: string): Promise<void> {
  db.exec('CREATE TABLE IF NOT EXISTS device_book_owner (id INTEGER PRIMARY KEY CHECK(id=1), tenant_id TEXT NOT NULL)');
  const owner = db.get('SELECT tenant_id FROM device_book_owner WHERE id = 1');
  if (owner && owner.tenant_id !== tenantId) throw new Error('Stored accounting book belongs to another tenant');

  const tables = db
    .all(
      `SELECT name FROM sqlite_schema AS entry
       WHERE type = 'table' AND EXISTS (SELECT 1 FROM pragma_table_info(entry.name) WHERE name = 'tenant_id')`,
    )
    .map(({ name }) => String(name))
    .filter((name) => !GUARDED.includes(name));
  // An older sync kept its position under a tenant of that name.
  if (tables.includes('sync_state')) db.exec("DELETE FROM sync_state WHERE tenant_id = 'local'");
  for (const [at, table] of tables.entries()) {
    if (at % TABLES_AT_ONCE === 0) await nextTurn();
    // Unlike an inequality, this is answered by an index.
    const isForeign = `(tenant_id < ?1 OR tenant_id > ?1) AND ${UNGUARDED[table] ?? 'TRUE'}`;
    const foreign = db.get(`SELECT 1 FROM "${table.replaceAll('"', '""')}" WHERE ${isForeign} LIMIT 1`, [tenantId]);
    if (foreign) throw new Error('Stored accounting rows belong to another tenant');
  }
  db.run('INSERT OR IGNORE INTO device_book_owner (id, tenant_id) VALUES (1, ?)', [tenantId]);
}
