import type { OfflinePurchase } from '../../../packages/database/offline/purchase-terms.ts';
import type { OfflineSale } from '../../../packages/database/offline/sale-terms.ts';
import {
  countsSince,
  FOUND_MORE,
  quantityOfEach,
  WERE_COUNTED,
} from '../../../packages/database/offline/typed-late.ts';
import { businessDay, businessDaySpan } from '../../../packages/shared/business-day.ts';
import { decodeHlc, encodeHlc } from '../../../packages/shared/hlc.ts';
import type { Call } from '../../http/route.ts';
import type { Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { findOwn } from '../own-documents.ts';
import {
  asCounted,
  askOfCount,
  countedWhen,
  type Miscounted,
  openedWrongly,
  type ShelfMove,
  TAKEN_BACK,
} from './counted-since.ts';
import { asOpened, countedFirstSince } from './first-counts.ts';
import { mainPlace } from './stock.ts';
import { postStockAdjustment, type StockAdjustment } from './stock-adjustments.ts';
import { readGoods } from './stock-moves.ts';

/** What somebody enters, or a device reports, and what it moves. The stock may have been counted since. */
export interface Entered {
  readonly id: string;
  readonly day: string | null | undefined;
  readonly moves: readonly ShelfMove[];
  /** Whether a count had seen it already, as the person says; null where somebody enters it who can be asked. */
  readonly keepsCount?: boolean | null | undefined;
  /** When it was entered on a device, if not now: as devices stamp it. */
  readonly enteredAt?: string | undefined;
  /** Its date is that on which the goods moved. A bill often gets that of the day on which it is typed. */
  readonly isDated?: boolean;
  /** No goods come from outside or leave, so the opening stock isn't made up for them. */
  readonly isInternal?: boolean;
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

export const LATE = 'Entered after it was counted';

/**
 * Posts what moves goods. What a count had seen before it was entered is in the stock once, which ends at what was counted: goods that
 * the count had missed are put back first, and what it had found too early goes.
 */
export function postEntered<Done>(call: LedgerCall, entered: Entered, post: () => Done): Done {
  const { id } = entered;
  const late = isPosted(call, id) ? undefined : lateOf(call, entered);
  return late ? asOpened(call, id, late.opened, () => asCounted(call, LATE, late.seen, post, id)) : post();
}

const isPosted = ({ book }: LedgerCall, id: string): boolean =>
  book.get(
    `SELECT 1 FROM server_documents WHERE id = ?1 UNION ALL SELECT 1 FROM sales WHERE id = ?1
     UNION ALL SELECT 1 FROM purchases WHERE id = ?1`,
    [id],
  ) !== undefined;

/** What had seen already what is entered only now: stock counts, or the first count of other goods. */
interface Late {
  readonly seen: readonly Miscounted[];
  readonly opened: ReturnType<typeof countedFirstSince>;
}

/**
 * No date proves that something moved before the stock was counted. So the person who enters it is asked. A bill may bear the date on
 * which it is typed: there they are asked only where counts had really found more than the books had, at least half of what came.
 * Opening stock is dated for itself: what was sold on an earlier day isn't in it.
 */
function lateOf(
  call: LedgerCall,
  { moves, keepsCount: keeps, enteredAt, isDated, isInternal, ...entered }: Entered,
): Late | undefined {
  const day = entered.day ?? call.today;
  const since = isDated ? day : countsSince(day);
  const begin = isDated ? beginOf(call, day) : undefined;
  const late = (seen: readonly Miscounted[], moment: string): Late => {
    const others = moves.filter(({ productId }) => !seen.some((one) => one.productId === productId));
    return { seen, opened: isInternal ? [] : countedFirstSince(call, others, { day, moment }) };
  };
  // What happens at this moment isn't asked about.
  const isAsked = keeps || (keeps === null && !(isDated && day >= dayEntered(call, enteredAt)));
  if (isAsked) {
    // Where as much had come as had left, a count found nothing wrong.
    const at = countedWhen(call, moves, { since, isSaid: keeps === true }) ?? begin;
    // What waited on a device since before the count, the count had seen anyway.
    const seen = at && !(enteredAt && at > enteredAt) ? missedBy(call, moves, since, at) : [];
    const all = at && late(seen, begin ?? at);
    if (all && (seen.length > 0 || (isDated && all.opened.some((row) => row.day === day)))) {
      if (keeps) return all;
      const came = !isDated && seen.every(({ qty }) => qty < 0n);
      const opened = moves.filter(({ productId }) => all.opened.some((row) => row.product_id === productId));
      const goods = [...seen, ...opened.map((one) => ({ ...one, qty: one.moved }))];
      askOfCount(call, goods, came ? FOUND_MORE : WERE_COUNTED, { asks: came ? 'came' : 'happened' });
    }
  }
  const moment = (isAsked && begin) || enteredAt;
  return moment ? late(enteredAt ? missedBy(call, moves, day, enteredAt) : [], moment) : undefined;
}

const beginOf = ({ tenant }: LedgerCall, day: string): string =>
  encodeHlc({ physical: businessDaySpan(day, tenant.timezone).start.getTime(), logical: 0, node: 'day' });

const dayEntered = ({ now, tenant }: LedgerCall, enteredAt: string | undefined): string =>
  businessDay(enteredAt ? new Date(decodeHlc(enteredAt)?.physical ?? now) : now, tenant.timezone);

/** Posts a purchase. */
export function bringIn(
  call: LedgerCall,
  purchase: OfflinePurchase,
  enteredAt: string | undefined,
  post: () => Posted,
) {
  const { id, purchaseDate: day, warehouseId, items, keepsCount } = purchase;
  const moves = brought(call, warehouseId, items);
  return postEntered(call, { id: String(id), day, moves, keepsCount, enteredAt }, post);
}

/** Posts a sale. */
export function takeOut(call: LedgerCall, sale: OfflineSale, enteredAt: string | undefined, post: () => Posted) {
  const { id, saleDate: day, warehouseId, items, keepsCount } = sale;
  const moves = taken(call, warehouseId, items ?? []);
  return postEntered(call, { id: String(id), day, moves, keepsCount, enteredAt, isDated: true }, post);
}

/** When something was entered on a page that had no connection, as devices stamp it. */
export const momentEntered = ({ now, headers }: Pick<Call, 'now' | 'headers'>): string | undefined =>
  headers.waitedMs === undefined
    ? undefined
    : encodeHlc({ physical: now.getTime() - headers.waitedMs, logical: 0, node: 'page' });

/**
 * Posts a change of the stock by hand. What broke or was found before a count, and is entered only now, the count had seen already;
 * and so it had what was typed wrongly of an opening stock.
 */
export function changeStock(
  call: LedgerCall,
  { keepsCount, ...change }: StockAdjustment & Pick<Entered, 'keepsCount'>,
): Posted {
  const post = () => postStockAdjustment(call, change);
  const { id, date: day, placeId, countedAt: enteredAt, isOpening, items } = change;
  if (isOpening) {
    // A repeat has changed what was counted already.
    const wrong = findOwn(call, 'stock_adjustment', id) ? [] : openedWrongly(call, items, keepsCount);
    return asCounted(call, TAKEN_BACK, wrong, post);
  }
  const changes = items.flatMap(({ productId, delta: qty }) => (qty === undefined ? [] : [{ productId, qty }]));
  const moves = brought(call, placeId, changes);
  return postEntered(call, { id, day, moves, keepsCount, enteredAt, isInternal: true }, post);
}

/** What the next count of each of these goods had missed, or found where they came. */
function missedBy(call: LedgerCall, moves: readonly ShelfMove[], day: string, moment: string) {
  return moves.flatMap((move) => {
    const count = countAfter(call, move, moment, day);
    return count && readGoods(call, move.productId).isCounted ? [{ ...count, ...move, qty: move.moved }] : [];
  });
}

/** The first stock count in a place from a moment on. The very first of a product is left to `asOpened`. */
function countAfter(
  { book }: LedgerCall,
  { productId, placeId }: { readonly productId: string; readonly placeId: string },
  moment: string,
  day: string,
): Pick<Miscounted, 'countId' | 'date'> | undefined {
  const count = book.get(
    `SELECT d.id, d.document_date AS date FROM server_documents d JOIN server_document_details t ON t.id = d.id
     WHERE d.kind = 'stock_adjustment' AND d.document_date >= ?1 AND d.status <> 'void'
       AND t.details ->> '$.counted_at' >= ?2 AND d.content ->> '$.warehouse_id' = ?3
       AND EXISTS (SELECT 1 FROM json_each(d.asked, '$.items') i
         WHERE i.value ->> '$.productId' = ?4 AND i.value ->> '$.counted' IS NOT NULL)
       AND NOT EXISTS (SELECT 1 FROM server_first_counts WHERE product_id = ?4 AND iif(hlc = '', day > ?1, hlc > ?2))
     ORDER BY t.details ->> '$.counted_at' LIMIT 1`,
    [day, moment, placeId, productId],
  );
  return count && { countId: String(count.id), date: String(count.date) };
}
