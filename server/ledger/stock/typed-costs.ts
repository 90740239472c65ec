import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDay } from '../../../packages/shared/business-day.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { decodeHlc } from '../../../packages/shared/hlc.ts';
import type { LedgerCall } from '../feed.ts';
import { correctPastCosts, keepPastCost } from './past-costs.ts';
import { needPatience } from './patience.ts';
import { changeCost } from './repricing.ts';
import { change, countMovements, partOf, type Shelf } from './stock-layers.ts';

/**
 * Gives a cost to goods that were sold before they came and before any cost was known: that of the first purchase, or a typed
 * one. Goods sold at a known cost keep it, unless that cost was typed today and is corrected now. `settleMoves` posts the
 * difference at the end of the transaction.
 */
export function costSoldAhead(call: LedgerCall, productId: string, before?: SqlRow): void {
  const { book, isRehearsal } = call;
  if (isRehearsal) return;
  const product = book.get(
    `SELECT c.cached_unit_cost AS bought, COALESCE(p.cost_price_minor, 0) AS typed FROM products p
     LEFT JOIN product_cost_cache c ON c.product_id = p.id WHERE p.id = ?`,
    [productId],
  );
  const typedBefore = BigInt(Number(before?.cost_price_minor ?? 0));
  const isNew = typedBefore > 0n && typedBefore !== BigInt(Number(product?.typed));
  if (isNew && before && typedToday(call, before) === 0n) keepPastCost(book, productId, typedBefore);
  const unitCost = BigInt(Number(product?.bought ?? product?.typed ?? 0));
  const isTyped = before !== undefined && product?.bought == null;
  const wrong = isTyped ? typedToday(call, before) : 0n;
  if (unitCost === wrong) return;
  // No cost price was known until now, so a cost that was charged came from a purchase that was taken back.
  const isFirst = isTyped && !(Number(before.cost_price_minor) > 0);
  const since = isFirst ? '~' : wrong > 0n && call.today;
  chargeAhead(book, productId, { since, wrong: isFirst ? undefined : wrong, right: unitCost });
}

/** Corrects a cost that was a mistake from its first day on, also where goods were sold at it that hadn't come. */
export function correctTypedCost({ book }: LedgerCall, productId: string, wrong: bigint, right: bigint): void {
  correctPastCosts(book, productId, wrong, right);
  chargeAhead(book, productId, { since: '', wrong, right });
}

interface Charged {
  /** From which day on goods that were charged something may get another cost. All that were at no cost get it. */
  readonly since: string | false;
  /** What they were charged each. Without it, whatever it was. */
  readonly wrong: bigint | undefined;
  readonly right: bigint;
}

/** Gives their right cost to goods that were sold before they came and are still missing. */
function chargeAhead(book: SqliteLike, productId: string, { since, wrong, right }: Charged): void {
  countMovements(book);
  const ahead = book.all(
    `SELECT d.*, l.place_id FROM server_stock_layers l JOIN server_stock_draws d ON d.layer_id = l.id AND d.qty > 0
     WHERE l.product_id = ?1 AND l.qty < 0 AND (d.cost_minor = 0 OR (?2 AND EXISTS (
       SELECT 1 FROM stock_movements m WHERE m.source_type IN (${TAKES}) AND m.source_id = d.source_id
         AND +m.product_id = ?1 AND (m.movement_date >= ?3 OR m.unit_cost_minor = 0))))`,
    [productId, Number(since !== false), since || ''],
  );
  needPatience(book, ahead.length);
  for (const row of ahead) {
    const { id, layerId, qty, costMinor } = partOf(row);
    const costOf = (one: bigint) => divRound(one * qty, QTY_SCALE);
    const isOpen = wrong === undefined || costMinor === 0n || costMinor === costOf(wrong);
    const more = isOpen ? costOf(right) - costMinor : 0n;
    if (more === 0n || !chargeDraw(book, { productId, placeId: String(row.place_id) }, id, more)) continue;
    change(book, 'server_stock_draws', id, 0n, more);
    change(book, 'server_stock_layers', layerId, 0n, -more);
  }
}

/** The cost price that a product had before an edit, if it was typed today; otherwise zero. */
function typedToday({ today, tenant }: LedgerCall, { cost_price_minor, field_hlc }: SqlRow): bigint {
  const stamp = decodeHlc(JSON.parse(String(field_hlc ?? '{}')).cost_price_minor ?? '');
  const isOfToday = stamp && businessDay(new Date(stamp.physical), tenant.timezone) === today;
  return isOfToday ? BigInt(Number(cost_price_minor ?? 0)) : 0n;
}

/** Adds `more` to the cost of the movement that took the goods of a draw. False if there is none. */
function chargeDraw(book: SqliteLike, { productId, placeId }: Shelf, drawId: number, more: bigint): boolean {
  const taken = book.get(
    `SELECT m.id FROM server_stock_draws d JOIN stock_movements m ON m.source_type IN (${TAKES}) AND m.source_id = d.source_id
     WHERE d.id = ? AND +m.product_id = ? AND m.warehouse_id = ? AND m.qty_delta_scaled < 0
     ORDER BY m.qty_delta_scaled = -d.qty AND COALESCE(m.total_cost_minor, 0) = -d.cost_minor DESC LIMIT 1`,
    [drawId, productId, placeId],
  );
  if (taken) changeCost(book, String(taken.id), -more);
  return taken !== undefined;
}

/** Documents by which goods leave, or go back, as SQL: their index begins with the kind. */
const TAKES = `'sale', 'return', 'delivery_challan', 'stock_adjustment', 'stock_transfer', 'production_issue', 'purchase',
  'opening_balance', 'production_completion'`;
