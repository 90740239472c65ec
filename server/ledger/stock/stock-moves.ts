import { insert } from '../../../packages/database/insert.ts';
import {
  exactMoneyTimesQty,
  exactToNumber,
  qtyToScaled,
  quantityText,
} from '../../../packages/database/posting/exact-amounts.ts';
import type { SaleToPost } from '../../../packages/database/posting/sale-terms.ts';
import { localStockOnHandScaled } from '../../../packages/database/posting/stock-on-hand.ts';
import { refuse } from '../../http/refusal.ts';
import { type LedgerCall, publishChange, stamp } from '../feed.ts';
import { deliveredGoods, mainPlace } from './stock.ts';

/** What one line of a document moves, in ten-thousandths: in when above zero, out when below. */
export interface StockMove {
  readonly productId: string;
  readonly placeId: string;
  readonly qty: bigint;
  /** What the goods are worth altogether, with the sign of the quantity. */
  readonly valueMinor: number;
  readonly unitCostMinor: number | null;
}

interface MoveSource {
  readonly type: string;
  readonly id: string;
  readonly date: string;
  readonly movementType: string;
  /** The goods were delivered with an order, and wait for its invoice. */
  readonly isDelivered?: boolean;
  /** It takes another one back: whether enough is there is seen once all of that is done. */
  readonly isReversal?: boolean;
}

/**
 * Writes the movements of a document under the ids that devices give to the same ones: its own, and the line's place. What they cost is
 * put right by `settleMoves`, at the end of the transaction.
 */
export function moveStock(call: LedgerCall, source: MoveSource, moves: readonly StockMove[]): void {
  const { book, tenant } = call;
  const hlc = stamp(call);
  for (const [at, { productId, placeId, qty, valueMinor, unitCostMinor }] of moves.entries()) {
    if (qty === 0n) continue;
    if (qty < 0n && !source.isReversal) needStock(call, productId, placeId, -qty, source);
    insert(book, 'stock_movements', {
      id: `${source.id}:${at}`,
      tenant_id: tenant.id,
      product_id: productId,
      warehouse_id: placeId,
      movement_date: source.date,
      movement_type: source.movementType,
      qty_delta_scaled: exactToNumber(qty, 'A quantity'),
      unit_cost_minor: unitCostMinor,
      total_cost_minor: valueMinor,
      currency: tenant.currency,
      source_type: source.type,
      source_id: source.id,
      hlc,
      sync_state: 'synced',
    });
  }
}

/** Tells devices of movements whose document they don't know. */
export function publishMovements(call: LedgerCall, sourceType: string, id: string): void {
  const { book, tenant } = call;
  const untold = book.all(
    'SELECT id FROM stock_movements WHERE tenant_id = ? AND source_type = ? AND source_id = ? AND server_seq IS NULL',
    [tenant.id, sourceType, id],
  );
  for (const movement of untold) publishChange(call, 'stock_movement', 'CREATE', String(movement.id));
}

/** A product with what one of it costs at present, as sales take it. */
interface CostedProduct {
  readonly name: string;
  readonly isCounted: boolean;
  readonly unitCostMinor: number;
  /** Whether somebody has typed a cost price, which holds where none was bought. */
  readonly isPriced: boolean;
}

export function readGoods({ book, tenant }: LedgerCall, productId: string): CostedProduct {
  const row = book.get(
    `SELECT p.name, p.track_stock, p.cost_price_minor > 0 AS is_priced,
       COALESCE(c.cached_unit_cost, p.cost_price_minor, 0) AS cost FROM products p
     LEFT JOIN product_cost_cache c ON c.product_id = p.id AND c.tenant_id = p.tenant_id
     WHERE p.id = ? AND p.tenant_id = ? AND p.sync_state <> 'deleted'`,
    [productId, tenant.id],
  );
  if (!row) refuse(422, 'PRODUCT_NOT_FOUND', 'One of the products is not in the list of this business.');
  return {
    name: String(row.name),
    isCounted: row.track_stock === 1,
    unitCostMinor: Number(row.cost),
    isPriced: row.is_priced === 1,
  };
}

/** What a quantity is worth at this cost, with the sign of the quantity. */
export const worthOf = (unitCostMinor: number, qty: bigint): number => exactMoneyTimesQty(unitCostMinor, qty);

/** Refuses goods that a place doesn't have, and those that were delivered from there and wait for their invoice. */
function needStock(
  call: LedgerCall,
  productId: string,
  placeId: string,
  qty: bigint,
  { isDelivered = false }: Pick<MoveSource, 'isDelivered'> = {},
): void {
  const { book, isPushed } = call;
  const product = book.get('SELECT name, track_stock, negative_stock FROM products WHERE id = ?', [productId]);
  if (product?.track_stock !== 1 || product.negative_stock !== 'deny') return;
  const onHand = localStockOnHandScaled(book, productId, placeId);
  // What a device pushes has left already.
  const delivered = isDelivered || isPushed ? 0n : deliveredGoods(call, productId, placeId);
  if (onHand - delivered >= qty) return;
  const place = book.get('SELECT name FROM warehouses WHERE id = ?', [placeId]);
  const goods = { name: String(product.name), place: String(place?.name) };
  if (delivered > 0n && onHand >= qty) {
    refuse(409, 'INSUFFICIENT_STOCK', [
      'There is not enough of {name} in {place}. Delivered to customers and not invoiced yet: {count}.',
      { ...goods, count: quantityText(delivered) },
    ]);
  }
  refuse(409, 'INSUFFICIENT_STOCK', ['There is not enough of {name} in {place}.', goods]);
}

/** Refuses to sell goods that were delivered to another customer. Any other lack of stock is refused by the engine. */
export function needUndelivered(call: LedgerCall, { items, warehouseId }: SaleToPost): void {
  const wanted = new Map<string, bigint>();
  for (const { productId, qty } of items ?? []) wanted.set(productId, (wanted.get(productId) ?? 0n) + qtyToScaled(qty));
  for (const [productId, qty] of wanted) {
    const placeId = warehouseId || mainPlace(call);
    if (deliveredGoods(call, productId, placeId) > 0n) needStock(call, productId, placeId, qty);
  }
}

/** The place that a document names, which must be one of the business's. */
export function needPlace({ book, tenant }: LedgerCall, id: string): string {
  const place = book.get("SELECT id FROM warehouses WHERE id = ? AND tenant_id = ? AND sync_state <> 'deleted'", [
    id,
    tenant.id,
  ]);
  return place ? id : refuse(422, 'LOCATION_NOT_FOUND', 'There is no such location.');
}
