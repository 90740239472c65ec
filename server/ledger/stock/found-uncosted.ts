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

/** Whether there are such goods that have no cost yet. */
export const hasUncosted = (book: SqliteLike, productId: string): boolean =>
  book.get(
    `SELECT 1 FROM stock_movements WHERE product_id = ? AND movement_type = 'adjustment' AND unit_cost_minor IS NULL
       AND total_cost_minor = 0 LIMIT 1`,
    [productId],
  ) !== undefined;
