import { insertAll } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Migration } from '../../store/migrations.ts';
import { keepMoment, keepTold } from './told.ts';

const ROWS_AT_ONCE = 2_000;

/**
 * Years of a busy shop lie in half the room: the feed keeps its changes as `told.ts` has it, and finds by their record only those
 * that may change again; stock is found by its product in one index, and who posted an entry stands once for all of theirs.
 */
export const leanBooks: Migration = {
  id: '2026-12-30 years in half the room',
  sql: `
    CREATE TABLE lean_feed (
      seq INTEGER PRIMARY KEY AUTOINCREMENT,
      kind TEXT NOT NULL,
      operation TEXT NOT NULL,
      entity_id TEXT NOT NULL,
      op_id TEXT NOT NULL,
      hlc TEXT NOT NULL,
      payload NOT NULL,
      received_at TEXT NOT NULL
    );

    DROP INDEX IF EXISTS idx_sm_product;
    DROP INDEX server_stock_on_hand;
    CREATE INDEX server_stock_on_hand
      ON stock_movements (product_id, warehouse_id, sync_state, qty_delta_scaled, total_cost_minor);

    CREATE TABLE server_authors (id INTEGER PRIMARY KEY, person_id TEXT NOT NULL, email TEXT NOT NULL, UNIQUE (person_id, email));
    INSERT INTO server_authors (person_id, email) SELECT DISTINCT person_id, email FROM server_entry_authors;
    CREATE TABLE server_posted_entries (
      posted_ms INTEGER NOT NULL,
      entry_id TEXT NOT NULL,
      author_id INTEGER NOT NULL,
      PRIMARY KEY (posted_ms, entry_id)
    ) WITHOUT ROWID;
    INSERT INTO server_posted_entries
      SELECT CAST(round(unixepoch(e.posted_at, 'subsec') * 1000) AS INTEGER), e.entry_id, a.id
      FROM server_entry_authors e JOIN server_authors a ON a.person_id = e.person_id AND a.email = e.email ORDER BY 1, 2;
    DROP TABLE server_entry_authors;

    -- A device that sends a sale again names it again.
    CREATE TABLE lean_operations (op_id TEXT PRIMARY KEY, entity_id TEXT NOT NULL, applied_at TEXT NOT NULL) WITHOUT ROWID;
    INSERT INTO lean_operations
      SELECT op_id, iif(s.id IS NULL, entity_id, ''), iif(s.id IS NULL, applied_at, '')
      FROM server_operations LEFT JOIN sales s ON s.id = entity_id ORDER BY op_id;
    DROP TABLE server_operations;
    ALTER TABLE lean_operations RENAME TO server_operations;`,
  // Written anew: shortened where it lies, it would keep its room.
  *fill(book) {
    const { head } = book.get("SELECT seq AS head FROM sqlite_sequence WHERE name = 'server_feed'") ?? {};
    const next = 'SELECT * FROM server_feed WHERE seq > ? ORDER BY seq LIMIT ?';
    for (let since = 0, isMore = true; isMore; ) {
      const rows = book.all(next, [since, ROWS_AT_ONCE]).map(
        (row): SqlRow => ({
          ...row,
          // Devices know it by the whole id: `checkPast` compares the beginning.
          op_id: String(row.op_id).slice(0, 8),
          received_at: keepMoment(String(row.kind), String(row.hlc), String(row.received_at)),
          payload: keepTold(String(row.kind), String(row.operation), JSON.parse(String(row.payload))),
        }),
      );
      insertAll(book, 'lean_feed', {}, rows);
      since = Number(rows.at(-1)?.seq ?? since);
      isMore = rows.length === ROWS_AT_ONCE;
      yield since / Number(head ?? 1);
    }
    book.exec('DROP TABLE server_feed');
    book.exec('ALTER TABLE lean_feed RENAME TO server_feed');
    book.exec("CREATE INDEX feed_of_record ON server_feed (kind, entity_id, seq) WHERE kind <> 'journal_entry'");
    // Numbers go on where they were, also behind changes that are gone.
    book.run("UPDATE sqlite_sequence SET seq = MAX(seq, ?) WHERE name = 'server_feed'", [head ?? 0]);
  },
};
