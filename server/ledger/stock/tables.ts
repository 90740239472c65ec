import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { businessDaySpan } from '../../../packages/shared/business-day.ts';
import type { Migration } from '../../store/migrations.ts';

/**
 * When each movement of goods happened, in microseconds; 0 for what was taken back, for it never did. A new one has no moment until the
 * end of its transaction.
 */
export const momentsMigration: Migration = {
  id: '2027-01-03 moments of movements',
  sql: `
    ALTER TABLE stock_movements ADD COLUMN server_moment INTEGER;
    CREATE INDEX server_new_movements ON stock_movements (source_id) WHERE server_moment IS NULL;`,
  run: noteEarlier,
};

/** So much lies between the moments of two movements of earlier releases. */
export const SPACE = 8;

/** Up to then, things stood in the order in which they were entered for a day. */
function noteEarlier(book: SqliteLike): void {
  const timezone = String(book.get('SELECT timezone FROM server_business')?.timezone ?? 'UTC');
  const days = book.all('SELECT DISTINCT movement_date AS day FROM stock_movements').map(({ day }) => String(day));
  const starts = Object.fromEntries(days.map((day) => [day, businessDaySpan(day, timezone).start.getTime() * 1000]));
  book.run(
    `WITH days AS MATERIALIZED (SELECT key AS day, value AS start FROM json_each(?))
     UPDATE stock_movements SET server_moment = iif(sync_state = 'deleted', 0,
       (SELECT start FROM days WHERE day = movement_date) + ${SPACE} * stock_movements.rowid)`,
    [JSON.stringify(starts)],
  );
  for (const row of book.all(
    `SELECT source_type, source_id FROM stock_movements m WHERE ${TAKES_BACK} GROUP BY 1, 2`,
  )) {
    book.run(`UPDATE stock_movements SET server_moment = 0 WHERE ${IS_GONE}`, [
      String(row.source_type),
      String(row.source_id),
    ]);
  }
  book.exec('CREATE INDEX server_timeline ON stock_movements (product_id, server_moment)');
}

/** As SQL, whether a movement takes another one back. A transfer is taken back by another one. */
export const TAKES_BACK = `(movement_type = 'reversal' OR (source_type = 'stock_transfer' AND EXISTS (
  SELECT 1 FROM server_documents WHERE id = m.source_id AND content ->> '$.reverses_id' IS NOT NULL)))`;

/** The movements of what takes something back, and of that. */
export const IS_GONE = `source_type = ?1 AND (source_id = ?2 OR source_id IN (
  SELECT content ->> '$.reverses_id' FROM server_documents WHERE id = ?2 AND kind = 'stock_transfer'))`;

/** As SQL, whether a movement is of the opening stock, or corrects it. */
export const OPENS = `(source_type = 'opening_balance' OR (source_type = 'stock_adjustment' AND EXISTS (
  SELECT 1 FROM server_documents WHERE id = stock_movements.source_id AND content ->> '$.is_opening')))`;

/** What lay there when somebody counted. What a count has found follows from all that happened before it. */
export const countsMigration: Migration = {
  id: '2027-01-04 counts',
  sql: `
    CREATE TABLE server_counts (
      product_id TEXT NOT NULL,
      place_id TEXT NOT NULL,
      -- The adjustment, or what brought the opening stock.
      source_id TEXT NOT NULL,
      moment INTEGER NOT NULL,
      -- When it was entered: a stamp of the server.
      entered TEXT NOT NULL,
      qty INTEGER NOT NULL,
      -- Of the opening stock, what one of them costs.
      unit_cost_minor INTEGER,
      is_first INTEGER NOT NULL,
      -- What adjustments have posted of it, because it was typed wrongly.
      corrected_qty INTEGER NOT NULL DEFAULT 0,
      corrected_minor INTEGER NOT NULL DEFAULT 0,
      PRIMARY KEY (product_id, place_id, source_id)
    ) WITHOUT ROWID;
    CREATE INDEX server_counts_of_document ON server_counts (source_id);
    -- When a document happened, as far as somebody has said it, until its movements say it.
    CREATE TABLE server_told_moments (
      source_id TEXT PRIMARY KEY,
      moment INTEGER,
      -- It was taken back, and somebody has said what was entered in its place, or that nothing was.
      is_replaced INTEGER NOT NULL DEFAULT 0
    ) WITHOUT ROWID;
    -- Of what had come at several prices, what went with a document.
    CREATE TABLE server_parts (source_id TEXT, product_id TEXT, parts TEXT NOT NULL, PRIMARY KEY (source_id, product_id)) WITHOUT ROWID;
    CREATE INDEX server_arrivals ON stock_movements (product_id, server_moment) WHERE qty_delta_scaled > 0;`,
};

/**
 * How the shelves of a product stood at some moments: the latest, and others by the way, from which its past can be lived through again.
 * `server_unsettled` names the products of which something happened after the last of them.
 */
export const statesMigration: Migration = {
  id: '2027-01-04 states of shelves',
  sql: `
    CREATE TABLE server_stock_states (
      product_id TEXT NOT NULL,
      at INTEGER NOT NULL,
      -- How many things happened since the one that was kept before it.
      steps INTEGER NOT NULL,
      kept TEXT NOT NULL,
      state TEXT NOT NULL,
      -- What lay on all shelves, and in how many layers.
      qty INTEGER NOT NULL,
      cost_minor INTEGER NOT NULL,
      layers INTEGER NOT NULL,
      PRIMARY KEY (product_id, at)
    ) WITHOUT ROWID;
    -- Changes in the cost of movements, until the same transaction posts them.
    DROP TABLE server_late_costs;
    CREATE TABLE server_late_costs (movement_id TEXT NOT NULL, cost_minor INTEGER NOT NULL);
    -- Where it is too much to do while somebody waits, it goes on behind what people ask for.
    CREATE TABLE server_unsettled (product_id TEXT PRIMARY KEY, is_long INTEGER NOT NULL DEFAULT 0) WITHOUT ROWID;`,
};

/** Cost prices that were typed anew on a later day, each with the moment up to which it held. */
export const typedPricesMigration: Migration = {
  id: '2027-01-04 typed prices',
  sql: `
    CREATE TABLE server_typed_prices (
      product_id TEXT NOT NULL,
      until INTEGER NOT NULL,
      unit_cost_minor INTEGER NOT NULL,
      PRIMARY KEY (product_id, until)
    ) WITHOUT ROWID;
    INSERT OR REPLACE INTO server_typed_prices
    SELECT c.product_id, m.server_moment, c.unit_cost_minor FROM server_past_costs c JOIN stock_movements m ON m.id = c.movement_id
    WHERE m.server_moment > 0;
    DROP TABLE server_past_costs;`,
};

/** The first count of each product. Books of today have it in `server_counts`. */
export const firstCountsMigration: Migration = {
  id: '2026-12-30 first counts',
  sql: `
    CREATE TABLE server_first_counts (
      product_id TEXT PRIMARY KEY,
      qty INTEGER NOT NULL,
      unit_cost_minor INTEGER NOT NULL,
      day TEXT NOT NULL,
      hlc TEXT NOT NULL
    ) WITHOUT ROWID;`,
};

/** Cost prices that were typed anew. Books of today have them in `server_typed_prices`. */
export const pastCostsMigration: Migration = {
  // Its id stands before that of the first step that asks for costs.
  id: '2026-12-27 past costs',
  sql: `
    CREATE TABLE server_past_costs (
      product_id TEXT NOT NULL,
      movement_id TEXT NOT NULL,
      unit_cost_minor INTEGER NOT NULL,
      PRIMARY KEY (product_id, movement_id)
    ) WITHOUT ROWID;
    -- Of what only ever left, each sale tells the cost price of its day.
    INSERT INTO server_past_costs
    SELECT product_id, id, unit FROM (
      SELECT m.*, LEAD(m.unit) OVER (PARTITION BY m.product_id ORDER BY m.at) AS next
      FROM (
        SELECT m.rowid AS at, m.id, m.product_id, p.cost_price_minor AS typed, CASE
            -- The total is rounded, so of goods that are weighed it tells each time another price.
            WHEN ABS(total_cost_minor - m.unit_cost_minor * qty_delta_scaled / 10000.0) < 1 THEN m.unit_cost_minor
            WHEN ABS(total_cost_minor - p.cost_price_minor * qty_delta_scaled / 10000.0) < 1 THEN p.cost_price_minor
            ELSE CAST(ROUND(total_cost_minor * 10000.0 / qty_delta_scaled) AS INTEGER) END AS unit
        FROM stock_movements m JOIN products p ON p.id = m.product_id
        WHERE source_type = 'sale' AND qty_delta_scaled < 0 AND total_cost_minor < 0
          AND m.product_id NOT IN (SELECT product_id FROM stock_movements WHERE qty_delta_scaled > 0)
      ) m
    ) WHERE unit <> COALESCE(next, typed);`,
};

/** Steps that books of earlier releases have taken. What they made of layers is gone with `statesMigration`. */
export const EARLIER_STOCK_STEPS: readonly Migration[] = [
  {
    id: '2026-12-27 stock layers',
    sql: `
      CREATE TABLE server_stock_layers (
        id INTEGER PRIMARY KEY,
        product_id TEXT NOT NULL,
        place_id TEXT NOT NULL,
        received_on TEXT NOT NULL,
        source_id TEXT,
        qty INTEGER NOT NULL,
        cost_minor INTEGER NOT NULL
      );
      CREATE TABLE server_stock_draws (
        id INTEGER PRIMARY KEY,
        source_id TEXT NOT NULL,
        layer_id INTEGER NOT NULL REFERENCES server_stock_layers (id),
        qty INTEGER NOT NULL,
        cost_minor INTEGER NOT NULL
      );
      CREATE TABLE server_uncounted_movements (id INTEGER PRIMARY KEY, movement_id TEXT NOT NULL);
      CREATE TRIGGER server_movement_written AFTER INSERT ON stock_movements
      BEGIN
        INSERT INTO server_uncounted_movements (movement_id) VALUES (NEW.id);
      END;`,
  },
  {
    id: '2026-12-27 goods sold far ahead',
    sql: 'CREATE TABLE server_goods_ahead (product_id TEXT PRIMARY KEY) WITHOUT ROWID',
  },
  {
    // Costs that the ledger has on another day than the stock movement.
    id: '2026-12-29 moved costs',
    sql: 'CREATE TABLE server_moved_costs (product_id TEXT NOT NULL, day TEXT NOT NULL, cost_minor INTEGER NOT NULL)',
  },
  { id: '2026-12-30 late costs', sql: '' },
  {
    // Changes in the cost of movements, until the same transaction posts them.
    id: '2026-12-31 costs put right',
    sql: 'CREATE TABLE server_late_costs (movement_id TEXT NOT NULL, cost_minor INTEGER NOT NULL, is_followed INTEGER NOT NULL)',
  },
  { id: '2027-01-01 found without a cost', sql: '' },
];
