import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDay } from '../../../packages/shared/business-day.ts';
import { decodeHlc } from '../../../packages/shared/hlc.ts';
import type { LedgerCall } from '../feed.ts';
import { liveAnewFrom } from './settling.ts';
import { type Known, lastMoment } from './timeline.ts';

/** The cost prices that somebody has typed for a product, as far as they began to hold after a moment. */
export function typedPrices(book: SqliteLike, productId: string, after: number): Known[] {
  const past = book.all(
    'SELECT until, unit_cost_minor AS unit FROM server_typed_prices WHERE product_id = ? ORDER BY until',
    [productId],
  );
  const latest = book.get('SELECT cost_price_minor AS unit FROM products WHERE id = ?', [productId]);
  return [...past, latest ?? {}].flatMap(({ unit }, nth): Known[] => {
    const at = Number(past[nth - 1]?.until ?? 0);
    if (at <= after || !unit) return [];
    const price = { qty: QTY_SCALE, costMinor: BigInt(Number(unit)) };
    return [
      {
        id: '',
        placeId: '',
        at,
        kind: 'priced',
        qty: 0n,
        price,
        posted: { qty: 0n, costMinor: 0n },
        movementId: undefined,
      },
    ];
  });
}

/**
 * Somebody has typed what such goods cost. It holds from now on, unless it takes the place of one that was typed today, too: then that
 * was a mistake. The first one holds from the beginning.
 */
export function typePrice(
  { book, now, today, tenant, isRehearsal }: LedgerCall,
  productId: string,
  before: SqlRow,
): void {
  const old = Number(before.cost_price_minor ?? 0);
  const product = book.get(
    `SELECT p.cost_price_minor AS typed, c.cached_unit_cost AS bought FROM products p
     LEFT JOIN product_cost_cache c ON c.product_id = p.id WHERE p.id = ?`,
    [productId],
  );
  if (isRehearsal || old === Number(product?.typed ?? 0)) return;
  const stamp = decodeHlc(JSON.parse(String(before.field_hlc ?? '{}')).cost_price_minor ?? '');
  const isOfToday = stamp && businessDay(new Date(stamp.physical), tenant.timezone) === today;
  const isMistake = product?.bought == null && (old === 0 || isOfToday);
  const last = Number(
    book.get('SELECT MAX(until) AS at FROM server_typed_prices WHERE product_id = ?', [productId])?.at ?? 0,
  );
  const from = isMistake ? last : Math.max(lastMoment(book, productId, now.getTime() * 1000), last + 1);
  if (!isMistake) book.run('INSERT OR REPLACE INTO server_typed_prices VALUES (?, ?, ?)', [productId, from, old]);
  liveAnewFrom(book, productId, from);
}

/** A cost price was a mistake from its first day on. */
export function correctPrice(book: SqliteLike, productId: string, wrong: number, right: number): void {
  book.run('UPDATE server_typed_prices SET unit_cost_minor = ?3 WHERE product_id = ?1 AND unit_cost_minor = ?2', [
    productId,
    wrong,
    right,
  ]);
  liveAnewFrom(book, productId, 0);
}
