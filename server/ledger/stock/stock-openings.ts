import { exactToNumber } from '../../../packages/database/offline/exact-amounts.ts';
import { refuse } from '../../http/refusal.ts';
import { openedWith } from '../accounts/openings.ts';
import type { LedgerCall } from '../feed.ts';
import { readGoods } from './stock-moves.ts';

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
    `SELECT m.unit_cost_minor, m.movement_date, m.warehouse_id, m.source_id, c.qty FROM stock_movements m
     LEFT JOIN server_first_counts c ON c.product_id = m.product_id
     WHERE m.tenant_id = ? AND m.product_id = ? AND m.movement_type = 'opening_stock' AND m.source_type = 'opening_balance'
     ORDER BY m.rowid LIMIT 1`,
    [tenant.id, productId],
  );
  return (
    opened && {
      productId,
      qty: opened.qty == null ? (openedWith(call, productId) ?? 0n) : BigInt(Number(opened.qty)),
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

/** Remembers the corrected opening stock, so that the same list adds nothing when it is imported again. */
export function keepOpening({ book }: LedgerCall, { productId, qty, unitCostMinor, date }: StockOpening): void {
  book.run(
    `INSERT INTO server_first_counts (product_id, qty, unit_cost_minor, day, hlc) VALUES (?, ?, ?, ?, '')
     ON CONFLICT (product_id) DO UPDATE SET qty = excluded.qty, unit_cost_minor = excluded.unit_cost_minor`,
    [productId, exactToNumber(qty, 'A quantity'), unitCostMinor, date],
  );
}
