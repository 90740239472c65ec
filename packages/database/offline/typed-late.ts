import { calendarShift } from '../../shared/calendar-day.ts';
import { magnitude } from '../../shared/decimal.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { qtyToScaled, quantityText } from './exact-amounts.ts';
import { localStockOnHandScaled } from './stock-on-hand.ts';

/**
 * Whoever counts the stock finds goods whose bill is typed only later: then they would be in the stock twice. A bill often gets the
 * date of the day on which it is typed, so counts of the days before count, too.
 */
export const countsSince = (billDate: string): string => calendarShift(billDate, -7);

/** One that turned up is no sign of a whole delivery. */
export const mayBeDelivery = (found: bigint, came: bigint): boolean => 2n * magnitude(found) >= magnitude(came);

export const FOUND_MORE = 'A stock count has found more of these goods than the books had. Say when they came.';

/** The movements of a stock count, and of what corrected it. What was found or broke otherwise is an adjustment. */
export const COUNTED = 'count';

/** A product with the stock that there will be, if it was there when somebody counted, and otherwise. */
export interface FoundGoods {
  readonly name: string;
  readonly kept: string;
  readonly otherwise: string;
}

interface Line {
  readonly productId: string;
  readonly qty: string | number;
}

/** How much there is of each product in all lines together. */
export function quantityOfEach(lines: readonly Line[]): ReadonlyMap<string, bigint> {
  const all = new Map<string, bigint>();
  for (const { productId, qty } of lines) all.set(productId, (all.get(productId) ?? 0n) + qtyToScaled(qty));
  return all;
}

/** Goods of a bill that a device knows to have been found by a count, and that the books hadn't. */
export function foundBefore(db: SqliteLike, day: string, warehouseId: string, lines: readonly Line[]): FoundGoods[] {
  return [...quantityOfEach(lines)].flatMap(([productId, came]) => {
    const known = db.get(
      `SELECT (SELECT name FROM products WHERE id = ?1) AS name, SUM(qty_delta_scaled) AS found
       FROM stock_movements WHERE product_id = ?1 AND warehouse_id = ?3 AND movement_date >= ?4 AND sync_state <> 'deleted'
         AND source_id IN (SELECT source_id FROM stock_movements WHERE product_id = ?1 AND movement_type = ?2)`,
      [productId, COUNTED, warehouseId, countsSince(day)],
    );
    const found = BigInt(Number(known?.found ?? 0));
    if (found <= 0n || !mayBeDelivery(found, came)) return [];
    const onHand = localStockOnHandScaled(db, productId, warehouseId);
    return [{ name: String(known?.name), kept: quantityText(onHand), otherwise: quantityText(onHand + came) }];
  });
}
