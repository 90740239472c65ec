import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { insert } from '../../../packages/database/insert.ts';
import { exactMoneyTimesQty, exactToNumber, negated } from '../../../packages/database/offline/exact-amounts.ts';
import { localStockOnHandScaled } from '../../../packages/database/offline/stock-on-hand.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { lastBought } from './since-settled.ts';
import {
  correctsCount,
  drawnParts,
  heldGoods,
  isAveraged,
  isStillThere,
  type LayerPart,
  lastToLeave,
  nextParts,
  type Shelf,
  type Undoing,
  undoingOf,
} from './stock-layers.ts';
import { readGoods } from './stock-moves.ts';

/** What the next goods to leave a shelf had cost, by the method of the business. Quantities are ten-thousandths. */
export function costOfNext(call: LedgerCall, shelf: Shelf, qty: bigint, undoing?: Undoing): bigint {
  const parts = nextParts(call.book, shelf, qty, undoing);
  const missing = qty - sum(parts.map((part) => part.qty));
  const left = costOf(parts);
  // Layers may have a cost below zero, where goods were charged with too much: before they came, or in books of earlier releases.
  const cost = left > 0n ? left : 0n;
  if (missing <= 0n) return cost;
  // Missing goods cost as much as at the last purchase.
  return cost + BigInt(exactMoneyTimesQty(readGoods(call, shelf.productId).unitCostMinor, missing));
}

/**
 * What goods are worth that are found. Those that a count had missed keep their own cost. Others cost the average of that shelf,
 * or of all places, or as much as the last that left. Undefined where none of these is known.
 */
export function worthOfFound(
  { book }: LedgerCall,
  { productId, placeId }: Shelf,
  found: bigint,
  countId = '',
): bigint | undefined {
  const missed = drawnParts(book, countId, productId, found);
  const more = found - sum(missed.map(({ qty }) => qty));
  if (more === 0n) return costOf(missed);
  const others =
    [heldGoods(book, productId, placeId), heldGoods(book, productId)].find(({ costMinor }) => costMinor > 0n) ??
    lastToLeave(book, productId, more);
  return others && costOf(missed) + divRound(others.costMinor * more, others.qty);
}

/** Says what the lines of a document take from the stock's value, one after the other, as `moveStock` writes them. */
export function costedLines(call: LedgerCall, undoing?: Undoing) {
  const taken = new Map<string, bigint>();
  return (shelf: Shelf, qty: bigint) => {
    const before = taken.get(shelf.productId) ?? 0n;
    taken.set(shelf.productId, before + qty);
    const costOfFirst = (some: bigint) => some && costOfNext(call, shelf, some, undoing);
    const cost = costOfFirst(before + qty) - costOfFirst(before);
    return { unitCostMinor: unitCostOf(cost, qty), valueMinor: negated(exactToNumber(cost, 'A cost')) };
  };
}

export const unitCostOf = (cost: bigint, qty: bigint): number =>
  exactToNumber(divRound(cost * QTY_SCALE, qty), 'A unit cost');

/** What returned goods had cost when a document took them. */
export const costOfReturned = ({ book }: LedgerCall, sourceId: string, productId: string, qty: bigint): bigint =>
  costOf(drawnParts(book, sourceId, productId, qty));

/**
 * The cost of goods that leave because their receipt is undone. They had come for `broughtMinor`; where some of them were sold
 * since, others go in their place.
 */
export function costOfUndone(
  call: LedgerCall,
  shelf: Shelf,
  { qty, broughtMinor, ...undoing }: Undoing & { readonly qty: bigint; readonly broughtMinor: bigint },
): bigint {
  const cost = costOfNext(call, shelf, qty, undoing);
  if (!isAveraged(call.book)) return cost;
  // They leave at the cost at which they came, so the average is again what it was before them.
  const onHand = localStockOnHandScaled(call.book, shelf.productId, shelf.placeId);
  if (onHand <= qty) return cost;
  return broughtMinor <= costOfNext(call, shelf, onHand) ? broughtMinor : cost;
}

/** Notes the cost of the last goods that were bought or made, and not taken back. Goods that aren't in stock are sold at it. */
export function keepLatestCost({ book, tenant, now }: LedgerCall, productId: string): void {
  book.run('DELETE FROM product_cost_cache WHERE product_id = ?', [productId]);
  const last = lastBought(book, productId);
  if (!last) return;
  insert(book, 'product_cost_cache', {
    product_id: productId,
    tenant_id: tenant.id,
    cached_unit_cost: last.unit_cost_minor ?? null,
    updated_at: now.toISOString(),
  });
}

/** What a movement is worth that takes another one back. */
export function valueOfReversal(call: LedgerCall, reversal: SqlRow): bigint {
  const [sourceId, productId] = [String(reversal.source_id), String(reversal.product_id)];
  const qty = BigInt(Number(reversal.qty_delta_scaled));
  const broughtMinor = BigInt(Number(reversal.total_cost_minor ?? 0));
  if (correctsCount(call.book, reversal)) return -broughtMinor;
  if (qty > 0n) return costOfReturned(call, sourceId, productId, qty);
  const undoing = reversal.source_type === 'return' && undoingOf(call.book, reversal, sourceId);
  // Goods that were entered by mistake leave at the cost at which they came. What was sold of them gets the cost of others.
  if (!undoing) return -broughtMinor;
  const shelf = { productId, placeId: String(reversal.warehouse_id) };
  return -costOfUndone(call, shelf, { ...undoing, qty: -qty, broughtMinor });
}

/** What a document had brought, by product and place; refused where some of it has left since. */
export function untouchedGoods(call: LedgerCall, sourceType: string, sourceId: string) {
  const brought = call.book.all(
    `SELECT product_id, warehouse_id, SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost FROM stock_movements
     WHERE tenant_id = ? AND source_type = ? AND source_id = ? AND qty_delta_scaled > 0
     GROUP BY product_id, warehouse_id ORDER BY MIN(rowid)`,
    [call.tenant.id, sourceType, sourceId],
  );
  return brought.map((row) => {
    const shelf = { productId: String(row.product_id), placeId: String(row.warehouse_id) };
    const qty = BigInt(Number(row.qty));
    if (!isStillThere(call.book, shelf, sourceId, qty)) {
      const { name } = readGoods(call, shelf.productId);
      refuse(409, 'INSUFFICIENT_STOCK', ['Some of the {name} that came with this is gone already.', { name }]);
    }
    return { shelf, qty, broughtMinor: BigInt(Number(row.cost)) };
  });
}

const costOf = (parts: readonly LayerPart[]): bigint => sum(parts.map((part) => part.costMinor));
