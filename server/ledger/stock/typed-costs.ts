import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { change, chargeDraw, countMovements, partOf } from './stock-layers.ts';

/**
 * What was sold before it came costs as much as the last that was bought, or what somebody says that one costs: also when that is
 * said only afterwards. The ledger follows at the end of the transaction, in `settleMoves`.
 */
export function costSoldAhead(book: SqliteLike, productId: string): void {
  const product = book.get(
    `SELECT COALESCE(c.cached_unit_cost, p.cost_price_minor, 0) AS cost FROM products p
     LEFT JOIN product_cost_cache c ON c.product_id = p.id WHERE p.id = ?`,
    [productId],
  );
  const unitCost = BigInt(Number(product?.cost ?? 0));
  if (unitCost <= 0n) return;
  countMovements(book);
  const ahead = book.all(
    `SELECT d.*, l.place_id FROM server_stock_layers l JOIN server_stock_draws d ON d.layer_id = l.id AND d.qty > 0
     WHERE l.product_id = ? AND l.qty < 0`,
    [productId],
  );
  for (const row of ahead) {
    const { id, layerId, qty, costMinor } = partOf(row);
    const more = divRound(unitCost * qty, QTY_SCALE) - costMinor;
    if (more === 0n || !chargeDraw(book, { productId, placeId: String(row.place_id) }, id, more)) continue;
    change(book, 'server_stock_draws', id, 0n, more);
    change(book, 'server_stock_layers', layerId, 0n, -more);
  }
}
