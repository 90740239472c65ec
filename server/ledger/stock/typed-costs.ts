import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDay } from '../../../packages/shared/business-day.ts';
import { decodeHlc } from '../../../packages/shared/hlc.ts';
import type { LedgerCall } from '../feed.ts';
import { maySettleInSteps } from './far-ahead.ts';
import { beginSteps } from './goods-ahead.ts';
import { correctPastCosts, keepPastCost, typedCosts } from './past-costs.ts';
import { ifSoon } from './patience.ts';
import { reprice } from './repricing.ts';
import { countMovements } from './stock-layers.ts';

/**
 * Gives its cost to what was sold before it came, once a cost price is typed and nothing was bought yet. Any other holds from now on,
 * unless it takes the place of one that was typed today, too: then that was a mistake. `settleMoves` posts the difference at the end
 * of the transaction.
 */
export function costSoldAhead(call: LedgerCall, productId: string, before: SqlRow): void {
  const { book, isRehearsal } = call;
  const old = BigInt(Number(before.cost_price_minor ?? 0));
  const product = book.get(
    `SELECT p.cost_price_minor AS typed, c.cached_unit_cost AS bought FROM products p
     LEFT JOIN product_cost_cache c ON c.product_id = p.id WHERE p.id = ?`,
    [productId],
  );
  if (isRehearsal || old === BigInt(Number(product?.typed ?? 0))) return;
  const isMistake = product?.bought == null && (old === 0n || isOfToday(call, before));
  if (!isMistake) {
    keepPastCost(book, productId, old);
    return;
  }
  countMovements(book);
  const correct = () => reprice(book, productId, undefined, typedCosts(book, productId, old));
  if (old > 0n || !maySettleInSteps(book, productId)) correct();
  else if (!ifSoon(book, correct)) {
    beginSteps(book, productId, { qty: QTY_SCALE, costMinor: BigInt(Number(product?.typed)) });
  }
}

/** Corrects a cost that was a mistake from its first day on, also where goods were sold at it that hadn't come. */
export function correctTypedCost({ book }: LedgerCall, productId: string, wrong: bigint, right: bigint): void {
  countMovements(book);
  const before = typedCosts(book, productId);
  correctPastCosts(book, productId, wrong, right);
  if (before(Number.POSITIVE_INFINITY) === wrong) keepPastCost(book, productId, right);
  reprice(book, productId, undefined, before);
}

/** Whether the cost price that a product had before an edit was typed today. */
function isOfToday({ today, tenant }: LedgerCall, { field_hlc }: SqlRow): boolean {
  const stamp = decodeHlc(JSON.parse(String(field_hlc ?? '{}')).cost_price_minor ?? '');
  return stamp ? businessDay(new Date(stamp.physical), tenant.timezone) === today : false;
}
