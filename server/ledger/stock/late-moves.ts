import type { PurchaseToPost } from '../../../packages/database/posting/purchase-terms.ts';
import type { SaleToPost } from '../../../packages/database/posting/sale-terms.ts';
import {
  countsSince as countsSinceBill,
  explainsCount,
  FOUND_MORE,
  quantityOfEach,
  WERE_COUNTED,
} from '../../../packages/database/posting/typed-late.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDay, businessDaySpan } from '../../../packages/shared/business-day.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { decodeHlc, encodeHlc } from '../../../packages/shared/hlc.ts';
import type { Call } from '../../http/route.ts';
import type { Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { findOwn } from '../own-documents.ts';
import { findEntered, postInstead } from '../replacements.ts';
import { askOfCount } from './counted-since.ts';
import { BEFORE, countsSince, followAwaited, LATER, makeRoom, type ShelfMove } from './counts.ts';
import { mainPlace } from './stock.ts';
import { postStockAdjustment, type StockAdjustment } from './stock-adjustments.ts';
import { readGoods } from './stock-moves.ts';
import { needOpening } from './stock-openings.ts';
import { TAKES_BACK } from './tables.ts';
import { lastMoment, momentOf, noteReplaced, tellMoment } from './timeline.ts';

/** What somebody enters, or a device reports, and what it moves. The stock may have been counted since. */
export interface Entered {
  readonly id: string;
  readonly day: string | null | undefined;
  readonly moves: readonly ShelfMove[];
  /** Whether it happened before the stock was counted, as the person says; null where somebody enters it who can be asked. */
  readonly keepsCount?: boolean | null | undefined;
  /** When it was entered on a device, if not now: as devices stamp it. */
  readonly enteredAt?: string | undefined;
  /** Its date is that on which the goods moved. A bill often gets that of the day on which it is typed. */
  readonly isDated?: boolean;
}

/** What lines take out of a place, the main one if none is named. */
export function taken(
  call: LedgerCall,
  place: string | null | undefined,
  lines: Parameters<typeof quantityOfEach>[0],
): ShelfMove[] {
  const placeId = place ?? mainPlace(call);
  return Array.from(quantityOfEach(lines), ([productId, moved]) => ({ placeId, productId, moved }));
}

/** What lines bring to a place. */
export const brought = (...of: Parameters<typeof taken>): ShelfMove[] =>
  taken(...of).map((move) => ({ ...move, moved: -move.moved }));

/**
 * Posts what moves goods, at the moment at which it happened. What counts have found follows from it, so the stock stays as it was
 * counted since.
 */
export function postEntered<Done>(call: LedgerCall, entered: Entered, post: () => Done): Done {
  const { id, moves, enteredAt } = entered;
  if (findEntered(call, id)) return post();
  const counted = moves.filter(({ productId }) => readGoods(call, productId).isCounted);
  const usual = usualMoment(call, entered);
  const told = toldMoment(call, { ...entered, moves: counted }, usual);
  const at = told ?? usual;
  if (told !== undefined || enteredAt) tellMoment(call.book, id, at);
  makeRoom(call, counted, at);
  return followAwaited(
    call,
    counted.map((move) => ({ ...move, at })),
    post,
  );
}

/** By its date and the moment at which it was entered: as a device has stamped it, or after all that was known then. */
function usualMoment(
  call: LedgerCall,
  { day, enteredAt, moves }: Pick<Entered, 'day' | 'enteredAt' | 'moves'>,
): number {
  const at = momentOf(call, day ?? call.today, enteredAt);
  if (enteredAt && dayEntered(call, enteredAt) === (day ?? call.today)) return at;
  return Math.max(at, ...moves.map(({ productId }) => lastMoment(call.book, productId, at)));
}

/** The moment of what has left on an order. It moves nothing in the stock that could tell it later. */
export function toldOrUsual(call: LedgerCall, entered: Pick<Entered, 'id' | 'day' | 'moves'>): number {
  const told = call.book.get('SELECT moment FROM server_told_moments WHERE source_id = ?', [entered.id]);
  const at = Number(told?.moment ?? usualMoment(call, entered));
  tellMoment(call.book, entered.id, at);
  return at;
}

/**
 * When something happened, where its date doesn't say it: the stock may have been counted on that very day, or a bill has the date on
 * which it is typed. Undefined if it goes by its date and the moment at which it was entered.
 */
function toldMoment(
  call: LedgerCall,
  { moves, keepsCount, enteredAt, isDated = false, ...entered }: Entered,
  now: number,
): number | undefined {
  const { book, tenant } = call;
  // It takes the place of another one.
  const known = book.get('SELECT moment FROM server_told_moments WHERE source_id = ?', [entered.id]);
  if (known) return Number(known.moment);
  if (keepsCount === undefined) return undefined;
  const day = entered.day ?? call.today;
  const since = businessDaySpan(countsSinceBill(day), tenant.timezone).start.getTime();
  // It moves all of its goods twice.
  const isTransfer = new Set(moves.map(({ productId }) => productId)).size < moves.length;
  const counted = moves
    .map((move) => {
      const wrong = takenBack(book, move, since, isTransfer);
      const from = Math.min(since * 1000, ...wrong.map(({ at }) => at));
      return { ...move, wrong: wrong.map(({ id }) => id), counts: countsSince(book, move, from) };
    })
    .filter(({ counts }) => counts.length > 0);
  const [last] = counted
    .flatMap(({ counts }) => counts)
    .sort((one, other) => Number(other.moment) - Number(one.moment));
  if (!last) return undefined;
  // By its date it happened before the stock was counted.
  if (now < Number(last.moment)) return keepsCount === false ? Number(last.moment) + 1 : undefined;
  const wrong = counted.flatMap((move) => move.wrong);
  if (keepsCount === null) {
    const lastDay = businessDay(new Date((Number(last.moment) - LATER) / 1000), tenant.timezone);
    const isOfThatDay = isDated && lastDay === day && day < dayEntered(call, enteredAt);
    askWhen(call, counted, { isDated, isOfThatDay, instead: wrong.at(-1) });
    return undefined;
  }
  // Nobody is asked again whether something else was entered in its place.
  for (const id of wrong) noteReplaced(book, id);
  if (!keepsCount) return undefined;
  const each = counted.flatMap(({ counts }) => {
    const finds = counts.filter((count) => Number(count.found) !== 0);
    return (finds.length > 0 ? finds : counts).slice(-1).map((count) => Number(count.moment));
  });
  return Math.min(...each) - BEFORE + 1;
}

/** Asks whoever enters it when it happened, where something speaks for a time before the counts. */
function askWhen(
  call: LedgerCall,
  counted: readonly (ShelfMove & { readonly counts: readonly SqlRow[] })[],
  said: { readonly isDated: boolean; readonly isOfThatDay: boolean; readonly instead: string | undefined },
): void {
  if (said.instead) {
    const { number = '', date = '' } = findEntered(call, said.instead) ?? {};
    const of = { number, date };
    const sentence = ['{number} of {date} was taken back. Say whether this takes its place.', of] as const;
    askOfCount(call, counted, sentence, { asks: 'instead', of });
  }
  if (said.isOfThatDay) askOfCount(call, counted, WERE_COUNTED, { asks: 'happened' });
  // What the counts had found too much of what came, or too little of what left.
  const found = counted.filter(({ moved, counts }) =>
    explainsCount(-moved, sum(counts.map((count) => BigInt(Number(count.found))))),
  );
  if (said.isDated || found.length === 0) return;
  const came = found.every(({ moved }) => moved < 0n);
  askOfCount(call, found, came ? FOUND_MORE : WERE_COUNTED, { asks: came ? 'came' : 'happened' });
}

/** A document that was taken back. */
interface Gone {
  readonly id: string;
  /** When it was thought to have happened. */
  readonly at: number;
  /** When it was taken back: a stamp of the server. */
  readonly back: string;
}

/**
 * Documents with such goods that were taken back within the last days, after somebody had counted, or before a count that missed them:
 * this may take the place of one of them. A transfer is taken back by another one, and only a transfer takes its place.
 */
const takenBack = (book: SqliteLike, move: ShelfMove, since: number, isTransfer: boolean): Gone[] =>
  book
    .all(
      `SELECT iif(source_type = 'stock_transfer', (SELECT d.source_id FROM server_documents d WHERE d.id = m.source_id), source_id) AS gone,
         MAX(hlc) AS back
       FROM stock_movements m
       WHERE product_id = ? AND server_moment = 0 AND warehouse_id = ? AND ${TAKES_BACK} AND qty_delta_scaled * ? > 0
         AND hlc > ? AND (source_type = 'stock_transfer') = ? AND (source_type <> 'stock_adjustment' OR ${IS_BY_HAND})
         AND NOT EXISTS (SELECT 1 FROM server_told_moments t WHERE t.source_id = gone AND is_replaced)
       GROUP BY 1 ORDER BY back`,
      [
        ...[move.productId, move.placeId, move.moved > 0n ? 1 : -1],
        ...[encodeHlc({ physical: since, logical: 0, node: '' }), Number(isTransfer)],
      ],
    )
    .map(({ gone: id, back }) => ({ id: String(id), at: happenedAt(book, String(id)), back: String(back) }))
    .filter((gone) => {
      const last = countsSince(book, move, gone.at).at(-1);
      return last && (String(last.entered) < gone.back || hasMissed(book, move, last, gone));
    });

/** Whether a count may have missed what had been taken back before it: nothing like it happened in between. */
const hasMissed = (book: SqliteLike, { productId, placeId, moved }: ShelfMove, count: SqlRow, { back }: Gone) =>
  (count.is_first === 1 || BigInt(Number(count.found)) * moved < 0n) &&
  !book.get(
    `SELECT 1 FROM stock_movements WHERE product_id = ? AND server_moment BETWEEN ? AND ? AND warehouse_id = ?
       AND qty_delta_scaled * ? < 0`,
    [productId, 1000 * (decodeHlc(back)?.physical ?? 0), Number(count.moment), placeId, moved > 0n ? 1 : -1],
  );

/** As SQL, whether an adjustment is neither a count nor a part of something else. */
const IS_BY_HAND = `EXISTS (SELECT 1 FROM server_documents d WHERE d.id = m.source_id AND d.source_id IS NULL
  AND content ->> '$.is_count' IS NULL AND content ->> '$.is_opening' IS NULL)`;

/** When something was thought to have happened that was taken back. */
function happenedAt(book: SqliteLike, id: string): number {
  const told = book.get('SELECT moment FROM server_told_moments WHERE source_id = ?', [id]);
  return Number(told?.moment ?? 1000 * (findEntered({ book }, id)?.entered ?? 0));
}

const dayEntered = ({ now, tenant }: LedgerCall, enteredAt: string | undefined): string =>
  businessDay(enteredAt ? new Date(decodeHlc(enteredAt)?.physical ?? now) : now, tenant.timezone);

/** Posts a purchase. */
export function bringIn(call: LedgerCall, purchase: PurchaseToPost, enteredAt: string | undefined, post: () => Posted) {
  const { purchaseDate: day, warehouseId, items, keepsCount, replaces, supplierId: partyId } = purchase;
  const id = String(purchase.id);
  const moves = brought(call, warehouseId, items);
  const enter = () => postEntered(call, { id, day, moves, keepsCount, enteredAt }, post);
  return postInstead(call, 'purchase', { id, day, partyId, replaces }, enter);
}

/** Posts a sale. */
export function takeOut(call: LedgerCall, sale: SaleToPost, enteredAt: string | undefined, post: () => Posted) {
  const { saleDate: day, warehouseId, items, keepsCount, replaces, customerId: partyId } = sale;
  const id = String(sale.id);
  const moves = taken(call, warehouseId, items ?? []);
  const enter = () => postEntered(call, { id, day, moves, keepsCount, enteredAt, isDated: true }, post);
  return postInstead(call, 'sale', { id, day, partyId, replaces }, enter);
}

/** When something was entered on a page that had no connection, as devices stamp it. */
export const momentEntered = ({ now, headers }: Pick<Call, 'now' | 'headers'>): string | undefined =>
  headers.waitedMs === undefined
    ? undefined
    : encodeHlc({ physical: now.getTime() - headers.waitedMs, logical: 0, node: 'page' });

/** Posts a change of the stock by hand. What was typed wrongly of an opening stock was so from the first day. */
export function changeStock(
  call: LedgerCall,
  { keepsCount, ...change }: StockAdjustment & Pick<Entered, 'keepsCount'>,
): Posted {
  const post = () => postStockAdjustment(call, change);
  const { id, date: day, placeId, countedAt: enteredAt, isOpening, replaces, items } = change;
  const changes = items.flatMap(({ productId, delta: qty }) => (qty === undefined ? [] : [{ productId, qty }]));
  const moves = brought(call, placeId, changes);
  const enter = () => postEntered(call, { id, day, moves, keepsCount, enteredAt }, post);
  if (!isOpening) return postInstead(call, 'stock_adjustment', { id, day, replaces }, enter);
  if (!findOwn(call, 'stock_adjustment', id)) {
    for (const move of moves) {
      const { sourceId } = needOpening(call, move.productId);
      const at = call.book.get('SELECT moment FROM server_counts WHERE source_id = ? LIMIT 1', [sourceId])?.moment;
      makeRoom(call, [move], Number(at ?? 0));
    }
  }
  return post();
}
