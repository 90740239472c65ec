import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber, negated } from '../../../packages/database/posting/exact-amounts.ts';
import { localStockOnHandScaled } from '../../../packages/database/posting/stock-on-hand.ts';
import { divRound, magnitude } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { costingMethod } from './costing-method.ts';
import { type Happening, replay } from './replay.ts';
import { presentState } from './settling.ts';
import { readGoods } from './stock-moves.ts';
import { earlier, firstPrice } from './timeline.ts';

/** A product in one place. */
export interface Shelf {
  readonly productId: string;
  readonly placeId: string;
}

/** What something would be worth that happened now. */
export function costNow(
  call: LedgerCall,
  { productId, placeId }: Shelf,
  happening: Pick<Happening, 'kind' | 'qty' | 'price' | 'of'>,
): bigint {
  if (happening.qty === 0n) return 0n;
  const state = presentState(call, productId);
  const now = { id: '', placeId, at: Number.MAX_SAFE_INTEGER, ...happening };
  const future = { coming: () => [], firstPrice: state.price ? undefined : firstPrice(call.book, productId) };
  const [lived] = replay(costingMethod(call), state, [now], future);
  return magnitude(lived?.costMinor ?? 0n);
}

/** What the next goods to leave a shelf had cost, by the method of the business. Quantities are ten-thousandths. */
export const costOfNext = (call: LedgerCall, shelf: Shelf, qty: bigint, of?: Happening['of']): bigint =>
  costNow(call, shelf, { kind: 'sold', qty: -qty, of });

/** Says what the lines of a document take from the stock's value, one after the other, as `moveStock` writes them. */
export function costedLines(call: LedgerCall, undone?: string) {
  const taken = new Map<string, bigint>();
  return (shelf: Shelf, qty: bigint) => {
    const key = `${shelf.productId} ${shelf.placeId}`;
    const before = taken.get(key) ?? 0n;
    taken.set(key, before + qty);
    const of = undone ? earlier(call.book, shelf.productId, undone) : undefined;
    const cost = costOfNext(call, shelf, before + qty, of) - costOfNext(call, shelf, before, of);
    return { unitCostMinor: unitCostOf(cost, qty), valueMinor: negated(exactToNumber(cost, 'A cost')) };
  };
}

export const unitCostOf = (cost: bigint, qty: bigint): number =>
  exactToNumber(divRound(cost * QTY_SCALE, qty), 'A unit cost');

/** Notes the cost of the last goods that were bought or made, and not taken back. Goods that aren't in stock are sold at it. */
export function keepLatestCost({ book, tenant, now }: LedgerCall, productId: string): void {
  book.run('DELETE FROM product_cost_cache WHERE product_id = ?', [productId]);
  const last = book.get(
    `SELECT unit_cost_minor FROM stock_movements m WHERE product_id = ? AND qty_delta_scaled > 0 AND server_moment IS NOT 0 AND (
       movement_type = 'purchase_receipt' OR (movement_type = 'production_receipt' AND total_cost_minor > 0)
     ) AND NOT EXISTS (SELECT 1 FROM stock_movements v
       WHERE v.source_type = m.source_type AND v.source_id = m.source_id AND v.movement_type = 'reversal')
     ORDER BY rowid DESC LIMIT 1`,
    [productId],
  );
  if (!last) return;
  insert(book, 'product_cost_cache', {
    product_id: productId,
    tenant_id: tenant.id,
    cached_unit_cost: last.unit_cost_minor ?? null,
    updated_at: now.toISOString(),
  });
}

/** What a document had brought, by product and place, and what that costs. */
export function broughtGoods({ book, tenant }: LedgerCall, sourceType: string, sourceId: string) {
  const brought = book.all(
    `SELECT product_id, warehouse_id, SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost FROM stock_movements
     WHERE tenant_id = ? AND source_type = ? AND source_id = ? AND qty_delta_scaled > 0
     GROUP BY product_id, warehouse_id ORDER BY MIN(rowid)`,
    [tenant.id, sourceType, sourceId],
  );
  return brought.map((row) => ({
    shelf: { productId: String(row.product_id), placeId: String(row.warehouse_id) },
    qty: BigInt(Number(row.qty)),
    costMinor: BigInt(Number(row.cost)),
  }));
}

/** Refuses where less is there by now than a document had brought, also of goods that may be sold before they come. */
export function needBrought(call: LedgerCall, sourceType: string, sourceId: string): void {
  for (const { shelf, qty } of broughtGoods(call, sourceType, sourceId)) {
    if (localStockOnHandScaled(call.book, shelf.productId, shelf.placeId) >= qty) continue;
    const { name } = readGoods(call, shelf.productId);
    refuse(409, 'INSUFFICIENT_STOCK', ['Some of the {name} that came with this is gone already.', { name }]);
  }
}
