import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import type { Migration } from '../../store/migrations.ts';

/**
 * Goods that were found before anybody had said what they cost: their movement has no unit cost. They cost as much as is typed or
 * paid for such goods first.
 */
export const foundUncosted: Migration = {
  id: '2027-01-01 found without a cost',
  sql: `CREATE INDEX server_found_uncosted ON stock_movements (product_id)
    WHERE movement_type = 'adjustment' AND unit_cost_minor IS NULL`,
};

/** Whether there are such goods; `isStill` asks for those that have no cost yet. */
export const wasFoundUncosted = (book: SqliteLike, productId: string, { isStill = false } = {}): boolean =>
  book.get(
    `SELECT 1 FROM stock_movements WHERE product_id = ? AND movement_type = 'adjustment' AND unit_cost_minor IS NULL
       AND (total_cost_minor = 0 OR NOT ?) LIMIT 1`,
    [productId, Number(isStill)],
  ) !== undefined;
