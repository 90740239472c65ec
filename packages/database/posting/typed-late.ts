import { calendarShift } from '../../shared/calendar-day.ts';
import { magnitude, sum } from '../../shared/decimal.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { qtyToScaled, quantityText } from './exact-amounts.ts';
import { localStockOnHandScaled } from './stock-on-hand.ts';

/**
 * Whoever counts the stock finds goods whose bill is typed only later: then they would be in the stock twice. A bill often gets the
 * date of the day on which it is typed, so counts of the days before count, too.
 */
export const countsSince = (billDate: string): string => calendarShift(billDate, -7);

/** Whether a count is as near to the books if these goods came before it. One that turned up is no sign of a whole delivery. */
export const explainsCount = (came: bigint, found: bigint): boolean => magnitude(found - came) <= magnitude(found);

export const FOUND_MORE = 'A stock count has found more of these goods than the books had. Say when they came.';

export const WERE_COUNTED = 'These goods have been counted. Say when this happened.';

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
    const found = sum(countsOf(db, { productId, warehouseId, since: countsSince(day) }));
    return explainsCount(came, found) ? [stockAfter(db, { productId, warehouseId, moved: came })] : [];
  });
}

/** Goods of a sale that a device knows to have been counted on its very day. What was counted later had seen that they were gone. */
export function countedThen(db: SqliteLike, day: string, warehouseId: string, lines: readonly Line[]): FoundGoods[] {
  return [...quantityOfEach(lines)].flatMap(([productId, left]) => {
    const isCounted = countsOf(db, { productId, warehouseId, since: day, until: day }).some(
      (changed) => changed !== 0n,
    );
    return isCounted ? [stockAfter(db, { productId, warehouseId, moved: -left })] : [];
  });
}

interface Counts {
  readonly since: string;
  readonly until?: string;
}

interface Shelf {
  readonly productId: string;
  readonly warehouseId: string;
}

/** By how much each count changed the stock, and what corrected one. */
const countsOf = (db: SqliteLike, { productId, warehouseId, since, until = '9999' }: Shelf & Counts): bigint[] =>
  db
    .all(
      `SELECT SUM(qty_delta_scaled) AS changed
       FROM stock_movements WHERE product_id = ?1 AND warehouse_id = ?3 AND movement_date BETWEEN ?4 AND ?5 AND sync_state <> 'deleted'
         AND source_id IN (SELECT source_id FROM stock_movements WHERE product_id = ?1 AND movement_type = ?2)
       GROUP BY source_id`,
      [productId, COUNTED, warehouseId, since, until],
    )
    .map(({ changed }) => BigInt(Number(changed)));

function stockAfter(db: SqliteLike, { productId, warehouseId, moved }: Shelf & { readonly moved: bigint }): FoundGoods {
  const name = String(db.get('SELECT name FROM products WHERE id = ?', [productId])?.name);
  const onHand = localStockOnHandScaled(db, productId, warehouseId);
  return { name, kept: quantityText(onHand), otherwise: quantityText(onHand + moved) };
}
