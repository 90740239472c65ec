import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDaySpan } from '../../../packages/shared/business-day.ts';
import { type LedgerCall, stamp } from '../feed.ts';
import { liveAnew, postFound } from './settling.ts';
import { type Goods, noGoods } from './some-goods.ts';
import { deliveredGoods } from './stock.ts';
import type { Shelf } from './stock-cost.ts';
import { lastMoment, momentOf } from './timeline.ts';

/** How much of a product has left a place, or has come where it is below zero. */
export interface ShelfMove extends Shelf {
  readonly moved: bigint;
}

interface Counted extends Shelf {
  readonly sourceId: string;
  readonly day: string;
  /** In ten-thousandths. */
  readonly qty: bigint;
  /** When it was counted, if not now: a device stamp. */
  readonly countedAt?: string | undefined;
  /** What one of them costs, if they lay there when the book began. If that was an earlier day, they were counted on its morning. */
  readonly unitCostMinor?: number;
  /** The first count of what was sold before anybody had entered it: it lay there when the book began, too. */
  readonly isFirst?: boolean;
  /** Nobody knows at what time of the day, so it was on the morning. */
  readonly isMorning?: boolean;
}

/** What is entered late for a day stands before a count of that day: a minute later, in microseconds. */
export const LATER = 60_000_000;
/** There is room before a count for what people say that it happened before it. */
export const BEFORE = 1000;

/** Keeps what somebody has counted. What the count has found follows from all that happened before it, whenever that is entered. */
export function keepCount(call: LedgerCall, counted: Counted): void {
  const { book, today, tenant } = call;
  const { sourceId, productId, placeId, day, qty, countedAt, unitCostMinor } = counted;
  const isOpening = unitCostMinor !== undefined;
  let at = momentOf(call, day, countedAt);
  if (day < today || counted.isMorning) {
    // Goods that lay there when the book began were counted on the morning of an earlier day.
    at = isOpening ? businessDaySpan(day, tenant.timezone).start.getTime() * 1000 : at + LATER;
  }
  const moment = lastMoment(book, productId, at) + BEFORE;
  insert(book, 'server_counts', {
    product_id: productId,
    place_id: placeId,
    source_id: sourceId,
    moment,
    entered: stamp(call),
    qty: exactToNumber(qty, 'A quantity'),
    unit_cost_minor: unitCostMinor ?? null,
    is_first: Number(counted.isFirst ?? isOpening),
  });
  liveAnew(book, { productId, placeId, at: moment });
}

/**
 * Goods that have left with an order stand in the stock until its invoice, and no count finds them. Says that of more or fewer, where
 * counts since had seen that already.
 */
export function changeAwaited(call: LedgerCall, awaited: readonly ShelfMove[], at: number): void {
  const { book } = call;
  for (const { productId, placeId, moved } of awaited) {
    const next = moved !== 0n && nextCount(book, { productId, placeId }, at);
    if (!next) continue;
    book.run('UPDATE server_counts SET qty = qty + ? WHERE product_id = ? AND place_id = ? AND moment > ?', [
      moved,
      productId,
      placeId,
      at,
    ]);
    liveAnew(book, { productId, placeId, at: Number(next.moment) });
  }
}

/** The same for what changes while something is done. */
export function followAwaited<T>(
  call: LedgerCall,
  moves: readonly (Shelf & { readonly at: number })[],
  work: () => T,
): T {
  const waiting = moves.map(({ productId, placeId }) => deliveredGoods(call, productId, placeId));
  const done = work();
  for (const [nth, { productId, placeId, at }] of moves.entries()) {
    const moved = deliveredGoods(call, productId, placeId) - (waiting[nth] ?? 0n);
    changeAwaited(call, [{ productId, placeId, moved }], at);
  }
  return done;
}

/** An opening stock was typed wrongly. `posted` is what has been posted of that already. */
export function changeCounted(
  book: SqliteLike,
  { productId, sourceId }: { readonly productId: string; readonly sourceId: string },
  { posted, unitCostMinor }: { readonly posted?: Goods; readonly unitCostMinor?: number },
): void {
  const { qty, costMinor } = posted ?? noGoods();
  book.run(
    `UPDATE server_counts SET qty = qty + ?1, corrected_qty = corrected_qty + ?1, corrected_minor = corrected_minor + ?2,
       unit_cost_minor = COALESCE(?3, unit_cost_minor) WHERE source_id = ?4 AND product_id = ?5`,
    [qty, costMinor, unitCostMinor ?? null, sourceId, productId],
  );
  for (const row of book.all('SELECT * FROM server_counts WHERE source_id = ? AND product_id = ?', [
    sourceId,
    productId,
  ])) {
    liveAnew(book, { productId, placeId: String(row.place_id), at: Number(row.moment) });
  }
}

/** The count was taken back: nobody had counted. */
export function forgetCount(book: SqliteLike, sourceId: string): void {
  const counts = book.all('SELECT * FROM server_counts WHERE source_id = ?', [sourceId]);
  book.run('DELETE FROM server_counts WHERE source_id = ?', [sourceId]);
  for (const { product_id, place_id, moment } of counts) {
    liveAnew(book, { productId: String(product_id), placeId: String(place_id), at: Number(moment) });
  }
}

/** The counts of a shelf from a moment on, the first one first, each with what it has found. The first of all has found nothing. */
export const countsSince = (book: SqliteLike, { productId, placeId }: Shelf, at: number): SqlRow[] =>
  book.all(
    `SELECT c.*, (SELECT iif(is_first, 0, COALESCE(SUM(qty_delta_scaled), 0)) FROM stock_movements m
         WHERE m.source_type IN ('stock_adjustment', 'stock_count', 'opening_balance') AND m.source_id = c.source_id
           AND +m.product_id = c.product_id AND m.warehouse_id = c.place_id) AS found
     FROM server_counts c WHERE product_id = ? AND place_id = ? AND moment >= ? ORDER BY moment`,
    [productId, placeId, at],
  );

const nextCount = (book: SqliteLike, { productId, placeId }: Shelf, at: number): SqlRow | undefined =>
  book.get('SELECT * FROM server_counts WHERE product_id = ? AND place_id = ? AND moment > ? ORDER BY moment LIMIT 1', [
    productId,
    placeId,
    at,
  ]);

/** What left before a count was there before it left, also where the count hadn't known of it: it must be there to go. */
export function makeRoom(call: LedgerCall, moves: readonly ShelfMove[], at: number): void {
  for (const move of moves) {
    const count = move.moved > 0n && nextCount(call.book, move, at);
    if (!count) continue;
    postFound(
      call,
      move.productId,
      { id: String(count.source_id), placeId: move.placeId },
      { qty: move.moved, costMinor: 0n },
    );
  }
}
