import { insert } from '../../../packages/database/insert.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import type { Migration } from '../../store/migrations.ts';

/**
 * Cost prices that were typed anew on a later day. Each holds up to a movement of its product, so that what was sold by it before
 * any had come keeps it.
 */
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

/** Remembers the cost price that a product had until now. */
export function keepPastCost(book: SqliteLike, productId: string, unitCostMinor: bigint): void {
  const last = book.get('SELECT id FROM stock_movements WHERE product_id = ? ORDER BY rowid DESC LIMIT 1', [productId]);
  const known =
    last &&
    book.get('SELECT 1 FROM server_past_costs WHERE product_id = ? AND movement_id = ?', [productId, String(last.id)]);
  if (!last || known) return;
  insert(book, 'server_past_costs', {
    product_id: productId,
    movement_id: String(last.id),
    unit_cost_minor: unitCostMinor,
  });
}

/** A cost price of the past was a mistake. */
export const correctPastCosts = (book: SqliteLike, productId: string, wrong: bigint, right: bigint): void =>
  book.run('UPDATE server_past_costs SET unit_cost_minor = ?3 WHERE product_id = ?1 AND unit_cost_minor = ?2', [
    productId,
    wrong,
    right,
  ]);

/** Tells the cost price of a product at the time of a movement. `present` is the latest, if not the one that the product has. */
export function typedCosts(book: SqliteLike, productId: string, present?: bigint): (at: number) => bigint {
  const past = book.all(
    `SELECT m.rowid AS until, c.unit_cost_minor AS cost FROM server_past_costs c JOIN stock_movements m ON m.id = c.movement_id
     WHERE c.product_id = ? ORDER BY m.rowid`,
    [productId],
  );
  const latest = present ?? book.get('SELECT cost_price_minor AS cost FROM products WHERE id = ?', [productId])?.cost;
  return (at) => BigInt(Number(past.find(({ until }) => Number(until) >= at)?.cost ?? latest ?? 0));
}
