import type { SqliteLike } from '../sqlite-like.ts';

/**
 * The goods that were sold although nobody has said yet what they cost: their whole price looks like profit. What came in, and
 * wasn't taken back, tells its cost, and what isn't counted has none.
 */
export const SOLD_WITHOUT_COST = `
  SELECT p.id FROM products p JOIN goods_sold g ON g.product_id = p.id AND g.lines > 0
  WHERE p.track_stock = 1 AND p.cost_price_minor = 0 AND p.sync_state <> 'deleted' AND NOT EXISTS (
    SELECT 1 FROM stock_movements m WHERE m.product_id = p.id AND m.qty_delta_scaled > 0
      AND (m.source_type IN ('purchase', 'opening_balance', 'production_completion')
        OR (m.source_type = 'stock_adjustment' AND m.total_cost_minor > 0))
      AND NOT EXISTS (SELECT 1 FROM stock_movements v WHERE v.tenant_id = m.tenant_id AND v.source_type = m.source_type
        AND v.source_id = m.source_id AND v.movement_type = 'reversal'))`;

interface Days {
  readonly from?: string | undefined;
  readonly to?: string | undefined;
}

/** How many there are: in all time, or of what was sold on some days, both ends included. */
export function soldWithoutCost(db: SqliteLike, { from, to }: Days = {}): number {
  const all = db.all(SOLD_WITHOUT_COST).map(({ id }) => id);
  if (all.length === 0 || !(from || to)) return all.length;
  const row = db.get(
    `SELECT COUNT(DISTINCT l.product_id) AS count FROM sales s JOIN sale_items l ON l.sale_id = s.id
     WHERE s.sale_date BETWEEN ? AND ? AND s.status <> 'void' AND s.sync_state <> 'deleted'
       AND l.product_id IN (SELECT value FROM json_each(?))`,
    [from ?? '', to ?? '9999', JSON.stringify(all)],
  );
  return Number(row?.count);
}
