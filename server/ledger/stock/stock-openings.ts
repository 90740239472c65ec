import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { readGoods } from './stock-moves.ts';
import { OPENS } from './tables.ts';

/** What there was of a product when the book began, as somebody has counted and valued it. */
export interface StockOpening {
  readonly productId: string;
  /** In ten-thousandths. */
  readonly qty: bigint;
  readonly unitCostMinor: number;
  readonly date: string;
  readonly placeId: string;
  /** The document that brought it. */
  readonly sourceId: string;
}

export function stockOpening(call: LedgerCall, productId: string): StockOpening | undefined {
  const { book, tenant } = call;
  const opened = book.get(
    `SELECT m.unit_cost_minor, m.movement_date, m.warehouse_id, m.source_id,
       -- Nobody has counted the lots of a medicine together.
       COALESCE(c.qty, (SELECT SUM(qty_delta_scaled) FROM stock_movements WHERE product_id = m.product_id AND ${OPENS})) AS qty
     FROM stock_movements m LEFT JOIN server_counts c ON c.source_id = m.source_id AND c.product_id = m.product_id
     WHERE m.tenant_id = ? AND m.product_id = ? AND m.movement_type = 'opening_stock' AND m.source_type = 'opening_balance'
     ORDER BY m.rowid LIMIT 1`,
    [tenant.id, productId],
  );
  return (
    opened && {
      productId,
      qty: BigInt(Number(opened.qty)),
      unitCostMinor: Number(opened.unit_cost_minor),
      date: String(opened.movement_date),
      placeId: String(opened.warehouse_id),
      sourceId: String(opened.source_id),
    }
  );
}

export function needOpening(call: LedgerCall, productId: string): StockOpening {
  const { name } = readGoods(call, productId);
  return (
    stockOpening(call, productId) ??
    refuse(409, 'NO_OPENING_STOCK', ['{name} had no opening stock that could have been typed wrongly.', { name }])
  );
}
