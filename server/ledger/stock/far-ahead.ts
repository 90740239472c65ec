import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import type { Migration } from '../../store/migrations.ts';
import { hasUncosted } from './found-uncosted.ts';

/**
 * Products of which so much was sold before it came that a purchase can't give all those sales their cost at once. It begins with
 * the first, and the others follow in steps, between which the shop goes on: its layers say what is still to be done.
 */
export const goodsAheadMigration: Migration = {
  // Its id stands before that of the first step that asks for costs.
  id: '2026-12-27 goods sold far ahead',
  sql: `CREATE TABLE server_goods_ahead (
    product_id TEXT PRIMARY KEY,
    -- What was first paid for them: that is the cost of what was sold before any was known.
    unit_cost_minor INTEGER NOT NULL,
    -- The last draw that has got it, and its layer.
    layer_id INTEGER NOT NULL DEFAULT 0,
    draw_id INTEGER NOT NULL DEFAULT 0
  ) WITHOUT ROWID`,
};

export const isSettledInSteps = (book: SqliteLike, productId: string): boolean =>
  book.get('SELECT 1 FROM server_goods_ahead WHERE product_id = ?', [productId]) !== undefined;

/**
 * Where goods were moved to another place before they came, or found before their cost was known, the cost of what was sold of them
 * can't be told step by step.
 */
export const maySettleInSteps = (book: SqliteLike, productId: string): boolean =>
  !hasUncosted(book, productId) &&
  !book.get(
    `SELECT 1 FROM stock_movements m WHERE m.source_type = 'stock_transfer' AND +m.product_id = ?1 AND m.qty_delta_scaled < 0
       AND EXISTS (SELECT 1 FROM server_stock_draws d JOIN server_stock_layers l ON l.id = d.layer_id
         WHERE d.source_id = m.source_id AND d.qty > 0 AND l.product_id = ?1 AND l.qty < 0) LIMIT 1`,
    [productId],
  );

/** The next product of a business for which there is something to do. */
export const nextAhead = (book: SqliteLike): string | undefined =>
  book.get('SELECT product_id AS id FROM server_goods_ahead LIMIT 1')?.id as string | undefined;
